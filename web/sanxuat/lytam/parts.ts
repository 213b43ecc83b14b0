// What several books show or do alike: readings of a sample, verdicts, computed fields, saving and removing with a word.
import { html, nothing } from 'lit-html'
import { ask } from '#components/dialog'
import { whenSent } from '#utils/network'
import { reasonOf } from '#utils/reason'
import { failure, redraw, skeleton } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import type { Indicators, LimitSet, TruckRow } from '#records/latex-workbook'
import { LAB_SAMPLE_FIELDS } from '#records/latex-workbook-fields'
import { datCT, type Verdict } from './core/limits'
import { showRounded, toNumber } from './core/numbers'
import { formCell, judgedCell, refuse, formHeading } from './cells'
import { listenToLots, listenToSlips, listState, TabLyTam } from './workbook'
import { DV_CT, INDICATOR_DECIMALS, TEN_CT } from './specification'

/** In place of a list of lots or slips that is not known yet: `notKnown('lots') ?? html`…``. */
export function notKnown(list: keyof typeof listState) {
  if (listState[list] === 'known') return undefined
  if (listState[list] === 'asked') return skeleton()
  const again = () => {
    listState[list] = 'asked'
    ;(list === 'lots' ? listenToLots : listenToSlips)()
    redraw()
  }
  return failure('Không tải được danh sách.', 'Kiểm tra mạng rồi thử lại.', again)
}

/** Of feed tanks that `tanksCountedTwice` names. */
export const COUNTED_TWICE = 'nhiều mẻ cùng tính từ các xe của hồ — ghi Mủ nước và Quy khô của từng mẻ'

/** Of trucks that `trucksOfNoBatch` finds. */
export const NO_BATCH = ({ xe, ho }: TruckRow) => `Xe ${xe} đổ vào hồ ${ho}, sổ hồ tiếp liệu ngày đó chưa có hồ ${ho}`

/** Forms of the day: one that is still being read, or could not be, would come out empty. */
export const whenDayKnown =
  <Args extends unknown[]>(print: (...args: Args) => unknown) =>
  (...args: Args) =>
    TabLyTam._docOk ? print(...args) : refuse('Đang tải số liệu — thử lại sau giây lát')

// ---- readings

const sampled = ['drc', 'tsc', 'nh3', 'ph', 'vfa', 'mg', 'koh'] as const

const unit = (key: (typeof sampled)[number]) => (DV_CT[key] ? `${TEN_CT[key]} (${DV_CT[key]})` : TEN_CT[key])

/** The heads of `indicatorRow`. */
export const indicatorHead = (first: unknown = '') =>
  html`<tr>
    <th>${first}</th>
    ${sampled.map((key) => html`<th class="k-num">${unit(key)}</th>`)}
  </tr>`

/** The seven indicators of a sample as a row; those that the limits name are marked. */
export const indicatorRow = (label: unknown, values: Indicators | null | undefined, limits: LimitSet = {}) =>
  html`<tr>
    <td>${label}</td>
    ${sampled.map((key) =>
      judgedCell(
        showRounded(toNumber(values?.[key]), INDICATOR_DECIMALS[key]),
        limits[key] ? datCT(values?.[key], limits[key]) : null,
        unit(key),
      ),
    )}
  </tr>`

/** Their cells in a dialog, as `indicatorsIn(prefix)` reads them. */
export const indicatorCells = (prefix: string, values: Indicators | null | undefined, title: unknown) =>
  html`${formHeading(title)}${sampled.map((key) =>
    formCell(prefix + key, unit(key), values?.[key], { type: 'num', ...bounds(LAB_SAMPLE_FIELDS, key) }),
  )}`

export interface VerdictTexts {
  none: string
  good: string
  /** In front of what fails. */
  bad?: string
}
export const verdictText = ({ dat, loi }: Verdict, { none, good, bad = 'Không đạt: ' }: VerdictTexts) =>
  dat === null ? none : dat ? good : bad + loi.join('; ')

/** A verdict with its colour; long reasons break into lines. */
export const verdictTag = (verdict: Verdict, texts: VerdictTexts) =>
  html`<span class=${verdict.dat === null ? 'k-st' : verdict.dat ? 'k-st ok' : 'k-st bad text-wrap'}
    >${verdictText(verdict, texts)}</span
  >`

// ---- forms

/** A figure that follows from the cells beside it. */
export const computedCell = (
  id: string,
  label: unknown,
  value: unknown,
  { warn = false, hint = nothing as unknown } = {},
) =>
  html`<div class="lt-f col-6 col-md-4">
    <span class="form-label d-block"
      >${label}${hint === nothing ? nothing : html` <i class="text-secondary fw-normal">(${hint})</i>`}</span
    >
    <output
      id=${id}
      class=${warn ? 'form-control-plaintext text-danger fw-semibold' : 'form-control-plaintext fw-semibold'}
      >${value === null || value === undefined || value === '' ? '–' : value}</output
    >
  </div>`

/** Says that something is saved, and when it is only on this device. */
export const saySaved = (sent: boolean, text: string) =>
  showToast(sent ? text : `${text} — trên máy này, sẽ gửi ${whenSent()}`, 'success')

/** Asks, removes and says what became of it: `remove` answers false while it waits. True when it is gone. */
export async function askAndRemove(
  question: string,
  remove: () => Promise<unknown>,
  { done = 'Đã xoá', failed = 'Lỗi xoá: ' } = {},
): Promise<boolean> {
  if (!(await ask({ title: question, yes: 'Xoá', no: 'Giữ lại', danger: true }))) return false
  try {
    saySaved((await remove()) !== false, done)
    return true
  } catch (error) {
    console.error('[LyTam]', error)
    showToast(failed + reasonOf(error), 'error')
    return false
  }
}

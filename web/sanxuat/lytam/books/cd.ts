// The balance of the centrifuges: dry rubber of the feed tanks against that of the products, day by day.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { dateField } from '#components/fields/date-field'
import { reasonOf } from '#utils/reason'
import { failure, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { EnteredAmount, FeedBatch } from '#records/latex-workbook'
import {
  type BalanceRow,
  type BalanceTotal,
  canDoi,
  isOpen,
  tanksCountedTwice,
  trucksOfNoBatch,
} from '#sanxuat/lytam/core/balance'
import { showRounded, fmtKg } from '#sanxuat/lytam/core/numbers'
import { printButton, bookHeading } from '#sanxuat/lytam/cells'
import { readDays } from '#sanxuat/lytam/days'
import { NO_BATCH, COUNTED_TWICE } from '#sanxuat/lytam/parts'
import { numberColumn, printTable } from '#sanxuat/lytam/print/columns'
import { printForm } from '#sanxuat/lytam/print/paper'
import { type ScreenColumn, type ScreenColumnGroup, screenTable } from '#sanxuat/lytam/screen-table'
import { MOST_RECOVERED, tenLoai } from '#sanxuat/lytam/specification'
import { addToWorkbook, TabLyTam } from '#sanxuat/lytam/workbook'
import { addDays, daysBetween, showDay } from '#utils/dates'

/**
 * One object per load. readBalance fills it in place and compares it by identity with
 * chosenPeriod, which tells a current answer from one that was overtaken.
 */
interface Period {
  tu: string
  den: string
  /**
   * Null until the books have been read and balanced. Together with an absent problem, this is
   * what view() takes for loading.
   */
  kq: ReturnType<typeof canDoi> | null
  /** Feed tanks that count twice, and trucks that count nowhere, in words. */
  hai?: string[]
  dang: boolean
  /** It follows the chosen day. */
  thang?: boolean
  problem?: string
}
/**
 * With 2026-03-17 as the chosen day this runs from 2026-03-01 to 2026-03-17.
 */
const monthToDate = (): Period => ({
  tu: `${TabLyTam._ngay.slice(0, 7)}-01`,
  den: TabLyTam._ngay,
  kq: null,
  dang: false,
  thang: true,
})
/**
 * Undefined stands for the month to date. It lives outside view(), so a period chosen by hand
 * outlasts redraws and reopening.
 */
let chosenPeriod: Period | undefined

/**
 * Applied to daysBetween of the two ends: a result of 92 passes, 93 is refused.
 */
const MAX_DAYS = 93

/** `_cdKy('tu', day)`, `_cdKy('den', day)`, `_cdKy('thang')`. */
export function choosePeriod(what: 'tu' | 'den' | 'thang', day = '') {
  const { tu, den } = chosenPeriod ?? monthToDate()
  // A typed day replaces one end only, and the new object has no thang, so the period stops
  // following the chosen day. An empty day replaces nothing, and the same period is read again.
  const next = what === 'thang' ? monthToDate() : { tu, den, kq: null, dang: false, ...(day && { [what]: day }) }
  // A refused choice leaves chosenPeriod as it was, and nothing is read.
  if (next.den < next.tu) showToast('"Đến ngày" phải sau "từ ngày"', 'error')
  else if (daysBetween(next.tu, next.den) >= MAX_DAYS) showToast(`Tối đa ${MAX_DAYS} ngày mỗi lần`, 'error')
  else {
    // Must be set before the call, since readBalance takes its period from here.
    chosenPeriod = next
    void readBalance()
  }
  redraw()
}

/**
 * Reads the books of the period, balances them and collects the remarks for warnings(). Errors end
 * up in the period as problem and are not thrown, so callers need no catch.
 */
export async function readBalance() {
  // The copy keeps an earlier kq, so reading the same period again leaves the old table on the
  // screen meanwhile. The fresh object makes any load still under way outdated.
  const mine: Period = { ...(chosenPeriod ?? monthToDate()), dang: true, problem: undefined }
  chosenPeriod = mine
  redraw()
  try {
    // A batch belongs to the day it is centrifuged (ngayLT), which can be later than the day of
    // the book it stands in. For a period from 2026-03-01 the books are therefore read from
    // 2026-02-27.
    const days = await readDays(addDays(mine.tu, -2), mine.den)
    mine.kq = canDoi(days, mine.tu, mine.den)
    // A batch without a centrifuging day gets '' here, which sorts before any day and so falls
    // outside the period.
    const counts = ({ ngayLT = '' }: FeedBatch) => ngayLT >= mine.tu && ngayLT <= mine.den
    // Tanks are checked in all the books read, but only for batches that count in the period.
    // Trucks without a batch are reported from the day before the period on: for 2026-03-01 those
    // of 02-28 are named, those of 02-27 are not.
    mine.hai = Object.entries(days).flatMap(([day, book]) => [
      ...tanksCountedTwice(book, counts).map((tank) => `Hồ ${tank}, sổ ngày ${showDay(day)}: ${COUNTED_TWICE}`),
      ...(day < addDays(mine.tu, -1) ? [] : trucksOfNoBatch(book)).map(
        (truck) => `${showDay(day)}: ${NO_BATCH(truck)}`,
      ),
    ])
  } catch (error) {
    // A balance without some of its days would show losses that never were.
    console.error('[LyTam] balance', error)
    mine.problem = reasonOf(error)
    // A load that was overtaken by another choice fails without a message, as its period is no
    // longer on the screen.
    if (chosenPeriod === mine) showToast(`Lỗi tải sổ: ${mine.problem}`, 'error')
  }
  mine.dang = false
  // If the period changed meanwhile, the later load does the drawing. Without this test a slow
  // early answer would cause a needless redraw.
  if (chosenPeriod === mine) redraw()
}

export function open() {
  // A month to date made for the 10th is dropped once the chosen day is the 11th, and readBalance
  // builds a new one. A period typed by hand stays, whatever the day.
  if (chosenPeriod?.thang && chosenPeriod.den !== TabLyTam._ngay) chosenPeriod = undefined
  return readBalance()
}

// ---- the table, on the screen and on paper

const rate = (value: EnteredAmount) => (value === null ? '' : `${showRounded(value, 1)}%`)

/**
 * The screen and the printed form both take their columns from here, so a change shows in both.
 * The total goes in as an argument because each column carries its own foot.
 */
function columns(total: BalanceTotal): (ScreenColumn<BalanceRow> | ScreenColumnGroup<BalanceRow>)[] {
  // When a day lacks the DRC of a kind, its dry mass is left blank instead of showing an
  // incomplete figure. DRC and QK get no total in these groups; only the kilograms do.
  const latex = (kind: 'HA' | 'LA', head: string): ScreenColumnGroup<BalanceRow> => ({
    head,
    columns: [
      { ...numberColumn('Kg', ({ kg }) => kg[kind], 0, total.kg[kind]), short: `${kind} (kg)` },
      { ...numberColumn('DRC', ({ drc }) => drc[kind], 2), phone: 'none' },
      {
        ...numberColumn('QK', ({ qk, thieuDRC }) => (thieuDRC.includes(kind) ? null : qk[kind]), 0),
        short: `${kind} QK`,
      },
    ],
  })
  return [
    { head: 'Ngày ly tâm', look: 'c', phone: 'name', cell: ({ ngay }) => showDay(ngay) },
    {
      head: 'NGUYÊN LIỆU',
      columns: [
        { ...numberColumn('Số hồ', ({ soHo }) => soHo, 0, total.soHo), phone: 'none' },
        { ...numberColumn('Mủ nước (kg)', ({ kgNL }) => kgNL, 0, total.kgNL), short: 'Mủ nước (kg)' },
        { ...numberColumn('QK (kg)', ({ qkNL }) => qkNL, 0, total.qkNL), short: 'NL QK' },
      ],
    },
    latex('HA', 'ZUDOR AD'),
    latex('LA', 'LATEX LA'),
    numberColumn('Skim QK', ({ qkSkim }) => qkSkim, 0, total.qkSkim),
    numberColumn('Mủ đông QK', ({ qkDong }) => qkDong, 0, total.qkDong),
    numberColumn('TP QK', ({ qkTP }) => qkTP, 0, total.qkTP),
    numberColumn('Chênh lệch', ({ chenh }) => chenh, 0, total.chenh),
    {
      head: 'Thu hồi chung',
      look: 'r',
      phone: 'first',
      short: 'thu hồi',
      // A null rate gives an empty cell, not 0%. The total rate comes ready from canDoi; nothing
      // is averaged here.
      cell: ({ thuHoi }) => rate(thuHoi),
      total: rate(total.thuHoi),
    },
    { head: 'Thu hồi latex', look: 'r', cell: ({ thuHoiLatex }) => rate(thuHoiLatex), total: rate(total.thuHoiLatex) },
  ]
}

const NOTE =
  'NL = quy khô hồ nạp liệu theo ngày ly tâm; TP = latex (kg × DRC mẫu trung chuyển ngày) + mủ skim + mủ đông.'

/** Which days the difference leaves out; '' when it has all. */
function openDays({ rows }: NonNullable<Period['kq']>) {
  const days = rows.filter(isOpen).map(({ ngay }) => showDay(ngay).slice(0, 5))
  return days.length
    ? `Chênh lệch và thu hồi chưa tính các ngày còn thiếu số liệu (mủ đang ly tâm hoặc chưa có DRC): ${days.join(', ')}.`
    : ''
}

function warnings({ rows, xeChuaHo }: NonNullable<Period['kq']>, twice: readonly string[] = []) {
  // One day can give several texts. A day with transfers of only one kind is not reported, as
  // either mass will do. A null recovery counts as 0 and raises no warning. The difference is
  // negative when the products outweigh the feed, so its sign is turned: -120 reads as 120 kg too
  // much.
  const texts = rows.flatMap(({ ngay, soHo, kg, hoThieuQk, thieuDRC, chenh, thuHoi }) => [
    ...(soHo ? [] : [`${showDay(ngay)}: chưa có hồ nạp liệu nào ghi ngày ly tâm này`]),
    ...(kg.HA || kg.LA ? [] : [`${showDay(ngay)}: chưa có lượt bồn trung chuyển`]),
    ...(hoThieuQk ? [`${showDay(ngay)}: ${hoThieuQk} hồ chưa có quy khô`] : []),
    ...thieuDRC.map((kind) => `${showDay(ngay)}: chưa có DRC mẫu ngày của ${tenLoai(kind)}`),
    ...((thuHoi ?? 0) > MOST_RECOVERED
      ? [
          `${showDay(ngay)}: thành phẩm nhiều hơn nguyên liệu ${fmtKg(-chenh!)} kg khô — thiếu xe, thiếu hồ hay nhầm sản lượng`,
        ]
      : []),
  ])
  texts.push(...twice)
  if (xeChuaHo) texts.push(`${xeChuaHo} xe chưa ghi đổ vào hồ nào`)
  return texts.length
    ? html`<div class="alert alert-warning m-0">
        <b>Số liệu còn thiếu:</b> ${texts.map((text) => html`<div>${text}</div>`)}
      </div>`
    : nothing
}

/**
 * Only draws; the reading is started by open() or choosePeriod(). A problem is tested first,
 * because a failed reload may still hold the figures of the load before it.
 */
export function view() {
  const { tu, den, kq, hai, problem } = chosenPeriod ?? monthToDate()
  return html`${bookHeading('⚖️ Cân đối nguyên liệu – thành phẩm ly tâm', 'Tính từ PL 3b, 3c, 3e, 8', printButton('inCD'))}
    <div class="k-bar align-items-center">
      <label for="ltCdTu">Từ ngày</label>
      ${dateField({ id: 'ltCdTu', value: tu, change: (day) => choosePeriod('tu', day) })}
      <label for="ltCdDen">Đến ngày</label>
      ${dateField({ id: 'ltCdDen', value: den, change: (day) => choosePeriod('den', day) })}
      ${button('Tháng này đến nay', () => choosePeriod('thang'))}
    </div>
    ${
      problem
        ? failure('Không tải được sổ của kỳ này.', problem, readBalance)
        : !kq
          ? html`<p class="text-secondary m-0" role="status">Đang tải…</p>`
          : kq.rows.length
            ? html`${warnings(kq, hai)} ${screenTable(columns(kq.tong), kq.rows, { last: 'Cộng' })}
                <p class="text-secondary m-0">${NOTE} ${openDays(kq)}</p>`
            : html`<p class="m-0">Kỳ này chưa có hồ nạp liệu hay bồn trung chuyển nào.</p>`
    }`
}

export function inCD() {
  // The figures of an earlier load can still be there while dang is set, so having kq is not
  // enough to print. After a failed load printing is refused as well.
  if (!chosenPeriod?.kq || chosenPeriod.dang || chosenPeriod.problem) {
    showToast('Đang tải số liệu — thử lại sau giây lát', 'error')
    return
  }
  const { tu, den, kq } = chosenPeriod
  return printForm(
    'Tính từ PL 3b, 3c, 3e, 8',
    'BẢNG CÂN ĐỐI NGUYÊN LIỆU – THÀNH PHẨM LY TÂM',
    `Ngày ly tâm ${showDay(tu)} – ${showDay(den)}`,
    [printTable(columns(kq.tong), kq.rows, ['Cộng', 1]), html`<div class="note">${NOTE}<br />${openDays(kq)}</div>`],
    ['Người lập', 'Quản đốc nhà máy'],
  )
}

addToWorkbook({ _cdKy: choosePeriod, _taiCD: readBalance, inCD })

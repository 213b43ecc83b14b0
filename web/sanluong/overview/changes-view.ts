// From one inventory to another: lot by lot, or as charts by production team.
import { html, nothing } from 'lit-html'
import { empty } from '#components/screens'
import { uprightScreen } from '#components/page/narrow'
import { onPaper } from '#components/print/paper'
import { table } from '#components/tables/plain-table'
import { conditionValue } from '#sanluong/conditions/condition-values'
import type { FieldChange } from '#sanluong/conditions/core/condition-rules'
import { showDay } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { teamName } from '#sanluong/core/names'
import { changeCharts } from './change-chart'
import type { ChangedLot, Comparison, ListedLot } from './core/overview-rows'
import { overviewLots, SanluongVcTong, shownChanges, overviewTab } from './overview'
import { cardHead, codeButton } from './overview-parts'

/**
 * Limit for each table on the screen. It counts rows, and in the tables of changes a lot takes one
 * row per changed field.
 */
const MAX_SHOWN = 600

export function changesView() {
  // Without a comparison, `change.from` tells the two reasons apart: if it is set, both periods
  // are the same one; if not, there are no two inventories to compare.
  const found = shownChanges()
  return html`<section class="card">
    ${cardHead(
      found ? counter(found) : nothing,
      html`<div class="btn-group" role="group" aria-label="Cách xem">
        ${mode('bang', '📋 Bảng chi tiết')} ${mode('chart', '📊 Biểu đồ theo đội')}
      </div>`,
    )}
    ${
      !found
        ? empty(
            overviewTab.change.from ? 'Hai kỳ đang chọn là một.' : 'Chưa có hai kỳ kiểm kê để so sánh.',
            overviewTab.change.from ? 'Chọn hai kỳ kiểm kê khác nhau để xem biến động.' : nothing,
          )
        : overviewTab.chart
          ? html`<div class="card-body">${charts(found)}</div>`
          : groups(found)
    }
  </section>`
}

const mode = (key: 'bang' | 'chart', label: string) => {
  // Matches the stored yes or no with the button's own kind: while `chart` is false, the table
  // button gives false === false and is the pressed one.
  const on = overviewTab.chart === (key === 'chart')
  return html`<button
    type="button"
    class=${on ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
    aria-pressed=${on}
    @click=${() => SanluongVcTong.setBdKieu(key)}
  >
    ${label}
  </button>`
}

/**
 * Counts lots, not rows: a lot with three changed fields counts once here but fills three rows in
 * the table.
 */
const counter = ({ tu, den, rows, moi, mat, moiDo }: Comparison) =>
  html`${showDay(tu)} → ${showDay(den)}: <b>${rows.length}</b> lô thay đổi · ${moi.length} lô mới ·
    <span class=${mat.length ? 'text-danger' : ''}>${mat.length} lô không còn</span> · ${moiDo.length} lô mới có số đo`

/** The charts follow the chosen team. */
function charts(found: Comparison) {
  const { team } = overviewTab.change
  // The comparison itself is passed on whole; only the map of lots is narrowed to the team.
  // Without a chosen team the full map is used as it is, with no copy made.
  const lots = team ? new Map([...overviewLots()].filter(([, { doi }]) => doi === team)) : overviewLots()
  return changeCharts(found, lots, { doiName: teamName })
}

function groups({ tu, den, rows, moi, mat, moiDo }: Comparison) {
  // The message comes only when all four groups are empty. Otherwise an empty group simply draws
  // nothing, heading included.
  if (!(rows.length + moi.length + mat.length + moiDo.length)) return empty('Không có biến động nào giữa hai kỳ.')
  return html`${changed('🔀 Lô có thay đổi', rows, tu, den)} ${listed('🌱 Lô mới', `không có ở kỳ ${showDay(tu)}`, moi)}
  ${listed('⚠️ Lô không còn ở kỳ sau', 'đã thanh lý, chuyển mục đích hoặc bị bỏ sót khi kiểm kê', mat)}
  ${changed('📏 Lô mới có số đo, hoặc kỳ sau không đo', moiDo, tu, den)}`
}

const heading = (title: string, count: number, note = '') =>
  html`<h3 class="h6 m-0 p-3 pb-2">
    ${title} (${count})${note ? html` <small class="text-secondary fw-normal">— ${note}</small>` : nothing}
  </h3>`

/**
 * Each change becomes a row of its own. With three changes `at` runs 0, 1, 2, and name and team
 * stand only in row 0, so that the lot reads as one block. On an upright screen the code is
 * repeated in each row. Lot code and field together form the key, so a field may occur once per
 * lot. On paper the limit is lifted, because nobody can open the rest there.
 */
const changed = (title: string, lots: readonly ChangedLot[], from: string, to: string) =>
  lots.length
    ? html`${heading(title, lots.length)}
      ${table<Line>({
        columns: [
          { label: 'Mã lô', show: ({ lot, at }) => (at && !uprightScreen.matches ? '' : codeButton(lot.code)) },
          { label: 'Tên lô', phone: 'none', show: ({ lot, at }) => (at ? '' : lot.ten) },
          { label: 'Đội', phone: 'bare', show: ({ lot, at }) => (at ? '' : teamName(lot.doi)) },
          { label: 'Trường thay đổi', phone: 'bare', show: ({ change }) => change.n },
          { label: `Kỳ ${showDay(from)}`, number: true, show: ({ change }) => valueOf(change, 'cu') },
          { label: `Kỳ ${showDay(to)}`, number: true, show: ({ change }) => html`<b>${valueOf(change, 'moi')}</b>` },
          { label: 'Chênh lệch', number: true, phone: 'first', show: ({ change }) => rise(change) },
        ],
        rows: lots.flatMap((lot) => lot.thayDoi.map((change, at) => ({ lot, change, at }))),
        key: ({ lot, change }) => `${lot.code} ${change.k}`,
        most: onPaper.matches ? undefined : MAX_SHOWN,
        rest: (rest) => `… và ${rest} dòng nữa — xuất Excel để xem hết.`,
        press: ({ lot }) => SanluongVcTong.goLo(lot.code, 'hientrang'),
      })}`
    : nothing

/**
 * One row of the table: a lot is repeated in as many lines as it has changes.
 */
interface Line {
  lot: ChangedLot
  change: FieldChange
  /** Its place among the changes of the lot, whose name stands beside the first. */
  at: number
}
/**
 * Formats the value before (`cu`) or after (`moi`) by the rules of the field, with the decimals
 * that the change itself carries, so both columns agree.
 */
const valueOf = (change: FieldChange, when: 'cu' | 'moi') => conditionValue(change.k, change[when], change.dec)
/**
 * The sign is written by hand, so the number goes in without its own: a delta of −2.5 gives the
 * falling mark and a minus, then 2.5 and the unit. A zero or absent delta leaves the cell empty.
 */
const rise = ({ delta, dec, unit }: FieldChange) =>
  delta ? `${delta > 0 ? '▲ +' : '▼ −'}${showNumber(Math.abs(delta), dec)} ${unit}` : ''

/**
 * For lots that stand in one period only: there are no two values to set side by side, so each lot
 * takes a single row. A press opens the same lot view as in the tables of changes.
 */
const listed = (title: string, note: string, lots: readonly ListedLot[]) =>
  lots.length
    ? html`${heading(title, lots.length, note)}
      ${table({
        columns: [
          { label: 'Mã lô', show: ({ code }) => codeButton(code) },
          { label: 'Tên lô', show: ({ ten }) => ten },
          { label: 'Đội', show: ({ doi }) => teamName(doi) },
        ],
        rows: lots,
        most: onPaper.matches ? undefined : MAX_SHOWN,
        rest: 'lô',
        press: ({ code }) => SanluongVcTong.goLo(code, 'hientrang'),
      })}`
    : nothing

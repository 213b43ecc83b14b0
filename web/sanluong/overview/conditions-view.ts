// The garden at one inventory: what was counted, and the lots that wait for it.
import { html, nothing } from 'lit-html'
import { empty } from '#components/screens'
import { onPaper } from '#components/print/paper'
import { unroll } from '#components/tables/unroll'
import { hasCount } from '#sanluong/conditions/core/condition-rules'
import { showDay } from '#utils/dates'
import { readNumber, showNumber } from '#utils/numbers'
import { pointName, teamName } from '#sanluong/core/names'
import type { ConditionRow } from './core/overview-rows'
import { shownConditions, sourceName, overviewTab } from './overview'
import { cardHead, lotRow } from './overview-parts'

/**
 * At most this many rows are drawn on screen; on paper the whole list goes out. With 650 rows, 600
 * are drawn and the footer reads 600/650. That footer has the 600 written into its text, so the
 * two change together.
 */
const MAX_SHOWN = 600
/**
 * The keys are fields of a condition, the labels head the columns, and their order serves both the
 * head and the cells of figures(). The five entries are also counted in the colspans there and in
 * the 11 columns of the table, so one more entry means changing those numbers.
 */
const TREES = {
  slcc: 'Cây cạo',
  slchuac: 'Chưa cạo',
  slk1: 'Nhóm 1',
  slk2: 'Nhóm 2',
  caykk: 'Cây kiểm kê',
} as const
/** Without a record, and with one in which nobody counted the trees. */
const [NONE, UNCOUNTED] = ['--bs-table-bg:#ffe9d6', '--bs-table-bg:#fff9d6']

export function conditionsView() {
  const { period } = overviewTab.condition
  // This branch does without cardHead, so it has no export button, and it brings its own empty
  // vcCount to keep that id on the page.
  if (!period)
    return html`<section class="card">
      <span id="vcCount"></span>
      ${empty(
        'Chưa có kỳ kiểm kê nào.',
        html`<span
          >Vào <b>Danh mục lô → 📥 Cập nhật từ Excel</b> để nhập file kiểm kê vườn cây — ngày chốt lấy ngay từ tiêu đề
          cột diện tích.</span
        >`,
      )}
    </section>`
  const rows = shownConditions()
  return html`<section class="card">
    ${cardHead(counter(rows, period))} ${rows.length ? table(rows, period) : empty('Không có lô nào khớp bộ lọc.')}
  </section>`
}

/**
 * Counts all rows it is given, also those past MAX_SHOWN. With 10 rows, 8 of them with a condition
 * and 6 of these counted, it reads 8/10, 2 lots missing and 6 counted.
 */
function counter(rows: readonly ConditionRow[], period: string) {
  // The empty array makes flatMap drop the rows without a condition.
  const known = rows.flatMap(({ condition }) => condition ?? [])
  const counted = known.filter(hasCount)
  const sum = (list: typeof known, name: 'dienTich' | 'caykk' | 'slcc') =>
    list.reduce((total, one) => total + (readNumber(one[name]) ?? 0), 0)
  // Area is summed over the lots with a record, trees only over those that were counted. A sum of
  // 0 leaves its part out of the line.
  const [hectares, trees] = [sum(known, 'dienTich'), sum(counted, 'caykk')]
  const missing = rows.length - known.length
  return html`Kỳ <b>${showDay(period)}</b>: <b>${known.length}/${rows.length}</b> lô có số liệu kiểm
    kê${missing ? html` · <span class="text-warning-emphasis">${missing} lô chưa</span>` : nothing} ·
    <b>${counted.length}</b> lô đã đếm
    cây${hectares ? ` · ${showNumber(hectares, 2)} ha` : ''}${
      trees ? ` · ${showNumber(trees, 0)} cây (${showNumber(sum(counted, 'slcc'), 0)} đang cạo)` : ''
    }`
}

const more = unroll()

const table = (rows: readonly ConditionRow[], period: string) =>
  html`<div class="k-scroll">
      <table class="table table-hover k-table k-stack k-led">
        <thead>
          <tr>
            <th>Mã lô</th>
            <th>Tên lô</th>
            <th>Đội</th>
            <th>Điểm tiếp nhận</th>
            <th class="k-num">Diện tích</th>
            ${Object.values(TREES).map((label) => html`<th class="k-num">${label}</th>`)}
            <th>Nguồn</th>
          </tr>
        </thead>
        <tbody>
          ${more(
            onPaper.matches ? rows : rows.slice(0, MAX_SHOWN),
            11,
            (row) =>
              lotRow(
                row.code,
                'hientrang',
                (code) =>
                  html`<td>${code}</td>
                    <td class="k-off">${row.ten}</td>
                    <td>${teamName(row.doi)}</td>
                    <td>${pointName(row.to)}</td>
                    ${figures(row, period)}`,
                row.condition ? (hasCount(row.condition) ? undefined : UNCOUNTED) : NONE,
              ),
            'lô',
            ({ code }) => code,
          )}
        </tbody>
      </table>
    </div>
    ${
      rows.length > MAX_SHOWN && !onPaper.matches
        ? html`<p class="card-footer text-secondary m-0">Hiển thị 600/${rows.length} dòng — xuất Excel để xem hết.</p>`
        : nothing
    }`

/**
 * Fills the seven columns after the four that table() draws itself: area, five tree groups,
 * source. Each case must come to that width: one cell of 7 without a record, otherwise 1 + 5 + 1,
 * where a single cell spans the 5 if the trees were not counted.
 */
function figures({ condition }: ConditionRow, period: string) {
  if (!condition) return html`<td colspan="7">⚠ Chưa kiểm kê kỳ ${showDay(period)}</td>`
  return html`<td class="k-num k-lead" data-label="ha">${showNumber(readNumber(condition.dienTich), 2)}</td>
    ${
      hasCount(condition)
        ? Object.entries(TREES).map(
            ([name, label]) =>
              html`<td class=${name === 'caykk' ? 'k-num fw-bold' : 'k-num'} data-label=${label}>
                ${showNumber(condition[name as keyof typeof TREES], 0)}
              </td>`,
          )
        : html`<td colspan="5">🌳 Có số liệu kiểm kê, chưa đếm cây</td>`
    }
    <td>${sourceName(condition)}</td>`
}

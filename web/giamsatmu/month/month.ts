// The tab "bc": the month of each team, with its Excel report.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { keptOverReload } from '#components/page/place'
import { failure, skeleton } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { unroll } from '#components/tables/unroll'
import { showToast } from '#components/toast'
import { dates, doiName, showFigure, toNameHT } from '#giamsatmu/page'
import { unitChoice } from '#giamsatmu/unit-choice'
import { type SupervisionEntry, SUPERVISION_ENTRIES } from '#records/supervision-entries'
import { POINT_DAYS, type PointDay } from '#records/yield-tables'
import { lastDay, showMonth, thisMonth } from '#utils/dates'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { round } from '#utils/numbers'
import { onChanged } from '#utils/news'
import { byText } from '#utils/text'
import { rowsOfDays, reckonedAt } from '#giamsatmu/yield/tables'
import { monthRows, type MonthRow, monthSum } from './core/month'

/**
 * Shared by the table and the export. `rows` is undefined until a month has been read, while an
 * empty list means a month without figures: the first shows a skeleton or nothing, the second a
 * sentence. `month` belongs to the rows at hand and may lag behind `dates.bcThang`, the month
 * chosen in the field.
 */
const state = { month: '', loading: false, problem: '', reckoned: '', rows: undefined as MonthRow[] | undefined }
/**
 * The day is a function, so it follows the field: with 2024-05 chosen it gives 2024-05-01.
 */
const units = unitChoice({ team: 'bcDoi' }, { first: 'Tất cả đội', day: () => `${dates.bcThang}-01` })
const more = unroll(undefined, false)

const read = readerOf(state)
export const loadBaoCao = () =>
  read(async () => {
    // An empty choice becomes the current month and is written back, so field and figures agree.
    // The constant keeps the month that was asked for, even if the field changes during the
    // reading.
    const month = (dates.bcThang ||= thisMonth())
    const range = [`${month}-01`, lastDay(month)] as const
    // The three run side by side, and one failure fails the whole reading. Otherwise a month could
    // appear with its weighings but without its findings, as if there had been none.
    const [days, entries, reckoned] = await Promise.all([
      rowsOfDays<PointDay>(POINT_DAYS, ...range),
      rowsOfDays<SupervisionEntry>(SUPERVISION_ENTRIES, ...range),
      reckonedAt(),
    ])
    const rows = monthRows(
      days.map(({ data }) => data),
      entries.map(({ data }) => data),
    )
    return { month, rows, reckoned }
  })

// The month has gone on by itself.
onChanged('day', () => state.month && state.month !== dates.bcThang && loadBaoCao())

const pointName = ({ point }: MonthRow) => (point ? toNameHT(point) : '(không ghi điểm tiếp nhận)')

/**
 * Groups the rows by team for the screen and the Excel report alike, so both show the same
 * selection in the same order. The team filter works on rows already read; changing the team needs
 * no new reading.
 */
function teams() {
  const shown = (state.rows ?? []).filter(({ team }) => !units.team || team === units.team)
  // Sorted by the name people see, with the code standing in where the catalogs know no name.
  return [...new Set(shown.map(({ team }) => team))].sort(byText((team) => doiName[team] || team)).map((team) => {
    // `filter` has made a new list, so sorting in place leaves `state.rows` as it was.
    const rows = shown.filter((row) => row.team === team).sort(byText(pointName))
    // The sum is reckoned anew, not averaged. Points with 1000 → 950 kg (−5%) and 100 → 120 kg
    // (+20%) give 1100 → 1070 kg, about −2.7%. Days are the largest count: 20 and 18 make 20, not
    // 38.
    return { team, rows, sum: monthSum(rows, team) }
  })
}

/**
 * Undefined stays blank, since 0% would claim that exactly the expected amount came back. Negative
 * values bring their own minus.
 */
const signed = (value: number | undefined) =>
  value === undefined ? '' : `${value > 0 ? '+' : ''}${showFigure(value, 1)}%`

/**
 * Seven cells for team and point rows alike; `line` puts the name before them. Where a value is
 * missing or a count is zero, the label goes too, so no label stands beside an empty cell.
 */
const cells = (row: MonthRow) =>
  html`<td class="k-num" data-label="Ngày có cân">${showFigure(row.days)}</td>
    <td class="k-num" data-label="Dự kiến">${showFigure(row.expected)}</td>
    <td class="k-num" data-label="Qui trả">${showFigure(row.returned)}</td>
    <td class="k-num" data-label="Chênh lệch">${signed(row.difference)}</td>
    <td class="k-num" data-label=${row.each === undefined ? nothing : 'kg/công'}>
      ${row.each === undefined ? '' : showFigure(row.each, 1)}
    </td>
    <td class="k-num" data-label=${row.violations ? 'Vi phạm' : nothing}>${row.violations || ''}</td>
    <td class="k-num" data-label=${row.inspections ? 'Phiếu kỹ thuật' : nothing}>${row.inspections || ''}</td>`

export async function bcExport() {
  const all = teams()
  // Also catches a month not yet read, because `teams` treats undefined rows as an empty list.
  if (!all.length) return showToast('Chưa có dữ liệu để xuất.', 'info')
  const percent = (value: number | undefined) => (value === undefined ? null : round(value, 1))
  // The order must match the columns in `cot` from the third on. Team and total lines put two
  // nulls before these values, for the number and the name.
  const values = (row: MonthRow) => [
    row.days,
    Math.round(row.expected),
    Math.round(row.returned),
    percent(row.difference),
    percent(row.each),
    row.violations,
    row.inspections,
  ]
  // Runs on across teams: after a team with three points, the next team's first point is 4. Team
  // lines take no number.
  let number = 0
  // File name and title use `state.month`, the month of the rows, not the one in the field. The
  // total adds up the team sums, so it covers only the chosen team if there is one, and its days
  // are again the largest count, not a sum.
  await BaoCaoExcel.xuat({
    tenTep: `Baocao_giamsat_${state.month}.xlsx`,
    sheet: 'BaoCaoThang',
    huong: 'ngang',
    tieuDe: `BÁO CÁO GIÁM SÁT THU HOẠCH MỦ — ${showMonth(state.month).toUpperCase()}`,
    cot: [
      { ten: 'STT', rong: 5, kieu: 'stt' },
      { ten: 'Điểm tiếp nhận', rong: 28, kieu: 'chu' },
      { ten: 'Ngày có cân', rong: 8, kieu: 'so' },
      { ten: 'Quy khô dự kiến (kg)', rong: 13, kieu: 'so' },
      { ten: 'Quy khô qui trả (kg)', rong: 13, kieu: 'so' },
      { ten: 'Chênh lệch (%)', rong: 10, kieu: 'so1' },
      { ten: 'kg / công', rong: 9, kieu: 'so1' },
      { ten: 'Lượt vi phạm', rong: 9, kieu: 'so' },
      { ten: 'Phiếu kiểm tra kỹ thuật', rong: 11, kieu: 'so' },
    ],
    dong: all.flatMap(({ team, rows, sum }) => [
      { cong: doiName[team] || team, gia: [null, null, ...values(sum)] },
      ...rows.map((row) => [++number, pointName(row), ...values(row)]),
    ]),
    tong: { nhan: 'TỔNG CỘNG', gia: [null, null, ...values(monthSum(all.map(({ sum }) => sum)))] },
    ghiChu: ['Dự kiến theo phiếu cân, qui trả sau nghiệm thu của nhà máy. Công = một công nhân có mủ trong một ngày.'],
  })
}

/**
 * Undefined marks a point's row. An empty text is a real team key, from records without a team, so
 * the test must not be for any falsy value.
 */
const line = ([team, row]: [team: string | undefined, row: MonthRow]) =>
  team === undefined
    ? html`<tr>
        <td class="ps-md-4">${pointName(row)}</td>
        ${cells(row)}
      </tr>`
    : html`<tr class="table-active fw-bold">
        <td>${doiName[team] || team || 'Không rõ đội'}</td>
        ${cells(row)}
      </tr>`

export const open = loadBaoCao
export const view = () => {
  const all = teams()
  // Clearing the month field changes nothing. While another month is read, or after a failure, the
  // old rows stay, and the heading keeps naming their month until new ones arrive.
  return html`<div class="k-bar align-items-end mb-3">
      <div>
        <label class="form-label" for="bcThang">Tháng</label>
        ${dateField(
          keptOverReload({
            id: 'bcThang',
            month: true,
            value: dates.bcThang,
            change(value) {
              if (!value) return
              dates.bcThang = value
              void loadBaoCao()
            },
          }),
        )}
      </div>
      ${units.select('team')}
      <span class="k-push"
        >${busyButton('📥 Xuất Excel', bcExport, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}</span
      >
    </div>
    <section class="card">
      <h2 class="card-header h5 m-0">
        ${showMonth(state.month || dates.bcThang)}
        ${state.rows && state.reckoned ? html`<small class="text-secondary">tính lúc ${state.reckoned}</small>` : nothing}
        ${state.loading && state.rows ? html`<small class="text-secondary">Đang cập nhật…</small>` : nothing}
      </h2>
      ${
        state.problem
          ? html`<div class="card-body">
              ${failure('Không tải được báo cáo.', state.problem, () => void loadBaoCao())}
            </div>`
          : nothing
      }
      ${
        state.rows
          ? html`<div class="k-scroll">
              <table class="table table-hover k-table k-stack">
                <thead>
                  <tr>
                    <th>Điểm tiếp nhận</th>
                    <th class="k-num">Ngày có cân</th>
                    <th class="k-num">Dự kiến (kg QK)</th>
                    <th class="k-num">Qui trả (kg QK)</th>
                    <th class="k-num">Chênh lệch</th>
                    <th class="k-num">kg/công</th>
                    <th class="k-num">Lượt vi phạm</th>
                    <th class="k-num">Phiếu kỹ thuật</th>
                  </tr>
                </thead>
                <tbody>
                  ${
                    all.length
                      ? more(
                          all.flatMap(({ team, rows, sum }) => [
                            [team, sum] as [string, MonthRow],
                            ...rows.map((row): [undefined, MonthRow] => [undefined, row]),
                          ]),
                          8,
                          line,
                          'dòng',
                          ([team, row]) => (team === undefined ? `${row.team} ${row.point}` : `team ${team}`),
                        )
                      : html`<tr>
                          <td colspan="8">Tháng này chưa có số liệu.</td>
                        </tr>`
                  }
                </tbody>
              </table>
            </div>`
          : state.loading
            ? skeleton()
            : nothing
      }
    </section>`
}

// The year's attendance: the days at work of each worker in each month.
import { html, nothing } from 'lit-html'
import { empty, redraw } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { unlessTyped } from '#components/fields/unless-typed'
import { ATTENDANCE_MONTHS, type AttendanceMonth } from '#records/attendance-months'
import { showShortDay, thisMonth, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { pointName } from '#sanluong/core/names'
import { firstLoads, viewData, placeScopeTest, reloads, recordsWhere, attendanceTab } from './attendance'
import { incompleteFrom } from './core/month'
import { yearSheet, yearSum, type YearWorker } from './core/year'
import { inPaperOrder, peopleTable, sheetFilters, sheetPage } from './sheet-parts'

/**
 * Reads the monthly attendance records of one year and shows them as a table with a row for each
 * worker and a column for each month. The year field writes into the state shared with the
 * attendance tab, and its change starts the load, whose result yearData holds. Drawing then
 * applies the filters to those workers, so tiles, count and table follow the same chosen rows.
 * Next to the count stand the months without figures, since a zero there does not mean that nobody
 * worked.
 */
interface YearSheet {
  nam: number
  workers: YearWorker[]
  /** Months that have begun and that the server has not computed: their zeros say nothing. */
  missing: number[]
  /** Months that were computed before they had ended, and the first day that each lacks. */
  partly?: [month: number, from: string][]
}
export const yearData = viewData<YearSheet>()
const filters = sheetFilters('ccYear')
const _ccYearFiltered = () => filters.chosen(yearData.data?.workers ?? [])
export const yearOnPaper = () => inPaperOrder(_ccYearFiltered())

/**
 * Without a year, as when the field is blank and gives 0, nothing is loaded and the sheet stays as
 * it was.
 */
function loadCcYear() {
  const { year: nam } = attendanceTab
  if (!nam) return
  return yearData.load('chamcong/nam', String(nam), async () => {
    const months = await recordsWhere<Partial<AttendanceMonth>>(ATTENDANCE_MONTHS, [['nam', '==', nam]])
    // Keyed by month text such as 2024-03. A record that lacks its time of computing still counts
    // as computed, because the test below asks for the key and not for the value.
    const computed = new Map(months.map(({ thang = '', tinhLuc }) => [thang, tinhLuc]))
    const missing = MONTHS.filter((one) => {
      const month = `${nam}-${String(one).padStart(2, '0')}`
      // Months are compared as text, which is right only with the padded zero: 2024-09 sorts
      // before 2024-10, but 2024-9 would sort after it. In May 2024 months 1 to 5 can be missing,
      // while 6 to 12 have not begun.
      return month <= thisMonth() && !computed.has(month)
    })
    const partly = [...computed].flatMap(([month, madeAt]): [number, string][] => {
      const from = incompleteFrom(month, madeAt, today())
      // The empty list drops a complete month; 2024-03 becomes 3.
      return from ? [[Number(month.slice(5)), from]] : []
    })
    return { nam, workers: yearSheet(months, placeScopeTest()), missing, partly }
  })
}
firstLoads.year = reloads.year = loadCcYear

/**
 * The load above reads this constant, so it must not run before this line has been evaluated.
 */
export const MONTHS = Array.from({ length: 12 }, (_, at) => at + 1)

export const yearView = () =>
  sheetPage({
    period: html`<div>
      <label class="form-label" for="ccYear">Năm</label>
      <input
        class="form-control"
        type="number"
        id="ccYear"
        min="2000"
        max="2100"
        style="width:7rem"
        .value=${unlessTyped(String(attendanceTab.year || ''))}
        @input=${({ target }: Event) => (attendanceTab.year = Number((target as HTMLInputElement).value))}
        @change=${loadCcYear}
      />
    </div>`,
    filters,
    found: yearData,
    load: loadCcYear,
    save: async () => (await import('./sheet-export')).ccExportYear(),
    sheet,
    hint: 'Chọn năm rồi bấm 🔄 Tải.',
  })

/**
 * With 3 missing and 5 computed too early, the text names T3, then T5 with its first lacking day.
 * Empty text means that nothing lacks.
 */
export function missingText({ missing, partly = [] }: YearSheet) {
  const months = [
    ...missing.map((month) => `T${month}`),
    ...partly.map(([month, from]) => `T${month} từ ${showShortDay(from)}`),
  ]
  return months.length ? `chưa có số liệu: ${months.join(', ')}` : ''
}

function sheet(data: YearSheet) {
  const { nam, workers } = data
  // Judged by the unfiltered workers: a year without any shows the empty message instead of this
  // note.
  const missing = workers.length ? missingText(data) : ''
  const rows = _ccYearFiltered()
  const sum = (name: 'cong' | 'nghi') => rows.reduce((total, row) => total + yearSum(row[name]), 0)
  return html`${tiles([
      { label: 'Công nhân', value: rows.length, decimals: 0 },
      { label: 'Tổng công cả năm', value: sum('cong'), decimals: 0 },
      { label: 'Tổng nghỉ cả năm', value: sum('nghi'), decimals: 0 },
    ])}
    <section class="card">
      <div class="card-header" role="status">
        ${rows.length} CN · năm ${nam}${missing ? html` <span class="text-secondary">· ${missing}</span>` : nothing}
      </div>
      ${
        rows.length
          ? peopleTable(
              rows,
              14,
              html`${MONTHS.map((month) => html`<th class="k-num">T${month}</th>`)}
                <th class="k-num">Cả năm</th>
                <th class="k-num">Nghỉ</th>`,
              line,
              'table-hover',
            )
          : empty(workers.length ? 'Không khớp lọc.' : 'Chưa có dữ liệu năm này — admin bấm ♻️ Tính sẵn.')
      }
    </section>`
}

/**
 * A month of zero or without a value shows a dot, while the two sums are printed even when zero.
 */
const line = ({ id, ten, to, cong, nghi }: YearWorker) =>
  html`<tr>
    <td>${id}</td>
    <td class="k-name k-called">${ten}</td>
    <td>${pointName(to)}</td>
    ${MONTHS.map((month) => html`<td class="k-num" data-label="T${month}">${cong[month] || html`<span class="text-secondary">·</span>`}</td>`)}
    <td class="k-num fw-bold text-success k-lead" data-label="công">${yearSum(cong)}</td>
    <td class="k-num text-danger" data-label="Nghỉ">${yearSum(nghi)}</td>
  </tr>`

publish({ loadCcYear, renderCcYear: redraw, fillCcYearDoi: redraw, onCcYearDoi: redraw })

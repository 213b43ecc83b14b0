// The month's attendance sheet: a row for each worker, a mark for each day.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { empty, redraw } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { ATTENDANCE_MONTHS, type AttendanceMonth } from '#records/attendance-months'
import { TAPPING_PLANS, type TappingPlan } from '#records/tapping-plans'
import { showDay, showDayTime, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { pointName } from '#sanluong/core/names'
import { attending, firstLoads, viewData, placeScopeTest, reloads, recordsWhere, attendanceTab } from './attendance'
import { daysInMonth, incompleteFrom, liveMonth, MANY_LEAVE_DAYS, type MonthWorker } from './core/month'
import { inPaperOrder, peopleTable, sheetFilters, sheetPage } from './sheet-parts'

/**
 * Reads, filters and draws one month of attendance marks. loadCcMonth takes the month from
 * attendanceTab and hands read to monthData; read uses the stored records of that month or, when
 * there are none, derives the marks from the tapping plans. The screen and the paper form both
 * take their rows from monthData through the same filters, but sort them differently. Nothing is
 * loaded until a month is chosen, and the live flag decides which wordings and warnings go with
 * the table.
 */
export interface MonthSheet {
  thang: string
  dim: number
  workers: MonthWorker[]
  /** Made on the page of the plans alone: the server has not computed the month. */
  live: boolean
  computedAt?: AttendanceMonth['tinhLuc']
}
export const monthData = viewData<MonthSheet>()
/**
 * The prefix gives the fields the ids ccMonthDoi, ccMonthTo and ccMonthSearch; the month field
 * itself is plain ccMonth.
 */
const filters = sheetFilters('ccMonth')
/**
 * Filtered anew at each call, so a changed filter needs a redraw but no read. Before the first
 * load the list is empty.
 */
const _ccMonthFiltered = () => filters.chosen(monthData.data?.workers ?? [])
export const monthOnPaper = () => inPaperOrder(_ccMonthFiltered())

async function read(month: string): Promise<MonthSheet> {
  const stored = await recordsWhere<Partial<AttendanceMonth>>(ATTENDANCE_MONTHS, [['thang', '==', month]])
  const [first] = stored
  if (!first) {
    // The bounds are texts, so day 31 closes shorter months too: '2026-02-28' sorts before
    // '2026-02-31'.
    const plans = await recordsWhere<TappingPlan>(TAPPING_PLANS, [
      ['ngay', '>=', `${month}-01`],
      ['ngay', '<=', `${month}-31`],
    ])
    return { thang: month, dim: daysInMonth(month), workers: liveMonth(plans, await attending()), live: true }
  }
  const inScope = placeScopeTest()
  // A record that the scope test refuses becomes an empty list and vanishes in the flattening. The
  // defaults keep incomplete records usable in sums: missing cong and nghi count as 0, and a
  // missing or empty name is replaced by the code.
  const workers = stored.flatMap((one): MonthWorker[] => {
    const { idnhanvien: id = '', ten, doiId: doi = '', toId: to = '', cells = {}, cong = 0, nghi = 0 } = one
    return inScope({ doi, to })
      ? [{ id, ten: ten || id, doi, to, cells, cong, nghi, canhBao: nghi >= MANY_LEAVE_DAYS }]
      : []
  })
  // The first record speaks for the whole month: its dim, or the calendar when that is missing or
  // 0, and its computing time.
  return { thang: month, dim: first.dim || daysInMonth(month), workers, live: false, computedAt: first.tinhLuc }
}

function loadCcMonth() {
  const { month: thang } = attendanceTab
  // The key ends in the parity of the month: '2026-07' gives 1, '2026-06' and '2026-08' give 0.
  // Neighbouring months therefore never share a key, not even 12 and 01, while the second argument
  // tells June from August.
  if (thang) return monthData.load(`chamcong/thang/${Number(thang.slice(5)) % 2}`, thang, () => read(thang)) // and the month before
}
firstLoads.month = reloads.month = loadCcMonth

/** Who prints or pays a month by a table that was made in the middle of it takes the other days for days off. */
export function incompleteText({ thang, live, computedAt }: MonthSheet) {
  // A live month has no computing time to compare with today, so it gets no warning here; its
  // header says instead that it was not computed.
  const from = live ? '' : incompleteFrom(thang, computedAt, today())
  return from
    ? `Tính sẵn khi tháng chưa hết: chưa đủ công từ ngày ${showDay(from)}. Nhờ quản trị bấm “♻️ Tính sẵn”.`
    : ''
}

/** "12/2026" */
export const monthText = (month: string) => `${Number(month.slice(5))}/${month.slice(0, 4)}`

export const monthView = () =>
  sheetPage({
    period: html`<div>
      <label class="form-label" for="ccMonth">Tháng</label>
      ${dateField({
        id: 'ccMonth',
        month: true,
        value: attendanceTab.month,
        change(chosen) {
          attendanceTab.month = chosen
          void loadCcMonth() // else the print names one month and shows another
        },
      })}
    </div>`,
    filters,
    found: monthData,
    load: loadCcMonth,
    // Imported on the click, because sheet-export itself imports this module and a static import
    // would close a circle.
    save: async () => (await import('./sheet-export')).ccExportMonth(),
    sheet,
    hint: 'Chọn tháng rồi bấm 🔄 Tải.',
  })

const sum = (rows: readonly MonthWorker[], name: 'cong' | 'nghi') => rows.reduce((total, row) => total + row[name], 0)

function sheet(data: MonthSheet) {
  const { thang, dim, live, computedAt } = data
  const rows = _ccMonthFiltered()
  // Day keys are texts without a leading zero, '1' to '28' in a month of 28 days, because cells is
  // looked up by them.
  const days = Array.from({ length: dim }, (_, at) => String(at + 1))
  const state = live
    ? 'chưa tính sẵn: theo kế hoạch cạo, chưa đối chiếu phiếu cân'
    : `tính lúc ${showDayTime(computedAt)}`
  // The column count dim + 2 covers the days and the two totals; peopleTable adds its own three,
  // so a month of 30 days spans 35. The 4 in the tile's label is fixed text and does not follow
  // MANY_LEAVE_DAYS.
  return html`${tiles([
      { label: 'Công nhân', value: rows.length, decimals: 0 },
      { label: 'Tổng công (X)', value: sum(rows, 'cong'), decimals: 0 },
      { label: 'Tổng nghỉ (N)', value: sum(rows, 'nghi'), decimals: 0 },
      { label: 'CN nghỉ ≥4', value: rows.filter(({ canhBao }) => canhBao).length, decimals: 0, colour: '#c77700' },
    ])}
    ${incompleteText(data) ? html`<div class="alert alert-warning py-2 mb-0" role="status">${incompleteText(data)}</div>` : nothing}
    <section class="card">
      <div class="card-header" role="status">
        ${rows.length} CN · tháng
        ${monthText(thang)}${live || computedAt ? html` <span class="text-secondary">· ${state}</span>` : nothing}
      </div>
      ${
        rows.length
          ? peopleTable(
              rows,
              dim + 2,
              html`<th class="k-num">Công</th>
                <th class="k-num">Nghỉ</th>
                ${days.map((day) => html`<th class="text-center px-1">${day}</th>`)}`,
              (row) => line(row, days),
            )
          : empty('Không có dữ liệu khớp lọc.')
      }
    </section>`
}

/** A phone names the days off alone. */
const marks = {
  X: 'text-center px-1 k-off text-success fw-bold',
  N: 'text-center px-1 text-danger fw-bold bg-danger-subtle',
}

/**
 * A day without an entry in cells has no mark and takes the bare class instead of a lookup in
 * marks. With nothing, lit-html leaves the style attribute out altogether.
 */
const line = ({ id, ten, to, cells, cong, nghi, canhBao }: MonthWorker, days: readonly string[]) =>
  html`<tr style=${canhBao ? '--bs-table-bg:#fff4dc' : nothing}>
    <td>${id}</td>
    <td class="k-name k-called">${ten}${canhBao ? ' ⚠' : ''}</td>
    <td>${pointName(to)}</td>
    <td class="k-num fw-bold k-lead" data-label="công">${cong}</td>
    <td class="k-num" data-label="Nghỉ">${nghi}</td>
    ${days.map((day) => {
      const mark = cells[day]
      return html`<td class=${mark ? marks[mark] : 'px-1'} data-label=${day}>${mark}</td>`
    })}
  </tr>`

// The three redraw names read no records: filters apply while drawing, so the loaded month is
// enough.
publish({ loadCcMonth, renderCcMonth: redraw, fillCcMonthDoi: redraw, onCcMonthDoi: redraw })

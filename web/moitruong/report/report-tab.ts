// The results of a period against the regulation: one row per station and day, as the periodic report takes them.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { empty, failure } from '#components/screens'
import { showToast } from '#components/toast'
import { readerOf } from '#components/tables/reading'
import { periodFields, periodOf, stationWords } from '#moitruong/charts/period'
import { LIMITS_CHANGED, LIMITS_STAY, readAudit } from '#moitruong/config/log'
import { stats } from '#moitruong/core/analytics'
import { type Judge, normPt, PARAMS } from '#moitruong/core/limits'
import { loadReadings, page, type ReportRow, stName } from '#moitruong/page'
import { PARAM_KEYS, type ParamKey, type ReadingDay } from '#records/environment'
import { dayOf, showDay } from '#utils/dates'
import { BaoCaoExcel, type ReportColumn } from '#utils/papers/excel-report'
import { round, showNumber } from '#utils/numbers'
import { mapInSlices } from '#utils/page/slices'
import { openDetail } from './detail'

/** What stands in the report; no rows before it is there. */
export const report = {
  loading: false,
  problem: '',
  rows: [] as ReportRow[],
  from: '',
  to: '',
  words: '',
  /** Other limits held for some of it; '' when these did all the time. */
  limits: '',
  judge: undefined as Judge | undefined,
}

/**
 * Makes one day of one station into a row of the report, judged by `page.judge` as it is at this
 * moment. `loadReport` therefore calls it after the settings have come.
 */
export function rowOf({ tag, date, points }: ReadingDay): ReportRow {
  const { THRESHOLDS, evalParam } = page.judge
  // The days may be the very objects that `loadReadings` keeps for other tabs. `map` makes a new
  // array, so sorting does not reorder theirs. Times compare as text, which is right for hours of
  // two digits: '09:50' comes before '10:00'.
  const known = points.map(normPt).sort((a, b) => (a.t < b.t ? -1 : 1))
  const cells = Object.fromEntries(
    PARAM_KEYS.map((p) => {
      const values = known.map((point) => point[p])
      // Nulls are passed over before judging: a time without this parameter is no exceedance.
      const exceed = values.filter((v) => v !== null && evalParam(p, v) === 'bad').length
      // Null says that the parameter has no limit, 0 that it has one and kept it. The screen shows
      // neither; the Excel sheet writes 0 for both.
      return [p, { stats: stats(values, p), exceed: THRESHOLDS[p] ? exceed : null }]
    }),
  ) as ReportRow['cells']
  return { name: stName(tag), date, tag, points: known, cells }
}

/** All days are judged by the limits of today: who reads the counts must know that others held when it was measured. */
async function formerLimits(from: string) {
  // There is no upper bound on purpose of the judging: for a period of 1 to 7 March, a change on
  // 20 March counts too, since the days are judged by what holds now. A change before `from` does
  // not matter. An entry without `detail` counts as a change of limits.
  const changes = (await readAudit()).filter(
    ({ action, detail, ts }) =>
      action === LIMITS_CHANGED && !detail?.endsWith(LIMITS_STAY) && dayOf(new Date(ts)) >= from,
  )
  // Several changes on one day name that day once.
  const days = [...new Set(changes.map(({ ts }) => showDay(new Date(ts))))]
  return days.length
    ? `Ngưỡng/hệ số đã sửa ngày ${days.join(', ')}: số lần vượt của cả kỳ tính theo ngưỡng hiện nay, không theo ngưỡng lúc đo.`
    : ''
}

/**
 * What the function given to `read` returns ends up in `report`, where the view and the export
 * find it.
 */
const read = readerOf(report)
export function loadReport() {
  report.rows = [] // an export must not give an earlier period for this one
  return read(async () => {
    const { from, to, tag } = periodOf('report')
    // The two reads do not depend on each other and run side by side. If either fails, the report
    // fails: counts without the warning about former limits would mislead.
    const [docs, limits] = await Promise.all([loadReadings(from, to, tag), formerLimits(from)])
    // Must come after the readings: `loadReadings` waits for `page.settings`, and before that the
    // judge may still be the default one. Taken before the rows are made, so that if `page.judge`
    // is replaced meanwhile, `open` sees a difference and builds the report again.
    const { judge } = page
    // Station first, then day: 'A2026-03-02' stands before 'B2026-03-01'. Table and Excel sheet
    // take the rows in this order and do not sort again.
    const key = (one: ReadingDay) => one.tag + one.date
    const rows = await mapInSlices(
      docs.sort((a, b) => (key(a) < key(b) ? -1 : 1)),
      rowOf,
    )
    // The period goes along with its rows, so that an export names the days it holds even when
    // other dates have been chosen in the fields since.
    return { rows, from, to, limits, judge, words: `${showDay(from)} → ${showDay(to)} · ${stationWords(tag)}` }
  })
}

/** Kept until it is asked for anew, or the limits are others. */
export const open = () => {
  // Compares the object, not the limits in it. Before the first report `report.judge` is
  // undefined, so the first opening loads; while a report is loading no second one is started.
  if (!report.loading && report.judge !== page.judge) return loadReport()
}

export async function exportReportExcel() {
  // Writes what was last loaded and reads nothing itself. As `loadReport` empties the rows first,
  // an export during loading ends here as well.
  const { rows, from, to, limits } = report
  if (!rows.length) return showToast('Chưa có dữ liệu báo cáo', 'error')
  const cot: ReportColumn[] = [
    { ten: 'STT', rong: 4.5, kieu: 'stt' },
    { ten: 'Trạm', rong: 16, kieu: 'chu' },
    { ten: 'Ngày', rong: 10, kieu: 'ma' },
  ]
  // Four columns for each parameter under a common head. `cells` below has to give four values in
  // the same order: mean, lowest, highest, exceedances.
  for (const p of PARAM_KEYS) {
    const { label, unit } = PARAMS[p]
    const nhom = unit ? `${label} (${unit})` : label
    for (const ten of ['TB', 'Min', 'Max']) cot.push({ ten, nhom, rong: 6.5, kieu: 'so2' })
    cot.push({ ten: 'Vượt', nhom, rong: 5, kieu: 'so' })
  }
  const cells = ({ cells: all }: ReportRow, p: ParamKey) => {
    const { stats: sum, exceed } = all[p]
    // Four nulls keep the later parameters under their own heads when this one has no statistics
    // for the day.
    return sum ? [...[sum.mean, sum.min, sum.max].map((v) => round(v, 2)), exceed ?? 0] : [null, null, null, null]
  }
  await BaoCaoExcel.xuat({
    tenTep: `Quantrac_moitruong_${from}_${to}.xlsx`,
    sheet: 'Quan trac',
    huong: 'ngang',
    tieuDe: 'BÁO CÁO KẾT QUẢ QUAN TRẮC NƯỚC THẢI TỰ ĐỘNG',
    phuDe: `Từ ngày ${showDay(from)} đến ngày ${showDay(to)} · đối chiếu QCVN 40:2011/BTNMT`,
    cot,
    dong: rows.map((row, at) => [at + 1, row.name, showDay(row.date), ...PARAM_KEYS.flatMap((p) => cells(row, p))]),
    ghiChu: [
      'TB / Min / Max: trung bình, nhỏ nhất, lớn nhất các lần đo trong ngày (đã loại giá trị bất thường của thiết bị). Vượt: số lần đo vượt ngưỡng QCVN.',
      ...(limits ? [limits] : []),
    ],
  })
}

// ---- the view

function cell(row: ReportRow, p: ParamKey) {
  const { stats: sum, exceed } = row.cells[p]
  if (!sum) return html`<td class="k-num" data-label=${PARAMS[p].label}>–</td>`
  // The mean decides the decimals for all three numbers, so they match within a cell: a mean of
  // 7.2 gives two decimals, one of 80 gives one, also for a lowest value of 9.
  const show = (v: number) => showNumber(v, sum.mean < 10 ? 2 : 1)
  // Null and 0 look alike here: red and the count of times need at least one exceedance.
  const look = exceed ? 'btn btn-link text-end text-danger fw-bold' : 'btn btn-link text-end text-body fw-normal'
  return html`<td class="k-num" data-label=${PARAMS[p].label}>
    <button type="button" class=${look} title="Xem chi tiết theo giờ" @click=${() => openDetail(row, p)}>
      ${show(sum.mean)}<br /><small>${show(sum.min)}–${show(sum.max)}${exceed ? ` ⚠ ${exceed} lần` : ''}</small>
    </button>
  </td>`
}

function table() {
  const { rows, from, to, words, limits } = report
  // For paper alone: the bar with the choosers is not printed, so this line has to name the period
  // and the stations.
  return html`<p class="d-none d-print-block">Kỳ báo cáo: ${words}</p>
    <p class="m-0">
      Kỳ báo cáo: <b>${showDay(from)}</b> → <b>${showDay(to)}</b> · Cột hiển thị Min / Trung bình / Max. Số
      <span class="text-danger">đỏ</span> = vượt ngưỡng QCVN 40:2011. Đã loại giá trị phi lý do cảm biến rớt (pH≤0, nồng
      độ âm) khỏi thống kê và số lần vượt.
      <span class="no-print">👉 Bấm vào ô số liệu để xem chi tiết từng thời điểm & giá trị ghi nhận.</span>
    </p>
    ${limits ? html`<p class="m-0 text-danger">${limits}</p>` : nothing}
    <section class="card">
      <div class="k-scroll">
        <table class="table k-table k-tight k-stack">
          <thead>
            <tr>
              <th class="k-name">Trạm</th>
              <th>Ngày</th>
              ${PARAM_KEYS.map(
                (p) =>
                  html`<th class="k-num">
                    ${PARAMS[p].label}<br /><small>${PARAMS[p].unit && `${PARAMS[p].unit} · `}TB (Min–Max)</small>
                  </th>`,
              )}
            </tr>
          </thead>
          <tbody>
            ${rows.map(
              (row) =>
                html`<tr>
                  <td class="k-name">${row.name}</td>
                  <td>${showDay(row.date)}</td>
                  ${PARAM_KEYS.map((p) => cell(row, p))}
                </tr>`,
            )}
          </tbody>
        </table>
      </div>
    </section>`
}

function body() {
  // The order matters. Rows are empty while loading and after a failure, so both must be ruled out
  // before an empty list may be called 'no data'. Without a judge no report has been made yet, and
  // nothing is shown.
  const { loading, problem, rows, judge } = report
  if (loading) return empty('Đang lập báo cáo…', nothing, '⏳')
  if (problem) return failure(`Lỗi: ${problem}`, '', () => void loadReport())
  if (!judge) return nothing
  return rows.length ? table() : empty('Không có dữ liệu.', nothing, '🌱')
}

export const view = () => [
  html`<div class="k-bar no-print">
    ${periodFields('report')} ${busyButton('🧾 Lập báo cáo', loadReport, { busy: 'Đang lập…' })}
    ${busyButton('⬇ Xuất Excel', exportReportExcel, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}
  </div>`,
  body(),
]

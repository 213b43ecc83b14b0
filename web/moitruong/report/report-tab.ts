// The results of a period against the regulation: one row per station and day, as the periodic report takes them.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { empty, failure, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { periodFields, periodOf, stationWords } from '#moitruong/charts/period'
import { LIMITS_CHANGED, LIMITS_STAY, readAudit } from '#moitruong/config/log'
import { stats } from '#moitruong/core/analytics'
import { normPt, PARAMS } from '#moitruong/core/limits'
import { loadReadings, page, type ReportRow, stName } from '#moitruong/page'
import { PARAM_KEYS, type ParamKey, type ReadingDay } from '#records/environment'
import { dayOf, showDay } from '#utils/dates'
import { BaoCaoExcel, type ReportColumn } from '#utils/papers/excel-report'
import { round, showNumber } from '#utils/numbers'
import { mapInSlices } from '#utils/page/slices'
import { openDetail } from './detail'

const state = { body: '' as '' | 'loading' | 'ready', problem: '', period: '', judge: page.judge }
let run = 0

export function rowOf({ tag, date, points }: ReadingDay): ReportRow {
  const { THRESHOLDS, evalParam } = page.judge
  const known = points.map(normPt).sort((a, b) => (a.t < b.t ? -1 : 1))
  const cells = Object.fromEntries(
    PARAM_KEYS.map((p) => {
      const values = known.map((point) => point[p])
      const exceed = values.filter((v) => v !== null && evalParam(p, v) === 'bad').length
      return [p, { stats: stats(values, p), exceed: THRESHOLDS[p] ? exceed : null }]
    }),
  ) as ReportRow['cells']
  return { name: stName(tag), date, tag, points: known, cells }
}

/** All days are judged by the limits of today: who reads the counts must know that others held when it was measured. */
async function formerLimits(from: string) {
  const changes = (await readAudit()).filter(
    ({ action, detail, ts }) =>
      action === LIMITS_CHANGED && !detail?.endsWith(LIMITS_STAY) && dayOf(new Date(ts)) >= from,
  )
  const days = [...new Set(changes.map(({ ts }) => showDay(new Date(ts))))]
  return days.length
    ? `Ngưỡng/hệ số đã sửa ngày ${days.join(', ')}: số lần vượt của cả kỳ tính theo ngưỡng hiện nay, không theo ngưỡng lúc đo.`
    : ''
}

export async function loadReport() {
  const mine = ++run
  const { from, to, tag } = periodOf('report')
  Object.assign(state, { body: 'loading', problem: '' })
  redraw()
  try {
    const [docs, limits] = await Promise.all([loadReadings(from, to, tag), formerLimits(from)])
    if (mine !== run) return
    const key = (one: ReadingDay) => one.tag + one.date
    state.judge = page.judge
    const rows = await mapInSlices(
      docs.sort((a, b) => (key(a) < key(b) ? -1 : 1)),
      rowOf,
    )
    if (mine !== run) return
    page.reportData = rows.length ? { rows, columns: PARAM_KEYS, from, to, limits } : null
    state.period = `${showDay(from)} → ${showDay(to)} · ${stationWords(tag)}`
  } catch (error) {
    console.error('[report]', error)
    if (mine !== run) return
    state.problem = reasonOf(error)
    page.reportData = null // an export must not give an earlier period for this one
  }
  state.body = 'ready'
  redraw()
}

/** Kept until it is asked for anew, or the limits are others. */
export const open = () => {
  if (!state.body || state.judge !== page.judge) return loadReport()
}

export async function exportReportExcel() {
  const { reportData } = page
  if (!reportData) return showToast('Chưa có dữ liệu báo cáo', 'error')
  const { rows, columns, from, to, limits } = reportData
  const cot: ReportColumn[] = [
    { ten: 'STT', rong: 4.5, kieu: 'stt' },
    { ten: 'Trạm', rong: 16, kieu: 'chu' },
    { ten: 'Ngày', rong: 10, kieu: 'ma' },
  ]
  for (const p of columns) {
    const { label, unit } = PARAMS[p]
    const nhom = unit ? `${label} (${unit})` : label
    for (const ten of ['TB', 'Min', 'Max']) cot.push({ ten, nhom, rong: 6.5, kieu: 'so2' })
    cot.push({ ten: 'Vượt', nhom, rong: 5, kieu: 'so' })
  }
  const cells = ({ cells: all }: ReportRow, p: ParamKey) => {
    const { stats: sum, exceed } = all[p]
    return sum ? [...[sum.mean, sum.min, sum.max].map((v) => round(v, 2)), exceed ?? 0] : [null, null, null, null]
  }
  await BaoCaoExcel.xuat({
    tenTep: `Quantrac_moitruong_${from}_${to}.xlsx`,
    sheet: 'Quan trac',
    huong: 'ngang',
    tieuDe: 'BÁO CÁO KẾT QUẢ QUAN TRẮC NƯỚC THẢI TỰ ĐỘNG',
    phuDe: `Từ ngày ${showDay(from)} đến ngày ${showDay(to)} · đối chiếu QCVN 40:2011/BTNMT`,
    cot,
    dong: rows.map((row, at) => [at + 1, row.name, showDay(row.date), ...columns.flatMap((p) => cells(row, p))]),
    ghiChu: [
      'TB / Min / Max: trung bình, nhỏ nhất, lớn nhất các lần đo trong ngày (đã loại giá trị bất thường của thiết bị). Vượt: số lần đo vượt ngưỡng QCVN.',
      ...(limits ? [limits] : []),
    ],
  })
}

// ---- the view

function cell(row: ReportRow, at: number, p: ParamKey) {
  const { stats: sum, exceed } = row.cells[p]
  if (!sum) return html`<td class="k-num" data-label=${PARAMS[p].label}>–</td>`
  const show = (v: number) => showNumber(v, sum.mean < 10 ? 2 : 1)
  const look = exceed ? 'btn btn-link text-end text-danger fw-bold' : 'btn btn-link text-end text-body fw-normal'
  return html`<td class="k-num" data-label=${PARAMS[p].label}>
    <button type="button" class=${look} title="Xem chi tiết theo giờ" @click=${() => openDetail(at, p)}>
      ${show(sum.mean)}<br /><small>${show(sum.min)}–${show(sum.max)}${exceed ? ` ⚠ ${exceed} lần` : ''}</small>
    </button>
  </td>`
}

function table({ rows, columns, from, to, limits }: NonNullable<typeof page.reportData>) {
  return html`<p class="d-none d-print-block">Kỳ báo cáo: ${state.period}</p>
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
              ${columns.map(
                (p) =>
                  html`<th class="k-num">
                    ${PARAMS[p].label}<br /><small>${PARAMS[p].unit && `${PARAMS[p].unit} · `}TB (Min–Max)</small>
                  </th>`,
              )}
            </tr>
          </thead>
          <tbody>
            ${rows.map(
              (row, at) =>
                html`<tr>
                  <td class="k-name">${row.name}</td>
                  <td>${showDay(row.date)}</td>
                  ${columns.map((p) => cell(row, at, p))}
                </tr>`,
            )}
          </tbody>
        </table>
      </div>
    </section>`
}

function body() {
  if (!state.body) return nothing
  if (state.body === 'loading') return empty('Đang lập báo cáo…', nothing, '⏳')
  if (state.problem) return failure(`Lỗi: ${state.problem}`, '', () => void loadReport())
  return page.reportData ? table(page.reportData) : empty('Không có dữ liệu.', nothing, '🌱')
}

export const view = () => [
  html`<div class="k-bar no-print">
    ${periodFields('report')} ${busyButton('🧾 Lập báo cáo', loadReport, { busy: 'Đang lập…' })}
    ${busyButton('⬇ Xuất Excel', exportReportExcel, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}
  </div>`,
  body(),
]

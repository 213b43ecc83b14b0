// What to buy for the next session, by the last three.
import { html } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { publish } from '#utils/modules'
import { type Forecast, forecastOf } from '#vpp/core/forecast'
import { allOrders } from '#vpp/orders/steps'
import { reading } from '#components/tables/reading'
import { showToast } from '#components/toast'
import { dayInFileName, reportDay, excelFileName, reportSheet } from '#vpp/reports'
import { recentSessions } from '#vpp/sessions/sessions'

/**
 * Forecasts the purchase for the next session from the orders of the three recent ones, counting
 * only orders whose status is in this list. The reading keeps the resulting rows, and both the
 * table and the Excel export take them from there. The export therefore reads nothing itself and
 * depends on an earlier load.
 */
const COUNTED = ['Chờ Xuất Kho', 'Đã Xuất Kho', 'Đã Nhận', 'Đã Phát']

const forecast = reading('Lỗi tải dữ liệu', async () => {
  const sessions = await recentSessions(3)
  // A session in which no order has a counted status still yields an empty list, so it keeps its
  // place among the three instead of dropping out.
  const ordersOf = async ({ id }: { id: string }) =>
    (await allOrders(id)).filter(({ status }) => COUNTED.includes(status))
  // Promise.all returns the lists in the order of the sessions, whichever read finishes first. A
  // trend has a direction, so that order must be kept.
  return forecastOf(await Promise.all(sessions.map(ordersOf)))
})
const loadForecast = forecast.load
export const open = loadForecast

export async function exportForecast() {
  // Data is unset until a load has succeeded; that case and a forecast without rows end in the
  // same message.
  const rows = forecast.data ?? []
  if (!rows.length) return showToast('Không có dữ liệu để xuất', 'error')
  // The fallback to 0 also tidies the rounding: a trend of -0.4 rounds to negative zero, which is
  // falsy and becomes a plain 0, as does NaN.
  const records = rows.map((row) => ({
    'Sản phẩm': row.productName,
    ĐVT: row.unit,
    'TB 3 đợt': row.avg,
    'Xu hướng': Math.round(row.trend) || 0,
    'Dự báo': row.forecast,
  }))
  const about = `Theo trung bình và xu hướng 3 đợt gần nhất · ngày lập ${reportDay()}`
  const sheet = reportSheet('Du bao', 'DỰ BÁO NHU CẦU MUA HÀNG ĐỢT TỚI', about, records)
  const ghiChu = [
    'TB 3 đợt: số lượng trung bình 3 đợt đăng ký gần nhất; Xu hướng: mức tăng/giảm giữa các đợt; Dự báo: số lượng đề xuất mua đợt tới.',
  ]
  const done = await BaoCaoExcel.xuatNhieu({
    tenTep: excelFileName(`DuBaoMuaHang_${dayInFileName()}.xlsx`),
    trang: [{ ...sheet, ghiChu }],
  })
  if (done) showToast('Đã xuất Excel dự báo', 'success')
}

/**
 * The arrow follows the trend before rounding, the number after it. So 0.3 shows as rising with
 * +0, and only a trend of exactly 0, or one that is not a number, gets the neutral arrow.
 */
function trendText(trend: number) {
  const rounded = Math.round(trend) || 0
  if (trend > 0) return html`<span class="text-success">📈 +${rounded}</span>`
  return trend < 0
    ? html`<span class="text-danger">📉 ${rounded}</span>`
    : html`<span class="text-secondary">→ 0</span>`
}

const columns: PlainColumn<Forecast>[] = [
  { label: 'Sản phẩm', breaks: true, show: ({ productName }) => productName },
  { label: 'ĐVT', phone: 'bare', show: ({ unit }) => unit },
  { label: 'Trung bình', number: true, show: ({ avg }) => avg },
  { label: 'Xu hướng', number: true, show: ({ trend }) => trendText(trend) },
  {
    label: 'Dự báo',
    number: true,
    phone: 'first',
    // Renamed while unpacking, because the module's reading is already called forecast.
    show: ({ forecast: next }) => html`<strong class="text-primary">${next}</strong>`,
  },
]
/**
 * Made once, outside the view, so every drawing of the table shares it.
 */
const more = unroll()

export const view = () =>
  html`<div class="k-bar align-items-center mb-2">
      <span class="text-secondary">Theo trung bình và xu hướng 3 đợt gần nhất</span>
      ${busyButton('⬇️ Xuất Excel', exportForecast, { look: 'btn btn-outline-secondary k-push', busy: 'Đang xuất…' })}
    </div>
    <div class="card">
      ${forecast.view((rows) =>
        table({ columns, rows, more, rest: 'sản phẩm', none: 'Không đủ dữ liệu để dự báo', bodyId: 'forecastTable' }),
      )}
    </div>`

publish({ loadForecast, exportForecast })

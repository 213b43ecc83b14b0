// The first screen of the reports: orders by status and department, and the approved ones as an Excel file.
import { html } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { reasonOf } from '#utils/reason'
import { table } from '#components/tables/plain-table'
import { reading } from '#components/tables/reading'
import { tiles } from '#components/tables/tiles'
import { showToast } from '#components/toast'
import type { SupplyOrder } from '#records/supplies'
import { showDay } from '#utils/dates'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { publish } from '#utils/modules'
import { APPROVED, ISSUED } from '#vpp/constants'
import { allOrders, codeOf, countPieces } from '#vpp/orders/steps'
import { codeOfUnit, loadPersonnelData } from '#vpp/people'
import { dayInFileName, reportDay, excelFileName, reportSheet } from '#vpp/reports'
import { byDepartment, byStatus, type DepartmentFigures } from './figures'

/**
 * Shows all orders by status and department, and writes the approved ones to an Excel file. The
 * screen draws from the figures its reading holds, while the export reads the orders afresh, so
 * the file can be newer than what is displayed. The tiles and the department table are exported
 * because the session summary draws with them too.
 */
const summary = reading(
  'Lỗi tải báo cáo',
  async () => {
    // The personnel data is awaited along with the orders, though its result is dropped, so that
    // it is in place when byDepartment calls codeOfUnit.
    const [orders] = await Promise.all([allOrders(), loadPersonnelData()])
    return { counts: byStatus(orders), departments: byDepartment(orders, codeOfUnit) }
  },
  true,
)
const loadReports = () => summary.load()
export const open = loadReports

/**
 * Builds two sheets from the same filtered orders, so the sums per department match the detailed
 * rows. With no approved order it returns an empty list, which exportReport takes as the sign to
 * stop before making a file.
 */
function reportSheets(every: readonly SupplyOrder[]) {
  const orders = every.filter(({ status }) => APPROVED.includes(status))
  if (!orders.length) return []
  const details = orders.map((order) => ({
    'Mã đơn': codeOf(order),
    'Người đề nghị': order.requesterName,
    'Đơn vị': order.department,
    'Đợt ĐK': order.sessionName || '-',
    'Số SP': countPieces(order),
    'Tổng tiền': order.total || 0,
    'Trạng thái': order.status,
    'Ngày tạo': showDay(order.createdAt) || '-',
  }))
  // Received orders count as issued here, whereas the screen uses the default of byDepartment,
  // which is ISSUED alone. One order at ISSUED and one at 'Đã Nhận' give 2 issued in the file, but
  // 1 issued and 1 other on the screen.
  const sums = byDepartment(orders, codeOfUnit, [ISSUED, 'Đã Nhận']).map((one) => ({
    'Đơn vị': one.department,
    'Số đơn': one.orders,
    'Số SP': one.pieces,
    'Tổng tiền': one.money,
    'Đã xuất': one.issued,
    'Chờ xử lý': one.others,
  }))
  const about = `Các đơn đã duyệt · ngày lập ${reportDay()}`
  return [
    reportSheet('Tong hop theo DV', 'TỔNG HỢP VĂN PHÒNG PHẨM THEO ĐƠN VỊ', about, sums),
    reportSheet('Chi tiet don hang', 'CHI TIẾT ĐƠN HÀNG VĂN PHÒNG PHẨM', about, details, 'ngang'),
  ]
}

/**
 * Errors from reading, building and writing all end in the one catch, which logs them and shows
 * the reason, so the button's caller gets no rejection.
 */
export async function exportReport() {
  showToast('Đang xuất báo cáo...', 'info')
  try {
    // Must finish before reportSheets runs, since that groups by codeOfUnit without waiting for
    // anything.
    const [orders] = await Promise.all([allOrders(), loadPersonnelData()])
    const trang = reportSheets(orders)
    if (!trang.length) return showToast('Không có đơn đã duyệt để xuất', 'warning')
    const done = await BaoCaoExcel.xuatNhieu({ tenTep: excelFileName(`BaoCao_VPP_${dayInFileName()}.xlsx`), trang })
    // The export can end without an error and still return a falsy result; success is announced
    // only when it does not.
    if (done) showToast('Đã xuất báo cáo thành công!', 'success')
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Lỗi xuất báo cáo: ${reasonOf(error)}`, 'error')
  }
}

/**
 * The last three tiles need not add up to the first: of 10 orders with 2 refused, the total says
 * 10 and the others share 8.
 */
export const statusTiles = ({ total, pending, approved, issued }: ReturnType<typeof byStatus>) =>
  tiles([
    { label: '📋 Tổng số đơn', value: total, decimals: 0 },
    { label: '⏳ Chờ duyệt', value: pending, decimals: 0 },
    { label: '✅ Đã duyệt', value: approved, decimals: 0 },
    { label: '📦 Đã xuất kho', value: issued, decimals: 0 },
  ])

/**
 * The last column is whatever byDepartment did not count as issued. On this screen no order is
 * filtered out beforehand, so it includes refused and cancelled ones.
 */
export const departmentTable = (departments: readonly DepartmentFigures[]) =>
  table({
    columns: [
      { label: 'Đơn vị', show: (one) => one.department, breaks: true },
      { label: 'Số đơn', show: (one) => one.orders, number: true },
      { label: 'Số SP', show: (one) => one.pieces, number: true },
      { label: 'Đã xuất', show: (one) => one.issued, number: true },
      { label: 'Chưa xuất', show: (one) => one.others, number: true },
    ],
    rows: departments,
    none: 'Chưa có dữ liệu',
    stack: true,
  })

export const view = () =>
  summary.view(
    ({ counts, departments }) =>
      html`${statusTiles(counts)}
        <div class="k-bar my-2">
          ${busyButton('⬇️ Xuất Excel', exportReport, { look: 'btn btn-outline-secondary k-push', busy: 'Đang xuất…' })}
        </div>
        <div class="card">${departmentTable(departments)}</div>`,
  )

publish({ loadReports, exportReport })

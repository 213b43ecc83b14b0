// The waiting orders as an Excel workbook: by product, by order, line by line.
import { showToast } from '#components/toast'
import type { SupplyOrder } from '#records/supplies'
import { showDay } from '#utils/dates'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { unaccented } from '#utils/text'
import { lineKey, sumProducts } from '#vpp/core/lines'
import { codeOf, countPieces } from '#vpp/orders/steps'
import { dayInFileName, reportDay, excelFileName, reportSheet } from '#vpp/reports'

export interface Demand {
  name: string
  unit: string
  quantity: number
  /** Order lines. */
  lines: number
}

/** By product, the largest quantity first. */
export function demandOf(orders: readonly SupplyOrder[]): Demand[] {
  // Counted separately because the sums taken from `sumProducts` below carry no number of lines.
  const lines = new Map<string, number>()
  for (const key of orders.flatMap(({ items }) => (items ?? []).map(lineKey))) lines.set(key, (lines.get(key) ?? 0) + 1)
  // The `!` on `lines.get(key)` holds only while `sumProducts` keys its rows the way `lineKey`
  // does; change one and the other must follow. Sorting touches only the new array from `map`, and
  // equal quantities keep their order.
  return sumProducts(orders)
    .map(({ key, productName: name, unit, totalQuantity: quantity }) => ({
      name,
      unit,
      quantity,
      lines: lines.get(key)!,
    }))
    .sort((a, b) => b.quantity - a.quantity)
}

/** What a list shows, and how its export calls that. */
export function filterOrders(orders: readonly SupplyOrder[], by: { department: string; search: string }) {
  // The search and the fields it is compared with go through the same `unaccented`, so both sides
  // must keep using it. An order passes when one of its three fields contains the text.
  const text = unaccented(by.search)
  // Orders must meet both conditions when a department and a search are set; `scope` then shows
  // the department, which goes before the search.
  return {
    orders: orders.filter(
      ({ id, maDK, requesterName, department }) =>
        (!by.department || department === by.department) &&
        [id, maDK, requesterName].some((one) => unaccented(one).includes(text)),
    ),
    scope: by.department || (text ? 'Theo ô tìm kiếm' : 'Tất cả đơn vị'),
  }
}

function waitingSheets(orders: readonly SupplyOrder[], suffix: string, scope: string) {
  const about = `${scope} · ngày lập ${reportDay()}`
  const products = demandOf(orders).map(({ name, unit, quantity, lines }, at) => ({
    STT: at + 1,
    'Sản phẩm': name,
    ĐVT: unit,
    'Tổng SL': quantity,
    'Số đơn': lines,
  }))
  // Numbered in the order received: the caller's sorting is kept here, unlike the product sheet,
  // which goes by quantity.
  const list = orders.map((order, at) => ({
    STT: at + 1,
    'Mã đơn': codeOf(order),
    'Người YC': order.requesterName,
    'Đơn vị': order.department,
    'Đợt ĐK': order.sessionName || '-',
    'Số SP': countPieces(order),
    'Ngày tạo': showDay(order.createdAt),
  }))
  // One row for each order line, with the order's code repeated so that a row can be read alone. A
  // quantity stored as the text "3" becomes 3, a missing one 0.
  const lines = orders.flatMap(({ id, maDK, requesterName, department, items }) =>
    (items ?? []).map(({ name, productName, unit, quantity }) => ({
      'Mã đơn': codeOf({ id, maDK }),
      'Người YC': requesterName,
      'Đơn vị': department,
      'Sản phẩm': name || productName || '',
      ĐVT: unit,
      'Số lượng': Number(quantity) || 0,
    })),
  )
  // Orders without any lines give two sheets; the third is left out rather than made empty.
  return [
    reportSheet('Tong hop theo SP', `BẢNG TỔNG HỢP VPP ${suffix}`, about, products),
    reportSheet('Danh sach don', `DANH SÁCH ĐƠN ${suffix}`, about, list, 'ngang'),
    ...(lines.length
      ? [reportSheet('Chi tiet mat hang', `CHI TIẾT MẶT HÀNG ĐƠN ${suffix}`, about, lines, 'ngang')]
      : []),
  ]
}

/**
 * An empty list ends with a warning before any sheet is built. The success message waits for a
 * truthy answer from the export.
 */
export async function exportWaitingOrders(orders: readonly SupplyOrder[], base: string, suffix: string, scope: string) {
  if (!orders.length) return showToast('Không có đơn để xuất', 'warning')
  const trang = waitingSheets(orders, suffix, scope)
  if (await BaoCaoExcel.xuatNhieu({ tenTep: excelFileName(`${base}_${dayInFileName()}.xlsx`), trang }))
    showToast('Đã tải file Excel', 'success')
}

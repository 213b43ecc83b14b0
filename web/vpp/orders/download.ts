// One order as an Excel sheet, and the button for it in a row of any list.
import { button } from '#components/button'
import { showToast } from '#components/toast'
import { reasonOf } from '#utils/reason'
import { SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { showDay } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { BaoCaoExcel } from '#utils/papers/excel-report'
import { publish } from '#utils/modules'
import { plainLetters } from '#utils/text'
import { codeOf, orderIn } from './steps'
import { dayInFileName, sessionLabel, excelFileName, reportSheet } from '#vpp/reports'

async function exportSingleOrder(id: string) {
  try {
    // Read anew by id, so the sheet shows the order as stored now and not as the list last drew
    // it.
    const order = orderIn(await getDocFromServer(doc(db, SUPPLY_ORDERS, id)))
    if (!order) return showToast('Không tìm thấy đơn hàng', 'error')
    const { items, requesterName, department, sessionName, createdAt, status } = order
    if (!items.length) return showToast('Đơn không có mặt hàng nào', 'warning')
    // One line of facts above the table. Missing values show as "-", while a missing session is
    // left out altogether.
    const about = [
      `Người đề nghị: ${requesterName || '-'}`,
      `Đơn vị: ${department || '-'}`,
      ...(sessionName ? [sessionLabel(sessionName)] : []),
      `Mã đơn: ${codeOf(order)}`,
      `Ngày tạo: ${showDay(createdAt)}`,
      `Trạng thái: ${status || '-'}`,
    ].join(' · ')
    // Rows are numbered from 1. The quantity is forced to a number so that the sheet gets a
    // numeric cell: "3" becomes 3, and a missing or unreadable value becomes 0.
    const rows = items.map(({ name, productName, unit, quantity }, at) => ({
      STT: at + 1,
      'Sản phẩm': name || productName || '',
      ĐVT: unit,
      'Số lượng': Number(quantity) || 0,
    }))
    // The name becomes one piece of the file name, so its spaces go. If nothing is left of it,
    // "Don" takes its place.
    const who = plainLetters(requesterName ?? '').replace(/\s+/g, '') || 'Don'
    const done = await BaoCaoExcel.xuatNhieu({
      tenTep: excelFileName(`DonVPP_${who}_${codeOf(order)}_${dayInFileName()}.xlsx`),
      trang: [reportSheet('Don hang', 'ĐƠN ĐỀ NGHỊ VĂN PHÒNG PHẨM', about, rows)],
    })
    // The toast depends on the writer's result: a falsy one ends here without a message, while a
    // thrown error is reported below.
    if (done) showToast(`Đã tải đơn của ${requesterName || 'người đề nghị'}`, 'success')
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Lỗi xuất đơn: ${reasonOf(error)}`, 'error')
  }
}

/** For the actions of a row. */
export const downloadOrderButton = ({ id }: Pick<SupplyOrder, 'id'>) =>
  button('⬇️', () => exportSingleOrder(id), { look: 'btn btn-link', title: 'Tải đơn (Excel)' })

publish({ exportSingleOrder })

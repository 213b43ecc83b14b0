// The note that goes with the goods: who handed out what, and who signs for it.
import { reasonOf } from '#components/dialog'
import { printInFrame } from '#components/print-frame'
import { SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { showDay } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { escapeHtml as e } from '#utils/html'
import { publish } from '#utils/modules'
import { settings } from '#utils/settings'
import { countOf } from '#vpp/core/lines'
import { receiverOf, shortId } from '#vpp/orders/steps'
import { showToast } from '#vpp/page'

const look = `
  @page { size: A4; margin: 18mm 15mm 15mm 20mm }
  body { font: 13pt/1.4 'Times New Roman', Tinos, serif; margin: 0; color: #000 }
  h1 { font-size: 16pt; text-align: center; margin: 6mm 0 1mm }
  .mid { text-align: center }
  table { border-collapse: collapse; width: 100%; margin: 4mm 0 }
  thead { display: table-header-group }
  tr { break-inside: avoid }
  th, td { border: 1px solid #000; padding: 1mm 2mm }
  .signs { display: flex; text-align: center; margin-top: 8mm; break-inside: avoid }
  .signs div { flex: 1 }
  .signs span { display: block; margin-top: 24mm }`

export function noteMarkup(order: SupplyOrder) {
  const { items, department, maDK, sessionName, approvals } = order
  const { issuedAt, issuedByName = '', notes } = approvals?.warehouse ?? {}
  const [day, month, year] = showDay(issuedAt || new Date()).split('/')
  const rows = items.map(
    ({ name, productName, unit, quantity }, at) =>
      `<tr><td class="mid">${at + 1}</td><td>${e(name || productName || '')}</td><td class="mid">${e(unit || 'Cái')}</td><td class="mid">${e(quantity)}</td><td></td></tr>`,
  )
  return `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>${e(`Phiếu xuất kho ${maDK || shortId(order)}`)}</title><style>${look}</style></head><body>
<b>${e(settings.companyName.toUpperCase())}</b>
<h1>PHIẾU XUẤT KHO VĂN PHÒNG PHẨM</h1>
<p class="mid">Ngày ${day} tháng ${month} năm ${year} – Mã đơn: <b>${e(maDK || shortId(order))}</b></p>
<p>Đơn vị: <b>${e(department)}</b><br>Người nhận: ${e(receiverOf(order))}${sessionName ? `<br>Đợt đăng ký: ${e(sessionName)}` : ''}${notes ? `<br>Ghi chú: ${e(notes)}` : ''}</p>
<table><thead><tr><th>STT</th><th>Tên hàng</th><th>ĐVT</th><th>Số lượng</th><th>Ghi chú</th></tr></thead><tbody>${rows.join('')}<tr><td></td><td colspan="2"><b>Tổng cộng</b></td><td class="mid"><b>${countOf(items)}</b></td><td></td></tr></tbody></table>
<div class="signs"><div><b>NGƯỜI NHẬN</b><br><i>(Ký, ghi rõ họ tên)</i><span>${e(receiverOf(order))}</span></div><div><b>THỦ KHO</b><br><i>(Ký, ghi rõ họ tên)</i><span>${e(issuedByName)}</span></div></div>
</body></html>`
}

export async function printDelivery(id: string) {
  try {
    const found = await getDocFromServer(doc(db, SUPPLY_ORDERS, id))
    if (!found.exists()) return showToast('error', 'Không tìm thấy đơn hàng')
    printInFrame('deliveryNote', noteMarkup({ ...(found.data() as SupplyOrder), id }))
  } catch (error) {
    console.error('[VPP]', error)
    showToast('error', `Không in được phiếu: ${reasonOf(error)}`)
  }
}

publish({ printDelivery })

// The request letter of an order: saved as PDF, signed outside the suite, and read again by the clerk's intake.
import { reasonOf } from '#utils/reason'
import { printInFrame } from '#components/print/print-frame'
import { showToast } from '#components/toast'
import { SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { showDay, thisMoment } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { escapeHtml as e } from '#utils/html'
import { publish } from '#utils/modules'
import { PRINT_STYLES } from '#utils/papers/printed-sheets'
import { settings } from '#utils/settings'
import { orderIn } from '#vpp/orders/steps'

/**
 * The bar with the print button is for the screen: the last rule hides it on paper, so it does not
 * get into the PDF. The fixed height under `.signs` keeps room for the signatures, and `.code` is
 * not split between two pages.
 */
const look = `
  @page { size: A4; margin: 20mm 15mm 15mm 25mm } ${PRINT_STYLES}
  body { font: 13pt/1.4 'Times New Roman', Tinos, serif; margin: 0 auto; max-width: 170mm; color: #000 }
  .bar { font: 15px system-ui, sans-serif; background: #e4f1ea; padding: 10px 14px; margin: 0 0 16px; display: flex; gap: 12px; align-items: center }
  .bar button { font: inherit; padding: 8px 14px; cursor: pointer; white-space: nowrap }
  .head { display: flex; justify-content: space-between; gap: 8mm; text-align: center; font-size: 12pt }
  h1 { font-size: 15pt; text-align: center; margin: 8mm 0 1mm }
  .about { text-align: center; margin: 0 0 6mm }
  table { border-collapse: collapse; width: 100%; margin: 3mm 0 }
  th, td { border: 1px solid #000; padding: 1mm 2mm; vertical-align: top }
  .mid { text-align: center }
  .signs { display: flex; text-align: center; margin-top: 8mm }
  .signs div { flex: 1; height: 34mm }
  .signs i { font-size: 11pt }
  .code { border-top: 1px solid #000; padding-top: 1mm; font-size: 11pt; break-inside: avoid }
  @media screen { body { padding: 0 16px 24px } }
  @media print { .bar { display: none } }`

/**
 * Builds a complete document as a plain string, without lit-html, so nothing is escaped by itself.
 * Text from the order or the settings has to go through `e`: a product called "Giấy <A4>" would
 * otherwise lose part of its name to a tag. New fields need the same.
 */
export function letterMarkup(
  order: Pick<SupplyOrder, 'department' | 'items' | 'maDK' | 'requesterName' | 'sessionName' | 'createdAt'>,
) {
  const { department, items, maDK, requesterName, sessionName, createdAt } = order
  // Relies on `showDay` giving day, month and year with slashes: "02/01/1970" becomes day 02,
  // month 01, year 1970. An order without a creation time gets the present day.
  const [day, month, year] = showDay(createdAt || thisMoment()).split('/')
  // The last cell is left empty on purpose of the layout: it stands under the fifth heading, for
  // notes.
  const rows = items.map(
    ({ name, unit, quantity }, at) =>
      `<tr><td class="mid">${at + 1}</td><td>${e(name)}</td><td class="mid">${e(unit)}</td><td class="mid">${e(quantity)}</td><td></td></tr>`,
  )
  // Names are put in upper case before `e` runs; the other way round the entities would be changed
  // as well. A missing code leaves its place empty instead of printing "undefined".
  return `<!doctype html><html lang="vi"><head><meta charset="utf-8"><title>${e(`Giấy đề nghị ${maDK ?? ''}`)}</title><style>${look}</style></head><body>
<div class="bar"><button type="button" data-print>🖨 In / Lưu PDF</button><span>Chọn “Lưu thành PDF”, rồi trình ký số tệp này trên eOffice.</span></div>
<div class="head"><div>${e(settings.companyName.toUpperCase())}<br><b>${e(department.toUpperCase())}</b><br>Số: ……/ĐN</div>
<div><b>CỘNG HÒA XÃ HỘI CHỦ NGHĨA VIỆT NAM</b><br><b>Độc lập - Tự do - Hạnh phúc</b><br><i>Ngày ${day} tháng ${month} năm ${year}</i></div></div>
<h1>GIẤY ĐỀ NGHỊ</h1>
<p class="about">V/v cấp văn phòng phẩm${sessionName ? ` – ${e(sessionName)}` : ''}</p>
<p>Đơn vị đề nghị: <b>${e(department)}</b><br>Người đăng ký: ${e(requesterName)}</p>
<p>Kính đề nghị Ban Tổng Giám đốc xem xét, duyệt cấp văn phòng phẩm phục vụ công việc của đơn vị như sau:</p>
<table><thead><tr><th>STT</th><th>Tên hàng</th><th>ĐVT</th><th>Số lượng</th><th>Ghi chú</th></tr></thead><tbody>${rows.join('')}</tbody></table>
<div class="signs"><div><b>TỔNG GIÁM ĐỐC</b><br><i>(Duyệt)</i></div><div><b>TRƯỞNG ĐƠN VỊ</b><br><i>(Ký, ghi rõ họ tên)</i></div><div><b>NGƯỜI LẬP</b><br><i>(Ký, ghi rõ họ tên)</i></div></div>
<p class="code">Mã đăng ký: <b>${e(maDK ?? '')}</b></p>
</body></html>`
}

/** Into the prepared window; where the browser refused one, straight to the printer, which saves a PDF as well. */
export function moGiayDeNghi(order: SupplyOrder, page: Window | null) {
  const markup = letterMarkup(order)
  // The window can also have been closed by the person while the order was being read, so both
  // cases go to the frame.
  if (!page || page.closed) return printInFrame('giayDeNghi', markup)
  // `open` clears the window and `close` ends the writing, so that the browser finishes loading
  // the page.
  page.document.open()
  page.document.write(markup)
  page.document.close()
  // Attached from here because the markup carries no script. It has to follow the writing, as the
  // button does not exist before.
  page.document.querySelector('[data-print]')?.addEventListener('click', () => page.print())
}

/** The letter of a stored order, as it stands now. */
export async function inGiayDeNghiTheoId(id: string) {
  const page = window.open('', '_blank') // before anything is awaited: browsers refuse it later
  try {
    // Read from the server and not from the local cache, so the letter does not show an outdated
    // order; without a network this throws and ends in the catch below.
    const order = orderIn(await getDocFromServer(doc(db, SUPPLY_ORDERS, id)))
    if (order) return moGiayDeNghi(order, page)
    // The window was opened before it was known whether there is an order, so each way out without
    // a letter has to close it, or a blank tab stays behind. It is null where the browser refused
    // it.
    page?.close()
    showToast('Không tìm thấy đơn', 'error')
  } catch (error) {
    page?.close()
    console.error('[VPP]', error)
    showToast(`Lỗi mở giấy đề nghị: ${reasonOf(error)}`, 'error')
  }
}

publish({ inGiayDeNghi: inGiayDeNghiTheoId })

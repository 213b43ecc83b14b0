// One order in full, for every list of the page, and its timeline.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { openWaitingPage } from '#components/print/print-window'
import { showToast } from '#components/toast'
import { SUPPLY_LETTERS, SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { showDayTime } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { publish } from '#utils/modules'
import { reasonOf } from '#utils/reason'
import { fileAt, getDownloadURL } from '#utils/server/files'
import { isOffline } from '#utils/documents/when-saved'
import { countOf } from '#vpp/core/lines'
import { renderOrderHistory } from './history'
import { getApprovalProgressHtml, getRejectReasonHtml } from './progress'
import { codeOf, lastSeen, orderIn } from './steps'

/** The order in the open dialog. */
export let shownOrderId = ''

/**
 * Asks the server first. The failure handler is the second argument of then(), so it deals with a
 * failed reading and not with an error thrown by orderIn.
 */
const read = (id: string) =>
  getDocFromServer(doc(db, SUPPLY_ORDERS, id)).then(orderIn, (error: unknown) => {
    // Offline, the copy remembered in lastSeen serves instead. Any other error, or an order not
    // seen before, goes on to the caller, which shows the message.
    const seen = isOffline(error) && lastSeen.get(id)
    if (seen) return seen
    throw error
  })

function badge(status = '') {
  // The order of the tests matters: "Chờ Duyệt" contains two of the words and must look like
  // waiting, not like approved. The tests mind capitals, and a status that matches none also looks
  // like waiting.
  const look = status.includes('Chờ')
    ? 'k-st warn'
    : status.includes('Duyệt')
      ? 'k-st ok'
      : status.includes('Từ')
        ? 'k-st bad'
        : 'k-st warn'
  return html`<span class=${look}>${status}</span>`
}

async function openLetter(hash: string) {
  // Opened before the first await, while the browser still counts it as the answer to the press; a
  // window opened after the wait is likely to be blocked.
  const page = openWaitingPage('Đang mở văn bản…')
  try {
    const address = await getDownloadURL(fileAt(`${SUPPLY_LETTERS}/${hash}`))
    // There may be no window, for instance when the browser refused it, and then there is nothing
    // to direct.
    if (page) page.location.href = address
  } catch (error) {
    // Otherwise an empty waiting page would stay in front of the message.
    page?.close()
    // The storage's own code for a file that is not there. It gets an explanation instead of an
    // error, since the person can do nothing about it here.
    const isMissing = (error as { code?: string }).code === 'storage/object-not-found' // orders of earlier letters have none
    if (isMissing) showToast('Đơn này nhận từ trước, khi trang chưa lưu tệp: xem bản đã ký ở văn thư.', 'info')
    else showToast(`Không mở được văn bản: ${reasonOf(error)}`, 'error')
  }
}

function content(order: SupplyOrder) {
  const { status, requesterName, department, createdAt, sessionName, items, itemCount, notes, history, vbHash } = order
  // The signed letter's row depends on vbHash, which also names the file to open; vbSo is just the
  // button's text. A line's name falls back to productName, and the total is counted from the
  // lines when itemCount is missing or 0.
  return html`<dl class="k-facts">
      <dt>MÃ ĐƠN</dt>
      <dd>${codeOf(order)}</dd>
      <dt>TRẠNG THÁI</dt>
      <dd>${badge(status)}</dd>
      <dt>NGƯỜI ĐẶT</dt>
      <dd>${requesterName}</dd>
      <dt>ĐƠN VỊ</dt>
      <dd>${department}</dd>
      <dt>NGÀY TẠO</dt>
      <dd>${showDayTime(createdAt)}</dd>
      <dt>ĐỢT ĐĂNG KÝ</dt>
      <dd>${sessionName || '-'}</dd>
      ${
        vbHash
          ? html`<dt>VĂN BẢN ĐÃ KÝ</dt>
              <dd>${button(order.vbSo || 'Mở văn bản', () => openLetter(vbHash), { look: 'btn btn-link p-0' })}</dd>`
          : nothing
      }
    </dl>
    <h3 class="h6 mt-3">📦 Danh sách sản phẩm</h3>
    <div class="k-scroll">
      <table class="table k-table">
        <thead>
          <tr>
            <th>#</th>
            <th>Sản phẩm</th>
            <th class="k-num">SL</th>
            <th>ĐVT</th>
          </tr>
        </thead>
        <tbody>
          ${items.map(
            ({ name, productName, quantity, unit }, at) =>
              html`<tr>
                <td>${at + 1}</td>
                <td class="text-wrap">${name || productName}</td>
                <td class="k-num">${quantity}</td>
                <td>${unit}</td>
              </tr>`,
          )}
        </tbody>
        <tfoot>
          <tr>
            <td></td>
            <td class="text-wrap">TỔNG SỐ LƯỢNG:</td>
            <td class="k-num">${itemCount || countOf(items)}</td>
            <td></td>
          </tr>
        </tfoot>
      </table>
    </div>
    ${notes?.employee ? html`<p><strong>Ghi chú:</strong> ${notes.employee}</p>` : nothing}
    ${notes?.approver ? html`<p><strong>Ghi chú duyệt:</strong> ${notes.approver}</p>` : nothing}
    ${getRejectReasonHtml(order)}
    <h3 class="h6 mt-3">📜 Lịch sử đơn hàng</h3>
    ${renderOrderHistory(history)}`
}

export async function viewOrder(id: string) {
  try {
    const order = await read(id)
    if (!order) return showToast('Không tìm thấy đơn hàng', 'error')
    // Set once the order is found, so a failed reading leaves the former id. Importers see the new
    // value, since an exported `let` is a live binding, but cannot assign it.
    shownOrderId = id
    // The body draws the order read above. A redraw does not fetch it again, so later changes need
    // a new call.
    openDialog({ id: 'orderModal', size: 'lg', title: `Đơn ${order.maDK || ''}`, body: () => content(order) })
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Lỗi xem đơn hàng: ${reasonOf(error)}`, 'error')
  }
}

export async function showOrderTimeline(id: string) {
  // What the dialog shows at the moment. It opens at once with the loading text, and `body` reads
  // this variable anew when drawn.
  let shown: unknown = 'Đang tải...'
  openDialog({ id: 'timelineModal', title: '🕘 Tiến trình đơn hàng', body: () => shown })
  try {
    const order = await read(id)
    shown = order
      ? html`${getApprovalProgressHtml(order)} ${stages(order)}
          <div class="mt-3">${renderOrderHistory(order.history)}</div>`
      : 'Không tìm thấy đơn hàng'
  } catch (error) {
    console.error('[VPP]', error)
    // The failure appears inside the dialog, which is already open, so no toast is needed.
    shown = 'Lỗi tải dữ liệu'
  }
  // After the try block, so that the result, the missing order and the error all replace the
  // loading text. Assigning `shown` alone draws nothing.
  redraw()
}

/** What is known by the stage entries: sent, issued, received leave no history. */
function stages({ createdAt, requesterName, approvals = {} }: SupplyOrder) {
  // Both parts are optional: an order that has not been issued has no warehouse entry, and its
  // time and name stay undefined.
  const { warehouse, received } = approvals
  const lines: [string, SupplyOrder['createdAt'] | undefined, string | undefined][] = [
    ['📝 Gửi đơn', createdAt, requesterName],
    ['📦 Xuất kho', warehouse?.issuedAt, warehouse?.issuedByName],
    ['✔️ Đã nhận', received?.receivedAt, received?.receivedByName],
  ]
  // A stage without a time has not been recorded and is left out. A stage with a time but no name
  // shows the time alone, without the dash.
  return html`<ul class="list-unstyled mt-3 mb-0">
    ${lines.map(([what, at, who]) => (at ? html`<li>${what}: ${showDayTime(at)}${who ? ` – ${who}` : ''}</li>` : nothing))}
  </ul>`
}

publish({ viewOrder, showOrderTimeline })

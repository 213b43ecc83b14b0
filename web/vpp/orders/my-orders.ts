// The person's own orders: to follow, to copy into the cart, and while they wait to change or take back.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { ask, openDialog } from '#components/dialog'
import { whenPageReturns } from '#utils/lists/coming-back'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { empty, redraw } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import { showToast } from '#components/toast'
import { reading } from '#components/tables/reading'
import { SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { showDayTime } from '#utils/dates'
import { db, doc, getDocFromServer, runTransaction } from '#utils/db'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { CHANGEABLE, AWAITS_SIGNATURE } from '#vpp/constants'
import { tellOfUnits } from '#vpp/cart/cart'
import { inGiayDeNghiTheoId } from '#vpp/cart/request-letter'
import { countOf } from '#vpp/core/lines'
import { isSentBack, statusLook } from '#vpp/core/status'
import { allProducts, cart } from '#vpp/page'
import { editMyOrder } from './editor'
import { showOrderTimeline, viewOrder } from './order-view'
import { getApprovalProgressHtml } from './progress'
import { codeOf, newestFirst, readOrders } from './steps'

const ROWS_PER_STEP = 10
/**
 * How many cards are drawn. The "Xem thêm" button raises it, and a finished load sets it back.
 */
let _myOrdersShown = ROWS_PER_STEP
/**
 * Loader and view in one: `load` fetches, `data` holds the last result, and `view` draws it for
 * myOrdersView.
 */
const mine = reading('Lỗi tải đơn:', async () => {
  const own = await readOrders([['requesterId', '==', me.id]])
  // After the await, so a failed reading does not fold up the list that the person has unrolled.
  _myOrdersShown = ROWS_PER_STEP
  return own.sort(newestFirst)
})
export const loadMyOrders = mine.load

async function deleteMyOrder(id: string) {
  if (!(await ask({ title: 'Xóa đơn hàng này?', yes: 'Xóa đơn', no: 'Giữ lại', danger: true }))) return
  const place = doc(db, SUPPLY_ORDERS, id)
  try {
    // Status check and deletion belong in one transaction: the order may have been approved while
    // the question was open, and then it must stay.
    const deleted = await runTransaction(db, async (transaction) => {
      const stored = (await transaction.get(place)).data() as SupplyOrder | undefined
      // An order that no longer exists passes this test. Deleting it again does no harm, and the
      // person gets the result they wanted.
      if (stored && !CHANGEABLE.includes(stored.status)) return false
      transaction.delete(place)
      return true
    })
    if (deleted) showToast('Đã xóa đơn hàng', 'success')
    else showToast('Chỉ có thể xóa đơn đang chờ duyệt', 'error')
  } catch (error) {
    console.error('[VPP]', error)
    // Leaves without reloading, whereas a refusal goes on to the reload below so that the card
    // shows the order's real status.
    return showToast(`Lỗi xóa đơn: ${reasonOf(error)}`, 'error')
  }
  await loadMyOrders()
}

/**
 * Returns true once the copying has run, and undefined on every earlier exit. The copy dialog
 * closes on true and otherwise stays open for another choice.
 */
export async function copyOrderToCart(id: string) {
  let items: SupplyOrder['items']
  try {
    const found = await getDocFromServer(doc(db, SUPPLY_ORDERS, id))
    if (!found.exists()) return showToast('Không tìm thấy đơn hàng', 'error')
    // An order stored without lines becomes an empty list and ends in the warning below.
    items = (found.data() as SupplyOrder).items ?? []
  } catch (error) {
    console.error('[VPP]', error)
    return showToast(`Lỗi sao chép đơn hàng: ${reasonOf(error)}`, 'error')
  }
  if (!items.length) return showToast('Đơn không có sản phẩm nào', 'warning')
  // A cart with goods in it is added to, never replaced, and only after consent. An empty one is
  // filled without asking.
  if (cart.length) {
    const text = 'Bạn muốn:\n- OK: Thêm vào giỏ hàng hiện tại\n- Cancel: Hủy thao tác'
    const title = `Giỏ hàng hiện có ${cart.length} sản phẩm.`
    if (!(await ask({ title, text, yes: 'OK', no: 'Cancel' }))) return
  }
  let copied = 0
  for (const { productId, quantity, ...line } of items) {
    // Looked up among today's products. A line whose product is gone is skipped and shows up in
    // the count at the end.
    const product = allProducts.find((one) => one.id === productId)
    if (!product) continue
    copied++
    const there = cart.find((one) => one.productId === productId)
    // One cart line per product: 2 in the cart and 3 in the order give 5. The line that is there
    // keeps its name, unit and category.
    if (there) there.quantity += quantity
    else {
      // The line's type does not declare a category, hence the cast. The order's own value goes
      // before the product's.
      const category = (line as { category?: string }).category || product.category
      // As it will be sent.
      cart.push({ productId, name: product.name, unit: product.unit || 'Cái', category, quantity })
    }
  }
  redraw()
  // Gets the order's lines, which still carry the units of their time, while the new cart lines
  // took today's. The quantities were copied without conversion.
  tellOfUnits(items)
  // Of 5 lines with 4 products found, 1 is reported as skipped.
  const skipped = items.length - copied
  if (skipped) showToast(`Đã sao chép ${copied} SP. ${skipped} SP không còn tồn tại.`, 'warning')
  else showToast(`Đã sao chép ${copied} sản phẩm vào giỏ hàng`, 'success')
  return true
}

/**
 * Created once for the module, not inside `body`, which runs again on a redraw.
 */
const moreToCopy = unroll()
/** Earlier orders, one of which fills the cart. */
function openCopyDialog() {
  const dialog = openDialog({
    id: 'copyOrderModal',
    title: '📋 Sao chép từ đơn trước',
    guard: false,
    // Offers the orders already loaded for the page; the chosen one is then read from the server
    // by copyOrderToCart.
    body: () =>
      html`<div class="list-group">
        ${moreToCopy(
          mine.data ?? [],
          0,
          ({ id, maDK, sessionName, items, createdAt }) =>
            html`<button
              type="button"
              class="list-group-item list-group-item-action"
              @click=${async () => (await copyOrderToCart(id)) && dialog.close()}
            >
              <strong>${codeOf({ id, maDK })}</strong> · ${sessionName || '-'} · ${showDayTime(createdAt)}
              <div class="text-secondary">${items.map(({ name, quantity }) => `${name} x${quantity}`).join(', ')}</div>
            </button>`,
          'đơn',
        )}
      </div>`,
  })
}

/**
 * Looks that are not listed here fall back to the plain "k-st" in statusBadge.
 */
const badges: Record<string, string> = { warn: 'k-st warn', ok: 'k-st ok', bad: 'k-st bad', info: 'k-st info' }
/** An order's status, as lists show it. */
export const statusBadge = (status?: string) =>
  html`<span class=${badges[statusLook(status)] ?? 'k-st'}>${status || 'N/A'}</span>`

function orderCard(order: SupplyOrder) {
  const { id, sessionName, createdAt, status, items, itemCount, rejectionReason } = order
  // Decides just which buttons appear. The card may be out of date, so the editor and
  // deleteMyOrder check the stored status again.
  const changeable = me.writes && CHANGEABLE.includes(status)
  const button = (label: string, press: () => unknown) =>
    html`<button type="button" class="btn btn-sm btn-outline-secondary" @click=${press}>${label}</button>`
  // A missing or zero itemCount is counted from the lines instead. An order that was sent back is
  // not reopened: its card points to copying it into the cart and sending a new one.
  return html`<article class="card p-3 d-flex flex-column gap-2" data-order=${id}>
    <div class="d-flex flex-wrap gap-2 align-items-center">
      <strong>${codeOf(order)}</strong> ${statusBadge(status)}
      <span class="text-secondary ms-auto">${showDayTime(createdAt)}</span>
    </div>
    <div>${sessionName || '-'} · ${items.length} mặt hàng · ${itemCount || countOf(items)} SP</div>
    ${getApprovalProgressHtml(order)}
    ${
      isSentBack(status)
        ? html`<div class="alert alert-warning p-2 m-0">
            <strong>Cần chỉnh sửa${rejectionReason ? `: ${rejectionReason}` : ''}</strong>
            ${me.writes ? html`<div>Bấm “📋 Sao chép” để đưa vào giỏ hàng, sửa rồi gửi đơn mới.</div>` : nothing}
          </div>`
        : nothing
    }
    <div class="d-flex flex-wrap gap-1 mt-auto">
      ${button('👁 Chi tiết', () => viewOrder(id))} ${button('🕘 Tiến trình', () => showOrderTimeline(id))}
      ${status === AWAITS_SIGNATURE ? button('🖨 Giấy đề nghị', () => inGiayDeNghiTheoId(id)) : nothing}
      ${me.writes ? button('📋 Sao chép', () => copyOrderToCart(id)) : nothing}
      ${changeable ? [button('✏️ Sửa', () => editMyOrder(id)), button('🗑 Xóa', () => deleteMyOrder(id))] : nothing}
    </div>
  </article>`
}

export function myOrdersView() {
  const list = (orders: readonly SupplyOrder[]) => {
    if (!orders.length) return empty('Bạn chưa có đơn nào')
    // What is left to show: of 23 orders, 10 are drawn and the button says 13, after one press 3.
    // After the second press the limit is 30, the result is -7 and the button goes.
    const more = orders.length - _myOrdersShown
    return html`<div class="d-grid gap-2" style="grid-template-columns:repeat(auto-fill,minmax(min(100%,24rem),1fr))">
        ${repeat(orders.slice(0, _myOrdersShown), ({ id }) => id, orderCard)}
      </div>
      ${
        more > 0
          ? html`<button
              type="button"
              class="btn btn-outline-secondary mt-2"
              @click=${() => {
                _myOrdersShown += ROWS_PER_STEP
                redraw()
              }}
            >
              Xem thêm (${more})
            </button>`
          : nothing
      }`
  }
  // The copy button waits for loaded orders, because its dialog has nothing else to list.
  return html`<section class="mt-4 mb-5" aria-label="Đơn của tôi">
    <div class="k-bar align-items-center mb-2">
      <h2 class="h5 m-0">📋 Đơn của tôi</h2>
      ${
        me.writes && mine.data?.length
          ? html`<button type="button" class="btn btn-outline-secondary k-push" @click=${openCopyDialog}>
              📋 Sao chép đơn cũ
            </button>`
          : nothing
      }
    </div>
    ${mine.view(list)}
  </section>`
}

publish({ loadMyOrders, deleteMyOrder, copyOrderToCart })
// The editor raises this after a save or when it finds the order out of date, so it need not
// import this file, which already imports the editor.
onChanged('ownOrders', loadMyOrders)
whenPageReturns(loadMyOrders)
declare module '#utils/news' {
  // Merged into the shared interface, which gives the news its name and says that it carries no
  // value.
  interface News {
    /** An order was changed, or its goods have arrived: it may be the person's own. */
    ownOrders: void
  }
}

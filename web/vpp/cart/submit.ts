// Sends the cart as an order, and opens its request letter.
import { ask } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { newCode } from '#utils/codes'
import { db, doc, runTransaction, serverTimestamp } from '#utils/db'
import { publish } from '#utils/modules'
import { TT_CHO_KY } from '#vpp/constants'
import { countOf } from '#vpp/core/lines'
import { closedNow } from '#vpp/core/ordering-window'
import { freeCode } from '#vpp/orders/free-code'
import { loadMyOrders } from '#vpp/orders/my-orders'
import { allProducts, allSessions, cart, me, refill, showToast } from '#vpp/page'
import { knowsDuties } from '#vpp/people'
import { loadSessions } from '#vpp/sessions/sessions'
import { moGiayDeNghi } from './request-letter'

/** What the order form holds beside the cart. */
export const ordering = { sessionId: '', sending: false }

/** An order whose answer got lost is the same one when it is sent again. */
let draft: { id: string; sessionId: string } | undefined

async function store(): Promise<SupplyOrder> {
  const { sessionId } = ordering
  if (draft?.sessionId !== sessionId) draft = { id: newCode(), sessionId }
  const { id } = draft
  const place = doc(db, SUPPLY_ORDERS, id)
  const user = me()
  // Copied orders and templates may call a product as it was called then.
  const items = cart.map(({ productId, quantity, ...line }) => {
    const { name, unit } = allProducts.find(({ id: known }) => known === productId) ?? line
    return { productId, name, unit: unit || 'Cái', quantity }
  })
  const order: Omit<SupplyOrder, 'id' | 'createdAt'> = {
    sessionId,
    sessionName: allSessions.find((one) => one.id === sessionId)?.name ?? '',
    requesterId: user.id,
    requesterName: user.name,
    requesterEmail: user.email,
    department: user.department || 'Chưa xác định',
    // In some older records of people the name stands in the place of the id.
    ...(user.departmentId && user.departmentId !== user.department && { departmentId: user.departmentId }),
    items,
    itemCount: countOf(items),
    status: TT_CHO_KY,
    maDK: await freeCode(),
  }
  await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(place)).data() as SupplyOrder | undefined
    const now = serverTimestamp()
    if (stored) {
      order.maDK = stored.maDK
      transaction.update(place, { items, itemCount: order.itemCount, updatedAt: now })
    } else transaction.set(place, { ...order, createdAt: now, updatedAt: now })
  })
  draft = undefined
  return { ...order, id, createdAt: new Date() }
}

export async function submitOrder() {
  if (ordering.sending) return
  if (!cart.length) return showToast('error', 'Giỏ hàng trống')
  if (!ordering.sessionId) return showToast('error', 'Vui lòng chọn đợt đăng ký')
  const lines = cart.map(({ name, quantity }) => `${name} x${quantity}`).join('\n')
  const text = `${lines}\n\nSau khi gửi, app mở GIẤY ĐỀ NGHỊ để lưu PDF và trình ký số trên eOffice.`
  if (!(await ask({ title: 'Gửi đơn đăng ký?', text, yes: 'Gửi đơn' }))) return
  // At once: later the browser would take it for an advertisement.
  const page = window.open('', '_blank')
  if (page) page.document.body.textContent = 'Đang lưu đơn và tạo giấy đề nghị…'
  const session = allSessions.find(({ id }) => id === ordering.sessionId)
  const closed = session && closedNow(session)
  if (closed) {
    page?.close()
    return showToast('error', closed)
  }
  ordering.sending = true
  redraw()
  let order: SupplyOrder
  try {
    if (!(await knowsDuties())) throw new Error('Chưa đọc được đơn vị của bạn. Kiểm tra mạng rồi gửi lại.')
    order = await store()
  } catch (error) {
    page?.close()
    console.error('[VPP]', error)
    return showToast('error', `Lỗi gửi đơn: ${reasonOf(error)}`)
  } finally {
    ordering.sending = false
    redraw()
  }
  // What was added while it was on its way stays in the cart.
  const sent = new Map(order.items.map(({ productId, quantity }) => [productId, quantity]))
  const left = cart.map((line) => ({ ...line, quantity: line.quantity - (sent.get(line.productId) ?? 0) }))
  refill(
    cart,
    left.filter(({ quantity }) => quantity > 0),
  )
  redraw()
  void loadMyOrders()
  void loadSessions()
  moGiayDeNghi(order, page)
  showToast('success', `Đã gửi đơn ${order.maDK} — lưu giấy đề nghị thành PDF và trình ký trên eOffice`)
  return true
}

publish({ submitOrder })

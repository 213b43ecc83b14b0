// Sends the cart as an order, and opens its request letter.
import { ask } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { OrderLine, SupplyOrder } from '#records/supplies'
import { newCode } from '#utils/codes'
import { thisMoment } from '#utils/dates'
import { networkIsAway } from '#utils/network'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { waitingEntries } from '#utils/offline/outbox'
import { isOffline } from '#utils/documents/when-saved'
import { AWAITS_SIGNATURE } from '#vpp/constants'
import { countOf } from '#vpp/core/lines'
import { closedNow } from '#vpp/core/ordering-window'
import { loadMyOrders } from '#vpp/orders/my-orders'
import { allProducts, allSessions, cart, myRecord, refill } from '#vpp/page'
import { knowsDuties, learnAnew } from '#vpp/people'
import { loadSessions } from '#vpp/sessions/sessions'
import { codes, orderEntry, type SentOrder } from './order-entry'
import { moGiayDeNghi } from './request-letter'

let chosen: string | undefined
/** What the order form holds beside the cart. */
export const ordering = {
  sending: false,
  /** Where a single session takes orders, nobody has to choose it. */
  get sessionId() {
    const taking = allSessions.filter((one) => one.status === 'open' && !closedNow(one))
    return chosen ?? (taking.length === 1 ? taking[0]!.id : '')
  },
  set sessionId(id) {
    chosen = id
  },
}

/** The cart of an order that was refused later. */
export const CART_FORM = 'giohang-vpp'
export interface CartState {
  sessionId: string
  items: OrderLine[]
}

/** Where the device keeps nothing: an order whose answer got lost is the same one when it is sent again. */
let draft: { id: string; sessionId: string } | undefined

/** The cart as an order, under the names that the catalogue has today: copied orders and templates may have older ones. */
function orderOfCart({ sessionId, items: ordered }: CartState): SentOrder {
  const again = draft?.sessionId === sessionId
  const user = myRecord()
  const items = ordered.map(({ productId, quantity, ...line }) => {
    const { name, unit } = allProducts.find(({ id: known }) => known === productId) ?? line
    return { productId, name, unit: unit || 'Cái', quantity }
  })
  const order: SentOrder['order'] = {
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
    status: AWAITS_SIGNATURE,
  }
  const form = { name: CART_FORM, state: { sessionId, items } satisfies CartState }
  return { id: again ? draft!.id : newCode(), order, form, ...(again && { again }) }
}

/** Windows that were opened for the letters of orders on their way. */
const awaited = new Map<SentOrder, Window>()
const letterOf = ({ id, order }: SentOrder): SupplyOrder => ({
  ...order,
  id,
  maDK: codes.get(id)!,
  createdAt: thisMoment(),
})
onChanged('outbox', ({ arrived }) => {
  for (const [entry, page] of awaited) {
    const isThere = codes.has(entry.id)
    if (!isThere && waitingEntries.some(({ data, problem }) => !problem && (data as SentOrder).id === entry.id))
      continue
    awaited.delete(entry)
    if (isThere && !page.closed) moGiayDeNghi(letterOf(entry), page)
    else page.close()
  }
  if (arrived) void loadMyOrders()
})

export async function submitOrder() {
  if (ordering.sending) return
  if (!cart.length) return showToast('Giỏ hàng trống', 'error')
  if (!ordering.sessionId && !networkIsAway()) {
    // One that was opened since could not be chosen: opened anew, the page would have an empty cart.
    ordering.sending = true
    await loadSessions()
    ordering.sending = false
    redraw()
  }
  if (!ordering.sessionId) return showToast('Vui lòng chọn đợt đăng ký', 'error')
  // What is added after the question belongs to the next order.
  const agreed: CartState = { sessionId: ordering.sessionId, items: cart.map((line) => ({ ...line })) }
  const lines = agreed.items.map(({ name, quantity }) => `${name} x${quantity}`).join('\n')
  const text = `${lines}\n\nSau khi gửi, app mở GIẤY ĐỀ NGHỊ để lưu PDF và trình ký số trên eOffice.`
  if (!(await ask({ title: 'Gửi đơn đăng ký?', text, yes: 'Gửi đơn' }))) return
  // At once: later the browser would take it for an advertisement. Without a network it would stay empty.
  const page = networkIsAway() ? null : window.open('', '_blank')
  if (page) page.document.body.textContent = 'Đang lưu đơn và tạo giấy đề nghị…'
  const closed = () => {
    const session = allSessions.find(({ id }) => id === agreed.sessionId)
    return session && closedNow(session)
  }
  ordering.sending = true
  redraw()
  // The clerk may have prolonged it since: opened anew, the page would have an empty cart.
  if (closed()) await loadSessions()
  const refusal = closed()
  if (refusal) {
    ordering.sending = false
    redraw()
    page?.close()
    return showToast(refusal, 'error')
  }
  let entry: SentOrder | undefined
  let isThere: boolean
  try {
    if (!(await knowsDuties())) throw new Error('Chưa đọc được đơn vị của bạn. Kiểm tra mạng rồi gửi lại.')
    entry = orderOfCart(agreed)
    const { items, sessionName } = entry.order
    const says = items.map(({ name, quantity }) => `${name} x${quantity}`)
    const title = `Đơn văn phòng phẩm${sessionName && ` · ${sessionName}`}`
    isThere = (await orderEntry.save(entry, { title, says, place: '/app-vpp?tab=register' })) || codes.has(entry.id)
    draft = undefined
  } catch (error) {
    draft = entry && isOffline(error) ? { id: entry.id, sessionId: entry.order.sessionId } : undefined
    page?.close()
    console.error('[VPP]', error)
    if (!isOffline(error)) await learnAnew().catch(console.warn) // sent again, the order is from his department of today
    return showToast(`Lỗi gửi đơn: ${reasonOf(error)}`, 'error')
  } finally {
    ordering.sending = false
    redraw()
  }
  // What was added while it was on its way stays in the cart.
  const sent = new Map(entry.order.items.map(({ productId, quantity }) => [productId, quantity]))
  const left = cart.map((line) => ({ ...line, quantity: line.quantity - (sent.get(line.productId) ?? 0) }))
  refill(
    cart,
    left.filter(({ quantity }) => quantity > 0),
  )
  redraw()
  if (!isThere) {
    if (page) {
      page.document.body.textContent = 'Mạng chậm: giấy đề nghị hiện ở đây khi đơn đã gửi xong.'
      awaited.set(entry, page)
    }
    showToast(
      'Đơn đã giữ trên máy và tự gửi khi máy chủ nhận được. Gửi xong, in giấy đề nghị ở “Đơn của tôi”.',
      'warning',
    )
    return true
  }
  void loadMyOrders()
  void loadSessions()
  const letter = letterOf(entry)
  moGiayDeNghi(letter, page)
  showToast(`Đã gửi đơn ${letter.maDK} — lưu giấy đề nghị thành PDF và trình ký trên eOffice`, 'success')
  return true
}

publish({ submitOrder })

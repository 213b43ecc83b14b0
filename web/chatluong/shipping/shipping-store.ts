// The delivery instructions, and what moves them on. An order and its certificate are written together.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import {
  CERTIFICATES_LATEX,
  CERTIFICATES_SVR,
  SHIPPING_ORDERS,
  type ShippingOrder,
  type ShippingStatus,
} from '#records/quality-shipping'
import { bookLine, type Issue } from '#chatluong/shipping/core/certificate-book'
import { nextStatus, statusOf } from '#chatluong/shipping/core/order-status'
import { labList } from '#chatluong/frame/lists'
import { keepInTrash } from '#chatluong/trash/trash'
import { collection, db, doc, getDocsFromServer, query, runTransaction, serverTimestamp, where } from '#utils/db'
import { me } from '#utils/me'
import { mergedChanges } from '#utils/together/merged-members'
import { refuseUnread } from '#utils/together/unread'
import { isOffline } from '#utils/documents/when-saved'

export const orders = labList<ShippingOrder>(SHIPPING_ORDERS, { order: 'orderDate' })

export const orderStatuses: Record<ShippingStatus, { label: string; done: string; look: string }> = {
  pending: { label: 'Chờ cấp', done: '', look: 'k-st warn' },
  certified: { label: 'Đã cấp CC', done: 'Đã cấp CC', look: 'k-st info' },
  signed: { label: 'Đã ký', done: 'Đã ký duyệt', look: 'k-st info' },
  delivered: { label: 'Đã giao', done: 'Đã giao hàng', look: 'k-st ok' },
}
/** Changes an order by what is stored at that moment. `entered`: as `runTransaction` takes it. */
async function change(id: string, decide: (stored: ShippingOrder) => Partial<ShippingOrder>, entered?: object) {
  const place = doc(db, SHIPPING_ORDERS, id)
  const fields = await runTransaction(
    db,
    async (transaction) => {
      const stored = (await transaction.get(place)).data() as ShippingOrder | undefined
      if (!stored) throw new Error('Chỉ thị này đã bị xóa trên máy khác.')
      const next = decide(stored)
      transaction.update(place, { ...next, updatedAt: serverTimestamp() })
      return next
    },
    { entered },
  )
  orders.put(id, fields)
  redraw()
}

/** What was changed of an order since it was `shown`. Its lots and their weight belong together: they are never put together. */
export async function correctOrder(shown: ShippingOrder, changes: Partial<ShippingOrder>) {
  const said = 'Đã cập nhật chỉ thị giao hàng'
  const others = ({ selectedLots, lotTons }: ShippingOrder) => JSON.stringify([selectedLots ?? [], lotTons ?? []])
  try {
    await change(shown.id, (stored) => {
      if (('selectedLots' in changes || 'lotTons' in changes) && others(stored) !== others(shown))
        throw new Error('người khác vừa đổi các lô của chỉ thị này. Đóng rồi mở lại để chọn tiếp.')
      return mergedChanges({ shown, mine: changes, stored })
    })
    showToast(said, 'success')
  } catch (error) {
    if (!isOffline(error)) throw error
    await orders.save(changes, shown.id, said, shown)
  }
}

const moved = () => new Error('Chỉ thị này đã đổi trạng thái trên máy khác. Tải lại rồi xem.')

const READ = {
  customer: 'khách hàng',
  contract: 'hợp đồng',
  productType: 'loại sản phẩm',
  grade: 'hạng',
  quantity: 'khối lượng',
  selectedLots: 'các lô',
}
/** Who certifies, signs or hands over goods has read what goes out, and to whom. */
function refuseOther(stored: ShippingOrder, shown: ShippingOrder | undefined) {
  if (!shown) return
  try {
    refuseUnread(shown, stored, READ)
  } catch (error) {
    void orders.load()
    throw error
  }
}

export const moveOrderOn = (id: string, to: ShippingStatus, shown?: ShippingOrder) =>
  change(
    id,
    (stored) => {
      if (nextStatus(stored) !== to) throw moved()
      refuseOther(stored, shown)
      return { status: to }
    },
    { id, to },
  )

/** The certificate with its line in the book; an order gets one, whoever else presses the button. */
export async function issueCertificate(id: string, typed: Issue, shown?: ShippingOrder) {
  const place = doc(db, SHIPPING_ORDERS, id)
  const { certNo, certDate, certRecipient } = typed
  const fields = { status: 'certified', certNo, certDate, certRecipient } as const
  const certified = await runTransaction(
    db,
    async (transaction) => {
      const order = (await transaction.get(place)).data() as ShippingOrder | undefined
      if (!order) throw new Error('Không tìm thấy chỉ thị')
      if (statusOf(order) !== 'pending' || order.shippingType === 'noCert') throw moved()
      refuseOther(order, shown)
      const [book, line] = bookLine(order, id, typed)
      transaction.update(place, { ...fields, updatedAt: serverTimestamp() })
      transaction.set(doc(collection(db, book)), { ...line, createdAt: serverTimestamp() })
      const { selectedLots, quantity, customer } = order
      return { certifiedLots: selectedLots, certifiedQuantity: quantity || 0, certifiedCustomer: customer }
    },
    { entered: { id, ...typed } },
  )
  orders.put(id, { ...fields, ...certified }) // as the server has it now, too
  redraw()
}

/** Into the trash, with its certificates, in one go; answers how many. The administrators' right once one is issued. */
export async function removeOrder({ id, orderNo }: ShippingOrder) {
  const ofOrder = (name: string) => query(collection(db, name), where('shippingOrderId', '==', id))
  const found = await Promise.all(
    [CERTIFICATES_SVR, CERTIFICATES_LATEX].map((name) => getDocsFromServer(ofOrder(name))),
  )
  const lines = found.flatMap(({ docs }) => docs.map(({ ref }) => ref))
  await runTransaction(db, async (transaction) => {
    const order = await transaction.get(doc(db, SHIPPING_ORDERS, id))
    if (order.exists() && statusOf(order.data() as ShippingOrder) !== 'pending' && !me.isAdmin) throw moved()
    const certificates = await Promise.all(lines.map((line) => transaction.get(line)))
    for (const one of [order, ...certificates].filter((record) => record.exists())) {
      keepInTrash(transaction, one, one === order ? `CTGH ${orderNo}` : `Chứng chỉ của ${orderNo}`)
      transaction.delete(one.ref)
    }
  })
  await orders.load()
  return lines.length
}

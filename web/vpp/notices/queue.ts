// Notices that the server sends to phones and bells: a new session, goods that have arrived, an order's decision.
import { ask } from '#components/dialog'
import { showToast } from '#components/toast'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import {
  SUPPLY_NOTICES,
  SUPPLY_ORDERS,
  SUPPLY_SESSIONS,
  type SupplyNotice,
  type SupplyOrder,
  type SupplySession,
} from '#records/supplies'
import { instantOf, showDay, thisMoment } from '#utils/dates'
import {
  collection,
  db,
  doc,
  getDocFromServer,
  getDocsFromServer,
  query,
  runTransaction,
  serverTimestamp,
  setDoc,
  where,
} from '#utils/db'
import { publish } from '#utils/modules'
import { ISSUED, READY } from '#vpp/constants'
import { type Decision, decisionMessage } from '#vpp/core/decision-notice'
import { codeOf } from '#vpp/core/order-code'
import { allSessions, myRecord } from '#vpp/page'
import { loadSessions } from '#vpp/sessions/sessions'
import { chosen } from '#vpp/warehouse/lists'

/**
 * What a caller supplies. The four left-out fields come from noticeWith, so no caller in this file
 * can choose a notice's sender, time or first status.
 */
type NoticeContent = Omit<SupplyNotice, 'createdBy' | 'createdByName' | 'createdAt' | 'status'>

function noticeWith(told: NoticeContent): SupplyNotice {
  // The sender is the signed-in person's record, read at the moment of writing.
  const { id: createdBy, name: createdByName } = myRecord()
  // serverTimestamp() is a marker that the database replaces with its own clock on writing. The
  // cast just satisfies the type, so createdAt must not be read as a date from this object.
  return { ...told, createdBy, createdByName, createdAt: serverTimestamp() as unknown as Date, status: 'pending' }
}
/**
 * A reference with a fresh random id. Nothing is stored until something is set at it.
 */
const newPlace = () => doc(collection(db, SUPPLY_NOTICES))

export async function notifyNewSession(sessionId: string, sessionName: string, endDate: string) {
  const body = `Đợt "${sessionName}" đã mở. Hạn đăng ký: ${showDay(endDate)}`
  const message = { title: '📋 Đợt đăng ký VPP mới', body }
  try {
    // Under the session's own id: a session is announced once.
    const place = doc(db, SUPPLY_NOTICES, `NEW_SESSION-${sessionId}`)
    await setDoc(place, noticeWith({ type: 'NEW_SESSION', message, sessionId, sessionName, endDate, sendToAll: true }))
  } catch (error) {
    // Logged and not thrown, so opening a session goes on even when its announcement could not be
    // written.
    console.error('[VPP]', error)
  }
}

/** The goods of the session that is chosen in the warehouse. */
export async function notifyGoodsArrived() {
  // Taken once, before the first await: another choice made while the questions are open does not
  // change which session is announced.
  const sessionId = chosen.session
  if (!sessionId) return showToast('Vui lòng chọn một đợt đăng ký để thông báo', 'warning')
  try {
    const place = doc(db, SUPPLY_SESSIONS, sessionId)
    const session = (await getDocFromServer(place)).data() as SupplySession | undefined
    if (!session) return showToast('Không tìm thấy thông tin đợt đăng ký', 'error')
    const { name: sessionName, notifiedAt } = session
    // Sent before, so sending again takes two confirmations, this one and the general one below.
    // The value is also kept for the comparison in the transaction.
    if (notifiedAt) {
      const text = `Đợt "${sessionName}" đã được thông báo vào ${showDay(notifiedAt)}.\n\nBạn có muốn gửi thông báo lại không?`
      if (!(await ask({ title: 'Đã thông báo trước đó', text, yes: 'Gửi lại', no: 'Không gửi' }))) return
    }
    const title = `Gửi thông báo nhận hàng cho tất cả người có đơn trong đợt "${sessionName}"?`
    const text = 'Thông báo sẽ được push đến điện thoại của người dùng.'
    if (!(await ask({ title, text, yes: 'Gửi thông báo' }))) return
    showToast('Đang gửi thông báo...', 'info')
    const ready = query(
      collection(db, SUPPLY_ORDERS),
      where('sessionId', '==', sessionId),
      where('status', 'in', [...READY, ISSUED]),
    )
    const orders = (await getDocsFromServer(ready)).docs.map((one) => one.data() as SupplyOrder)
    // Leaving here writes nothing, so the session does not get marked as notified when nobody
    // would be told.
    if (!orders.length) return showToast('Không có đơn đã duyệt trong đợt này', 'warning')
    // One entry per person: orders by A, A and B give two ids. Orders without a requester drop
    // out.
    const userIds = [...new Set(orders.map(({ requesterId }) => requesterId).filter(Boolean))]
    const body = `Văn phòng phẩm đợt "${sessionName}" đã về. Vui lòng đến Văn Thư để nhận.`
    const message = { title: '📦 VPP đã về - Hãy đến nhận hàng', body }
    const { id: notifiedBy, name: notifiedByName } = myRecord()
    const notice = newPlace()
    // The notice and the mark on the session are written together or not at all. The mark is what
    // stops a second person from sending the same notice unawares.
    await runTransaction(db, async (transaction) => {
      const now = (await transaction.get(place)).data() as SupplySession | undefined
      // The questions may have stayed open for minutes. If the session's mark differs from the one
      // read before them, a colleague was quicker, and the throw cancels both writes and ends in
      // the error toast below. Times are compared as milliseconds, because two date objects are
      // never equal by identity; two missing marks compare equal, so a first notice passes.
      if (instantOf(now?.notifiedAt)?.getTime() !== instantOf(notifiedAt)?.getTime())
        throw new Error(`${now?.notifiedByName || 'Người khác'} vừa gửi thông báo của đợt này.`)
      transaction.set(notice, noticeWith({ type: 'GOODS_ARRIVED', message, sessionId, sessionName, userIds }))
      transaction.update(place, { notifiedAt: serverTimestamp(), notifiedBy, notifiedByName })
    })
    const copy = allSessions.find(({ id }) => id === sessionId)
    // This device's clock stands in for the server's time until the sessions are loaded again
    // below.
    if (copy) copy.notifiedAt = thisMoment()
    showToast(`Đã gửi thông báo đến ${userIds.length} người dùng`, 'success')
    await loadSessions()
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Lỗi khi gửi thông báo: ${reasonOf(error)}`, 'error')
  }
}

/** To the order's requester. Never fails: the decision stands. */
export async function sendOrderStatusNotification(
  order: Pick<SupplyOrder, 'id' | 'requesterId'>,
  action: Decision,
  approverLevel: string,
  notes = '',
  approverName = '',
) {
  if (!order.requesterId) return
  const orderCode = codeOf(order)
  // The name falls back from the one given to the signed-in person's and then to the level; an
  // empty string counts as missing.
  const message = decisionMessage(action, orderCode, approverName || me.name || approverLevel, approverLevel, notes)
  const { id: orderId, requesterId } = order
  const about = { orderId, orderCode, action, approverLevel, notes, userIds: [requesterId] }
  try {
    // A random id, unlike the session notice: one order can pass several decisions, and their
    // notices must not overwrite one another.
    await setDoc(newPlace(), noticeWith({ type: 'ORDER_STATUS_CHANGE', message, ...about }))
  } catch (error) {
    console.error('[VPP]', error)
  }
}

publish({ notifyNewSession, notifyGoodsArrived, sendOrderStatusNotification })

// The ordering sessions: read for the whole page, opened, changed and closed by the clerk.
import { ask } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast, takeBackMessages } from '#components/toast'
import { SUPPLY_SESSIONS, type SupplySession } from '#records/supplies'
import { whenPageReturns } from '#utils/lists/coming-back'
import { instantOf } from '#utils/dates'
import {
  answered,
  collection,
  db,
  deleteDoc,
  doc,
  getDocs,
  orderBy,
  query,
  serverTimestamp,
  updateDoc,
} from '#utils/db'
import { publish } from '#utils/modules'
import { reasonOf } from '#utils/reason'
import { allSessions, myRecord, refill } from '#vpp/page'

/** `failed`: nothing has been read yet, and the last try went wrong. */
export const sessionsRead = { done: false, failed: false }

const UNREAD = 'Lỗi tải đợt đăng ký'
export async function loadSessions() {
  try {
    const found = answered(await getDocs(query(collection(db, SUPPLY_SESSIONS), orderBy('startDate', 'desc'))))
    refill(
      allSessions,
      found.docs.map((one) => ({ ...(one.data() as SupplySession), id: one.id })),
    )
    Object.assign(sessionsRead, { done: true, failed: false })
    takeBackMessages(UNREAD)
  } catch (error) {
    console.error('[VPP]', error)
    sessionsRead.failed = true
    showToast(UNREAD, 'error')
  }
  redraw()
}

const named = ({ id: value, name: label }: SupplySession) => ({ value, label })
/** For the order form: `choices(openSessions(), chosen, '-- Chọn đợt đăng ký --')` */
export const openSessions = () => allSessions.filter(({ status }) => status === 'open').map(named)
/** For filters: `choices(sessionChoices(), chosen, '-- Tất cả đợt --')` */
export const sessionChoices = () => allSessions.map(named)

const madeAt = ({ createdAt }: SupplySession) => instantOf(createdAt ?? null)?.getTime() ?? 0
/** The latest made, read again; fails when they cannot be read. */
export async function recentSessions(count = Infinity) {
  await loadSessions()
  if (sessionsRead.failed) throw new Error('Không đọc được các đợt đăng ký. Kiểm tra mạng rồi thử lại.')
  return [...allSessions].sort((a, b) => madeAt(b) - madeAt(a)).slice(0, count)
}

const nameOf = (id: string) => allSessions.find((one) => one.id === id)?.name ?? ''

export async function closeSession(id: string) {
  const text = 'Sau khi đóng, nhân viên không thể đăng ký mới trong đợt này.'
  if (!(await ask({ title: `Đóng đợt "${nameOf(id)}"?`, text, yes: 'Đóng đợt' }))) return
  try {
    const { id: closedBy, name: closedByName } = myRecord()
    await updateDoc(doc(db, SUPPLY_SESSIONS, id), {
      status: 'closed',
      closedAt: serverTimestamp(),
      closedBy,
      closedByName,
    })
  } catch (error) {
    console.error('[VPP]', error)
    return showToast(`Lỗi đóng đợt: ${reasonOf(error)}`, 'error')
  }
  showToast('Đã đóng đợt đăng ký', 'success')
  await loadSessions()
}

/** Its orders stay, with their copy of the name. */
export async function deleteSession(id: string) {
  const title = `Xóa đợt "${nameOf(id)}"?`
  const orders = allSessions.find((one) => one.id === id)?.orderCount
  const lost = orders
    ? `Đợt đang có ${orders} đơn: xóa rồi, không còn lập danh sách mua và phát theo đơn vị được.\n\n`
    : ''
  const text = `${lost}Hành động này không thể hoàn tác!`
  if (!(await ask({ title, text, yes: 'Xóa đợt', no: 'Giữ lại', danger: true }))) return
  try {
    await deleteDoc(doc(db, SUPPLY_SESSIONS, id))
  } catch (error) {
    console.error('[VPP]', error)
    return showToast(`Lỗi xóa đợt: ${reasonOf(error)}`, 'error')
  }
  showToast('Đã xóa đợt đăng ký', 'success')
  await loadSessions()
}

publish({ loadSessions, closeSession, deleteSession })
// A page with a full cart stays open for days: it offers what the clerk has opened since.
whenPageReturns(loadSessions)

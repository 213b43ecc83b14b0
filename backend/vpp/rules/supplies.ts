// Office supplies: everybody orders for himself; the clerk takes the signed letters in and keeps sessions and catalogue,
// the warehouse issues, and who gets the goods confirms them. Which way an order goes says the table `steps`.
import { isDeepStrictEqual } from 'node:util'
import type { FileRule } from '#backend/files/contract'
import { nameOfDepartment } from '#records/departments'
import { canAct, type Personnel, PERSONNEL } from '#records/personnel'
import {
  type HistoryEntry,
  ORDERS_FIELDS,
  type OrderStatus,
  SESSIONS_FIELDS,
  type Stage,
  SUPPLY_LETTERS,
  SUPPLY_NOTICES,
  SUPPLY_ORDERS,
  SUPPLY_PRODUCTS,
  SUPPLY_SESSIONS,
  SUPPLY_SUBSCRIPTIONS,
  SUPPLY_TEMPLATES,
  type SupplyNotice,
  type SupplyOrder,
  type SupplySession,
} from '#records/supplies'
import {
  CHANGEABLE,
  ISSUED,
  PICTURE_LIMIT,
  READY,
  LARGEST_LETTER,
  AWAITS_SIGNATURE,
  AWAITING_LETTER,
  AWAITS_ISSUE,
} from '#vpp/constants'
import { levels } from '#vpp/core/approval-levels'
import { isOfDepartment } from '#vpp/core/department-scope'
import { countOf } from '#vpp/core/lines'
import { closedNow } from '#vpp/core/ordering-window'
import { rightsBy } from '#vpp/core/rights'
import { yearOfLetter } from '#vpp/letters/core/reading'
import { addDays, dayOf, today } from '#utils/dates'
import { signs } from '#backend/rules/authors'
import type { Ask, Rules } from '#backend/rules/index'
import { isNameOf } from '#backend/rules/names'
import { type Asker, changed, colleagues, isAdmin, isOwn, staff } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'
import { decidesOn, isApprover, signsStages, unitAt } from './approval'

const uidOf = ({ caller }: Asker) => caller?.uid ?? ''
type Able = Pick<Ask, 'may'>
/** Whoever finds the page in the menu orders; auditors look. */
const comes = (ask: Able) => ask.may('open.vpp')
const isSupplyAdmin = (ask: Able) => comes(ask) && rightsBy(ask.may).isAdmin
const isClerk = (ask: Able) => comes(ask) && rightsBy(ask.may).isVanthu
const isWarehouse = (ask: Able) => comes(ask) && rightsBy(ask.may).isWarehouse

// ---- the way of an order

interface Step {
  from: readonly string[]
  to: readonly string[]
  /** The fields that it changes. */
  sets: readonly string[]
  /** Where he adds his own word, in his own name; the first status of `to` is not reached without one. */
  stages?: readonly Stage[]
  may: (ask: Ask, order: SupplyOrder, next: SupplyOrder) => boolean
}

const LINES = ['items', 'itemCount']
const DELIVERY = ['deliveryStatus', 'deliveryType', 'receiverId', 'receiverName']
const DELEGATE = ['delegateReceiverId', 'delegateReceiverName']
const WAITING: readonly string[] = Object.values(levels).map(({ waits }) => waits)

const decision = (from: OrderStatus, to: OrderStatus[], ...stages: Stage[]): Step => ({
  from: [from],
  to: [...to, 'Đã Từ Chối', 'Cần Chỉnh Sửa'],
  sets: ['status', 'rejectionReason', 'returnedByCvp'],
  stages,
  may: decidesOn,
})

/** Who may take an order from which status to which: the first that fits allows it. */
const steps: Step[] = [
  decision('Chờ LĐĐV', ['Chờ CVP', 'Từ chối LĐĐV'], 'unitLeader', 'lddv'),
  decision('Chờ CVP', ['Chờ LĐ', 'Từ chối CVP', 'Chờ LĐĐV'], 'cvp', 'unitLeader'),
  decision('Chờ LĐ', [AWAITS_ISSUE, 'Từ chối LĐ', 'Từ Chối'], 'ld', 'executive', 'director'),
  {
    from: WAITING,
    to: WAITING,
    sets: LINES,
    may: (ask, order, next) => decidesOn(ask, order) && correctsLines(order, next),
  },
  {
    from: CHANGEABLE,
    to: CHANGEABLE,
    sets: [...LINES, 'notes'],
    may: (ask, order, next) =>
      order.requesterId === uidOf(ask) && order.notes?.approver === next.notes?.approver && isCounted(next),
  },
  {
    from: [...CHANGEABLE, ...READY],
    to: [...CHANGEABLE, ...READY],
    sets: LINES,
    may: (ask, order, next) => isSupplyAdmin(ask) && correctsLines(order, next),
  },
  {
    from: AWAITING_LETTER,
    to: [AWAITS_ISSUE],
    sets: ['status', ...LINES, 'vanBanKy', 'vbSo', 'vbHash', 'department', 'departmentId'],
    may: (ask, _, next) => isClerk(ask) && isTakenIn(ask, next),
  },
  {
    from: READY,
    to: [ISSUED],
    sets: ['status', ...DELIVERY, ...DELEGATE],
    stages: ['warehouse'],
    may: (ask, order, next) =>
      isWarehouse(ask) &&
      next.deliveryStatus === 'Chờ xác nhận' &&
      isOfOrder(ask, order, next.deliveryType === 'department' ? next.delegateReceiverId : next.receiverId),
  },
  {
    from: [ISSUED],
    to: [AWAITS_ISSUE],
    sets: ['status', 'approvals', 'recallHistory', ...DELIVERY, ...DELEGATE],
    may: (ask, order, next) => {
      const { recalledBy, recalledByName } = next.recallHistory?.at(-1) ?? {}
      const isBack = !next.deliveryStatus && !next.approvals?.warehouse && signsStages(ask, ['warehouse'], false)
      return isWarehouse(ask) && order.deliveryStatus !== 'Đã nhận' && isBack && signs(ask, recalledBy, recalledByName)
    },
  },
  {
    from: [ISSUED],
    to: [ISSUED],
    sets: ['deliveryStatus'],
    stages: ['received'],
    may: (ask, { deliveryType, delegateReceiverId, receiverId, requesterId, deliveryStatus }, next) => {
      const delegate = ask.get(`${PERSONNEL}/${delegateReceiverId}`) as Personnel | null
      // A representative without an account would never confirm.
      const delegates = delegate && canAct(delegate) ? [delegateReceiverId] : [delegateReceiverId, requesterId]
      const receivers = deliveryType === 'department' ? delegates : [receiverId, requesterId]
      return receivers.includes(uidOf(ask)) && deliveryStatus !== 'Đã nhận' && next.deliveryStatus === 'Đã nhận'
    },
  },
]

function takesStep(ask: Ask, order: SupplyOrder, next: SupplyOrder) {
  const open = steps.filter(({ from, to }) => from.includes(order.status) && to.includes(next.status))
  insist(open.length, `Đơn đang ở trạng thái "${order.status}": tải lại trang rồi xem lại đơn.`)
  const names = changed(ask).filter((name) => !['updatedAt', 'history'].includes(name))
  return open.some(
    ({ to, sets, stages = [], may }) =>
      names.every((name) => sets.includes(name) || (name === 'approvals' && stages.length)) &&
      may(ask, order, next) &&
      (!stages.length || signsStages(ask, stages, next.status === to[0])),
  )
}

// ---- what an order says

const isCounted = ({ items, itemCount }: SupplyOrder) =>
  items.length > 0 &&
  items.every(({ quantity }) => Number.isInteger(quantity) && quantity > 0) &&
  itemCount === countOf(items)

/** Who changes what a colleague asked for says so: requester and warehouse see it in the order's history. */
const correctsLines = (order: SupplyOrder, next: SupplyOrder) =>
  (next.history ?? []).length > (order.history ?? []).length && isCounted(next)

/** Goods go to who asked for them, or to somebody of the order's department. */
function isOfOrder(ask: Ask, order: SupplyOrder, receiver: string | undefined) {
  if (!receiver || receiver === order.requesterId) return true
  const place = (ask.get(`${PERSONNEL}/${receiver}`) as Personnel | null)?.department
  const unit = unitAt(ask, place)
  const names = [nameOfDepartment(unit), place].flatMap((name) => name || [])
  return insist(
    names.some((name) => isOfDepartment(order, { ...(unit && { id: place }), name })),
    'Người nhận phải là người đăng ký hoặc thuộc đơn vị của đơn.',
  )
}

/** The letter's record names the clerk who took it in, and its file, where everybody who doubts the order reads it. */
const isTakenIn = (ask: Ask, next: SupplyOrder) =>
  !!next.vanBanKy &&
  isCounted(next) &&
  signs(ask, next.vanBanKy.nhanBoi, next.vanBanKy.nhanBoiTen) &&
  insist(
    next.vbHash && ask.fileAt(`${SUPPLY_LETTERS}/${next.vbHash}`)?.sha256 === next.vbHash,
    'Chưa có tệp của văn bản này: tải lại trang rồi nhận lại.',
  )

/** One signed letter is one order, also when two clerks take it in at the same time, or it was scanned a second time. */
function isTakenOnce({ doc, find }: Ask, next: SupplyOrder) {
  const { vbHash, vbSo, vanBanKy, department } = next
  if (!vbHash || vbHash === doc?.vbHash) return true
  const live = (field: string, value: string) =>
    (find(SUPPLY_ORDERS, field, '==', value) as unknown as SupplyOrder[]).filter(({ status }) => status !== 'Đã hủy')
  const isOfUnit = (one: SupplyOrder) =>
    one.department === department || (!!vanBanKy?.donVi && one.vanBanKy?.donVi === vanBanKy.donVi)
  const sameNumber = vbSo ? live('vbSo', vbSo) : []
  const twin =
    live('vbHash', vbHash)[0] ?? sameNumber.find((one) => isOfUnit(one) && yearOfLetter(one) === yearOfLetter(next))
  return insist(!twin, `Số văn bản "${vbSo}" đã nhận ở đơn ${twin?.maDK ?? twin?.id}.`)
}

/** Days for orders on their way: sent on the last evening without a network, they arrive when the device has one again. */
const DAYS_ON_THE_WAY = 3

function takesOrders({ get }: Ask, { sessionId }: SupplyOrder) {
  const session = get(`${SUPPLY_SESSIONS}/${sessionId}`) as SupplySession | null
  if (!session) return insist(false, 'Đợt đăng ký này không còn nữa.')
  const isClosed = session.status === 'closed'
  // Opened and closed again by its form, it still has the day on which it was first closed.
  const last = isClosed ? [dayOf(session.closedAt), dayOf(session.updatedAt)].sort().at(-1)! : dayOf(session.endDate)
  const why = isClosed ? 'Đợt đăng ký đã đóng.' : closedNow(session)
  return insist(!why || addDays(last, DAYS_ON_THE_WAY) >= today(), why)
}

/** The clerk finds the order of a signed letter by its code and its department. */
function isOfOwnDepartment(ask: Ask, { department, departmentId }: SupplyOrder) {
  const place = staff(ask)!.department
  const unit = unitAt(ask, place)
  const isOwnUnit = [nameOfDepartment(unit), place || 'Chưa xác định'].includes(department)
  return insist(
    isOwnUnit && (departmentId === undefined || departmentId === place),
    'Đơn vị của bạn vừa đổi: gửi lại đơn từ giỏ hàng.',
  )
}

/** What later steps say of an order: a new one says none of it. */
const LATER = ['approvals', 'deliveryStatus', 'vanBanKy', 'vbSo', 'vbHash'] as const

const sendsOrder = (ask: Ask, next: SupplyOrder) =>
  next.status === AWAITS_SIGNATURE &&
  LATER.every((name) => !next[name]) &&
  signs(ask, next.requesterId, next.requesterName) &&
  isOfOwnDepartment(ask, next) &&
  takesOrders(ask, next) &&
  isCounted(next)

/** What was written down stays, and what is added bears the writer's own name. */
function tells(ask: Ask, before: HistoryEntry[] = [], after: HistoryEntry[] = []) {
  const added = after.slice(before.length)
  return (
    isDeepStrictEqual(after.slice(0, before.length), before) &&
    added.every(({ userId, userName }) => signs(ask, userId, userName))
  )
}

function writesOrder(ask: Ask) {
  if (!comes(ask)) return false
  const [order, next] = [ask.doc, ask.next] as [SupplyOrder | null, SupplyOrder | null]
  if (!next) return isSupplyAdmin(ask) || (order!.requesterId === uidOf(ask) && CHANGEABLE.includes(order!.status))
  if (!tells(ask, order?.history, next.history) || !isTakenOnce(ask, next)) return false
  if (order) return takesStep(ask, order, next)
  insist(!ask.find(SUPPLY_ORDERS, 'maDK', '==', next.maDK).length, 'Mã đăng ký này đã có đơn khác.')
  // A signed letter without an order in the page becomes one. The warehouse reads the name, and the goods go to the account.
  const isForWhomItNames = !next.requesterId || isNameOf(ask, next.requesterId, next.requesterName)
  return next.status === AWAITS_ISSUE
    ? isClerk(ask) && !next.approvals && !next.deliveryStatus && isForWhomItNames && isTakenIn(ask, next)
    : sendsOrder(ask, next)
}

// ---- sessions, notices

const BUYING = ['purchaseStatus', 'purchaseUpdatedAt', 'notifiedAt', 'notifiedBy', 'notifiedByName']
const writesSession = (ask: Ask) =>
  isClerk(ask) || (!!ask.doc && !!ask.next && isWarehouse(ask) && changed(ask).every((name) => BUYING.includes(name)))

/** Everybody gets it on his phone: only who does what it tells may send it. */
function sends(ask: Ask) {
  const notice = ask.next as SupplyNotice | null
  if (!notice || ask.doc || !signs(ask, notice.createdBy, notice.createdByName)) return false
  if (notice.type === 'NEW_SESSION') return isClerk(ask)
  if (notice.type === 'GOODS_ARRIVED') return isWarehouse(ask)
  const order = notice.orderId ? (ask.get(`${SUPPLY_ORDERS}/${notice.orderId}`) as SupplyOrder | null) : null
  const isItsRequester = !!order && !notice.sendToAll && isDeepStrictEqual(notice.userIds, [order.requesterId])
  return isItsRequester && comes(ask) && isApprover(ask)
}

const ownTemplate = (ask: Ask) =>
  comes(ask) && [ask.doc, ask.next].every((template) => !template || template.userId === uidOf(ask))

export const rules: Rules = {
  [SUPPLY_ORDERS]: { once: true, holds: ORDERS_FIELDS, read: comes, write: writesOrder },
  [SUPPLY_SESSIONS]: { holds: SESSIONS_FIELDS, read: comes, write: writesSession },
  [SUPPLY_PRODUCTS]: { read: comes, write: isClerk },
  [SUPPLY_TEMPLATES]: { read: (ask) => comes(ask) && ask.doc?.userId === uidOf(ask), write: ownTemplate },
  [SUPPLY_NOTICES]: { read: isAdmin, write: sends },
  [SUPPLY_SUBSCRIPTIONS]: {
    read: (ask) => isAdmin(ask) || (isOwn(ask) && comes(ask)),
    write: (ask) => isOwn(ask) && comes(ask),
  },
}

/** They stay as they came. */
export const supplyLetters: FileRule = {
  read: comes,
  write: (ask) => !!ask.next && !ask.file && isClerk(ask),
  limit: LARGEST_LETTER,
}

export const productPictures: FileRule = {
  read: colleagues,
  write: isClerk,
  limit: PICTURE_LIMIT,
}

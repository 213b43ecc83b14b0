// Office supplies: everybody orders for himself; the clerk takes the signed letters in and keeps sessions and catalogue,
// the warehouse issues, and who gets the goods confirms them.
import { isDeepStrictEqual } from 'node:util'
import type { FileRule } from '#backend/files/contract'
import type { Data } from '#backend/services'
import { type Department, DEPARTMENTS, POSITIONS } from '#records/departments'
import {
  type AppRights,
  EMPLOYEE_POSITIONS,
  type EmployeePosition,
  type Personnel,
  PERSONNEL,
} from '#records/personnel'
import type { PositionRole } from '#records/rights'
import {
  type HistoryEntry,
  type OrderLine,
  ORDERS_HELD,
  type OrderStatus,
  SESSIONS_HELD,
  type Stage,
  type StageEntry,
  SUPPLY_NOTICES,
  SUPPLY_ORDERS,
  SUPPLY_PRODUCTS,
  SUPPLY_SESSIONS,
  SUPPLY_SUBSCRIPTIONS,
  SUPPLY_TEMPLATES,
  type SupplyNotice,
  type SupplyOrder,
  type SupplyProduct,
  type SupplySession,
} from '#records/supplies'
import {
  CHANGEABLE,
  ISSUED,
  KY_TU_MA,
  PICTURE_LIMIT,
  READY,
  TT_CHO_KY,
  TT_CHO_VAN_BAN,
  TT_SAU_KY,
} from '#vpp/constants'
import { levels } from '#vpp/core/approval-levels'
import { decisionMessage, isDecision } from '#vpp/core/decision-notice'
import { executiveScope, isInScope, isOfDepartment, unitScope } from '#vpp/core/department-scope'
import { countOf } from '#vpp/core/lines'
import { codeOf } from '#vpp/core/order-code'
import { closedNow } from '#vpp/core/ordering-window'
import { approvesAt, HEAD_LEVEL, headsUnit, rightsBy } from '#vpp/core/rights'
import { yearOfLetter } from '#vpp/letters/core/reading'
import { addDays, dayOf, today } from '#utils/dates'
import { signs } from '#backend/rules/authors'
import type { Ask, Rules } from '#backend/rules/index'
import { isNameOf } from '#backend/rules/names'
import { insist, noted } from '#backend/rules/refusal'
import {
  areFew,
  type Asker,
  changed,
  isAdmin,
  isJustNow,
  isLight,
  isOwn,
  positionOf,
  staff,
} from '#backend/rules/people'

/** Of who belongs to no department. */
const NO_UNIT = 'Chưa xác định'
const CODE = new RegExp(`^VPP-\\d{4}-[${KY_TU_MA}]{4}$`)

const uidOf = ({ caller }: Asker) => caller?.uid ?? ''
type Able = Pick<Ask, 'may'>
/** Whoever finds the page in the menu orders; auditors look. */
const comes = (ask: Able) => ask.may('open.vpp')

const isSupplyAdmin = (ask: Able) => comes(ask) && rightsBy(ask.may).isAdmin
const isClerk = (ask: Able) => comes(ask) && rightsBy(ask.may).isVanthu
const isWarehouse = (ask: Able) => comes(ask) && rightsBy(ask.may).isWarehouse

// ---- orders

const isWhole = (items: unknown): items is OrderLine[] =>
  Array.isArray(items) &&
  items.length > 0 &&
  items.every((line: OrderLine) => Number.isInteger(line.quantity) && line.quantity > 0)
const isCounted = ({ items, itemCount }: SupplyOrder) => isWhole(items) && itemCount === countOf(items)

/** What was written down stays, and what is added bears the writer's own name. */
function tells(ask: Ask, before: HistoryEntry[] = [], after: HistoryEntry[] = []) {
  return (
    before.every((entry, at) => isDeepStrictEqual(entry, after[at])) &&
    after.slice(before.length).every(({ userId, userName }) => signs(ask, userId, userName))
  )
}

const only = (ask: Ask, ...names: string[]) =>
  changed(ask).every((name) => ['updatedAt', 'history'].includes(name) || names.includes(name))

/** Of the stage entries no other than these. */
const onlyStages = ({ doc, next }: Ask, ...stages: string[]) =>
  changed({ doc: (doc?.approvals as Data) ?? {}, next: (next?.approvals as Data) ?? {} }).every((stage) =>
    stages.includes(stage),
  )

interface Step {
  from: readonly string[]
  to: readonly string[]
  may: (ask: Ask, order: SupplyOrder, next: SupplyOrder) => boolean
}

// ---- who approves

/** The departments in which somebody holds a position that heads a unit, and what he may do by all his positions. */
function leadership(ask: Ask) {
  const person = staff(ask)!
  const held = [
    { positionId: positionOf(person), departmentId: person.department },
    ...(person.assignments ?? []),
    ...['userId', 'personnelId'].flatMap((field) => ask.find(EMPLOYEE_POSITIONS, field, '==', uidOf(ask))),
  ] as EmployeePosition[]
  // Not as long as somebody else may know his password: then `may` says less than his positions.
  const heads = held.filter(
    ({ positionId }) =>
      ask.may(`rank.${HEAD_LEVEL}`) &&
      headsUnit(positionId ? (ask.get(`${POSITIONS}/${positionId}`)?.level as number | undefined) : null),
  )
  return {
    rights: rightsBy(ask.may, heads.length ? HEAD_LEVEL : null),
    heads: heads.flatMap(({ departmentId }) => departmentId ?? []),
  }
}

function isApprover(ask: Ask) {
  if (!comes(ask)) return false
  const { isApprover: approves, isLDKhoi, isLD } = leadership(ask).rights
  return approves || isLDKhoi || isLD
}

/** May he decide on this order at the level where it waits? The same scopes as on the page; nobody on his own. */
function decidesOn(ask: Ask, order: SupplyOrder) {
  if (!comes(ask) || (order.requesterId === uidOf(ask) && !isAdmin(ask))) return false
  const { rights, heads } = leadership(ask)
  if (!approvesAt(order.status, rights)) return false
  const person = staff(ask)!
  const { department, appRolesCache } = person
  const byPosition = ask.get(`positionRoles/${positionOf(person)}_vpp`) as PositionRole | null
  const granted: AppRights | undefined = appRolesCache?.vpp ?? byPosition ?? undefined
  const entries = [...heads, department, ...(granted?.departments ?? granted?.scopes?.departments ?? [])]
  const departments = entries.flatMap((id) => {
    const found = id && !id.includes('/') ? (ask.get(`${DEPARTMENTS}/${id}`) as Department | null) : null
    return found ? { id: id!, name: found.name || found.tenDonVi || '' } : []
  })
  const scope =
    order.status === 'Chờ LĐĐV'
      ? unitScope({ seesAll: rights.isAdmin || rights.isCVP, heads, rights: granted, department }, departments)
      : order.status === 'Chờ LĐ'
        ? executiveScope(granted, departments)
        : undefined
  return isInScope(order, scope)
}

const ACTORS = ['approved', 'rejected', 'routed', 'issued', 'received'] as const

/** Nobody decides, issues or receives in another's name, or on another day. */
function isOwnEntry(ask: Ask, entry: StageEntry) {
  const acts = [
    ...ACTORS.map((act) => [entry[`${act}By`], entry[`${act}ByName`], entry[`${act}At`]]),
    [entry.userId, entry.userName, entry.timestamp],
  ].filter((act) => act.some((value) => value !== undefined))
  return acts.length > 0 && acts.every(([uid, name, at]) => signs(ask, uid, name) && (!at || isJustNow(at)))
}

const isSigned = (ask: Ask, order: SupplyOrder, next: SupplyOrder, ...stages: Stage[]) =>
  stages.every((stage) => {
    const entry = next.approvals?.[stage]
    return !entry || isDeepStrictEqual(order.approvals?.[stage], entry) || isOwnEntry(ask, entry)
  })

/** Who has approved stands in the order: without an entry nobody would have. */
const isApproved = (order: SupplyOrder, next: SupplyOrder, stages: readonly Stage[]) =>
  stages.some((stage) => {
    const entry = next.approvals?.[stage]
    return !!entry && !isDeepStrictEqual(order.approvals?.[stage], entry)
  })

const decision = (from: OrderStatus, to: OrderStatus[], ...stages: Stage[]): Step => ({
  from: [from],
  to: [...to, 'Đã Từ Chối', 'Cần Chỉnh Sửa'],
  may: (ask, order, next) =>
    decidesOn(ask, order) &&
    only(ask, 'status', 'approvals', 'rejectionReason', 'returnedByCvp') &&
    onlyStages(ask, ...stages) &&
    isSigned(ask, order, next, ...stages) &&
    noted(next.status !== to[0] || isApproved(order, next, stages), 'approved by nobody'),
})

/** Of somebody's record. In some older ones the department's name stands in the place of its id. */
const unitAt = ({ get }: Ask, place?: string) =>
  place && !place.includes('/') ? (get(`${DEPARTMENTS}/${place}`) as Department | null) : null

/**
 * Goods go to who asked for them, or to somebody of the order's department. Who hands them out would otherwise also confirm
 * that a colleague's have arrived.
 */
function isOfOrder(ask: Ask, order: SupplyOrder, receiver: string | undefined) {
  if (!receiver || receiver === order.requesterId) return true
  insist(receiver !== uidOf(ask), 'Hàng của đồng nghiệp thì người khác nhận: chọn người nhận khác.')
  const place = (ask.get(`${PERSONNEL}/${receiver}`) as Personnel | null)?.department
  const unit = unitAt(ask, place)
  return insist(
    !!place &&
      [unit?.name, unit?.tenDonVi, place].some(
        (name) => !!name && isOfDepartment(order, { ...(unit && { id: place }), name }),
      ),
    'Người nhận phải là người đăng ký hoặc thuộc đơn vị của đơn.',
  )
}

const DELIVERY = ['deliveryStatus', 'deliveryType', 'receiverId', 'receiverName']
const DELEGATE = ['delegateReceiverId', 'delegateReceiverName']

/** Who changes what a colleague asked for says so: requester and warehouse see it in the order's history. */
const correctsLines = (ask: Ask, order: SupplyOrder, next: SupplyOrder) =>
  next.status === order.status &&
  only(ask, 'items', 'itemCount') &&
  isCounted(next) &&
  isFromCatalogue(ask, next, order) &&
  noted((next.history ?? []).length > (order.history ?? []).length, 'a colleague’s order, changed without a word')

const WAITING: readonly string[] = Object.values(levels).map(({ waits }) => waits)

/** Who may take an order from which status to which: the first that fits allows it. */
const steps: Step[] = [
  decision('Chờ LĐĐV', ['Chờ CVP', 'Từ chối LĐĐV'], 'unitLeader', 'lddv'),
  decision('Chờ CVP', ['Chờ LĐ', 'Từ chối CVP', 'Chờ LĐĐV'], 'cvp', 'unitLeader'),
  decision('Chờ LĐ', [TT_SAU_KY, 'Từ chối LĐ', 'Từ Chối'], 'ld', 'executive', 'director'),
  {
    from: WAITING,
    to: WAITING,
    may: (ask, order, next) => decidesOn(ask, order) && correctsLines(ask, order, next),
  },
  {
    from: CHANGEABLE,
    to: CHANGEABLE,
    may: (ask, order, next) =>
      order.requesterId === uidOf(ask) &&
      next.status === order.status &&
      only(ask, 'items', 'itemCount', 'notes') &&
      order.notes?.approver === next.notes?.approver &&
      isCounted(next) &&
      (next.history ?? []).slice(order.history?.length ?? 0).every(({ action }) => action === 'edited') &&
      isFromCatalogue(ask, next, order),
  },
  {
    from: [...CHANGEABLE, ...READY],
    to: [...CHANGEABLE, ...READY],
    may: (ask, order, next) => isSupplyAdmin(ask) && correctsLines(ask, order, next),
  },
  {
    from: TT_CHO_VAN_BAN,
    to: [TT_SAU_KY],
    may: (ask, _, next) =>
      isClerk(ask) &&
      isTakenIn(ask, next) &&
      isCounted(next) &&
      only(ask, 'status', 'items', 'itemCount', 'vanBanKy', 'vbSo', 'vbHash', 'department', 'departmentId'),
  },
  {
    from: READY,
    to: [ISSUED],
    may: (ask, order, next) =>
      isWarehouse(ask) &&
      next.deliveryStatus === 'Chờ xác nhận' &&
      (next.deliveryType !== 'department' || !!next.delegateReceiverId) &&
      only(ask, 'status', 'approvals', ...DELIVERY, ...DELEGATE) &&
      onlyStages(ask, 'warehouse') &&
      !!next.approvals?.warehouse &&
      isSigned(ask, order, next, 'warehouse') &&
      isOfOrder(ask, order, next.deliveryType === 'department' ? next.delegateReceiverId : next.receiverId),
  },
  {
    from: [ISSUED],
    to: [TT_SAU_KY],
    may: (ask, order, next) =>
      isWarehouse(ask) &&
      order.deliveryStatus !== 'Đã nhận' &&
      !next.deliveryStatus &&
      !next.approvals?.warehouse &&
      isRecalled(ask, order, next) &&
      only(ask, 'status', 'approvals', 'recallHistory', ...DELIVERY, ...DELEGATE) &&
      onlyStages(ask, 'warehouse'),
  },
  {
    from: [ISSUED],
    to: [ISSUED],
    may: (ask, order, next) => {
      const { deliveryType, delegateReceiverId, receiverId, requesterId } = order
      const receivers = deliveryType === 'department' ? [delegateReceiverId] : [receiverId, requesterId]
      return (
        receivers.includes(uidOf(ask)) &&
        order.deliveryStatus !== 'Đã nhận' &&
        next.deliveryStatus === 'Đã nhận' &&
        only(ask, 'deliveryStatus', 'approvals') &&
        onlyStages(ask, 'received') &&
        !!next.approvals?.received &&
        isSigned(ask, order, next, 'received')
      )
    },
  },
]

/** Who took it back, from whom: beside what was noted before. */
function isRecalled(ask: Ask, { recallHistory: before = [] }: SupplyOrder, { recallHistory: after = [] }: SupplyOrder) {
  const { recalledBy, recalledByName } = after[before.length] ?? {}
  return isDeepStrictEqual(after.slice(0, -1), before) && signs(ask, recalledBy, recalledByName)
}

/** The letter's record names the clerk who took it in, and its file, by which it counts once. */
function isTakenIn(ask: Ask, { vanBanKy, vbHash, department, departmentId }: SupplyOrder) {
  const { doc } = ask
  const isSame = doc?.department === department && doc.departmentId === departmentId
  const unit = departmentId && !isSame ? (ask.get(`${DEPARTMENTS}/${departmentId}`) as Department | null) : null
  return (
    !!vanBanKy &&
    !!vbHash &&
    noted(
      !departmentId || isSame || [unit?.name, unit?.tenDonVi].includes(department),
      'the id and the name of two departments',
    ) &&
    signs(ask, vanBanKy.nhanBoi, vanBanKy.nhanBoiTen)
  )
}

/** The warehouse reads the name, and the goods go to the account: that is not the clerk's own beside a colleague's name. */
const isForWhomItNames = (ask: Ask, { requesterId, requesterName }: SupplyOrder) =>
  noted(!requesterId || isNameOf(ask, requesterId, requesterName), 'the name and the account of two people')

/** One signed letter is one order, also when two clerks take it in at the same time, or it was scanned a second time. */
function isTakenOnce({ doc, find }: Ask, next: SupplyOrder) {
  const { vbHash, vbSo, vanBanKy, department } = next
  if (!vbHash || vbHash === doc?.vbHash) return true
  if (!noted((vbSo ?? '') === (vanBanKy?.so ?? ''), 'the number of another letter')) return false
  const live = (field: string, value: string) =>
    (find(SUPPLY_ORDERS, field, '==', value) as unknown as SupplyOrder[]).filter(({ status }) => status !== 'Đã hủy')
  const isSame = (one: SupplyOrder) =>
    (one.department === department || (!!vanBanKy?.donVi && one.vanBanKy?.donVi === vanBanKy.donVi)) &&
    yearOfLetter(one) === yearOfLetter(next)
  const twin = vbSo ? live('vbSo', vbSo).find(isSame) : undefined
  return (
    !live('vbHash', vbHash).length && insist(!twin, `Số văn bản "${vbSo}" đã nhận ở đơn ${twin?.maDK ?? twin?.id}.`)
  )
}

/** The clerk finds the order of a signed letter by its code and its department. */
function isOfOwnDepartment(ask: Ask, { department, departmentId }: SupplyOrder) {
  const person = staff(ask)!
  if (departmentId !== undefined && departmentId !== person.department) return false
  const own = unitAt(ask, person.department)
  return [own?.name, own?.tenDonVi, person.department || NO_UNIT].includes(department)
}

const LINE = ['productId', 'name', 'unit', 'quantity']
const isSameLine = (one: OrderLine, other: OrderLine) =>
  isDeepStrictEqual({ ...one, quantity: 0 }, { ...other, quantity: 0 })

/**
 * The warehouse buys and hands out by the names of the lines: they are those of the products. Older orders have further
 * names and prices in them; sums of all orders would take those for the product's.
 */
function isFromCatalogue(ask: Ask, { items }: SupplyOrder, before?: SupplyOrder) {
  const isKnown = (line: OrderLine) => {
    if (before?.items?.some((one) => isSameLine(one, line))) return true
    const { productId, name, unit } = line
    if (
      typeof productId !== 'string' ||
      productId.includes('/') ||
      !Object.keys(line).every((member) => LINE.includes(member))
    )
      return false
    const product = ask.get(`${SUPPLY_PRODUCTS}/${productId}`) as SupplyProduct | null
    return !!product && product.name === name && (product.unit || 'Cái') === (unit || 'Cái')
  }
  const changed = items.find((line) => !isKnown(line))
  return insist(!changed, `Danh mục đã đổi "${changed?.name}": xem lại đơn rồi gửi lại, hoặc bỏ dòng này.`)
}

/**
 * Days for orders on their way: sent on the last evening without a line, they arrive when the device has one again. The page
 * itself takes none after the last day.
 */
const ON_THE_WAY = 3

function takesOrders(ask: Ask, { sessionId }: SupplyOrder) {
  const session = ask.get(`${SUPPLY_SESSIONS}/${sessionId}`) as SupplySession | null
  const isLongAgo = (day: string) => addDays(day, ON_THE_WAY) < today()
  const last = dayOf(session?.endDate)
  // Opened and closed again by its form, it still has the day on which it was first closed.
  const closedOn = [dayOf(session?.closedAt), dayOf(session?.updatedAt)].sort().at(-1)!
  const closed = !session
    ? 'Đợt đăng ký này không còn nữa.'
    : session.status === 'closed' && isLongAgo(closedOn)
      ? 'Đợt đăng ký đã đóng.'
      : last && last < today() && !isLongAgo(last)
        ? ''
        : closedNow(session)
  return insist(!closed, closed)
}

/** Letters of a new order with some 200 lines. */
const LARGEST_NEW = 50_000

/** What an order says when it is sent: letters, stages and histories come later, and by others. */
const SENT = [
  'sessionId',
  'sessionName',
  'requesterId',
  'requesterName',
  'requesterEmail',
  'department',
  'departmentId',
  'items',
  'itemCount',
  'status',
  'maDK',
  'createdAt',
  'updatedAt',
]

/** What the signed letter adds to it. */
const TAKEN_IN = ['vanBanKy', 'vbSo', 'vbHash', 'history']

/** Of now, with a code of its own, and with nothing that belongs to later steps. */
const isNew = (ask: Ask, next: SupplyOrder, more: readonly string[] = []) =>
  noted(
    Object.keys(next).every((name) => SENT.includes(name) || more.includes(name)),
    'more than an order says',
  ) &&
  noted(!next.createdAt || isJustNow(next.createdAt), 'of another day') &&
  insist(!ask.find(SUPPLY_ORDERS, 'maDK', '==', next.maDK).length, 'Mã đăng ký này đã có đơn khác.')

function sendsOrder(ask: Ask, next: SupplyOrder) {
  return (
    next.status === TT_CHO_KY &&
    signs(ask, next.requesterId, next.requesterName) &&
    noted(isLight(ask, LARGEST_NEW), 'too long') &&
    noted(CODE.test(next.maDK), 'no code of an order') &&
    insist(isOfOwnDepartment(ask, next), 'Đơn vị của bạn vừa đổi: gửi lại đơn từ giỏ hàng.') &&
    isNew(ask, next) &&
    takesOrders(ask, next) &&
    isFromCatalogue(ask, next)
  )
}

/** Letters of an order with its history and its signed letter: lists read all orders whole. */
const LARGEST = 300_000

function writesOrder(ask: Ask) {
  if (!comes(ask)) return false
  const order = ask.doc as SupplyOrder | null
  const next = ask.next as SupplyOrder | null
  if (!next) return isSupplyAdmin(ask) || (order!.requesterId === uidOf(ask) && CHANGEABLE.includes(order!.status))
  if (!isLight(ask, LARGEST) || !isTakenOnce(ask, next) || !tells(ask, order?.history, next.history)) return false
  if (order)
    return steps.some(
      ({ from, to, may }) => from.includes(order.status) && to.includes(next.status) && may(ask, order, next),
    )
  if (!isCounted(next) || next.approvals || next.deliveryStatus) return false
  // A signed letter without an order in the page becomes one.
  return next.status === TT_SAU_KY
    ? isClerk(ask) && isTakenIn(ask, next) && isNew(ask, next, TAKEN_IN) && isForWhomItNames(ask, next)
    : sendsOrder(ask, next)
}

// ---- sessions, notices

const BUYING = ['purchaseStatus', 'purchaseUpdatedAt', 'notifiedAt', 'notifiedBy', 'notifiedByName']
const writesSession = (ask: Ask) =>
  isClerk(ask) ||
  (!!ask.doc &&
    !!ask.next &&
    isWarehouse(ask) &&
    changed(ask).every((name) => BUYING.includes(name)) &&
    (ask.next.notifiedBy === ask.doc.notifiedBy || signs(ask, ask.next.notifiedBy, ask.next.notifiedByName)))

/** What the page says of this decision. */
const wordsOf = ({ action = '', approverLevel = '', notes = '', createdByName }: SupplyNotice, code: string) =>
  isDecision(action) ? decisionMessage(action, code, createdByName || approverLevel, approverLevel, notes) : undefined

/**
 * Of an order that was decided just now, and not again and again: the chief of the office hands hundreds up in one step, and
 * each requester hears of his own.
 */
const isOfDecision = ({ next, find }: Ask, { updatedAt }: SupplyOrder, id: string) =>
  isJustNow(next!.createdAt) &&
  isJustNow(updatedAt) &&
  find(SUPPLY_NOTICES, 'orderId', '==', id).filter(({ createdAt }) => isJustNow(createdAt)).length < 3

/** Everybody gets it on his phone: only who does what it tells may send it. */
function sends(ask: Ask) {
  const notice = ask.next as SupplyNotice | null
  if (
    !notice ||
    ask.doc ||
    !isLight(ask, LARGEST_NEW) ||
    !areFew(ask, SUPPLY_NOTICES) ||
    notice.status !== 'pending' ||
    !signs(ask, notice.createdBy, notice.createdByName)
  )
    return false
  if (![notice.message?.title, notice.message?.body].every((text) => typeof text === 'string')) return false
  if (notice.type === 'NEW_SESSION') return isClerk(ask)
  if (notice.type === 'GOODS_ARRIVED') return isWarehouse(ask)
  const id = notice.orderId || '-'
  const order = ask.get(`${SUPPLY_ORDERS}/${id}`) as SupplyOrder | null
  return (
    notice.type === 'ORDER_STATUS_CHANGE' &&
    !notice.sendToAll &&
    !!order &&
    isDeepStrictEqual(notice.userIds, [order.requesterId]) &&
    isApprover(ask) &&
    noted(isDeepStrictEqual(notice.message, wordsOf(notice, codeOf({ ...order, id }))), 'words of its own') &&
    isOfDecision(ask, order, id)
  )
}

const own = (ask: Ask) =>
  (ask.doc ?? ask.next)?.userId === uidOf(ask) && (ask.next?.userId ?? uidOf(ask)) === uidOf(ask)

export const rules: Rules = {
  [SUPPLY_ORDERS]: { once: true, holds: ORDERS_HELD, read: comes, write: writesOrder },
  [SUPPLY_SESSIONS]: { holds: SESSIONS_HELD, read: comes, write: writesSession },
  [SUPPLY_PRODUCTS]: { read: comes, write: isClerk },
  [SUPPLY_TEMPLATES]: {
    read: (ask) => comes(ask) && ask.doc?.userId === uidOf(ask),
    write: (ask) => comes(ask) && own(ask),
  },
  [SUPPLY_NOTICES]: { read: isAdmin, write: sends },
  [SUPPLY_SUBSCRIPTIONS]: {
    read: (ask) => isAdmin(ask) || (isOwn(ask) && comes(ask)),
    write: (ask) => isOwn(ask) && comes(ask),
  },
}

export const productPictures: FileRule = {
  read: (ask) => !!staff(ask),
  write: ({ may }) => !!may && isClerk({ may }),
  limit: PICTURE_LIMIT,
}

// Office supplies: everybody orders for himself; the clerk takes the signed letters in and keeps sessions and catalogue,
// the warehouse issues, and who gets the goods confirms them.
import { isDeepStrictEqual } from 'node:util'
import type { FileRule } from '#backend/files/contract'
import type { Data } from '#backend/services'
import { type Department, DEPARTMENTS, POSITIONS } from '#records/departments'
import { EMPLOYEE_POSITIONS, type EmployeePosition } from '#records/personnel'
import {
  type OrderLine,
  type OrderStatus,
  type Stage,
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
import { CHANGEABLE, ISSUED, PICTURE_LIMIT, READY, TT_CHO_KY, TT_CHO_VAN_BAN, TT_SAU_KY } from '#vpp/constants'
import { levels } from '#vpp/core/approval-levels'
import { executiveScope, isInScope, unitScope } from '#vpp/core/department-scope'
import { countOf } from '#vpp/core/lines'
import { closedNow } from '#vpp/core/ordering-window'
import { approvesAt, HEAD_LEVEL, headsUnit, supplyRights } from '#vpp/core/rights'
import { allowedIn, askForFile } from './app-rights'
import type { Ask, Rules } from './index'
import { insist, noted } from './refusal'
import { type Asker, changed, isAdmin, isOwn, mayWrite, opens, positionOf, staff } from './people'

const uidOf = ({ caller }: Asker) => caller?.uid ?? ''
const reads = (ask: Asker) => opens(ask, 'vpp')
const writes = (ask: Asker) => mayWrite(ask) && opens(ask, 'vpp')

/** The same flags as on the page. */
const rightsOf = (ask: Ask) => supplyRights(isAdmin(ask), (permission) => allowedIn(ask, 'vpp', permission))
/**
 * Who may only read gets none of the three roles below, whatever rights he holds, as writes is
 * asked first.
 */
const isSupplyAdmin = (ask: Ask) => writes(ask) && rightsOf(ask).isAdmin
const isClerk = (ask: Ask) => writes(ask) && rightsOf(ask).isVanthu
const isWarehouse = (ask: Ask) => writes(ask) && rightsOf(ask).isWarehouse

// ---- orders

const isWhole = (items: unknown): items is OrderLine[] =>
  Array.isArray(items) &&
  items.length > 0 &&
  items.every((line: OrderLine) => Number.isInteger(line.quantity) && line.quantity > 0)
/**
 * An empty list, a quantity of 0 or 1.5, or an itemCount that differs from countOf(items) makes an
 * order fail here. The steps that let items change ask this, so the stored count keeps matching
 * the lines.
 */
const isCounted = ({ items, itemCount }: SupplyOrder) => isWhole(items) && itemCount === countOf(items)

/** What was written down stays. */
const isAddedTo = (before: unknown[] = [], after: unknown[] = []) =>
  before.every((entry, at) => isDeepStrictEqual(entry, after[at]))

/**
 * Three bookkeeping fields may change along with any step. That history only grows is not checked
 * here but in writesOrder, before the steps are tried.
 */
const only = (ask: Ask, ...names: string[]) =>
  changed(ask).every((name) => ['updatedAt', 'updatedBy', 'history'].includes(name) || names.includes(name))

/** Of the stage entries no other than these. */
const onlyStages = ({ doc, next }: Ask, ...stages: string[]) =>
  changed({ doc: (doc?.approvals as Data) ?? {}, next: (next?.approvals as Data) ?? {} }).every((stage) =>
    stages.includes(stage),
  )

/**
 * One permitted move of an existing order. from and to are compared with the stored and the new
 * status first; may then judges the caller and the changed fields.
 */
interface Step {
  from: readonly string[]
  to: readonly string[]
  may: (ask: Ask, order: SupplyOrder, next: SupplyOrder) => boolean
}

// ---- who approves

/** The departments in which somebody holds a position that heads a unit, and what he may do by all his positions. */
function leadership(ask: Ask) {
  // The assertion counts on a staff record; both callers ask writes first.
  const person = staff(ask)!
  // Positions come from the person's own record, from its assignments and from separate records
  // linked by either of two fields, so one position can turn up twice.
  const held = [
    { positionId: positionOf(person), departmentId: person.department },
    ...(person.assignments ?? []),
    ...['userId', 'personnelId'].flatMap((field) => ask.find(EMPLOYEE_POSITIONS, field, '==', uidOf(ask))),
  ] as EmployeePosition[]
  const heads = held.filter(({ positionId }) =>
    headsUnit(positionId ? (ask.get(`${POSITIONS}/${positionId}`)?.level as number | undefined) : null),
  )
  const allows = (permission: string) => allowedIn(ask, 'vpp', permission)
  // One heading position is enough for HEAD_LEVEL. A heading position without a department still
  // counts for the rights but adds nothing to heads.
  return {
    rights: supplyRights(isAdmin(ask), allows, heads.length ? HEAD_LEVEL : null),
    heads: heads.flatMap(({ departmentId }) => departmentId ?? []),
  }
}

/**
 * Approver at some level, without regard to a particular order; decidesOn is the check for one
 * order.
 */
function isApprover(ask: Ask) {
  if (!writes(ask)) return false
  const { isApprover: approves, isLDKhoi, isLD } = leadership(ask).rights
  return approves || isLDKhoi || isLD
}

/** May he decide on this order at the level where it waits? The same scopes as on the page. */
function decidesOn(ask: Ask, order: SupplyOrder) {
  if (!writes(ask)) return false
  const { rights, heads } = leadership(ask)
  // Rights that do not fit the order's status end it here, before any department is looked up.
  if (!approvesAt(order.status, rights)) return false
  const { department, appRolesCache } = staff(ask)!
  const granted = appRolesCache?.vpp
  // Departments that he heads, his own, and those granted in the app. A granted departments list,
  // even an empty one, takes precedence over scopes.departments.
  const entries = [...heads, department, ...(granted?.departments ?? granted?.scopes?.departments ?? [])]
  const departments = entries.flatMap((id) => {
    // A slash in an id would make the path point somewhere else, so such an id is dropped, as is
    // one whose department does not exist.
    const found = id && !id.includes('/') ? (ask.get(`${DEPARTMENTS}/${id}`) as Department | null) : null
    return found ? { id: id!, name: found.name || found.tenDonVi || '' } : []
  })
  // Each waiting status has its own measure: the unit's for 'Chờ LĐĐV', the executive's for 'Chờ
  // LĐ'. For any other status, such as 'Chờ CVP', scope stays undefined.
  const scope =
    order.status === 'Chờ LĐĐV'
      ? unitScope({ seesAll: rights.isAdmin || rights.isCVP, heads, rights: granted, department }, departments)
      : order.status === 'Chờ LĐ'
        ? executiveScope(granted, departments)
        : undefined
  return isInScope(order, scope)
}

/** Nobody decides, issues or receives in another's name. */
const isSigned = ({ caller }: Ask, order: SupplyOrder, next: SupplyOrder, ...stages: Stage[]) =>
  stages.every((stage) => {
    const [before, entry] = [order.approvals?.[stage], next.approvals?.[stage]]
    // Only entries that are new or changed need the caller's name. One that is taken out passes
    // too, as when an order goes back a level; which stages may change at all is for onlyStages.
    if (!entry || isDeepStrictEqual(before, entry)) return true
    const { approvedBy, rejectedBy, routedBy, issuedBy, receivedBy, userId } = entry
    // The first of these fields that is set decides: with approvedBy 'u1' and userId 'u2' the
    // caller has to be 'u1'.
    return (approvedBy ?? rejectedBy ?? routedBy ?? issuedBy ?? receivedBy ?? userId) === caller?.uid
  })

/**
 * Builds the step of one approval level. Refusing and sending back for correction are open at each
 * level, so they are added to its own targets.
 */
const decision = (from: OrderStatus, to: OrderStatus[], ...stages: Stage[]): Step => ({
  from: [from],
  to: [...to, 'Đã Từ Chối', 'Cần Chỉnh Sửa'],
  // Items are not among the fields: quantities are corrected through the next kind of step, in a
  // write that leaves the status alone.
  may: (ask, order, next) =>
    decidesOn(ask, order) &&
    only(ask, 'status', 'approvals', 'rejectionReason', 'returnedByCvp') &&
    onlyStages(ask, ...stages) &&
    isSigned(ask, order, next, ...stages),
})

/**
 * Set by the warehouse when it issues and changed again on a recall, so both steps share these two
 * lists.
 */
const DELIVERY = ['deliveryStatus', 'deliveryType', 'receiverId', 'receiverName']
const DELEGATE = ['delegateReceiverId', 'delegateReceiverName']

const WAITING: readonly string[] = Object.values(levels).map(({ waits }) => waits)

/** Who may take an order from which status to which: the first that fits allows it. */
const steps: Step[] = [
  decision('Chờ LĐĐV', ['Chờ CVP', 'Từ chối LĐĐV'], 'unitLeader', 'lddv'),
  decision('Chờ CVP', ['Chờ LĐ', 'Từ chối CVP', 'Chờ LĐĐV'], 'cvp', 'unitLeader'),
  decision('Chờ LĐ', [TT_SAU_KY, 'Từ chối LĐ', 'Từ Chối'], 'ld', 'executive', 'director'),
  {
    from: WAITING,
    to: WAITING,
    // from and to are the same list, so the comparison of the statuses is what keeps an approver
    // from moving the order to another level while he corrects quantities.
    may: (ask, order, next) =>
      next.status === order.status && only(ask, 'items', 'itemCount') && isCounted(next) && decidesOn(ask, order),
  },
  {
    from: CHANGEABLE,
    to: CHANGEABLE,
    // The requester corrects his own order in place; sending it on is no part of this step.
    may: (ask, order, next) =>
      order.requesterId === uidOf(ask) &&
      next.status === order.status &&
      only(ask, 'items', 'itemCount', 'notes') &&
      isCounted(next),
  },
  {
    from: TT_CHO_VAN_BAN,
    to: [TT_SAU_KY],
    // The letter may differ from what was ordered, so lines and department may change with it.
    // writesOrder has already compared vbHash with the other orders.
    may: (ask, _, next) =>
      isClerk(ask) &&
      !!next.vanBanKy &&
      isCounted(next) &&
      only(ask, 'status', 'items', 'itemCount', 'vanBanKy', 'vbSo', 'vbHash', 'department', 'departmentId'),
  },
  {
    from: READY,
    to: [ISSUED],
    // Who is to receive the goods is written down here; the confirmation later reads it from the
    // stored order.
    may: (ask, order, next) =>
      isWarehouse(ask) &&
      next.deliveryStatus === 'Chờ xác nhận' &&
      only(ask, 'status', 'approvals', ...DELIVERY, ...DELEGATE) &&
      onlyStages(ask, 'warehouse') &&
      isSigned(ask, order, next, 'warehouse'),
  },
  {
    from: [ISSUED],
    to: [TT_SAU_KY],
    // A recall works only until receipt is confirmed. It has to empty deliveryStatus and may add
    // to recallHistory, but not alter earlier entries.
    may: (ask, order, next) =>
      isWarehouse(ask) &&
      order.deliveryStatus !== 'Đã nhận' &&
      !next.deliveryStatus &&
      isAddedTo(order.recallHistory, next.recallHistory) &&
      only(ask, 'status', 'approvals', 'recallHistory', ...DELIVERY, ...DELEGATE) &&
      onlyStages(ask, 'warehouse'),
  },
  {
    from: [ISSUED],
    to: [ISSUED],
    may: (ask, order, next) => {
      const { deliveryType, delegateReceiverId, receiverId, requesterId } = order
      // Taken from the stored order, so nobody makes himself receiver in the same write. For a
      // 'department' delivery to delegate 'u7', requester 'u1' cannot confirm; for other types the
      // receiver or the requester can.
      const receivers = deliveryType === 'department' ? [delegateReceiverId] : [receiverId, requesterId]
      return (
        receivers.includes(uidOf(ask)) &&
        order.deliveryStatus !== 'Đã nhận' &&
        next.deliveryStatus === 'Đã nhận' &&
        only(ask, 'deliveryStatus', 'approvals') &&
        onlyStages(ask, 'received') &&
        isSigned(ask, order, next, 'received')
      )
    },
  },
]

/** One signed letter is one order, also when two clerks take it in at the same time. */
const isTakenOnce = (ask: Ask, { vbHash }: SupplyOrder) =>
  !vbHash ||
  vbHash === ask.doc?.vbHash ||
  ask.find(SUPPLY_ORDERS, 'vbHash', '==', vbHash).every(({ status }) => status === 'Đã hủy')

/** The clerk finds the order of a signed letter by its code and its department. */
function isOfOwnDepartment(ask: Ask, { department }: SupplyOrder) {
  const person = staff(ask)!
  const own = person.department ? (ask.get(`${DEPARTMENTS}/${person.department}`) as Department | null) : null
  // Either name of the department will do. Somebody without a department, or with one that has no
  // record, is not held to this.
  return !own || [own.name, own.tenDonVi].includes(department)
}

function takesOrders(ask: Ask, { sessionId }: SupplyOrder) {
  const session = ask.get(`${SUPPLY_SESSIONS}/${sessionId}`) as SupplySession | null
  // Holds the reason as text, or nothing while the session is open; a missing session counts as
  // closed. The same text goes to insist as the message.
  const closed = session ? closedNow(session) : 'Đợt đăng ký này không còn nữa.'
  return insist(!closed, closed)
}

/**
 * A missing doc means a new order, a missing next a deletion, and both present a change. The check
 * for a letter taken in twice stands before the administrators' pass, so it binds them too.
 */
function writesOrder(ask: Ask) {
  if (!writes(ask)) return false
  const order = ask.doc as SupplyOrder | null
  const next = ask.next as SupplyOrder | null
  if (next && !isTakenOnce(ask, next)) return false
  if (isSupplyAdmin(ask)) return true
  // Without next there is a stored order, hence the assertions. The requester can delete only
  // while he could still change it.
  if (!next) return order!.requesterId === uidOf(ask) && CHANGEABLE.includes(order!.status)
  if (!order) {
    // A new order cannot bring decisions or a delivery along; those come through the steps.
    if (!isCounted(next) || next.approvals || next.deliveryStatus) return false
    // A signed letter without an order in the page becomes one.
    if (next.status === TT_SAU_KY) return isClerk(ask) && !!next.vanBanKy
    // The lookup compares codes exactly: 'ab1' would not meet a stored 'AB1', which is why trimmed
    // capitals are asked for first.
    return (
      next.status === TT_CHO_KY &&
      next.requesterId === uidOf(ask) &&
      !next.vanBanKy &&
      !next.vbHash &&
      noted(isOfOwnDepartment(ask, next), 'another department') &&
      noted(next.maDK === next.maDK?.trim().toUpperCase(), 'a code in other letters') &&
      insist(!ask.find(SUPPLY_ORDERS, 'maDK', '==', next.maDK ?? '').length, 'Mã đăng ký này đã có đơn khác.') &&
      takesOrders(ask, next)
    )
  }
  // History ['a', 'b'] may become ['a', 'b', 'c'] but not ['b', 'c']. Several steps can fit the
  // same pair of statuses; one that agrees is enough, and a pair that none lists is refused.
  return (
    isAddedTo(order.history, next.history) &&
    steps.some(({ from, to, may }) => from.includes(order.status) && to.includes(next.status) && may(ask, order, next))
  )
}

// ---- sessions, notices

const BUYING = ['purchaseStatus', 'purchaseUpdatedAt', 'notifiedAt', 'notifiedBy', 'notifiedByName']
/**
 * The clerk may also create and delete sessions. The warehouse can only change an existing one,
 * and one field outside BUYING fails the whole write.
 */
const writesSession = (ask: Ask) =>
  isClerk(ask) || (!!ask.doc && !!ask.next && isWarehouse(ask) && changed(ask).every((name) => BUYING.includes(name)))

/** Everybody gets it on his phone: only who does what it tells may send it. */
function sends(ask: Ask) {
  const notice = ask.next as SupplyNotice | null
  // Notices are only created, in the sender's own name and still pending; later changes and
  // deletions fail here for everybody.
  if (!notice || ask.doc || notice.createdBy !== uidOf(ask) || notice.status !== 'pending') return false
  if (notice.type === 'NEW_SESSION') return isClerk(ask)
  if (notice.type === 'GOODS_ARRIVED') return isWarehouse(ask)
  // An approver's notice cannot go to all, and an unknown type is refused.
  return notice.type === 'ORDER_STATUS_CHANGE' && !notice.sendToAll && isApprover(ask)
}

/**
 * The second half keeps a template from being handed over: 'u1' cannot save his with userId 'u2'.
 * On deletion next is missing and the first half decides alone.
 */
const own = (ask: Ask) =>
  (ask.doc ?? ask.next)?.userId === uidOf(ask) && (ask.next?.userId ?? uidOf(ask)) === uidOf(ask)

export const rules: Rules = {
  [SUPPLY_ORDERS]: { read: reads, write: writesOrder },
  [SUPPLY_SESSIONS]: { read: reads, write: writesSession },
  [SUPPLY_PRODUCTS]: { read: reads, write: isClerk },
  [SUPPLY_TEMPLATES]: {
    read: (ask) => reads(ask) && ask.doc?.userId === uidOf(ask),
    write: (ask) => writes(ask) && own(ask),
  },
  [SUPPLY_NOTICES]: { read: isAdmin, write: sends },
  [SUPPLY_SUBSCRIPTIONS]: {
    read: (ask) => isAdmin(ask) || (isOwn(ask) && reads(ask)),
    write: (ask) => isOwn(ask) && writes(ask),
  },
}

export const productPictures: FileRule = {
  read: (ask) => !!staff(ask),
  // askForFile turns the question about a file into one that the clerk's check can answer for this
  // app.
  write: (ask) => isClerk(askForFile(ask, 'vpp')),
  limit: PICTURE_LIMIT,
}

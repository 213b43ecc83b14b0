// Who decides on an order in the older approval, which some orders are still in: by his positions, and for his own units.
import { isDeepStrictEqual } from 'node:util'
import { type Department, DEPARTMENTS, POSITIONS, nameOfDepartment } from '#records/departments'
import { type AppRights, EMPLOYEE_POSITIONS, type EmployeePosition, positionOf } from '#records/personnel'
import type { PositionRole } from '#records/rights'
import type { Stage, StageEntry, SupplyOrder } from '#records/supplies'
import { executiveScope, isInScope, unitScope } from '#vpp/core/department-scope'
import { approvesAt, HEAD_LEVEL, headsUnit, rightsBy } from '#vpp/core/rights'
import { isDocumentId } from '#utils/text'
import { signs } from '#backend/rules/authors'
import type { Ask } from '#backend/rules/index'
import { isAdmin, isJustNow, staff } from '#backend/rules/people'

/** Of somebody's record: in some older ones the department's name stands in the place of its id. */
export const unitAt = ({ get }: Pick<Ask, 'get'>, place?: string) =>
  place && isDocumentId(place) ? (get(`${DEPARTMENTS}/${place}`) as Department | null) : null

/** The departments in which somebody holds a position that heads a unit, and what he may do by all his positions. */
function leadership(ask: Ask) {
  const person = staff(ask)!
  const uid = ask.caller!.uid
  const held = [
    { positionId: positionOf(person), departmentId: person.department },
    ...(person.assignments ?? []),
    ...['userId', 'personnelId'].flatMap((field) => ask.find(EMPLOYEE_POSITIONS, field, '==', uid)),
  ] as EmployeePosition[]
  const levelOf = (id?: string) => (id ? (ask.get(`${POSITIONS}/${id}`)?.level as number | undefined) : undefined)
  // Not as long as somebody else may know his password: then `may` says less than his positions.
  const heads = held.filter(({ positionId }) => ask.may(`rank.${HEAD_LEVEL}`) && headsUnit(levelOf(positionId)))
  return {
    rights: rightsBy(ask.may, heads.length ? HEAD_LEVEL : null),
    heads: heads.flatMap(({ departmentId }) => departmentId ?? []),
  }
}

export function isApprover(ask: Ask) {
  const { isApprover: approves, isLDKhoi, isLD } = leadership(ask).rights
  return approves || isLDKhoi || isLD
}

/** May he decide on this order at the level where it waits? The same scopes as on the page; nobody on his own. */
export function decidesOn(ask: Ask, order: SupplyOrder) {
  if (order.requesterId === ask.caller?.uid && !isAdmin(ask)) return false
  const { rights, heads } = leadership(ask)
  if (!approvesAt(order.status, rights)) return false
  const person = staff(ask)!
  const { department, appRolesCache } = person
  const byPosition = ask.get(`positionRoles/${positionOf(person)}_vpp`) as PositionRole | null
  const granted: AppRights | undefined = appRolesCache?.vpp ?? byPosition ?? undefined
  const entries = [...heads, department, ...(granted?.departments ?? granted?.scopes?.departments ?? [])]
  const departments = entries.flatMap((id) => {
    const unit = unitAt(ask, id)
    return unit ? { id: id!, name: nameOfDepartment(unit) } : []
  })
  const scope =
    order.status === 'Chờ LĐĐV'
      ? unitScope({ seesAll: rights.isAdmin || rights.isCVP, heads, rights: granted, department }, departments)
      : order.status === 'Chờ LĐ'
        ? executiveScope(granted, departments)
        : undefined
  return isInScope(order, scope)
}

const ACTS = ['approved', 'rejected', 'routed', 'issued', 'received'] as const

/** Nobody decides, issues or receives in another's name, or on another day. */
function isOwnEntry(ask: Ask, entry: StageEntry) {
  const acts = [
    ...ACTS.map((act) => [entry[`${act}By`], entry[`${act}ByName`], entry[`${act}At`]]),
    [entry.userId, entry.userName, entry.timestamp],
  ].filter((act) => act.some((value) => value !== undefined))
  return acts.length > 0 && acts.every(([uid, name, at]) => signs(ask, uid, name) && (!at || isJustNow(at)))
}

/** What this write says of these stages, and of no other, is the caller's own word. `needed`: he says something. */
export function signsStages(ask: Ask, stages: readonly Stage[], needed: boolean) {
  const [before = {}, after = {}] = [ask.doc, ask.next].map((order) => (order as SupplyOrder | null)?.approvals)
  const told = Object.keys({ ...before, ...after }) as Stage[]
  const changed = told.filter((stage) => !isDeepStrictEqual(before[stage], after[stage]))
  const entries = changed.flatMap((stage) => after[stage] ?? [])
  return (
    changed.every((stage) => stages.includes(stage)) &&
    entries.every((entry) => isOwnEntry(ask, entry)) &&
    (!needed || entries.length > 0)
  )
}

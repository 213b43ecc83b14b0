// Records of traceability that processing partners share with the company: each reaches its own, and what it wrote is not
// everybody's here.
import type { Data } from '#backend/services'
import { BLENDING } from '#records/blending'
import { CONTAINERS } from '#records/containers'
import { FINISHED_LOTS } from '#records/finished-lots'
import { INSTRUCTIONS, ORDERS } from '#records/orders'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { STATEMENTS } from '#records/statements'
import { TOLL_RECEIPTS, TOLL_SHIPMENTS } from '#records/toll'
import { PARTNER_SCOPED } from '#records/traceability'
import { isStampedByCaller } from '#backend/rules/authors'
import type { Ask, Rule } from '#backend/rules/index'
import { changed, isLight, partnerOf, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'
import { isEntrusted } from './traceability-rights'

/** The company's records name no partner, and a stranger belongs to none. */
export const isOwn = (ask: Ask, record: Data | null) => !!partnerOf(ask) && record?.tollPartnerId === partnerOf(ask)

/** The records that one names, by field: their collections. */
const named: Record<string, string> = {
  orderId: ORDERS,
  diId: INSTRUCTIONS,
  ddsId: STATEMENTS,
  containerIds: CONTAINERS,
  lotIds: FINISHED_LOTS,
  lotId: FINISHED_LOTS,
  lotEntries: FINISHED_LOTS,
  blendingRefs: BLENDING,
  receiptRefs: TOLL_RECEIPTS,
  allocations: TOLL_RECEIPTS,
  inputShipmentIds: TOLL_SHIPMENTS,
}
const idOf = (one: unknown) => {
  const { lotId, receiptId } = (one ?? {}) as { lotId?: unknown; receiptId?: unknown }
  return typeof one === 'string' ? one : String(lotId ?? receiptId ?? '')
}
/** The order of its members is no difference. */
const told = (one: unknown) =>
  one && typeof one === 'object'
    ? Object.entries(one)
        .map((member) => JSON.stringify(member))
        .sort()
        .join()
    : ''
const namedBy = (record: Data | null) =>
  Object.entries(named).flatMap(([field, collection]) =>
    [record?.[field] ?? []]
      .flat()
      .flatMap((one) => (idOf(one) ? { path: `${collection}/${idOf(one)}`, told: told(one) } : [])),
  )

/**
 * A partner's record speaks of that partner's records alone: it neither ships the company's lots nor declares them. What the
 * company packed beside them stays as it is, to the bale.
 */
function staysHome(ask: Ask) {
  const before = new Set(namedBy(ask.doc).map((one) => one.path + one.told))
  const { refId } = ask.next ?? {}
  const about =
    typeof refId === 'string' && refId !== ask.doc?.refId ? PARTNER_SCOPED.map((name) => `${name}/${refId}`) : []
  return (
    namedBy(ask.next).every((one) => before.has(one.path + one.told) || isOwn(ask, ask.after(one.path))) &&
    about.every((path) => !ask.after(path) || isOwn(ask, ask.after(path)))
  )
}

const byPartner = (ask: Ask) =>
  !!partnerOf(ask) && [ask.doc, ask.next].every((record) => !record || isOwn(ask, record)) && staysHome(ask)

/** Lists, papers and the choice of lots go by `origin`, rights by the partner's id: both say whose it is. */
const saysWhose = (ask: Ask) => {
  const { doc, next } = ask
  // A company lot that is said to be a partner's, of nobody, would stand in no list.
  const isTold = next?.tollPartnerId
    ? next.origin === 'toll' || (!next.origin && !doc?.origin)
    : !doc || next?.origin !== 'toll'
  const isOld = !!doc && !changed(ask).some((name) => name === 'origin' || name === 'tollPartnerId')
  return noted(isTold || isOld, "a partner's goods as the company's")
}

/** The company's people see all, a partner's only records that carry their partner's id, before and after a write. */
export const shared = (company: (ask: Ask) => boolean, partner = (_ask: Ask) => true): Rule => ({
  read: (ask) => !!staff(ask) || (!!partnerOf(ask) && (!ask.doc || isOwn(ask, ask.doc))),
  write: (ask) => (partnerOf(ask) ? byPartner(ask) && partner(ask) : company(ask)) && saysWhose(ask),
})

/** Partners' accounts have a record among the people, too, but no department. */
export function isByPartner({ doc, earlier }: Pick<Ask, 'doc' | 'earlier'>) {
  if (!doc?.tollPartnerId) return false
  const { createdBy } = doc
  const authors = createdBy
    ? ['email', 'username'].flatMap((field) => earlier(PERSONNEL, field, '==', createdBy) as Personnel[])
    : []
  return !authors.some(({ department, role }) => department || role === 'admin')
}
/** What the company's packing and weighing write into a partner's records. */
const ownWork = /^(status|containerIds|compliance|ddsId|ddsCode|outputs|updatedAt|updatedBy)$/
export const OF_PARTNER = 'Hồ sơ của đối tác: chỉ quản trị viên hoặc người được giao quyền truy xuất mới sửa, xóa được.'
/** Letters: each list in a record is looked through before it is stored. */
const LARGEST = 150_000
/**
 * Records that partners write as well: what another firm wrote is not everybody's, also while everybody may do all. Who made
 * one decides that: a partner writes none as somebody of the company.
 */
export const ofBoth = (company: (ask: Ask) => boolean, partner?: (ask: Ask) => boolean, own = ownWork) =>
  shared(
    (ask) =>
      isLight(ask, LARGEST) &&
      company(ask) &&
      ((!!ask.next && changed(ask).every((field) => own.test(field))) ||
        isEntrusted(ask) ||
        insist(!isByPartner(ask), OF_PARTNER)),
    (ask) =>
      isLight(ask, LARGEST) &&
      noted(isStampedByCaller(ask), 'in the name of somebody else') &&
      (!partner || partner(ask)),
  )

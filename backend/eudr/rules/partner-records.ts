// Records of traceability that processing partners share with the company: each reaches its own, and what it wrote is not
// everybody's here.
import type { Data } from '#backend/services'
import { BLENDING } from '#records/blending'
import { CONTAINERS } from '#records/containers'
import { FINISHED_LOTS } from '#records/finished-lots'
import { INSTRUCTIONS, ORDERS } from '#records/orders'
import { PERSONNEL } from '#records/personnel'
import { STATEMENTS } from '#records/statements'
import { TOLL_PARTNERS, TOLL_RECEIPTS, TOLL_SHIPMENTS } from '#records/toll'
import { PARTNER_SCOPED } from '#records/traceability'
import { newEntries } from '#backend/rules/added'
import { isStampedByCaller } from '#backend/rules/authors'
import type { Ask, Judges, Rule } from '#backend/rules/index'
import { changed, colleagues, isAdmin, isPartner, type Known, partnerOf } from '#backend/rules/people'
import { holdsAll, insist, noteUnless } from '#backend/rules/refusal'
import { isUnmarked } from '#backend/rules/settled'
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

/** It neither ships the company's lots nor declares them. What the company packed beside them stays, to the bale. */
function namesOwnRecords(ask: Ask) {
  const listed = (record: Data | null, field: string) => [record?.[field] ?? []].flat().filter((one) => !!idOf(one))
  const paths = Object.entries(named).flatMap(([field, collection]) =>
    newEntries(listed(ask.doc, field), listed(ask.next, field)).map((one) => `${collection}/${idOf(one)}`),
  )
  const [about] = newEntries(listed(ask.doc, 'refId'), listed(ask.next, 'refId'))
  const papers = about ? PARTNER_SCOPED.map((name) => `${name}/${idOf(about)}`).filter((path) => ask.after(path)) : []
  return [...paths, ...papers].every((path) => isOwn(ask, ask.after(path)))
}

/** A firm that is marked as deleted reads what was processed for it, and writes nothing more. */
export const isServed = (ask: Known) =>
  insist(
    !ask.get(`${TOLL_PARTNERS}/${partnerOf(ask)}`)?.deletedAt,
    'Công ty đã ngừng gia công cho đối tác này: hồ sơ chỉ còn để xem. Cần sửa thì nhờ công ty.',
  )

const ofPartner = holdsAll<Ask>({
  'a partner writes its own records': (ask) =>
    !!partnerOf(ask) && [ask.doc, ask.next].every((record) => !record || isOwn(ask, record)),
  'the company still works for it': isServed,
  'they speak of its own records': namesOwnRecords,
})

/** Lists, papers and the choice of lots go by `origin`, rights by the partner's id: both say whose it is. */
function saysWhose(ask: Ask) {
  const { doc, next } = ask
  if (!next || (doc && !changed(ask).some((name) => name === 'origin' || name === 'tollPartnerId'))) return true
  const isTold = next.tollPartnerId
    ? next.origin === 'toll' || (!next.origin && !doc?.origin)
    : !doc || next.origin !== 'toll'
  return noteUnless(isTold, "a partner's goods as the company's")
}

/** The company's people see all, a partner's only records that carry their partner's id, before and after a write. */
export const sharedWithPartner = (company: Judges, partner: Judges = () => true): Rule => ({
  read: colleagues,
  write: (ask) => company(ask) && saysWhose(ask),
  outsiders: {
    read: (ask) => isPartner(ask) && (!ask.doc || isOwn(ask, ask.doc)),
    write: (ask) => ofPartner(ask) && partner(ask) && saysWhose(ask),
  },
})

/** Partners' accounts have a record among the people, too, but no department. */
export function isByPartner({ doc, earlier }: Pick<Ask, 'doc' | 'earlier'>) {
  if (!doc?.tollPartnerId) return false
  const { createdBy } = doc
  const authors = createdBy ? ['email', 'username'].flatMap((field) => earlier(PERSONNEL, field, '==', createdBy)) : []
  return !authors.some(({ department, role }) => department || role === 'admin')
}
/** What the company wrote into a partner's record stays; what it left empty the partner fills in. */
export function keepsCompanys(ask: Ask) {
  const { doc, next } = ask
  const isOther = !next || changed(ask).some((name) => !name.startsWith('updated') && (doc?.[name] ?? '') !== '')
  return insist(!doc || !isOther || isByPartner(ask), 'Công ty đã lập hồ sơ này: nhờ công ty sửa hoặc xóa.')
}
/** What the company's packing and weighing write into a partner's records. */
const ownWork = /^(status|containerIds|compliance|ddsId|ddsCode|outputs|updatedAt|updatedBy)$/
export const OF_PARTNER = 'Hồ sơ của đối tác: chỉ quản trị viên hoặc người được giao quyền truy xuất mới sửa, xóa được.'
const ofEverybody = holdsAll<Ask>({
  'it bears the name of whoever writes it': (ask) => isStampedByCaller(ask) || isAdmin(ask),
  'there is no bin: everybody would still see and count it': isUnmarked,
})
/**
 * Records that partners write as well: what another firm wrote is not everybody's, also while everybody may do all. Who made
 * one decides that: a partner writes none as somebody of the company.
 */
export const ofBoth = (company: Judges, partner: Judges = () => true, own = ownWork) =>
  sharedWithPartner(
    (ask) =>
      ofEverybody(ask) &&
      company(ask) &&
      ((!!ask.next && changed(ask).every((field) => own.test(field))) ||
        isEntrusted(ask) ||
        insist(!isByPartner(ask), OF_PARTNER)),
    (ask) => ofEverybody(ask) && partner(ask),
  )

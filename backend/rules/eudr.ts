// Traceability: due-diligence statements, what partners send to the factory, and the settings documents that all pages read.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { declaredPlots, netMass } from '#eudr/dds/core/statement'
import { operatorOf } from '#eudr/operator'
import { filedFor, isFiled } from '#eudr/settled'
import { BLENDING, BLENDING_DAYS, type BlendingTank, DAY_HELD } from '#records/blending'
import { ACCESS_SWITCH, EUDR_SETTINGS, type EudrOperator, OPERATOR_HELD } from '#records/channels'
import { type Container, CONTAINERS } from '#records/containers'
import { EUDR_DOCUMENTS } from '#records/eudr-documents'
import { FINISHED_LOTS } from '#records/finished-lots'
import { APP_SETTINGS, GARDEN_MAP_BEFORE } from '#records/garden-map'
import { MATERIAL_SOURCES } from '#records/material-sources'
import { BUYER_HELD, BUYERS, INSTRUCTIONS, ORDERS } from '#records/orders'
import { PLOT_OVERRIDE_HELD, PLOT_OVERRIDES } from '#records/plots'
import { GARDEN_SCREENING, PARTNER_PLOTS, PARTNER_SCREENING } from '#records/screening'
import { filedPlots, STATEMENT_HELD, STATEMENTS } from '#records/statements'
import {
  POINT_HELD,
  RECEIPT_HELD,
  type PartnerPlotsDocument,
  SHIPMENT_HELD,
  STOCK_HELD,
  TOLL_PARTNERS,
  TOLL_POINTS,
  TOLL_RECEIPTS,
  TOLL_SHIPMENTS,
  TOLL_STOCK,
  TOLL_TRANSSHIPMENTS,
  type TollOutput,
  type TollReceipt,
  type TollShipment,
  type TollTransshipment,
  TRANSSHIPMENT_HELD,
} from '#records/toll'
import { AUDIT_LOG, PARTNER_SCOPED } from '#records/traceability'
import { mapFault, type PartnerFeature, plotsOf } from '#eudr/toll/core/partner-plots'
import { beyondLoad, takenKg } from '#eudr/toll/core/toll-flow'
import { faultsOf } from '#utils/declared'
import { showNumber, sum } from '#utils/numbers'
import { documentId, normCode } from '#utils/text'
import { signs } from './authors'
import { mayOnTabs, worksInFactory } from './factory-rights'
import { gardenOf } from './garden-gate'
import type { Ask, Rule, Rules } from './index'
import { keepsSources, mayInLaboratory } from './laboratory'
import { lotOf } from './lot-records'
import { isOwn, OF_PARTNER, ofBoth, shared } from './partner-records'
import { weighsAnew } from './partner-vehicles'
import { changed, isAdmin, isJustNow, isLight, isNotAhead, mayWrite, partnerOf, staff } from './people'
import { insist, noted } from './refusal'
import { isUnmarked } from './settled'
import { hasSigned } from './signatures'
import {
  isEntrusted,
  issuesStatements,
  keepsPapers,
  mayApprove,
  mayFollowUp,
  mayTrace,
  mayWithdraw,
  worksInTraceability,
} from './traceability-rights'

/** Each session of a reception point lists codes of plots: the partner's map reads them all. */
const listsPlots = ({ next }: Ask) =>
  Object.values((next?.phases ?? {}) as Data).every(
    (codes) => Array.isArray(codes) && codes.every((code) => typeof code === 'string'),
  )

/** What a truck has taken along, or a vehicle taken over, is not deleted under it. */
const isTaken = (ask: Ask, by: string, field: string) =>
  !ask.next && !!ask.find(by, field, 'array-contains', ask.id).length
/** The factory's scales, wherever they stand. */
const weighsIn = (ask: Ask) =>
  worksInTraceability(ask) || (['create', 'edit'] as const).some((one) => mayOnTabs(ask, one, 'giaonhan', 'tiepnhan'))

/** A partner's rubber comes from its own receipts and trucks; of what is not there nobody knows the weight or the gardens. */
const ownSource = ({ next, after }: Ask, collection: string, id: string) => {
  const record = id ? after(`${collection}/${id}`) : null
  return (record?.tollPartnerId || '') === (next?.tollPartnerId || '') ? record : null
}

/** Rubber on its way has the gardens that it had before: no other ones, and none is left out. `field`: where it names these. */
const hasGardensOf = (ask: Ask, collection: string, field: string) => {
  const { doc, next } = ask
  const codes = (record: Data | null) => (record?.plotCodes ?? []) as string[]
  const [old, ids] = [doc, next].map((record) => (record?.[field] ?? []) as string[]) as [string[], string[]]
  const [had, now] = [new Set(codes(doc)), new Set(codes(next))]
  const gardens = ids.map((id) => ({ codes: codes(ownSource(ask, collection, id)), isNew: !old.includes(id) }))
  const known = new Set([...had, ...gardens.flatMap((one) => one.codes)])
  const owed = gardens.flatMap((one) => one.codes.filter((code) => one.isNew || had.has(code)))
  return (
    noted(
      [...now].every((code) => known.has(code)),
      'gardens that the rubber does not come from',
    ) &&
    noted(
      owed.every((code) => now.has(code)),
      'gardens of the rubber are left out',
    )
  )
}

/** Gardens that a receipt or truck gets afterwards, its rubber has wherever it went: left out there, buyers would never read them. */
const tellsOnward = ({ id, doc, next, find }: Ask, collection: string, field: string) => {
  const codes = (record: Data | null) => (record?.plotCodes ?? []) as string[]
  const more = codes(next).filter((code) => !codes(doc).includes(code))
  const carriers = more.length ? find(collection, field, 'array-contains', id) : []
  return noted(
    carriers.every((one) => more.every((code) => codes(one).includes(code))),
    'gardens that are left out further on',
  )
}

/** Of what was weighed in no more leaves a partner's point than there was: else rubber of nobody's gardens came along. */
function wasWeighedIn(ask: Ask) {
  const { id, doc, next, find } = ask
  const names = ['tollPartnerId', 'allocations', 'receiptRefs', 'freshKg', 'plotCodes']
  if (!next || !changed(ask).some((name) => names.includes(name))) return true
  const [was, is] = [doc, next].map((one) => ({ ...one, id }) as TollShipment)
  const refs = is!.receiptRefs ?? []
  // Of a load that weighs nothing the factory would take any weight, with these gardens.
  const isLoaded = Number(next.freshKg) > 0 || !refs.length || (!!doc && doc.freshKg === next.freshKg)
  if (!noted(isLoaded, 'a truck that brings gardens, and no rubber')) return false
  // By `receiptRefs` others find what it took; older ones name nothing else.
  const isFound = (is!.allocations ?? []).every(({ receiptId }) => refs.includes(receiptId))
  if (!noted(isFound, 'it takes from a receipt that it does not name')) return false
  if (!hasGardensOf(ask, TOLL_RECEIPTS, 'receiptRefs')) return false
  const ids = [...new Set([...(is!.receiptRefs ?? []), ...(is!.allocations ?? []).map(({ receiptId }) => receiptId)])]
  const receipts = ids.flatMap((one) => {
    const receipt = ownSource(ask, TOLL_RECEIPTS, one)
    return receipt ? [{ ...receipt, id: one } as unknown as TollReceipt] : []
  })
  const others = new Map(
    ids.flatMap((one) =>
      (find(TOLL_SHIPMENTS, 'receiptRefs', 'array-contains', one) as unknown as TollShipment[])
        .filter((other) => other.id !== id)
        .map((other) => [other.id, other] as const),
    ),
  )
  const [before, now] = [was, is].map((one) => takenKg(receipts, [one!])) as [Map<string, number>, Map<string, number>]
  const elsewhere = takenKg(receipts, [...others.values()])
  const isSame = was!.tollPartnerId === is!.tollPartnerId
  const fits = [...now].every(([receipt, own]) => {
    const came = receipts.find((one) => one.id === receipt)?.freshKg ?? 0
    return (isSame && own <= (before.get(receipt) ?? 0)) || own + (elsewhere.get(receipt) ?? 0) <= came + 0.01
  })
  return insist(
    fits && (Number(is!.freshKg) || 0) <= sum([...now.values()]) + 0.01,
    'Xe chở nhiều hơn số đã nhập ở điểm tiếp nhận: tải lại trang rồi lưu lại.',
  )
}

/** What was reloaded is gone, and so is what was sold to others; vehicles to the company carry what was sent to it. */
function isReloadedOnce(ask: Ask) {
  const { id, doc, next, find, after } = ask
  const [known, sent] = [doc, next].map((one) => (one?.inputShipmentIds ?? []) as string[]) as [string[], string[]]
  const isGone = (one: string) =>
    !ownSource(ask, TOLL_SHIPMENTS, one) ||
    after(`${TOLL_SHIPMENTS}/${one}`)?.exportType === 'khac' ||
    find(TOLL_TRANSSHIPMENTS, 'inputShipmentIds', 'array-contains', one).some((other) => other.id !== id)
  const isSame = doc?.tollPartnerId === next?.tollPartnerId
  const taken = sent.some((one) => !(isSame && known.includes(one)) && isGone(one))
  const vehiclesOf = (trip: Data | null) => ((trip?.outputs ?? []) as TollOutput[]).length
  const isEmpty = !sent.length && vehiclesOf(next) > (known.length ? 0 : vehiclesOf(doc))
  return (
    insist(!taken, 'Một xe đầu vào đã sang xe khác hoặc không còn: tải lại trang rồi chọn lại.') &&
    noted(!isEmpty, 'vehicles with no load') &&
    hasGardensOf(ask, TOLL_SHIPMENTS, 'inputShipmentIds')
  )
}

function loadOf(read: Ask['get'], trip: Data | null) {
  const { inputShipmentIds = [], outputs = [] } = (trip ?? {}) as Partial<TollTransshipment>
  const ids = [...new Set(inputShipmentIds)].filter((id) => !!id)
  const kg = sum(ids.map((id) => Number(read(`${TOLL_SHIPMENTS}/${id}`)?.freshKg) || 0))
  return { kg, beyond: beyondLoad(outputs, kg) }
}
/**
 * Of much more than was loaded nobody knows the gardens; and what was taken off a load again, its receipts would give to
 * another truck.
 */
function fitsLoad({ get, after }: Ask, was: Data | null, is: Data | null) {
  const [old, now] = [loadOf(get, was), loadOf(after, is)]
  const isOld = !now.beyond?.impossible || old.beyond?.impossible
  return insist(!now.beyond || (now.kg >= old.kg && isOld), now.beyond?.text ?? '')
}
const weighsItsLoad = (ask: Ask) => !ask.next || fitsLoad(ask, ask.doc, ask.next)
const staysLoaded = (ask: Ask) =>
  !ask.next ||
  ask.next.freshKg === ask.doc?.freshKg ||
  ask
    .find(TOLL_TRANSSHIPMENTS, 'inputShipmentIds', 'array-contains', ask.id)
    .every((trip) => fitsLoad(ask, ask.get(`${TOLL_TRANSSHIPMENTS}/${String(trip.id)}`), trip))

/** What trucks took along was weighed in. */
const isLowered = ({ id, doc, next, find }: Ask) => {
  const [was, is] = [doc, next].map((one) => Number(one?.freshKg) || 0) as [number, number]
  if (!doc || !next || is >= was) return false
  const trucks = find(TOLL_SHIPMENTS, 'receiptRefs', 'array-contains', id) as unknown as TollShipment[]
  const taken = takenKg([{ ...doc, id } as unknown as TollReceipt], trucks).get(id) ?? 0
  return !insist(is >= taken - 0.01, `Phiếu này đã xuất ${showNumber(taken)} kg theo xe, khối lượng không thể nhỏ hơn.`)
}

/** Codes of a partner's plots of which its map says where they lie. */
function locatedIn({ get }: Ask, map: Data | null, id: string): ReadonlySet<string> {
  const { geojson, features = [] } = (map ?? {}) as Partial<PartnerPlotsDocument>
  try {
    const partner = { ...get(`${TOLL_PARTNERS}/${id}`), id } // plots without a code are called by its prefix
    const plots = plotsOf((geojson ? JSON.parse(geojson) : features) as PartnerFeature[], partner)
    return new Set(plots.flatMap(({ code, geometry }) => (geometry ? normCode(code) : [])))
  } catch {
    return new Set() // an older map that nobody can read
  }
}
/** Whoever looks for this code finds a plot of the company, or of another partner. */
const isForeign = (ask: Ask, code: string, owner: string) => {
  const pieces = gardenOf(ask)(code)
  return !!pieces?.some(({ geometry, tollPartnerId }) => geometry && (tollPartnerId ?? '') !== owner)
}

/** A partner's rubber comes from its own plots: the company's would make other rubber look like theirs. */
function ownPlots(ask: Ask) {
  const known = (ask.doc?.plotCodes ?? []) as string[]
  const fresh = ((ask.next?.plotCodes ?? []) as string[]).filter((code) => !known.includes(code))
  if (!fresh.length) return true
  const owner = String(ask.next!.tollPartnerId || '')
  const own = locatedIn(ask, ask.get(`${APP_SETTINGS}/${PARTNER_PLOTS}${owner}`), owner)
  const foreign = fresh.find((code) => !own.has(normCode(code)) && (lotOf(ask, code) || isForeign(ask, code, owner)))
  return insist(
    !foreign,
    `${foreign ?? ''} là lô vườn của công ty, không phải của đối tác. Nếu đối tác có lô cùng mã: tải bản đồ lô của đối tác lên trước.`,
  )
}
/** Receipts that name a plot would lead to the company's one of that code, once the partner's own is off its map. */
function keepsNamedPlots(ask: Ask) {
  const owner = ask.id.slice(PARTNER_PLOTS.length)
  const [had, has] = [ask.doc, ask.next].map((map) => locatedIn(ask, map, owner)) as [
    ReadonlySet<string>,
    ReadonlySet<string>,
  ]
  const dropped = new Set([...had].filter((code) => !has.has(code)))
  if (!dropped.size) return true
  const receipts = ask.find(TOLL_RECEIPTS, 'tollPartnerId', '==', owner) as Partial<TollReceipt>[]
  const named = new Set(
    receipts.flatMap(({ plotCodes = [] }) => plotCodes.filter((code) => dropped.has(normCode(code)))),
  )
  const taken = [...named].find((code) => isForeign(ask, code, owner))
  return insist(!taken, `Phiếu nhập còn ghi lô ${taken ?? ''}, trùng mã với lô của công ty: giữ lô này trong bản đồ.`)
}

const keepsReceipt = (ask: Ask) =>
  !isTaken(ask, TOLL_SHIPMENTS, 'receiptRefs') &&
  !isLowered(ask) &&
  ownPlots(ask) &&
  tellsOnward(ask, TOLL_SHIPMENTS, 'receiptRefs')
const keepsShipment = (ask: Ask) =>
  !isTaken(ask, TOLL_TRANSSHIPMENTS, 'inputShipmentIds') &&
  wasWeighedIn(ask) &&
  tellsOnward(ask, TOLL_TRANSSHIPMENTS, 'inputShipmentIds')

/** Without the record buyers would read a partner's goods as the company's: pages only mark it as deleted. */
const isUnnamed = ({ id, next, find }: Ask) =>
  noted(
    next || PARTNER_SCOPED.every((name) => !find(name, 'tollPartnerId', '==', id).length),
    'a partner that records name',
  )

/** All lots of a material source that is linked to a partner are that partner's. */
const takesSource = ({ next }: Ask) => !!(next?.materialSuffix || next?.materialSourceId)

const company = (write: (ask: Ask) => boolean): Rule => ({ read: (ask) => !!staff(ask), write })

/** What the factory has weighed, by position. */
const accepted = (record: Data | null) =>
  ((record?.outputs ?? []) as TollOutput[]).flatMap((output, at) =>
    output.weighedKg == null ? [] : [{ at, ...output }],
  )

/** Compartments know a vehicle by its place in the list: its weight may be corrected, not whose it is. */
const keepsPlaces = ({ doc, next }: Ask) =>
  !next ||
  accepted(doc).every(({ at, vehicleNo }) => ((next.outputs ?? []) as TollOutput[])[at]?.vehicleNo === vehicleNo)

/** What the factory has put into a compartment is told by the vehicle that brought it, as it was accepted. */
const isStored = ({ id, doc, next, find }: Ask) =>
  accepted(doc).length > accepted(next).length &&
  (find(BLENDING, 'tollPartnerId', '==', doc!.tollPartnerId) as unknown as BlendingTank[]).some(
    ({ deletedAt, fills }) =>
      !deletedAt && fills?.some(({ shipmentRefs }) => shipmentRefs?.some((ref) => ref.startsWith(`${id}#`))),
  )

/** Where accepted rubber comes from stays told, up to the gardens. */
const free = new Set(['outputs', 'note', 'updatedAt', 'updatedBy'])
const ACCEPTED = 'Nhà máy đã nghiệm thu mủ này: nhờ quản trị viên của công ty sửa.'
const keepsSource = (ask: Ask) => !!ask.next && changed(ask).every((field) => free.has(field))
/** The vehicles that are there, and no further ones. */
const onlyWeighs = (ask: Ask) => {
  const vehicles = [ask.doc, ask.next].map((one) =>
    ((one?.outputs ?? []) as TollOutput[]).map((each) => each.vehicleNo),
  )
  return (
    isDeepStrictEqual(vehicles[0], vehicles[1]) &&
    changed(ask).every((field) => /^(outputs|updatedAt|updatedBy)$/.test(field))
  )
}
const isReloaded = (ask: Ask, shipment: unknown) =>
  ask.find(TOLL_TRANSSHIPMENTS, 'inputShipmentIds', 'array-contains', shipment).some((one) => accepted(one).length)
const isShipped = (ask: Ask, receipt: unknown) =>
  ask.find(TOLL_SHIPMENTS, 'receiptRefs', 'array-contains', receipt).some(({ id }) => isReloaded(ask, id))

/** The EU's numbers and the signature come after the filing. */
const afterFiling = new Set(
  'status euReferenceNumber euVerificationNumber submittedAt approvedAt signedAt signedBy signedPdfUrl signedPdfTam updatedAt updatedBy'.split(
    ' ',
  ),
)
/** Days that are proofs are the server's, and its paper bears that of its filing for good. */
const isDated = (ask: Ask) =>
  noted(
    changed(ask).every((name) => !/^(submitted|approved|signed)At$/.test(name) || isJustNow(ask.next?.[name])) &&
      !(isFiled(ask.doc ?? {}) && changed(ask).includes('submittedAt')),
    'filed, approved or signed at another time',
  )
const signature = new Set('approvedAt signedAt signedBy signedPdfUrl signedPdfTam'.split(' '))
/** What was declared stays as it was filed: buyers and authorities read it. */
function keepsFiled(ask: Ask) {
  const [before, next] = [ask.doc, ask.next].map((record) => String(record?.status || 'draft'))
  if (!isUnmarked(ask) || (ask.next && !isDated(ask))) return false
  // By its delivery a statement is compared with the goods; older ones were about a whole contract.
  if (!ask.doc) return next === 'draft' && !!ask.next?.diId
  if (!ask.next || before === 'draft') return !ask.next || !ask.doc.diId || !!ask.next.diId
  return (
    next !== 'draft' &&
    (before !== 'approved' || next === before) &&
    changed(ask).every((field) => afterFiling.has(field))
  )
}

/** What is filed about a delivery is what was packed for it, to the kilogram and to the garden. */
function declaresAll({ doc, next, find, after }: Ask) {
  if (!next?.diId || !isFiled(next) || isFiled(doc ?? {})) return true
  insist(!doc?.diId || doc.diId === next.diId, 'Tờ khai vừa được chuyển sang chỉ thị khác: xem lại rồi nộp.')
  const packed = (find(CONTAINERS, 'diId', '==', next.diId) as unknown as Container[]).filter(
    (one) => one.containerCode,
  )
  const lotById = (id: string) => ({ ...after(`${FINISHED_LOTS}/${id}`), id })
  const { plotCodes } = declaredPlots(packed, lotById)
  const named = new Set(next.plotCodes as string[])
  const delivery = after(`${INSTRUCTIONS}/${next.diId as string}`)
  insist(delivery, 'Chỉ thị giao hàng của tờ khai không còn: lập tờ khai theo chỉ thị khác.')
  const { orderId } = delivery!
  const order = orderId ? after(`${ORDERS}/${orderId as string}`) : null
  const owner = order?.tollPartnerId ?? delivery!.tollPartnerId ?? next.tollPartnerId
  return insist(
    (!orderId || orderId === next.orderId) &&
      (owner || '') === (next.tollPartnerId || '') &&
      netMass(packed, lotById) === next.netMassKg &&
      named.size === plotCodes.length &&
      plotCodes.every((code) => named.has(code)),
    'Hàng của chỉ thị này vừa thay đổi: tính lại tờ khai rồi nộp.',
  )
}

/** Whose goods they are, buyers and authorities read in a statement: the company files in its own name. */
function namesOperator({ doc, next, get }: Ask) {
  if (!(next?.operatorName || next?.eori) || !isFiled(next) || isFiled(doc ?? {})) return true
  const { operatorName, eori } = operatorOf(get(`${APP_SETTINGS}/${EUDR_SETTINGS}`) as Partial<EudrOperator> | null)
  return insist(
    next.operatorName === operatorName && (next.eori ?? '') === eori,
    'Đơn vị khai báo khác với cài đặt: mở lại tờ khai, lưu rồi nộp.',
  )
}

/** Nobody signs with another's name, and the signed paper is the one that the signing service gave for this statement. */
function signsOneself(ask: Ask) {
  const { signedBy, signedPdfUrl } = ask.next ?? {}
  const { name, hoTen, username } = staff(ask) ?? {}
  const isHis =
    !signedBy || signedBy === ask.doc?.signedBy || [name, hoTen, username, 'unknown'].includes(signedBy as string)
  if (!isHis || !signedPdfUrl || signedPdfUrl === ask.doc?.signedPdfUrl) return isHis
  return hasSigned(ask, { collection: STATEMENTS, step: 'approve', copy: String(signedPdfUrl) })
}

const WITHDRAWN =
  'Tờ khai đã nộp: chỉ quản trị viên, người được giao quyền duyệt DDS, hoặc người lập khi chưa ký duyệt, mới xóa được.'
const PAPER_OF_FILED =
  'Tờ khai đã nộp giữ tài liệu kèm theo: nhờ người được giao quyền duyệt DDS, hoặc người lập khi chưa ký duyệt, xóa.'
const FILED = 'Tờ khai đã nộp: chỉ người lập, người nộp hoặc người được giao quyền DDS mới sửa được.'
const APPROVES = 'Chỉ quản trị viên hoặc người được giao quyền duyệt DDS mới ký, duyệt được.'
/** What was filed is for those who answer for it, and a signature for those who may sign; authors stay as they are. */
function keepsTrail(ask: Ask) {
  const { caller, doc, next } = ask
  if (!next) return !isFiled(doc!) || insist(mayWithdraw(ask), WITHDRAWN)
  const names = changed(ask)
  if (names.includes('createdBy') && (doc || ![caller?.email, 'unknown'].includes(next.createdBy as string)))
    return false
  const signs = (next.status === 'approved' && doc?.status !== 'approved') || names.some((name) => signature.has(name))
  if (signs) return insist(mayApprove(ask), APPROVES)
  const isSecond = next.status === 'submitted' && !isFiled(doc ?? {}) && !!filedFor(next, ask.find).length
  if (isSecond) return insist(issuesStatements(ask), 'Chỉ thị này đã có tờ khai đã nộp.')
  return !doc || (doc.status ?? 'draft') === 'draft' || insist(mayFollowUp(ask), FILED)
}

/**
 * A partner files for itself, in its own name and about a delivery of its own: the gardens that a statement names are
 * shown to its owner. What the company approves, it approves itself.
 */
function filesForItself(ask: Ask) {
  const { doc, next } = ask
  if (!next) return doc?.status !== 'approved'
  const { name = '', eori = '' } = ask.get(`${TOLL_PARTNERS}/${partnerOf(ask)}`) ?? {}
  return (
    (next.status !== 'approved' || doc?.status === 'approved') &&
    !changed(ask).some((field) => signature.has(field)) &&
    (!changed(ask).includes('operatorName') || next.operatorName === name) &&
    (!changed(ask).includes('eori') || !next.eori || next.eori === eori) &&
    (!isFiled(next) || !!next.diId)
  )
}

/** Whoever traces a code reads the maps of all partners. */
function isPartnerMap(ask: Ask) {
  const { doc, next } = ask
  const geojson = next?.geojson
  if (!next) return keepsNamedPlots(ask)
  if (doc && doc.geojson === geojson && isDeepStrictEqual(doc.features, next.features)) return true
  let features: unknown
  try {
    features = geojson === undefined ? (next.features ?? []) : JSON.parse(String(geojson))
  } catch {
    // Told below: a text that is no JSON
  }
  const fault = mapFault(features)
  return insist(!fault, fault) && keepsNamedPlots(ask)
}

/** Letters of an entry of the change log: its values are short. */
const LARGEST_ENTRY = 50_000
const ofServer = (id: string) => id === GARDEN_SCREENING || id === GARDEN_MAP_BEFORE || id.startsWith(PARTNER_SCREENING)

export const rules: Rules = {
  [STATEMENTS]: {
    holds: STATEMENT_HELD,
    ...ofBoth(
      (ask) =>
        mayTrace(ask, 'dds') &&
        keepsFiled(ask) &&
        signsOneself(ask) &&
        keepsTrail(ask) &&
        namesOperator(ask) &&
        declaresAll(ask),
      (ask) => keepsFiled(ask) && filesForItself(ask) && declaresAll(ask),
      /^updated/, // a partner files for itself
    ),
  },
  // The back end takes them from the garden when the statement is filed.
  [filedPlots('{statement}')]: {
    read: (ask) => !!staff(ask) || isOwn(ask, ask.get(`${STATEMENTS}/${ask.above.statement}`)),
    write: () => false,
  },
  [EUDR_DOCUMENTS]: ofBoth(
    (ask) => worksInTraceability(ask) && insist(keepsPapers(ask, ask.doc?.refType, ask.doc?.refId), PAPER_OF_FILED),
  ),
  // Of the company's plots only administrators correct what the map says, and partners only their own.
  [PLOT_OVERRIDES]: {
    holds: PLOT_OVERRIDE_HELD,
    ...shared(isAdmin, (ask) => ask.id.startsWith(documentId(`${partnerOf(ask)}~`))),
  },
  [TOLL_RECEIPTS]: {
    holds: RECEIPT_HELD,
    ...ofBoth(
      (ask) => worksInTraceability(ask) && keepsReceipt(ask),
      (ask) => keepsReceipt(ask) && insist(keepsSource(ask) || !isShipped(ask, ask.id), ACCEPTED),
    ),
  },
  [TOLL_SHIPMENTS]: {
    holds: SHIPMENT_HELD,
    ...ofBoth(
      (ask) => worksInTraceability(ask) && keepsShipment(ask) && staysLoaded(ask),
      (ask) => keepsShipment(ask) && insist(keepsSource(ask) || !isReloaded(ask, ask.id), ACCEPTED),
    ),
  },
  // Only the factory accepts vehicles; what it has accepted stays as it is.
  [TOLL_TRANSSHIPMENTS]: {
    holds: TRANSSHIPMENT_HELD,
    ...ofBoth(
      (ask) =>
        (worksInTraceability(ask) || (!!ask.doc && !!ask.next && onlyWeighs(ask) && weighsIn(ask))) &&
        noted(keepsPlaces(ask), 'an accepted vehicle at another place') &&
        insist(!isStored(ask), 'Xe của chuyến này đã nhập vào ngăn. Xóa đợt nhập ở ngăn trước.') &&
        isReloadedOnce(ask) &&
        weighsItsLoad(ask) &&
        weighsAnew(ask),
      (ask) =>
        isDeepStrictEqual(accepted(ask.doc), accepted(ask.next)) &&
        insist(keepsSource(ask) || !accepted(ask.doc).length, ACCEPTED) &&
        isReloadedOnce(ask),
    ),
  },
  [TOLL_POINTS]: {
    holds: POINT_HELD,
    ...ofBoth(
      (ask) => worksInTraceability(ask) && listsPlots(ask),
      (ask) => listsPlots(ask),
    ),
  },
  [TOLL_STOCK]: { holds: STOCK_HELD, ...shared((ask) => !!ask.next && weighsIn(ask)) },
  // The laboratory keeps them: they decide how many samples a lot needs.
  [MATERIAL_SOURCES]: company((ask) => mayInLaboratory(ask, 'canEditSampleQty') && keepsSources(ask)),
  [TOLL_PARTNERS]: {
    read: (ask) => !!staff(ask) || (!!partnerOf(ask) && ask.id === partnerOf(ask)),
    write: (ask) =>
      worksInTraceability(ask) &&
      isUnnamed(ask) &&
      (ask.doc
        ? insist(isEntrusted(ask), OF_PARTNER)
        : insist(
            !takesSource(ask) || isEntrusted(ask),
            'Chỉ quản trị viên hoặc người được giao quyền truy xuất mới gắn nguồn nguyên liệu cho đối tác.',
          )),
  },
  // A partner has buyers of its own.
  [BUYERS]: { holds: BUYER_HELD, ...ofBoth(worksInTraceability) },
  // Whether rights count is not for those whom they bind, nor is what keeps goods from leaving.
  eudrConfig: company((ask) =>
    `eudrConfig/${ask.id}` === ACCESS_SWITCH
      ? isAdmin(ask)
      : worksInTraceability(ask) &&
        insist(isEntrusted(ask), 'Chỉ quản trị viên hoặc người được giao quyền truy xuất mới sửa được quy tắc kênh.'),
  ),
  [BLENDING_DAYS]: { holds: DAY_HELD, ...company((ask) => worksInTraceability(ask) || worksInFactory(ask)) },
  // Entries are added under one's own name and never changed.
  [AUDIT_LOG]: {
    read: (ask) => !!staff(ask),
    write: (ask) => {
      const { doc, next } = ask
      if (
        doc ||
        !next ||
        !signs(ask, next.userId, next.userName) ||
        ![undefined, '', ask.caller!.email].includes(next.userEmail as string) ||
        !isJustNow(next.at) ||
        !isNotAhead(next.ts) ||
        !isLight(ask, LARGEST_ENTRY)
      )
        return false
      const partner = partnerOf(ask)
      return partner ? next.byPartner === true && next.partnerId === partner : mayWrite(ask) && next.byPartner === false
    },
  },
  // The garden map, the operator's settings, where the company's sites lie: administrators edit them.
  [APP_SETTINGS]: {
    read: (ask) =>
      !!staff(ask) ||
      (!!partnerOf(ask) && [PARTNER_PLOTS, PARTNER_SCREENING].some((prefix) => ask.id === prefix + partnerOf(ask))),
    write: (ask) => {
      if (ofServer(ask.id)) return false
      if (partnerOf(ask)) return ask.id === PARTNER_PLOTS + partnerOf(ask) && isPartnerMap(ask)
      if (ask.id === EUDR_SETTINGS && ask.next && faultsOf(OPERATOR_HELD, ask.next).length) return false
      const isPartners = ask.id.startsWith(PARTNER_PLOTS)
      if (isAdmin(ask)) return !isPartners || isPartnerMap(ask)
      return (
        isPartners &&
        !!ask.next &&
        worksInTraceability(ask) &&
        (!ask.doc || insist(isEntrusted(ask), OF_PARTNER)) &&
        isPartnerMap(ask)
      )
    },
  },
}

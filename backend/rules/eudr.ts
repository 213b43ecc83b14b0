// Traceability: what processing partners share with the company, and the settings documents that all pages read.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { BLENDING, BLENDING_DAYS, type Fill, TANK_HELD } from '#records/blending'
import {
  ACCESS_SWITCH,
  type ChannelConfig,
  CHANNELS,
  EUDR_SETTINGS,
  type EudrOperator,
  OPERATOR,
  OPERATOR_HELD,
} from '#records/channels'
import { shippedOf, unitsByHand, unitsInContainers, unitsOf } from '#eudr/containers/core/shipped'
import { type Container, CONTAINER_HELD, CONTAINERS, type LotEntry } from '#records/containers'
import { EUDR_DOCUMENTS } from '#records/eudr-documents'
import { type FinishedLot, FINISHED_LOT_HELD, FINISHED_LOTS } from '#records/finished-lots'
import { APP_SETTINGS, GARDEN_MAP_BEFORE } from '#records/garden-map'
import { MATERIAL_SOURCES } from '#records/material-sources'
import { BUYERS, type Instruction, INSTRUCTION_HELD, INSTRUCTIONS, ORDER_HELD, ORDERS } from '#records/orders'
import { PACKAGES } from '#records/packages'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { PLOT_OVERRIDE_HELD, PLOT_OVERRIDES } from '#records/plots'
import { GARDEN_SCREENING, PARTNER_PLOTS, PARTNER_SCREENING } from '#records/screening'
import { filedPlots, STATEMENT_HELD, STATEMENTS } from '#records/statements'
import {
  RECEIPT_HELD,
  SHIPMENT_HELD,
  TOLL_PARTNERS,
  TOLL_POINTS,
  TOLL_RECEIPTS,
  TOLL_SHIPMENTS,
  TOLL_STOCK,
  TOLL_TRANSSHIPMENTS,
  type TollOutput,
  TRANSSHIPMENT_HELD,
} from '#records/toll'
import { AUDIT_LOG, PARTNER_SCOPED } from '#records/traceability'
import { baleWeightOfLot, isDouble, lotCode, lotGrade, lotYear } from '#sanxuat/lots/core/finished-lots'
import { outByVouchers } from '#sanxuat/warehouse/core/stock'
import { faultsOf } from '#utils/declared'
import { showNumber, sum } from '#utils/numbers'
import { codeKey, documentId } from '#utils/text'
import { declaredPlots, netMass } from '#eudr/dds/core/statement'
import {
  containerSettled,
  filedFor,
  instructionSettled,
  intakesStay,
  isFiled,
  lotSettled,
  orderSettled,
  tankSettled,
} from '#eudr/settled'
import { mayWriteLot, mayWriteTank, namesakes, onlyPacks, spellings, tellsContainers } from './factory-goods'
import { isFactoryAdmin, mayOnTabs, worksInFactory } from './factory-rights'
import type { Ask, Rule, Rules } from './index'
import { mayInLaboratory } from './laboratory'
import { changed, isAdmin, mayWrite, partnerOf, staff } from './people'
import { insist, noted } from './refusal'
import { keepsSettled } from './settled'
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

const isOwn = (ask: Ask, record: Data | null) => !!record && record.tollPartnerId === partnerOf(ask)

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
const namedBy = (record: Data | null) =>
  Object.entries(named).flatMap(([field, collection]) =>
    [record?.[field] ?? []].flat().flatMap((one) => (idOf(one) ? [`${collection}/${idOf(one)}`] : [])),
  )

/** A partner's record speaks of that partner's records alone: it neither ships the company's lots nor declares them. */
function staysHome(ask: Ask) {
  const before = new Set(namedBy(ask.doc))
  const { refId } = ask.next ?? {}
  const about =
    typeof refId === 'string' && refId !== ask.doc?.refId ? PARTNER_SCOPED.map((name) => `${name}/${refId}`) : []
  return (
    namedBy(ask.next).every((path) => before.has(path) || isOwn(ask, ask.after(path))) &&
    about.every((path) => !ask.after(path) || isOwn(ask, ask.after(path)))
  )
}

const byPartner = (ask: Ask) =>
  !!partnerOf(ask) && [ask.doc, ask.next].every((record) => !record || isOwn(ask, record)) && staysHome(ask)

/** The company's people see all, a partner's only records that carry their partner's id, before and after a write. */
const shared = (company: (ask: Ask) => boolean, partner = (_ask: Ask) => true): Rule => ({
  read: (ask) => !!staff(ask) || (!!partnerOf(ask) && (!ask.doc || isOwn(ask, ask.doc))),
  write: (ask) => (partnerOf(ask) ? byPartner(ask) && partner(ask) : company(ask)),
})

/** Partners' accounts have a record among the people, too, but no department. */
function isByPartner({ doc, earlier }: Ask) {
  if (!doc?.tollPartnerId) return false
  const { createdBy } = doc
  const authors = createdBy
    ? ['email', 'username'].flatMap((field) => earlier(PERSONNEL, field, '==', createdBy) as Personnel[])
    : []
  return !authors.some(({ department, role }) => department || role === 'admin')
}
/** What the company's packing and weighing write into a partner's records. */
const ownWork = /^(status|containerIds|compliance|ddsId|ddsCode|outputs|updatedAt|updatedBy)$/
const OF_PARTNER = 'Hồ sơ của đối tác: chỉ quản trị viên hoặc người được giao quyền truy xuất mới sửa, xóa được.'
/** Records that partners write as well: what another firm wrote is not everybody's, also while everybody may do all. */
const ofBoth = (company: (ask: Ask) => boolean, partner?: (ask: Ask) => boolean, own = ownWork) =>
  shared(
    (ask) =>
      company(ask) &&
      ((!!ask.next && changed(ask).every((field) => own.test(field))) ||
        isEntrusted(ask) ||
        insist(!isByPartner(ask), OF_PARTNER)),
    partner,
  )
/** What a truck has taken along, or a vehicle taken over, is not deleted under it. */
const isTaken = (ask: Ask, by: string, field: string) =>
  !ask.next && !!ask.find(by, field, 'array-contains', ask.id).length
/** The factory's scales, wherever they stand. */
const weighsIn = (ask: Ask) =>
  worksInTraceability(ask) || (['create', 'edit'] as const).some((one) => mayOnTabs(ask, one, 'giaonhan', 'tiepnhan'))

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

/** Where accepted rubber comes from stays told, up to the gardens. */
const free = new Set(['outputs', 'note', 'updatedAt', 'updatedBy'])
const keepsSource = (ask: Ask) => !!ask.next && changed(ask).every((field) => free.has(field))
const onlyWeighs = (ask: Ask) => changed(ask).every((field) => /^(outputs|updatedAt|updatedBy)$/.test(field))
const isReloaded = (ask: Ask, shipment: unknown) =>
  ask.find(TOLL_TRANSSHIPMENTS, 'inputShipmentIds', 'array-contains', shipment).some((one) => accepted(one).length)
const isShipped = (ask: Ask, receipt: unknown) =>
  ask.find(TOLL_SHIPMENTS, 'receiptRefs', 'array-contains', receipt).some(({ id }) => isReloaded(ask, id))

/** A tank or compartment stays while there are lots that were made from it. */
const keepsLotsSource = (ask: Ask) =>
  !!ask.next || !ask.find(FINISHED_LOTS, 'blendingRefs', 'array-contains', ask.id).some((lot) => !lot.deletedAt)

/** Finished lots go into the bin; a purge from there is an administrator's. Latex tanks have no bin: no lot becomes one. */
const keepsBin = ({ doc, next }: Ask) =>
  next ? !doc || !!doc.latexStorage === !!next.latexStorage : !!doc?.latexStorage

/** What left in a container is told by its lot, which therefore stays, and stays large enough. Latex is weighed anew. */
function keepsShipped(ask: Ask) {
  const [before, next] = [ask.doc as FinishedLot | null, ask.next as FinishedLot | null]
  if (!before || before.deletedAt) return true
  const gone = !next || !!next.deletedAt
  if (!gone && (next.latexStorage || unitsOf(next) >= unitsOf(before))) return true
  const holding = ask.find(CONTAINERS, 'lotIds', 'array-contains', ask.id) as unknown as Container[]
  return gone ? !holding.length : shippedOf({ ...next, id: ask.id }, holding).ct <= unitsOf(next)
}

/** Buyers find contract and container by their codes. A partner's may be called like one of the company's. */
function hasOwnCode({ doc, next, find }: Ask, collection: string, field: string, what: string) {
  const code = next?.[field]
  const key = codeKey(code)
  if (!key || key === codeKey(doc?.[field])) return true
  const owner = next!.tollPartnerId || ''
  const alike = spellings(String(code)).flatMap((one) => find(collection, field, '==', one))
  // There are few contracts, and their numbers are typed: all are compared.
  if (collection === ORDERS) alike.push(...find(ORDERS, 'tollPartnerId', '==', owner))
  const twin = alike.find((one) => (one.tollPartnerId || '') === owner && codeKey(one[field]) === key)
  return insist(!twin, `Đã có ${what} ${String(twin?.[field])}.`)
}

/** Numbers of one series are given once: people and labels know a lot by them. Those of bought lots are their makers'. */
function hasOwnNumber({ id, doc, next, find }: Ask) {
  const [was, is] = [doc, next].map((one) => one as FinishedLot | null)
  if (!is || is.deletedAt || is.latexStorage || is.isRange || is.origin === 'external' || !is.batchNM) return true
  const named = (lot: FinishedLot) => [lotCode(lot), lot.factory, lotGrade(lot), lotYear(lot)].map(codeKey).join(' ')
  if (was && !was.deletedAt && named(was) === named(is)) return true
  const name = { id, code: lotCode(is), year: lotYear(is) ?? 0, factory: is.factory ?? '', product: lotGrade(is) }
  const twin = (find(FINISHED_LOTS, 'batchNM', '==', is.batchNM) as unknown as FinishedLot[]).find(
    (lot) => !lot.latexStorage && lot.origin !== 'external' && isDouble(lot, name),
  )
  return insist(!twin, `Đã có lô ${name.code} năm ${name.year}.`)
}

/** More bales than a warehouse has room for in one lot, and bales that weigh nothing, are slips. Runs of lots are larger. */
const MOST_BALES = 5000
function isPossibleLot(ask: Ask) {
  const next = ask.next as FinishedLot | null
  if (!next || next.latexStorage || !changed(ask).some((name) => /^(totalBales|totalWeight|baleWeight)$/.test(name)))
    return true
  const bales = unitsOf(next)
  const [kg, weight] = [bales * (Number(next.baleWeight) || 0), Number(next.totalWeight) || 0]
  return (
    insist(next.isRange || bales <= MOST_BALES, `Một lô không thể có ${showNumber(bales)} bành.`) &&
    insist(!kg || !weight || (weight > kg / 2 && weight < kg * 2), `${showNumber(weight)} kg không khớp ${bales} bành.`)
  )
}

const keepsLot = (ask: Ask) =>
  noted(tellsContainers(ask) || isFactoryAdmin(ask), 'shipped otherwise than in containers') &&
  isPossibleLot(ask) &&
  keepsShipped(ask) &&
  keepsSettled(ask, lotSettled) &&
  hasOwnNumber(ask)

/** Whole bales that the store gave out by vouchers. Where containers are no shipments for it, they tell of the same goods. */
function outOfStore(ask: Ask, lot: FinishedLot) {
  const { globals } = (ask.get(CHANNELS) ?? {}) as ChannelConfig
  const bale = lot.latexStorage ? 0 : baleWeightOfLot(lot)
  if (!lot.code || !bale || globals?.containerShipsWarehouse === false) return 0
  const { lots, vouchers } = namesakes(ask, lot.code)
  return vouchers.length ? Math.max(0, Math.floor(outByVouchers(lot, vouchers, lots) / bale + 0.01)) : 0
}

/** Nothing leaves twice: all containers together hold no more of a lot than there is. Lines that stood there may stay. */
function fitsStock(ask: Ask) {
  const { id: own, doc, next, find, after } = ask
  if (!next) return true
  const lotById = (id: string) => ({ ...after(`${FINISHED_LOTS}/${id}`), id }) as FinishedLot
  const [before, now] = [doc, next].map((one) => unitsInContainers([{ ...one, id: own } as Container], lotById))
  const [old, entries] = [doc, next].map((one) => (one?.lotEntries ?? []) as LotEntry[]) as [LotEntry[], LotEntry[]]
  // By `lotIds` everybody finds the containers of a lot.
  const isFound = ({ lotId }: { lotId: string }) => ((next.lotIds ?? []) as string[]).includes(lotId)
  const same = isDeepStrictEqual([doc?.lotEntries, doc?.lotIds], [next.lotEntries, next.lotIds])
  if (!same && !noted(entries.every(isFound), 'a lot stands in lotEntries, but not in lotIds')) return false
  // The kilograms are declared to the authorities and shown to buyers.
  const weighs = (entry: LotEntry) => {
    const lot = lotById(entry.lotId)
    const kg = entry.bales * (lot.latexStorage ? 1 : baleWeightOfLot(lot))
    return (!kg && entry.bales > 0) || Math.abs(entry.weight - kg) <= 1 + kg / 100
  }
  const fresh = entries.filter((entry) => !old.some((one) => isDeepStrictEqual(one, entry)))
  const total = sum(entries.map(({ weight }) => weight))
  const isTotal = !fresh.length || Math.abs(Number(next.totalWeight ?? total) - total) <= 1
  if (!noted(fresh.every(weighs) && isTotal, 'the lots weigh something else')) return false
  for (const [id, units] of now!) {
    if (units <= (before!.get(id) ?? 0)) continue
    const lot = lotById(id)
    const others = find(CONTAINERS, 'lotIds', 'array-contains', id) as unknown as Container[]
    const out = outOfStore(ask, lot)
    const free = unitsOf(lot) - unitsByHand(lot) - (unitsInContainers(others, lotById).get(id) ?? 0) - out
    const by = out ? ` (${out} đã xuất theo phiếu kho)` : ''
    insist(!lot.deletedAt && units <= free, `Lô ${lot.code ?? ''} chỉ còn ${Math.max(0, free)} trong kho${by}.`)
  }
  return true
}
/** A delivery that was declared takes no more containers. */
const joinsFiled = ({ doc, next, earlier }: Ask) =>
  !!next?.diId && next.diId !== doc?.diId && !!filedFor(next, earlier).length
function keepsTank(ask: Ask) {
  const { id, doc, next, earlier } = ask
  const [was, is] = [doc, next].map((tank) => tank?.fills as Fill[] | undefined)
  const held = doc?.materialType === 'coagulum' && intakesStay(id, was, is, earlier)
  return keepsSettled(ask, tankSettled) && insist(!held, `Mủ đã vào ${held || ''} đã xuất: đợt nhập này phải giữ lại.`)
}
const keepsContainer = (ask: Ask) =>
  keepsSettled(ask, containerSettled) &&
  !joinsFiled(ask) &&
  hasOwnCode(ask, CONTAINERS, 'containerCode', 'container') &&
  fitsStock(ask)
function keepsInstruction(ask: Ask) {
  const { doc, next, after } = ask
  const { deliveryDate, orderId } = (next ?? {}) as Partial<Instruction>
  const order = deliveryDate && deliveryDate !== doc?.deliveryDate && orderId ? after(`${ORDERS}/${orderId}`) : null
  return (
    insist(!(String(order?.contractDate ?? '') > (deliveryDate ?? '')), 'Ngày giao trước ngày hợp đồng.') &&
    keepsSettled(ask, instructionSettled)
  )
}
const keepsOrder = (ask: Ask) => keepsSettled(ask, orderSettled) && hasOwnCode(ask, ORDERS, 'orderCode', 'hợp đồng')

/** The EU's numbers and the signature come after the filing. */
const afterFiling = new Set(
  'status euReferenceNumber euVerificationNumber submittedAt approvedAt signedAt signedBy signedPdfUrl signedPdfTam updatedAt updatedBy'.split(
    ' ',
  ),
)
const signature = new Set('approvedAt signedAt signedBy signedPdfUrl signedPdfTam'.split(' '))
/** What was declared stays as it was filed: buyers and authorities read it. */
function keepsFiled(ask: Ask) {
  const [before, next] = [ask.doc, ask.next].map((record) => String(record?.status || 'draft'))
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
  const packed = (find(CONTAINERS, 'diId', '==', next.diId) as unknown as Container[]).filter(
    (one) => one.containerCode,
  )
  const lotById = (id: string) => ({ ...after(`${FINISHED_LOTS}/${id}`), id })
  const { plotCodes } = declaredPlots(packed, lotById)
  const named = new Set(next.plotCodes as string[])
  const { orderId } = after(`${INSTRUCTIONS}/${next.diId as string}`) ?? {}
  return insist(
    (!orderId || orderId === next.orderId) &&
      netMass(packed, lotById) === next.netMassKg &&
      named.size === plotCodes.length &&
      plotCodes.every((code) => named.has(code)),
    'Hàng của chỉ thị này vừa thay đổi: tính lại tờ khai rồi nộp.',
  )
}

/** Whose goods they are, buyers and authorities read in a statement: the company files in its own name. */
function namesOperator({ doc, next, get }: Ask) {
  if (!next?.operatorName || !isFiled(next) || isFiled(doc ?? {})) return true
  const { operatorName = OPERATOR, eori = '' } = (get(`${APP_SETTINGS}/${EUDR_SETTINGS}`) ??
    {}) as Partial<EudrOperator>
  return insist(
    next.operatorName === operatorName && (next.eori ?? '') === eori,
    'Đơn vị khai báo khác với cài đặt: mở lại tờ khai, lưu rồi nộp.',
  )
}

/** Nobody signs with another's name. */
function signsOneself(ask: Ask) {
  const { signedBy } = ask.next ?? {}
  if (!signedBy || signedBy === ask.doc?.signedBy) return true
  const { name, hoTen, username } = staff(ask) ?? {}
  return [name, hoTen, username, 'unknown'].includes(signedBy as string)
}

const WITHDRAWN =
  'Tờ khai đã nộp: chỉ quản trị viên, người được giao quyền duyệt DDS, hoặc người lập khi chưa ký duyệt, mới xóa được.'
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
  const isSecond = next.status === 'submitted' && !isFiled(doc ?? {}) && !!filedFor(next, ask.earlier).length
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
  const { name = '' } = ask.get(`${TOLL_PARTNERS}/${partnerOf(ask)}`) ?? {}
  return (
    (next.status !== 'approved' || doc?.status === 'approved') &&
    !changed(ask).some((field) => signature.has(field)) &&
    (!changed(ask).includes('operatorName') || next.operatorName === name) &&
    (!isFiled(next) || !!next.diId)
  )
}

const ofServer = (id: string) => id === GARDEN_SCREENING || id === GARDEN_MAP_BEFORE || id.startsWith(PARTNER_SCREENING)

export const rules: Rules = {
  // Partners read what the factory took in from them. A truck that their tank names would be used up for the company.
  [BLENDING]: {
    holds: TANK_HELD,
    ...shared(
      (ask) => mayWriteTank(ask) && keepsLotsSource(ask) && keepsTank(ask),
      () => false,
    ),
  },
  // Partners pack what the factory has made for them: number, grade, origin and bales of a lot are not theirs to say.
  [FINISHED_LOTS]: {
    holds: FINISHED_LOT_HELD,
    ...shared(
      (ask) => mayWriteLot(ask) && (keepsBin(ask) || isFactoryAdmin(ask)) && keepsLot(ask),
      (ask) => onlyPacks(ask) && keepsLot(ask),
    ),
  },
  // They are made anew when their lot changes.
  [PACKAGES]: shared(
    (ask) => mayTrace({ ...ask, doc: ask.doc ?? {}, next: ask.next ?? {} }, 'lots', 'donggoi', 'mes', 'kho'),
    (ask) => {
      const lot = ask.after(`${FINISHED_LOTS}/${ask.id.slice(0, ask.id.lastIndexOf('-'))}`) // labels find them so
      return !lot || isOwn(ask, lot)
    },
  ),
  [CONTAINERS]: {
    holds: CONTAINER_HELD,
    ...ofBoth((ask) => mayTrace(ask, 'containers') && keepsContainer(ask), keepsContainer),
  },
  [ORDERS]: { holds: ORDER_HELD, ...ofBoth((ask) => mayTrace(ask, 'orders') && keepsOrder(ask), keepsOrder) },
  [INSTRUCTIONS]: {
    holds: INSTRUCTION_HELD,
    ...ofBoth((ask) => mayTrace(ask, 'delivery') && keepsInstruction(ask), keepsInstruction),
  },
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
  [EUDR_DOCUMENTS]: ofBoth((ask) => worksInTraceability(ask) && keepsPapers(ask, ask.doc?.refType, ask.doc?.refId)),
  // Of the company's plots only administrators correct what the map says, and partners only their own.
  [PLOT_OVERRIDES]: {
    holds: PLOT_OVERRIDE_HELD,
    ...shared(isAdmin, (ask) => ask.id.startsWith(documentId(`${partnerOf(ask)}~`))),
  },
  [TOLL_RECEIPTS]: {
    holds: RECEIPT_HELD,
    ...ofBoth(
      (ask) => worksInTraceability(ask) && !isTaken(ask, TOLL_SHIPMENTS, 'receiptRefs'),
      (ask) => keepsSource(ask) || !isShipped(ask, ask.id),
    ),
  },
  [TOLL_SHIPMENTS]: {
    holds: SHIPMENT_HELD,
    ...ofBoth(
      (ask) => worksInTraceability(ask) && !isTaken(ask, TOLL_TRANSSHIPMENTS, 'inputShipmentIds'),
      (ask) => keepsSource(ask) || !isReloaded(ask, ask.id),
    ),
  },
  // Only the factory accepts vehicles; what it has accepted stays as it is.
  [TOLL_TRANSSHIPMENTS]: {
    holds: TRANSSHIPMENT_HELD,
    ...ofBoth(
      (ask) =>
        (worksInTraceability(ask) || (!!ask.doc && !!ask.next && onlyWeighs(ask) && weighsIn(ask))) &&
        noted(keepsPlaces(ask), 'an accepted vehicle at another place'),
      (ask) =>
        isDeepStrictEqual(accepted(ask.doc), accepted(ask.next)) && (keepsSource(ask) || !accepted(ask.doc).length),
    ),
  },
  [TOLL_POINTS]: ofBoth(worksInTraceability),
  [TOLL_STOCK]: shared((ask) => !!ask.next && weighsIn(ask)),
  // The laboratory keeps them: they decide how many samples a lot needs.
  [MATERIAL_SOURCES]: company((ask) => mayInLaboratory(ask, 'canEditSampleQty')),
  [TOLL_PARTNERS]: {
    read: (ask) => !!staff(ask) || (!!partnerOf(ask) && ask.id === partnerOf(ask)),
    write: (ask) => worksInTraceability(ask) && (!ask.doc || insist(isEntrusted(ask), OF_PARTNER)),
  },
  // A partner has buyers of its own.
  [BUYERS]: ofBoth(worksInTraceability),
  // Whether rights count is not for those whom they bind, nor is what keeps goods from leaving.
  eudrConfig: company((ask) => (`eudrConfig/${ask.id}` === ACCESS_SWITCH ? isAdmin(ask) : isEntrusted(ask))),
  [BLENDING_DAYS]: company((ask) => worksInTraceability(ask) || worksInFactory(ask)),
  // Entries are added under one's own name and never changed.
  [AUDIT_LOG]: {
    read: (ask) => !!staff(ask),
    write: (ask) => {
      const { caller, doc, next } = ask
      if (doc || !next || next.userId !== caller?.uid) return false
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
      if (partnerOf(ask)) return ask.id === PARTNER_PLOTS + partnerOf(ask)
      if (ask.id === EUDR_SETTINGS && ask.next && faultsOf(OPERATOR_HELD, ask.next).length) return false
      if (isAdmin(ask)) return true
      const isPartners = ask.id.startsWith(PARTNER_PLOTS) && !!ask.next
      return isPartners && worksInTraceability(ask) && (!ask.doc || insist(isEntrusted(ask), OF_PARTNER))
    },
  },
}

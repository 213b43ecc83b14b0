// What partners weigh in, send and reload, until the factory accepts it: no more leaves than came, with the gardens it had.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { BLENDING, type BlendingTank } from '#records/blending'
import {
  POINT_HELD,
  RECEIPT_HELD,
  SHIPMENT_HELD,
  STOCK_HELD,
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
import { beyondLoad, takenKg } from '#eudr/toll/core/toll-flow'
import { showNumber, sum } from '#utils/numbers'
import { mayOnTabs } from '#backend/sanxuat/rules/factory-rights'
import type { Ask, Rules } from '#backend/rules/index'
import { ownPlots } from './partner-plots'
import { ofBoth, shared } from './partner-records'
import { weighsAnew } from './partner-vehicles'
import { changed } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'
import { worksInTraceability } from './traceability-rights'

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

const keepsReceipt = (ask: Ask) =>
  !isTaken(ask, TOLL_SHIPMENTS, 'receiptRefs') &&
  !isLowered(ask) &&
  ownPlots(ask) &&
  tellsOnward(ask, TOLL_SHIPMENTS, 'receiptRefs')
const keepsShipment = (ask: Ask) =>
  !isTaken(ask, TOLL_TRANSSHIPMENTS, 'inputShipmentIds') &&
  wasWeighedIn(ask) &&
  tellsOnward(ask, TOLL_TRANSSHIPMENTS, 'inputShipmentIds')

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

export const rules: Rules = {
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
}

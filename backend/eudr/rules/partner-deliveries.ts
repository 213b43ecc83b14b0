// Why a partner's receipt, truck or reloading is refused: no more leaves than came, from gardens of its own, and what the
// factory has accepted stays.
import { isDeepStrictEqual } from 'node:util'
import { BLENDING } from '#records/blending'
import {
  POINT_FIELDS,
  RECEIPT_FIELDS,
  SHIPMENT_FIELDS,
  STOCK_FIELDS,
  TOLL_POINTS,
  TOLL_RECEIPTS,
  TOLL_SHIPMENTS,
  TOLL_STOCK,
  TOLL_TRANSSHIPMENTS,
  type TollReceipt,
  type TollShipment,
  type TollTransshipment,
  TRANSSHIPMENT_FIELDS,
} from '#records/toll'
import { takenKg } from '#eudr/toll/core/toll-flow'
import { showNumber, sum } from '#utils/numbers'
import { newEntries } from '#backend/rules/added'
import { isSlip } from '#sanxuat/core/surplus'
import type { Ask, Rules } from '#backend/rules/index'
import { changed } from '#backend/rules/people'
import { holdsAll, insist } from '#backend/rules/refusal'
import { mayOnTabs } from '#backend/sanxuat/rules/factory-rights'
import { ownPlots } from './partner-plots'
import { ofBoth, sharedWithPartner } from './partner-records'
import { worksInTraceability } from './traceability-rights'

/** Shipments that took of a receipt, and reloadings of a shipment. */
const trucksWith = ({ find }: Ask, receipt: string) => find(TOLL_SHIPMENTS, 'receiptRefs', 'array-contains', receipt)
/**
 * A shipment is looked up among the inputs of reloadings, for it holds no note itself that it was
 * unloaded.
 */
const tripsWith = ({ find }: Ask, shipment: string) =>
  find(TOLL_TRANSSHIPMENTS, 'inputShipmentIds', 'array-contains', shipment)

/**
 * Adds up what all given trucks took of one receipt. The 0.01 kg allows for rounding: of 1000 kg,
 * 1000.005 may leave but 1000.02 may not. A receipt without a readable weight counts as 0 kg, so
 * nothing can be taken of it.
 */
function fits(receipt: TollReceipt, trucks: readonly TollShipment[]) {
  const taken = takenKg([receipt], trucks).get(receipt.id) ?? 0
  const words = `Phiếu nhập ${showNumber(receipt.freshKg)} kg, mà các xe lấy ${showNumber(taken)} kg: xem lại phiếu ${receipt.receiptNo ?? ''}.`
  return insist(taken <= (Number(receipt.freshKg) || 0) + 0.01, words)
}
/**
 * Only a changed weight or a deletion is judged; a new receipt cannot have lost anything yet. If
 * trucks took 800 kg, lowering 1000 to 900 passes and to 700 is refused. Deleting is refused as
 * soon as one truck names the receipt, however little it took.
 */
function keepsWhatWasTaken(ask: Ask<TollReceipt>) {
  const { id, doc, next } = ask
  if (!doc || (next && next.freshKg === doc.freshKg)) return true
  const trucks = trucksWith(ask, id)
  return next
    ? fits({ ...next, id }, trucks)
    : insist(!trucks.length, 'Phiếu này đã xuất theo xe: xóa hoặc sửa chuyến xe đó trước.')
}
/**
 * Runs only when the load changes, so a plate or a note can be corrected without weighing the
 * receipts again. Deleting a truck takes nothing and passes.
 */
function takesWhatCame(ask: Ask<TollShipment>) {
  const { id, doc, next, after } = ask
  if (!next || isDeepStrictEqual([doc?.allocations, doc?.receiptRefs], [next.allocations, next.receiptRefs]))
    return true
  // A receipt named twice is judged once, and a truck that names none passes. A receipt that is
  // missing or belongs to another partner fails before any weight is compared.
  return [...new Set(next.receiptRefs)].every((one) => {
    const receipt = after(`${TOLL_RECEIPTS}/${one}`)
    return (
      receipt?.tollPartnerId === next.tollPartnerId &&
      fits({ ...receipt, id: one }, [{ ...next, id }, ...trucksWith(ask, one)])
    )
  })
}
/**
 * Only deletion is judged. Without this a reloading would name an input that no longer exists, and
 * `weighsNoSlip` could not compare its weight.
 */
const isThere = (ask: Ask) =>
  !!ask.next || insist(!tripsWith(ask, ask.id).length, 'Xe này đã sang xe tại khẩu: bỏ xe khỏi chuyến sang xe trước.')

/**
 * Only trucks added by this write are examined: from a to a and b, that is b. An old reloading can
 * thus still be edited, whatever has become of its earlier inputs.
 */
function reloadsOnce(ask: Ask<TollTransshipment>) {
  const { id, doc, next, after } = ask
  const fresh = newEntries(doc?.inputShipmentIds, next?.inputShipmentIds)
  const isGone = (one: string) => {
    // A shipment that does not exist gives an empty object, whose partner differs from the
    // reloading's, and so counts as gone.
    const { tollPartnerId, exportType } = after(`${TOLL_SHIPMENTS}/${one}`) ?? {}
    const isOff = tollPartnerId !== next?.tollPartnerId || exportType === 'khac'
    // The search may find the reloading that is being written; it must not count as the other one
    // that took the truck.
    return isOff || tripsWith(ask, one).some((other) => other.id !== id)
  }
  return insist(!fresh.some(isGone), 'Một xe đầu vào đã sang xe khác hoặc không còn: tải lại trang rồi chọn lại.')
}

/** What the factory has weighed, by its place: compartments know a vehicle by that. */
const accepted = (trip: Partial<TollTransshipment> | null) =>
  (trip?.outputs ?? []).flatMap(({ weighedKg, drc, dryKg }, at) =>
    weighedKg == null ? [] : [{ at, weighedKg, drc, dryKg }],
  )
/**
 * Asks only when fewer vehicles are weighed than before, also by deletion; a corrected weight
 * passes here. Whoever gets beyond this line has a stored record, because without one
 * `accepted(doc)` is empty and can't be the longer list.
 */
function keepsStored({ id, doc, next, find }: Ask<TollTransshipment>) {
  if (accepted(doc).length <= accepted(next).length) return true
  const bins = find(BLENDING, 'tollPartnerId', '==', doc!.tollPartnerId)
  const fills = bins.flatMap((bin) => (bin.deletedAt ? [] : (bin.fills ?? [])))
  // The `#` ends the id, so trip `t1` finds `t1#0` but not `t10#0`.
  const isStored = fills.some(({ shipmentRefs }) => shipmentRefs?.some((name) => name.startsWith(`${id}#`)))
  return insist(!isStored, 'Xe của chuyến này đã nhập vào ngăn. Xóa đợt nhập ở ngăn trước.')
}
/**
 * Judges only a write that changes what the scales said, so other corrections never fail on an old
 * weight.
 */
function weighsNoSlip({ doc, next, after }: Ask<TollTransshipment>) {
  if (isDeepStrictEqual(accepted(doc), accepted(next))) return true
  // Vehicles not yet weighed are left out of the sum, so a reloading can be accepted one vehicle
  // at a time.
  const weighed = sum(accepted(next).map(({ weighedKg }) => weighedKg))
  const inputs = next?.inputShipmentIds ?? []
  const loads = inputs.map((one) => Number(after(`${TOLL_SHIPMENTS}/${one}`)?.freshKg))
  const words = `Các xe cân được ${showNumber(weighed)} kg, mà chỉ bốc ${showNumber(sum(loads))} kg: thừa một chữ số?`
  return insist(!isSlip(weighed, loads), words)
}

/**
 * These checks hold for the company and the partner alike and are spread into both lists in
 * `rules`. `ownPlots` looks only at garden codes that are new, so a record with older codes can
 * still be edited.
 */
const receipt = {
  'what trucks took along was weighed in': keepsWhatWasTaken,
  'its rubber comes from the partner’s own gardens': ownPlots,
}
/**
 * The first check judges deletion and the second changes of load, so each passes what the other is
 * for.
 */
const shipment = {
  'it is there as long as its load is on other vehicles': isThere,
  'it takes no more of a receipt than came': takesWhatCame,
  'its rubber comes from the partner’s own gardens': ownPlots,
}
const reloading = {
  'a truck is unloaded once': reloadsOnce,
  'its rubber comes from the partner’s own gardens': ownPlots,
}

/** A plate that was typed wrongly is corrected whenever somebody sees it. */
const FREE = /^(vehicleNo|outputs|note|updatedAt|updatedBy)$/
const ACCEPTED = 'Nhà máy đã nghiệm thu mủ này: nhờ công ty sửa (quản trị viên, hoặc người được giao quyền truy xuất).'
/** The partner changes no more than that once the factory has accepted the rubber. */
const staysAccepted = (isAccepted: (ask: Ask) => boolean) => (ask: Ask) =>
  (!!ask.next && changed(ask).every((name) => FREE.test(name))) || insist(!isAccepted(ask), ACCEPTED)
/**
 * One weighed vehicle in any reloading of the truck is enough. For a receipt the way is one step
 * longer: its trucks, their reloadings, the vehicles weighed.
 */
const wasAccepted = (ask: Ask, truck: string) => tripsWith(ask, truck).some((trip) => accepted(trip).length)

/** The factory's scales, wherever they stand, weigh the vehicles that are there. */
const onlyWeighs = (ask: Ask<TollTransshipment>) =>
  !!ask.doc &&
  ask.doc.outputs?.length === ask.next?.outputs?.length &&
  changed(ask).every((name) => /^(outputs|updatedAt|updatedBy)$/.test(name)) &&
  weighsIn(ask)
/**
 * Says who may weigh, while `onlyWeighs` says what such a person may touch. Either right is
 * enough, to create or to edit; the partner's stock asks the same.
 */
const weighsIn = (ask: Ask) =>
  worksInTraceability(ask) || (['create', 'edit'] as const).some((one) => mayOnTabs(ask, one, 'giaonhan', 'tiepnhan'))

/**
 * In `ofBoth` the first judge is for the company's people and the second for the partner's
 * accounts. `staysAccepted` stands only in the second, so that the company can still correct
 * accepted rubber, as the message in `ACCEPTED` promises. A reloading also opens to the scales on
 * the company's side, while the partner must leave every weighing as it is. The stock goes through
 * `sharedWithPartner` directly, without the author checks of `ofBoth`, and the company's people
 * cannot delete it.
 */
export const rules: Rules = {
  [TOLL_RECEIPTS]: {
    holds: RECEIPT_FIELDS,
    ...ofBoth(
      holdsAll<Ask<TollReceipt>>({ 'he works here': worksInTraceability, ...receipt }),
      holdsAll<Ask<TollReceipt>>({
        'what the factory accepted stays': staysAccepted((ask) =>
          trucksWith(ask, ask.id).some(({ id }) => wasAccepted(ask, id)),
        ),
        ...receipt,
      }),
    ),
  },
  [TOLL_SHIPMENTS]: {
    holds: SHIPMENT_FIELDS,
    ...ofBoth(
      holdsAll<Ask<TollShipment>>({ 'he works here': worksInTraceability, ...shipment }),
      holdsAll<Ask<TollShipment>>({
        'what the factory accepted stays': staysAccepted((ask) => wasAccepted(ask, ask.id)),
        ...shipment,
      }),
    ),
  },
  [TOLL_TRANSSHIPMENTS]: {
    holds: TRANSSHIPMENT_FIELDS,
    ...ofBoth(
      holdsAll<Ask<TollTransshipment>>({
        'he works here, or at the scales': (ask) => worksInTraceability(ask) || onlyWeighs(ask),
        'what lies in a compartment stays': keepsStored,
        'it weighs about what was loaded': weighsNoSlip,
        ...reloading,
      }),
      holdsAll<Ask<TollTransshipment>>({
        'only the factory accepts vehicles': (ask) => isDeepStrictEqual(accepted(ask.doc), accepted(ask.next)),
        'what the factory accepted stays': staysAccepted(({ doc }) => accepted(doc).length > 0),
        ...reloading,
      }),
    ),
  },
  [TOLL_POINTS]: { holds: POINT_FIELDS, ...ofBoth(worksInTraceability) },
  [TOLL_STOCK]: { holds: STOCK_FIELDS, ...sharedWithPartner((ask) => !!ask.next && weighsIn(ask)) },
}

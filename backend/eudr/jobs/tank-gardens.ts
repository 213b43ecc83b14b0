// The garden lots of a tank are those that its trucks' reception points weighed, whatever a page has sent: finished lots,
// statements and buyers go by them. What a tank took in before is left alone, whatever the weighings say by now.
import { isDeepStrictEqual } from 'node:util'
import { companyPlots } from '#backend/eudr/trace/plots'
import { joinPath } from '#backend/documents/values'
import { strangersIn } from '#backend/eudr/rules/lot-gardens'
import { type Documents, readOne } from '#backend/eudr/trace/records'
import { teamsOf, trucksOfDay } from '#backend/eudr/trace/trucks'
import { isCompartment, union } from '#eudr/blending/core/tanks'
import { EudrCompliance } from '#eudr/compliance'
import type { Truck } from '#eudr/trucks/core/truck-days'
import { weighRecord } from '#eudr/trucks/core/typed-slips'
import { type Allocation, BLENDING, type BlendingTank, type Fill, type VehicleRef } from '#records/blending'
import { WORKBOOK_DAYS, type WorkbookDay } from '#records/latex-workbook'
import { type Handover, HANDOVERS } from '#records/handovers'
import {
  TOLL_RECEIPTS,
  TOLL_SHIPMENTS,
  TOLL_TRANSSHIPMENTS,
  type TollReceipt,
  type TollShipment,
  type TollTransshipment,
} from '#records/toll'
import { isDocumentId } from '#utils/text'
import { correct } from '#backend/jobs/correct'
import { onChange, onWrite } from '#backend/jobs/index'

type Ref = Partial<Allocation> & VehicleRef

/** What a commit of many tanks asks again and again is read once, and forgotten with it. */
let reading: (ReturnType<typeof gardenFinder> & { of: Documents }) | undefined
function finderFor(documents: Documents) {
  if (reading?.of === documents) return reading
  queueMicrotask(() => (reading = undefined))
  return (reading = { of: documents, ...gardenFinder(documents) })
}

function gardenFinder(documents: Documents) {
  const teams = teamsOf(documents)
  const days = new Map<string, ReturnType<typeof trucksOfDay>>()
  const certificates = new Map<string, string | undefined>()
  function certificateOf(lot: string) {
    if (!certificates.has(lot)) certificates.set(lot, companyPlots(documents).find(lot)?.[0]?.certificate)
    return certificates.get(lot)
  }
  function trucksAt(day: string) {
    if (!days.has(day)) days.set(day, trucksOfDay(documents, day, teams))
    return days.get(day)!
  }
  /** What was poured before the day of its weighing was tapped before it, too. A hand-over says the day by itself. */
  function broughtBy(truck: Truck, weighed: string, poured: string) {
    const ofEvening = poured < weighed && truck._noCanSL ? trucksAt(poured).gardensOf(truck) : []
    return ofEvening.length ? ofEvening : trucksAt(weighed).gardensOf(truck)
  }

  function gardensOf(truck: Ref, day: string): string[] {
    const { deliveryId = '' } = truck
    // What the page says of a truck that was weighed, its day or that somebody typed it in, may be wrong.
    const weighed = weighRecord((path) => documents.get(path), deliveryId)
    if (truck.manual && !weighed) return []
    const at = (weighed?.importDate || truck.ngay || day).slice(0, 10)
    const trucks = trucksAt(at)
    const known = trucks.rows.find(({ id }) => id === deliveryId)
    if (known) return broughtBy(known, at, day)
    // Older tanks name the hand-over itself.
    const handover = isDocumentId(deliveryId) ? documents.get<Handover>(`${HANDOVERS}/${deliveryId}`) : null
    const team = teams.named(truck.doi || truck.donVi || '', at).code
    return trucks.gardensOf({ _doiCode: team, _points: handover?.idbophan ? [handover.idbophan] : [] })
  }
  function truckNow(id: string, day: string, poured: string) {
    const truck = trucksAt(day).rows.find((one) => one.id === id)
    if (!truck) return undefined
    const { soXe, donVi: doi, ngay, _tripNo: tripNo = 1 } = truck
    return { soXe, doi, ngay, tripNo, gardens: broughtBy(truck, day, poured) }
  }
  return { gardensOf, certificateOf, truckNow }
}

/** How the weighbridge and the reception points call a truck now, and where its latex comes from. */
export const truckNow = (documents: Documents, id: string, day: string, poured: string) =>
  finderFor(documents).truckNow(id, day, poured)
export const certifiedAs = (documents: Documents, plotCodes: readonly string[]) =>
  EudrCompliance.deriveCoc(plotCodes.map(finderFor(documents).certificateOf))

/**
 * The vehicle to the company and its place there; older compartments name what the partner sent. What was weighed in at the
 * partner's points counts, whatever its trucks say of themselves.
 */
function gardensOfPartner(documents: Documents, vehicle: string): string[] {
  const [id = '', place] = vehicle.split('#')
  const reloaded =
    place === undefined ? undefined : readOne<Partial<TollTransshipment>>(documents, TOLL_TRANSSHIPMENTS, id)
  const sent = (reloaded ? (reloaded.inputShipmentIds ?? []) : [id]).flatMap(
    (shipment) => readOne<Partial<TollShipment>>(documents, TOLL_SHIPMENTS, shipment) ?? [],
  )
  const received = sent
    .flatMap(({ receiptRefs = [] }) => receiptRefs)
    .flatMap((receipt) => readOne<Partial<TollReceipt>>(documents, TOLL_RECEIPTS, receipt) ?? [])
  return union([reloaded, ...sent, ...received].map((record) => record?.plotCodes))
}

export const gardensOfFill = (documents: Documents, { date, vehicleRefs = [], shipmentRefs = [] }: Fill) =>
  union([
    ...vehicleRefs.map((truck) => finderFor(documents).gardensOf({ ngay: date, ...truck }, date)),
    ...shipmentRefs.map((vehicle) => gardensOfPartner(documents, vehicle)),
  ])

/** One that is named twice stands in the place of another. */
const same = (one: readonly string[] = [], other: readonly string[] = []) => {
  const { length } = union([one, other])
  return [one, other, union([one]), union([other])].every((list) => list.length === length)
}

onWrite(BLENDING, ({ backend: { documents }, id, before, after, judged }) => {
  if (!judged || !after) return
  // Its vehicles may have been weighed anew in the same commit.
  const [was, is] = [before, documents.get<BlendingTank>(`${BLENDING}/${id}`)]
  if (!is || is.deletedAt) return
  const told = ({ allocations, fills, plotCodes, coc }: BlendingTank) => [allocations, fills, plotCodes, coc ?? null]
  if (was && isDeepStrictEqual(told(was), told(is))) return

  const gardensOf = (truck: Ref) => finderFor(documents).gardensOf(truck, is.date)
  const stood = (one: Allocation) =>
    was?.allocations?.some((old) => old.deliveryId === one.deliveryId && same(old.plotCodes, one.plotCodes))
  const allocations = is.allocations?.map((one) => (stood(one) ? one : withGardens(one, gardensOf(one))))
  const intake = ({ date, vehicleRefs, shipmentRefs, plotCodes }: Fill) => [date, vehicleRefs, shipmentRefs, plotCodes]
  const fills = is.fills?.map((fill) =>
    was?.fills?.some((old) => isDeepStrictEqual(intake(old), intake(fill)))
      ? fill
      : withGardens(fill, gardensOfFill(documents, fill)),
  )
  const parts = [...(allocations ?? []), ...(fills ?? [])]
  const toldBy = (some: readonly { plotCodes?: string[] }[]) => union(some.map((one) => one.plotCodes))
  const found = toldBy(parts)
  const { strangers, areAll } = strangersIn(is, (path) => documents.get(path))
  // The trucks of older tanks do not say what they brought. What others told of left with them.
  const isSilent = !toldBy([...(was?.allocations ?? []), ...(was?.fills ?? [])]).length && !areAll
  const plotCodes = parts.length && !found.length && isSilent ? (was?.plotCodes ?? []) : found
  const change = {
    ...(!isDeepStrictEqual(allocations, is.allocations) && { allocations }),
    ...(!isDeepStrictEqual(fills, is.fills) && { fills }),
    ...(!same(plotCodes, is.plotCodes) && { plotCodes }),
    // Of a compartment people say it themselves.
    ...(!isCompartment(is) && !!is.noTrace !== strangers.length > 0 && { noTrace: strangers.length > 0 }),
  }
  // Of a partner's gardens its own papers tell, as long as nothing of the company's is among them.
  const isPartners =
    !!is.tollPartnerId && !allocations?.length && !fills?.some(({ vehicleRefs }) => vehicleRefs?.length)
  const coc = isPartners ? is.coc || null : certifiedAs(documents, plotCodes)
  if (Object.keys(change).length || coc !== (is.coc || null)) documents.update(`${BLENDING}/${id}`, { ...change, coc })
})

/** Partners correct the session or the gardens of a receipt after its rubber was stored: the compartment has them, too. */
onChange(TOLL_TRANSSHIPMENTS, ['plotCodes'], ({ backend: { documents }, id, before, after }) => {
  if (same(before.plotCodes, after.plotCodes)) return
  correct(documents, BLENDING, { tollPartnerId: after.tollPartnerId }, (bin) => {
    const fills = (bin.fills ?? []).map((fill) => {
      const { shipmentRefs = [], vehicleRefs = [] } = fill
      const isMoved = !vehicleRefs.length && shipmentRefs.some((vehicle) => vehicle.startsWith(`${id}#`))
      const gardens = isMoved ? union(shipmentRefs.map((vehicle) => gardensOfPartner(documents, vehicle))) : []
      return gardens.length ? withGardens(fill, gardens) : fill
    })
    const isOther = fills.some((fill, at) => fill !== bin.fills![at])
    return isOther ? { fills, plotCodes: union(fills.map((fill) => fill.plotCodes)) } : undefined
  })
})

/**
 * The centrifuge has its trucks in the workbook; those that it took over from the weighbridge bring their gardens. Teams may
 * send their weighings later: as long as a truck has none, each change of its row looks for them again.
 */
onWrite(WORKBOOK_DAYS, ({ backend: { documents }, id, before, after, judged }) => {
  const [was = {}, is = {}] = [before, after].map((day) => (day as WorkbookDay | null)?.xe)
  if (!judged) return
  const wrong = Object.entries(is).flatMap(([key, row]) => {
    const { wex, doi, plotCodes = [] } = row
    const old = was[key]
    const waits = !!wex && !wex.thuMua && !plotCodes.length && !isDeepStrictEqual(old, row)
    if (!waits && isDeepStrictEqual([old?.wex, old?.plotCodes ?? []], [wex, plotCodes])) return []
    const truck = wex && { deliveryId: wex.id, ngay: wex.ngay, doi: String(doi ?? ''), manual: wex.thuMua }
    const found = truck ? finderFor(documents).gardensOf(truck, id.slice(-10)) : []
    return same(plotCodes, found) ? [] : [[joinPath(['xe', key, 'plotCodes']), found]]
  })
  if (wrong.length) documents.update(`${WORKBOOK_DAYS}/${id}`, Object.fromEntries(wrong) as object)
})

export function withGardens<Part extends { plotCodes?: string[] }>(part: Part, plotCodes: string[]): Part {
  return same(part.plotCodes, plotCodes) ? part : { ...part, plotCodes }
}

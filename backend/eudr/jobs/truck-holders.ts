// Who holds a truck: blending tanks, compartments and the centrifuge's book. They know it by its id alone, and say of it what
// is known now.
import { isDeepStrictEqual } from 'node:util'
import { joinPath } from '#backend/documents/values'
import type { Documents } from '#backend/eudr/trace/records'
import { teamsOf, trucksOfDay } from '#backend/eudr/trace/trucks'
import { readerFor } from '#backend/rules/reader'
import { centrifugeDays, linesOf, TOLERANCE, totalsOf, vehiclesOf } from '#eudr/blending/core/allocations'
import { compartmentTotals, DAYS_AROUND, isCompartment, ofFactory, union } from '#eudr/blending/core/tanks'
import { tankSettled } from '#eudr/settled'
import { SMALL_PURCHASES, type Truck } from '#eudr/trucks/core/truck-days'
import { weighRecord } from '#eudr/trucks/core/typed-slips'
import { type Allocation, BLENDING, type BlendingTank, type VehicleRef } from '#records/blending'
import type { FactoryReceipt } from '#records/factory-receipts'
import type { HarvestRecord } from '#records/harvest'
import { type TruckRow, WORKBOOK_DAYS, type WorkbookDay } from '#records/latex-workbook'
import { addDays, isDay } from '#utils/dates'
import { certifiedAs, gardensOfFill, truckNow, withGardens } from './tank-gardens'

export type WeighedTruck = HarvestRecord & { id: string }

/** By which people know a truck, and the server its gardens. */
const nameOf = ({ id, importDate, soXe, donVi, source }: WeighedTruck) => [id, importDate, soXe, donVi, source]
const weightsIn = ({ muNuoc = 0, qkMuNuoc = 0, drc = 0 }: HarvestRecord) => ({ muNuoc, qkMuNuoc, drc })
/** What was weighed of a truck: small purchases of a day are one. */
export function weighedTruck(documents: Documents, id: string): HarvestRecord | undefined {
  if (!id.startsWith(SMALL_PURCHASES)) return weighRecord((path) => documents.get(path), id)
  const day = id.split('|')[1]!
  const all = trucksOfDay(documents, day, teamsOf(documents)).rows.find((truck) => truck.id === id)
  return all && ({ ...all, importDate: day } as Truck & HarvestRecord)
}
export const weightsOf = (documents: Documents) => (truck: string) => {
  const record = weighedTruck(documents, truck)
  return record && weightsIn(record)
}

/** Latex may be preserved so many days before it is poured. */
const MAX_PRESERVED_DAYS = 14

/** Tanks and compartments; those in the bin are among them, for they may come back. */
export function tanksHolding(documents: Documents, truck: string, day: string) {
  const latex = documents.list(BLENDING, {
    where: [
      ['date', '>=', addDays(day, -DAYS_AROUND)],
      ['date', '<=', addDays(day, MAX_PRESERVED_DAYS)],
    ],
  })
  const compartments = documents.list(BLENDING, { where: [['lastInputDate', '>=', day]] })
  return [...latex.filter(({ data }) => !isCompartment(data)), ...compartments].filter(({ data }) =>
    [...(data.allocations ?? []), ...(data.fills ?? []).flatMap(({ vehicleRefs = [] }) => vehicleRefs)].some(
      ({ deliveryId }) => deliveryId === truck,
    ),
  )
}

/** What another factory has poured is not what this one has typed, though it weighs the same. */
export const isPouredElsewhere = (
  documents: Documents,
  { id, importDate }: WeighedTruck,
  { factory, materialType }: FactoryReceipt,
) =>
  tanksHolding(documents, id, importDate).some(
    ({ data }) => !data.deletedAt && isCompartment(data) === (materialType === 'misc') && !ofFactory(data, factory),
  )

/** What has become known of a truck; with `truck` its vehicle, team, day and gardens, where they may be others. */
interface News {
  was: WeighedTruck
  is: WeighedTruck
  /** Only what was made of this kind of its latex, as `latexKindOf` has it: a slip has one. */
  kind?: string
  truck?: ReturnType<typeof truckNow>
}
const isReweighed = ({ was, is }: News) => !!is.muNuoc && !isDeepStrictEqual(weightsIn(was), weightsIn(is))
/** Of a truck that was shared only people know who got less. */
const kgNow = (kg: number, { was, is }: News) =>
  is.muNuoc && Math.abs(kg - (was.muNuoc ?? 0)) <= TOLERANCE ? is.muNuoc : kg

/** The trucks of older tanks do not say what they brought. */
function originNow(documents: Documents, tank: BlendingTank, now: readonly { plotCodes?: string[] }[]) {
  const isTold = [...(tank.allocations ?? []), ...(tank.fills ?? [])].every((one) => one.plotCodes)
  const plotCodes = union([isTold ? [] : tank.plotCodes, ...now.map((one) => one.plotCodes)])
  return { plotCodes, coc: certifiedAs(documents, plotCodes) }
}

function allocationNow(one: Allocation, news: News): Allocation {
  const { was, is, truck } = news
  if (one.deliveryId !== was.id) return one
  const weighed = isReweighed(news) && { drc: is.drc || one.drc || 0, allocatedKg: kgNow(one.allocatedKg, news) }
  const { gardens, ...named } = truck ?? {}
  // On a day without tapping nothing tells of its gardens: the same vehicle keeps those that it had.
  const isSure = gardens?.length || (truck && one.soXe !== truck.soXe)
  return { ...one, ...named, ...weighed, deliveryId: is.id, ...(isSure && { plotCodes: gardens }) }
}
function tankNow(documents: Documents, tank: BlendingTank, news: News): Partial<BlendingTank> {
  const allocations = (tank.allocations ?? []).map((one) => allocationNow(one, news))
  const { fresh, dry, drc } = totalsOf(linesOf(allocations), weightsOf(documents))
  return {
    allocations,
    vehicleRefs: vehiclesOf(allocations),
    ...(isReweighed(news) && { totalWeight: fresh, inputDryKg: dry, drc }),
    ...(news.truck && originNow(documents, tank, allocations)),
  }
}

function compartmentNow(documents: Documents, bin: BlendingTank, news: News): Partial<BlendingTank> {
  const { was, is, kind, truck } = news
  const { soXe: vehicleNo, doi, ngay, tripNo } = truck ?? {}
  const isThis = ({ deliveryId }: VehicleRef) => deliveryId === was.id
  const refNow = (one: VehicleRef) =>
    isThis(one) ? { ...one, deliveryId: is.id, ...(truck && { vehicleNo, doi, ngay, tripNo }) } : one
  const fills = (bin.fills ?? []).map((fill) => {
    if ((kind || fill.subtype) !== fill.subtype || !fill.vehicleRefs?.some(isThis)) return fill
    const named = { ...fill, vehicleRefs: fill.vehicleRefs.map(refNow) }
    const gardens = truck ? gardensOfFill(documents, named) : []
    return gardens.length ? withGardens(named, gardens) : named
  })
  const { vehicleRefs } = compartmentTotals(fills)
  return { fills, vehicleRefs, ...(truck && originNow(documents, bin, fills)) }
}

/** The centrifuge takes trucks over with their weight and DRC. What somebody has measured or written there himself stays. */
function rowNow(row: TruckRow, news: News): TruckRow {
  const { was, is, truck } = news
  const { xe, can1, can2, nhan, kgGiao, drc } = row
  const wex = { ...row.wex!, id: is.id }
  const weighed = {
    ...(is.drc && (Number(drc) || 0) === (was.drc ?? 0) && { drc: is.drc }),
    ...(kgGiao && { kgGiao: kgNow(kgGiao, news) }),
    ...(nhan && can1 == null && can2 == null && { nhan: kgNow(nhan, news) }),
  }
  if (!truck) return { ...row, ...weighed, wex }
  const { soXe, doi, ngay, tripNo: trip, gardens } = truck
  const isSure = !wex.thuMua && (gardens.length || wex.soXe !== soXe)
  return {
    ...row,
    ...weighed,
    wex: { ...wex, soXe, ngay, trip },
    ...(xe === wex.soXe && { xe: soXe, doi }),
    ...(isSure && { plotCodes: gardens }),
  }
}

/**
 * Whoever holds a truck is found by its id alone, and follows here what is known of it now: its ticket, vehicle, team and day
 * with the gardens that it comes from, its weight and DRC. `anew`: its gardens are others, though its ticket says the same.
 */
export function tellHolders(documents: Documents, { was, is, kind }: News, anew = false) {
  const isNamedAnew = anew || !isDeepStrictEqual(nameOf(was), nameOf(is))
  if (!isNamedAnew && !isReweighed({ was, is })) return
  const days = [was.importDate, is.importDate].filter(isDay).sort()
  const isLatex = (kind ?? 'latex') === 'latex'
  const news = (poured: string) => ({
    was,
    is,
    kind,
    truck: isNamedAnew ? truckNow(documents, is.id, is.importDate, poured) : undefined,
  })
  for (const { id, path, data: tank } of tanksHolding(documents, was.id, days[0]!)) {
    const { deletedAt, materialType } = tank
    if (!isLatex && !isCompartment(tank)) continue
    // What has left keeps what it said, and learns the ticket.
    const hasLeft = deletedAt || tankSettled({ id, materialType }, readerFor(documents).earlier)
    if (hasLeft && was.id === is.id) continue
    const told = hasLeft ? { was, is: { ...was, id: is.id }, kind } : news(tank.date)
    const change = (isCompartment(tank) ? compartmentNow : tankNow)(documents, tank, told)
    if (!isDeepStrictEqual({ ...tank, ...change }, tank)) documents.update(path, change)
  }
  for (const day of isLatex ? centrifugeDays(days) : []) {
    const path = `${WORKBOOK_DAYS}/A2_${day}`
    const rows = Object.entries(documents.get<WorkbookDay>(path)?.xe ?? {})
    const change = rows.flatMap(([key, row]) => {
      const now = row.wex?.id === was.id ? rowNow(row, news(day)) : row
      return isDeepStrictEqual(now, row) ? [] : [[joinPath(['xe', key]), now]]
    })
    if (change.length) documents.update(path, Object.fromEntries(change) as object)
  }
}

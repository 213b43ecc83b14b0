// Latex is tested hours after it was poured, and weighings are corrected: what a tank holds of a truck follows.
import { isDeepStrictEqual } from 'node:util'
import { joinPath } from '#backend/documents/values'
import { readerFor } from '#backend/rules/reader'
import type { Backend } from '#backend/services'
import { teamsOf, trucksOfDay } from '#backend/eudr/trace/trucks'
import { centrifugeDays, feedsOf, keyOfTruck, linesOf, TOLERANCE, totalsOf } from '#eudr/blending/core/allocations'
import { areaConflict, areaOf, DAYS_AROUND, keyOfAllocation } from '#eudr/blending/core/tanks'
import { weighRecord } from '#eudr/trucks/core/typed-slips'
import { tankSettled } from '#eudr/settled'
import { type Allocation, BLENDING, type BlendingTank } from '#records/blending'
import { type Handover, HANDOVERS } from '#records/handovers'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { WORKBOOK_DAYS, type WorkbookDay } from '#records/latex-workbook'
import { LINE_RECORDS } from '#records/line-records'
import { vehicleKey, vehicleOfHarvest } from '#sanluong/transport/core/wex-vehicle'
import { addDays, isDay } from '#utils/dates'
import { correct } from '#backend/jobs/correct'
import { gathered, onChange, onWrite } from '#backend/jobs/index'
import { tellBookOfTruck, withFillsNow, withTruckNow } from './tank-gardens'

/** By which people know a truck, and the server its gardens. */
const named = ['importDate', 'soXe', 'donVi', 'source'] as const
const truckIn = ({ importDate, muNuoc = 0, qkMuNuoc = 0, drc = 0 }: HarvestRecord) => ({
  importDate,
  muNuoc,
  qkMuNuoc,
  drc,
})

type Documents = Backend['documents']
const truckOf = (documents: Documents) => (truck: string) => {
  const record = weighRecord((path) => documents.get(path), truck)
  return record && truckIn(record)
}

/** The centrifuge's book took the DRC from the ticket, which often had none yet; what somebody has typed there stays. */
function tellBookOfDrc(documents: Documents, id: string, was: ReturnType<typeof truckIn>, drc: number) {
  if (!drc || drc === was.drc || !isDay(was.importDate)) return
  for (const path of centrifugeDays([was.importDate]).map((day) => `${WORKBOOK_DAYS}/A2_${day}`)) {
    const rows = Object.entries(documents.get<WorkbookDay>(path)?.xe ?? {})
    const taken = rows.filter(([, row]) => row.wex?.id === id && (Number(row.drc) || 0) === was.drc)
    if (taken.length)
      documents.update(path, Object.fromEntries(taken.map(([key]) => [joinPath(['xe', key, 'drc']), drc])))
  }
}

const tanksAround = (documents: Documents, day: string) =>
  documents.list(BLENDING, {
    where: [
      ['date', '>=', addDays(day, -DAYS_AROUND)],
      ['date', '<=', addDays(day, DAYS_AROUND)],
    ],
  })

/** Those that hold this truck of a day, and whose rubber has not left. */
function tanksHolding(documents: Documents, truck: string, day: string) {
  return tanksAround(documents, day).filter(
    ({ id, data: { allocations, deletedAt, materialType } }) =>
      !deletedAt &&
      allocations?.some(({ deliveryId }) => deliveryId === truck) &&
      !tankSettled({ id, materialType }, readerFor(documents).earlier),
  )
}

const fedTo = (day: WorkbookDay | null, truck: string) =>
  feedsOf(day, '').reduce((sum, { deliveryId, allocatedKg }) => sum + (deliveryId === truck ? allocatedKg : 0), 0)

/**
 * Of a truck that was shared among tanks, or with the centrifuge, only people know who got less: the board asks them. `known`:
 * only where it does so already.
 */
function markExcess(documents: Documents, truck: string, known = false) {
  const { importDate = '', muNuoc = 0 } = truckOf(documents)(truck) ?? {}
  if (!muNuoc || !isDay(importDate)) return
  const holding = tanksAround(documents, importDate).filter(
    ({ data }) => !data.deletedAt && data.allocations?.some(({ deliveryId }) => deliveryId === truck),
  )
  const parts = holding.flatMap(({ data }) => data.allocations!.filter(({ deliveryId }) => deliveryId === truck))
  if (known && !parts.some(({ excessKg }) => excessKg)) return
  const books = centrifugeDays([importDate]).map((day) => documents.get<WorkbookDay>(`${WORKBOOK_DAYS}/A2_${day}`))
  const taken = [...parts.map(({ allocatedKg }) => Number(allocatedKg) || 0), ...books.map((day) => fedTo(day, truck))]
  const excess = Math.round(taken.reduce((sum, kg) => sum + kg, 0) - muNuoc)
  for (const { path, data } of holding) {
    const allocations = data.allocations!.map(({ excessKg, ...one }) => {
      const told = one.deliveryId === truck ? Math.max(0, excess) : excessKg
      return told ? { ...one, excessKg: told } : one
    })
    if (!isDeepStrictEqual(allocations, data.allocations)) documents.update(path, { allocations })
  }
}

/**
 * The weighbridge has cancelled a ticket: the truck turned round to another factory, and its latex is in no tank of this one.
 * A ticket that was only issued again has the same vehicle, trip and area.
 */
function markCancelled(documents: Documents, truck: string, day: string) {
  for (const { path, data } of tanksHolding(documents, truck, day)) {
    const held = new Set(data.allocations!.map(({ deliveryId }) => deliveryId))
    const others = trucksOfDay(documents, day, teamsOf(documents)).rows.filter(({ id }) => !held.has(id))
    const isBack = (one: Allocation) =>
      others.some(
        (other) =>
          keyOfTruck(other) === keyOfAllocation(one) && !areaConflict(areaOf(other.wexDvcs), areaOf(one.wexDvcs)),
      )
    const allocations = data.allocations!.map((one) =>
      one.deliveryId === truck && !isBack(one) ? { ...one, excessKg: one.allocatedKg } : one,
    )
    if (!isDeepStrictEqual(allocations, data.allocations)) documents.update(path, { allocations })
  }
}

onWrite(BLENDING, ({ backend: { documents }, before }) => {
  const { allocations = [] } = (before ?? {}) as Partial<BlendingTank>
  for (const { deliveryId, excessKg } of allocations) if (excessKg) markExcess(documents, deliveryId)
})

onWrite(WORKBOOK_DAYS, ({ backend: { documents }, before, after }) => {
  const days = [before, after]
  for (const truck of new Set(days.flatMap((day) => feedsOf(day, '').flatMap(({ deliveryId }) => deliveryId ?? []))))
    if (fedTo(days[0]!, truck) !== fedTo(days[1]!, truck)) markExcess(documents, truck, true)
})

const told = (truck: HarvestRecord) => [truckIn(truck), ...named.map((name) => truck[name])]
/** What holds a truck follows what was weighed of it; without `after` that was cancelled. */
export function followTruck(documents: Documents, id: string, before: HarvestRecord, after?: HarvestRecord | null) {
  if (!after) return isDay(before.importDate) ? markCancelled(documents, id, before.importDate) : undefined
  const [was, is] = [truckIn(before), truckIn(after)]
  if (!is.muNuoc || !isDay(is.importDate) || isDeepStrictEqual(told(before), told(after))) return
  const isNamedAnew = named.some((name) => before[name] !== after[name])
  tellBookOfDrc(documents, id, was, is.drc)
  if (isNamedAnew) tellBookOfTruck(documents, id, { stood: was.importDate, day: is.importDate })
  for (const { path, data } of tanksHolding(documents, id, is.importDate)) {
    const isWhole = (kg: number) => Math.abs(kg - was.muNuoc) <= TOLERANCE
    const change = isNamedAnew ? withTruckNow(documents, data, id, is.importDate) : { allocations: data.allocations! }
    const allocations = change.allocations.map((one) =>
      one.deliveryId === id
        ? { ...one, drc: is.drc || one.drc || 0, allocatedKg: isWhole(one.allocatedKg) ? is.muNuoc : one.allocatedKg }
        : one,
    )
    const { fresh, dry, drc } = totalsOf(linesOf(allocations), truckOf(documents))
    documents.update(path, { ...change, allocations, totalWeight: fresh, inputDryKg: dry, drc })
  }
  if (was.muNuoc !== is.muNuoc) markExcess(documents, id)
}
onWrite(HARVEST, ({ backend: { documents }, id, before, after }) => before && followTruck(documents, id, before, after))

/**
 * Latex changes the vehicle on its way, and the point corrects the hand-over when the factory has poured it long since: the
 * tank has it from other gardens then.
 */
const followHandovers = gathered<Handover>(({ documents }, corrected) => {
  for (const day of new Set(corrected.map(({ ngay }) => ngay))) {
    if (!isDay(day)) continue
    const ofDay = corrected.filter(({ ngay }) => ngay === day)
    const points = new Set(ofDay.map(({ idbophan }) => idbophan ?? ''))
    // The old document stays: its vehicle has lost the latex.
    const left = documents
      .list(HANDOVERS, { where: [['ngay', '==', day]] })
      .filter(({ data }) => points.has(data.idbophan ?? ''))
    const vehicles = new Set([...ofDay, ...left.map(({ data }) => data)].map(({ vehicleNo }) => vehicleKey(vehicleNo)))
    // What arrives after midnight has a ticket of the next day.
    const days = [day, addDays(day, 1)]
    const trucks = days
      .flatMap((date) => documents.list(HARVEST, { where: [['importDate', '==', date]] }))
      .filter(({ data }) => vehicles.has(vehicleKey(vehicleOfHarvest(data).plate)))
    if (!trucks.length) continue
    const books = centrifugeDays(days).map((one) => documents.get<WorkbookDay>(`${WORKBOOK_DAYS}/A2_${one}`))
    const tanks = tanksAround(documents, day).flatMap(({ data }) => data.allocations ?? [])
    const poured = new Set([...tanks, ...books.flatMap((one) => feedsOf(one, ''))].map(({ deliveryId }) => deliveryId))
    for (const { id, data } of trucks) {
      if (!poured.has(id)) continue
      const { importDate: date } = data
      tellBookOfTruck(documents, id, { stood: date, day: date })
      for (const { path, data: tank } of tanksHolding(documents, id, date)) {
        const change = withTruckNow(documents, tank, id, date)
        if (!isDeepStrictEqual(change.allocations, tank.allocations)) documents.update(path, change)
      }
    }
    const ids = new Set(trucks.map(({ id }) => id))
    const compartments = documents.list(BLENDING, { where: [['lastInputDate', '>=', day]] })
    for (const { id, path, data } of compartments) {
      const change = data.deletedAt ? undefined : withFillsNow(documents, data, ids)
      if (change && !tankSettled({ id, materialType: data.materialType }, readerFor(documents).earlier))
        documents.update(path, change)
    }
  }
})

onWrite(HANDOVERS, ({ backend, before, after }) => {
  const isCorrected = !!before || !!after?.version
  return isCorrected ? followHandovers(backend, [before, after]) : undefined
})

/** Small purchases of a day are one truck to the page: its sum is rounded otherwise. */
const ROUNDED = 0.01
/** The factory's losses are reckoned from the dry weight of its tanks: that of their trucks, whatever a page has sent. */
onWrite(BLENDING, ({ backend: { documents }, path, before: was, after: is, judged }) => {
  const told = (tank: BlendingTank | null | undefined) => [tank?.allocations, tank?.inputDryKg, tank?.drc]
  if (!judged || !is?.allocations?.length || is.materialType === 'coagulum' || isDeepStrictEqual(told(was), told(is)))
    return
  const { dry, drc } = totalsOf(linesOf(is.allocations), truckOf(documents))
  if (dry && Math.abs(dry - (is.inputDryKg ?? 0)) > Math.max(1, dry * ROUNDED))
    documents.update(path, { inputDryKg: dry, drc })
  // The page may have read the truck before it was tested: the tank would stay one whose DRC nobody knows.
  const allocations = is.allocations.map((one) => {
    const tested = one.drc === 0 && truckOf(documents)(one.deliveryId)?.drc
    return tested ? { ...one, drc: tested } : one
  })
  if (allocations.some((one, at) => one !== is.allocations![at])) documents.update(path, { allocations })
})

/** By the DRC that its campaigns keep of a compartment, the dry weight of each trolley is reckoned, and of the lots made of them. */
onChange(BLENDING, ['totalWeight', 'inputDryKg'], ({ backend: { documents }, id, after: is }) => {
  const { totalWeight: weight = 0, inputDryKg: dry = 0 } = is
  if (is.materialType !== 'coagulum' || !weight || !dry) return
  const drc = (dry / weight) * 100
  correct(documents, LINE_RECORDS, { storageCompartment: id }, ({ storageInfo }) =>
    storageInfo ? { storageInfo: { ...storageInfo, weight, dry, drc } } : undefined,
  )
})

// Latex is tested hours after it was poured, and weighings are corrected: what a tank holds of a truck follows.
import { isDeepStrictEqual } from 'node:util'
import { readerFor } from '#backend/rules/reader'
import { type Documents, readAll } from '#backend/eudr/trace/records'
import { teamsOf, trucksOfDay } from '#backend/eudr/trace/trucks'
import { centrifugeDays, feedsOf, keyOfTruck, linesOf, totalsOf } from '#eudr/blending/core/allocations'
import { areaConflict, areaOf, keyOfAllocation } from '#eudr/blending/core/tanks'
import { isSmallPurchase, readTruck, smallPurchasesOf } from '#eudr/trucks/core/truck-days'
import { asWeighed } from '#eudr/trucks/core/typed-slips'
import { tankSettled } from '#eudr/settled'
import { type Allocation, BLENDING, type BlendingTank } from '#records/blending'
import { FACTORY_RECEIPTS } from '#records/factory-receipts'
import { type Handover, HANDOVERS } from '#records/handovers'
import { HARVEST } from '#records/harvest'
import { WORKBOOK_DAYS, type WorkbookDay } from '#records/latex-workbook'
import { LINE_RECORDS } from '#records/line-records'
import { vehicleKey, vehicleOfHarvest } from '#sanluong/transport/core/wex-vehicle'
import { latexKindOf } from '#sanxuat/reception/core/receipts'
import { addDays, isDay } from '#utils/dates'
import { correct } from '#backend/jobs/correct'
import { gathered, onChange, onWrite } from '#backend/jobs/index'
import {
  isPouredElsewhere,
  tanksHolding,
  tellHolders,
  weighedTruck,
  type WeighedTruck,
  weightsOf,
} from './truck-holders'

/** The parts of this truck that lie in blending tanks. */
const partsInTanks = (documents: Documents, truck: string, day: string) =>
  tanksHolding(documents, truck, day).flatMap(({ id, path, data: { allocations, deletedAt } }) =>
    allocations && !deletedAt ? [{ id, path, allocations }] : [],
  )

const kgFedTo = (day: WorkbookDay | null, truck: string) =>
  feedsOf(day, '').reduce((sum, { deliveryId, allocatedKg }) => sum + (deliveryId === truck ? allocatedKg : 0), 0)

/**
 * Of a truck that was shared among tanks, or with the centrifuge, only people know who got less: the board asks them.
 * `onlyMarked`: only where it does so already.
 */
function markExcess(documents: Documents, truck: string, onlyMarked = false) {
  const { importDate = '', muNuoc = 0 } = weighedTruck(documents, truck) ?? {}
  if (!muNuoc || !isDay(importDate)) return
  const holding = partsInTanks(documents, truck, importDate)
  const parts = holding.flatMap(({ allocations }) => allocations.filter(({ deliveryId }) => deliveryId === truck))
  if (onlyMarked && !parts.some(({ excessKg }) => excessKg)) return
  const books = centrifugeDays([importDate]).map((day) => documents.get<WorkbookDay>(`${WORKBOOK_DAYS}/A2_${day}`))
  const taken = [
    ...parts.map(({ allocatedKg }) => Number(allocatedKg) || 0),
    ...books.map((day) => kgFedTo(day, truck)),
  ]
  const excess = taken.reduce((sum, kg) => sum + kg, 0) - muNuoc
  for (const { id, path, allocations: before } of holding) {
    // What has left keeps its weight: nobody can put it right there. Less than a kilogram comes from rounding.
    const asked = excess < 1 || tankSettled({ id }, readerFor(documents).earlier) ? 0 : Math.round(excess)
    const allocations = before.map(({ excessKg, ...one }) => {
      const marked = one.deliveryId === truck ? asked : excessKg
      return marked ? { ...one, excessKg: marked } : one
    })
    if (!isDeepStrictEqual(allocations, before)) documents.update(path, { allocations })
  }
}

/**
 * The weighbridge has cancelled a ticket: the truck turned round to another factory, and its latex is in no tank of this one.
 * A ticket that was only issued again has the same vehicle, trip and area.
 */
function markCancelled(documents: Documents, truck: string, day: string) {
  for (const { id: tank, path, allocations: before } of partsInTanks(documents, truck, day)) {
    if (tankSettled({ id: tank }, readerFor(documents).earlier)) continue
    const held = new Set(before.map(({ deliveryId }) => deliveryId))
    const others = trucksOfDay(documents, day, teamsOf(documents)).rows.filter(({ id }) => !held.has(id))
    const isBack = (one: Allocation) =>
      others.some(
        (other) =>
          keyOfTruck(other) === keyOfAllocation(one) && !areaConflict(areaOf(other.wexDvcs), areaOf(one.wexDvcs)),
      )
    const allocations = before.map((one) =>
      one.deliveryId === truck && !isBack(one) ? { ...one, excessKg: one.allocatedKg } : one,
    )
    if (!isDeepStrictEqual(allocations, before)) documents.update(path, { allocations })
  }
}

onWrite(BLENDING, ({ backend: { documents }, before }) => {
  const { allocations = [] } = (before ?? {}) as Partial<BlendingTank>
  for (const { deliveryId, excessKg } of allocations) if (excessKg) markExcess(documents, deliveryId)
})

onWrite(WORKBOOK_DAYS, ({ backend: { documents }, before, after }) => {
  const feeds = [before, after].flatMap((book) => feedsOf(book, ''))
  for (const truck of new Set(feeds.flatMap(({ deliveryId }) => deliveryId ?? [])))
    if (kgFedTo(before, truck) !== kgFedTo(after, truck)) markExcess(documents, truck, true)
})

/** Whoever holds a truck follows what was weighed of it; without `after` the weighing was cancelled. */
export function followTruck(documents: Documents, before: WeighedTruck, after?: WeighedTruck | null, kind?: string) {
  if (!isDay((after ?? before).importDate)) return
  if (!after) return markCancelled(documents, before.id, before.importDate)
  tellHolders(documents, { was: before, is: after, kind })
  if (before.muNuoc !== after.muNuoc) markExcess(documents, after.id)
}

onWrite(HARVEST, ({ backend: { documents }, id, before, after }) => {
  if (!before) return
  const truck = { ...before, id }
  // What was typed in before its ticket came is known by its slips again.
  const slips = after ? [] : readAll(documents, FACTORY_RECEIPTS, { where: [['ticket', '==', id]] })
  for (const slip of slips)
    if (!isPouredElsewhere(documents, truck, slip)) followTruck(documents, truck, asWeighed(slip), latexKindOf(slip))
  followTruck(documents, truck, after && { ...after, id })
})

/** Small purchases of a day are one truck to tanks: each ticket may have made it another one. */
const followSmallPurchases = gathered(({ documents }, ids) => {
  for (const id of ids) {
    const all = tanksHolding(documents, id, id.split('|')[1]!).length ? weighedTruck(documents, id) : undefined
    if (!all) continue
    // They weigh more with each seller: a tank keeps what it took of them.
    tellHolders(documents, { was: { ...all, id, drc: 0 }, is: { ...all, id } })
    markExcess(documents, id)
  }
})
onWrite(HARVEST, ({ backend, id, before, after }) => {
  const trucks = [before, after].flatMap((one) => (one ? readTruck({ ...one, id }) : []))
  return followSmallPurchases(backend, trucks.filter(isSmallPurchase).map(smallPurchasesOf))
})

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
    const trucks = [day, addDays(day, 1)].flatMap((date) =>
      readAll(documents, HARVEST, { where: [['importDate', '==', date]] }),
    )
    for (const truck of trucks)
      if (vehicles.has(vehicleKey(vehicleOfHarvest(truck).plate)))
        tellHolders(documents, { was: truck, is: truck }, true)
  }
})

onWrite(HANDOVERS, ({ backend, before, after }) => {
  const isCorrected = !!before || !!after?.version
  return isCorrected ? followHandovers(backend, [before, after]) : undefined
})

/** The factory's losses are reckoned from the dry weight of its tanks: that of their trucks, whatever a page has sent. */
onWrite(BLENDING, ({ backend: { documents }, path, before, after, judged }) => {
  const dryWeightOf = (tank: BlendingTank | null | undefined) => [tank?.allocations, tank?.inputDryKg, tank?.drc]
  if (
    !judged ||
    !after?.allocations?.length ||
    after.materialType === 'coagulum' ||
    isDeepStrictEqual(dryWeightOf(before), dryWeightOf(after))
  )
    return
  const { dry, drc } = totalsOf(linesOf(after.allocations), weightsOf(documents))
  if (dry && Math.abs(dry - (after.inputDryKg ?? 0)) > 1) documents.update(path, { inputDryKg: dry, drc })
  // The page may have read the truck before it was tested: the tank would stay one whose DRC nobody knows.
  const allocations = after.allocations.map((one) => {
    const tested = one.drc === 0 && weightsOf(documents)(one.deliveryId)?.drc
    return tested ? { ...one, drc: tested } : one
  })
  if (allocations.some((one, at) => one !== after.allocations![at])) documents.update(path, { allocations })
})

/** By the DRC that its campaigns keep of a compartment, the dry weight of each trolley is reckoned, and of the lots made of them. */
onChange(BLENDING, ['totalWeight', 'inputDryKg'], ({ backend: { documents }, id, after }) => {
  const { totalWeight: weight = 0, inputDryKg: dry = 0 } = after
  if (after.materialType !== 'coagulum' || !weight || !dry) return
  const drc = (dry / weight) * 100
  correct(documents, LINE_RECORDS, { storageCompartment: id }, ({ storageInfo }) =>
    storageInfo ? { storageInfo: { ...storageInfo, weight, dry, drc } } : undefined,
  )
})

// Latex is tested hours after it was poured, and weighings are corrected: what a tank holds of a truck follows.
import { isDeepStrictEqual } from 'node:util'
import type { Backend } from '#backend/services'
import { linesOf, TOLERANCE, totalsOf } from '#eudr/blending/core/allocations'
import { aggregate, AROUND, drcOf } from '#eudr/blending/core/tanks'
import { tankSettled } from '#eudr/settled'
import { BLENDING, type BlendingTank, type Fill } from '#records/blending'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { TOLL_TRANSSHIPMENTS, type TollOutput } from '#records/toll'
import { addDays, isDay } from '#utils/dates'
import { dryRubber } from '#utils/dry-rubber'
import { round, sum } from '#utils/numbers'
import { isDocumentId } from '#utils/text'
import { onWrite } from './index'

/**
 * A write that changes none of these three figures leaves the tanks as they are, even if it moves
 * the ticket to another day.
 */
const weighed = ['muNuoc', 'qkMuNuoc', 'drc'] as const
/**
 * Missing figures become 0, so a field that is absent before and 0 after doesn't count as a
 * change.
 */
const truckIn = ({ importDate, muNuoc = 0, qkMuNuoc = 0, drc = 0 }: HarvestRecord) => ({
  importDate,
  muNuoc,
  qkMuNuoc,
  drc,
})

type Documents = Backend['documents']
/**
 * A name that cannot be a document id, or has no record, gives undefined instead of a truck.
 */
const truckOf = (documents: Documents) => (truck: string) => {
  const record = isDocumentId(truck) ? documents.get<HarvestRecord>(`${HARVEST}/${truck}`) : null
  return record ? truckIn(record) : undefined
}

onWrite(HARVEST, ({ backend: { documents }, id, before, after }) => {
  const [was, is] = [before, after].map((one) => one && truckIn(one as unknown as HarvestRecord))
  // Tickets that are new, deleted or left without fresh weight end here: nothing is taken out of a
  // tank by this job.
  if (!was || !is?.muNuoc || !isDay(is.importDate) || weighed.every((name) => was[name] === is[name])) return
  const find: Parameters<typeof tankSettled>[1] = (collection, ...where) =>
    documents.list(collection, { where: [where] }).map((one) => ({ ...one.data, id: one.id }))
  // Allocations lie inside the tank's document, so the tanks around the truck's new day are read
  // and searched one by one.
  const tanks = documents.list<BlendingTank>(BLENDING, {
    where: [
      ['date', '>=', addDays(is.importDate, -AROUND)],
      ['date', '<=', addDays(is.importDate, AROUND)],
    ],
  })
  for (const { id: tank, path, data } of tanks) {
    const holds = data.allocations?.some(({ deliveryId }) => deliveryId === id)
    if (!holds || data.deletedAt || tankSettled({ id: tank, materialType: data.materialType }, find)) continue
    // Of a truck that was shared among tanks only people know who got less.
    const isWhole = (kg: number) => Math.abs(kg - was.muNuoc) <= TOLERANCE
    // With a truck corrected from 1000 to 1020 kg, an allocation of 1000 becomes 1020, while a
    // share of 400 stays 400. Both take the new drc; if that is 0, they keep the one they had.
    const allocations = data.allocations!.map((one) =>
      one.deliveryId === id
        ? { ...one, drc: is.drc || one.drc || 0, allocatedKg: isWhole(one.allocatedKg) ? is.muNuoc : one.allocatedKg }
        : one,
    )
    // The totals are those of all trucks in the tank, not only of the corrected one.
    const { fresh, dry, drc } = totalsOf(linesOf(allocations), truckOf(documents))
    documents.update(path, { allocations, totalWeight: fresh, inputDryKg: dry, drc })
  }
})

/** Small purchases of a day are one truck to the page: its sum is rounded otherwise. */
const ROUNDED = 0.01
/** The factory's losses are reckoned from the dry weight of its tanks: that of their trucks, whatever a page has sent. */
onWrite(BLENDING, ({ backend: { documents }, path, before, after, judged }) => {
  const [was, is] = [before, after] as (BlendingTank | null)[]
  const told = (tank: BlendingTank | null | undefined) => [tank?.allocations, tank?.inputDryKg, tank?.drc]
  if (!judged || !is?.allocations?.length || is.materialType === 'coagulum' || isDeepStrictEqual(told(was), told(is)))
    return
  // A tank with 5000 kg dry is corrected from a difference above 50 kg, one with 40 kg from above
  // 1 kg. A sum of 0 never replaces what is stored. The update writes the very figure that is
  // compared here, so a second pass over it finds no difference.
  const { dry, drc } = totalsOf(linesOf(is.allocations), truckOf(documents))
  if (dry && Math.abs(dry - (is.inputDryKg ?? 0)) > Math.max(1, dry * ROUNDED))
    documents.update(path, { inputDryKg: dry, drc })
})

type Outputs = Partial<TollOutput>[] | undefined

/** Partners' vehicles, too, once the factory corrects what it has weighed. */
onWrite(TOLL_TRANSSHIPMENTS, ({ backend: { documents }, id, before, after }) => {
  const [was = [], is = []] = [before?.outputs, after?.outputs] as [Outputs, Outputs]
  const told = ({ weighedKg, dryKg }: Partial<TollOutput> = {}) => `${weighedKg} ${dryKg}`
  // Positions of the outputs that had a weight and got another weight or dry weight. A first
  // weighing is not among them. The position is half of the name by which fills know a vehicle,
  // "load#position".
  const moved = was.flatMap((old, at) => (old.weighedKg && is[at]?.weighedKg && told(old) !== told(is[at]) ? [at] : []))
  if (!moved.length) return
  // Outputs of the written load come from the caller, so that one fill can be reckoned with the
  // figures before and after; other loads are read as stored. A vehicle that isn't found counts as
  // empty.
  const vehicle = (name: string, own: Outputs) => {
    const [load = '', at] = name.split('#')
    const stored =
      load === id
        ? own
        : isDocumentId(load) && documents.get<{ outputs?: Outputs }>(`${TOLL_TRANSSHIPMENTS}/${load}`)?.outputs
    return (stored && stored[Number(at)]) || {}
  }
  const loadOf = ({ shipmentRefs = [] }: Partial<Fill>, own: Outputs) => {
    const vehicles = shipmentRefs.map((name) => vehicle(name, own))
    const fresh = round(sum(vehicles.map(({ weighedKg }) => weighedKg)), 2)
    return { fresh, drc: drcOf(fresh, sum(vehicles.map(({ dryKg }) => dryKg)), 2) }
  }
  // Something has moved only if outputs exist after the write, so the record is there.
  const bins = documents.list<BlendingTank>(BLENDING, { where: [['tollPartnerId', '==', after!.tollPartnerId]] })
  for (const { path, data } of bins) {
    const fills = (data.fills ?? []).map((fill) => {
      const [old, now] = [loadOf(fill, was), loadOf(fill, is)]
      const isMoved = moved.some((at) => fill.shipmentRefs?.includes(`${id}#${at}`))
      // Only a fill that still holds the full old weight of its vehicles follows. Vehicles of
      // 10000 and 8000 kg make 18000; if the first becomes 10200, a fill of 18000 becomes 18200,
      // but one of 9000 stays. Untouched fills are returned as the same object, on which the
      // comparison below relies.
      if (!isMoved || Math.abs(old.fresh - (fill.freshKg ?? 0)) > TOLERANCE) return fill
      const drc = fill.drc === old.drc ? now.drc : (fill.drc ?? now.drc) // somebody may have measured it anew
      return { ...fill, freshKg: now.fresh, drc, dryKg: dryRubber(now.fresh, drc) }
    })
    const { totalWeight, inputDryKg, drc } = aggregate(fills)
    // Compares by identity: a bin is written only if at least one fill was replaced.
    if (fills.some((fill, at) => fill !== data.fills![at]))
      documents.update(path, { fills, totalWeight, inputDryKg, drc })
  }
})

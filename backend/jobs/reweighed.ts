// Latex is tested hours after it was poured, and weighings are corrected: what a tank holds of a truck follows.
import { linesOf, TOLERANCE, totalsOf } from '#eudr/blending/core/allocations'
import { AROUND } from '#eudr/blending/core/tanks'
import { tankSettled } from '#eudr/settled'
import { BLENDING, type BlendingTank } from '#records/blending'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { addDays, isDay } from '#utils/dates'
import { isDocumentId } from '#utils/text'
import { onWrite } from './index'

const weighed = ['muNuoc', 'qkMuNuoc', 'drc'] as const
const truckIn = ({ importDate, muNuoc = 0, qkMuNuoc = 0, drc = 0 }: HarvestRecord) => ({
  importDate,
  muNuoc,
  qkMuNuoc,
  drc,
})

onWrite(HARVEST, ({ backend: { documents }, id, before, after }) => {
  const [was, is] = [before, after].map((one) => one && truckIn(one as unknown as HarvestRecord))
  if (!was || !is?.muNuoc || !isDay(is.importDate) || weighed.every((name) => was[name] === is[name])) return
  const find: Parameters<typeof tankSettled>[1] = (collection, ...where) =>
    documents.list(collection, { where: [where] }).map((one) => ({ ...one.data, id: one.id }))
  const truckOf = (truck: string) => {
    const record = isDocumentId(truck) ? documents.get<HarvestRecord>(`${HARVEST}/${truck}`) : null
    return record ? truckIn(record) : undefined
  }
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
    const allocations = data.allocations!.map((one) =>
      one.deliveryId === id
        ? { ...one, drc: is.drc || one.drc || 0, allocatedKg: isWhole(one.allocatedKg) ? is.muNuoc : one.allocatedKg }
        : one,
    )
    const { fresh, dry, drc } = totalsOf(linesOf(allocations), truckOf)
    documents.update(path, { allocations, totalWeight: fresh, inputDryKg: dry, drc })
  }
})

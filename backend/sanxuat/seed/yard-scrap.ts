// What the yard of the sample factory that works scrap latex has entered: what lies in its compartments, truck by truck.
import type { Backend } from '#backend/services'
import { BLENDING, type BlendingTank } from '#records/blending'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { SCRAP_COMPARTMENTS, SCRAP_ENTRIES, type ScrapCompartment, type ScrapEntry } from '#records/scrap-storage'
import { scrapKindOf } from '#sanxuat/reception/core/scrap-storage'
import { instantOf } from '#utils/dates'
import { round, sum } from '#utils/numbers'
import type { SampleRecords } from '#backend/seed/index'

const FACTORY = 'A4'

/**
 * Turns each unfinished coagulum tank of the factory, toll work left out, into one compartment and
 * its entries. Tanks and harvest records are read from the store, so both have to be there before
 * this runs.
 */
export function sample({ documents }: Backend): SampleRecords {
  const records: SampleRecords = {}
  const bins = documents
    .list<BlendingTank>(BLENDING, { where: [['factory', '==', FACTORY]] })
    .filter(({ data }) => data.materialType === 'coagulum' && data.status !== 'done' && data.origin !== 'toll')
  for (const { data: bin } of bins) {
    const compartment = String(bin.binNumber)
    // One entry for each fill, in the order of the fills; a tank without the field counts as
    // having none.
    const entries = (bin.fills ?? []).map(({ date, subtype, freshKg, dryKg, drc, vehicleRefs = [] }): ScrapEntry => {
      // The ticket number comes from the harvest record. Where that record is not found or has no
      // number, the delivery's id stands in.
      const tickets = vehicleRefs.map(
        ({ deliveryId = '' }) => documents.get<HarvestRecord>(`${HARVEST}/${deliveryId}`)?.soCt || deliveryId,
      )
      const plates = vehicleRefs.map(({ vehicleNo = '' }) => vehicleNo)
      return {
        compartment,
        date,
        sourceReceipts: tickets,
        sourceReceipt: tickets.join(', '),
        vehicleNos: plates,
        vehicleNo: plates.join(', '),
        miscType: subtype,
        weight: freshKg,
        drcPercent: drc ?? 0,
        dryWeight: dryKg,
        targetProduct: scrapKindOf(subtype).target,
        factory: FACTORY,
        createdAt: instantOf(`${date} 15:30`),
        createdBy: 'sanxuat',
      }
    })
    const last = entries.at(-1)
    // A tank with no fills yields no compartment either, which is why entries[0] can be relied on
    // below.
    if (!last) continue
    for (const entry of entries) records[`${SCRAP_ENTRIES}/${entry.date}-${entry.miscType}`] = entry
    // Rounding comes after adding, so the fractions of single fills are not lost one by one.
    const total = (field: 'weight' | 'dryWeight') => round(sum(entries.map((entry) => entry[field])), 2)
    // Any status but 'filling' becomes 'full'. The first and last fills give the start and full
    // dates, so the fills must stand in order of date.
    records[`${SCRAP_COMPARTMENTS}/${compartment}`] = {
      status: bin.status === 'filling' ? 'filling' : 'full',
      startDate: entries[0]!.date,
      fullDate: bin.status === 'filling' ? null : last.date,
      totalWeight: total('weight'),
      totalDry: total('dryWeight'),
      factory: FACTORY,
      updatedAt: last.createdAt,
      updatedBy: 'sanxuat',
    } satisfies ScrapCompartment
  }
  return records
}

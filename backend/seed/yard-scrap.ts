// What lies in the compartments of the sample factory that works scrap latex, from the season's trucks.
import type { Backend } from '#backend/services'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { SCRAP_COMPARTMENTS, SCRAP_ENTRIES, type ScrapCompartment, type ScrapEntry } from '#records/scrap-storage'
import { SanxuatFactories } from '#sanxuat/page'
import { kindOf, scrapTrucks, truckTotals } from '#sanxuat/reception/core/scrap-storage'
import { addDays, instantOf, today } from '#utils/dates'
import { round } from '#utils/numbers'
import type { SampleRecords } from './index'

const FACTORY = 'A4'
const DAYS = 8

export function sample({ documents }: Backend): SampleRecords {
  const records: SampleRecords = {}
  const compartments = new Map<string, ScrapCompartment>()
  // Oldest day first: the compartments below keep their first start date and add up from day to
  // day.
  for (let ago = DAYS; ago > 0; ago--) {
    const date = addDays(today(), -ago)
    const found = documents.list<HarvestRecord>(HARVEST, { where: [['importDate', '==', date]] })
    const trucks = scrapTrucks(
      found.map(({ id, data }) => ({ ...data, id })),
      (record) => SanxuatFactories.harvestAreaMatches(record, FACTORY),
    )
    for (const miscType of ['chen', 'day'] as const) {
      const { column, target } = kindOf(miscType)
      // The last trucks of yesterday wait for somebody to enter them.
      const own = trucks.filter(({ fresh }) => fresh[column] > 0).slice(0, ago === 1 ? -2 : undefined)
      const { weight, drcPercent, dryWeight } = truckTotals(own, column)
      // Nothing delivered means no entry and an untouched compartment. Yesterday this also happens
      // with two trucks or fewer, since the last two are left out.
      if (!weight) continue
      // `day` goes to compartment 3. `chen` fills 1 while `ago` is 8 to 5, then 2 from 4 to 1.
      const compartment = miscType === 'day' ? '3' : ago > DAYS / 2 ? '1' : '2'
      const at = instantOf(`${date} 15:30`)
      // One entry for each day and kind, so the key is unique. Receipts and vehicles are kept both
      // as lists and as joined text, from the same trucks in the same order.
      records[`${SCRAP_ENTRIES}/${date}-${miscType}`] = {
        compartment,
        date,
        sourceReceipts: own.map(({ ticket }) => ticket),
        sourceReceipt: own.map(({ ticket }) => ticket).join(', '),
        vehicleNos: own.map(({ vehicleNo }) => vehicleNo),
        vehicleNo: own.map(({ vehicleNo }) => vehicleNo).join(', '),
        miscType,
        weight,
        drcPercent: drcPercent ?? 0,
        dryWeight: dryWeight ?? 0,
        targetProduct: target,
        factory: FACTORY,
        createdAt: at,
        createdBy: 'sanxuat',
      } satisfies ScrapEntry
      const before = compartments.get(compartment)
      // Replaces the state after each entry: the start stays that of the first one, weights are
      // added to the earlier sums, and a missing dry weight counts as 0. Compartment 1 is marked
      // full from its first entry, but its `fullDate` moves on to the last.
      compartments.set(compartment, {
        status: compartment === '1' ? 'full' : 'filling',
        startDate: before?.startDate ?? date,
        fullDate: compartment === '1' ? date : null,
        totalWeight: round((before?.totalWeight ?? 0) + weight, 2),
        totalDry: round((before?.totalDry ?? 0) + (dryWeight ?? 0), 2),
        factory: FACTORY,
        updatedAt: at,
        updatedBy: 'sanxuat',
      })
    }
  }
  // Written after all days, so each compartment appears once, with its final sums.
  for (const [name, compartment] of compartments) records[`${SCRAP_COMPARTMENTS}/${name}`] = compartment
  return records
}

// Trucks that a factory weighed without the weighbridge's system: their typed slips stand beside its records, and give way to
// the record that it has of the same load.
import { areaOf } from '#eudr/blending/core/tanks'
import { FACTORY_RECEIPTS, type FactoryReceipt } from '#records/factory-receipts'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { receiptsOf, typedAt, weightsByKind } from '#sanxuat/reception/core/receipts'
import { isDocumentId } from '#utils/text'

type Stored<Data> = Partial<Data> & { id: string }

/** As the weighbridge would have it. What no team of the company has sent was bought. */
export const asWeighed = ({ id, date = '', team, factory, ...slip }: Stored<FactoryReceipt>) => ({
  id,
  importDate: date,
  month: date.slice(0, 7),
  source: team ? ('WEX' as const) : ('WEX_PURCHASE' as const),
  wexDvcs: areaOf(factory),
  soXe: slip.vehicleNo,
  donVi: slip.plantation,
  soCt: slip.receiptNo,
  byHand: true,
  drc: slip.drcPercent,
  ...weightsByKind(slip),
})

/** What was weighed of a truck, whoever wrote it down. */
export function weighRecord(get: (path: string) => unknown, id = ''): HarvestRecord | undefined {
  if (!isDocumentId(id)) return undefined
  const slip = get(`${FACTORY_RECEIPTS}/${id}`) as FactoryReceipt | null
  return (get(`${HARVEST}/${id}`) as HarvestRecord | null) ?? (slip ? asWeighed({ ...slip, id }) : undefined)
}

/**
 * Of one day: the weighbridge's records of loads that were typed in, by the slips' ids. Purchases are among them. Of two slips
 * for one load it is the first one's.
 */
export function ticketsOf(harvest: readonly Stored<HarvestRecord>[], slips: readonly Stored<FactoryReceipt>[]) {
  const weighed = harvest.map((record) => ({ ...record, source: 'WEX' as const }))
  const inOrder = [...slips].sort((a, b) => Number(!a.ticket) - Number(!b.ticket) || typedAt(a) - typedAt(b))
  const list = receiptsOf('', weighed, inOrder, () => true)
  return new Map(list.flatMap(({ id, weighedAs }) => (weighedAs ? [[id, list[weighedAs - 1]!.id] as const] : [])))
}

/** All that was weighed on some days; of what was typed in the weighbridge's record, once it has come. */
export function withSlips(harvest: readonly Stored<HarvestRecord>[], slips: readonly Stored<FactoryReceipt>[]) {
  /** The DRC that was typed, by ticket. */
  const known = new Map<string, number>()
  const typed = [...new Set(slips.map(({ date }) => date))].flatMap((day) => {
    const ofDay = slips.filter(({ date }) => date === day)
    const tickets = ticketsOf(
      harvest.filter(({ importDate }) => importDate === day),
      ofDay,
    )
    for (const { id, materialType, drcPercent } of ofDay) {
      const ticket = tickets.get(id)
      if (ticket) known.set(ticket, (materialType !== 'misc' && drcPercent) || known.get(ticket) || 0)
    }
    return ofDay.filter(({ id }) => !tickets.has(id)).map(asWeighed)
  })
  // Its ticket comes before the laboratory has tested it.
  const now = (record: Stored<HarvestRecord>) =>
    known.has(record.id) ? { ...record, byHand: true, drc: record.drc || known.get(record.id) } : record
  return [...harvest.map(now), ...typed]
}

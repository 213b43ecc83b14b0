// Accepted harvest added up by day and delivering unit: the server's summary and the pages' own sums are the same.
import type { HarvestRecord } from '#records/harvest'
import { kgOf } from './yield-factors'

/** Kg, fresh and dry. */
export interface HarvestBucket {
  /** Field latex; its fresh weight counts only together with a dry one. */
  mn: number
  qkn: number
  chenF: number
  chenQ: number
  dayF: number
  dayQ: number
  dongF: number
  dongQ: number
  /** All dry rubber. */
  t: number
}
/** Day → unit as Wex names it → sums. */
export type HarvestDays = Record<string, Record<string, HarvestBucket>>

/** The unit under which all purchases stand, and the one for records without a unit. */
export const PURCHASES_UNIT = '__tm'
export const NO_UNIT = 'Khác'

export function harvestDays(records: Iterable<Partial<HarvestRecord>>): HarvestDays {
  const days: HarvestDays = {}
  for (const record of records) {
    if (!record.importDate || record.replaced) continue
    const unit = record.source === 'WEX_PURCHASE' ? PURCHASES_UNIT : record.donVi || NO_UNIT
    const units = (days[record.importDate] ??= Object.create(null) as Record<string, HarvestBucket>)
    const sums = (units[unit] ??= { mn: 0, qkn: 0, chenF: 0, chenQ: 0, dayF: 0, dayQ: 0, dongF: 0, dongQ: 0, t: 0 })
    const dryLatex = kgOf(record.qkMuNuoc)
    if (dryLatex > 0) sums.mn += kgOf(record.muNuoc)
    sums.qkn += dryLatex
    sums.chenF += kgOf(record.muChen)
    sums.chenQ += kgOf(record.qkMuChen)
    sums.dayF += kgOf(record.muDay)
    sums.dayQ += kgOf(record.qkMuDay)
    sums.dongF += kgOf(record.muDong)
    sums.dongQ += kgOf(record.qkMuDong)
    sums.t += kgOf(record.tongQKho)
  }
  return days
}

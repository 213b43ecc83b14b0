// The server's functions for harvest and yield, as pages call them. Each refuses who has no right, whatever the page shows.
import { auth } from '#utils/server/backend'
import { callFunction, postFunction } from '#utils/server/functions'
import { settings } from '#utils/settings'
import type { HarvestDays } from './core/harvest-days'
import type { LotYield, PointField, Unallocated } from './core/yield-allocate'

async function signedIn<Answer>(call: () => Promise<Answer>) {
  if (!auth.currentUser) throw new Error('Chưa đăng nhập')
  return call()
}
const call = <Answer>(name: string, data: object) =>
  signedIn(() => callFunction<Answer>(name, data, settings.plainRegion))
async function post<Answer>(name: string, data: object) {
  const answer = await signedIn(() => postFunction<Answer & { success: boolean; error?: string }>(name, data))
  if (!answer.success) throw new Error(answer.error || 'Máy chủ không trả lời')
  return answer
}

// ---- yield

/** The yield of any days, computed now and stored nowhere. */
export interface YieldByLot {
  lots: LotYield[]
  unallocList: Unallocated[]
  /** Dry kg: left over, accepted in all, and on trucks that wait for a TSC. */
  unalloc: number
  official: number
  choTsc: number
  hesoTsc: number
  dem: { weighings: number; harvest: number; deliveries: number }
  /** By team and reception point, joined by a bar. */
  fieldByTo: Record<string, PointField>
}
/** `cutoff` is the cycle start, '' for none. */
export const yieldByLot = (from: string, to: string, cutoff = '') =>
  post<YieldByLot>('sanluongYieldByLot', { from, to, cutoff })

/** Numbers of documents written, records read, and rows removed because their panel has gone to somebody else. */
export interface Recomputed {
  lotCount: number
  wpCount: number
  dailyCount: number
  weighings: number
  harvest: number
  cleaned: number
}
/** Builds the yield tables of the year anew, up to yesterday. For administrators; may take a minute. */
export const recomputeYield = () => post<Recomputed>('recomputeLoYieldNow', {})

/** Worker, panel, team, point, weighings; dry kg of latex, cup lump, coagulum, scrap, and in all. */
export type ReturnedRow = [string, string, string, string, number, number, number, number, number, number]
/** What workers got back for their panels in a period; `docs` counts the documents behind it. */
export const returnedByWorker = (from: string, to: string) =>
  call<{ rows: ReturnedRow[]; docs: number }>('sanluongQuiTraCN', { from, to })

// ---- accepted harvest

/** The first months of a year, added up by day and unit. `force`: not an answer that was kept. */
export const harvestSummary = (year: number, monthsCount: number, force = false) =>
  call<{ days: HarvestDays }>('sanluongHarvestSummary', { year, monthsCount, force })

export interface HarvestImport {
  /** "ALL", an area "A01" or "A02", or a factory "A1" to "A4". */
  dvcs: string
  /** First and last day. */
  ngay1: string
  ngay2: string
  /** Records whose ticket no longer stands in Wex are removed. */
  clearExisting?: boolean
}
export interface HarvestImported {
  success: boolean
  message: string
  /** Records that the days now hold from Wex: accepted, and purchased. */
  harvestImported: number
  purchaseImported: number
  /** Days that stay as they are: Wex has lost all their tickets. */
  daysKept?: number
}
/** Brings the days of the outside weighbridge system Wex up to date; once more changes nothing. */
export const importHarvest = (range: HarvestImport) => call<HarvestImported>('syncWexHarvestData', range)

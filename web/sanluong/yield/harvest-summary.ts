// Accepted harvest of a year's first months, by day and unit: from the server's summary, or added up here from the records
// when the server's function fails. Kept for some minutes.
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { recentAnswer, FIVE_MINUTES } from '#sanluong/memo'
import { lastDay } from '#utils/dates'
import { collection, db, getDocsFromServer, query, where } from '#utils/db'
import { harvestDays, type HarvestDays } from './core/harvest-days'
import { harvestSummary } from './yield-server'

export interface HarvestYear {
  days: HarvestDays
  source: 'server' | 'harvestData'
}

async function addedUp(year: number, months: number): Promise<HarvestYear> {
  const last = lastDay(`${year}-${String(months).padStart(2, '0')}`)
  const days = [where('importDate', '>=', `${year}-01-01`), where('importDate', '<=', last)]
  const { docs } = await getDocsFromServer(query(collection(db, HARVEST), ...days))
  return { days: harvestDays(docs.map((found) => found.data() as HarvestRecord)), source: 'harvestData' }
}

/** `force`: the server adds up anew. */
export const harvestYear = (year: number, months: number, force = false): Promise<HarvestYear> =>
  recentAnswer(`hsum|${year}|${months}`, force ? 0 : FIVE_MINUTES, async () => {
    try {
      const { days } = await harvestSummary(year, months, force)
      if (days) return { days, source: 'server' }
    } catch (error) {
      console.warn('[sanluongHarvestSummary]', error)
    }
    return addedUp(year, months)
  })

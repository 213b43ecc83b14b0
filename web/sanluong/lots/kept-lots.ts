import '#eudr/plots/plots' // the page's `getPlots` asks it by name
import type { GardenContext } from '#sanluong/context'
import { generation } from '#sanluong/page'
import { onChanged } from '#utils/news'
import { type MergedLot, mergedLots } from './core/merged-lots'

let mapChanges = 0
onChanged('plots', () => mapChanges++)

/** Something made of all lots of catalog and map: `const lots = keptLots(page, listed)`; made anew when they have changed. */
export function keptLots<Made>(
  page: Pick<GardenContext, 'getLos' | 'getPlots' | 'loKey'>,
  make: (lots: ReadonlyMap<string, MergedLot>) => Made,
) {
  let state = ''
  let made: Made
  return () => {
    const [lots, plots] = [page.getLos(), page.getPlots()]
    const now = [generation, mapChanges, lots.length, plots.length].join('/')
    if (now !== state) {
      state = now
      made = make(mergedLots(lots, plots, page.loKey))
    }
    return made
  }
}

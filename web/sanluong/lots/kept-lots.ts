import '#eudr/plots/plots' // the page's `getPlots` asks it by name
import { _loKeyOf } from '#sanluong/core/lot-key'
import { getPlots, generation, LOS } from '#sanluong/page'
import { onChanged } from '#utils/news'
import { type MergedLot, mergedLots } from './core/merged-lots'

let mapChanges = 0
onChanged('plots', () => mapChanges++)

/** Something made of all lots of catalog and map: `const lots = keptLots(listed)`; made anew when they have changed. */
export function keptLots<Made>(make: (lots: ReadonlyMap<string, MergedLot>) => Made) {
  let state = ''
  let made: Made
  return () => {
    const plots = getPlots()
    const now = [generation, mapChanges, LOS.length, plots.length].join('/')
    if (now !== state) {
      state = now
      made = make(mergedLots(LOS, plots, _loKeyOf))
    }
    return made
  }
}

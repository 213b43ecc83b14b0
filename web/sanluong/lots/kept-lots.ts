import '#eudr/plots/plots' // the page's `getPlots` asks it by name
import { lotKeyOf } from '#sanluong/core/lot-key'
import { getPlots, catalogVersion, LOS } from '#sanluong/page'
import { onChanged } from '#utils/news'
import { type MergedLot, mergedLots } from './core/merged-lots'

let mapChanges = 0
onChanged('plots', () => mapChanges++)

let state = ''
let merged: ReadonlyMap<string, MergedLot>
/** One for all tabs: putting it together holds up a phone. */
function lotsNow() {
  const plots = getPlots()
  const now = [catalogVersion, mapChanges, LOS.length, plots.length].join('/')
  if (now !== state) {
    state = now
    merged = mergedLots(LOS, plots, lotKeyOf)
  }
  return merged
}

/** Something made of all lots of catalog and map: `const lots = keptLots(listed)`; made anew when they have changed. */
export function keptLots<Made>(make: (lots: ReadonlyMap<string, MergedLot>) => Made) {
  let from: ReadonlyMap<string, MergedLot> | undefined
  let made: Made
  return () => {
    const lots = lotsNow()
    if (lots !== from) {
      from = lots
      made = make(lots)
    }
    return made
  }
}

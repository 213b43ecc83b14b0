// Where latex comes from, as a choice: the teams of the garden map; without a map the gardens of other owners.
import type { Choice } from '#components/choices'
import { compareText } from '#utils/text'
import { mapPlots } from './company-plots'
import { gardens } from './supplier-gardens'

export const squads = () => [...new Set(mapPlots.map(({ squad }) => squad).filter(Boolean))].sort(compareText)

/** With the chosen one, also when it is in neither list. */
export function gardenChoices(chosen = ''): Choice[] {
  const list = squads().map((squad) => ({ value: squad, label: `Đội ${squad}` }))
  if (!list.length)
    list.push(...gardens.map(({ id, code, ownerName }) => ({ value: id, label: `${code} - ${ownerName}` })))
  return chosen && !list.some(({ value }) => value === chosen) ? [...list, { value: chosen, label: chosen }] : list
}

// Where latex comes from, as a choice: the company's teams; without a garden map also the gardens of other owners.
import type { Choice } from '#components/choices'
import { teamOfUnit } from '#sanluong/core/unit-team'
import { compareText } from '#utils/text'
import { mapPlots, teamNames } from './company-plots'
import { gardens } from './supplier-gardens'

/** By the map's names, which their lots bear; a new team has none there yet. */
function squads() {
  const onMap = [...new Set(mapPlots.map(({ squad }) => squad).filter(Boolean))]
  const others = teamNames.filter((ten_doi) => !onMap.some((squad) => teamOfUnit(squad, [{ ten_doi }])))
  return [...onMap, ...others].sort(compareText)
}

/** With the chosen one, also when it is in neither list. */
export function gardenChoices(chosen = ''): Choice[] {
  const list = squads().map((squad) => ({ value: squad, label: `Đội ${squad}` }))
  if (!mapPlots.length)
    list.push(...gardens.map(({ id, code, ownerName }) => ({ value: id, label: `${code} - ${ownerName}` })))
  return chosen && !list.some(({ value }) => value === chosen) ? [...list, { value: chosen, label: chosen }] : list
}

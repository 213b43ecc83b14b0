// Ways into a tab with something chosen there: from the map, the dossier and the lists.
import { drawNow, redraw } from '#components/screens'
import { modules } from '#utils/modules'
import { callTab, switchTab } from './frame'

/** Fills a field of a tab as the person would; a choice that the list does not offer is left out. */
function choose(id: string, value: string) {
  const field = document.getElementById(id) as HTMLInputElement | HTMLSelectElement | null
  if (!field) return
  const isList = field instanceof HTMLSelectElement
  if (isList && ![...field.options].some((option) => option.value === value)) return
  field.value = value
  field.dispatchEvent(new Event(isList ? 'change' : 'input', { bubbles: true }))
  drawNow()
}

/** The lot catalog, searched for a code or name. */
export async function openCatalogLot(search: string) {
  await switchTab('lo')
  choose('loSearch', search)
  redraw()
}

/** The tapping panels of a lot. */
export async function openLotPanels(code: string) {
  await switchTab('phancao')
  choose('pcFilterDoi', '')
  choose('pcFilterLo', code)
  redraw()
}

export const openNewAlert = (code: string, name?: string) => callTab('alert', 'openAlertForm', code, name)
export const openAlert = (id: string) => callTab('alert', 'openAlertDetail', id)

/** Brings the map to the front and the lot into view. */
export async function showOnMap(code: string) {
  await switchTab('map')
  if (modules.goLoMap) modules.goLoMap(code)
  else modules.SanluongMap?.focusPlot(code)
}

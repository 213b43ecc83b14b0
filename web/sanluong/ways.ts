// Ways into a tab with something chosen there: from the map, the dossier and the lists.
import { showAlert } from '#components/dialog'
import { drawNow, redraw } from '#components/screens'
import { SanluongMap } from '#sanluong/map/lot-map'
import { mapReady } from '#sanluong/map/map-layers'
import { loadLoYield } from '#sanluong/yield/lot-yield'
import { modules, publish } from '#utils/modules'
import { callTab, frame, switchTab } from '#sanluong/frame'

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

let looking = 0
const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))

/** Brings the map to the front and the lot into view. */
export async function goLoMap(code: string) {
  const mine = ++looking
  await switchTab('map')
  void loadLoYield()
  try {
    // A slow network is no missing boundary; the map itself tells of a failure.
    await frame.readyFor()
    await mapReady
    await modules.EudrPlots?.ensureLoaded()
  } catch {
    return
  }
  await pause(250)
  for (let tries = 15; tries; tries--) {
    if (mine !== looking || frame.tab !== 'map' || SanluongMap.focusPlot(code)) return
    await pause(300) // the lots are still being drawn
  }
  await showAlert(`Lô "${code}" chưa có ranh giới trên bản đồ (GeoJSON) để hiển thị.`)
}

publish({ goLoMap })

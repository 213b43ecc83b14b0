// `SanluongMap`: the map of the garden page, on which every other layer draws.
import { onChanged } from '#utils/news'
import './map.css'
import type { LotMap, MapCallbacks } from './map-layers'
import { publish } from '#utils/modules'
import { clearDraw, startDraw } from './map-area'
import { toggleLegend } from './map-legend'
import * as lots from './map-lots'
import {
  hasThuaOutlines,
  resetThuaOutlines,
  setCumOutlines,
  setDoiOutlines,
  setThuaOutlines,
  tidyLabels,
} from './map-outlines'
import { dinhVi } from './map-position'
import { setRanhDuAn } from './map-projects'

export { isFollowing } from './map-position'
export { areClustersOutlined, areTeamsOutlined } from './map-outlines'
/**
 * A function, so that callers get the trouble of the moment and not that at loading.
 */
export const mapTrouble = () => lots.lotsTrouble
export const shownBaseLayer = () => lots.theMap()?.base ?? 'satellite'

const invalidate = () => lots.theMap()?.measure()
/**
 * The first drawing while it runs: a second `init` before the map exists doesn't start another. It
 * is cleared on failure too, so a later `init` can try again.
 */
let begun: Promise<void> | undefined

export const SanluongMap: LotMap = {
  init(callbacks: MapCallbacks) {
    // Callbacks left out or undefined keep the answer that was set before.
    for (const [name, callback] of Object.entries(callbacks))
      if (callback) Object.assign(lots.pageAnswers, { [name]: callback })
    // A map that is already there is only measured again, a moment later, and not drawn anew.
    if (lots.theMap()) setTimeout(invalidate, 60)
    else begun ??= lots.render().finally(() => (begun = undefined))
  },
  render: lots.render,
  refresh: lots.refresh,
  invalidate,
  getMap: () => lots.theMap()?.map ?? null,
  toggleLayer: lots.toggleLayer,
  fitBounds: lots.fitBounds,
  fitPlots: lots.fitPlots,
  focusPlot: lots.focusPlot,
  refreshPopup: lots.refreshPopup,
  setColorMode: lots.setColorMode,
  setTheme: lots.setTheme,
  setPopupExtra: lots.setPopupExtra,
  setNhanLo: lots.setNhanLo,
  highlightLots: lots.highlightLots,
  toggleLegend,
  dinhVi,
  toggleFullscreen() {
    const box = document.getElementById('slMapBox') ?? document.getElementById('slMapWrap')
    box?.classList.toggle('sl-map-fullscreen')
    // The class changes the size of the box, so measuring waits a little, and the labels are
    // tidied after it.
    setTimeout(() => {
      invalidate()
      tidyLabels()
    }, 160)
  },
  loTaiDiem: lots.loTaiDiem,
  setDoiOutlines,
  setCumOutlines,
  setRanhDuAn,
  setThuaOutlines,
  hasThuaOutlines,
  resetThuaOutlines,
  startDraw,
  clearDraw,
}

// Lots and alerts change what is drawn, so they refresh the map; new yield figures ask only for
// the popup again.
onChanged('gardenLots', () => SanluongMap.refresh())
onChanged('gardenAlerts', () => SanluongMap.refresh())
onChanged('lotYield', () => SanluongMap.refreshPopup())
onChanged('landTitles', () => SanluongMap.resetThuaOutlines())

publish({ SanluongMap })

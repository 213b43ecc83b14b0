// The map of the GPS tab: base layers, lots, sites, full screen, and the first view.
import { html } from 'lit-html'
import { type MapBase, openMap } from '#components/pictures/map'
import { placeBeside } from '#components/page/mount'
import { drawNow, redraw } from '#components/screens'
import { TruSo } from '#components/pictures/sites'
import { isCompanyAdmin, isAuditor, myRecord } from '#diemdanh/page'
import { db } from '#utils/db'
import type { Outline } from '#utils/map/geo'
import { readGardenMap } from '#utils/map/garden-map'
import { modules, publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { breathe } from '#utils/page/slices'
import { FIRST_ZOOM, LABEL_ZOOM } from './constants'
import { searchable } from '#diemdanh/place/core/lots'
import { gardenLots, type SearchedLot } from '#diemdanh/place/lots'
import { gps, type MapFeature } from './map-state'
import { updateMapMarkers } from './markers'
import { focus, ownPlace } from './state'
import { loadWorkZones } from './zones'

/** The cover goes when the first pictures are there, and without a network after so many ms. */
const LONGEST_COVER = 2000
export const mapCover = { on: true }

/** Streets end one step earlier than the pictures. */
const deepest = (base: MapBase) => (base === 'osm' ? 19 : LABEL_ZOOM)

let making: Promise<void> | undefined
export const initGpsMap = () => {
  making ??= makeMap().catch((error) => {
    console.error('[gps]', error)
    making = undefined
  })
  return making
}

async function makeMap() {
  const box = document.getElementById('gpsMap')
  if (!box || gps.map) return
  const holder = await openMap(box, { bare: true, zoom: FIRST_ZOOM, maxZoom: LABEL_ZOOM })
  const { map, L } = holder
  Object.assign(gps, { holder, map, L })
  map.on('zoomend', () => focus.id || updateMapMarkers())
  if (!modules.__ddTruSo)
    publish({
      __ddTruSo: TruSo.ganLeaflet({
        db: () => db,
        getMap: () => gps.map,
        btnId: 'gpsTruSoBtn',
        canEdit: () => isCompanyAdmin() && !isAuditor(),
        me: () => myRecord(),
        key: 'dd',
        nhanNut: false,
      }),
    })
  setTimeout(uncover, LONGEST_COVER)
  map.eachLayer((layer) => void layer.once('load', uncover))
  await breathe()
  await loadGpsGeoJsonFromStorage()
  updateMapMarkers()
  const own = ownPlace()
  if (!gps.lots?.paths.size && own) map.setView([own.latitude, own.longitude], 15)
}

function uncover() {
  mapCover.on = false
  redraw()
}

export function toggleGpsMapLayer(base: MapBase) {
  if (!gps.holder || !gps.map) return
  gps.holder.showBase(base)
  gps.base = base
  gps.map.setMaxZoom(deepest(base))
  gps.lots?.group.bringToFront()
  redraw()
}

/** The same lots as everywhere on the page, unless the device has no map yet, or no room for it. */
async function lotsHere() {
  if (gardenLots().length) return gardenLots()
  const { features } = await readGardenMap()
  return gardenLots().length ? gardenLots() : searchable(features)
}

/** True when there are lots to draw. Without a map of the garden the ground stays plain. */
async function loadGpsGeoJsonFromStorage() {
  try {
    const lots = await lotsHere()
    if (lots.length) await displayGpsGeoJson(lots)
    return !!lots.length
  } catch (error) {
    console.error('[gps]', error)
    return false
  }
}

/** The map came late, or it was corrected: without it everybody would stand outside of the lots. */
onChanged('gardenMap', async () => {
  if (!gps.map || !(await loadGpsGeoJsonFromStorage())) return
  await loadWorkZones()
  updateMapMarkers()
})

async function displayGpsGeoJson(found: readonly SearchedLot[]) {
  const lots = found.map((lot) => ({ ...lot, geometry: lot.feature.geometry as Outline }))
  const titles = new Map(lots.map((lot) => [lot as MapFeature, lot.name || lot.code]))
  const details = new Map(lots.map((lot) => [lot as MapFeature, lot]))
  const before = gps.lots
  gps.lots = await gps.holder!.drawMany<MapFeature>(lots, {
    style: () => ({ color: '#15803d', weight: 1, fillColor: '#22c55e', fillOpacity: 0.12 }),
    label: (lot) => titles.get(lot),
    labelFrom: LABEL_ZOOM,
    popup: (lot) => {
      const { code, name, farm } = details.get(lot)!
      return html`<strong>🌿 ${name || code || 'Lô'}</strong>
        <div>${[name && code !== name && code, farm].filter(Boolean).join(' · ')}</div>`
    },
  })
  before?.remove()
}

// ---- full screen

/** The page's own form, for browsers that cannot show one element alone. */
export const pageFullscreen = { full: false }
const wrapper = () => document.getElementById('gpsMapWrapper')!
export const isFull = () => pageFullscreen.full || !!document.fullscreenElement

function sized() {
  ;(isFull() ? wrapper() : document.body).append(placeBeside('toasts')) // messages are seen there, too
  drawNow()
  gps.holder?.measure()
}
function setOwnForm(full: boolean) {
  pageFullscreen.full = full
  document.body.style.overflow = full ? 'hidden' : ''
  sized()
}

/** Dialogs stand beside the page: whoever opens one calls this first. */
export async function leaveFullscreen() {
  if (isFull()) await toggleGpsFullscreen()
}

export async function toggleGpsFullscreen() {
  if (document.fullscreenElement) return document.exitFullscreen()
  if (pageFullscreen.full) return setOwnForm(false)
  try {
    await wrapper().requestFullscreen()
    sized()
  } catch (error) {
    console.warn('[gps]', error)
    setOwnForm(true)
  }
}
document.addEventListener('fullscreenchange', () => document.fullscreenElement || setOwnForm(false))

publish({ initGpsMap, toggleGpsMapLayer, toggleGpsFullscreen, loadGpsGeoJsonFromStorage })
declare module '#utils/modules' {
  interface Modules {
    __ddTruSo: ReturnType<typeof TruSo.ganLeaflet>
  }
}

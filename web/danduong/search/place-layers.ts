// Reception points and company sites on the map, each with its popup, and the way to one of them.
import { html } from 'lit-html'
import type { ExpressionSpecification } from 'maplibre-gl'
import { redraw } from '#components/screens'
import { startNavigation } from '#danduong/guide'
import { colourOfTeam } from '#danduong/map/lots'
import { mapFeature, LAYERS_WITH_TAPS, setSource, styleChanged, mapTaps } from '#danduong/map/map'
import { menuActions, menuStates } from '#danduong/menu/menu'
import { page } from '#danduong/page'
import type { Lot, LngLat } from '#danduong/routing/route'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { KIEU } from '#utils/map/known-sites'
import { publish } from '#utils/modules'
import { diTuDay, putPin } from './destination'
import { places, placesChanged } from './place-store'
import { placeTitle, pointLot, siteLot } from './places'
import { openPopup } from './popups'
import { hideResults } from './found'

/**
 * Draws reception points and company sites as coloured circles with names, opens a popup when a
 * circle is tapped, and leads the driver to the chosen place. Each kind is described by a `Layer`
 * object and one `draw` serves both: it asks the object for its marks, hands them to the map's
 * source, and adds the style layers if that source is new. Redraws come from changed place lists,
 * a changed map style and the menu switch, whose state is kept on the device. `startPlaceLayers`
 * has to run once to connect these.
 */
const SHOWN = 'ddDiemGiaoHien'
const SITE = '#14532d'
let _dgHien = deviceText(SHOWN) === '1'

interface Mark {
  id: string
  nhan: string
  mau: string
  lng: number
  lat: number
}
interface Layer {
  source: 'diem-giao' | 'tru-so'
  marks: () => Mark[]
  /** Zoom and size, twice: of the circle, of its name. */
  circle: number[]
  /**
   * Its first number is also the lowest zoom at which names appear, so [11.5, 11, 15, 13.5] shows
   * none below zoom 11.5.
   */
  text: number[]
  ring: number
  halo: number
  visible: () => boolean
  open: (id: string, at: LngLat) => void
}
/**
 * Takes pairs of zoom and value. With [10, 5, 15, 9] a circle has radius 5 up to zoom 10, 7 at
 * zoom 12.5 and 9 from zoom 15 on.
 */
const byZoom = (...steps: number[]): ExpressionSpecification => ['interpolate', ['linear'], ['zoom'], ...steps]

const points: Layer = {
  source: 'diem-giao',
  marks: () => places._diemGiao.map((one) => ({ ...one, nhan: placeTitle(one), mau: colourOfTeam(one.doi) })),
  circle: [10, 5, 15, 9],
  text: [11.5, 11, 15, 13.5],
  ring: 2.5,
  halo: 2.2,
  visible: () => _dgHien,
  open(id, at) {
    // Looked up at the moment of the tap, since the list may have been replaced after the circle
    // was drawn; a place that is gone opens nothing.
    const found = places._diemGiao.find((one) => one.id === id)
    if (found) placePopup(at, 'Điểm tiếp nhận', placeTitle(found), () => diToiDiemGiao(id))
  },
}
const sites: Layer = {
  source: 'tru-so',
  marks: () =>
    places._truSo.map(({ id, ten, loai, lng, lat }) => ({ id, nhan: ten, mau: KIEU[loai]?.mau ?? SITE, lng, lat })),
  circle: [9, 6, 15, 11],
  text: [9, 11, 15, 14],
  ring: 3,
  halo: 2.4,
  visible: () => true,
  open(id, at) {
    const found = places._truSo.find((one) => one.id === id)
    // A missing site and an unknown `loai` both end in `{}`, so the defaults of the destructuring
    // apply.
    const { icon = '🏢', ten = 'Trụ sở' } = (found && KIEU[found.loai]) ?? {}
    if (found) placePopup(at, `${icon} ${ten}`, found.ten, () => diToiTruSo(id))
  },
}

/**
 * `at` is longitude first, as the map wants it, while `diTuDay` takes latitude first; hence
 * `at[1], at[0]`.
 */
const placePopup = (at: LngLat, caption: string, name: string, go: () => void) =>
  openPopup(
    at,
    html`<div class="dd-lot">
      <div class="text-secondary">${caption}</div>
      <h2 class="h5">${name}</h2>
      <button type="button" class="btn btn-primary w-100" @click=${go}>🧭 Dẫn đường đến đây</button>
      <button type="button" class="btn btn-outline-secondary w-100" @click=${() => diTuDay(at[1], at[0], name)}>
        📍 Đi từ đây (đến điểm khác)
      </button>
    </div>`,
  )

/**
 * One pending retry for each source, so that repeated calls during loading do not pile up timers.
 */
const waiting: Partial<Record<Layer['source'], ReturnType<typeof setTimeout>>> = {}
const listening = new Set<string>()

function draw(layer: Layer) {
  const { map } = page
  const { source, marks, circle, text, ring, halo, visible, open } = layer
  if (!map) return
  clearTimeout(waiting[source])
  // Without style layers or the `lots` source the map is not ready for these layers, so the same
  // drawing is tried again after half a second. A direct call in between replaces the pending one.
  if (!map.getStyle()?.layers?.length || !map.getSource('lots')) {
    waiting[source] = setTimeout(() => draw(layer), 500)
    return
  }
  try {
    const drawn = marks()
    const data: GeoJSON.FeatureCollection = {
      type: 'FeatureCollection',
      features: drawn.map(({ id, nhan, mau, lng, lat }) =>
        mapFeature({ type: 'Point', coordinates: [lng, lat] }, { id, nhan, mau }),
      ),
    }
    const isNew = setSource(source, data)
    const visibility = visible() ? 'visible' : 'none'
    const [dots, names] = [`${source}-cham`, `${source}-nhan`]
    // The two layers were added together with the source, so a known source needs only its new
    // data and the visibility.
    if (!isNew) {
      for (const id of [dots, names]) map.setLayoutProperty(id, 'visibility', visibility)
      return
    }
    map.addLayer({
      id: dots,
      type: 'circle',
      source,
      layout: { visibility },
      paint: {
        'circle-radius': byZoom(...circle),
        'circle-color': ['get', 'mau'],
        'circle-stroke-color': '#fff',
        'circle-stroke-width': ring,
      },
    })
    map.addLayer({
      id: names,
      type: 'symbol',
      source,
      minzoom: text[0]!,
      layout: {
        visibility,
        'text-field': ['get', 'nhan'],
        'text-size': byZoom(...text),
        'text-font': ['Arial'],
        'text-offset': [0, 1.3],
        'text-anchor': 'top',
        // A thousand lot numbers are drawn later: they would leave no room.
        'text-allow-overlap': true,
        'text-ignore-placement': true,
      },
      paint: { 'text-color': '#fff', 'text-halo-color': ['get', 'mau'], 'text-halo-width': halo },
    })
    // Layers are added again after a change of style, but the tap handler must be registered once
    // only, or one tap would open the popup several times.
    if (listening.has(dots)) return // the map keeps them over a change of its style
    listening.add(dots)
    LAYERS_WITH_TAPS.add(dots)
    map.on('click', dots, ({ features, lngLat }) => {
      if (mapTaps.take) return
      const id = features?.[0]?.properties.id as string | undefined
      // The marks are computed anew, so the popup stands on the place itself and not where the
      // finger landed. The tapped position serves only if the mark has gone since.
      const mark = marks().find((one) => one.id === id)
      if (id) open(id, mark ? [mark.lng, mark.lat] : lngLat.toArray())
    })
  } catch (error) {
    console.warn(`[${source}]`, error)
  }
}
const _veDiemGiao = () => draw(points)
const _veTruSo = () => draw(sites)

/**
 * Keeps the choice on the device, redraws the reception points and refreshes the menu entry.
 * Company sites have no switch and are left alone.
 */
function _apDgHien() {
  keepOnDevice(SHOWN, _dgHien ? '1' : '0')
  _veDiemGiao()
  tell()
}
function tell() {
  // With 12 points the menu says "Đang hiện 12 điểm"; while the list is empty the number is left
  // out.
  const count = places._diemGiao.length
  const sub = _dgHien ? `Đang hiện${count ? ` ${count} điểm` : ''}` : 'Đang ẩn — bấm để hiện'
  menuStates.receptionPoints = { on: _dgHien, sub }
  redraw()
}
function toggleDiemGiao() {
  _dgHien = !_dgHien
  _apDgHien()
}

// ---- on the way there

function goTo(lot: Lot, colour: Parameters<typeof putPin>[1]) {
  // `_navTarget` is longitude first, unlike `center`. Both `siteLot` and `pointLot` fill it in,
  // which the `!` below relies on. The destination is set before navigation starts.
  page.currentPopup?.remove()
  hideResults()
  page.selectedLot = lot
  putPin(lot._navTarget!, colour)
  page.map?.flyTo({ center: lot._navTarget!, zoom: 15 })
  void startNavigation()
}
export function diToiTruSo(id: string) {
  const site = places._truSo.find((one) => one.id === id)
  if (site) goTo(siteLot(site), SITE)
}
export function diToiDiemGiao(id: string) {
  const point = places._diemGiao.find((one) => one.id === id)
  if (point) goTo(pointLot(point), '#EA4335')
}

/**
 * A second call would register the same handlers again. Nothing is drawn here, but `tell` runs at
 * once so that the menu has its entry before any list arrives.
 */
export function startPlaceLayers() {
  const drawBoth = () => {
    _veDiemGiao()
    _veTruSo()
  }
  placesChanged.push(drawBoth, tell)
  styleChanged.push(drawBoth)
  menuActions.receptionPoints = toggleDiemGiao
  tell()
}

publish({ _veDiemGiao, _veTruSo, _apDgHien, toggleDiemGiao, diToiTruSo, diToiDiemGiao })

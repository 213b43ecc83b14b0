// A map with its base layers and the outlines of lots. Only the pictures below come from the network.
import type * as Leaflet from 'leaflet'
import { html, nothing, render } from 'lit-html'
import { outlineParts, type Outline, type Point } from '#utils/map/geo'
import { settings } from '#utils/settings'
import { breathe } from '#utils/page/slices'

export type MapBase = 'satellite' | 'osm' | 'hybrid'

export interface MapHolder {
  L: typeof Leaflet
  /** For layers of one's own. */
  map: Leaflet.Map
  readonly base: MapBase
  /** Shows one base layer alone. */
  showBase: (base: MapBase) => void
  drawLots: <Lot extends { geometry?: Outline | null }>(lots: readonly Lot[], look: LotLook<Lot>) => LotLayer<Lot>
  /** The same for a thousand: the page answers meanwhile, and they are in view before they are drawn, which is done once. */
  drawMany: <Lot extends { geometry?: Outline | null }>(
    lots: readonly Lot[],
    look: LotLook<Lot>,
  ) => Promise<LotLayer<Lot>>
  /** The box has another size, or can be seen again. */
  measure: () => void
  remove: () => void
}

export interface LotLook<Lot> {
  /** Fill and line; asked again by `restyle`. */
  style: (lot: Lot) => Leaflet.PathOptions
  /** Plain text or a lit template; empty: none. */
  label?: (lot: Lot) => unknown
  labelClass?: string
  /** The zoom from which labels show. */
  labelFrom?: number | (() => number)
  onClick?: (lot: Lot, at: Point) => void
  /** A lit template; drawn when the lot is pressed. */
  popup?: (lot: Lot) => unknown
}

export interface LotLayer<Lot> {
  group: Leaflet.FeatureGroup
  /** The outline of a lot; lots without one are missing. */
  paths: Map<Lot, Leaflet.Polygon>
  restyle: () => void
  /** The labels read differently now. */
  relabel: () => void
  /** Brings these lots, or all, into view; false when there are none. */
  fit: (wanted?: (lot: Lot) => boolean, maxZoom?: number) => boolean
  remove: () => void
}

let library: Promise<typeof Leaflet> | undefined

export function loadMaps() {
  library ??= load().catch((error) => {
    library = undefined
    throw error
  })
  return library
}

async function load() {
  const [{ default: L }, icon, icon2, shadow] = await Promise.all([
    import('leaflet'),
    import('leaflet/dist/images/marker-icon.png'),
    import('leaflet/dist/images/marker-icon-2x.png'),
    import('leaflet/dist/images/marker-shadow.png'),
    import('leaflet/dist/leaflet.css'),
  ])
  delete (L.Icon.Default.prototype as { _getIconUrl?: unknown })._getIconUrl // it looks for the pictures beside its style sheet
  L.Icon.Default.mergeOptions({ iconUrl: icon.default, iconRetinaUrl: icon2.default, shadowUrl: shadow.default })
  await breathe() // a weak phone needs a tenth of a second to take it in, and as long for the first map
  return L
}

/** The closest pictures that there are. */
const PICTURES_END = 19

export interface MapOptions {
  base?: MapBase
  centre?: Point
  zoom?: number
  /** Neither zoom buttons nor the line that names the pictures' owners: the page shows them in its own way. */
  bare?: boolean
  /** Closer than the pictures are: they are enlarged. */
  maxZoom?: number
}

/** Opens a map in an element with a height: `<div ${mount((box) => { void openMap(box).then(…) })}></div>`. */
export async function openMap(box: HTMLElement, options: MapOptions = {}): Promise<MapHolder> {
  const L = await loadMaps()
  const { street, satellite } = settings.mapTiles
  const { maxZoom = PICTURES_END } = options
  box.classList.add('k-leaflet')
  const map = L.map(box, {
    preferCanvas: true,
    zoomControl: false,
    attributionControl: !options.bare,
    maxZoom,
    zoomSnap: 0.5, // on a phone whole steps can show the garden at half the size it could have
  })
  if (!options.bare) {
    map.attributionControl.setPrefix(false)
    const zoom = L.control.zoom({ zoomInTitle: 'Phóng to', zoomOutTitle: 'Thu nhỏ' }).addTo(map)
    zoom.getContainer()?.classList.add('k-map-zoom')
  }
  map.setView(options.centre ?? settings.centre, options.zoom ?? 12)
  const layer = (address: string, credit: string, opacity = 1) =>
    L.tileLayer(address, { maxZoom, maxNativeZoom: PICTURES_END, attribution: credit, opacity })
  const photos = layer(satellite, '© Esri')
  const bases: Record<MapBase, Leaflet.Layer[]> = {
    satellite: [photos],
    osm: [layer(street, '© OpenStreetMap')],
    hybrid: [photos, layer(street, '© OpenStreetMap', 0.3)],
  }
  let base: MapBase = options.base ?? 'satellite'
  const showBase = (wanted: MapBase) => {
    for (const old of bases[base]) old.remove()
    base = wanted
    for (const one of bases[base]) one.addTo(map)
  }
  await breathe()
  showBase(base)
  await breathe() // the first pictures are asked for; lots are drawn behind them
  const resized = new ResizeObserver(() => map.invalidateSize({ pan: false }))
  resized.observe(box)
  return {
    L,
    map,
    get base() {
      return base
    },
    showBase,
    drawLots(lots, look) {
      const paths: Paths<(typeof lots)[number]> = new Map()
      for (const lot of lots) outline(L, paths, lot, look)
      return layerOf(map, L.featureGroup([...paths.values()]).addTo(map), paths, look)
    },
    async drawMany(lots, look) {
      const paths: Paths<(typeof lots)[number]> = new Map()
      for (const [at, lot] of lots.entries()) {
        outline(L, paths, lot, look)
        if (at % BATCH_SIZE === 0) await breathe()
      }
      if (map.getSize().x) fit(map, paths, undefined, undefined, { animate: false }) // a zoom would end after the drawing
      const group = L.featureGroup().addTo(map)
      const all = [...paths.values()]
      for (let at = 0; at < all.length; at += BATCH_SIZE) {
        await breathe()
        for (const path of all.slice(at, at + BATCH_SIZE)) group.addLayer(path)
      }
      return layerOf(map, group, paths, look)
    },
    measure: () => map.invalidateSize(),
    remove() {
      resized.disconnect()
      map.remove()
    },
  }
}

/** By number, not by time: after each the whole map is painted, and a slow device would do little else. */
const BATCH_SIZE = 250

type Paths<Lot> = Map<Lot, Leaflet.Polygon>

function outline<Lot extends { geometry?: Outline | null }>(
  L: typeof Leaflet,
  paths: Paths<Lot>,
  lot: Lot,
  { style, onClick, popup }: LotLook<Lot>,
) {
  const corners = outlineParts(lot.geometry).map((rings) =>
    rings.map((ring) => ring.map(([lng, lat]) => [lat, lng] as Leaflet.LatLngTuple)),
  )
  if (!corners.length) return
  let path: Leaflet.Polygon
  try {
    path = L.polygon(corners, { weight: 1.2, color: '#2f4a39', fillOpacity: 0.65, ...style(lot) })
  } catch {
    return // a position that is no number: the other lots are drawn
  }
  if (onClick) path.on('click', ({ latlng }) => onClick(lot, { lat: latlng.lat, lng: latlng.lng }))
  if (popup) path.bindPopup(() => elementOf(popup(lot)))
  paths.set(lot, path)
}

function fit<Lot>(
  map: Leaflet.Map,
  paths: Paths<Lot>,
  wanted: (lot: Lot) => boolean = () => true,
  maxZoom = 17,
  more: Leaflet.FitBoundsOptions = {},
) {
  let bounds: Leaflet.LatLngBounds | undefined
  for (const [lot, path] of paths) if (wanted(lot)) bounds = bounds?.extend(path.getBounds()) ?? path.getBounds().pad(0)
  if (!bounds?.isValid()) return false
  if (isFitted(map, bounds, maxZoom)) return true
  map.fitBounds(bounds, { padding: [MARGIN, MARGIN], maxZoom, ...more })
  return true
}

/** Around what is fitted, px. */
const MARGIN = 24
/** The library would paint all lots once more for a movement to where the map is. */
function isFitted(map: Leaflet.Map, bounds: Leaflet.LatLngBounds, maxZoom: number) {
  const zoom = map.getZoom()
  const [one, other] = [map.project(bounds.getSouthWest(), zoom), map.project(bounds.getNorthEast(), zoom)]
  const margins = one.subtract(one).add([2 * MARGIN, 2 * MARGIN])
  if (zoom !== Math.min(map.getBoundsZoom(bounds, false, margins), maxZoom)) return false
  return one.add(other).divideBy(2).distanceTo(map.project(map.getCenter(), zoom)) < 2
}

function layerOf<Lot>(
  map: Leaflet.Map,
  group: Leaflet.FeatureGroup,
  paths: Paths<Lot>,
  { style, label, labelClass = '', labelFrom = 15 }: LotLook<Lot>,
): LotLayer<Lot> {
  // A thousand labels at once would stop a phone: only those in sight exist.
  const name = () => {
    const sight = map.getBounds()
    const near = map.getZoom() >= (typeof labelFrom === 'number' ? labelFrom : labelFrom())
    for (const [lot, path] of paths) {
      const wanted = near && sight.intersects(path.getBounds())
      if (wanted === Boolean(path.getTooltip())) continue
      const text = wanted && label!(lot)
      if (!wanted) path.unbindTooltip()
      else if (text)
        path.bindTooltip(elementOf(text), { permanent: true, direction: 'center', className: `k-lot ${labelClass}` })
    }
  }
  if (label) {
    map.on('moveend', name)
    name()
  }
  return {
    group,
    paths,
    restyle: () => paths.forEach((path, lot) => path.setStyle(style(lot))),
    relabel() {
      if (!label) return
      for (const path of paths.values()) if (path.getTooltip()) path.unbindTooltip()
      name()
    },
    fit: (wanted, maxZoom) => fit(map, paths, wanted, maxZoom),
    remove() {
      map.off('moveend', name)
      group.remove()
    },
  }
}

/** A template as an element, for popups, labels and signs on a map. */
export function elementOf(content: unknown) {
  const box = document.createElement('div')
  render(content, box)
  return box
}

const names: Record<MapBase, string> = { satellite: '🛰️ Vệ tinh', osm: '🗺️ Bản đồ', hybrid: '🧭 Kết hợp' }

/** Buttons that choose the base layer; `id` begins their element ids: "btnMap" gives "btnMapOsm". */
export const baseButtons = (
  shown: MapBase,
  choose: (base: MapBase) => void,
  offered: readonly MapBase[] = ['satellite', 'osm'],
  id?: string,
) =>
  html`<div class="btn-group" role="group" aria-label="Nền bản đồ">
    ${offered.map(
      (base) =>
        html`<button
          type="button"
          class=${base === shown ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
          id=${id ? id + base[0]!.toUpperCase() + base.slice(1) : nothing}
          aria-pressed=${base === shown}
          data-layer=${base}
          @click=${() => choose(base)}
        >
          ${names[base]}
        </button>`,
    )}
  </div>`

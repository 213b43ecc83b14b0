// The lots on the map: drawing, colours, selection, popup and labels.
import type * as Leaflet from 'leaflet'
import { html, render as draw } from 'lit-html'
import { type LotLayer, type LotLook, type MapHolder, openMap } from '#components/pictures/map'
import { redrawn } from '#components/page/drawing'
import { redraw } from '#components/screens'
import { EudrPlots } from '#eudr/plots/plots'
import { onChanged } from '#utils/news'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { type MapCategories, type CategoryOf, type MapCallbacks, mapArrived, type Markup } from './map-layers'
import type { Plot } from '#records/plots'
import { containsPoint } from '#utils/map/geo'
import { afterFrame } from '#utils/page/idle'
import { loadJoiner } from './joined-outlines'
import {
  countLots,
  HOVERED_LOOK,
  legendRows,
  pathLook,
  type ColourScheme,
  COLOUR_SCHEMES,
  SELECTED_LOOK,
  lotStyle,
} from './lot-colours'
import { loadLoYield, slYieldOf } from '#sanluong/yield/lot-yield'
import { slStatusKey } from './map-plots'
import { slHasAlert } from './plot-alerts'
import { setLegend, showLegend } from './map-legend'
import { lotPopup } from './lot-popup'

const BOX = 'slMap'
const CENTRE = { lat: 11.75, lng: 106.88 }

/** What the page answers for a plot; other answers may take their place. */
export const pageAnswers: MapCallbacks = {
  statusKey: slStatusKey,
  hasAlert: slHasAlert,
  yieldOf: slYieldOf,
  onClick: () => void loadLoYield(),
}

let holder: MapHolder | undefined
let opening: Promise<MapHolder> | undefined
let layer: LotLayer<Plot> | undefined
/** The piece drawn last for each plot id: it carries the lot's label. */
const byId = new Map<string, Plot>()
/** Rises with every drawing, for whoever keeps something made from the lots. */
export let drawing = 0
const told: (() => void)[] = []
export const whenDrawn = (tell: () => void) => void told.push(tell)

/** What keeps the map from being whole, in words. */
export let lotsTrouble = ''

/** The map with its library; nothing before the first drawing. */
export const theMap = () => holder
export const drawnLots = () => [...(layer?.paths.keys() ?? [])]

// ---- the map

async function create() {
  await redrawn() // the tab may have been opened in this very moment
  const box = document.getElementById(BOX)
  if (!box) throw new Error('The map has no place on this page.')
  await new Promise<void>(afterFrame) // it asks for its size
  loadJoiner().catch((error: unknown) => console.warn('[map]', error)) // asked for again when it is needed
  const made = await openMap(box, { base: 'satellite', centre: CENTRE, zoom: 12, bare: true })
  holder = made
  const { map } = made
  const wrap = document.getElementById('slMapWrap')
  map.on('popupopen popupclose', ({ type }) => wrap?.classList.toggle('pop-open', type === 'popupopen'))
  map.on('resize', () => popup?.box.offsetHeight && popup.shown.update())
  map.on('mousemove', ({ latlng: { lat, lng } }) => {
    const coords = document.getElementById('slMapCoords')
    if (coords) coords.textContent = `${lat.toFixed(5)}°N, ${lng.toFixed(5)}°E`
  })
  showLegend()
  mapArrived(made)
  return made
}

export function toggleLayer(base: 'osm' | 'satellite') {
  holder?.showBase(base)
  redraw()
}

// ---- layers above the lots

const above = new Set<Leaflet.FeatureGroup>()

/** Shows a layer that lots never cover. */
export function putAbove(group: Leaflet.FeatureGroup) {
  if (!holder) return
  above.add(group.addTo(holder.map))
  group.bringToFront()
}
export function takeOff(group: Leaflet.FeatureGroup | undefined) {
  if (group) above.delete(group.remove())
}

// ---- colours

type Mode = keyof typeof COLOUR_SCHEMES | 'theme'
let mode: Mode = 'status'
const keyOf: Partial<Record<Mode, CategoryOf>> = { status: (plot) => pageAnswers.statusKey?.(plot) }
let theme: ColourScheme = { title: '', categories: {}, rest: '—' }
let highlight: Set<string> | undefined
let selected: string | undefined

const scheme = (): ColourScheme => (mode === 'theme' ? theme : COLOUR_SCHEMES[mode])
const styleNow = (plot: Plot) => lotStyle(scheme(), keyOf[mode]?.(plot))
const alerted = (plot: Plot) => !!pageAnswers.hasAlert?.(plot)

const look = (plot: Plot) =>
  pathLook(styleNow(plot), {
    selected: plot.id === selected,
    alerted: mode !== 'alert' && alerted(plot),
    highlighted: highlight && highlight.has(lotKeyOf(plot.loCode || plot.code)),
  })

function countAnew() {
  const pieces = drawnLots().map((plot) => [plot, styleNow(plot).key] as const)
  setLegend(scheme().title, legendRows(scheme(), countLots(pieces)))
}

function recolour() {
  if (!layer) return
  layer.restyle()
  countAnew()
}

export function setColorMode(wanted: string, answer?: CategoryOf) {
  mode = wanted === 'nangsuat' || wanted === 'alert' || wanted === 'theme' ? wanted : 'status'
  if (answer && mode !== 'status') keyOf[mode] = answer
  recolour()
  redrawPopup(true)
}

export function setTheme(title: string, answer: CategoryOf, categories: MapCategories) {
  theme = { title, categories, rest: '—' }
  setColorMode('theme', answer)
}

/** Catalogs and map write a lot's code in different ways: compared by its key. */
export function highlightLots(codes: readonly string[] | null) {
  highlight = codes ? new Set(codes.map(lotKeyOf)) : undefined
  recolour()
}

// ---- labels

let labelText: ((plot: Plot) => string | undefined) | undefined

function label(plot: Plot) {
  if (byId.get(plot.id) !== plot) return ''
  const name = plot.name || plot.loCode || plot.code
  const text = labelText?.(plot)
  return text ? html`<b class="sl-lb-big">${text}</b><small>${name}</small>` : name
}

export function setNhanLo(text: typeof labelText | null) {
  labelText = text ?? undefined
  layer?.relabel()
}

// ---- popup

let extra: ((plot: Plot) => Markup) | undefined
let popup: { plot: Plot; box: HTMLElement; shown: Leaflet.Popup } | undefined

function drawPopup() {
  if (!popup) return
  const { plot, box } = popup
  const act = (action: string) => void pageAnswers.onOpen?.(plot, action)
  const content = { plot, style: styleNow(plot), alerted: alerted(plot), figures: pageAnswers.yieldOf?.(plot), act }
  draw(lotPopup({ ...content, extra: extra?.(plot) }), box)
}

/** With `follow` the map moves where a popup has grown over its edge. */
function redrawPopup(follow: boolean) {
  if (!popup?.shown.isOpen()) return
  const { box, shown } = popup
  const before = box.offsetHeight
  drawPopup()
  if (!before) return // another tab is in front: it is measured when the map is seen again
  shown.options.autoPan = follow && box.offsetHeight > before
  shown.update()
  shown.options.autoPan = true
}
export const refreshPopup = () => redrawPopup(false)

export function setPopupExtra(answer: typeof extra | null) {
  extra = answer ?? undefined
  redrawPopup(true)
}

/** Popups of the lots stay closed while somebody marks places on the map. */
export const placeMarking = { on: false }

function select(plot: Plot, at: Leaflet.LatLngExpression) {
  const { L, map } = holder!
  selected = plot.id
  for (const [other, path] of layer!.paths) {
    path.setStyle(look(other))
    if (other.id === selected) path.setStyle(SELECTED_LOOK).bringToFront()
  }
  for (const group of above) group.bringToFront()
  const box = document.createElement('div')
  const size = map.getSize()
  popup = {
    plot,
    box,
    shown: L.popup({
      className: 'sl-pop',
      minWidth: 220,
      maxWidth: Math.min(310, size.x - 50),
      maxHeight: size.y - 60,
    }),
  }
  drawPopup()
  popup.shown.setLatLng(at).setContent(box).openOn(map)
}

export function focusPlot(code: string) {
  const wanted = code && EudrPlots.getPlots().find((plot) => plot.loCode === code || plot.code === code)
  const shown = wanted && byId.get(wanted.id)
  const path = shown && layer?.paths.get(shown)
  if (!holder || !path) return false
  keepPlace()
  holder.map.getContainer().scrollIntoView({ block: 'nearest' }) // on phones it lies below the figures
  holder.map.fitBounds(path.getBounds(), { padding: [60, 60], maxZoom: 17, animate: false })
  select(shown, path.getCenter())
  return true
}

export function loTaiDiem(lat: number, lng: number) {
  return drawnLots().find(({ geometry }) => containsPoint(geometry, { lat, lng })) ?? null
}

// ---- view

export const fitBounds = () => void layer?.fit()
/**
 * All lots come into view soon after the first drawing, unless somebody has asked for a place meanwhile; where another tab
 * is in front, once the map is seen.
 */
let firstFit: ReturnType<typeof setTimeout> | undefined
function fitSoon(drawnAt?: Leaflet.Point) {
  const timer = setTimeout(() => {
    const size = holder?.map.getSize()
    if (size?.x) return drawnAt?.equals(size) ? undefined : fitBounds()
    holder?.map.once('resize', () => firstFit === timer && fitSoon())
  }, 200) // the box may still be growing
  firstFit = timer
}
function keepPlace() {
  clearTimeout(firstFit)
  firstFit = undefined
}

export function fitPlots(wanted: (plot: Plot) => boolean) {
  if (!holder || !layer || !wanted) return false
  const bounds = holder.L.latLngBounds([])
  for (const [plot, path] of layer.paths) if (wanted(plot)) bounds.extend(path.getBounds())
  if (!bounds.isValid()) return false
  keepPlace()
  holder.map.flyToBounds(bounds, { padding: [40, 40], maxZoom: 15, duration: 0.8 })
  return true
}

// ---- drawing

const lotLook: LotLook<Plot> = {
  style: look,
  label,
  labelClass: 'sl-plot-label',
  labelFrom: () => (labelText ? 14 : 15),
  onClick(plot, at) {
    if (placeMarking.on || !layer?.paths.has(plot)) return // others are still being drawn
    select(plot, at)
    pageAnswers.onClick?.(plot)
  },
}

function plotsNow() {
  const plots = EudrPlots.getPlots().filter(({ geometry }) => geometry)
  byId.clear()
  for (const plot of plots) byId.set(plot.id, plot)
  return plots
}

/** These lots take the place of those that were drawn before. */
function take(made: LotLayer<Plot>) {
  popup?.shown.remove()
  popup = undefined
  layer?.remove()
  layer = made
  for (const [plot, path] of made.paths) {
    path.on('mouseover', () => plot.id !== selected && path.setStyle(HOVERED_LOOK))
    path.on('mouseout', () => path.setStyle(look(plot)))
  }
  for (const group of above) group.bringToFront()
  drawing++
  countAnew()
  for (const tell of told) tell()
}

let stale = false
/** Drawings on their way, and whether something has changed meanwhile. */
let coming = 0
let missed = false

async function drawAll(here: MapHolder) {
  coming++
  stale = false
  try {
    take(await here.drawMany(plotsNow(), lotLook))
  } finally {
    coming--
  }
  if (missed && !coming) refresh()
}

/** Creates the map where that is still to be done, and draws all lots anew. */
export async function render() {
  lotsTrouble = ''
  try {
    const made = await (opening ??= create())
    lotsTrouble = await EudrPlots.ensureLoaded().then(
      () => '',
      (error: unknown) => {
        console.warn('[map] plots:', error)
        return 'Không tải được ranh các lô.'
      },
    )
    const size = made.map.getSize()
    await drawAll(made)
    if (layer?.paths.size) fitSoon(size)
  } catch (error) {
    opening = undefined
    lotsTrouble = 'Không mở được bản đồ.'
    console.error('[map]', error)
  }
  redraw()
}

/** After a change of the catalogs, the alerts or the garden map. */
export function refresh() {
  missed = coming > 0
  if (!holder || !layer || missed) return
  if (!stale) {
    recolour()
    return refreshPopup()
  }
  stale = false
  const first = !layer.paths.size
  take(holder.drawLots(plotsNow(), lotLook))
  if (first) fitBounds()
}
onChanged('plots', () => {
  stale = true
  refresh()
})

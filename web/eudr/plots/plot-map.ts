// The map of the plot tab: each plot filled by its compliance, outlined in its team's colour.
import type { LatLngBoundsLiteral, PathOptions, Tooltip } from 'leaflet'
import { html, nothing } from 'lit-html'
import { type MapBase, type LotLayer, type MapHolder, openMap } from '#components/pictures/map'
import { redrawn } from '#components/page/drawing'
import { drawNow, redraw } from '#components/screens'
import { EudrCompliance } from '#eudr/compliance'
import { plotsNow } from './plots'
import type { Plot } from '#records/plots'
import { boundingBox } from '#utils/map/geo'
import { showNumber } from '#utils/numbers'
import { MauDoi } from '#utils/map/team-colours'
import { mayCorrect, openPlotEdit } from './plot-correction'

const CENTRE = { lat: 11.75, lng: 106.88 }

let opening: Promise<MapHolder | undefined> | undefined
let holder: MapHolder | undefined
let layer: LotLayer<Plot> | undefined
/** The piece drawn last under each plot id: it carries the label and the highlight. */
const pieces = new Map<string, Plot>()
/** The plot whose row is marked, and the one whose outline stands out: none after a new drawing. */
let marked = ''
let highlighted = ''
/** The map library could not be loaded. */
export let failed = false
/** It needs the room of the legend. */
export let popupOpen = false

export const markedPlot = () => marked
export const baseShown = (): MapBase => holder?.base ?? 'satellite'

const HOVERED = { weight: 4, fillOpacity: 0.85 }
const HIGHLIGHTED = { fillColor: '#facc15', color: '#dc2626', weight: 5, fillOpacity: 0.92, dashArray: [6] }

const teamColour = (team: string) => (team.trim() ? MauDoi.of(team.trim()) : '#ffffff')
const style = (plot: Plot): PathOptions =>
  plot.id === highlighted && pieces.get(plot.id) === plot
    ? HIGHLIGHTED
    : {
        fillColor: EudrCompliance.statusColor(plot.status),
        color: teamColour(plot.team),
        weight: 2.5,
        opacity: 1,
        fillOpacity: 0.55,
        dashArray: undefined,
      }

/** Creates the map once, where the page has a place for it, and draws the plots. */
export function initMap() {
  opening ??= create().catch((error: unknown) => {
    console.warn('[EUDR] bản đồ:', error)
    opening = undefined
    failed = true
    redraw()
    return undefined
  })
  return opening
}

async function create() {
  failed = false
  await redrawn() // the tab may have been opened in this very moment
  const box = document.getElementById('eudrMap')
  if (!box) return (opening = undefined)
  holder = await openMap(box, { centre: CENTRE, zoom: 12, bare: true })
  holder.map.on('mousemove', ({ latlng: { lat, lng } }) => {
    const place = document.getElementById('eudrMapCoords')
    if (place) place.textContent = `${lat.toFixed(6)}°N, ${lng.toFixed(6)}°E`
  })
  holder.map.on('popupopen popupclose', ({ type }) => {
    popupOpen = type === 'popupopen'
    redraw()
  })
  renderPolygons()
  redraw()
  return holder
}

export function toggleLayer(base: MapBase) {
  holder?.showBase(base)
  redraw()
}

let fitting: ReturnType<typeof setTimeout> | undefined
/** The plots are still to be drawn, or to be fitted: nobody sees the map. */
let unseen = false
/** The latest drawing, which may be on its way. */
let drawing: Promise<void> = Promise.resolve()
let turn = 0

/** A map that nobody sees waits for `fitAgain`. */
export function renderPolygons() {
  if (!holder) return
  const again = !!layer?.paths.size
  layer?.remove()
  layer = undefined
  holder.map.closePopup()
  pieces.clear()
  highlighted = ''
  if (!plotsNow()) marked = '' // another partner may use the same codes
  clearTimeout(fitting)
  unseen = !!holder.map.getContainer().closest('[hidden]')
  turn++
  drawing = unseen ? Promise.resolve() : draw(holder, again)
}

async function draw(here: MapHolder, again: boolean) {
  const mine = turn
  const plots = (plotsNow() ?? []).filter(({ geometry }) => geometry)
  for (const plot of plots) pieces.set(plot.id, plot)
  const look = {
    style,
    label: (plot: Plot) => (pieces.get(plot.id) === plot ? plot.name || plot.code : ''),
    labelClass: 'eudr-plot-label',
    onClick: ({ id }: Plot) => markPlot(id),
    popup,
  }
  // In pieces they would flicker where they stood before.
  const drawn = await (again ? here.drawLots(plots, look) : here.drawMany(plots, look))
  if (mine !== turn) return drawn.remove()
  layer = drawn
  answerMouse(here, layer)
  if (layer.paths.size) fitting = setTimeout(fitBounds, 200)
}

/** Far out, where no labels stand, a plot says its name under the mouse. */
function answerMouse({ L, map }: MapHolder, { paths }: LotLayer<Plot>) {
  let name: Tooltip | undefined
  const leave = () => void name?.remove()
  for (const [plot, path] of paths) {
    path.on('mouseover', () => {
      if (plot.id !== marked) path.setStyle(HOVERED)
      const text = plot.name || plot.code
      if (!text || path.getTooltip()) return
      name ??= L.tooltip({ direction: 'center', className: 'k-lot eudr-plot-label', opacity: 1 })
      const box = document.createElement('span')
      box.textContent = text
      name.setLatLng(path.getCenter()).setContent(box).addTo(map)
    })
    path.on('mouseout', () => {
      path.setStyle(style(plot))
      leave()
    })
    path.on('remove', leave)
  }
}

/** A hidden map has no size: it is fitted when the tab is opened again. */
export function fitBounds() {
  unseen = !holder?.map.getContainer().offsetWidth
  if (unseen) return
  holder!.measure()
  layer?.fit()
}
/** The tab is in front again. */
export function fitAgain() {
  if (!unseen) return
  if (layer) fitBounds()
  else renderPolygons()
}

/** Marks the plot's row and lets its outline stand out. */
export function markPlot(id: string) {
  marked = highlighted = id
  layer?.restyle()
  const piece = pieces.get(id)
  if (piece) layer?.paths.get(piece)?.bringToFront()
  drawNow()
  scrollToRow()
}

/** Inside the table's own box: on phones the page must stay at the map. */
function scrollToRow() {
  const row = document.querySelector('#eudrPlotsBody > .plot-row-active')
  const box = row?.closest('.k-scroll')
  if (!row || !box) return
  const [at, sight] = [row.getBoundingClientRect(), box.getBoundingClientRect()]
  const head = box.querySelector('thead')?.getBoundingClientRect().height ?? 0
  const above = at.top - sight.top - head
  const top = above < 0 ? above : Math.max(0, at.bottom - sight.top - box.clientHeight)
  if (top) box.scrollBy({ top, behavior: 'smooth' })
}

/** Marks the plot and brings it into view; false: it is not on the map. */
export async function showPlot({ id, geometry }: Plot): Promise<boolean> {
  fitAgain()
  await drawing
  const piece = pieces.get(id)
  const path = piece && layer?.paths.get(piece)
  // Of a lot that was divided the map has only the parts: its ground comes into view.
  const [west, south, east, north] = boundingBox(geometry) ?? []
  if (!holder || north === undefined) return false
  markPlot(id)
  clearTimeout(fitting)
  const { map } = holder
  map.getContainer().scrollIntoView({ block: 'nearest' })
  try {
    holder.measure()
    const ground: LatLngBoundsLiteral = [
      [south!, west!],
      [north, east!],
    ]
    map.fitBounds(path?.getBounds() ?? ground, { padding: [80, 80], maxZoom: 18, animate: false })
    path?.openPopup()
  } catch (error) {
    console.warn('[EUDR] fitBounds lỗi:', (error as Error).message)
  }
  return true
}

function popup(plot: Plot) {
  const { id, code, name, team, area, year, certificate, status, _edited } = plot
  const rows = [
    ['Mã lô:', code || '-'],
    ['Đội:', team || '-'],
    ['Diện tích:', area ? `${showNumber(area, 2)} ha` : '-'],
    ['Năm trồng:', year || '?'],
    ['Chứng chỉ:', certificate || '—'],
  ]
  return html`<div class="fw-bold mb-1">Lô ${name || code || id}</div>
    ${rows.map(([label, value]) => html`<div><span class="text-secondary">${label}</span> ${value}</div>`)}
    <div>
      <span class="text-secondary">EUDR:</span>
      <b style="color:${EudrCompliance.statusColor(status)}">${EudrCompliance.statusLabel(status)}</b>
      ${_edited ? html`<small class="text-info">✎ đã sửa</small>` : nothing}
    </div>
    ${
      mayCorrect()
        ? html`<button
            type="button"
            class="btn btn-sm btn-outline-secondary mt-2"
            @click=${() => {
              holder?.map.closePopup()
              openPlotEdit(id)
            }}
          >
            ✏️ Sửa thông tin lô
          </button>`
        : nothing
    }`
}

export function teamLegend() {
  const teams = [...new Set(plotsNow()?.map(({ team }) => team.trim()))].filter(Boolean).sort()
  if (!teams.length) return nothing
  // On phones it would cover half of the map.
  return html`<details ?open=${innerWidth >= 768}>
    <summary><b>Đội (màu viền)</b></summary>
    ${teams.map(
      (team) =>
        html`<div class="text-nowrap"><span class="k-key" style="background:${teamColour(team)}"></span>${team}</div>`,
    )}
  </details>`
}

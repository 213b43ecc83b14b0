// Boundaries of planning projects, taken from CAD drawings, with how well each matches the planning file.
import type * as Leaflet from 'leaflet'
import { html, nothing } from 'lit-html'
import { elementOf } from '#components/pictures/map'
import type { ProjectBoundaries } from './map-layers'
import { showNumber } from '#utils/numbers'
import { placeMarking, putAbove, takeOff, theMap } from './map-lots'

/** How sure the boundary is. */
const levels = {
  cao: { colour: '#15803d', weight: 3, dash: '', fill: 0.12, chip: 'Tin cậy cao' },
  kha: { colour: '#b45309', weight: 3, dash: '10 6', fill: 0.1, chip: 'Khá' },
  kiem: { colour: '#be123c', weight: 3.5, dash: '1 7', fill: 0.08, chip: 'Cần người kiểm' },
}

/**
 * The properties come from a file and are not checked when read. So all are optional, and the
 * popup has a fallback for most.
 */
interface Project {
  tinCay?: string
  duAn?: string
  doi?: string
  namBanGiao?: number | string
  diemKhop?: number
  lechDT?: number
  haCAD?: number
  haLoTrinh?: number
  soLoCAD?: number
  soLoLoTrinh?: number
  layer?: string
}
/**
 * Anything but "cao" and "kha", a missing level included, is shown as the least certain one.
 */
const levelOf = ({ tinCay = '' }: Project) => levels[tinCay === 'cao' || tinCay === 'kha' ? tinCay : 'kiem']

/**
 * One name with its value. Without a colour the value takes that of the text around it.
 */
const cell = (name: string, value: unknown, colour = 'inherit') =>
  html`<div class="sl-pop-c"><span>${name}</span><b style="color:${colour}">${value}</b></div>`

function popup(project: Project) {
  const { duAn, doi, namBanGiao, diemKhop, lechDT, haCAD, haLoTrinh, soLoCAD, soLoLoTrinh, layer } = project
  // The chip uses this colour twice: as it is for the text, and with "1a" appended for the
  // background. These two hex digits are the opacity, 26 of 255 or about 10%.
  const { colour, chip } = levelOf(project)
  // A missing or unreadable difference counts as 0, and so appears as a match.
  const off = Number(lechDT) || 0
  const hectares = (value: unknown) => `${showNumber(Number(value) || 0, 1)} ha`
  // The difference turns amber beyond 10% in either direction: 12 and −12 are amber, exactly 10 is
  // still green. Only positive values need a sign added; negative ones bring their own.
  return html`<div class="sl-popup">
    <div class="sl-pop-h">
      <span class="sl-pop-ten">${duAn || '—'}</span>
      <span class="sl-pop-chip" style="color:${colour};background:${colour}1a">${chip}</span>
    </div>
    <div class="sl-pop-sub">${doi}${namBanGiao ? html` · bàn giao <b>${namBanGiao}</b>` : nothing}</div>
    <div class="sl-pop-g">
      ${cell('Điểm khớp', showNumber(Number(diemKhop) || 0, 3), colour)}
      ${cell(
        'Lệch diện tích',
        `${off > 0 ? '+' : ''}${showNumber(off, 1)}%`,
        Math.abs(off) > 10 ? '#b45309' : '#16a34a',
      )}
      ${cell('Ranh CAD', hectares(haCAD))} ${cell('Lộ trình', hectares(haLoTrinh))}
    </div>
    <div class="sl-pop-sl">Số lô cắt qua: <b>${soLoCAD || 0} / ${soLoLoTrinh || 0}</b> theo lộ trình</div>
    <div class="sl-pop-sub">
      Trích từ bản vẽ CAD, layer <b>${layer || '?'}</b>. Điểm khớp = mức trùng khớp diện tích cắt trên từng lô so với
      file lộ trình 2026.
    </div>
  </div>`
}

let shown: Leaflet.FeatureGroup | undefined

/**
 * False means only that there is no map. Null or an empty collection clears the boundaries and
 * returns true, so a caller can tell "nothing to draw" from "cannot draw yet".
 */
export function setRanhDuAn(boundaries: ProjectBoundaries | null) {
  const here = theMap()
  if (!here) return false
  // The former group goes before the new one is built, so repeated calls do not pile boundaries on
  // each other.
  takeOff(shown)
  shown = undefined
  if (!boundaries?.features.length) return true
  const { L, map } = here
  shown = L.featureGroup()
  for (const { geometry, properties } of boundaries.features) {
    // GeoJSON allows null properties; such a boundary is drawn as the least certain level, with a
    // dash for its name.
    const project = (properties ?? {}) as Project
    const { colour, weight, dash, fill } = levelOf(project)
    const style = { color: colour, weight, opacity: 0.95, dashArray: dash, fillColor: colour, fillOpacity: fill }
    // Caught for each boundary separately, so that one with a broken geometry is left out and the
    // others still appear.
    try {
      // A feature without a geometry gives an empty layer, not an error.
      L.geoJSON(geometry ?? undefined, { style: { ...style, lineJoin: 'round' } })
        .on('click', ({ latlng }) => {
          // While a place is being marked, a click on a boundary opens no popup.
          if (placeMarking.on) return
          // The contents are built at the click, so boundaries that nobody opens cost no markup.
          L.popup({ className: 'sl-pop', maxWidth: 300 })
            .setLatLng(latlng)
            .setContent(elementOf(popup(project)))
            .openOn(map)
        })
        .addTo(shown)
    } catch (error) {
      console.warn('[map] project boundary:', error)
    }
  }
  putAbove(shown)
  return true
}

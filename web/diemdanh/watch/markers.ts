// The people of the list on the map: one marker each, grouped where the map shows much land.
import type * as Leaflet from 'leaflet'
import { html, nothing } from 'lit-html'
import { elementOf } from '#components/pictures/map'
import { formatDistance } from '#diemdanh/page'
import { GPS_SETTINGS } from '#diemdanh/constants'
import { getTimeAgo } from '#diemdanh/place/lots'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { groupsOf, heatOf, hottest } from './core/groups'
import { gps } from './map-state'
import { isOfShownTeam, employeeLocations, focus, type Tracked, trackedBy } from './state'

export const gpsMarkers: Record<string, Leaflet.Marker> = {}
const looks: Record<string, string> = {}

/** From here on markers are not grouped. */
const SINGLE_ZOOM = 15
const SHOWN_OFF = 'dd_hien_het_ca'
/** Guards whose shift has ended or not begun lie still on the map for hours: they show on request. */
export const shownMarkers = { off: deviceText(SHOWN_OFF) === '1' }

export function toggleGpsShowOff() {
  shownMarkers.off = !shownMarkers.off
  keepOnDevice(SHOWN_OFF, shownMarkers.off ? '1' : '0')
  updateMapMarkers()
}

const RED = '#dc2626'
const isResting = ({ isSecurity, isOffDuty, isOffline, guardSignal }: Tracked) =>
  isSecurity && (isOffDuty || (isOffline && !guardSignal))

/** The marker's colour says how the person is; it also decides how hot a group looks. */
export function colourOf(entry: Tracked) {
  const { isSecurity, guardSignal, isOffline, isGpsDenied, zoneStatus, distance } = entry
  if (isSecurity) {
    if (isResting(entry)) return '#94a3b8'
    if (isOffline || isGpsDenied) return RED
    return guardSignal && guardSignal.state !== 'online' ? guardSignal.color : '#2563eb'
  }
  if (isOffline) return '#94a3b8'
  if (zoneStatus?.inZone) return '#16a34a'
  return (distance ?? 0) > GPS_SETTINGS.warningDistance ? RED : '#d97706'
}

function lookOf(entry: Tracked, colour: string) {
  const kind = entry.isSecurity ? 'dd-guard' : 'dd-dot'
  return `${kind}${colour === RED ? ' dd-alarm' : ''}${entry.id === focus.id ? ' dd-focus' : ''}|${colour}`
}

function icon(L: typeof Leaflet, look: string) {
  const [className, colour] = look.split('|')
  const size = className!.startsWith('dd-guard') ? 26 : 16
  const sign = document.createElement('span')
  sign.style.background = colour!
  if (size > 20) sign.textContent = '🛡️'
  return L.divIcon({ html: sign, className: className!, iconSize: [size, size] })
}

const popup = (entry: Tracked) => {
  const { name, departmentName, positionName, guardSignal, location, isOffline, nearestLot, zoneStatus, phone } = entry
  const state = guardSignal ? `${guardSignal.icon} ${guardSignal.label}` : isOffline ? '⚫ Offline' : '🟢 Online'
  const number = phone.replace(/[^\d+]/g, '')
  return html`<strong>${name}</strong>
    <div class="text-secondary">${[positionName, departmentName].filter(Boolean).join(' · ')}</div>
    <div>${state}</div>
    ${guardSignal?.detail ? html`<div class="text-secondary">${guardSignal.detail}</div>` : nothing}
    ${
      nearestLot
        ? html`<div>
            📍 ${nearestLot.name}${nearestLot.isInside ? '' : ` (${formatDistance(nearestLot.distance)})`}
          </div>`
        : zoneStatus?.inZone
          ? html`<div>📍 ${zoneStatus.zoneName}</div>`
          : nothing
    }
    <div class="text-secondary">
      Vị trí ${getTimeAgo(location?.timestamp)} · ±${Math.round(location?.accuracy ?? 0)} m
    </div>
    ${number ? html`<a href="tel:${number}">📞 Gọi ${phone}</a>` : nothing}`
}

/** Draws everybody who has a position. Markers that stay keep their open popups. */
export function updateMapMarkers() {
  const { L, map } = gps
  if (!L || !map) return
  const kept = new Set<string>()
  const items: Item[] = []
  for (const entry of employeeLocations) {
    const { id, location } = entry
    const hidden = (isResting(entry) && !shownMarkers.off) || (entry.isSecurity && !isOfShownTeam(entry))
    if (!location || (hidden && id !== focus.id)) continue
    kept.add(id)
    const color = colourOf(entry)
    const look = lookOf(entry, color)
    const marker = (gpsMarkers[id] ??= L.marker([location.latitude, location.longitude], {
      title: entry.name,
      keyboard: false,
    }).bindPopup(() => elementOf(popup(trackedBy(id) ?? entry))))
    marker.setLatLng([location.latitude, location.longitude])
    if (looks[id] !== look) marker.setIcon(icon(L, (looks[id] = look)))
    items.push({ marker, color })
  }
  for (const [id, marker] of Object.entries(gpsMarkers))
    if (!kept.has(id)) {
      marker.remove()
      delete gpsMarkers[id]
      delete looks[id]
    }
  drawGrouped(items)
}

const gpsClusterMarkers: Leaflet.Marker[] = []
interface Item {
  marker: Leaflet.Marker
  color: string
}

/** Puts the markers on the map, close ones as a group, unless somebody is followed or the map shows little land. */
function drawGrouped(items: readonly Item[]) {
  const { L, map } = gps
  for (const cluster of gpsClusterMarkers.splice(0)) cluster.remove()
  if (!L || !map) return
  const single = !!focus.id || map.getZoom() >= SINGLE_ZOOM
  const placed = items.map((item) => ({ ...item, at: map.latLngToContainerPoint(item.marker.getLatLng()) }))
  for (const group of single ? placed.map((one) => [one]) : groupsOf(placed)) {
    if (group.length === 1) {
      group[0]!.marker.addTo(map)
      continue
    }
    const bounds = L.latLngBounds(group.map(({ marker }) => marker.remove().getLatLng()))
    const colour = hottest(group)
    const sign = document.createElement('span')
    sign.textContent = String(group.length)
    sign.style.cssText = `background:${colour};box-shadow:0 0 0 4px ${colour}55,0 2px 6px rgba(0,0,0,.3)`
    const size = group.length < 10 ? 38 : 44
    const className = heatOf(colour) === 3 ? 'dd-group offline-marker' : 'dd-group'
    const cluster = L.marker(bounds.getCenter(), {
      icon: L.divIcon({ html: sign, className, iconSize: [size, size] }),
      zIndexOffset: 1000,
      title: `${group.length} bảo vệ — bấm để phóng to`,
    })
    cluster.on('click', () => map.fitBounds(bounds.pad(0.4), { maxZoom: 17 }))
    gpsClusterMarkers.push(cluster.addTo(map))
  }
}

/** One guard reported: only his marker changes, unless he has none yet. */
export function moveMarker(id: string) {
  const entry = trackedBy(id)
  const marker = gpsMarkers[id]
  if (!entry?.location || !gps.L) return
  if (!marker) {
    if ((!isResting(entry) || shownMarkers.off) && isOfShownTeam(entry)) updateMapMarkers()
    return
  }
  marker.setLatLng([entry.location.latitude, entry.location.longitude])
  const look = lookOf(entry, colourOf(entry))
  if (looks[id] !== look) marker.setIcon(icon(gps.L, (looks[id] = look)))
}

publish({ gpsMarkers, updateMapMarkers, toggleGpsShowOff })

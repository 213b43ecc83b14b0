// The position on the map, and the camera that follows it.
import type { Marker } from 'maplibre-gl'
import { button } from '#components/button'
import { redraw } from '#components/screens'
import { mapLibrary } from '#danduong/map/map'
import { page } from '#danduong/page'
import { metresApart } from '#danduong/routing/geometry'
import type { LngLat } from '#danduong/routing/route'
import { showToast } from '#danduong/toast'
import { publish } from '#utils/modules'
import { settings } from '#utils/settings'
import { allowedAfterAll, fixListeners, takeFix } from './position'

const GLIDE_METRES = 60
const GLIDE_MS = 700
/** Who is farther away sees the plantation first, not themselves. */
const NEAR_METRES = 60_000

let myLocationMarker: Marker | undefined
let gliding = 0
let seen = false
let touched = false

export const ownLngLat = (): LngLat | undefined =>
  page.currentPosition && [page.currentPosition.longitude, page.currentPosition.latitude]

export function updateMyLocationMarker() {
  const { map } = page
  const to = ownLngLat()
  if (!map || !to) return
  if (!myLocationMarker) {
    const element = document.createElement('div')
    element.innerHTML = '<span></span>' // turned by itself: the library moves the element around it
    myLocationMarker = new (mapLibrary().Marker)({ element, pitchAlignment: 'map' }).setLngLat(to).addTo(map)
    map.on('rotate', updateMarkerStyle)
  }
  updateMarkerStyle()
  cancelAnimationFrame(gliding)
  const from = myLocationMarker.getLngLat().toArray()
  const start = performance.now()
  const step = (now: number) => {
    const part = metresApart(from, to) > GLIDE_METRES ? 1 : Math.min(1, (now - start) / GLIDE_MS)
    myLocationMarker!.setLngLat([from[0] + (to[0] - from[0]) * part, from[1] + (to[1] - from[1]) * part])
    if (part < 1) gliding = requestAnimationFrame(step)
  }
  step(start)
}

/** An arrow in the direction of travel while guiding, else a dot. */
export function updateMarkerStyle() {
  const element = myLocationMarker?.getElement()
  if (!element || !page.map) return
  element.classList.add('dd-me')
  element.classList.toggle('dd-arrow', page.isNavigating)
  const heading = page.isNavigating ? page.currentPosition?.heading : undefined
  const turn = heading == null ? 0 : heading - page.map.getBearing() // who stands looks along the road, as the map does
  ;(element.firstElementChild as HTMLElement).style.transform = `rotate(${turn}deg)`
}

/** To the next turn while guiding; else infinitely many. */
export const metresToTurn = () => {
  const step = page.currentRouteSteps[page.currentStepIndex]
  const position = ownLngLat()
  return step && position ? metresApart(position, step.maneuver.location) : Infinity
}

/** The zoom while guiding: the faster, the farther ahead. `toTurn`: near a turn the map shows it closely. */
export function guidanceZoom(toTurn = metresToTurn(), speed = page.currentSpeed) {
  const zoom = speed < 15 ? 17 : speed < 30 ? 16.5 : speed < 50 ? 16 : 15.5
  return toTurn < 150 ? Math.max(17, zoom) : zoom
}

/** So much of the map the turn card covers while guiding, in pixels: its upper part, or the left one where a phone lies. */
export function cardCovers(): { top: number; left: number } {
  const card = page.isNavigating ? document.getElementById('turnInstruction') : null
  if (!card) return { top: 0, left: 0 }
  const { clientHeight = Infinity } = page.map?.getContainer() ?? {}
  return card.offsetHeight > clientHeight / 2 && innerWidth > innerHeight
    ? { top: 0, left: card.offsetWidth }
    : { top: card.offsetHeight, left: 0 }
}
/** While guiding the person stands below the card or beside it, with the road ahead in sight. */
export function besideCard(): { offset: [number, number] } {
  const { top, left } = cardCovers()
  return { offset: [left / 2, top / 2] }
}

function follow() {
  updateMyLocationMarker()
  const { map, currentPosition, isNavigating, autoFollowEnabled } = page
  const center = ownLngLat()
  if (!map || !center) return
  if (isNavigating && autoFollowEnabled) {
    const bearing = currentPosition?.heading ?? map.getBearing()
    map.easeTo({ center, zoom: guidanceZoom(), bearing, duration: 900, easing: (part) => part, ...besideCard() })
  } else if (!seen && !touched && !page.selectedLot) {
    const { lng, lat } = settings.centre
    if (metresApart(center, [lng, lat]) < NEAR_METRES) map.jumpTo({ center, zoom: 14 })
  }
  seen = true
}

/** The first fix brings the map to the person, unless they already look at something. */
export function startFollowing() {
  fixListeners.push(follow)
  page.map?.on('movestart', ({ originalEvent }) => {
    if (originalEvent) touched = true
  })
  if (page.currentPosition) follow()
}

function flyHere() {
  page.map?.flyTo({ center: ownLngLat(), zoom: page.isNavigating ? guidanceZoom() : 16, ...besideCard() })
}

export function centerOnMyLocation() {
  page.autoFollowEnabled = true
  redraw()
  if (page.currentPosition) return flyHere()
  showToast('Đang xác định vị trí...')
  if (!('geolocation' in navigator)) return showToast('Không thể xác định vị trí')
  navigator.geolocation.getCurrentPosition(
    (position) => {
      if (!page.currentPosition) takeFix(position)
      allowedAfterAll()
      flyHere()
    },
    () => showToast('Không thể xác định vị trí'),
    { enableHighAccuracy: true, timeout: 10_000 },
  )
}

export const positionButton = () =>
  button('🎯', centerOnMyLocation, {
    look: page.isNavigating
      ? page.autoFollowEnabled
        ? 'btn dd-round navigating'
        : 'btn dd-round navigating off-center'
      : 'btn dd-round',
    id: 'gpsBtn',
    title: 'Vị trí của tôi',
  })

publish({ centerOnMyLocation, updateMyLocationMarker, updateMarkerStyle, _navZoom: guidanceZoom })

// The track of every guided trip is kept and shared; a place can be marked as the lot's entrance; and tracks are followed.
import { nothing } from 'lit-html'
import { button } from '#components/button'
import { redraw } from '#components/screens'
import { enterGuidance, tripEnds } from '#danduong/guidance/guidance'
import { MAST_ACCURACY } from '#danduong/guidance/off-route'
import { lineFeature, ROUND_LINE } from '#danduong/guidance/route-layer'
import { removeFromMap, setSource } from '#danduong/map/map'
import { page } from '#danduong/page'
import { ownLngLat } from '#danduong/position/marker'
import { lineLength, metresApart, simplifyRoute, withoutJumps } from '#danduong/routing/geometry'
import type { LearnedRoute, Lot, LngLat, RouteStep, SavedRoute } from '#danduong/routing/route'
import { showToast } from '#danduong/toast'
import { formatDistance, USUAL_SPEED } from '#danduong/turns/words'
import { speak } from '#danduong/voice/speech'
import { thisMoment } from '#utils/dates'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { isOffline, whenSaved } from '#utils/documents/when-saved'
import {
  encodeLine,
  forgetShared,
  getSavedRoutesForLot,
  isAtLot,
  keepTrack,
  type OwnTrack,
  shareTracks,
} from './tracks'

const SPACING_METRES = 30
const LEAST_POINTS = 5

/** Tapped places all have the same id, and stand for nothing. */
const keyOf = ({ lotId, name }: Lot) => (lotId === 'custom' ? undefined : (lotId ?? name))

/**
 * The length is measured before the points are thinned out, as a thinned line cuts corners. With
 * fewer than two points left, the track has no coordinates and a length of 0, and stands for its
 * arrivalPoint alone.
 */
function trackOf(lot: Lot, recorded: LngLat[], arrivalPoint: LngLat): OwnTrack {
  const points = withoutJumps(recorded)
  const coordinates = points.length >= 2 ? simplifyRoute(points, SPACING_METRES) : []
  return {
    coordinates,
    distance: coordinates.length ? Math.round(lineLength(points)) : 0,
    savedAt: thisMoment().toISOString(),
    lotName: lot.name,
    farm: lot.farm ?? '',
    pointCount: coordinates.length,
    arrivalPoint,
  }
}
/**
 * The form in which a track is shared. Without a line, false is spread, which adds nothing, so
 * only the entrance is told. A missing entrance becomes null.
 */
const shared = (lotKey: string, { lotName, farm, coordinates, distance, pointCount, arrivalPoint }: OwnTrack) => ({
  lotKey,
  lotName,
  farm,
  ...(coordinates.length >= 2 && { coordsEncoded: encodeLine(coordinates), distance, pointCount }),
  arrivalLng: arrivalPoint?.[0] ?? null,
  arrivalLat: arrivalPoint?.[1] ?? null,
})

/** At the arrival: guidance has recorded the way. */
export function saveRecordedRoute(lot: Lot) {
  const points = page.recordedRoutePoints
  const lotKey = keyOf(lot)
  // Under five points, or at a tapped place, nothing is kept and the recording flag stays as it
  // is.
  if (points.length < LEAST_POINTS || !lotKey) return
  page.isRecordingRoute = false
  const track = trackOf(lot, points, ownLngLat() ?? points.at(-1)!)
  // As an argument, keepTrack runs before anything is sent: the device is tried even when nobody
  // is signed in, and its answer decides which words follow a failed sharing.
  void saveRouteToCloud(lotKey, track, keepTrack(lotKey, track))
}

const NOWHERE = '⚠️ Chưa lưu được đường đi: máy hết chỗ, và chưa chia sẻ được'

/**
 * A caller that leaves isKept out is taken to have the track on the device already.
 */
async function saveRouteToCloud(lotKey: string, track: OwnTrack, isKept = true) {
  if (!page.currentUser) return
  const kept = '💾 Đã lưu đường đi (chưa chia sẻ)'
  try {
    const sent = await whenSaved(shareTracks([shared(lotKey, track)]))
    forgetShared(lotKey, true)
    showToast(sent ? `💾 Đã lưu & chia sẻ đường đi đến ${track.lotName}` : kept)
  } catch (error) {
    console.warn('[Chia sẻ đường]', error)
    showToast(isKept ? kept : NOWHERE)
  }
}

// ---- the entrance, marked by hand while guiding

let markedFor: Lot | undefined
/**
 * Compared as objects: the same lot in another object counts as unmarked.
 */
const isMarked = () => !!markedFor && markedFor === page.selectedLot

/**
 * The checks down to isAtLot come before any change, so a tap refused there leaves no trace. Then
 * the device is tried, the button turns to saved at once, and sharing follows; the mark is undone
 * only when sharing fails and the device has not kept the track either.
 */
async function saveCurrentLocationAsEntrance() {
  const [lot, at] = [page.selectedLot, ownLngLat()]
  const lotKey = lot && keyOf(lot)
  if (!lot || !at || !lotKey) return showToast('⚠️ Chưa có vị trí GPS hoặc chưa chọn lô')
  if (isMarked()) return showToast('📍 Đã lưu vị trí và đường đi rồi')
  const { accuracy = 0 } = page.currentPosition ?? {}
  // The accuracy is a radius in metres: the larger, the worse.
  if (accuracy > MAST_ACCURACY)
    return showToast(`⚠️ Định vị còn sai tới ${formatDistance(accuracy)}. Chờ tín hiệu rõ hơn rồi bấm lại`, 5000)
  if (!isAtLot(lot, at)) return showToast(`⚠️ Bạn chưa tới ${lot.name}. Bấm Lưu khi đã ở cửa vào`, 5000)
  const points = page.recordedRoutePoints
  const last = points.at(-1)
  // This is the recording itself, not a copy, so the place added here stays in it. Within 5 m the
  // last point already stands for the place.
  if (!last || metresApart(last, at) > 5) points.push(at)
  const track: OwnTrack = { ...trackOf(lot, points, at), isManualEntrance: true }
  const isKept = keepTrack(lotKey, track)
  // With no room on the device and nobody signed in, the track would be nowhere. The mark is not
  // set yet, so the button can be pressed again.
  if (!isKept && !page.currentUser) return showToast(NOWHERE, 5000)
  // Set before the waiting, so that a second tap meanwhile ends at isMarked and saves nothing
  // twice.
  markedFor = lot
  redraw()
  const about = track.pointCount ? ` (${track.pointCount} điểm, ${track.distance}m)` : ''
  showToast(`📍 Đã lưu vị trí + đường đi đến ${lot.name}${about}`)
  try {
    await whenSaved(shareTracks([{ ...shared(lotKey, track), isManualEntrance: true }]))
    forgetShared(lotKey, true)
  } catch (error) {
    console.warn('[Cửa vào lô]', error)
    // With the track on the device, being offline needs no further word: the toast above has
    // already said that it is saved.
    if (!isKept) {
      markedFor = undefined // to be pressed again
      redraw()
      showToast(NOWHERE, 5000)
    } else if (!isOffline(error)) showToast('💾 Đã lưu trên máy (chưa chia sẻ)')
  }
}

/**
 * Shown only under guidance to a lot with a key, so a tapped place gets no button.
 */
export const entranceButton = () =>
  page.isNavigating && page.selectedLot && keyOf(page.selectedLot)
    ? button(isMarked() ? '✅ Đã lưu' : '💾 Lưu', saveCurrentLocationAsEntrance, {
        look: isMarked() ? 'btn btn-outline-secondary dd-entrance saved' : 'btn btn-outline-secondary dd-entrance',
        id: 'saveLocationBtn',
        title: isMarked() ? 'Đã lưu vị trí và đường đi' : 'Lưu đường đi và vị trí cửa vào lô',
      })
    : nothing

// ---- shown and followed

export function drawSavedRouteOnMap(coordinates: LngLat[]) {
  // The layer is added anew each time, so the former one with this id has to go first.
  removeFromMap(['saved-route'])
  setSource('saved-route', lineFeature(coordinates))
  page.map?.addLayer({
    id: 'saved-route',
    type: 'line',
    source: 'saved-route',
    layout: ROUND_LINE,
    paint: { 'line-color': '#27ae60', 'line-width': 5, 'line-dasharray': [2, 2] },
  })
}

/**
 * Makes a route of two steps out of a track: the first carries the whole line and its length, the
 * second is the arrival with 0 m, so that the steps add up to the route. No turns are announced
 * between them. A track without points starts nothing.
 */
function followTrack({ coordinates, distance }: Pick<SavedRoute, 'coordinates' | 'distance'>, lot: Lot, words: string) {
  const [first, last] = [coordinates[0], coordinates.at(-1)]
  if (!first || !last) return
  const duration = distance / USUAL_SPEED
  const steps: RouteStep[] = [
    {
      maneuver: { type: 'depart', modifier: '', location: first, instruction: words },
      geometry: { type: 'LineString', coordinates },
      distance,
      duration,
    },
    {
      maneuver: { type: 'arrive', modifier: '', location: last, instruction: `Đã đến ${lot.name}` },
      geometry: { type: 'LineString', coordinates: [last] },
      distance: 0,
      duration: 0,
    },
  ]
  page.selectedLot = lot
  enterGuidance({ steps, coordinates, distance, duration })
  speak(words)
}
/** A track leads away from where it was begun: people also stand at its other end. */
const towards = <Track extends { coordinates: LngLat[] }>(track: Track): Track => {
  const [at, first, last] = [ownLngLat(), track.coordinates[0], track.coordinates.at(-1)]
  // Half of the test: the person stands nearer to the last point. The lot must also lie nearer to
  // the first. At 50 m from the last and 900 m from the first, with the lot 40 m from the first
  // and 800 m from the last, the track is turned; with the lot at the last point too, it stays.
  const turned = at && first && last && page.selectedLot && metresApart(at, last) < metresApart(at, first)
  // The centre has its latitude first, the points of a track their longitude.
  const [lat, lng] = page.selectedLot?.center ?? [0, 0]
  return turned && metresApart(first, [lng, lat]) < metresApart(last, [lng, lat])
    ? { ...track, coordinates: [...track.coordinates].reverse() }
    : track
}

export function useSavedRoute(savedRoute: SavedRoute, lot: Lot) {
  const track = towards(savedRoute)
  // Read after the turning, else it could be the end where the person stands.
  const coord = track.coordinates.at(-1)
  if (coord) lot._smartDest = { coord, type: 'entrance' } // one arrives where the track ends, not between all entrances
  followTrack(track, lot, 'Đi theo đường đã lưu')
  showToast('🟢 Đang dẫn theo đường đã lưu')
}
/**
 * A way such as routeOnNetwork gives already runs from the start to the goal, so it is not turned
 * as a saved track may be.
 */
export function useLearnedRoute(learnedRoute: LearnedRoute, lot: Lot) {
  followTrack(learnedRoute, lot, 'Đi theo tuyến ngắn nhất đã học')
  showToast('🧠 Đang dẫn theo tuyến ngắn nhất đã học')
}

// Arriving is enough to save the way; the button is only for marking the entrance by hand.
onChanged('arrived', saveRecordedRoute)
tripEnds.push(() => (markedFor = undefined)) // on the next trip the entrance can be marked better

publish({ saveRecordedRoute, getSavedRoutesForLot, drawSavedRouteOnMap, useSavedRoute, useLearnedRoute })
publish({ saveRouteToCloud, saveCurrentLocationAsEntrance })

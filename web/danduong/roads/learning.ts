// The page learns roads by itself: where somebody drives without guidance, and by which edge lots are reached.
import { page } from '#danduong/page'
import { ownLngLat } from '#danduong/position/marker'
import { fixListeners } from '#danduong/position/position'
import { lotCentre, getLotId } from '#danduong/map/lots'
import { nearestBorderSample, lineLength, metresApart, simplifyRoute } from '#danduong/routing/geometry'
import type { LngLat } from '#danduong/routing/route'
import type { GardenFeature } from '#records/garden-map'
import { thisMoment } from '#utils/dates'
import { deviceText, deviceValue, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { encodeLine, forgetAllShared, shareOnce } from './tracks'

const SWITCH = 'ddHocDuong'
const ROUTES = 'autoLearnRoutes'
const ENTRANCES = 'learnedLotEntrances'
const MAX_SEGMENTS = 200
const MOST_WHEN_FULL = 50
const BATCH_SIZE = 20

/** Positions so near are one place; so far apart are no road; this many make a segment; after this time it ends. */
const [NEAR, FAR, SEGMENT, PAUSE] = [15, 150, 100, 3 * 60_000]
const LEAST_METRES = 200
const MAX_ACCURACY = 30
const LOT_REACH = 500

export interface LearnedSegment {
  coordinates: LngLat[]
  pointCount: number
  distance: number
  savedAt: string
  cloudSynced: boolean
}

export const learnedSegments = (): LearnedSegment[] => {
  const kept = deviceValue<LearnedSegment[]>(ROUTES)
  return Array.isArray(kept) ? kept.filter((one) => Array.isArray(one?.coordinates)) : []
}
const keep = (segments: LearnedSegment[]) =>
  keepOnDevice(ROUTES, segments.slice(-MAX_SEGMENTS)) || keepOnDevice(ROUTES, segments.slice(-MOST_WHEN_FULL))

page.isAutoLearnEnabled = deviceText(SWITCH) !== '0'
export function setLearning(on: boolean) {
  if (!on) flushTrail()
  page.isAutoLearnEnabled = on
  keepOnDevice(SWITCH, on ? '1' : '0')
}

/** The trail becomes a segment, unless it hardly leaves its place. */
function flushTrail() {
  const trail = page.autoLearnPoints
  page.autoLearnPoints = []
  const distance = Math.round(lineLength(trail))
  if (trail.length < 5 || distance < LEAST_METRES) return
  const coordinates = simplifyRoute(trail, 30)
  const segment = { coordinates, pointCount: coordinates.length, distance, savedAt: thisMoment().toISOString() }
  keep([...learnedSegments(), { ...segment, cloudSynced: false }])
  void saveAutoLearnToCloud()
}

let lastAt = 0
function learn(at: LngLat) {
  const trail = page.autoLearnPoints
  const last = trail.at(-1)
  if (last && (metresApart(last, at) > FAR || Date.now() - lastAt > PAUSE)) flushTrail()
  else if (last && metresApart(last, at) < NEAR) return
  page.autoLearnPoints.push(at)
  lastAt = Date.now()
  if (page.autoLearnPoints.length < SEGMENT) return
  flushTrail()
  page.autoLearnPoints.push(at) // the next segment goes on from here
}

// ---- the lots' entrances

interface Entrance {
  coord: LngLat
  distance: number
  savedAt: string
}
const entrances = () => {
  const kept = deviceValue<Record<string, Entrance>>(ENTRANCES)
  return kept && typeof kept === 'object' && !Array.isArray(kept) ? kept : {}
}
export function getLearnedLotEntrance(lotKey: string): Entrance | undefined {
  const all = entrances()
  return Object.hasOwn(all, lotKey) ? all[lotKey] : undefined
}
/** Metres. */
const EDGE_METRES = 30
/** A lot may have been drawn anew since its entrance was learned. */
export const isOnEdge = (lot: GardenFeature, { coord }: Entrance) =>
  (nearestBorderSample(lot, ...coord)?.distance ?? Infinity) <= EDGE_METRES

/** The nearest point of the edge of each lot around, wherever somebody came nearer than before. */
function learnEntrances([lng, lat]: LngLat) {
  const all = entrances()
  let changed = false
  for (const lot of page.geoJsonData?.features ?? []) {
    const centre = lotCentre(lot)
    // Most lots are far away: that is seen without geometry.
    if (!centre || Math.abs(centre[0] - lng) > 0.006 || Math.abs(centre[1] - lat) > 0.006) continue
    if (metresApart(centre, [lng, lat]) > LOT_REACH) continue
    const found = nearestBorderSample(lot, lng, lat)
    const key = getLotId(lot)
    const distance = Math.round(found?.distance ?? Infinity)
    const known = all[key]
    if (!found || (known && distance >= known.distance && isOnEdge(lot, known))) continue
    all[key] = { coord: found.coord, distance, savedAt: thisMoment().toISOString() }
    changed = true
  }
  if (changed) keepOnDevice(ENTRANCES, all)
}

let seenFrom: LngLat | undefined
fixListeners.push(({ accuracy }) => {
  const at = ownLngLat()
  if (!at || !page.isAutoLearnEnabled || accuracy > MAX_ACCURACY) return
  learn(at)
  if (seenFrom && metresApart(seenFrom, at) < NEAR) return
  seenFrom = at
  learnEntrances(at)
})
globalThis.addEventListener?.('pagehide', () => page.isAutoLearnEnabled && flushTrail())

// ---- shared with everybody

let sending = false
async function saveAutoLearnToCloud() {
  if (sending || !page.currentUser || !navigator.onLine) return
  const segments = learnedSegments()
    .filter(({ cloudSynced }) => !cloudSynced)
    .slice(0, BATCH_SIZE)
  if (!segments.length) return
  sending = true
  try {
    const shared = ({ coordinates, distance, pointCount }: LearnedSegment) => ({
      lotKey: '__autolearn__',
      lotName: 'Auto-learn',
      farm: '',
      coordsEncoded: encodeLine(coordinates),
      distance,
      pointCount,
      arrivalLng: null,
      arrivalLat: null,
      isAutoLearn: true as const,
    })
    // The page may be left before it hears that they have arrived.
    await shareOnce(
      segments.map((one) => [one.savedAt, shared(one)]),
      'Anonymous',
    )
    const sent = new Set(segments.map(({ savedAt }) => savedAt))
    keep(learnedSegments().map((one) => (sent.has(one.savedAt) ? { ...one, cloudSynced: true } : one)))
    forgetAllShared()
  } catch (error) {
    console.warn('[Học đường] chưa chia sẻ được:', error)
  } finally {
    sending = false
  }
}

publish({ getLearnedLotEntrance, saveAutoLearnToCloud })

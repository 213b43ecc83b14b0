// Tracks by destination: those of this device, and those that colleagues share.
import { keysOfLot } from '#danduong/map/alerts'
import { page, type SignedInUser } from '#danduong/page'
import { lineLength, metresApart, nearestLotEdgeCoord } from '#danduong/routing/geometry'
import type { Lot, LngLat, SavedRoute } from '#danduong/routing/route'
import { nameOfPerson } from '#records/personnel'
import { SHARED_ROUTES, type SharedRoute } from '#records/shared-routes'
import { instantOf, type StoredDate, thisMoment } from '#utils/dates'
import { deviceValue, keepOnDevice } from '#utils/device-store'

// ---- on this device

export interface OwnTrack extends SavedRoute {
  lotName: string
  farm: string
  arrivalPoint?: LngLat
  isManualEntrance?: true
}
const KEY = 'savedRoutes'
const MAX_TRACKS = 3

/** Older tracks may lack their line or its length. */
const complete = <Track extends Partial<SavedRoute>>(track: Track) => {
  const coordinates = Array.isArray(track.coordinates) ? track.coordinates : []
  return { ...track, coordinates, distance: Number(track.distance) || Math.round(lineLength(coordinates)) }
}

export function getSavedRoutes(): Record<string, OwnTrack[]> {
  const kept = Object.entries(deviceValue<Record<string, (OwnTrack | null)[]>>(KEY) ?? {})
  return Object.fromEntries(
    kept.map(([key, tracks]) => [
      key,
      Array.isArray(tracks) ? tracks.flatMap((one) => (one ? [complete(one)] : [])) : [],
    ]),
  )
}
function under(lotKey: string) {
  const all = getSavedRoutes()
  return Object.hasOwn(all, lotKey) ? all[lotKey]! : []
}
export const getSavedRoutesForLot = (lotKey: string): OwnTrack[] => keysOfLot(lotKey).flatMap((key) => under(key))
/** False: the device has no room. */
export function keepTrack(lotKey: string, track: OwnTrack): boolean {
  const all = { ...getSavedRoutes(), [lotKey]: [track, ...under(lotKey)].slice(0, MAX_TRACKS) }
  const kept = keepOnDevice(KEY, all)
  if (!kept) console.warn('[Đường đã lưu] máy không còn chỗ')
  return kept
}

// ---- shared

export const encodeLine = (coords: LngLat[]) =>
  coords.map(([lng, lat]) => `${lng.toFixed(6)},${lat.toFixed(6)}`).join(';')
export const decodeLine = (text: string): LngLat[] =>
  text.split(';').flatMap((pair) => {
    const [lng = NaN, lat = NaN] = pair.split(',').map(parseFloat)
    return Number.isFinite(lng) && Number.isFinite(lat) ? [[lng, lat] as LngLat] : []
  })

const CLOUD_CACHE_TTL = 10 * 60_000
const ALL_CLOUD_ROUTES_TTL = 30 * 60_000
const isFresh = <Value>(kept: { at: number; value: Value } | undefined, age: number) =>
  !!kept && Date.now() - kept.at < age

interface Kept<Value> {
  at: number
  value: Value
}
const cloudRoutes = new Map<string, Kept<SavedRoute[]>>()
const lotEntrances = new Map<string, Kept<{ coord: LngLat; count: number }>>()
let allCloudRoutes: Kept<{ coordinates: LngLat[]; distance: number; lotKey: string }[]> | undefined

type Fields = Omit<SharedRoute, 'savedAt' | 'savedBy' | 'savedByName' | 'createdAt'>

/** `at`: the server's time. */
const record = (track: Fields, user: SignedInUser, at: unknown, nobody = 'Ẩn danh') => ({
  ...track,
  savedAt: thisMoment().toISOString(),
  savedBy: user.id,
  savedByName: nameOfPerson(user) || nobody,
  createdAt: at,
})

/** Sends tracks in one piece. False: only signed-in people share. Settles when the server has them. */
export async function shareTracks(tracks: Fields[]): Promise<boolean> {
  const user = page.currentUser
  if (!user) return false
  const { collection, db, doc, serverTimestamp, writeBatch } = await import('#danduong/documents')
  const batch = writeBatch(db)
  for (const track of tracks) batch.set(doc(collection(db, SHARED_ROUTES)), record(track, user, serverTimestamp()))
  await batch.commitLater()
  return true
}

/** Sends now or fails. Each name stands for one track of the person: one that has arrived before is not stored again. */
export async function shareOnce(tracks: [name: string, track: Fields][], nobody: string) {
  const user = page.currentUser
  if (!user) return
  const { db, doc, runTransaction, serverTimestamp } = await import('#danduong/documents')
  const { sentAgain } = await import('#utils/documents/once')
  const store = () =>
    runTransaction(db, async (transaction) => {
      const places = tracks.map(([name]) => doc(db, SHARED_ROUTES, `${user.id}-${name}`))
      const there = await Promise.all(places.map((place) => transaction.get(place)))
      for (const [i, [, track]] of tracks.entries())
        if (!there[i]!.exists()) transaction.set(places[i]!, record(track, user, serverTimestamp(), nobody))
    })
  await sentAgain(store)
}
export const forgetShared = (lotKey: string, entrance = false) => {
  cloudRoutes.delete(lotKey)
  if (entrance) lotEntrances.delete(lotKey)
}
export const forgetAllShared = () => (allCloudRoutes = undefined)

async function newest(most: number, lotKey?: string) {
  const { answered, collection, db, getDocs, limit, orderBy, query, where } = await import('#danduong/documents')
  const order = [orderBy('createdAt', 'desc'), limit(most)]
  const all = collection(db, SHARED_ROUTES)
  const found = await getDocs(
    lotKey === undefined ? query(all, ...order) : query(all, where('lotKey', 'in', keysOfLot(lotKey)), ...order),
  )
  return answered(found).docs.map((one) => ({ ...(one.data() as SharedRoute), id: one.id }))
}

const TIMEOUT_MS = 3000
const PAUSE_MS = 30_000
let silentUntil = 0
const hasLine = () => !!page.currentUser && navigator.onLine
/** Nobody waits for a network that has just kept somebody waiting, until it answers. */
const mayAsk = () => hasLine() && Date.now() >= silentUntil

/** Nobody waits long for them: they only add to what the device knows. A late answer serves the next search. */
async function inTime<Value>(answer: Promise<Value>): Promise<Value> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<never>((_, fail) => {
    timer = setTimeout(() => {
      silentUntil = Date.now() + PAUSE_MS
      void answer.then(
        () => (silentUntil = 0),
        () => {},
      )
      fail(new Error('mạng yếu, không chờ nữa'))
    }, TIMEOUT_MS)
  })
  return Promise.race([answer, late]).finally(() => clearTimeout(timer))
}

type CloudRoutes = (SavedRoute & { id: string })[]
/** `late` gets what a weak network brings after the patience has ended: the first answer in a garden nearly always. */
export async function getCloudRoutesForLot(lotKey: string, late?: (routes: CloudRoutes) => void): Promise<CloudRoutes> {
  const kept = cloudRoutes.get(lotKey)
  if (isFresh(kept, CLOUD_CACHE_TTL)) return kept!.value as CloudRoutes
  if (!(late ? hasLine() : mayAsk())) return []
  const read = async () => {
    const value = (await newest(10, lotKey)).flatMap((one) => {
      const { id, coordsEncoded, savedBy, distance, savedAt, savedByName, pointCount } = one
      if (savedBy === page.currentUser?.id || !coordsEncoded) return []
      const coordinates = decodeLine(coordsEncoded)
      return [complete({ id, coordinates, distance, savedAt, savedByName, pointCount, isCloud: true })]
    })
    cloudRoutes.set(lotKey, { at: Date.now(), value })
    return value
  }
  const isSilent = !mayAsk()
  const reading = read()
  try {
    if (!isSilent) return await inTime(reading)
  } catch (error) {
    console.warn('[Đường chia sẻ]', error)
  }
  void reading.then(late, () => {})
  return []
}

/** Metres: who marked an entrance further away was not at the lot, and would lead everybody astray. */
const NEAR_LOT = 5000
const NEAR_EDGE = 500
/** Metres around a marked entrance: who arrives there used it. */
const ENTRANCE_METRES = 100

type EdgeAt = (from: LngLat) => LngLat | undefined
function isNear(at: LngLat, centre?: LngLat, edgeAt?: EdgeAt) {
  const edge = edgeAt?.(at)
  return edge ? metresApart(at, edge) <= NEAR_EDGE : !centre || metresApart(at, centre) < NEAR_LOT
}
/** Near enough for an entrance. */
export const isAtLot = (lot: Lot, at: LngLat) =>
  isNear(at, [lot.center[1], lot.center[0]], (from) => lot._navTarget ?? nearestLotEdgeCoord(lot, from))
/** Ways may have been saved before their driver was there, and places move. */
export const leadsTo = (lot: Lot, { coordinates }: Pick<SavedRoute, 'coordinates'>) =>
  coordinates.length >= 2 && [coordinates[0]!, coordinates.at(-1)!].some((end) => isAtLot(lot, end))

interface Arrival {
  at: LngLat
  /** Epoch ms. */
  time: number
  marked?: boolean
}

const millis = (time: StoredDate) => instantOf(time)?.getTime() ?? 0

/** Lots are entered from several roads, and between these stand trees: those who arrived at the most used place. */
const atOnePlace = (arrivals: Arrival[]) =>
  arrivals
    .map(({ at }) => arrivals.filter((other) => metresApart(other.at, at) <= ENTRANCE_METRES))
    .reduce((most, some) => (some.length > most.length ? some : most), [])

/** Who marks an entrance corrects the marks before, and those who were led to them. */
function ofLastMark(arrivals: Arrival[], hasOutline: boolean): Arrival[] {
  const marks = arrivals.filter(({ marked }) => marked)
  if (!marks.length) return hasOutline ? atOnePlace(arrivals) : arrivals
  const last = marks.reduce((one, other) => (other.time > one.time ? other : one))
  return arrivals.filter(({ at }) => metresApart(at, last.at) <= ENTRANCE_METRES)
}

/**
 * Where people were when they had arrived: the mean of the arrivals near `centre`, the middle of the lot, or at the entrance that
 * somebody marked last. `edgeAt`: the point of the lot's edge that lies nearest to another.
 */
export async function getLotEntrancePoint(
  lotKey: string,
  centre?: LngLat,
  edgeAt?: EdgeAt,
): Promise<{ coord: LngLat; count: number } | undefined> {
  const kept = lotEntrances.get(lotKey)
  if (isFresh(kept, CLOUD_CACHE_TTL)) return kept!.value
  const arrivals: Arrival[] = getSavedRoutesForLot(lotKey).flatMap(({ arrivalPoint, savedAt, isManualEntrance }) =>
    arrivalPoint ? [{ at: arrivalPoint, time: millis(savedAt), marked: isManualEntrance }] : [],
  )
  let complete = false
  try {
    if (mayAsk()) {
      for (const { arrivalLng, arrivalLat, createdAt, savedAt, isManualEntrance } of await inTime(newest(20, lotKey)))
        if (arrivalLng && arrivalLat) {
          // A mark made in a garden without a network may arrive after its correction.
          const time = Math.min(millis(createdAt), millis(savedAt) || Infinity)
          arrivals.push({ at: [arrivalLng, arrivalLat], time, marked: isManualEntrance })
        }
      complete = true
    }
  } catch (error) {
    console.warn('[Cửa vào lô]', error)
  }
  const there = arrivals.filter(({ at }) => isNear(at, centre, edgeAt))
  const hasOutline = there.some(({ at }) => edgeAt?.(at))
  const points = ofLastMark(there, hasOutline).map(({ at }) => at)
  if (!points.length) return undefined
  const mean = (axis: 0 | 1) => points.reduce((sum, point) => sum + point[axis], 0) / points.length
  const value = { coord: [mean(0), mean(1)] as LngLat, count: points.length }
  if (complete) lotEntrances.set(lotKey, { at: Date.now(), value })
  return value
}

export async function fetchAllCloudRoutesForNetwork() {
  if (isFresh(allCloudRoutes, ALL_CLOUD_ROUTES_TTL) || !mayAsk()) return allCloudRoutes?.value ?? []
  const read = async () => {
    const value = (await newest(300)).flatMap(({ coordsEncoded, distance = 0, lotKey }) =>
      coordsEncoded ? [{ coordinates: decodeLine(coordsEncoded), distance, lotKey }] : [],
    )
    allCloudRoutes = { at: Date.now(), value }
    return value
  }
  try {
    return await inTime(read())
  } catch (error) {
    console.warn('[Mạng đường chung]', error)
    return allCloudRoutes?.value ?? []
  }
}

// The garden map as pages read and replace it: from the device's copy where there is one, else from the documents.
import {
  APP_SETTINGS,
  GARDEN_MAP,
  GARDEN_MAP_BEFORE,
  GARDEN_MAP_VERSION,
  type GardenMap,
  type GardenMapDocument,
  type GardenMapVersion,
  MAP_COPY,
  mapDocuments,
} from '#records/garden-map'
import { thisMoment } from '#utils/dates'
import { db, doc, getDoc, getDocFromServer, writeBatch } from '#utils/db'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { type Outline, positionsFault } from './geo'
import { whenOthersRest } from '#utils/page/idle'
import { keepMapCopy, parsedMap } from './map-copy'
import { changed } from '#utils/news'
import { breathe } from '#utils/page/slices'

/** What a document may hold, less some room for the other fields. */
const MOST_BYTES = 1_048_000

const EMPTY: GardenMap = { type: 'FeatureCollection', features: [] }

let asking = false
let renewedTo = ''
/** The copy may be of before a correction: behind all else the small document of its version is asked. */
async function renewCopy() {
  if (asking) return
  asking = true
  try {
    await whenOthersRest()
    const version = (await getDocFromServer(doc(db, APP_SETTINGS, GARDEN_MAP_VERSION))).data()
    const { updatedAt } = (version ?? {}) as Partial<GardenMapVersion>
    if (!updatedAt || updatedAt === renewedTo || updatedAt === deviceText(MAP_COPY.stamp)) return
    await readGardenMap({ fresh: true })
    renewedTo = updatedAt
    changed('gardenMap')
  } catch (error) {
    console.debug('[garden map]', (error as Error).message)
  } finally {
    asking = false
  }
}

/**
 * The map, without features when none was ever uploaded. A failed read rejects. With `fresh` the server is asked, and
 * the device's copy stays until the answer is there; else a newer map is told as news when it has come.
 */
export async function readGardenMap({ fresh = false } = {}): Promise<GardenMap> {
  const copy = fresh ? undefined : parsedMap(deviceText(MAP_COPY.data))
  if (copy) {
    void renewCopy()
    return copy
  }
  const snapshot = await (fresh ? getDocFromServer : getDoc)(doc(db, APP_SETTINGS, GARDEN_MAP))
  const stored = snapshot.data() as Partial<GardenMapDocument> | undefined
  if (!stored?.data) {
    if (snapshot.metadata.fromCache) throw new Error('Chưa tải được bản đồ vườn: thiết bị đang ngoại tuyến')
    for (const key of Object.values(MAP_COPY)) keepOnDevice(key, undefined)
    return EMPTY
  }
  const map = parsedMap(stored.data)
  if (!map) throw new Error('Bản đồ vườn trên máy chủ bị hỏng')
  await breathe() // a phone takes long to read it, and as long again to keep it
  keepMapCopy(stored.data, stored.updatedAt ?? '')
  return map
}

/** The map that was replaced last, and since when it had held; undefined: there was none. */
export async function mapBefore() {
  const stored = (await getDocFromServer(doc(db, APP_SETTINGS, GARDEN_MAP_BEFORE))).data() as
    | Partial<GardenMapDocument>
    | undefined
  const map = stored?.data && parsedMap(stored.data)
  return map ? { map, since: stored.updatedAt ?? '' } : undefined
}

/** Reads a chosen file; throws when it is no map. */
export function readMapFile(text: string): GardenMap {
  const map = JSON.parse(text) as GardenMap | null
  if (map?.type !== 'FeatureCollection' || !Array.isArray(map.features) || !map.features.length)
    throw new Error('File không phải FeatureCollection hợp lệ hoặc rỗng')
  const outlines = map.features.map((feature) => feature?.geometry as Outline | null)
  const fault = positionsFault(outlines)
  if (fault) throw new Error(fault)
  // One lot off the earth, and every map that shows the whole garden shows the whole earth.
  const off = map.features.filter((_, at) => positionsFault([outlines[at]]))
  if (off.length) {
    const names = off.slice(0, 5).map((feature) => {
      const { MALO, Malo } = feature.properties ?? {}
      return MALO || Malo || `thứ ${map.features.indexOf(feature) + 1}`
    })
    const which = `${names.join(', ')}${off.length > 5 ? '…' : ''}`
    throw new Error(`hãy vẽ lại ${off.length} lô có tọa độ không phải kinh độ, vĩ độ (WGS 84): ${which}`)
  }
  return map
}

/** Replaces the map for everybody. */
export async function saveGardenMap(map: GardenMap) {
  const { document, version } = mapDocuments(map, thisMoment())
  if (new Blob([document.data]).size > MOST_BYTES)
    throw new Error('bản đồ lớn hơn 1 MB — hãy đơn giản hóa polygon hoặc bỏ bớt thuộc tính')
  const batch = writeBatch(db)
  batch.set(doc(db, APP_SETTINGS, GARDEN_MAP), document, { merge: true })
  batch.set(doc(db, APP_SETTINGS, GARDEN_MAP_VERSION), version, { merge: true })
  await batch.commit()
  keepMapCopy(document.data, document.updatedAt)
}

declare module '#utils/news' {
  interface News {
    /** The device has a newer garden map than the one that this page began with. */
    gardenMap: void
  }
}

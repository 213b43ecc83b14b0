// The garden map in use: from the device, else as shipped with the page, else from the back end; and its newer versions.
import { html, nothing } from 'lit-html'
import { showAlert } from '#components/dialog'
import { redraw } from '#components/screens'
import { page } from '#danduong/page'
import { loadRoadGraph } from '#danduong/routing/road-graph'
import { showToast } from '#danduong/toast'
import {
  APP_SETTINGS,
  GARDEN_MAP,
  GARDEN_MAP_VERSION,
  type GardenMap,
  type GardenMapDocument,
  type GardenMapVersion,
  MAP_COPY,
} from '#records/garden-map'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { keepMapCopy, parsedMap } from '#utils/map/map-copy'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { breathe } from '#utils/page/slices'
import { loadAlerts } from './alerts'
import { populateFarmFilter, renderGeoJson } from './lot-layer'

const MAP_STAMP_KEY = MAP_COPY.stamp
const SHIPPED = 'geojson/dorvan_lots.geojson'

/**
 * A map that can be read but has no lots counts as none, so callers go on to their next source or
 * refuse it.
 */
const withLots = (text: string | null | undefined) => {
  const map = parsedMap(text)
  return map?.features.length ? map : undefined
}

/**
 * Puts a map into use. page.geoJsonData has to be set first, because the farm filter and the
 * drawing both read it. The filter only gains farms here: those of the map before stay in
 * page.allFarms.
 */
async function take(map: GardenMap) {
  page.geoJsonData = map
  page.farmFilter = '' // all lots are drawn
  populateFarmFilter()
  await breathe()
  renderGeoJson()
  void _alertsInBackground()
}

/**
 * Asks the server and not the library's cache, so it rejects without a network; callers catch
 * that. A document that does not exist gives undefined.
 */
async function readDocument<Document>(id: string) {
  const { db, doc, getDocFromServer } = await import('#danduong/documents')
  return (await getDocFromServer(doc(db, APP_SETTINGS, id))).data() as Partial<Document> | undefined
}

/**
 * A failed write costs only the copy on the device: the map is still used on this visit.
 */
function keep(data: string, stamp: string) {
  if (!keepMapCopy(data, stamp)) console.warn('Không lưu được vào bộ nhớ máy')
}

/**
 * Tries the sources in turn, each only if those before gave nothing. shippedMap and storedMap
 * catch their own errors and answer undefined, so a failing source does not keep the next from
 * being asked.
 */
export async function loadGeoJson() {
  try {
    const copy = deviceText(MAP_COPY.data)
    let map = withLots(copy)
    // The stamp goes together with the data. Left behind, it would make checkMapUpdate take a map
    // that is no longer on the device for the current one.
    if (copy && !map) for (const key of Object.values(MAP_COPY)) keepOnDevice(key, undefined) // unreadable: the next source
    map ??= await shippedMap()
    map ??= await storedMap()
    await breathe()
    if (map) await take(map)
    else showToast('⚠️ Chưa có bản đồ vườn. Cần vào mạng một lần để tải về.', 6000)
  } catch (error) {
    console.error('[Bản đồ vườn]', error)
    showToast('Lỗi tải bản đồ vườn')
  }
}

async function shippedMap() {
  try {
    const response = await fetch(SHIPPED)
    if (!response.ok) return undefined
    const text = await response.text()
    const map = withLots(text)
    // Thrown only to reach the catch below, which logs it; for the caller it is the same as a
    // missing file.
    if (!map) throw new Error('no map')
    // This stamp differs from the time that the server gives its map, so checkMapUpdate offers the
    // server's map to a device that has the shipped one.
    keep(text, 'bundled')
    return map
  } catch (error) {
    console.warn('Không đọc được bản đồ nhúng:', error)
    return undefined
  }
}

async function storedMap() {
  if (!page.currentUser || !navigator.onLine) return undefined
  try {
    const { data, updatedAt = '' } = (await readDocument<GardenMapDocument>(GARDEN_MAP)) ?? {}
    const map = withLots(data)
    // A document without a time is kept under an empty stamp, and then whatever version has a time
    // is offered as newer.
    if (map) keep(data!, updatedAt)
    return map
  } catch (error) {
    console.warn('[Bản đồ vườn]', error)
    return undefined
  }
}

/** What follows every new map: catalog, places, roads, alerts. Nobody waits for it. */
async function _alertsInBackground() {
  await breathe()
  changed('lotsKnown')
  setTimeout(() => {
    // Nobody awaits this promise, so it needs its own catch: a failure would otherwise be an
    // unhandled rejection.
    loadRoadGraph().catch((error: unknown) => console.warn('[Đường offline] dựng sẵn lỗi:', error))
  }, 3000)
  await loadAlerts()
}

// ---- newer versions

let offered: Partial<GardenMapVersion> | undefined

/** Offers a newer map. Answers its version, else null; `silent`: says nothing when there is none. */
export async function checkMapUpdate(silent: boolean): Promise<Partial<GardenMapVersion> | null> {
  if (!navigator.onLine) return null
  try {
    const version = await readDocument<GardenMapVersion>(GARDEN_MAP_VERSION)
    if (!version) return null
    // Compares for equality, not for order: a differing stamp on the server is offered, be it
    // later or earlier. A device without a stamp counts as '', which matches no version that has a
    // time.
    if (!version.updatedAt || version.updatedAt === (deviceText(MAP_STAMP_KEY) ?? '')) {
      if (!silent) showToast('✅ Bản đồ đang là mới nhất')
      return null
    }
    showMapUpdateBanner(version)
    return version
  } catch (error) {
    console.warn('[Bản đồ vườn]', error)
    if (!silent) showToast('Chưa hỏi được máy chủ về bản đồ mới. Kiểm tra mạng rồi thử lại.', 4000)
    return null
  }
}

/**
 * Says aloud why nothing can be fetched; checkMapUpdate by itself answers null without a word when
 * offline.
 */
export async function mapUpdateFromMenu() {
  if (!navigator.onLine) return showToast('⚠️ Cần có mạng để tải bản đồ mới')
  if (!page.currentUser) return showToast('Đăng nhập để tải bản đồ vườn mới')
  await checkMapUpdate(false)
}

function showMapUpdateBanner(version: Partial<GardenMapVersion>) {
  // An offer already made stays until the banner is closed. The download does not depend on it:
  // applyMapUpdate reads the map document afresh.
  offered ??= version
  redraw()
}
function closeBanner() {
  offered = undefined
  redraw()
}

/**
 * While guidance runs or a panel is open the banner is only hidden: the offer is kept and shows
 * again afterwards.
 */
export const mapUpdateView = () =>
  !offered || page.isNavigating || page.optionsOpen || page.navPanelOpen
    ? nothing
    : html`<div class="k-over dd-update" id="mapUpdBar" role="status">
        <div>
          <strong>🗺️ Có bản đồ vườn mới</strong><br />
          Cập nhật ngày ${offered.updatedAt?.slice(0, 10)}${offered.featureCount ? ` · ${offered.featureCount} lô` : ''}
        </div>
        <button type="button" class="btn btn-outline-secondary" @click=${closeBanner}>Để sau</button>
        <button
          type="button"
          class="btn btn-primary"
          @click=${() => {
            closeBanner()
            void applyMapUpdate()
          }}
        >
          Cập nhật
        </button>
      </div>`

/**
 * Parses the download before it writes anything, so an unusable one leaves both the copy on the
 * device and the map on the page as they were. If only the writing fails, the new map is still
 * taken for this visit.
 */
async function applyMapUpdate() {
  if (!navigator.onLine) return showToast('⚠️ Cần có mạng để tải bản đồ mới')
  showToast('⏳ Đang tải bản đồ mới…', 60_000)
  try {
    const { data, updatedAt = '' } = (await readDocument<GardenMapDocument>(GARDEN_MAP)) ?? {}
    if (!data) return showToast('⚠️ Máy chủ chưa có bản đồ')
    const map = withLots(data)
    if (!map) return showToast('⚠️ Bản đồ tải về không hợp lệ — giữ nguyên bản cũ')
    if (!keepMapCopy(data, updatedAt)) console.warn('Không lưu được bản đồ mới vào máy')
    await take(map)
    showToast(`✅ Đã cập nhật bản đồ: ${map.features.length} lô`)
  } catch (error) {
    showToast(`❌ Tải bản đồ mới lỗi: ${(error as Error).message || ''}`, 5000)
  }
}

/**
 * Each check catches its own error and turns it into a line, so the report comes out complete even
 * when everything fails.
 */
export async function checkOfflineData() {
  const lines: string[] = []
  for (const path of [SHIPPED, 'geojson/roads-graph.json', 'geojson/version.json'])
    try {
      const response = await fetch(path)
      // Counts characters in units of 1024 × 1024, not bytes: 2,621,440 characters show as 2.50
      // MB, and an accented letter counts once though it takes more bytes.
      const size = response.ok ? (await response.text()).length / 1_048_576 : 0
      lines.push(response.ok ? `✓ ${path} → ${size.toFixed(2)} MB` : `✗ ${path} → HTTP ${response.status}`)
    } catch (error) {
      lines.push(`✗ ${path} → ${(error as Error).message || 'lỗi'}`)
    }
  try {
    // A file that arrives may still not give a usable graph, so the graph itself is loaded too.
    const { nodes, edges } = await loadRoadGraph()
    lines.push(`✓ Mạng đường: ${nodes.length} nút, ${edges.length} cạnh`)
  } catch (error) {
    lines.push(`✗ Mạng đường: ${(error as Error).message || 'lỗi'}`)
  }
  lines.push(`Bản đồ lô đang dùng: ${deviceText(MAP_STAMP_KEY) || '(chưa rõ)'}`)
  lines.push(`Địa chỉ trang: ${location.href}`, `Mạng: ${navigator.onLine ? 'có' : 'không'}`)
  await showAlert(lines.join('\n'), 'KIỂM TRA DỮ LIỆU OFFLINE')
}

publish({ loadGeoJson, checkMapUpdate, showMapUpdateBanner, applyMapUpdate, checkOfflineData, mapUpdateFromMenu })
publish({ _alertsInBackground })
declare module '#utils/news' {
  interface News {
    /** The map has its lots, or somebody has signed in who may read more about them. */
    lotsKnown: void
  }
}

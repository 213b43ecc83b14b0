// "Tải trước vùng đội": the map pictures around a team's lots, kept for a garden without a signal; and whether all that
// the page needs there lies on the device.
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { DOI_TEN } from '#danduong/map/lots'
import { tileUrl } from '#danduong/map/styles'
import { menuStates } from '#danduong/menu/menu'
import { showToast } from '#danduong/toast'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { rightNow } from '#utils/server/server-clock'
import { chooseTeam, OWN_TEAM, teamTiles } from './areas'

/** The offline worker's caches. */
const CACHES = { app: 'dd-app-dd-v2', library: 'dd-lib-v1', pictures: 'dd-map-v2' }
const AREA = 'ddVungDaTai'
/**
 * How many downloads run side by side.
 */
const PARALLEL = 4

/**
 * The record of the latest download that kept something; the readiness check reads it back.
 */
interface Area {
  /** A team's letters, or "ALL". */
  doi: string
  at: number
  /** Pictures that lie on the device, and that belong to the area. */
  kept: number
  total: number
}
const areaName = (team: string) => (team === 'ALL' ? 'tất cả các đội' : (DOI_TEN[team] ?? team))

/**
 * Asks for the team, downloads its tiles, records the result, then refreshes the menu's line.
 */
export async function prepareArea() {
  if (!('caches' in globalThis)) return showToast('Trình duyệt này không lưu được bản đồ')
  const team = await chooseTeam()
  if (!team) return
  if (!navigator.onLine) return showToast('⚠️ Cần có mạng để tải vùng đội')
  // Stored only after a choice made with a network, and marks that team the next time the sheet
  // opens.
  keepOnDevice(OWN_TEAM, team)
  // Areas of neighbouring teams overlap at their edges, so for "ALL" the joined lists are freed of
  // duplicates; otherwise the total would be too high.
  const tiles = team === 'ALL' ? [...new Set(Object.keys(DOI_TEN).flatMap(teamTiles))] : teamTiles(team)
  const store = await caches.open(CACHES.pictures)
  const title = `Đang tải vùng ${areaName(team)}…`
  const { kept, stopped, full } = await withProgress(
    title,
    async (progress) => {
      // Shared by the parallel runners. No lock is needed, as they switch only at an `await`, and
      // `next++` takes a tile before the first one. `failed` counts failures since the last
      // success.
      let [kept, next, failed] = [0, 0, 0]
      let full = false
      const fetchNext = async () => {
        // Many failures in a row: the network is gone, or the pictures' server refuses.
        while (next < tiles.length && !progress.stopped && !full && failed < 20) {
          const [z, x, y] = tiles[next++]!.split('/').map(Number) as [number, number, number]
          // The same tile gives the same address each time, server letter included, so it can
          // serve as the key in the cache.
          const address = tileUrl('street', z, x, y)
          try {
            // A picture from an earlier run counts as kept without a download; this is how
            // pressing again continues an interrupted one.
            if (!(await store.match(address, { ignoreVary: true }))) {
              const response = await fetch(address)
              // An error page must not be stored as a picture, so a bad status joins the failures
              // below.
              if (!response.ok) throw new Error(String(response.status))
              await store.put(address, response)
            }
            kept++
            failed = 0
          } catch (error) {
            // Once set it stays set, and each runner ends after the tile it is working on.
            full ||= (error as Error).name === 'QuotaExceededError'
            failed++
          }
          progress.say(title, next, tiles.length)
        }
      }
      // Failures are caught inside the loop, so one bad tile does not end the wait for the other
      // runners.
      await Promise.all(Array.from({ length: PARALLEL }, fetchNext))
      return { kept, stopped: progress.stopped, full }
    },
    { stoppable: true },
  )
  // A run that kept nothing leaves the earlier record alone.
  if (kept) keepOnDevice(AREA, { doi: team, at: rightNow(), kept, total: tiles.length } satisfies Area)
  // Comes after the record is written, because it reads that record for the menu's line.
  void kiemSanSangOffline()
  if (kept === tiles.length) showToast(`✅ Đã lưu bản đồ vùng ${areaName(team)} vào máy`, 4000)
  else if (full)
    showToast(`⚠️ Máy hết chỗ: mới lưu được ${kept}/${tiles.length} ảnh nền. Xóa bớt ảnh, video rồi bấm lại`, 6000)
  else if (stopped) showToast(`Đã dừng: lưu được ${kept}/${tiles.length} ảnh. Bấm lại để tải tiếp`, 5000)
  else showToast(`⚠️ Mới lưu được ${kept}/${tiles.length} ảnh nền. Kiểm tra mạng rồi bấm lại để tải tiếp`, 6000)
}

export interface Readiness {
  /**
   * Map pictures are not part of this: it can be true while `area` is absent.
   */
  ready: boolean
  /** What the device still lacks. */
  missing: string[]
  area?: Area
}

/**
 * The patterns are tested against the path alone, so a query in the address makes no difference.
 */
const needed: [store: string, path: RegExp, name: string][] = [
  [CACHES.app, /^\/app-danduong$/, 'trang'],
  [CACHES.app, /^\/geojson\/dorvan_lots\.geojson$/, 'bản đồ lô'],
  [CACHES.app, /^\/geojson\/roads-graph\.json$/, 'mạng đường'],
  [CACHES.library, /maplibre-gl-worker[^/]*\.mjs$/, 'thư viện bản đồ'],
]

export async function kiemSanSangOffline(): Promise<Readiness> {
  const missing: string[] = []
  try {
    if (!navigator.serviceWorker?.controller) missing.push('bộ chạy offline')
    for (const [store, path, name] of needed) {
      // Without cache storage the list is empty, and each needed item is reported as missing.
      const kept = 'caches' in globalThis ? await (await caches.open(store)).keys() : []
      if (!kept.some(({ url }) => path.test(new URL(url).pathname))) missing.push(name)
    }
  } catch (error) {
    console.warn('[Offline]', error)
    missing.push('bộ nhớ máy')
  }
  const area = deviceValue<Area>(AREA)
  const ready = !missing.length
  // Rounded down, so an incomplete area never shows 100%: 199 of 200 pictures read as 99%.
  const about = area
    ? `ảnh nền ${areaName(area.doi)}${area.kept < area.total ? ` ${Math.floor((100 * area.kept) / area.total)}%` : ''}`
    : 'chưa có ảnh nền'
  menuStates.prepare = {
    on: ready && !!area,
    sub: ready ? `✅ Chạy được khi mất sóng · ${about}` : `⚠️ Chưa đủ: ${missing.join(', ')}`,
  }
  redraw()
  // Without a record the field `area` is left out altogether.
  return { ready, missing, ...(area && { area }) }
}

publish({ kiemSanSangOffline })
publish({ prepareArea })

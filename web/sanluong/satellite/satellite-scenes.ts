// Recent satellite pictures as the map's background, on which felled lots can be seen.
import type * as Leaflet from 'leaflet'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { redraw } from '#components/screens'
import { clearestDay, type Scene, type SceneDay, sceneDays } from '#sanluong/satellite/core/canopy'
import { mapParts, mapReady } from '#sanluong/map/map-layers'
import { whenEmbedded } from '#utils/server/backend'
import { showDay } from '#utils/dates'
import { fetchFunction, functionsAddress } from '#utils/server/functions'
import { reasonOf } from '#utils/reason'
import { rightNow } from '#utils/server/server-clock'

/** The public catalogue of recent satellite pictures: its item search, and the tiles of one picture. */
const CATALOGUE = {
  search: 'https://planetarycomputer.microsoft.com/api/stac/v1/search',
  tiles:
    'https://planetarycomputer.microsoft.com/api/data/v1/item/tiles/WebMercatorQuad/{z}/{x}/{y}@1x?collection=sentinel-2-l2a&item={item}&assets=visual&asset_bidx=visual%7C1%2C2%2C3&nodata=0&format=png',
}

/**
 * How far back the search reaches from the server's present time.
 */
const SPAN_MS = 200 * 86_400_000

/** The public catalogue; an embedded back end answers in its place. */
const catalogue = {
  // Both members can be replaced by `whenEmbedded`, so they must be read from `catalogue` at the
  // time of use and not copied earlier.
  search: (question: string): Promise<Response> =>
    fetch(CATALOGUE.search, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: question,
    }),
  tiles: CATALOGUE.tiles,
}
whenEmbedded(() => {
  catalogue.search = (question) => fetchFunction('veTinhKhoAnh', { method: 'POST', body: question })
  // Keeps the same placeholders as the public address: `lay` fills in `{item}`, and Leaflet the
  // other three for each map tile.
  catalogue.tiles = `${functionsAddress()}/veTinhManh?item={item}&z={z}&x={x}&y={y}`
})

/**
 * One search is shared by all openings of the panel. It covers the area the map showed when the
 * search ran.
 */
let days: Promise<SceneDay[]> | undefined

async function search(): Promise<SceneDay[]> {
  const { map } = await mapReady
  const bounds = map.getBounds()
  const utcDay = (time: number) => new Date(time).toISOString().slice(0, 10)
  const now = rightNow()
  const response = await catalogue.search(
    JSON.stringify({
      collections: ['sentinel-2-l2a'],
      bbox: [bounds.getWest(), bounds.getSouth(), bounds.getEast(), bounds.getNorth()],
      datetime: `${utcDay(now - SPAN_MS)}T00:00:00Z/${utcDay(now)}T23:59:59Z`,
      query: { 'eo:cloud_cover': { lt: 30 } },
      limit: 200,
    }),
  )
  // `fetch` does not reject on an error status, so it is thrown here to reach the message in
  // `openScenes`.
  if (!response.ok) throw new Error(`Kho ảnh trả lỗi ${response.status}`)
  // An answer without `features` counts as no pictures: there are then no days, and the ordinary
  // background stays.
  const { features = [] } = (await response.json()) as { features?: Scene[] }
  return sceneDays(features)
}

/**
 * `days` is undefined while the search runs; an empty list means that it found nothing.
 */
const panel = {
  open: false,
  days: undefined as SceneDay[] | undefined,
  trouble: '',
}
let shown: { date: string; layer: Leaflet.LayerGroup } | undefined
/** The lots look otherwise over a picture. */
let changed = () => {}

export const pictureShown = () => !!shown

/**
 * Takes the old picture off before laying the new one; no day means the ordinary background.
 * Nothing is awaited after `mapReady`, so overlapping calls finish one after the other and leave
 * one picture at most.
 */
async function lay(day: SceneDay | undefined) {
  const { L, map } = await mapReady
  shown?.layer.remove()
  shown = undefined
  if (day) {
    // A day may consist of several pictures; one group lets them be removed together.
    const layer = L.layerGroup()
    for (const item of day.items)
      L.tileLayer(catalogue.tiles.replace('{item}', encodeURIComponent(item)), {
        maxZoom: 19,
        maxNativeZoom: 15,
        zIndex: 5,
        attribution: 'Sentinel-2 © ESA Copernicus · Microsoft Planetary Computer',
      }).addTo(layer)
    shown = { date: day.date, layer: layer.addTo(map) }
  }
  // Called after `shown` is set, so `pictureShown` already gives the new answer.
  changed()
  redraw()
}

export async function openScenes(whenChanged: () => void) {
  changed = whenChanged
  if (panel.open) return
  Object.assign(panel, { open: true, days: undefined, trouble: '' })
  redraw()
  try {
    const found = await (days ??= search())
    // The panel may have been closed during the search; a picture laid now would have no panel to
    // remove it with. The search result is kept for the next opening.
    if (!panel.open) return
    panel.days = found
    await lay(clearestDay(found))
  } catch (error) {
    // Without this the failed promise would be kept, and later openings would fail without asking
    // again.
    days = undefined
    panel.trouble = `Không tải được danh sách ảnh: ${reasonOf(error)}`
  }
  redraw()
}

function close() {
  panel.open = false
  void lay(undefined)
}

/**
 * Trouble goes before the waiting text, because `days` is still undefined after a failed search.
 */
function choice() {
  if (panel.trouble) return html`<option>${panel.trouble}</option>`
  if (!panel.days) return html`<option>Đang tìm ảnh…</option>`
  return html`<option value="" .selected=${!shown}>— Nền thường (Esri, ảnh cũ) —</option>
    ${panel.days.map(
      ({ date, cloud }) =>
        html`<option value=${date} .selected=${date === shown?.date}>${showDay(date)} · mây ${cloud}%</option>`,
    )}`
}

// The select's first option matches no day, so choosing it passes undefined to `lay` and brings
// the ordinary background back.
mapParts.scenes = () =>
  panel.open
    ? html`<section class="k-over sl-scenes" aria-label="Nền ảnh Sentinel-2">
        <div class="d-flex align-items-center">
          <label class="flex-fill fw-bold" for="slAnhNgay">🛰 Nền ảnh Sentinel-2</label>
          ${button('×', close, { look: 'btn btn-sm btn-link p-0 px-2', title: 'Đóng ô và bỏ nền ảnh' })}
        </div>
        <select
          class="form-select form-select-sm my-1"
          id="slAnhNgay"
          @change=${({ target }: Event) =>
            void lay(panel.days?.find(({ date }) => date === (target as HTMLSelectElement).value))}
        >
          ${choice()}
        </select>
        <small class="text-secondary">
          Ảnh màu thật 10 m/điểm — thấy rõ lô cưa trắng, không thấy từng cây. Nền Esri mặc định là ảnh cũ.
        </small>
      </section>`
    : nothing

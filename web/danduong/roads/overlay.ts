// The menu's "Học đường" and "Đường đã học": the switch, and all driven roads on the map with their length.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { ROUND_LINE } from '#danduong/guidance/route-layer'
import { boundsOf, mapFeature, removeFromMap, setSource, styleChanged } from '#danduong/map/map'
import { menuStates } from '#danduong/menu/menu'
import { page } from '#danduong/page'
import { lineLength } from '#danduong/routing/geometry'
import type { LngLat } from '#danduong/routing/route'
import { showToast } from '#danduong/toast'
import { formatDistance } from '#danduong/turns/words'
import { learnedSegments, setLearning } from './learning'
import { fetchAllCloudRoutesForNetwork, getSavedRoutes } from './tracks'

const ID = 'learned-roads'
/**
 * What is shown now, undefined while the roads are closed; draw, the menu's state and the panel
 * all go by it.
 */
let lines: { own: LngLat[][]; shared: LngLat[][] } | undefined

export function toggleLearning() {
  setLearning(!page.isAutoLearnEnabled)
  showLearningInMenu()
  showToast(page.isAutoLearnEnabled ? '🧠 Đang học đường khi bạn di chuyển' : 'Đã tắt học đường')
}
/**
 * The menu's words are made here, so this has to run after each change of the switch or of the
 * shown roads.
 */
export function showLearningInMenu() {
  const count = learnedSegments().length
  const on = page.isAutoLearnEnabled
  menuStates.learn = { on, sub: on ? `Đang bật${count ? ` · ${count} đoạn` : ''}` : 'Đang tắt' }
  menuStates.learnedRoads = { on: !!lines }
  redraw()
}

/**
 * A line needs two points; a recorded track can have none, when an entrance was marked without a
 * drive.
 */
const whole = (tracks: { coordinates: LngLat[] }[]) =>
  tracks.map(({ coordinates }) => coordinates).filter((coords) => coords.length >= 2)

/**
 * One tap gathers and draws, the next one closes. The lines are set before draw and the menu run,
 * as both read them.
 */
export async function toggleLearnedRoads() {
  if (lines) return closeLearnedRoads()
  const own = whole([...learnedSegments(), ...Object.values(getSavedRoutes()).flat()])
  const shared = whole(await fetchAllCloudRoutesForNetwork())
  if (!own.length && !shared.length)
    return showToast('Chưa có đường nào — bật "Học đường" rồi đi vài chuyến trong vườn', 4000)
  lines = { own, shared }
  draw()
  showLearningInMenu()
  // Under guidance the view stays with the trip instead of jumping to all roads.
  if (!page.isNavigating) page.map?.fitBounds(boundsOf([...own, ...shared].flat()), { padding: 70 })
}
function closeLearnedRoads() {
  lines = undefined
  removeFromMap([ID])
  showLearningInMenu()
}

function draw() {
  if (!lines) return
  const of = (colour: string, tracks: LngLat[][]) =>
    mapFeature({ type: 'MultiLineString', coordinates: tracks }, { colour })
  // The same two colours stand in the key of learnedRoadsView and have to change together. The
  // layer reads the colour from each feature, so one layer does for both.
  const features = [of('#6d28d9', lines.shared), of('#c2410c', lines.own)]
  if (setSource(ID, { type: 'FeatureCollection', features }))
    page.map?.addLayer({
      id: ID,
      type: 'line',
      source: ID,
      layout: ROUND_LINE,
      paint: { 'line-color': ['get', 'colour'], 'line-width': 4, 'line-opacity': 0.8 },
    })
}
// From this list draw may run while nothing is shown: hence its check at the top.
styleChanged.push(draw)

/**
 * A road driven twice counts twice.
 */
const lengthOf = (tracks: LngLat[][]) => formatDistance(tracks.reduce((sum, track) => sum + lineLength(track), 0))
/**
 * Guidance hides the panel but leaves the lines set, so the panel can come back after the trip.
 */
export const learnedRoadsView = () =>
  lines && !page.isNavigating
    ? html`<div class="k-over" role="status">
        <div>
          <b>Đường đã học</b>
          <div>
            <span class="k-key" style="background:#c2410c"></span>Máy này: ${lines.own.length} đoạn,
            ${lengthOf(lines.own)}
          </div>
          <div>
            <span class="k-key" style="background:#6d28d9"></span>Mọi người: ${lines.shared.length} đoạn,
            ${lengthOf(lines.shared)}
          </div>
        </div>
        <button type="button" class="btn-close" aria-label="Đóng" @click=${closeLearnedRoads}></button>
      </div>`
    : nothing

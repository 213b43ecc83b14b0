// The menu's "Đo khoảng cách": taps on the map make a line, from three points on with the area that they enclose.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { redraw } from '#components/screens'
import { lineFeature, ROUND_LINE } from '#danduong/guidance/route-layer'
import { mapFeature, removeFromMap, setSource, styleChanged, mapTaps } from '#danduong/map/map'
import { inHectares } from '#danduong/map/lots'
import { menuStates } from '#danduong/menu/menu'
import { page } from '#danduong/page'
import { lineLength } from '#danduong/routing/geometry'
import type { LngLat } from '#danduong/routing/route'
import { formatDistance } from '#danduong/turns/words'
import { ringArea } from '#utils/map/geo'

const ID = 'measure'
const POINTS = 'measure-points'
/**
 * Undefined means that nothing is being measured; an empty array means measuring is on and waits
 * for the first tap.
 */
let points: LngLat[] | undefined

export function toggleMeasure() {
  points = points ? undefined : []
  // While this is set, taps belong to the measuring; the road reports look at it too and then open
  // no popup. Switching off sets it to undefined.
  mapTaps.take = points && ((at) => change([...points!, at]))
  menuStates.measure = { on: !!points }
  change(points)
}
/**
 * Taps, undo and switching all pass through here with a new array, so the map and the panel cannot
 * show different points.
 */
function change(now: LngLat[] | undefined) {
  points = now
  draw()
  redraw()
}

function draw() {
  const { map } = page
  if (!map) return
  if (!points) return removeFromMap([ID, POINTS])
  // A truthy result asks for the layer to be added; otherwise only the data of the existing source
  // has changed, and adding the same layer id again would fail.
  if (setSource(ID, lineFeature(points)))
    map.addLayer({
      id: ID,
      type: 'line',
      source: ID,
      layout: ROUND_LINE,
      paint: { 'line-color': '#c2410c', 'line-width': 4 },
    })
  const features = points.map((coordinates) => mapFeature({ type: 'Point', coordinates }))
  if (setSource(POINTS, { type: 'FeatureCollection', features }))
    map.addLayer({
      id: POINTS,
      type: 'circle',
      source: POINTS,
      paint: { 'circle-radius': 6, 'circle-color': '#c2410c', 'circle-stroke-color': '#fff', 'circle-stroke-width': 2 },
    })
}
// Puts the line back on the map after a change of style, unless nothing is being measured.
styleChanged.push(() => points && draw())

/**
 * A length needs two points and an area three. The ring is closed by repeating the first point,
 * and square metres are divided by 10,000: 25,000 m² are shown as 2.5 ha. Undo is disabled at zero
 * points.
 */
export const measureView = () =>
  points
    ? html`<div class="k-over" role="status">
        <div>
          ${
            points.length < 2
              ? 'Chạm các điểm trên bản đồ để đo'
              : html`<b class="fs-5">${formatDistance(lineLength(points))}</b>
                  ${points.length > 2 ? html` · khép kín ${inHectares(ringArea([...points, points[0]!]) / 10_000)}` : nothing}`
          }
        </div>
        ${button('↶ Bỏ điểm cuối', () => change(points!.slice(0, -1)), { disabled: !points.length })}
        <button type="button" class="btn btn-outline-secondary" @click=${toggleMeasure}>Đóng</button>
      </div>`
    : nothing

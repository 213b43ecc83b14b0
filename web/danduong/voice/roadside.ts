// "Đọc tên lô khi đi ngang": names the lot beside the road as somebody passes it.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { getLotArea, inHectares, getLotId, getLotName, outlineOf } from '#danduong/map/lots'
import { menuStates } from '#danduong/menu/menu'
import { page } from '#danduong/page'
import { ownLngLat, metresToTurn } from '#danduong/position/marker'
import { fixListeners } from '#danduong/position/position'
import type { GardenFeature, GardenMap } from '#records/garden-map'
import { boundingBox, containsPoint, nearestEdge } from '#utils/map/geo'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { publish } from '#utils/modules'
import { maySpeak, speak } from './speech'
import { pronounceLotName } from './spoken'

const KEY = 'ddDocTenLo'
/** So near the road a lot lies beside it, in metres. */
const BESIDE_METRES = 25
/**
 * About 33 m of latitude, so wider than BESIDE_METRES. It has to stay wider: a lot the box test
 * throws out never gets its distance measured.
 */
const MARGIN_DEGREES = 0.0003 // degrees, some 30 m
/** A lot is named again after this time. */
const REPEAT_MS = 5 * 60_000

let on = deviceText(KEY) === '1'
let beside: GardenFeature | undefined
/**
 * When each lot was last named, in milliseconds, by lot id. It lives in memory only, so a reload
 * forgets it.
 */
const spoken = new Map<string, number>()

type Box = [west: number, south: number, east: number, north: number]
/**
 * Bounding boxes of the map last asked about. They are rebuilt only when another map object comes
 * in, so a map changed in place would keep its old boxes.
 */
let boxes: { of?: GardenMap; lots: { lot: GardenFeature; box: Box }[] } = { lots: [] }
function lotsOf(map: GardenMap) {
  if (boxes.of !== map)
    boxes = {
      of: map,
      lots: map.features.flatMap((lot) => {
        const box = boundingBox(outlineOf(lot))
        return box ? [{ lot, box }] : []
      }),
    }
  return boxes.lots
}

/** The lot that holds a position, else the nearest beside it. */
export function lotBeside(map: GardenMap, lng: number, lat: number): GardenFeature | undefined {
  let best: { lot: GardenFeature; away: number } | undefined
  for (const { lot, box } of lotsOf(map)) {
    // Cheap test first: the outline is measured only for lots whose widened box holds the
    // position.
    if (
      lng < box[0] - MARGIN_DEGREES ||
      lng > box[2] + MARGIN_DEGREES ||
      lat < box[1] - MARGIN_DEGREES ||
      lat > box[3] + MARGIN_DEGREES
    )
      continue
    const outline = outlineOf(lot)
    // Inside counts as 0 m, so a lot that holds the position beats one whose edge is 3 m away. An
    // outline without a nearest edge gives Infinity and drops out below.
    const away = containsPoint(outline, { lat, lng }) ? 0 : (nearestEdge(outline, { lat, lng })?.distance ?? Infinity)
    if (away <= BESIDE_METRES && (!best || away < best.away)) best = { lot, away }
  }
  return best?.lot
}

fixListeners.push(() => {
  const position = ownLngLat()
  if (!on || !position || !page.geoJsonData || page.currentPosition!.accuracy > 50) return
  // Set before the checks on speech, so the banner follows the position even while the voice must
  // keep quiet.
  const lot = (beside = lotBeside(page.geoJsonData, ...position))
  if (!lot || !maySpeak()) return
  // The next turn must not be drowned.
  if (page.isNavigating && metresToTurn() < 250) return
  const key = getLotId(lot)
  if (Date.now() - (spoken.get(key) ?? -Infinity) < REPEAT_MS) return
  // Noted only once all checks are passed: a lot held back by a running sentence or a near turn
  // gets another chance at the next fix.
  spoken.set(key, Date.now())
  speak(pronounceLotName(getLotName(lot)))
})

/**
 * Clearing the times lets the lot beside the road be named at the next suitable fix after
 * switching on, even if it was named a minute ago.
 */
export function toggleReadNames() {
  on = !on
  beside = undefined
  spoken.clear()
  keepOnDevice(KEY, on ? '1' : '0')
  showReadNamesInMenu()
}
export function showReadNamesInMenu() {
  menuStates.readNames = { on, sub: on ? 'Đang bật' : 'Đang tắt' }
  redraw()
}

export const roadsideView = () =>
  on && beside
    ? html`<div class="k-over dd-beside" role="status">
        🌳 <b>${getLotName(beside)}</b> ${inHectares(getLotArea(beside))}
      </div>`
    : nothing

publish({ _veNutDocLo: showReadNamesInMenu })

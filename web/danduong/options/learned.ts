// Learned roads near a destination: a chain of tracks towards it, and where a computed route meets the learned net.
import { page } from '#danduong/page'
import { findNearestRoadNode } from '#danduong/roads/network'
import { buildLearnedRoadNetwork, findLearnedShortestRouteWithCloud } from '#danduong/roads/smart'
import { fetchAllCloudRoutesForNetwork } from '#danduong/roads/tracks'
import { lineLength, metresApart, nearestPoint } from '#danduong/routing/geometry'
import type { LearnedRoute, Lot, LngLat, Route } from '#danduong/routing/route'
import { publish } from '#utils/modules'

const NEAR_LOT = 3000
const MAX_METRES = 5000
const MAX_GAP_METRES = 150
const MEETING_METRES = 500

/**
 * Grows one line greedily: the track that passes nearest to the lot is the seed, and the track
 * with the smallest end gap is joined next, at either end. The result may run towards the lot or
 * away from it, so `learnedWay` turns it round where needed.
 */
function _findLearnedSegmentToLot(
  lot: Pick<Lot, 'center'>,
  cloudRoutes: { coordinates?: LngLat[] }[] | undefined,
): { coordinates: LngLat[] } | undefined {
  // `center` holds latitude first, `LngLat` longitude first: [11.22, 106.78] becomes [106.78,
  // 11.22].
  const centre: LngLat = [lot.center[1], lot.center[0]]
  const open = (cloudRoutes ?? [])
    .flatMap(({ coordinates = [] }) => (coordinates.length >= 2 ? [coordinates] : []))
    .map((coords) => ({ coords, away: nearestPoint(coords, centre).away }))
    .filter(({ away }) => away < NEAR_LOT)
  if (!open.length) return undefined
  const first = open.reduce((best, one) => (one.away < best.away ? one : best))
  // The seed leaves the pool, as does each joined track later, so no track is joined twice.
  open.splice(open.indexOf(first), 1)
  let chain = [...first.coords]
  let length = lineLength(chain)
  // `length` adds up the tracks without the gaps between them. A seed of 5000 metres or more skips
  // the loop and is kept whole.
  while (length < MAX_METRES) {
    let best: { at: number; gap: number; joined: LngLat[] } | undefined
    for (const [at, { coords }] of open.entries()) {
      const [start, end, from, to] = [chain[0]!, chain.at(-1)!, coords[0]!, coords.at(-1)!]
      // Either end of the chain can meet either end of a track. The track is copied before
      // `reverse`, which would otherwise turn the caller's coordinates.
      const ways: [gap: number, join: () => LngLat[]][] = [
        [metresApart(end, from), () => [...chain, ...coords]],
        [metresApart(end, to), () => [...chain, ...[...coords].reverse()]],
        [metresApart(start, to), () => [...coords, ...chain]],
        [metresApart(start, from), () => [...[...coords].reverse(), ...chain]],
      ]
      const [gap, join] = ways.reduce((least, way) => (way[0] < least[0] ? way : least))
      if (gap < MAX_GAP_METRES && (!best || gap < best.gap)) best = { at, gap, joined: join() }
    }
    if (!best) break
    const more = lineLength(open[best.at]!.coords)
    // With 4200 metres in the chain and 900 in the nearest track, 5100 is too long and the search
    // ends; a shorter track with a wider gap is not tried.
    if (length + more > MAX_METRES) break
    chain = best.joined
    length += more
    open.splice(best.at, 1)
  }
  return chain.length < 3 || length < 100 ? undefined : { coordinates: chain }
}

/** The point in the last third of a computed route from which learned roads lead on. */
function _findNearestMapboxPointToNetwork(
  mapboxCoords: LngLat[],
  tracks: { coordinates: LngLat[] }[] = [],
): LngLat | undefined {
  if (mapboxCoords.length < 2) return undefined
  const network = buildLearnedRoadNetwork(tracks)
  if (network.size < 2) return undefined
  let best: { at: LngLat; distance: number } | undefined
  // Of 20 points the last six are tried, from the end backwards. The strict comparison lets the
  // later point win a tie.
  for (const at of mapboxCoords.slice(Math.floor(0.7 * mapboxCoords.length)).reverse()) {
    const found = findNearestRoadNode(network, at, MEETING_METRES)
    if (found && (!best || found.distance < best.distance)) best = { at, distance: found.distance }
  }
  return best?.at
}

/** The way by roads that people drove; where they begin later, the computed route leads up to them. */
export async function learnedWay(
  start: LngLat,
  end: LngLat,
  computed: Route | undefined,
): Promise<LearnedRoute | undefined> {
  const whole = await findLearnedShortestRouteWithCloud(start, end)
  if (whole && whole.coordinates.length >= 2) return whole
  const line = computed?.geometry.coordinates
  if (!line || !page.selectedLot) return undefined
  const tracks = await fetchAllCloudRoutesForNetwork()
  const meeting = _findNearestMapboxPointToNetwork(line, tracks)
  if (!meeting) return undefined
  const found =
    (await findLearnedShortestRouteWithCloud(meeting, end))?.coordinates ??
    _findLearnedSegmentToLot(page.selectedLot, tracks)?.coordinates
  if (!found) return undefined
  // The learned line begins with whichever of its ends lies nearer to the meeting point.
  const rest = metresApart(found[0]!, meeting) <= metresApart(found.at(-1)!, meeting) ? found : [...found].reverse()
  // Only roads that lead nearer to the destination than the computed route does.
  if (
    metresApart(rest[0]!, meeting) > MEETING_METRES ||
    metresApart(rest.at(-1)!, end) >= metresApart(line.at(-1)!, end)
  )
    return undefined
  // `indexOf` compares by identity, which works because `meeting` is an element of `line` itself
  // and not a copy. `mapboxPart` is the index of the last computed point: with 8, points 0 to 8
  // are computed and learned ones begin at 9.
  const mapboxPart = line.indexOf(meeting)
  const coordinates = [...line.slice(0, mapboxPart + 1), ...rest]
  return { coordinates, distance: Math.round(lineLength(coordinates)), isHybrid: true, mapboxPart }
}

publish({ _findLearnedSegmentToLot, _findNearestMapboxPointToNetwork })

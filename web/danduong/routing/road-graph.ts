// The road graph that is shipped with the page and kept on the device: loaded once, with the edges of the lots.
import { page } from '#danduong/page'
import type { Outline } from '#utils/map/geo'
import { withIndex, type RoadFile, type RoadGraph, routeOnGraph, type SnappedPath } from './graph'
import { mergeLotEdges } from './lot-edges'
import type { LngLat } from './route'

const FILE = 'geojson/roads-graph.json'
let loading: Promise<RoadGraph> | undefined

async function load(): Promise<RoadGraph> {
  const response = await fetch(FILE)
  if (!response.ok) throw new Error('không đọc được mạng đường')
  const graph = withIndex((await response.json()) as RoadFile)
  console.info(`[Mạng đường] ${graph.nodes.length} nút, ${graph.edges.length} cạnh`)
  await withLots(graph)
  return graph
}

/** For everybody the same load; a failed one is tried again when the network returns. */
export function loadRoadGraph(): Promise<RoadGraph> {
  if (!loading) {
    loading = load()
    loading.catch(() => globalThis.addEventListener?.('online', () => (loading = undefined), { once: true }))
  }
  return loading
}

let merging: Promise<void> | undefined
/** Adds the lots' edges once the garden map is there. */
function withLots(g: RoadGraph) {
  const outlines = page.geoJsonData?.features.flatMap(({ geometry }) => (geometry as Outline | null) ?? [])
  if (g.lotEdges || !outlines?.length) return undefined
  merging ??= mergeLotEdges(g, outlines)
    .then(
      () => {},
      (error: unknown) => console.warn('[Mạng đường] mép lô:', error),
    )
    .finally(() => (merging = undefined))
  return merging
}

/** The way by the device's roads. Rejects only when the graph cannot be loaded. */
export async function routeOnRoadGraph(startCoord: LngLat, endCoord: LngLat): Promise<SnappedPath | undefined> {
  const graph = await loadRoadGraph()
  await withLots(graph)
  return routeOnGraph(graph, startCoord, endCoord)
}

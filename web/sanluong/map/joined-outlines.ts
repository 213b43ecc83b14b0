// Neighbouring lots as one area, across the roads between them. The geometry library is loaded when a map opens.
import type * as Clipper from 'clipper2-ts'
import { type Outline, outlineParts, type Position, type Ring } from '#utils/map/geo'

/** Lots with at most so many metres between them lie together. */
const ROAD_METRES = 40

let library: typeof Clipper | undefined

export const JOINER_LIBRARY = 'clipper2'
export const isJoinerReady = () => !!library
export const loadJoiner = async () => (library ??= await import('clipper2-ts'))

export interface JoinedOutlines {
  /** Borders and holes, closed. */
  rings: Ring[]
  /** The connected areas, each as the places of its outlines in the list. */
  blocks: number[][]
}

export function joinOutlines(outlines: readonly (Outline | null | undefined)[]): JoinedOutlines {
  const start = outlines.flatMap(outlineParts).flat(2)[0]
  if (!library || !start) return { rings: [], blocks: [] }
  const { inflatePaths, area, pointInPolygon, JoinType, EndType, PointInPolygonResult } = library
  // The library counts in whole numbers: centimetres from the first corner.
  const [lng0 = 0, lat0 = 0] = start
  const north = 11_132_000
  const east = north * Math.cos((lat0 * Math.PI) / 180)
  const point = ([lng = NaN, lat = NaN]: Position) => ({
    x: Math.round((lng - lng0) * east),
    y: Math.round((lat - lat0) * north),
  })
  const position = ({ x, y }: Clipper.Point64): Position => [lng0 + x / east, lat0 + y / north]

  const paths: Clipper.Paths64 = []
  const corners: (Clipper.Point64 | undefined)[] = []
  for (const outline of outlines) {
    let corner: Clipper.Point64 | undefined
    for (const rings of outlineParts(outline))
      for (const [index, ring] of rings.entries()) {
        const path = ring.map(point).filter(({ x, y }) => Number.isFinite(x + y))
        if (path.length < 3) continue
        corner ??= path[0]
        if (area(path) > 0 === index > 0) path.reverse() // borders run one way, holes the other
        paths.push(path)
      }
    corners.push(corner)
  }
  const widen = (some: Clipper.Paths64, by: number) => inflatePaths(some, by * 100, JoinType.Miter, EndType.Polygon, 2)
  const wide = widen(paths, ROAD_METRES / 2)

  const borders = wide
    .map((path) => ({ path, size: area(path), members: [] as number[] }))
    .filter(({ size }) => size > 0)
    .sort((a, b) => a.size - b.size) // an area may lie in the hole of a larger one
  for (const [index, corner] of corners.entries())
    if (corner)
      borders.find(({ path }) => pointInPolygon(corner, path) !== PointInPolygonResult.IsOutside)?.members.push(index)
  return {
    rings: widen(wide, -ROAD_METRES / 2).map((path) => [...path, path[0]!].map(position)),
    blocks: borders.map(({ members }) => members).filter((members) => members.length),
  }
}

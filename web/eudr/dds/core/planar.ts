// Cuts and repairs outlines on a plane, in metres around their first corner. Loads a library: import it when needed.
import {
  area,
  booleanOpWithPolyTree,
  ClipType,
  EndType,
  FillRule,
  inflatePaths,
  JoinType,
  type Path64,
  type PolyPath64,
  PolyTree64,
} from 'clipper2-ts'
import type { Position, Ring } from '#utils/map/geo'

/** A border and its holes, all closed. */
export type Piece = Ring[]

const MM_PER_METRE = 1000 // the library counts in whole numbers: millimetres
const ARC_MM = 50 // so far may the sides of a rounded corner lie inside of the arc: fewer corners close together

function plane([lng0 = 0, lat0 = 0]: Position) {
  const north = 111_320 * MM_PER_METRE
  const east = north * Math.cos((lat0 * Math.PI) / 180)
  return {
    path: (ring: Ring): Path64 =>
      ring
        .slice(0, -1)
        .map(([lng = 0, lat = 0]) => ({ x: Math.round((lng - lng0) * east), y: Math.round((lat - lat0) * north) })),
    ring: (path: Path64): Ring => [...path, path[0]!].map(({ x, y }) => [lng0 + x / east, lat0 + y / north]),
  }
}
type Plane = ReturnType<typeof plane>

const turned = (path: Path64, left: boolean) => (area(path) > 0 === left ? path : [...path].reverse())

function pieces({ ring }: Plane, tree: PolyTree64): Piece[] {
  const found: Piece[] = []
  const walk = (parent: PolyPath64 | PolyTree64) => {
    for (let at = 0; at < parent.count; at++) {
      const border = parent.child(at)
      const piece = [ring(border.poly!)]
      for (let hole = 0; hole < border.count; hole++) {
        piece.push(ring(border.child(hole).poly!))
        walk(border.child(hole))
      }
      found.push(piece)
    }
  }
  walk(tree)
  return found
}

/** What is left of a piece without these areas. */
export function subtract(piece: Piece, areas: readonly Ring[]): Piece[] {
  const here = plane(piece[0]![0]!)
  const tree = new PolyTree64()
  // Borders run left and holes right, so that a hole that reaches over the border adds nothing there.
  const subject = piece.map((ring, at) => turned(here.path(ring), !at))
  const cut = areas.map((ring) => turned(here.path(ring), true))
  booleanOpWithPolyTree(ClipType.Difference, subject, cut, tree, FillRule.Positive)
  return pieces(here, tree)
}

/** The same land by borders that do not cross. */
export function untangled(ring: Ring): Piece[] {
  const here = plane(ring[0]!)
  const tree = new PolyTree64()
  booleanOpWithPolyTree(ClipType.Union, [here.path(ring)], null, tree, FillRule.NonZero)
  return pieces(here, tree)
}

/** A ring and everything within so many metres of it. */
export function grown(ring: Ring, metres: number): Ring[] {
  const here = plane(ring[0]!)
  const path = turned(here.path(ring), true)
  return inflatePaths([path], metres * MM_PER_METRE, JoinType.Round, EndType.Polygon, 2, ARC_MM).map(here.ring)
}

/** A straight strip from point to point, longer by `beyond` metres at both ends. */
export function strip(from: Position, to: Position, width: number, beyond: number): Ring {
  const here = plane(from)
  const [a, b] = here.path([from, to, from]) as [Path64[0], Path64[0]]
  const length = Math.hypot(b.x - a.x, b.y - a.y)
  const [x, y] = [(b.x - a.x) / length, (b.y - a.y) / length]
  const [half, more] = [(width / 2) * MM_PER_METRE, beyond * MM_PER_METRE]
  const corner = ({ x: x0, y: y0 }: Path64[0], along: number, aside: number) => ({
    x: x0 + along * x - aside * y,
    y: y0 + along * y + aside * x,
  })
  return here.ring([corner(a, -more, -half), corner(b, more, -half), corner(b, more, half), corner(a, -more, half)])
}

// `npx tsx tools/sample-maps.ts`: the map files that are shipped with the pages, of the same land as the sample.
import { sampleTeams } from '#backend/seed/organisation'
import { mkdirSync, writeFileSync } from 'node:fs'
import { teams } from '#records/teams'
import { hectares, type Polygon, type Position } from '#utils/map/geo'
import { round } from '#utils/numbers'
import { makeGardens, wholeCompany } from '#backend/sanluong/seed/garden'
import { type Ground, makeLand } from '#backend/sanluong/seed/land'

/** The border around lots that lie together: the convex hull of their corners. */
function hull(lots: Ground[]): Polygon {
  // Ordered by x, then y, which the sweep in `half` relies on.
  const points = lots.flatMap(({ outline }) => outline.coordinates[0]!).sort((a, b) => a[0]! - b[0]! || a[1]! - b[1]!)
  // Twice the signed area of the triangle: positive for a left turn, zero on a straight line.
  // (0,0), (1,0), (1,1) gives 1.
  const turn = (a: Position, b: Position, c: Position) =>
    (b[0]! - a[0]!) * (c[1]! - a[1]!) - (b[1]! - a[1]!) * (c[0]! - a[0]!)
  const half = (list: Position[]) => {
    const line: Position[] = []
    for (const point of list) {
      // Drops corners that turn right or lie on a straight line, so only left turns remain.
      while (line.length > 1 && turn(line.at(-2)!, line.at(-1)!, point) <= 0) line.pop()
      line.push(point)
    }
    // The last point of one half is the first of the other, so each leaves its own out.
    return line.slice(0, -1)
  }
  const ring = [...half(points), ...half([...points].reverse())]
  return { type: 'Polygon', coordinates: [[...ring, ring[0]!]] }
}

const folder = 'web/public/geojson'
const write = (name: string, data: object) => writeFileSync(`${folder}/${name}`, JSON.stringify(data))
mkdirSync(folder, { recursive: true })

const { lots, roads } = makeLand(wholeCompany.lotsOfTeam)
const drawn = '2026-01-01'
write('dorvan_lots.geojson', makeGardens(wholeCompany, drawn).map)
write('roads-graph.json', roads)
write('version.json', { updatedAt: drawn, lots: lots.length, roads: roads.edges.length })

/** How well a border fits its lots, by how far the areas are apart. */
const confidence = (percent: number) => (Math.abs(percent) < 15 ? 'cao' : Math.abs(percent) < 35 ? 'kha' : 'kiem')
/**
 * Takes the first corner of the outline, not a true middle; it serves only to compare distances.
 */
const centre = ({ outline }: Ground) => outline.coordinates[0]![0]!
const projects = sampleTeams.flatMap((team, order) => {
  const own = lots.filter((lot) => lot.team === team)
  return [0, 1].map((part) => {
    // The starts shift with the team: the third team's second project begins at 20 + 70 + 6 = 96,
    // so that team needs at least 97 lots.
    const first = 20 + part * 70 + order * 3
    const [x, y] = centre(own[first]!)
    const away = (lot: Ground) => Math.hypot(centre(lot)[0]! - x!, centre(lot)[1]! - y!)
    // The starting lot is at distance 0 and so among its own nine; sorting a copy keeps `own` in
    // order for the next part.
    const together = [...own].sort((one, other) => away(one) - away(other)).slice(0, 9)
    const border = hull(together)
    const planned = together.reduce((total, lot) => total + lot.hectares, 0)
    // Percent by which the border exceeds the planned area: 23 ha around 20 ha gives 15. Negative
    // where the border is smaller.
    const apart = round(((hectares(border) - planned) / planned) * 100, 1)
    return {
      type: 'Feature',
      geometry: border,
      properties: {
        tinCay: confidence(apart),
        duAn: `Dự án tái canh ${teams[team]} ${part + 1}`,
        doi: teams[team],
        namBanGiao: 2027 + part * 2,
        diemKhop: round(Math.max(0.3, 1 - Math.abs(apart) / 100), 3),
        lechDT: apart,
        haCAD: round(hectares(border), 2),
        haLoTrinh: round(planned, 2),
        soLoCAD: together.length,
        soLoLoTrinh: together.length,
        layer: `RANH_DA_${team}${part + 1}`,
      },
    }
  })
})
write('ranh_duan.geojson', { type: 'FeatureCollection', features: projects })

// Area and centre of a lot from its pieces on the garden map. The map writes the whole lot's area on every piece, so
// adding them up would count a lot several times.
import type { Plot } from '#records/plots'
import { centroid, hectares } from '#utils/map/geo'
import { readNumber, round } from '#utils/numbers'
import { publish } from '#utils/modules'
import { lotKeyOf } from '#sanluong/core/lot-key'

type Piece = Pick<Plot, 'geometry' | 'area' | 'loCode' | 'code'>
type KeyOf = (code: unknown) => string

export const SLArea = {
  /** Hectares of one lot from the values on its pieces: the one that repeats, else their sum. */
  ofPieces(areas: readonly unknown[]): number {
    const values = areas.map((area) => round(readNumber(area) ?? 0, 4)).filter((area) => area > 0)
    const counts = new Map<number, number>()
    let [best, most] = [0, 1]
    for (const value of values) {
      const count = (counts.get(value) ?? 0) + 1
      counts.set(value, count)
      if (count > most) [best, most] = [value, count]
    }
    return best || values.reduce((sum, value) => sum + value, 0)
  },

  /** Hectares of each lot, by its key. */
  byLot(pieces: readonly Piece[], keyOf: KeyOf = lotKeyOf): Record<string, number> {
    const areas = new Map<string, number[]>()
    for (const { geometry, area, loCode, code } of pieces) {
      const key = geometry && keyOf(loCode || code)
      if (!key) continue
      if (!areas.has(key)) areas.set(key, [])
      areas.get(key)!.push(area)
    }
    return Object.fromEntries([...areas].map(([key, values]) => [key, SLArea.ofPieces(values)]))
  },

  total: (pieces: readonly Piece[], keyOf?: KeyOf) =>
    round(
      Object.values(SLArea.byLot(pieces, keyOf)).reduce((sum, area) => sum + area, 0),
      2,
    ),
}

/** Centre of the largest piece, to a hand's breadth; null without an outline. */
export function centroidOf(pieces: readonly Piece[]) {
  let largest: Piece | undefined
  const size = ({ area, geometry }: Piece) => [Number(area) || 0, hectares(geometry)] as const
  for (const piece of pieces) {
    if (!piece.geometry) continue
    const [[area, ground], [before, beforeGround]] = [size(piece), largest ? size(largest) : [-1, -1]]
    if (area > before || (area === before && ground > beforeGround)) largest = piece
  }
  const centre = centroid(largest?.geometry)
  return centre ? { lat: round(centre.lat, 6), lng: round(centre.lng, 6) } : null
}

publish({ SLArea })

// Polygons of the garden map, matched to the lot catalog. Made by the plot store; one lot may have several pieces.
import type { MultiPolygon, Polygon } from 'geojson'

export interface Plot {
  id: string
  /** Lot code of the map file, parts joined by hyphens: "SV-99-0". */
  code: string
  /** Code of the catalog lot to which it was matched; empty: none. */
  loCode: string
  /** Lot name, and the names of team and reception point. */
  name: string
  team: string
  to: string
  /** Team and reception point of the matched lot, else empty. */
  idphongban: string
  idbophan: string
  /** Hectares of the WHOLE lot, on every piece: add up through `SLArea`. */
  area: number
  year: number | null
  /** "KD" in tapping, "KTCB" not yet. */
  hientrang?: string
  giong?: string
  certificate?: string
  /** Without it the plot is not on the map. */
  geometry?: Polygon | MultiPolygon
}

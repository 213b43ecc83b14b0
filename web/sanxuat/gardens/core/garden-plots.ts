// The company's lots as the factory sees them on the garden map: grouped by squad, the team that a lot belongs to.
import type { GardenMap } from '#records/garden-map'
import type { MultiPolygon, Polygon } from '#utils/map/geo'

export interface MapPlot {
  /** Lot code, else "plot_" and the position among the outlines. */
  id: string
  code: string
  name: string
  squad: string
  /** The same as `squad`. */
  doi: string
  /** Reception point. */
  team: string
  /** Square metres. */
  area: number
  variety: string
  plantingYear: string
  /** "KD" in tapping, "KTCB" not yet. */
  status: string
  province: string
  district: string
  commune: string
  landCert: string
  geometry: Polygon | MultiPolygon
  /** The company's own lots all comply. */
  eudrCompliant: true
}

const SQUARE_METRES = 10_000
export const hectaresOf = (plots: Iterable<Pick<MapPlot, 'area'>>) =>
  [...plots].reduce((sum, { area }) => sum + area, 0) / SQUARE_METRES

export const plotsOfMap = ({ features }: GardenMap): MapPlot[] =>
  features
    .filter(({ geometry }) => geometry?.type === 'Polygon' || geometry?.type === 'MultiPolygon')
    .map(({ geometry, properties }, at) => {
      const text = (...keys: string[]) => {
        const key = keys.find((one) => (properties?.[one] ?? '') !== '')
        return key ? String(properties![key]) : ''
      }
      const code = text('Malo', 'malo')
      const squad = text('Nongtruong', 'nongtruong')
      return {
        id: code || `plot_${at}`,
        code,
        name: text('Tenlo', 'tenlo', 'Malo'),
        squad,
        doi: squad,
        team: text('To', 'to'),
        area: Math.round((Number.parseFloat(text('Dientich', 'dientich').replace(',', '.')) || 0) * SQUARE_METRES),
        variety: text('Giong', 'giong'),
        plantingYear: text('Namtrong', 'namtrong'),
        status: text('Hientrangvuoncay', 'hientrangvuoncay'),
        province: text('Tinh'),
        district: text('HuyenThixa'),
        commune: text('PhuongXa'),
        landCert: text('GCNQSDD'),
        geometry: geometry as Polygon | MultiPolygon,
        eudrCompliant: true,
      }
    })

/** Lots without a squad. */
export const NO_SQUAD = 'other'
export const squadOf = ({ squad }: Pick<MapPlot, 'squad'>) => squad || NO_SQUAD

/** For the legend: numbered squads in their order, the others as the map has them. */
export function squadsOf(plots: readonly MapPlot[]) {
  const squads = new Map<string, MapPlot[]>()
  for (const plot of plots) squads.set(squadOf(plot), [...(squads.get(squadOf(plot)) ?? []), plot])
  const place = (squad: string) => Number.parseInt(squad, 10) || 999
  return [...squads]
    .map(([squad, members]) => ({ squad, count: members.length, hectares: hectaresOf(members) }))
    .sort((one, other) => place(one.squad) - place(other.squad))
}

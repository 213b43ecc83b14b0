// What the garden map tells about a lot, whichever keys its file uses.
import type { GardenFeature } from '#records/garden-map'
import { type TeamPrefix, teams } from '#records/teams'
import type { LngLat } from '#danduong/routing/route'
import { alertKind } from '#sanluong/alerts/core/alert-rules'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { centroid, type Outline, outlineParts } from '#utils/map/geo'
import { round, showNumber } from '#utils/numbers'
import { MauDoi } from '#utils/map/team-colours'

/** The production teams by their letters. */
export const DOI_TEN: Record<string, string> = teams
export const teamLetters = Object.keys(teams) as TeamPrefix[]
export const colourOfTeam = (team: string) => MauDoi.of(team)

const read = (feature: GardenFeature, ...keys: string[]) => {
  for (const key of keys) {
    const value = feature.properties?.[key]
    const text = typeof value === 'string' ? value.trim() : typeof value === 'number' ? String(value) : ''
    if (text) return text
  }
  return ''
}

/** The letters of the lot's team: maps write them alone ("VA") or with the survey's block ("VA-5HK-"). */
export const lettersOfTeam = (feature: GardenFeature) =>
  /^[A-Z]+/.exec(read(feature, 'DOI', 'Doi', 'doi').toUpperCase())?.[0] ?? ''
export const lotCode = (feature: GardenFeature) => read(feature, 'MALO', 'Malo', 'malo')
/** The lot's number within its team. */
export const lotNumber = (feature: GardenFeature) => read(feature, 'TENLO', 'Tenlo', 'tenlo')

/** "VA-112": as the lot is shown and found. */
export function getLotName(feature: GardenFeature): string {
  const [team, number] = [lettersOfTeam(feature), lotNumber(feature)]
  if (!number) return lotCode(feature) || 'Lô chưa có tên'
  return !team || number.toUpperCase().startsWith(team) ? number : `${team}-${number}`
}
/** The key under which alerts and catalog know the lot. */
export const getLotId = (feature: GardenFeature) => lotKeyOf(lotCode(feature)) || getLotName(feature)

const farmKeys =
  'Nongtruong nongtruong NONGTRUONG NongTruong nong_truong NT Farm farm FARM tennt TenNT TENNT ma_nt MaNT MANT'.split(
    ' ',
  )
export const getLotFarm = (feature: GardenFeature) => read(feature, ...farmKeys)
export const getFarmFullName = (farm: string) => DOI_TEN[farm.toUpperCase()] ?? farm

export const getLotArea = (feature: GardenFeature) => Number(read(feature, 'DIENTICH', 'Dientich')) || 0
/** "12,5 ha". */
export const inHectares = (area: number) => `${showNumber(round(area, 2))} ha`
/** The lot's reception point. */
export const getLotTeam = (feature: GardenFeature) => read(feature, 'TO', 'To')
export const getLotVariety = (feature: GardenFeature) => read(feature, 'GIONG', 'Giong')
export const getLotLandType = (feature: GardenFeature) => read(feature, 'HANGDAT', 'Hangdat')
export const getLotYear = (feature: GardenFeature) => read(feature, 'NAMTRONG', 'Namtrong')
const statuses: Record<string, string> = { KD: 'Kinh doanh', KTCB: 'Kiến thiết cơ bản' }
export function getLotStatus(feature: GardenFeature) {
  const status = read(feature, 'Hientrangvuoncay', 'HIENTRANG')
  return statuses[status.toUpperCase()] ?? status
}

export const outlineOf = ({ geometry }: GardenFeature): Outline | undefined =>
  geometry?.type === 'Polygon' || geometry?.type === 'MultiPolygon' ? (geometry as Outline) : undefined
export const lotRings = (feature: GardenFeature) => outlineParts(outlineOf(feature)).flat() as LngLat[][]

const centres = new WeakMap<GardenFeature, LngLat | null>()
/** Nothing for a lot without an outline. */
export function lotCentre(feature: GardenFeature): LngLat | undefined {
  let centre = centres.get(feature)
  if (centre === undefined) {
    const point = centroid(outlineOf(feature))
    centre = point ? [point.lng, point.lat] : null
    centres.set(feature, centre)
  }
  return centre ?? undefined
}

export const getAlertEmoji = (kind: string) => alertKind(kind).i

// ---- the filter by farm

/** The farms and lot-name prefixes that lots bring into the filter. */
export function farmsOf(features: GardenFeature[]): string[] {
  const found = new Set<string>()
  for (const feature of features) {
    const [farm, name] = [getLotFarm(feature), getLotName(feature)]
    if (farm) found.add(farm)
    const prefix = name.includes('-') ? name.split('-')[0]!.trim() : ''
    if (prefix.length >= 2 && prefix.length <= 4) found.add(prefix)
  }
  return [...found]
}

export function passesFarm(feature: GardenFeature, filter: string): boolean {
  const wanted = filter.trim().toLowerCase()
  if (!wanted) return true
  const [farm, name] = [getLotFarm(feature).toLowerCase(), getLotName(feature).toLowerCase()]
  return farm.includes(wanted) || wanted.includes(farm) || /^[^-_]*(?=[-_])/.exec(name)?.[0] === wanted
}

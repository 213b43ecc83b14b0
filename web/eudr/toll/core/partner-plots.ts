// Plots from a processing partner's map file. Such files often have outlines and nothing else: codes and areas are made here.
import type { Feature, Geometry } from 'geojson'
import type { PartnerPlot } from '#records/plots'
import type { Verdict } from '#records/screening'
import type { TollPartner } from '#records/toll'
import {
  outlineArea,
  centroid,
  containsPoint,
  outlineParts,
  type Outline,
  positionsFault,
  type Ring,
} from '#utils/map/geo'
import { readNumber, round, showNumber } from '#utils/numbers'
import { firstProperty } from '#eudr/compliance'
import { takeVerdicts } from '#eudr/plots/core/screening'

export type PartnerFeature = Feature<Geometry | null, Record<string, unknown> | null>

/** The keys of map files, in the order in which they count. */
const CODE = 'MALO Malo malo MA_LO maLo code CODE ten_lo TENLO name NAME id'.split(' ')
const NAME = ['TENLO', 'ten_lo', 'TEN_LO', 'name', 'NAME']
const YEAR = ['NAMTRONG', 'Namtrong', 'namtrong', 'nam_trong', 'year', 'YEAR']
const AREA = ['DIENTICH', 'Dientich', 'dientich', 'dien_tich', 'area', 'AREA']
const TEAM = ['DOI', 'doi', 'TO', 'to', 'team']
const CERTIFICATE = ['CHUNGCHI', 'chung_chi', 'certificate', 'cert']

export const plotPrefix = ({ plotPrefix: prefix, code }: Partial<TollPartner> = {}) =>
  (prefix?.trim() || code?.trim() || 'GC').toUpperCase()

const numbered = (prefix: string, number: number) => `${prefix}-${String(number).padStart(3, '0')}`

const ownCode = ({ properties }: PartnerFeature) => String(firstProperty(properties, CODE))

/** All plots of all partners are looked through where a code is not found at once. */
const MAX_PLOTS = 5000
const isPosition = (one: unknown) => Array.isArray(one) && one.length > 1 && one.every(Number.isFinite)
const isListOf = (is: (one: unknown) => boolean) => (list: unknown) => Array.isArray(list) && list.every(is)
const isShape = isListOf(isListOf(isPosition))
const outlines: Record<string, (coordinates: unknown) => boolean> = {
  Polygon: isShape,
  MultiPolygon: isListOf(isShape),
}

/** Why nobody could draw, measure or search a map with these features; '' for a sound one. */
export function mapFault(features: unknown): string {
  if (!Array.isArray(features)) return 'GeoJSON: không phải danh sách lô'
  if (features.length > MAX_PLOTS) return `GeoJSON: nhiều hơn ${showNumber(MAX_PLOTS)} lô`
  const isSound = (feature: Partial<PartnerFeature> | null) => {
    const { type, coordinates } = (feature?.geometry ?? {}) as { type?: string; coordinates?: unknown }
    return !!feature && typeof feature === 'object' && (outlines[type ?? '']?.(coordinates) ?? true)
  }
  const wrong = features.findIndex((feature) => !isSound(feature))
  if (wrong >= 0) return `GeoJSON: lô thứ ${wrong + 1} có ranh giới không đọc được`
  const fault = positionsFault(features.map(({ geometry }: PartnerFeature) => geometry as Outline | null))
  return fault && `GeoJSON: ${fault}`
}

/** `at`: the feature's position in the file, from 0. */
export const codeOf = (feature: PartnerFeature, at: number, prefix: string) =>
  ownCode(feature) || numbered(prefix, at + 1)

export const yearOf = ({ properties }: PartnerFeature) => firstProperty(properties, YEAR) as string | number
export const nameOf = ({ properties }: PartnerFeature) => String(firstProperty(properties, NAME))

/** Of a chosen file those that can be plots: programs also bring the gate, the way there and empty places. */
export function plotsIn(features: readonly (PartnerFeature | null)[]) {
  const there = features.filter((feature) => !!feature)
  const plots = there.filter((one) => !one.geometry || Object.hasOwn(outlines, one.geometry.type) || areaOf(one) > 0)
  return { plots, others: there.length - plots.length }
}

/** Square metres on a flat piece of earth. Some programs leave out the last corner, which is the first. */
function ringArea(ring: Ring): number {
  if (ring.length < 3) return 0
  if (String(ring[0]) !== String(ring.at(-1))) return ringArea([...ring, ring[0]!])
  const middle = ring.reduce((sum, [, lat]) => sum + lat!, 0) / ring.length
  const [east, north] = [111_320 * Math.cos((middle * Math.PI) / 180), 110_574]
  let total = 0
  for (let i = 0; i < ring.length - 1; i++) {
    const [[x1, y1], [x2, y2]] = [ring[i]!, ring[i + 1]!]
    total += x1! * east * (y2! * north) - x2! * east * (y1! * north)
  }
  return Math.abs(total) / 2
}

/** Hectares with two decimals. */
function hectaresOf(geometry: Geometry | null | undefined): number {
  const outline = geometry?.type === 'Polygon' || geometry?.type === 'MultiPolygon' ? (geometry as Outline) : undefined
  const total = outlineParts(outline).reduce(
    (sum, [border, ...holes]) =>
      sum + (border ? ringArea(border) : 0) - holes.reduce((gone, hole) => gone + ringArea(hole), 0),
    0,
  )
  return round(total / 10_000, 2)
}

/** Of the file, "2,5" as well as 2.5; else of the outline. */
export function areaOf({ properties, geometry }: PartnerFeature): number {
  const written = firstProperty(properties, AREA)
  return (readNumber(written) ?? parseFloat(String(written))) || hectaresOf(geometry)
}

export function plotsOf(
  features: readonly PartnerFeature[],
  partner: Partial<TollPartner> & { id: string },
  verdicts?: Readonly<Record<string, Verdict>>,
): PartnerPlot[] {
  const prefix = plotPrefix(partner)
  const plots = features.map((feature, at) => {
    const code = codeOf(feature, at, prefix)
    return {
      id: code, // what verdicts are kept by
      code,
      name: nameOf(feature) || code,
      year: yearOf(feature) || partner.defaultPlantYear || '',
      area: areaOf(feature),
      team: String(firstProperty(feature.properties, TEAM)),
      certificate: String(firstProperty(feature.properties, CERTIFICATE)),
      geometry: feature.geometry as Outline | undefined,
      tollPartnerId: partner.id,
      whispRisk: '' as const,
    }
  })
  takeVerdicts(plots, verdicts)
  return plots
}

interface Naming {
  prefix: string
  /** The features that these take the place of. */
  stored: readonly PartnerFeature[]
  /** Codes that receipts and reception points name. */
  used: Iterable<string>
}

/** Of the larger area: half of a plot that was split is not that plot. */
const LEAST_OVERLAP = 0.7
/** Degrees, some two kilometres: what lies further away need not be looked at. */
const NEAR_DEGREES = 0.02

/** Finds the one plot whose boundary was only measured anew: both have their middle in the other, and are about as large. */
function redrawn(plots: readonly (readonly [code: string, feature: PartnerFeature])[]) {
  const placeOf = ({ geometry }: PartnerFeature) => {
    const outline = geometry && Object.hasOwn(outlines, geometry.type) ? (geometry as Outline) : undefined
    return { outline, middle: centroid(outline), size: outlineArea(outline) }
  }
  const places = plots.map(([code, feature]) => ({ code, ...placeOf(feature) }))
  return (feature: PartnerFeature): string | undefined => {
    const { outline, middle, size } = placeOf(feature)
    if (!middle) return undefined
    const found = places.filter(
      (old) =>
        old.middle &&
        Math.abs(old.middle.lat - middle.lat) < NEAR_DEGREES &&
        Math.abs(old.middle.lng - middle.lng) < NEAR_DEGREES &&
        Math.min(old.size, size) >= LEAST_OVERLAP * Math.max(old.size, size) &&
        containsPoint(old.outline, middle) &&
        containsPoint(outline, old.middle),
    )
    return found.length === 1 ? found[0]!.code : undefined
  }
}

/**
 * Writes the code into each feature that has none, so that it never changes again. A plot that was there before keeps its
 * code, also with a corrected boundary; a new one gets a number that no other plot has or had: receipts go on naming the
 * same gardens.
 */
export function withCodes(features: readonly PartnerFeature[], { prefix, stored, used }: Naming): PartnerFeature[] {
  const shape = ({ geometry }: PartnerFeature) => JSON.stringify(geometry)
  const codes = stored.map((feature, at) => codeOf(feature, at, prefix))
  const before = new Map(stored.map((feature, at) => [shape(feature), codes[at]!]))
  const taken = new Set([...codes, ...used, ...features.map(ownCode)])
  let next = features.length
  const free = (at: number) => {
    let code = numbered(prefix, at + 1)
    while (taken.has(code)) code = numbered(prefix, ++next)
    taken.add(code)
    return code
  }
  const same = features.map(
    (feature) => ownCode(feature) || (feature.geometry ? before.get(shape(feature)) : undefined),
  )
  const there = new Set(same)
  const redrawnFrom = redrawn(stored.flatMap((feature, at) => (there.has(codes[at]) ? [] : [[codes[at]!, feature]])))
  const kept = new Set<string>()
  return features.map((feature, at) => {
    if (ownCode(feature)) return feature
    const old = same[at] ?? redrawnFrom(feature)
    const code = old && !kept.has(old) ? old : free(at)
    kept.add(code)
    return { ...feature, properties: { ...feature.properties, MALO: code } }
  })
}

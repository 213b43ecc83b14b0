// What every search for a destination answers, whether it looks through lots, reception points or company sites.
import { calculateDistance } from '#danduong/routing/geometry'
import type { Lot } from '#danduong/routing/route'
import { formatDistance } from '#danduong/turns/words'
import type { GardenFeature } from '#records/garden-map'
import type { Site } from '#utils/map/known-sites'

/** One place of a reception point, which may have several. */
export interface PlaceEntry {
  /** The reception point's document, "#", and the place's position there. */
  id: string
  idbophan: string
  /** Letters of its team; empty: not known. */
  doi: string
  tenTo: string
  ten: string
  lat: number
  lng: number
  nhieu: boolean
}

/** What a search answers: a lot, or with `kind` a reception point (`dg`) or a company site (`ts`). */
export interface SearchResult {
  name: string
  label: string
  info: string
  farm?: string
  center: Lot['center'] | null
  /** Kilometres from the position. */
  d: number | null
  score?: number
  /** Offered because it is near, not because it was named. */
  near?: true
  so?: string
  doi?: string
  malo?: string
  f?: GardenFeature | null
  cat?: boolean
  kind?: 'diemgiao' | 'truso'
  dg?: PlaceEntry
  ts?: Site
}

export const showKm = (km: number | null) => (km === null ? '' : formatDistance(km * 1000))
export const kmBetween = (from: Lot['center'] | undefined, to: Lot['center'] | null) =>
  from && to ? calculateDistance(...from, ...to) / 1000 : null

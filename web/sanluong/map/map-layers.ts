// The lot map as other layers see it: what `SanluongMap` does for them, the map itself once it is there, and the places
// of the map's tab that they fill.
import type * as Leaflet from 'leaflet'
import type { MapHolder } from '#components/pictures/map'
import type { View } from '#components/screens'
import type { Plot } from '#records/plots'
import type { Outline, Ring } from '#utils/map/geo'

/** A lit template, or markup as text in which every value is escaped. */
export type Markup = unknown

export interface MapYield {
  loading?: boolean
  /** Dry rubber, kg; and kg per hectare. */
  qk?: number
  ns?: number
  dienTich?: number
  /** The lot's planning mark and its details. */
  qhbc?: string
  qhbcChiTiet?: string
  /** Last day of the figures. */
  asOf?: string
}

/** How the page answers for a plot. */
export interface MapCallbacks {
  /** "active", "ktcb", "pending" or "unknown". */
  statusKey?: (plot: Plot) => string | undefined
  /** An action of the lot's popup: "detail", "cn", "pc", "alert", "handle" … */
  onOpen?: (plot: Plot, action: string) => unknown
  hasAlert?: (plot: Plot) => boolean
  yieldOf?: (plot: Plot) => MapYield | undefined
  onClick?: (plot: Plot) => unknown
}

/** What a tier function answers: "high", "mid", "low", "none" of a yield; "overdue", "inprogress", "new", "none" of alerts. */
export type CategoryOf = (plot: Plot) => string | undefined

export interface MapCategory {
  color: string
  /** Categories of one label share a row of the legend. */
  label: string
  /** Orders the legend along a natural axis, such as years. */
  ord?: number
  /** Opacity of the fill. */
  op?: number
  /** Nearly transparent: the imagery shows through. */
  mo?: boolean
  /** Colour and width of the outline. */
  b?: string
  w?: number
}
/** By key; "—" stands for lots without a value. */
export type MapCategories = Record<string, MapCategory>

/** One connected area of a group. */
export interface ConnectedArea {
  /** The largest one of its group. */
  chinh: boolean
  ha: number
}
export interface Clustering {
  /** Names the grouping together with its data: outlines of the same name stay on the map as they are. */
  kieu: string
  /** The group of a plot; none: it joins no group. */
  khoa: (plot: Plot) => string | null | undefined
  mau: (group: string) => string
  /** A bold first line, and below it the figures in the class `sl-cum-d2`. */
  nhan: (group: string, block: ConnectedArea) => Markup
}

/** The lots of one land-title book. */
export interface TitledArea {
  id: string
  label: string
  loai?: string
  /** Lot keys. */
  keys: readonly string[]
  /** The legal boundary, closed; without one the lots' outlines are joined. */
  ring?: Ring | null
}

export interface ProjectBoundaries {
  type: 'FeatureCollection'
  features: { type: 'Feature'; geometry: Outline | null; properties: Record<string, unknown> | null }[]
}

/** Page-wide as `SanluongMap`. Call through that object: other layers replace some of its members. */
export interface LotMap {
  /** Keeps the callbacks given; the first call draws the lots. */
  init: (callbacks: MapCallbacks) => void
  render: () => Promise<void>
  /** After a change of the catalogs or alerts: colours, outlines and legend follow; the view stays. */
  refresh: () => void
  /** The map's box has another size. */
  invalidate: () => void
  /** Null until the first drawing; to wait for it: `mapReady`. */
  getMap: () => Leaflet.Map | null
  toggleLayer: (base: 'osm' | 'satellite') => void
  fitBounds: () => void
  /** Flies to the lots for which this holds; false when there are none. */
  fitPlots: (wanted: (plot: Plot) => boolean) => boolean
  /** Selects a lot and opens its popup; false when the map does not show it (yet). */
  focusPlot: (code: string) => boolean
  /** Draws the open popup again, with the data of now. */
  refreshPopup: () => void
  /** "nangsuat" and "alert" colour by the tiers of the function; anything else by the lots' status. */
  setColorMode: (mode: string, keyOf?: CategoryOf) => void
  /** Colours the lots by categories of one's own. */
  setTheme: (title: string, keyOf: CategoryOf, categories: MapCategories) => void
  /** A block below every lot popup. */
  setPopupExtra: (extra: ((plot: Plot) => Markup) | null) => void
  /** A short text above the lots' names. */
  setNhanLo: (text: ((plot: Plot) => string | undefined) | null) => void
  /** Makes these catalog lots stand out and all others fade. */
  highlightLots: (codes: readonly string[] | null) => void
  toggleLegend: () => void
  /** Follows the device's position, or stops; true: it follows now. */
  dinhVi: () => boolean
  toggleFullscreen: () => void
  /** The lot at a place. */
  loTaiDiem: (lat: number, lng: number) => Plot | null

  setDoiOutlines: (on: boolean) => boolean
  setCumOutlines: (clustering: Clustering | null) => boolean
  setRanhDuAn: (boundaries: ProjectBoundaries | null) => boolean
  setThuaOutlines: (on: boolean, parcels?: readonly TitledArea[]) => boolean
  hasThuaOutlines: () => boolean
  /** After a change of the land-title books. */
  resetThuaOutlines: () => void
  /** The person draws an area; the callback gets the codes of the lots that it touches, and its hectares. */
  startDraw: (done: (codes: string[], hectares: number) => void) => boolean
  clearDraw: () => void
}

let arrived: (holder: MapHolder) => void
/** The lot map with its library, as soon as it is drawn: `const { L, map } = await mapReady`. */
export const mapReady = new Promise<MapHolder>((resolve) => (arrived = resolve))
export const mapArrived = (holder: MapHolder) => arrived(holder)

/**
 * Parts of the map's tab that belong to other modules, as views: `mapParts.cameras = () => html`<button …>``. They are
 * drawn in this order whoever came first; say `redraw()` after a change.
 */
export const mapParts: Partial<
  Record<(typeof toolBarOrder)[number] | 'search' | 'belowBar' | 'drawing' | 'overMap' | 'routePanel' | 'scenes', View>
> = {}

/** The layer buttons, in the order of the tool bar. `search` stands before them and stays when they are folded away. */
export const toolBarOrder = [
  'base',
  'fill',
  'weather',
  'theme',
  'teams',
  'projects',
  'cameras',
  'points',
  'sites',
  'routes',
  'parcels',
] as const

/** What other modules say of every lot in its popup: a view, or `nothing`. */
export const popupParts: ((plot: Plot) => Markup)[] = []

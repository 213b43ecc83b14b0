// Plots: the outlines of the garden map, matched to the lot catalog, or those of a processing partner. Made by the plot
// store; one lot may have several pieces. Hand corrections are stored beside the map, which stays as it is.
import type { Declaration } from './declaration'
import type { MultiPolygon, Polygon } from 'geojson'

export interface Plot {
  /** Lot code of the map, else "plot_" and the position there. Pieces of one lot share it. */
  id: string
  /** Lot code of the map file, parts joined by hyphens: "SV-99-0". */
  code: string
  /** Code of the catalog lot to which it was matched; empty: none. */
  loCode: string
  /** Lot name, and the names of team and reception point as the catalogs store them. */
  name: string
  team: string
  to: string
  /** Team and reception point of the matched lot, else empty. */
  idphongban: string
  idbophan: string
  /** Hectares of the WHOLE lot, on every piece: add up through `SLArea`. */
  area: number
  /** Planting year. */
  year: number | null
  /** "KD" in tapping, "KTCB" not yet. */
  hientrang?: string
  giong?: string
  /** First year of tapping by the map. Whether the lot is tapped now, its panels tell. */
  namCao?: number | null
  certificate?: string
  /** Without it the plot is not on the map. */
  geometry?: Polygon | MultiPolygon
  hasGeometry?: boolean
  /** Farm and lot name as one key. */
  _fk?: string
  /** The processing partner whose plot it is. */
  tollPartnerId?: string
  /** Verdict of the deforestation screening; empty: this outline has not been screened. */
  whispRisk?: 'high' | 'low' | ''
  status?: 'compliant' | 'non_compliant' | 'pending'
  risk?: 'low' | 'medium' | 'high'
  reasons?: { vi: string; en: string }[]
  /** Corrected by hand; so is the outline. */
  _edited?: boolean
  _geomEdited?: boolean
}

export const PLOT_OVERRIDES = 'eudrPlotOverrides'

/** A hand correction, under the plot's key (`overrideKey`). Texts as typed; an empty one leaves the plot's own value. */
export interface PlotOverride {
  /** Whose plot it is; empty: the company's. */
  tollPartnerId?: string
  code?: string
  name?: string
  team?: string
  to?: string
  area?: string
  year?: string
  certificate?: string
  /** JSON of another outline, for traceability only. */
  geometryJson?: string
  updatedAt?: string
  updatedBy?: string
}

/**
 * Lots that the garden map has no longer, as it showed them last: goods in store still come from there. The document's id is
 * the lot's code, by which they name it.
 */
export const FORMER_PLOTS = 'cansanluong_ranh_cu'
export interface FormerPlot extends Pick<
  Plot,
  'code' | 'name' | 'team' | 'area' | 'year' | 'certificate' | 'whispRisk'
> {
  /** JSON, as documents hold no lists of lists. */
  ranh: string
}

/** A plot as a processing partner's file gives it. */
export interface PartnerPlot {
  code: string
  name?: string
  year?: number | string
  area?: number
  team?: string
  certificate?: string
  geometry?: Plot['geometry'] | null
  tollPartnerId: string
  whispRisk?: Plot['whispRisk']
}

/** Numbers as they were typed. */
export const PLOT_OVERRIDE_FIELDS: Declaration = {
  name: PLOT_OVERRIDES,
  holds: {
    area: { is: 'number', label: 'Diện tích', unit: 'ha', min: 0, max: 300, usual: [0.1, 60], texts: true },
    year: { is: 'year', label: 'Năm trồng', from: 1900, ahead: 1, texts: true },
  },
}

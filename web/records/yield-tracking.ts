// Yield tracking of the technical department, a document for each year, written by the import of its workbook. All
// quantities are kg of dry rubber.

/** The document's id is the year: "2026". */
export const YIELD_TRACKING = 'sanluong_theodoi_sl'

/** "Cty" is the whole company, the others are team prefixes. */
export type Kilograms = Record<string, number>

/** A day of the company and of its teams. */
export interface DayRow {
  d: string
  [column: string]: number | string
}

export interface LotRow {
  loKey: string
  ma: string
  /** Prefix of the team. */
  doi: string
  /** Reception point. */
  to: string
  /** Hectares, and years since tapping began. */
  dienTich: number | null
  tuoi: number | null
  /** January first. */
  thang: number[]
}

/** The yield of a hectare in a full year, by tapping age. */
export interface AgeYield {
  tuoi: number
  nsNam: number
}
export interface DayWeight {
  d: string
  v: number
}

export interface YieldTracking {
  nam: number
  /** Last day with figures. */
  ngayCuoi: string
  /** Part of the season that had passed by then, 0 to 1, where the workbook says it. */
  hsNam: number | null
  kh: Kilograms
  /** Year → month "1" to "12" → percent. */
  mua: Record<string, Record<string, number>>
  curve: AgeYield[]
  /** What each day has of a year by the company's season model. */
  hsLn: DayWeight[] | null
  mhThamSo: Record<string, number>
  /** Official estimates of the full year. */
  uoc: Kilograms
  ngay: DayRow[]
  lo: LotRow[]
}

/** Its long lists are JSON texts, so that a whole year is one document. */
export interface StoredTracking extends Omit<YieldTracking, 'hsLn' | 'ngay' | 'lo'> {
  hsLn: string | null
  ngay: string
  lo: string
  soNgay: number
  soLo: number
  /** ISO text. */
  updatedAt: string
  updatedBy: string
  nguon: 'theodoi-sl'
}

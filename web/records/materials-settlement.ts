// The monthly settlement of materials: what the latex lines used, and what the norms allow. A document for each month,
// and one with the norms that the factory has changed.
export const MATERIALS_SETTLEMENT = 'quyetToanVatTu'

/** The site whose lines are settled together: block rubber and centrifuge at Veloa. */
export const SETTLED_SITE = 'NMVALT'
export const monthId = (year: number, month: number) => `${SETTLED_SITE}_${year}_${String(month).padStart(2, '0')}`
export const NORMS_ID = `${SETTLED_SITE}_cauhinh`

interface Changed {
  factory: typeof SETTLED_SITE
  /** ISO text. */
  suaLuc?: string
  suaBoi?: string
}

/** A row that the catalogue lacks: section, group, name, unit. */
export interface OwnRow {
  s: string
  g?: string
  t?: string
  dv?: string
}

export interface SettledMonth extends Changed {
  nam: number
  thang: number
  /** Output in tonnes. */
  sl?: Record<string, number>
  /** Used, in the unit of each row. */
  tt?: Record<string, number>
  /** Typed norms; they go before all others. */
  dmTay?: Record<string, number>
  /** Rows of this month only. */
  them?: Record<string, OwnRow>
  /** Why more was used than the norms allow. */
  giaiTrinh?: string
  /** Months that were taken over from a workbook. */
  nguon?: 'excel'
  tepNguon?: string
  napLuc?: string
  napBoi?: string
}

export interface Signers {
  quanDoc?: string
  lapBang?: string
}
export interface MaterialNorms extends Partial<Changed> {
  /** `tt`: the norm is what was used. */
  cach?: Record<string, string>
  /** Per tonne, only what differs from the catalogue. */
  norm?: Record<string, Record<string, number>>
  ky?: Signers
}

// The monthly settlement of materials: what the latex lines used, and what the norms allow. A document for each month,
// and one with the norms that the factory has changed.
import type { Declaration } from './declaration'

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

/** Each cell of these maps. What a month gives back is below zero. */
const cell = (label: string, unit: string, most: number) =>
  ({ is: 'number', label, unit, min: -most, max: most, usual: [0, most / 10] }) as const
export const SETTLED_CELLS_FIELDS: Declaration<Record<'sl' | 'tt' | 'dmTay' | 'norm', number>> = {
  name: '',
  holds: {
    sl: { ...cell('Sản lượng', 'tấn', 20_000), min: 0 },
    tt: cell('Thực tế', '', 5_000_000),
    // Where the norm is what was used, workbooks write it down.
    dmTay: cell('Định mức', '', 5_000_000),
    norm: { ...cell('Định mức', '', 5_000_000), min: 0 },
  },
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

export const SETTLEMENT_FIELDS: Declaration<SettledMonth> = {
  name: MATERIALS_SETTLEMENT,
  holds: {
    nam: { is: 'year', label: 'Năm', from: 2015, ahead: 1 },
    thang: { is: 'number', label: 'Tháng', min: 1, max: 12, whole: true },
  },
}

// What a grade promises: limits by standard, the rules by which a lot's results are judged, and the uncertainty of tests.
// One document each in `qualitySettings`, edited by the laboratory's administrators.
import type { Declaration, DeclaredNumber } from './declaration'
import type { SvrIndicator } from './laboratory-samples'
import type { StoredDate } from './values'

export type Standard = 'TCCS112' | 'TCVN3769'

/** Limits of a grade; null or missing: the standard sets none. */
export interface GradeSpec {
  dirtMax?: number | null
  ashMax?: number | null
  nitrogenMax?: number | null
  volatileMax?: number | null
  poMin?: number | null
  priMin?: number | null
  lovibondMax?: number | null
  mooneyTarget?: number | null
  mooneyTolerance?: number | null
  mooneyTolUp?: number | null
  mooneyTolDown?: number | null
}
const limit = (label: string, max: number, unit?: string): DeclaredNumber => ({
  is: 'number',
  label,
  unit,
  min: 0,
  max,
})
/** Of each grade. */
export const GRADE_FIELDS: Declaration<GradeSpec> = {
  name: 'standardSpecs',
  holds: {
    dirtMax: limit('Tạp chất', 2, '%'),
    ashMax: limit('Tro', 5, '%'),
    nitrogenMax: limit('Nitơ', 5, '%'),
    volatileMax: limit('Bay hơi', 5, '%'),
    poMin: limit('P₀', 100),
    priMin: limit('PRI', 100),
    lovibondMax: limit('Màu', 40),
    mooneyTarget: limit('Mooney', 200),
    mooneyTolerance: limit('Mooney ±', 50),
    mooneyTolUp: limit('Mooney +', 50),
    mooneyTolDown: limit('Mooney −', 50),
  },
}
/** By grade, in the order in which they are shown. */
export type GradeTable = Record<string, GradeSpec>

export interface LatexSpec {
  tscMin?: number | null
  drcMin?: number | null
  alkalinityMin?: number | null
  alkalinityMax?: number | null
  kohMax?: number | null
  mstMin?: number | null
}
export type LatexTable = Record<string, LatexSpec>

export interface StandardDocument<Table> {
  specs?: Table
  updatedAt?: string
  updatedBy?: string
}

/** What is judged: the indicators, and the plasticity beside its retention. */
export type JudgedIndicator = SvrIndicator | 'P0'

export interface DecisionRow {
  /** Older tables have the label alone. */
  key?: JudgedIndicator
  label: string
  /** Ticked rules of the standard. */
  rules: string[]
  dir?: 'upper' | 'lower' | 'range'
}

/** Table 3 of the in-house standard, for one grade: allowable widths, and how far the mean PRI lies above its limit. */
export interface AllowableRange {
  NITO?: number | null
  BH?: number | null
  P0?: number | null
  PRI?: number | null
  MAU?: number | null
  priMeanMargin?: number | null
  /** National standard: volatile matter of every result, whatever the grade. */
  bhFixedMax?: number | null
}

export interface DecisionDocument {
  rules?: DecisionRow[]
  allowableRange?: Record<string, AllowableRange> | AllowableRange
  updatedAt?: StoredDate
}

export type Uncertainty = Record<JudgedIndicator, number>
export const UNCERTAINTY_FIELDS: Declaration<Uncertainty> = {
  name: 'uncertaintySettings',
  holds: {
    CB: limit('Tạp chất', 1),
    TRO: limit('Tro', 1),
    BH: limit('Bay hơi', 1),
    NITO: limit('Nitơ', 1),
    P0: limit('P₀', 20),
    PRI: limit('PRI', 20),
    MAU: limit('Màu', 10),
    ML: limit('Mooney', 20),
  },
}

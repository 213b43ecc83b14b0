// What the laboratory tests: for each indicator its names, the columns of its test sheet, how the result follows from
// the readings, and the limit that judges it. Every loop over the indicators follows the order of these tables.
import type { LatexFlag, SvrFlag, SvrIndicator, SvrQuantity } from '#records/laboratory-samples'
import type { TestRow } from '#records/laboratory-sheets'
import { mean, round } from '#utils/numbers'
import { methodsOf } from './methods'

export type SheetKind = 'SVR' | 'LATEX'
export type LatexIndicator = 'TSC' | 'DRC' | 'NH3_PH' | 'VFA' | 'KOH' | 'MST' | 'VISCOSITY'

export interface SheetColumn {
  /** A field of the row. */
  field: string
  label: string
  type: 'number' | 'result' | 'text' | 'choice'
  step?: number
  decimals?: number
  defaultVal?: number | string
  /** One value for the whole sheet, typed above the table. */
  webHide?: boolean
  autoSeq?: boolean
  /** The result is typed, not computed. */
  isDirectResult?: boolean
  /** Beyond these a value is none: nobody can have measured it. From 0 to 100 for results, to 1000 for readings by default. */
  can?: Span
  /** What it usually is: anything else is asked about once. */
  usual?: Span
}
export type Span = readonly [least: number, most: number]

export type LimitKind = 'max' | 'min' | 'range'

export interface IndicatorDefinition {
  label: string
  /** By the laboratory's list of methods. */
  readonly testMethod: string
  appendix: string
  columns: readonly SheetColumn[]
  /** The result, not rounded yet; null while readings are missing. */
  calculate?: (row: TestRow) => number | null
  /** Derived readings that are kept and shown beside the result. */
  calcExtra?: (row: TestRow) => Record<string, number | null>
  /** What each portion of the sample gives by itself, where the result is their mean. */
  parallels?: (row: TestRow) => (number | null)[]
  /** The field of the grade's limits. */
  specField?: string
  specType?: LimitKind
  extraSpec?: readonly { field: string; specField: string; specType: LimitKind }[]
}

// ---- readings

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value)

/** Null and '' are no result; 0 is one. */
export const hasValue = (value: unknown) => value !== null && value !== undefined && value !== ''

/** Computed results are kept with four decimals. */
const keptResult = (value: number | null) =>
  value === null || !Number.isFinite(value) ? null : Math.round(value * 10_000) / 10_000 + 0 // no -0

/** Calls the formula once all the readings are there. */
const of =
  (fields: readonly string[], formula: (...readings: number[]) => number) =>
  (row: TestRow): number | null => {
    const readings = fields.map((field) => row[field])
    return readings.every(isNumber) ? formula(...readings) : null
  }

const medianOf = (...fields: string[]) => of(fields, (...values) => values.sort((a, b) => a - b)[1]!)
const po = medianOf('Po1', 'Po2', 'Po3')
const p30 = medianOf('P30_1', 'P30_2', 'P30_3')

export const spanOf = ({ can, type }: SheetColumn): Span => can ?? [0, type === 'result' ? 100 : 1000]

/** What the readings give, also where no sample can have it: weighings that were swapped give a dirt content below zero. */
export const formulaResult = ({ calculate }: IndicatorDefinition, row: TestRow) =>
  calculate ? keptResult(calculate({ ...row })) : null

/** Is there a result? One that no sample can have is none. */
export function hasResult(definition: IndicatorDefinition | undefined, { result }: Pick<TestRow, 'result'>): boolean {
  const column = definition?.columns.find(({ field }) => field === 'result')
  if (!column || !hasValue(result)) return hasValue(result)
  const [least, most] = spanOf(column)
  return Number(result) >= least && Number(result) <= most
}

/** Computes what the definition computes, into the row. */
export function computeRow(definition: IndicatorDefinition, row: TestRow) {
  const { calculate, calcExtra } = definition
  if (calcExtra) Object.assign(row, calcExtra(row))
  if (!calculate) return
  const result = keptResult(calculate(row))
  row.result = hasResult(definition, { result }) ? result : null
}

// ---- columns

/** 0.01 tells two decimals. */
export const stepDecimals = (step: number) => (String(Number(step.toFixed(9))).split('.')[1] ?? '').length

const number = (field: string, label: string, decimals: number, more: Partial<SheetColumn> = {}): SheetColumn => ({
  field,
  label,
  type: 'number',
  decimals,
  step: 10 ** -decimals,
  ...more,
})
const result = (label: string, decimals: number, more: Partial<SheetColumn> = {}): SheetColumn => ({
  field: 'result',
  label,
  type: 'result',
  decimals,
  ...more,
})
const typed = (label: string, decimals: number, more: Partial<SheetColumn>): SheetColumn =>
  result(label, decimals, { isDirectResult: true, step: 10 ** -decimals, ...more })
const plasticity = (field: string, label: string) => number(field, label, 1, { can: [0, 100] })

const lot: SheetColumn = { field: 'lot', label: 'Lô P.KN', type: 'text' }
const sampleNo = number('sampleNo', 'Mẫu', 0)
const grade: SheetColumn = { field: 'grade', label: 'Hạng', type: 'choice' }
const note: SheetColumn = { field: 'note', label: 'Ghi chú', type: 'text' }
const around = (...columns: SheetColumn[]) => [lot, sampleNo, grade, ...columns, note]

/** What names a sample or its vessel: a row with nothing else holds no data. */
export const namingFields: readonly string[] = ['lot', 'sampleNo', 'grade', 'note', 'chenSo', 'soBinh', 'N']

// ---- the tables

export const SVR_INDICATORS: Record<SvrIndicator, IndicatorDefinition> = {
  CB: {
    label: 'Tạp chất',
    get testMethod() {
      return methodsOf('CB')
    },
    appendix: 'Phụ lục 3',
    columns: around(
      number('m0', 'm₀ mẫu (g)', 4, { usual: [2, 25] }),
      number('m1', 'm₁ rây (g)', 4),
      number('m2', 'm₂ rây + tạp chất (g)', 4),
      result('Tạp chất (%)', 3, { usual: [0, 0.5] }),
    ),
    calculate: of(['m0', 'm1', 'm2'], (m0, m1, m2) => ((m2! - m1!) / m0!) * 100),
    specField: 'dirtMax',
    specType: 'max',
  },
  TRO: {
    label: 'Tro',
    get testMethod() {
      return methodsOf('TRO')
    },
    appendix: 'Phụ lục 3',
    columns: around(
      { field: 'chenSo', label: 'Chén số', type: 'text' },
      number('m0', 'm₀ mẫu (g)', 4, { usual: [2, 25] }),
      number('m1', 'm₁ chén (g)', 4),
      number('m2', 'm₂ chén + tro (g)', 4),
      result('Tro (%)', 3, { usual: [0, 2] }),
    ),
    calculate: of(['m0', 'm1', 'm2'], (m0, m1, m2) => ((m2! - m1!) / m0!) * 100),
    specField: 'ashMax',
    specType: 'max',
  },
  NITO: {
    label: 'Nitơ',
    get testMethod() {
      return methodsOf('NITO')
    },
    appendix: 'Phụ lục 3',
    columns: around(
      number('N', 'Nồng độ axit N (mol/l)', 4, { defaultVal: 0.01, webHide: true }),
      { field: 'soBinh', label: 'Bình số', type: 'text' },
      number('m', 'm mẫu (g)', 4, { usual: [0.05, 3] }),
      number('Vmt', 'V mẫu thử (ml)', 2, { can: [0, 100] }),
      number('Vmtr', 'V mẫu trắng (ml)', 2, { can: [0, 100] }),
      result('Nitơ (%)', 2, { usual: [0, 1] }),
    ),
    // 14 g of nitrogen for each mole of acid; ml and g, as percent.
    calculate: of(['N', 'm', 'Vmt', 'Vmtr'], (N, m, Vmt, Vmtr) => (1.4 * N! * (Vmt! - Vmtr!)) / m!),
    specField: 'nitrogenMax',
    specType: 'max',
  },
  BH: {
    label: 'Bay hơi',
    get testMethod() {
      return methodsOf('BH')
    },
    appendix: 'Phụ lục 3',
    columns: around(
      number('m7', 'm₇ trước cán (g)', 2),
      number('m8', 'm₈ sau cán (g)', 2),
      number('m9', 'm₉ trước sấy (g)', 4, { usual: [2, 50] }),
      number('m10', 'm₁₀ sau sấy (g)', 4),
      result('Bay hơi (%)', 2, { usual: [0, 3] }),
    ),
    calculate: of(['m7', 'm8', 'm9', 'm10'], (m7, m8, m9, m10) => (1 - (m10! * m8!) / (m9! * m7!)) * 100),
    specField: 'volatileMax',
    specType: 'max',
  },
  PRI: {
    label: 'Po & PRI',
    get testMethod() {
      return methodsOf('Po', 'PRI')
    },
    appendix: 'Phụ lục 3',
    columns: around(
      plasticity('Po1', 'P₀ 1'),
      plasticity('Po2', 'P₀ 2'),
      plasticity('Po3', 'P₀ 3'),
      { field: 'Po', label: 'P₀', type: 'result', decimals: 1 },
      plasticity('P30_1', 'P₃₀ 1'),
      plasticity('P30_2', 'P₃₀ 2'),
      plasticity('P30_3', 'P₃₀ 3'),
      { field: 'P30', label: 'P₃₀', type: 'result', decimals: 1 },
      result('PRI', 1, { can: [0, 150], usual: [10, 110] }),
    ),
    calcExtra: (row) => ({ Po: po(row), P30: p30(row) }),
    calculate(row) {
      const [before, after] = [po(row), p30(row)]
      Object.assign(row, { Po: before, P30: after })
      return before !== null && before > 0 && after !== null ? (after / before) * 100 : null
    },
    specField: 'priMin',
    specType: 'min',
    extraSpec: [{ field: 'Po', specField: 'poMin', specType: 'min' }],
  },
  MAU: {
    label: 'Màu Lovibond',
    get testMethod() {
      return methodsOf('MAU')
    },
    appendix: 'Phụ lục 3',
    columns: around(
      number('Lov1', 'Lovibond 1', 1, { step: 0.5, can: [0, 40] }),
      number('Lov2', 'Lovibond 2', 1, { step: 0.5, can: [0, 40] }),
      result('Màu', 1, { can: [0, 40], usual: [0.5, 20] }),
    ),
    calculate: of(['Lov1', 'Lov2'], (first, second) => (first! + second!) / 2),
    specField: 'lovibondMax',
    specType: 'max',
  },
  ML: {
    label: 'Mooney',
    get testMethod() {
      return methodsOf('ML')
    },
    appendix: 'Phụ lục 3',
    columns: around(typed("ML(1'+4') 100 °C", 1, { can: [0, 200], usual: [30, 120] })),
    specField: 'mooneyTarget',
    specType: 'range',
  },
}

// Results of latex are stated, and judged, with the decimals of their method.
const stated =
  (decimals: number, formula: (row: TestRow) => number | null): IndicatorDefinition['calculate'] =>
  (row) => {
    const value = formula(row)
    return value === null || !Number.isFinite(value) ? null : round(value, decimals)
  }

/** What one or two test portions keep when they are dried, in percent. */
const portions = [1, 2].flatMap((nth) => [
  number(`m${nth}`, `Mẫu ${nth} (g)`, 4),
  number(`k${nth}`, `Khô ${nth} (g)`, 4),
])
const kept = [1, 2].map((nth) => of([`m${nth}`, `k${nth}`], (wet, dry) => (dry! / wet!) * 100))
const parallels = (row: TestRow) => kept.map((part) => part(row))
const driedPart = stated(2, (row) => mean(parallels(row)))

const normality = (label: string, defaultVal: number) =>
  number('N', `Nồng độ ${label} (N)`, 4, { defaultVal, webHide: true })
const portion = number('m', 'm mẫu (g)', 4)
const titrated = (label: string) => number('V', `V ${label} (ml)`, 2)
/** The lot's own results of these sheets; see `takeSolids` of the latex sheet. */
const solids = number('TSC', 'TSC (%)', 2, { can: [0, 100] })
const rubber = number('DRC', 'DRC (%)', 2, { can: [0, 100] })

/** Of the serum, in g/ml. */
const SERUM_DENSITY = 1.02

export const LATEX_INDICATORS_CONFIG: Record<LatexIndicator, IndicatorDefinition> = {
  TSC: {
    label: 'TSC',
    get testMethod() {
      return methodsOf('TSC')
    },
    appendix: 'Phụ lục 7',
    columns: around(...portions, result('TSC (%)', 2, { usual: [20, 75] })),
    calculate: driedPart,
    parallels,
    specField: 'tscMin',
    specType: 'min',
  },
  DRC: {
    label: 'DRC',
    get testMethod() {
      return methodsOf('DRC')
    },
    appendix: 'Phụ lục 7',
    columns: around(...portions, result('DRC (%)', 2, { usual: [20, 75] })),
    calculate: driedPart,
    parallels,
    specField: 'drcMin',
    specType: 'min',
  },
  NH3_PH: {
    label: 'NH₃ & pH',
    get testMethod() {
      return methodsOf('NH3', 'pH')
    },
    appendix: 'Phụ lục 7',
    columns: around(
      normality('HCl', 0.1),
      portion,
      titrated('HCl'),
      result('NH₃ (%)', 2, { can: [0, 10], usual: [0, 1.5] }),
      number('pH', 'pH', 2, { can: [0, 14], usual: [7, 13] }),
    ),
    // 17 g of ammonia for each mole of acid; ml and g, as percent.
    calculate: stated(
      2,
      of(['N', 'm', 'V'], (N, m, V) => (1.7 * N! * V!) / m!),
    ),
    specField: 'alkalinityMin',
    specType: 'min',
  },
  VFA: {
    label: 'VFA',
    get testMethod() {
      return methodsOf('VFA')
    },
    appendix: 'Phụ lục 7',
    columns: around(
      normality('Ba(OH)₂', 0.01),
      portion,
      titrated('Ba(OH)₂'),
      solids,
      rubber,
      result('VFA', 3, { can: [0, 10], usual: [0, 0.5] }),
    ),
    // Grams of KOH for 100 g of solids. 25 ml of the serum are acidified with 5 ml, and 10 ml of that are distilled; the
    // serum is that of the portion and 50 ml of ammonium sulphate.
    calculate: stated(
      3,
      of(['N', 'm', 'V', 'TSC', 'DRC'], (N, m, V, TSC, DRC) => {
        const serum = 50 + (m! * (100 - DRC!)) / (100 * SERUM_DENSITY)
        return (67.32 * N! * V! * serum) / (m! * TSC!)
      }),
    ),
  },
  KOH: {
    label: 'KOH',
    get testMethod() {
      return methodsOf('KOH')
    },
    appendix: 'Phụ lục 7',
    columns: around(
      normality('KOH', 0.5),
      portion,
      titrated('KOH'),
      solids,
      result('KOH', 2, { can: [0, 10], usual: [0, 1.5] }),
    ),
    // Grams of KOH for 100 g of solids.
    calculate: stated(
      2,
      of(['N', 'm', 'V', 'TSC'], (N, m, V, TSC) => (561 * N! * V!) / (m! * TSC!)),
    ),
    specField: 'kohMax',
    specType: 'max',
  },
  MST: {
    label: 'MST',
    get testMethod() {
      return methodsOf('MST')
    },
    appendix: 'Phụ lục 7',
    columns: around(typed('MST (giây)', 0, { can: [0, 7200], usual: [60, 3000] })),
    specField: 'mstMin',
    specType: 'min',
  },
  VISCOSITY: {
    label: 'Độ nhớt',
    get testMethod() {
      return methodsOf('Viscosity')
    },
    appendix: 'Phụ lục 7',
    columns: around(typed('Độ nhớt (mPa·s)', 0, { can: [0, 5000], usual: [10, 300] })),
  },
}

const tables: Record<SheetKind, Partial<Record<string, IndicatorDefinition>>> = {
  SVR: SVR_INDICATORS,
  LATEX: LATEX_INDICATORS_CONFIG,
}
/** Undefined for what is no indicator of that kind, such as the summary tab. */
export const definitionOf = (kind: SheetKind, indicator: string) =>
  Object.hasOwn(tables[kind], indicator) ? tables[kind][indicator] : undefined
export const indicatorsOf = (kind: SheetKind) => Object.keys(tables[kind])

// ---- on the samples

export const svrIndicators = Object.keys(SVR_INDICATORS) as SvrIndicator[]
export const flagOf = (indicator: SvrIndicator): SvrFlag => `chk${indicator}`
export const indicatorOf = (flag: SvrFlag) => flag.slice(3) as SvrIndicator
export const quantityOf = (flag: SvrFlag): SvrQuantity => `qty${indicatorOf(flag)}`

/** The flags in the order in which books and forms show them. */
export const INDICATOR_KEYS: readonly SvrFlag[] = ['chkCB', 'chkTRO', 'chkBH', 'chkNITO', 'chkPRI', 'chkMAU', 'chkML']
export const INDICATOR_LABELS: Record<SvrFlag, string> = {
  chkCB: 'Tạp chất',
  chkTRO: 'Tro',
  chkBH: 'Bay hơi',
  chkNITO: 'Nitơ',
  chkPRI: 'P₀ & PRI',
  chkMAU: 'Màu',
  chkML: 'Mooney',
}

/** The flags of a latex sample that ask for an indicator's sheet. */
export const latexFlags: Record<LatexIndicator, readonly LatexFlag[]> = {
  TSC: ['chkTSC'],
  DRC: ['chkDRC'],
  NH3_PH: ['chkNH3', 'chkPH'],
  VFA: ['chkVFA'],
  KOH: ['chkKOH'],
  MST: ['chkMST'],
  VISCOSITY: ['chkViscosity'],
}

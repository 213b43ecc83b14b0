// The report on many lots: which columns it has, what stands in them, and which lots pass its filters.
import type { SvrIndicator, SvrSample } from '#records/laboratory-samples'
import type { GradeSpec, JudgedIndicator } from '#records/laboratory-standards'
import { monthRange, weekStart } from '#utils/dates'
import { round, showNumber } from '#utils/numbers'
import {
  boundsOf,
  resultDecimals,
  emptyLot,
  statistics,
  type SvrLot,
  valuesOf,
} from '#chatluong/verdicts/core/evaluate'
import type { DateKind } from '#chatluong/sheets/core/gathering'
import { lotKey } from '#chatluong/terms/core/lot-identity'
import type { LotStatus } from '#chatluong/verdicts/core/lot-status'

export interface ReportLot extends SvrLot {
  /** The factory's number with its suffix. */
  nm: string
  /** The day by which the report chose the lot. */
  testDate: string
  factory?: string
  materialSource?: string
}

/** As reports list a lot; one without results stands there too. `by`: the day that the report names. */
export function reportLotOf(sample: SvrSample, found: SvrLot | undefined, by: DateKind = 'sampleDate'): ReportLot {
  const { batchPKN = '', batchNM = '', materialSuffix = '', grade = '', factory, materialSource } = sample
  const lot = found ?? emptyLot(String(batchPKN), { key: lotKey(sample), grade })
  return { ...lot, nm: `${batchNM}${materialSuffix}`, testDate: sample[by] || '', factory, materialSource }
}

export interface JudgedLot {
  lot: ReportLot
  status: LotStatus
  /** "SVR 10 (A)", "Rớt hạng" … */
  verdict: string
  /** What it still waits for. */
  state: string
}

export const inWords = (lot: ReportLot, status: LotStatus, missing: readonly SvrIndicator[] = []): JudgedLot => ({
  lot,
  status,
  verdict: status === 'pending' ? 'Chờ KN' : status === 'RH' ? 'Rớt hạng' : `${lot.grade} (${status})`,
  state:
    (missing.length ? `Thiếu ${missing.join(', ')}` : status === 'pending' ? 'Chưa có KQ' : 'Đủ KQ') +
    (lot.generated ? ' (không tính số liệu tập luyện)' : ''),
})

// ---- columns

export type Figure = 'mean' | 'sd3' | 'upper' | 'max' | 'min' | 'range'
export const figureTitles: Record<Figure, string> = {
  mean: 'X̄',
  sd3: '3Sd',
  upper: 'X̄+3Sd',
  max: 'Xmax',
  min: 'Xmin',
  range: 'R',
}

export interface FigureColumn {
  of: JudgedIndicator
  figure: Figure
  /** Compared with the limit of the grade. */
  judged: boolean
  /** Not in the narrow layout. */
  wide: boolean
}
export interface FigureGroup {
  of: JudgedIndicator
  title: string
  unit: string
  columns: FigureColumn[]
}

/** "!": compared with its limit; "+": only in the wide layout. */
const group = (of: JudgedIndicator, title: string, unit: string, figures: string): FigureGroup => ({
  of,
  title,
  unit,
  columns: figures.split(' ').map((name) => ({
    of,
    figure: name.replace(/[!+]/, '') as Figure,
    judged: name.endsWith('!'),
    wide: name.endsWith('+'),
  })),
})
const MASS = '% (m/m)'
const groups = [
  group('CB', 'TẠP CHẤT', MASS, 'mean sd3 upper! max+'),
  group('TRO', 'TRO', MASS, 'mean sd3 upper! max+'),
  group('BH', 'BAY HƠI', MASS, 'mean max!'),
  group('NITO', 'NI TƠ', MASS, 'mean max!'),
  group('P0', 'P₀', '% mm', 'min! mean max range+'),
  group('PRI', 'PRI', '% mm', 'min! mean max range+'),
  group('MAU', 'MÀU', 'Lovibond', 'min mean max!'),
  group('ML', 'MOONEY', "ML(1'+4')100°C", 'min! mean max!'),
]
export const figureGroups = (wide: boolean) =>
  groups.map((one) => ({ ...one, columns: one.columns.filter((column) => wide || !column.wide) }))

export interface FigureCell {
  column: FigureColumn
  /** "-" without results. */
  text: string
  /** Beyond the limit of the grade. */
  bad: boolean
}

/** The figures of a lot, column by column, against the limits of its grade. */
export const reportFigures = (lot: SvrLot, spec: GradeSpec, wide: boolean): FigureCell[] =>
  figureGroups(wide).flatMap(({ of, columns }) => {
    const found = statistics(valuesOf(lot, of), resultDecimals[of])
    if (!found) return columns.map((column) => ({ column, text: '-', bad: false }))
    const figures = { ...found, range: round(found.max - found.min, resultDecimals[of]) }
    const { min = -Infinity, max = Infinity } = boundsOf(spec, of) ?? {}
    return columns.map((column) => {
      const value = figures[column.figure]
      const bad = column.judged && (column.figure === 'min' ? value < min : value > max)
      return { column, text: showNumber(value, resultDecimals[of]), bad }
    })
  })

// ---- filters

export interface FilteredIndicator {
  key: JudgedIndicator
  /** Middle of the element ids: `rptPoMin`. */
  id: string
  label: string
  /** Named where the report says what was filtered. */
  named: boolean
}
const filtered = (key: JudgedIndicator, label: string, named = true): FilteredIndicator => ({
  key,
  id: key === 'P0' ? 'Po' : key,
  label,
  named,
})
export const filteredIndicators = [
  filtered('CB', 'Tạp chất'),
  filtered('TRO', 'Tro'),
  filtered('BH', 'Bay hơi', false),
  filtered('NITO', 'Nitơ', false),
  filtered('PRI', 'PRI'),
  filtered('P0', 'Po'),
  filtered('ML', 'Mooney'),
  filtered('MAU', 'Màu'),
]

export interface FilterLimits {
  min?: number | null
  max?: number | null
}
export type IndicatorFilters = Partial<Record<JudgedIndicator, FilterLimits>>
const isSet = (value: number | null | undefined): value is number => value !== null && value !== undefined

/** All results of a lot lie within the limits. A lot without results of a filtered indicator does not pass. */
export const passesFilters = (lot: SvrLot, filters: IndicatorFilters) =>
  filteredIndicators.every(({ key }) => {
    const { min, max } = filters[key] ?? {}
    if (!isSet(min) && !isSet(max)) return true
    const values = valuesOf(lot, key)
    return values.length > 0 && values.every((value) => (!isSet(min) || value >= min) && (!isSet(max) || value <= max))
  })

export const filterTexts = (source: string, filters: IndicatorFilters) => [
  ...(source ? [`Nguồn: ${source}`] : []),
  ...filteredIndicators.flatMap(({ key, label, named }) => {
    const { min, max } = filters[key] ?? {}
    if (!named || (!isSet(min) && !isSet(max))) return []
    if (isSet(min) && isSet(max)) return [`${label}: ${showNumber(min)} – ${showNumber(max)}`]
    return [isSet(min) ? `${label}: ≥ ${showNumber(min)}` : `${label}: ≤ ${showNumber(max)}`]
  }),
]

// ---- periods

export type ReportPreset = 'today' | 'week' | 'month' | 'year'
export const presetStart = (preset: ReportPreset, today: string) =>
  ({
    today,
    week: weekStart(today),
    month: monthRange(today).from,
    year: `${today.slice(0, 4)}-01-01`,
  })[preset]

// Readings for practice: bands inside a grade's limits, a centre for each lot, and samples around it. Nobody measured them,
// so every row they fill is marked, and never counts.
import type { AllowableRange, GradeSpec } from '#records/laboratory-standards'
import type { TestRow } from '#records/laboratory-sheets'
import type { SvrIndicator } from '#records/laboratory-samples'
import { minutesOf, showMinutes } from '#utils/dates'
import { round } from '#utils/numbers'
import { computeRow, hasValue, type SheetColumn, SVR_INDICATORS } from '#chatluong/terms/core/indicators'
import { mooneyBand } from '#chatluong/verdicts/core/standards-rules'
import { isMeasured } from './typing'

export type Band = readonly [min: number, max: number]
/** By the field of a reading, the key of a further band, or `_targetResult`. */
export type Bands = Partial<Record<string, Band>>

interface BandInput {
  /**
   * The name under which the band lies in `Bands`, either a reading's field or a name that the
   * code below looks up.
   */
  key: string
  label: string
  defaultMin: number
  defaultMax: number
  step: string
}
export interface FillDefaults {
  /** Of the readings that are drawn. */
  readings: Bands
  /** Computed from the drawn ones. */
  _derived: readonly string[]
  /**
   * Missing for PRI, MAU and ML, whose centres come from `priResult`, `mauTB` and `result`.
   */
  _targetResult?: BandInput
  /**
   * `specKey` names the limit of the grade that moves the band: a ceiling for `lovibondMax`, a
   * floor for the other two.
   */
  _rangeInputs?: readonly (BandInput & { specKey: 'poMin' | 'priMin' | 'lovibondMax' })[]
  _extraDiff?: BandInput & { hint: string }
  _derivedInfo?: string
}

const input = (key: string, label: string, [defaultMin, defaultMax]: Band, step: string): BandInput => ({
  key,
  label,
  defaultMin,
  defaultMax,
  step,
})
export const TARGET_FIELD = '_targetResult'
const target = (label: string, band: Band, step = '0.01') => input(TARGET_FIELD, label, band, step)

/**
 * A field gets a draw when it has a band in `readings` and is not listed in `_derived`;
 * `readingsFor` works out the derived ones. A new indicator therefore needs its entry here and its
 * own case there.
 */
export const AI_FILL_DEFAULTS: Record<SvrIndicator, FillDefaults> = {
  CB: {
    readings: { m0: [5, 5.1999], m1: [16, 28] },
    _derived: ['m2'],
    _targetResult: target('Hàm lượng tạp chất X₁ (%)', [0.005, 0.025], '0.001'),
    _derivedInfo: 'K.lượng rây và tạp chất m₂ (g) được tự tính theo công thức: m₂ = m₁ + (X₁/100 × m₀)',
  },
  TRO: {
    readings: { m0: [5, 5.0199], m1: [25, 35] },
    _derived: ['m2'],
    _targetResult: target('Hàm lượng tro (%)', [0.1, 0.4]),
    _derivedInfo: 'm₂ chén+tro được tự tính: m₂ = m₁ + (Tro/100 × m₀)',
  },
  NITO: {
    readings: { m: [0.1, 0.1019], Vmtr: [0.1, 0.1] },
    _derived: ['Vmt'],
    _targetResult: target('Hàm lượng nitơ (%)', [0.2, 0.45]),
    _derivedInfo: 'V mẫu thử được điều chỉnh để đạt kết quả mục tiêu',
  },
  BH: {
    readings: { m7: [390, 420], m9: [10, 10.1999] },
    _derived: ['m8', 'm10'],
    _targetResult: target('Hàm lượng bay hơi (%)', [0.15, 0.6]),
    _extraDiff: {
      ...input('m7m8Diff', 'm₇ − m₈ (g)', [0.15, 0.25], '0.01'),
      hint: 'Hao hụt đồng nhất (mặc định ~0.2g, m₈ luôn nhỏ hơn m₇). User có thể chỉnh tùy ý.',
    },
    _derivedInfo: 'm₈ tự tính từ m₇, m₁₀ = m₉ × m₇ × (1 - BH/100) / m₈',
  },
  PRI: {
    readings: {},
    _derived: ['Po1', 'Po2', 'Po3', 'P30_1', 'P30_2', 'P30_3'],
    _rangeInputs: [
      { ...input('poMedian', 'Trung vị P₀', [35, 50], '0.1'), specKey: 'poMin' },
      { ...input('priResult', 'Kết quả PRI', [60, 80], '1'), specKey: 'priMin' },
    ],
    _derivedInfo: 'Mỗi mẫu: AI sinh 3 lần đo P₀ (quanh trung vị ngẫu nhiên trong khoảng), tự tính P₃₀ từ PRI và P₀',
  },
  MAU: {
    readings: {},
    _derived: ['Lov1', 'Lov2'],
    _rangeInputs: [{ ...input('mauTB', 'Trung bình màu (TB)', [1, 3.5], '0.5'), specKey: 'lovibondMax' }],
    _derivedInfo: 'Mỗi mẫu: AI sinh TB ngẫu nhiên trong khoảng, tự tính Lov.1 và Lov.2 (bước 0.5)',
  },
  ML: { readings: { result: [45, 65] }, _derived: [] },
}

const naming = new Set(['lot', 'sampleNo', 'grade', 'note'])
/** The columns whose readings are drawn. Vessels keep the numbers that people gave them. */
export function getAIFillableFields(indicator: string): SheetColumn[] {
  // An own key is asked for, so inherited names such as `toString` also give an empty list.
  if (!Object.hasOwn(SVR_INDICATORS, indicator)) return []
  const { _derived } = AI_FILL_DEFAULTS[indicator as SvrIndicator]
  return SVR_INDICATORS[indicator as SvrIndicator].columns.filter(
    ({ field, type, isDirectResult, autoSeq, webHide }) =>
      (type === 'number' || isDirectResult) && !naming.has(field) && !autoSeq && !webHide && !_derived.includes(field),
  )
}

// ---- the bands that the dialog offers

export interface Grade {
  name: string
  spec: GradeSpec
  range: AllowableRange
}

const isLower = (key: string) => key !== 'lovibondMax'
/**
 * Cuts the upper end to the cap. Where the whole band lies above the cap, the lower end restarts 2
 * below it, but not under 0.5: 1 to 3.5 with a cap of 0.9 becomes 0.5 to 0.9.
 */
const under = ([min, max]: Band, cap: number): Band => {
  const top = Math.min(max, cap)
  return [min > top ? Math.max(0.5, round(top - 2, 4)) : min, top]
}
/**
 * Raises the lower end to the floor. 60 to 80 over 65 becomes 65 to 80; over 85 nothing of the
 * band is left, so it becomes 85 to 105.
 */
const over = ([min, max]: Band, floor: number): Band => {
  const bottom = Math.max(min, floor)
  return [bottom, max < bottom ? bottom + 20 : max]
}

/** With what stands behind the label. */
export function openingBand(
  { defaultMin, defaultMax, specKey }: NonNullable<FillDefaults['_rangeInputs']>[number],
  { name, spec }: Grade,
): { band: Band; note: string } {
  // The bare limit is applied here, whereas `bandsFor` adds `priMeanMargin` to `priMin` and takes
  // nine tenths of `lovibondMax`.
  const usual: Band = [defaultMin, defaultMax]
  const limit = spec[specKey]
  if (!hasValue(limit)) return { band: usual, note: specKey === 'poMin' ? '(không yêu cầu tối thiểu)' : '' }
  return isLower(specKey)
    ? { band: over(usual, limit!), note: `(≥ ${limit} theo ${name})` }
    : { band: under(usual, limit!), note: `(≤ ${limit} theo ${name})` }
}

const targetLimits: Partial<Record<SvrIndicator, 'dirtMax' | 'ashMax' | 'volatileMax' | 'nitrogenMax'>> = {
  CB: 'dirtMax',
  TRO: 'ashMax',
  BH: 'volatileMax',
  NITO: 'nitrogenMax',
}
/** Stays clear of the limit. */
function capOf(indicator: SvrIndicator, { spec, range }: Grade, otherwise?: number) {
  const key = targetLimits[indicator]
  // `otherwise` stands in for a limit that the grade does not set; without either there is no cap.
  const limit = (key && spec[key]) ?? otherwise
  if (!hasValue(limit)) return undefined
  // BH obeys the stricter of its two limits: with 0.8 and a `bhFixedMax` of 0.5 the cap is 0.425.
  return 0.85 * (indicator === 'BH' ? Math.min(limit!, range.bhFixedMax ?? Infinity) : limit!)
}

/** The bands after another grade was chosen; those of the result are only ever lowered. */
export function bandsFor(indicator: SvrIndicator, grade: Grade, bands: Bands): Bands {
  const { _rangeInputs = [], _targetResult, readings } = AI_FILL_DEFAULTS[indicator]
  // A copy, so the caller's bands stay as they were, and keys not touched below, such as those of
  // drawn weights, carry over.
  const next: Bands = { ...bands }
  // These start again from the usual band for each grade, so ends that were edited by hand do not
  // survive the change.
  for (const { key, defaultMin, defaultMax, specKey } of _rangeInputs) {
    const limit = grade.spec[specKey]
    const usual: Band = [defaultMin, defaultMax]
    const margin = specKey === 'priMin' ? (grade.range.priMeanMargin ?? 0) : 0
    if (!hasValue(limit)) next[key] = usual
    else next[key] = isLower(specKey) ? over(usual, limit! + margin) : under(usual, 0.9 * limit!)
  }
  const cap = capOf(indicator, grade)
  const result = bands[TARGET_FIELD]
  if (_targetResult && result && cap !== undefined) {
    // When even the lower end exceeds the cap, it drops to 0.3 of the cap or the default minimum,
    // whichever is higher. CB at 0.02 to 0.025 with a cap of 0.017 becomes 0.0051 to 0.017.
    const lower = result[0] > cap ? Math.max(_targetResult.defaultMin, 0.3 * cap) : result[0]
    next[TARGET_FIELD] = [round(lower, 4), round(Math.min(result[1], cap), 4)]
  }
  const mooney = indicator === 'ML' && mooneyBand(grade.spec)
  if (mooney) next.result = [mooney.min, mooney.max]
  else if (indicator === 'ML') next.result = readings.result
  return next
}

// ---- the numbers

export type Random = () => number

/** A bounded normal draw: the band spans six standard deviations. */
export function gaussianRandom(min: number, max: number, random: Random = Math.random): number {
  // Marsaglia's polar method: points are drawn in a square until one falls inside the unit circle.
  // `random` has to vary, since a source that keeps answering 0.5 gives s = 0 each time and the
  // loop would not end.
  for (;;) {
    const [u, v] = [random() * 2 - 1, random() * 2 - 1]
    const s = u * u + v * v
    // Zero has to go as well: its logarithm is infinite and the division below would fail.
    if (s >= 1 || s === 0) continue
    const value = (min + max) / 2 + (u * Math.sqrt((-2 * Math.log(s)) / s) * (max - min)) / 6
    // Draws beyond three standard deviations are pulled to the nearest end. Equal ends give
    // exactly that value.
    return Math.min(max, Math.max(min, value))
  }
}

/** A time of day between these two, both included. */
export function randomTime(from: string, to: string, random: Random = Math.random): string {
  const [first, last] = [minutesOf(from)!, minutesOf(to)!]
  // The 1 makes the last minute reachable: from 08:00 to 08:02 there are three choices, and 0.99 ×
  // 3 rounds down to 2.
  return showMinutes(first + Math.floor(random() * (last - first + 1)))
}

/** Where the lots of a grade may lie; nothing without a band. */
export function centreBand(indicator: SvrIndicator, bands: Bands, grade: Grade): Band | undefined {
  const { spec, range } = grade
  const result = bands[TARGET_FIELD]
  if (indicator === 'PRI' && bands.priResult) {
    const [min, max] = bands.priResult
    // The margin and 2 more are kept above the minimum, so that a lot's samples can scatter below
    // their centre. A missing margin counts as 10 here, but as 0 in `bandsFor`.
    const floor = hasValue(spec.priMin) ? Math.max(min, spec.priMin! + (range.priMeanMargin ?? 10) + 2) : min
    return [floor, max < floor ? floor + 5 : max]
  }
  if (indicator === 'MAU' && bands.mauTB) {
    const [min, max] = bands.mauTB
    const top = hasValue(spec.lovibondMax) ? Math.min(max, 0.85 * spec.lovibondMax!) : max
    return [min, Math.max(min, top)]
  }
  if (indicator === 'BH') {
    const limit = spec.volatileMax ?? 0.8
    // The assumed limit is passed on, so `capOf` has a number even for a grade without
    // `volatileMax`.
    const cap = capOf('BH', grade, limit)!
    return result ? [result[0], Math.min(result[1], cap)] : [0.15 * limit, Math.min(0.75 * limit, cap)]
  }
  if (indicator === 'NITO') {
    const limit = spec.nitrogenMax ?? 0.5
    return result ? [result[0], Math.min(result[1], 0.85 * limit)] : [0.3 * limit, 0.8 * limit]
  }
  // ML is the one indicator that can end without a band, and then nothing is filled.
  return indicator === 'ML' ? bands.result : (result ?? [0, 1])
}

/** How far the results of a lot may lie apart; 0: nothing is said of it. */
const widthOf = (indicator: SvrIndicator, { range }: Grade) =>
  indicator === 'CB' || indicator === 'TRO' || indicator === 'ML' ? 0 : (range[indicator] ?? 0)

function centreOf(indicator: SvrIndicator, [min, max]: Band, grade: Grade, random: Random) {
  // Keeps the centre a fifth of the allowable width away from both ends. A width of 10 in a band
  // of 72 to 77 leaves 74 to 75.
  const edge = 0.2 * widthOf(indicator, grade)
  const middle = (min + max) / 2
  // Where the band is too narrow for both edges, the centre is its exact middle.
  return min + edge <= max - edge
    ? gaussianRandom(min + edge, max - edge, random)
    : gaussianRandom(middle, middle, random)
}

/** A sample near the centre of its lot: all of them keep the allowable width. */
function near(centre: number, [min, max]: Band, width: number, random: Random) {
  // At most 0.4 of the width to either side, so two samples of a lot differ by no more than 0.8 of
  // it before rounding. Without a width, a quarter of the band serves instead.
  const reach = width ? 0.4 * width : (max - min) / 4
  return gaussianRandom(Math.max(min, centre - reach), Math.min(max, centre + reach), random)
}

/**
 * The offsets are never negative, so the middle value stays the median: 40 may give 39.4, 40 and
 * 40.7.
 */
const three = (median: number, random: Random) => {
  const middle = round(median, 1)
  const apart = () => round(random() * 0.8, 1)
  return [round(middle - apart(), 1), middle, round(middle + apart(), 1)]
}

/** The readings of one sample from which this result follows. */
function readingsFor(
  indicator: SvrIndicator,
  result: number,
  row: TestRow,
  bands: Bands,
  random: Random,
): Record<string, number> {
  const drawn = Object.fromEntries(
    getAIFillableFields(indicator).flatMap(({ field, decimals = 4 }) => {
      const band = bands[field]
      return band ? [[field, round(gaussianRandom(...band, random), decimals)]] : []
    }),
  )
  // Zero stands for what this indicator does not draw; each case below uses its own fields.
  const { m0 = 0, m1 = 0, m = 0, Vmtr = 0, m7 = 0, m9 = 0 } = drawn
  switch (indicator) {
    case 'CB':
    case 'TRO':
      // The formula turned round: with m0 = 5, m1 = 20 and a result of 0.02, m2 is 20.001.
      return { ...drawn, m2: round(m1 + (result / 100) * m0, 4) }
    case 'NITO':
      // Uses the row's own N, or 0.01 where it is empty or zero. Result 0.35, m = 0.1 and Vmtr =
      // 0.1 give 0.035 / 0.014 + 0.1 = 2.6.
      return { ...drawn, Vmt: round((result * m) / (1.4 * (Number(row.N) || 0.01)) + Vmtr, 2) }
    case 'BH': {
      // m8 is rounded before m10 is worked out from it, so the stored figures lead back to the
      // result. With m7 = 400, m8 = 399.8, m9 = 10 and a result of 0.4, m10 is 9.965.
      const m8 = round(m7 - Math.max(0.01, gaussianRandom(...(bands.m7m8Diff ?? [0.15, 0.25]), random)), 2)
      return { ...drawn, m8, m10: round((m9 * m7 * (1 - result / 100)) / m8, 4) }
    }
    case 'PRI': {
      const before = three(gaussianRandom(...(bands.poMedian ?? [35, 50]), random), random)
      // Starts from the rounded median of the first three: 40 at a PRI of 75 gives a median of 30.
      const after = three((before[1]! * result) / 100, random)
      const named = (name: string, values: number[]) => values.map((value, at) => [`${name}${at + 1}`, value])
      return Object.fromEntries([...named('Po', before), ...named('P30_', after)]) as Record<string, number>
    }
    case 'MAU': {
      // Two readings in steps of 0.5 have a mean in steps of 0.25, so the result is taken down to
      // a quarter: 2.8 becomes 2.75, read as 2.5 and 3. The tiny addition keeps a quarter stored
      // slightly low from losing a whole step.
      const quarter = Math.floor(result * 4 + 1e-9) / 4
      return { Lov1: Math.floor(quarter * 2) / 2, Lov2: Math.ceil(quarter * 2) / 2 }
    }
    case 'ML':
      // The value drawn above for this field is dropped, since it knows nothing of the lot's
      // centre.
      return { result: round(result, 1) }
  }
}

/** Fills those rows that hold nothing measured, and marks them; answers how many. */
export function fillForPractice(
  indicator: SvrIndicator,
  rows: readonly TestRow[],
  bands: Bands,
  grade: Grade,
  random: Random = Math.random,
): number {
  const definition = SVR_INDICATORS[indicator]
  const band = centreBand(indicator, bands, grade)
  if (!band) return 0
  const width = widthOf(indicator, grade)
  // Keyed by the lot as text, so 7 and '7' share a centre. It is drawn at the first row of the lot
  // that gets filled.
  const centres = new Map<string, number>()
  let count = 0
  for (const row of rows) {
    if (!row.lot || isMeasured(definition, row)) continue
    const lot = String(row.lot)
    if (!centres.has(lot)) centres.set(lot, centreOf(indicator, band, grade, random))
    const result = near(centres.get(lot)!, band, width, random)
    // Writes into the caller's row, with the mark in the same step as the readings.
    Object.assign(row, readingsFor(indicator, result, row, bands, random), { generated: true })
    // Comes after the readings, so that the stored result follows from their rounded values and
    // not from the figure drawn for the sample.
    computeRow(definition, row)
    count++
  }
  return count
}

// How well production keeps the limits of a grade: the indices of each indicator, and the groups and bins of its values.
import type { GradeSpec, LatexSpec } from '#records/laboratory-standards'
import type { TestRow, TestSheet } from '#records/laboratory-sheets'
import { addMonths, lastDay } from '#utils/dates'
import { deviation, mean, round, showNumber } from '#utils/numbers'
import { hasValue, type SheetKind } from '#chatluong/terms/core/indicators'
import { type LotKey, lotNumber } from '#chatluong/terms/core/lot-identity'
import { mooneyBand } from '#chatluong/verdicts/core/standards-rules'

/**
 * Null means that this side has no limit. 0 is a real limit, so test against null and not for
 * truth.
 */
export interface SpecLimits {
  LSL: number | null
  USL: number | null
}
export interface CapabilityValue {
  /** The laboratory's number, and the lot itself. */
  lot: string
  /**
   * Carries the year before the number, as in '2026/7'. Group by this and not by `lot`, whose
   * numbers can return in another year.
   */
  key: LotKey
  sampleNo: TestRow['sampleNo']
  value: number
  /** Day of the test sheet. */
  date: string
}

// ---- what is analysed

interface Analysed {
  key: string
  label: string
  /** Where the values stand. */
  sheet: string
  /**
   * Column of the sheet's rows that is read, so one sheet can serve several indicators.
   */
  field: string
}
/**
 * By default an indicator has a sheet of its own name and stands in `result`. P₀ differs in both:
 * sheet PRI, field Po.
 */
const of = (key: string, label: string, sheet = key, field = 'result'): Analysed => ({ key, label, sheet, field })
/**
 * The order here is the order of the results. The keys must match those in `svrLimits` and
 * `latexLimits`, or the indicator finds no limits there.
 */
export const analysedIndicators: Record<SheetKind, readonly Analysed[]> = {
  SVR: [
    of('CB', 'Tạp chất'),
    of('TRO', 'Tro'),
    of('BH', 'Bay hơi'),
    of('NITO', 'Nitơ'),
    of('PRI', 'PRI'),
    of('PRI_Po', 'P₀', 'PRI', 'Po'),
    of('MAU', 'Màu Lovibond'),
    of('ML', 'Mooney'),
  ],
  LATEX: [
    of('TSC', 'TSC'),
    of('DRC', 'DRC'),
    of('NH3', 'NH₃', 'NH3_PH'),
    of('MST', 'MST'),
    of('VFA', 'VFA'),
    of('KOH', 'KOH'),
    of('pH', 'pH', 'NH3_PH', 'pH'),
    of('Viscosity', 'Độ nhớt', 'VISCOSITY'),
  ],
}

/**
 * `??` and not `||`, so that a limit of 0 survives.
 */
const limits = (LSL?: number | null, USL?: number | null): SpecLimits => ({ LSL: LSL ?? null, USL: USL ?? null })
/**
 * An indicator that is not listed gets null on both sides, as does one whose fields in the grade
 * are empty. `resultsOfValues` then leaves it out.
 */
export function svrLimits(spec: GradeSpec, indicator: string): SpecLimits {
  const band = mooneyBand(spec)
  const known: Partial<Record<string, SpecLimits>> = {
    CB: limits(null, spec.dirtMax),
    TRO: limits(null, spec.ashMax),
    NITO: limits(null, spec.nitrogenMax),
    BH: limits(null, spec.volatileMax),
    PRI: limits(spec.priMin),
    PRI_Po: limits(spec.poMin),
    MAU: limits(null, spec.lovibondMax),
    ML: limits(band?.min, band?.max),
  }
  return known[indicator] ?? limits()
}
/**
 * Works as `svrLimits` does. VFA, pH and Viscosity are not listed, so they have no limits from
 * here.
 */
export function latexLimits(spec: LatexSpec, indicator: string): SpecLimits {
  const known: Partial<Record<string, SpecLimits>> = {
    TSC: limits(spec.tscMin),
    DRC: limits(spec.drcMin),
    NH3: limits(spec.alkalinityMin, spec.alkalinityMax),
    KOH: limits(null, spec.kohMax),
    MST: limits(spec.mstMin),
  }
  return known[indicator] ?? limits()
}

/**
 * Reads a decimal comma too: '0,62' becomes 0.62. What is empty or no number becomes NaN, which
 * the caller drops.
 */
const numberIn = (value: unknown) => (hasValue(value) ? parseFloat(String(value).replace(',', '.')) : NaN)

/**
 * The measured values of each indicator. `keyOf` names a row's lot, or nothing when it is not wanted. `practised` hears of
 * rows that nobody measured: they are left out.
 */
export function valuesOfSheets(
  kind: SheetKind,
  sheets: readonly TestSheet[],
  keyOf: (testDate: string, lot: string) => LotKey | undefined,
  practised = (_key: LotKey) => {},
) {
  // Each indicator has its array from the start, even if it stays empty; the push below relies on
  // that.
  const found: Record<string, CapabilityValue[]> = Object.fromEntries(
    analysedIndicators[kind].map(({ key }) => [key, []]),
  )
  // A sample that lies on two sheets was measured once.
  const seen = new Set<string>()
  for (const { indicator, testDate, rows = [] } of sheets) {
    // A sheet can hold several indicators (PRI and P₀), or none that is analysed.
    const own = analysedIndicators[kind].filter(({ sheet }) => sheet === indicator)
    if (!own.length) continue
    for (const { lot, sampleNo, generated, archived, ...readings } of rows) {
      // Archived rows never reach `keyOf`, so they are neither counted nor reported as practice.
      const key = archived ? undefined : keyOf(testDate, String(lot ?? ''))
      if (key === undefined) continue
      // Asked only after the key, so `practised` hears of wanted lots alone. It may hear of the
      // same lot several times.
      if (generated) {
        practised(key)
        continue
      }
      for (const one of own) {
        const value = numberIn(readings[one.field])
        // The indicator is part of the place, as in 'PRI_Po|2026/7|2'; otherwise PRI would block
        // the P₀ of the same sample.
        const place = `${one.key}|${key}|${sampleNo}`
        // The first readable value of a sample wins. An unreadable one is not marked as seen, so a
        // later sheet can still supply it. Rows without a sample number cannot be recognised
        // again, so each of them counts.
        if (!Number.isFinite(value) || (hasValue(sampleNo) && seen.has(place))) continue
        seen.add(place)
        found[one.key]!.push({ lot: String(lot), key, sampleNo, value, date: testDate })
      }
    }
  }
  return found
}

// ---- the indices

export interface Indices extends SpecLimits {
  n: number
  mean: number
  sigma: number
  min: number
  max: number
  /**
   * Needs both limits. Cpu needs only USL, Cpl only LSL, and Cpk at least one of them.
   */
  Cp: number | null
  Cpu: number | null
  Cpl: number | null
  Cpk: number | null
}

/**
 * A fold, since spreading a very long array into Math.min can exceed the engine's limit on
 * arguments. No values give Infinity, which any limit then undercuts.
 */
const lowest = (values: readonly number[]) => values.reduce((least, value) => Math.min(least, value), Infinity)
const highest = (values: readonly number[]) => values.reduce((most, value) => Math.max(most, value), -Infinity)

/** Null when there are no two different values. */
export function capabilityOf(values: readonly number[], { LSL, USL }: SpecLimits): Indices | null {
  const [min, max] = [lowest(values), highest(values)]
  const [middle, sigma] = [mean(values), deviation(values)]
  // Comparing min with max is not redundant: rounding can leave equal values a tiny sigma above 0,
  // and dividing by it would give a huge index.
  if (middle === null || !sigma || min === max) return null
  // For 9 and 11 within 4 to 14: mean 10, sigma 1.414, so Cpu is 4 / 4.243 = 0.94, Cpl 6 / 4.243 =
  // 1.41 and Cpk the smaller, 0.94. Beyond a limit the index turns negative.
  const Cpu = USL === null ? null : (USL - middle) / (3 * sigma)
  const Cpl = LSL === null ? null : (middle - LSL) / (3 * sigma)
  const both = Cpu !== null && Cpl !== null
  return {
    n: values.length,
    mean: middle,
    sigma,
    min,
    max,
    LSL,
    USL,
    Cp: both ? (USL! - LSL!) / (6 * sigma) : null,
    Cpu,
    Cpl,
    Cpk: both ? Math.min(Cpu, Cpl) : (Cpu ?? Cpl),
  }
}

/** Fewer values say little. */
export const ENOUGH_VALUES = 30

interface Named {
  indicator: string
  label: string
  n: number
  /**
   * True for fewer than 30 values, but also when no indices exist, however many values there are.
   */
  insufficient: boolean
}
/** With `spec` where nothing can be computed. */
export type CapabilityResult = Named & Partial<Indices> & { spec?: SpecLimits }

/**
 * One side is enough, as Cpk can be computed from it alone.
 */
export const hasSpecLimit = ({ LSL, USL }: SpecLimits) => LSL !== null || USL !== null

/**
 * Three outcomes for each indicator: left out without a limit, a bare count with `spec` where
 * `capabilityOf` gives null, or the full indices.
 */
export function resultsOfValues(
  kind: SheetKind,
  values: Record<string, readonly CapabilityValue[]>,
  limitsFor: (indicator: string) => SpecLimits,
): CapabilityResult[] {
  return analysedIndicators[kind].flatMap(({ key, label }): CapabilityResult[] => {
    const spec = limitsFor(key)
    if (!hasSpecLimit(spec)) return []
    const numbers = (values[key] ?? []).map(({ value }) => value)
    const indices = capabilityOf(numbers, spec)
    if (!indices) return [{ indicator: key, label, n: numbers.length, insufficient: true, spec }]
    return [{ indicator: key, label, insufficient: numbers.length < ENOUGH_VALUES, ...indices }]
  })
}

/**
 * Each number is the bound its class stays below. They must rise, because the first match is
 * taken.
 */
const ratings = [
  [1, 'Không đủ năng lực', '#dc2626', '🔴'],
  [1.33, 'Mức ranh giới', '#f59e0b', '🟡'],
  [1.67, 'Đủ năng lực', '#16a34a', '🟢'],
  [2, 'Tốt', '#0891b2', '🔵'],
  [Infinity, 'Xuất sắc (Six Sigma)', '#7c3aed', '🟣'],
] as const
/** Capable from here on. */
export const CAPABLE_FROM = 1.33
export function capabilityRating(cpk: number | null | undefined) {
  // Infinity is below no bound, not even the last, hence the fallback to the top class. Null and
  // undefined get the grey one.
  const [, label, color, emoji] =
    typeof cpk === 'number'
      ? (ratings.find(([below]) => cpk < below) ?? ratings.at(-1)!)
      : ([0, 'Không tính được', '#9ca3af', '⚪'] as const)
  return { label, color, emoji }
}

/**
 * Only a missing value becomes a dash; 0 is shown as a number.
 */
export const showIndex = (value: number | null | undefined, decimals?: number) =>
  value === null || value === undefined ? '—' : showNumber(value, decimals)

// ---- groups of values

export function groupBy<Item>(items: readonly Item[], keyOf: (item: Item) => string) {
  // Groups stand in the order in which their keys first appear. Items with an empty key are left
  // out.
  const groups = new Map<string, Item[]>()
  for (const item of items) {
    const key = keyOf(item)
    const group = groups.get(key)
    if (!key) continue
    if (group) group.push(item)
    else groups.set(key, [item])
  }
  return groups
}

/**
 * '12A' counts as 12, and text without a leading number as 0. `byLot` settles such ties by
 * comparing the text.
 */
const leading = (text: string) => parseInt(text, 10) || 0
/** By year, then as the laboratory counts. */
export const byLot = (one: LotKey, other: LotKey) =>
  one.slice(0, 4).localeCompare(other.slice(0, 4)) ||
  leading(lotNumber(one)) - leading(lotNumber(other)) ||
  lotNumber(one).localeCompare(lotNumber(other))

/** Lots in their order, with the mean of their values. */
export const lotMeans = (values: readonly CapabilityValue[]) =>
  [...groupBy(values, ({ key }) => key)]
    .sort(([one], [other]) => byLot(one, other))
    .map(([, own]) => ({
      lot: own[0]!.lot,
      mean: mean(own.map(({ value }) => value))!,
      n: own.length,
      date: own[0]!.date,
    }))

/** "2026-05" with its values, the oldest first. */
export const byMonth = (values: readonly CapabilityValue[]) =>
  [...groupBy(values, ({ date }) => (date || '').slice(0, 7))].sort(([one], [other]) => one.localeCompare(other))

/** What the AI is told of each result. */
export const forReading = (results: readonly CapabilityResult[], values: Record<string, readonly CapabilityValue[]>) =>
  results.map((result) => {
    const { indicator, label, n, mean: middle, sigma, min, max, Cp, Cpk, insufficient } = result
    const own = values[indicator] ?? []
    // Null indices are turned into undefined here so that the filter at the end removes them; 0
    // and false stay. Only the last 30 lots are told, while the months cover all values.
    const told = {
      indicator,
      label,
      n,
      mean: middle,
      sigma,
      min,
      max,
      Cp: Cp ?? undefined,
      Cpk: Cpk ?? undefined,
      insufficient,
      spec: limitsOfResult(result),
      lotMeans: lotMeans(own)
        .slice(-30)
        .map((lot) => ({ ...lot, mean: round(lot.mean, 4) })),
      monthly: byMonth(own).map(([month, group]) => ({
        month,
        mean: round(mean(group.map(({ value }) => value))!, 4),
        n: group.length,
      })),
    }
    return Object.fromEntries(Object.entries(told).filter(([, value]) => value !== undefined))
  })
/**
 * A result with indices carries the limits in its own fields, one without them in `spec`.
 */
export const limitsOfResult = ({ spec, LSL, USL }: CapabilityResult): SpecLimits => spec ?? limits(LSL, USL)

// ---- bins

export interface Bins {
  low: number
  width: number
  counts: number[]
}
/**
 * Bin i runs from low + i × width up to, but not including, the next. No value may lie below
 * `low`, or its index would be negative.
 */
function binsOf(values: readonly number[], low: number, width: number, count: number): Bins {
  const counts = Array.from({ length: count }, () => 0)
  // The highest value falls just past the end: with low 0, width 1 and 5 bins, 5 gives index 5 and
  // is put into bin 4.
  for (const value of values) counts[Math.min(count - 1, Math.floor((value - low) / width))]!++
  return { low, width, counts }
}

export function histogram(values: readonly number[]): Bins {
  // Sturges' rule, with 5 bins at least: 100 values give 1 + 6.64, rounded up to 8.
  const count = Math.max(5, Math.ceil(1 + Math.log2(values.length)))
  const low = lowest(values)
  // Equal values have no range. A width of 1 avoids dividing by 0 and puts them all into the first
  // bin.
  return binsOf(values, low, (highest(values) - low) / count || 1, count)
}

/** Wide enough for the limits. */
export function limitHistogram(values: readonly number[], { LSL, USL }: SpecLimits): Bins {
  // A missing limit becomes an infinity that loses the comparison, so only real limits widen the
  // range. Values beyond a limit widen it as well.
  const low = Math.min(lowest(values), LSL ?? Infinity)
  const range = Math.max(highest(values), USL ?? -Infinity) - low || 1
  // The square root of the count, held between 10 and 30: 400 values get 20 bins.
  const count = Math.min(30, Math.max(10, Math.ceil(Math.sqrt(values.length))))
  return binsOf(values, low, range / count, count)
}

/** The calendar quarter of a day. */
export function quarterOf(day: string) {
  // Months to add to January: May gives floor(4 / 3) × 3 = 3, so the quarter starts in April and
  // ends two months later, in June.
  const first = Math.floor((Number(day.slice(5, 7)) - 1) / 3) * 3
  const start = addMonths(`${day.slice(0, 4)}-01`, first)
  return { from: `${start}-01`, to: lastDay(addMonths(start, 2)) }
}

// ---- the drill-down

/** A value with its sample, and how it lies to the limits. */
export interface DrillValue extends CapabilityValue {
  batchNM: string
  sampleGrade: string
  /**
   * Never negative. Whether the value lies inside or beyond the limit is told by `violation`.
   */
  distance: number
  side: string
  violation: boolean
  sampleDate: string
  factoryName: string
  sourceName: string
}

/** The limit that is nearer, or broken. */
export function distanceTo({ LSL, USL }: SpecLimits, value: number) {
  // Room is positive inside a limit and negative beyond it, so the smallest comes first and a
  // broken limit beats a near one. For 12 within 0 to 10 the rooms are 12 and -2, so USL is named,
  // with distance 2.
  const sides = [
    ...(LSL === null ? [] : [{ side: 'LSL', room: value - LSL }]),
    ...(USL === null ? [] : [{ side: 'USL', room: USL - value }]),
  ].sort((one, other) => one.room - other.room)
  // Without limits the side is empty and nothing is violated. A value exactly on a limit has room
  // 0 and keeps it.
  const { side = '', room = 0 } = sides[0] ?? {}
  return { side: room < 0 ? `Vượt ${side}` : side, distance: Math.abs(room), violation: room < 0 }
}

export interface ValueGroup {
  key: string
  n: number
  mean: number
  sigma: number
  /** Only between two limits. */
  cpk: number | null
}

/** The least capable first; those that cannot be told last. */
export function valueGroups<Value extends { value: number }>(
  values: readonly Value[],
  keyOf: (value: Value) => string,
  { LSL, USL }: SpecLimits,
): ValueGroup[] {
  // '05' or 'A1' is not whole. Such keys follow the whole numbers, in the order in which they
  // first appeared.
  const isWhole = (key: string) => /^(0|[1-9]\d*)$/.test(key)
  const groups = [...groupBy(values, keyOf)]
    .sort(([one], [other]) =>
      isWhole(one) && isWhole(other) ? Number(one) - Number(other) : Number(isWhole(other)) - Number(isWhole(one)),
    )
    .map(([key, own]): ValueGroup => {
      const numbers = own.map(({ value }) => value)
      const middle = mean(numbers)!
      // Equal values are given exactly 0, as rounding could leave a trace. With 0 there is no Cpk.
      const sigma = lowest(numbers) === highest(numbers) ? 0 : (deviation(numbers) ?? 0)
      const cpk =
        LSL !== null && USL !== null && sigma > 0
          ? Math.min((USL - middle) / (3 * sigma), (middle - LSL) / (3 * sigma))
          : null
      return { key, n: own.length, mean: middle, sigma, cpk }
    })
  // Two groups without Cpk give Infinity - Infinity, which is NaN; `|| 0` makes them equal, and
  // the stable sort keeps the order by key from above.
  return groups.sort((one, other) => (one.cpk ?? Infinity) - (other.cpk ?? Infinity) || 0)
}

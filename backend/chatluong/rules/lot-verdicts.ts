// What the laboratory's results say of a lot, as the server judges it itself: for reports that are drawn up at night, for what
// buyers see, and for certificates.
import { gradeKey } from '#records/factories'
import { SAMPLES, TESTS_SVR } from '#records/laboratory'
import { LAB_SETTINGS, QTY_RULES, type QtyRule, UNCERTAINTY_SETTINGS } from '#records/laboratory-plan'
import type { SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { PUBLISHED_LOTS, type PublishedLots } from '#records/quality-reports'
import type { AllowableRange, DecisionDocument, GradeTable, StandardDocument } from '#records/laboratory-standards'
import { productionNumber, RuleBook } from '#chatluong/sampling/core/quantity-rules'
import { getSampSizeTCVN } from '#chatluong/sampling/core/sampling-sizes'
import { INTERNAL_QTY, isInternalGrade, SVR10_ML_FIXED_QTY } from '#chatluong/terms/core/constants'
import { flagOf, hasValue, quantityOf } from '#chatluong/terms/core/indicators'
import { LotBook, type LotKey, lotKey, lotNumber, productionYear } from '#chatluong/terms/core/lot-identity'
import { emptyLot, judgeResults, type SvrLot } from '#chatluong/verdicts/core/evaluate'
import { gatherLots, missingIndicators, type Needed, statusOf, waitsFor } from '#chatluong/verdicts/core/lot-status'
import {
  DEFAULT_ALLOWABLE_RANGE,
  DEFAULT_ALLOWABLE_RANGE_TCVN,
  DEFAULT_DECISION_RULES,
  DEFAULT_DECISION_RULES_TCVN,
  DEFAULT_SVR_SPECS,
  DEFAULT_TCVN_3769_SPECS,
  DEFAULT_UNCERTAINTY,
  standardLabels,
  standardOf,
} from '#chatluong/verdicts/core/standards-rules'
import { addDays, daysFrom, isDay, today } from '#utils/dates'
import { readOnce, perCommit } from '#backend/rules/per-commit'
import { findByValues, type Reader } from '#backend/rules/reader'

/** How lots are judged, by the settings that the laboratory's pages follow too. `label`: of another standard than today's. */
function judging({ get }: Reader, label?: string) {
  const setting = <Value>(name: string) => get(`${LAB_SETTINGS}/${name}`) as Value | null
  const named = label === standardLabels.TCVN3769 ? 'TCVN3769' : 'TCCS112'
  const standard = label ? named : standardOf(setting<{ value?: string }>('activeStandard')?.value)
  const national = standard === 'TCVN3769'
  const specs =
    setting<StandardDocument<GradeTable>>(`standardSpecs_${standard}`)?.specs ??
    (national ? DEFAULT_TCVN_3769_SPECS : DEFAULT_SVR_SPECS)
  const decisions = setting<DecisionDocument>(national ? 'decisionRulesTCVN' : 'decisionRules')
  const rules = decisions?.rules ?? (national ? DEFAULT_DECISION_RULES_TCVN : DEFAULT_DECISION_RULES)
  const range = decisions?.allowableRange ?? (national ? DEFAULT_ALLOWABLE_RANGE_TCVN : DEFAULT_ALLOWABLE_RANGE)
  const uncertainty = { ...DEFAULT_UNCERTAINTY, ...get(UNCERTAINTY_SETTINGS) }
  /** Written "SVR3L" a grade has the same limits. */
  const ofGrade = <Value>(table: Record<string, Value | undefined>, grade: string) =>
    table[grade] ?? Object.entries(table).find(([name]) => gradeKey(name) === gradeKey(grade))?.[1]
  const specOf = (grade: string) => ofGrade(specs, grade) ?? {}
  const judge = (lot: SvrLot, grade: string) =>
    judgeResults(lot, {
      spec: specOf(grade),
      rules,
      range: national ? (range as AllowableRange) : (ofGrade(range as Record<string, AllowableRange>, grade) ?? {}),
      uncertainty,
    })
  return { standard: standardLabels[standard], specOf, judge }
}

const whole = (value: unknown) => Math.trunc(Number(value)) || 0

/** `required`: results without which a lot waits for its verdict; `needed`: those that count, also where none is required now. */
function quantities(from: Reader): Record<'required' | 'needed', Needed> {
  const book = new RuleBook(from.earlier(QTY_RULES, 'indicator', '>=', '') as unknown as QtyRule[])
  /** By the table, else as agreed. Else the most that the sampling plan asks: nothing is reported before it is complete. */
  const required: Needed = (sample, indicator) => {
    const { factory, grade = '', materialSource, sampleDate: day = '', batchNM } = sample
    const [published] = readOnce<PublishedLots>(from, PUBLISHED_LOTS, '__name__', productionYear(sample))
    if (published?.lots[lotNumber(lotKey(sample))]) return 0 // its verdict stands, whatever is asked for since
    const flag = flagOf(indicator)
    const rule = book.inForce(factory, grade, materialSource, flag, { day, number: productionNumber(batchNM) })
    const stored = rule ? rule.qty : sample[quantityOf(flag)]
    if (stored !== undefined && stored !== null) return whole(stored)
    if (isInternalGrade(grade)) return INTERNAL_QTY
    return grade === 'SVR 10' && flag === 'chkML' ? SVR10_ML_FIXED_QTY : getSampSizeTCVN(flag, 1, 'normal')
  }
  const needed: Needed = (sample, indicator, grade) =>
    required(sample, indicator, grade) || whole(sample[quantityOf(flagOf(indicator))])
  return { required, needed }
}

/** How many results a lot needs of an indicator before it has a verdict. */
export const requiredOf = (from: Reader): Needed => quantities(from).required

/** Tests are repeated for so long, in days. All sheets since an old lot would take the server a second. */
const TESTED_FOR = 92
/** On which days these lots can have been tested: some lie in store for months before they are sampled. */
function testDays(samples: readonly SvrSample[]): string[] {
  const days = samples.flatMap(({ sampleDate, prepDate }) => [sampleDate, prepDate]).filter((day) => isDay(day))
  const starts = [...new Set(days)].sort()
  const last = addDays(today(), 7)
  return starts.flatMap((day, at) => {
    const next = starts[at + 1]
    return daysFrom(day, [addDays(day, TESTED_FOR), last, ...(next ? [addDays(next, -1)] : [])].sort()[0]!)
  })
}
const sheetsKnown = perCommit<TestSheet[]>()
function sheetsOf(from: Reader, samples: readonly SvrSample[]): TestSheet[] {
  const days = testDays(samples)
  const byDay = sheetsKnown(from)
  const fresh = days.filter((day) => !byDay.has(day))
  for (const day of fresh) byDay.set(day, [])
  for (const one of findByValues<TestSheet>(from, TESTS_SVR, 'testDate', fresh))
    if (!one.deletedAt) byDay.get(one.testDate)!.push(one)
  return days.flatMap((day) => byDay.get(day)!)
}

/** Has somebody measured anything of this very lot? */
export function isTested(from: Reader, sample: SvrSample): boolean {
  const { batchPKN: number = '' } = sample
  const days = sheetsOf(from, [sample]).flatMap((sheet) => (lotsIn(sheet).has(number) ? sheet.testDate : []))
  if (!days.length) return false
  const book = new LotBook(findByValues<SvrSample>(from, SAMPLES, 'batchPKN', [number]))
  return days.some((day) => book.keyOfRow(day, number) === lotKey(sample))
}

const measured = new WeakMap<TestSheet, ReadonlySet<string>>()
/** The numbers of the lots that have results on a sheet. */
export function lotsIn(sheet: TestSheet): ReadonlySet<string> {
  let lots = measured.get(sheet)
  if (!lots) {
    const rows = (sheet.rows ?? []).filter(({ result, generated }) => hasValue(result) && !generated)
    measured.set(sheet, (lots = new Set(rows.map(({ lot }) => String(lot)))))
  }
  return lots
}

/** These lots with their results and verdicts. */
export function judgeLots(from: Reader, keys: ReadonlySet<LotKey>, label?: string) {
  // Of all years: by them a row of a sheet finds its lot.
  const found = findByValues<SvrSample>(from, SAMPLES, 'batchPKN', [...new Set([...keys].map(lotNumber))])
  const book = new LotBook(found)
  const named = found.filter((one) => keys.has(lotKey(one)))
  const { required, needed } = quantities(from)
  const own = { sheets: sheetsOf(from, named), book, needed, only: keys }
  const lots = gatherLots(own)
  const judges = judging(from, label)
  const statusOfLot = (key: LotKey) => {
    const lot = lots.get(key)
    return { lot, status: lot ? statusOf(lot, book.get(key), required, judges.judge) : ('pending' as const) }
  }
  /** What a lot without a verdict still lacks. */
  const lackOf = (key: LotKey) => {
    const lot = lots.get(key) ?? emptyLot(lotNumber(key))
    return waitsFor(lot, missingIndicators(lot, book.get(key), required))
  }
  /** With every result of every sheet, as certificates name them. */
  const allResults = () => gatherLots({ ...own, every: true })
  return { ...judges, sampleOf: book.get, statusOfLot, lackOf, allResults }
}

// What the laboratory's results say of a lot, as the server judges it itself: for reports that are drawn up at night, for what
// buyers see, and for certificates.
import type { Backend, Data } from '#backend/services'
import { BLENDING, type BlendingTank } from '#records/blending'
import { gradeKey } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { SAMPLES, TESTS_SVR } from '#records/laboratory'
import { LAB_SETTINGS, QTY_RULES, type QtyRule, UNCERTAINTY_SETTINGS } from '#records/laboratory-plan'
import type { SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import type { AllowableRange, DecisionDocument, GradeTable, StandardDocument } from '#records/laboratory-standards'
import { productionNumber, RuleBook } from '#chatluong/sampling/core/quantity-rules'
import { getSampSizeTCVN } from '#chatluong/sampling/core/sampling-sizes'
import { INTERNAL_QTY, isInternalGrade, SVR10_ML_FIXED_QTY } from '#chatluong/terms/core/constants'
import { flagOf, hasValue, quantityOf } from '#chatluong/terms/core/indicators'
import { LotBook, type LotKey, lotKey, numberOf } from '#chatluong/terms/core/lot-identity'
import { emptyLot, evaluate, type SvrLot } from '#chatluong/verdicts/core/evaluate'
import { gatherLots, missingOf, type Needed, statusOf, waitsFor } from '#chatluong/verdicts/core/lot-status'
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
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { firstDay, lotBales, lotCode, lotGrade, lotWeight, lotYear, numberedOn } from '#sanxuat/lots/core/finished-lots'
import { isPackedAfter, isSampleOf, isTakenFor, sharesNumbers } from '#sanxuat/lots/core/known-by'
import { hasNumber, lotRange, numbersOf } from '#sanxuat/lots/core/lot-ranges'
import { addDays, daysFrom, isDay, showDay, today } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'
import { isFactoryAdmin } from './factory-rights'
import type { Ask } from './index'
import { perCommit } from './per-commit'
import { insist } from './refusal'

/** Rules read through `ask`, jobs through `reader(documents)`. */
export type Reader = Pick<Ask, 'get' | 'earlier'>
export const reader = (documents: Pick<Backend['documents'], 'get' | 'list'>): Reader => ({
  get: (path) => documents.get<Data>(path),
  earlier: (name, ...where) => documents.list(name, { where: [where] }).map(({ id, data }) => ({ ...data, id })),
})

const AT_ONCE = 30 // values of one `in`
function oneOf<Row>({ earlier }: Pick<Reader, 'earlier'>, name: string, field: string, values: readonly string[]) {
  const found: Row[] = []
  for (let at = 0; at < values.length; at += AT_ONCE)
    found.push(...(earlier(name, field, 'in', values.slice(at, at + AT_ONCE)) as Row[]))
  return found
}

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
  /** Written "SVR3L" a grade has the same limits: without any, every lot would pass. */
  const ofGrade = <Value>(table: Record<string, Value | undefined>, grade: string) =>
    table[grade] ?? Object.entries(table).find(([name]) => gradeKey(name) === gradeKey(grade))?.[1]
  const specOf = (grade: string) => ofGrade(specs, grade) ?? {}
  const judge = (lot: SvrLot, grade: string) =>
    evaluate(lot, {
      spec: specOf(grade),
      rules,
      range: national ? (range as AllowableRange) : (ofGrade(range as Record<string, AllowableRange>, grade) ?? {}),
      uncertainty,
    })
  return { standard: standardLabels[standard], specOf, judge }
}

/** Is there anything that a lot of this grade could fail? */
export const hasLimits = (from: Reader, grade: string) => Object.keys(judging(from).specOf(grade)).length > 0

const whole = (value: unknown) => Math.trunc(Number(value)) || 0

/** `required`: results without which a lot waits for its verdict; `needed`: those that count, also where none is required now. */
function quantities({ earlier }: Reader): Record<'required' | 'needed', Needed> {
  const book = new RuleBook(earlier(QTY_RULES, 'indicator', '>=', '') as unknown as QtyRule[])
  /** By the table, else as agreed. Else the most that the sampling plan asks: nothing is reported before it is complete. */
  const required: Needed = (sample, indicator) => {
    const { factory, grade = '', materialSource, sampleDate: day = '', batchNM } = sample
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

/** Tests are repeated for so long, in days. All sheets since an old lot would take the server a second. */
const TESTED_FOR = 92
/** On which days these lots can have been tested. */
export function testDays(samples: readonly SvrSample[]): string[] {
  const first = samples
    .map(testableFrom)
    .filter((day) => isDay(day))
    .sort()
  if (!first.length) return []
  const ends = [addDays(first.at(-1)!, TESTED_FOR), addDays(today(), 7)].sort()
  return daysFrom(first[0]!, ends[0]!)
}
const sheetsKnown = perCommit<TestSheet[]>()
function sheetsOf(from: Reader, samples: readonly SvrSample[]): TestSheet[] {
  const days = testDays(samples)
  const byDay = sheetsKnown(from)
  const fresh = days.filter((day) => !byDay.has(day))
  for (const day of fresh) byDay.set(day, [])
  for (const one of oneOf<TestSheet>(from, TESTS_SVR, 'testDate', fresh))
    if (!one.deletedAt) byDay.get(one.testDate)!.push(one)
  return days.flatMap((day) => byDay.get(day)!)
}

/** The first day on which a lot can have been tested. */
const testableFrom = ({ prepDate = '', sampleDate = '' }: SvrSample) =>
  [prepDate, sampleDate].filter(Boolean).sort()[0] ?? ''

/** The days of the sheets on which somebody has measured anything of this very lot. */
export function testedOn(from: Reader, sample: SvrSample): string[] {
  const { batchPKN: number = '' } = sample
  const days = sheetsOf(from, [sample]).flatMap((sheet) => (lotsIn(sheet).has(number) ? sheet.testDate : []))
  if (!days.length) return days
  const book = new LotBook(oneOf<SvrSample>(from, SAMPLES, 'batchPKN', [number]))
  return days.filter((day) => book.keyOfRow(day, number) === lotKey(sample))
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
export const isTested = (from: Reader, sample: SvrSample) => testedOn(from, sample).length > 0

/** Lots of this number; bought ones may stand together in one record. */
export const lotsNumbered = (earlier: Reader['earlier'], batchNM: string): FinishedLot[] => [
  ...(earlier(FINISHED_LOTS, 'batchNM', '==', batchNM) as unknown as FinishedLot[]),
  ...(earlier(FINISHED_LOTS, 'isRange', '==', true) as unknown as FinishedLot[]).filter(
    (lot) => lot.batchNM !== batchNM && hasNumber(lot, batchNM),
  ),
]
/** Another lot for which the laboratory would take this one. */
export function takenFor({ id, find }: Pick<Ask, 'id' | 'find'>, lot: FinishedLot): FinishedLot | undefined {
  const numbers = lot.isRange ? numbersOf(lot) : [String(lot.batchNM)]
  const runs = find(FINISHED_LOTS, 'isRange', '==', true) as unknown as FinishedLot[]
  const named = [
    ...oneOf<FinishedLot>({ earlier: find }, FINISHED_LOTS, 'batchNM', numbers),
    ...runs.filter((run) => sharesNumbers(run, lot)),
  ]
  return named.find((one) => one.id !== id && isTakenFor(one, lot))
}

/** What the laboratory has sampled of a lot, also under the grade that this had before. */
export function samplesOf(
  { id, earlier }: Pick<Ask, 'id' | 'earlier'>,
  lot: FinishedLot,
  counts = (one: SvrSample) => !one.deletedAt,
): SvrSample[] {
  if (!lot.batchNM) return []
  const samples = oneOf<SvrSample>({ earlier }, SAMPLES, 'batchNM', numbersOf(lot)).filter(counts)
  const own = samples.filter(isSampleOf(lot))
  const named = oneOf<FinishedLot>({ earlier }, FINISHED_LOTS, 'batchNM', numbersOf(lot))
  const others = named.filter((one) => one.id !== id && !one.deletedAt)
  // The factory may have given it another grade since, and another day; then no other lot has this sample.
  const isRegraded = (sample: SvrSample) =>
    (!own.length || sample.sampleDate === numberedOn(lot)) &&
    isSampleOf({ ...lot, product: sample.grade })(sample) &&
    !others.some((one) => isSampleOf(one)(sample))
  return [...own, ...samples.filter((one) => !own.includes(one) && isRegraded(one))]
}

/** Has the laboratory a result by which the lot fails its grade, whatever is still to be tested? */
export function hasFailed(ask: Pick<Ask, 'id' | 'get' | 'earlier'>, lot: FinishedLot): boolean {
  const own = samplesOf(ask, lot)
  if (!own.length) return false
  const { judge, allResults } = judgeLots(ask, new Set(own.map(lotKey)))
  return [...allResults().values()].some((one) => judge(one, one.grade).status === 'RH')
}

/** Those to which its bales are bound. Hidden, one with results is, too: it may come back when other bales are there. */
export const samplesBinding = (from: Pick<Ask, 'id' | 'get' | 'earlier'>, lot: FinishedLot): SvrSample[] =>
  samplesOf(from, lot, (one) => !one.deletedAt || isTested(from, one))

/** Kilograms of a bale, by whatever certificates and containers weigh it. */
const baleOf = (lot: FinishedLot) =>
  Math.max(Number(lot.baleWeight) || 0, lotWeight(lot) / (wholeNumber(lotBales(lot)) || Infinity))

/** So many days after its samples were prepared the last lot of an evening is filled up; then others begin. */
const FILLED_WITHIN = 1
/** Which bales of a lot its verdict is about, and until when others join them: `sampled` of the lot, as it stands now. */
export function sampledOf(from: Pick<Ask, 'id' | 'get' | 'earlier'>, lot: FinishedLot): FinishedLot['sampled'] {
  const { latexStorage, published, sampled: known } = lot
  const samples = latexStorage ? [] : samplesBinding(from, lot)
  if (!samples.length) return null
  const isClosed = published || samples.some((one) => isTested(from, one))
  const last = samples.map(({ prepDate, sampleDate = '' }) => prepDate || sampleDate).sort()
  const until = isClosed ? '' : addDays(last.at(-1)!, FILLED_WITHIN)
  // What had joined them by the first result counts as sampled, too.
  const stays = known && (!known.until || !!until)
  return {
    bales: stays ? known.bales : wholeNumber(lotBales(lot)),
    baleWeight: known?.baleWeight || baleOf(lot),
    until,
  }
}

/** Bales of a lot that somebody may have counted wrongly, of one. */
const MISCOUNTED = 0.05
/** Another type of bale may have been meant. */
const HEAVIER = 1.125
/**
 * A verdict is about the bales that were sampled: none joins them once they are tested, also not as kilograms, and none goes
 * into another lot, which would leave without the result that is still to come.
 */
export function keepsSampledBales(ask: Ask): boolean {
  const [was, is] = [ask.doc, ask.next] as (FinishedLot | null)[]
  if (!was || !is || was.deletedAt || is.deletedAt) return true
  const [had, has] = [was, is].map((lot) => wholeNumber(lotBales(lot))) as [number, number]
  const [old, now] = [was, is].map(({ hoBanh }) => hoBanh ?? {}) as [Record<string, number>, Record<string, number>]
  const exchanged = sum(Object.keys(old).map((tank) => Math.max(0, wholeNumber(old[tank]) - wholeNumber(now[tank]))))
  const gone = Math.max(had - has, exchanged)
  if ((had === has && !gone && baleOf(is) <= baleOf(was)) || isFactoryAdmin(ask)) return true
  const sampled = sampledOf(ask, was)
  if (!sampled) return true
  const { bales, baleWeight, until } = sampled
  const slip = Math.ceil(bales * MISCOUNTED)
  const isFilledUp = (is.topUps?.length ?? 0) > (was.topUps?.length ?? 0) || has > bales + slip
  const room = wholeNumber(was.balesPerPackage) * wholeNumber(was.packagesPerLot) * lotRange(was).count || Infinity
  const isOpen = until >= today() && has <= room
  const name = `Lô ${lotCode(was)} đã ${until ? 'lấy mẫu' : 'có kết quả kiểm nghiệm'}`
  return (
    insist(has <= had || !isFilledUp || isOpen, `${name}: không nhận thêm bành, đóng vào lô khác.`) &&
    insist(
      !baleWeight || baleOf(is) <= Math.max(baleOf(was), baleWeight * HEAVIER),
      `${name} với bành ${showNumber(baleWeight)} kg: xem lại khối lượng.`,
    ) &&
    insist(
      !gone || had - gone >= bales - slip,
      `${name} với ${bales} bành: giữ nguyên số bành. Nếu đếm nhầm, nhờ ${until ? 'Phòng QLCL ẩn mẫu hoặc ' : ''}quản trị nhà máy sửa.`,
    )
  )
}

/**
 * Once a lot is sampled it keeps the name by which its results will find it, in other letters, too; once it is tested also its
 * grade: no other gets its results.
 */
export function keepsTestedName(ask: Ask): boolean {
  const [was, is] = [ask.doc, ask.next] as (FinishedLot | null)[]
  if (!was?.batchNM || !is || was.latexStorage || was.deletedAt) return true
  const named = (lot: FinishedLot) =>
    [lot.batchNM, lot.factory, lot.materialSource, lotYear(lot), lotGrade(lot), firstDay(lot)].join()
  if (named(was) === named(is) || isFactoryAdmin(ask)) return true
  // A grade that is set on the tank passes to its lots, whatever was tested before.
  const grades = (is.blendingRefs ?? []).map((tank) =>
    gradeKey((ask.after(`${BLENDING}/${tank}`) as BlendingTank | null)?.grade),
  )
  const isGiven = grades.includes(gradeKey(lotGrade(is)))
  const samples = samplesBinding(ask, was)
  const isLeft = (sample: SvrSample) => !isSampleOf({ ...is, product: sample.grade })(sample)
  const lost = samples.filter((one) => isLeft(one) || (!isGiven && isSampleOf(was)(one) && !isSampleOf(is)(one)))
  const early = lost.find(({ prepDate }) => isPackedAfter(is, prepDate))
  insist(
    !early,
    `Lô ${lotCode(was)} đã soạn mẫu ngày ${showDay(early?.prepDate)} (P.KN ${early?.batchPKN}): ngày đóng gói không thể sau ngày đó.`,
  )
  const tested = lost.find((sample) => isTested(ask, sample))
  insist(
    !tested,
    `Lô ${lotCode(was)} đã có kết quả kiểm nghiệm (P.KN ${tested?.batchPKN}): giữ nguyên số lô, nhà máy, hạng, nguồn và năm. Ghi nhầm thì nhờ quản trị nhà máy sửa.`,
  )
  const sampled = lost.find(isLeft)
  return insist(
    !sampled,
    `Lô ${lotCode(was)} đã lấy mẫu (P.KN ${sampled?.batchPKN}): nhờ Phòng QLCL sửa số lô, nhà máy, nguồn, năm ở sổ mẫu trước.`,
  )
}

/** These lots with their results and verdicts. */
export function judgeLots(from: Reader, keys: ReadonlySet<LotKey>, label?: string) {
  // Of all years: by them a row of a sheet finds its lot.
  const found = oneOf<SvrSample>(from, SAMPLES, 'batchPKN', [...new Set([...keys].map(numberOf))])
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
    const lot = lots.get(key) ?? emptyLot(numberOf(key))
    return waitsFor(lot, missingOf(lot, book.get(key), required))
  }
  /** With every result of every sheet, as certificates name them. */
  const allResults = () => gatherLots({ ...own, every: true })
  return { ...judges, sampleOf: book.get, statusOfLot, lackOf, allResults }
}

// Quality reports: daily ones are drawn up at night, and the lots of published ones are kept by their numbers, by which
// test sheets are locked.
import { newId } from '#backend/documents/admin'
import type { Backend, Data } from '#backend/services'
import { SAMPLES, TESTS_SVR } from '#records/laboratory'
import { LAB_SETTINGS, QTY_RULES, type QtyRule, UNCERTAINTY_SETTINGS } from '#records/laboratory-plan'
import type { SvrSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import type { AllowableRange, DecisionDocument, GradeTable, StandardDocument } from '#records/laboratory-standards'
import {
  APPROVAL_SETTINGS,
  type ApprovalSettings,
  isPublished,
  PUBLISHED_LOTS,
  type PublishedLots,
  QUALITY_REPORTS,
  type QualityReport,
} from '#records/quality-reports'
import { dailyReports, openLots } from '#src/chatluong/reports/core/auto-reports'
import {
  AUTO_REPORTS_FROM,
  INTERNAL_QTY,
  isInternalGrade,
  SVR10_ML_FIXED_QTY,
} from '#src/chatluong/terms/core/constants'
import { evaluate, type SvrLot } from '#src/chatluong/verdicts/core/evaluate'
import { flagOf, quantityOf } from '#src/chatluong/terms/core/indicators'
import { LotBook, type LotKey } from '#src/chatluong/terms/core/lot-identity'
import { gatherLots, type Needed, statusOf } from '#src/chatluong/verdicts/core/lot-status'
import { productionNumber, RuleBook } from '#src/chatluong/sampling/core/quantity-rules'
import { reportedKey } from '#src/chatluong/reports/core/report-lots-rules'
import { getSampSizeTCVN } from '#src/chatluong/sampling/core/sampling-sizes'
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
} from '#src/chatluong/verdicts/core/standards-rules'
import { isDay } from '#utils/dates'
import { daily, onWrite } from './index'

type Documents = Backend['documents']
/**
 * Reads a collection as plain rows. The id comes from the document and is put in last, so it wins
 * over a stored field of the same name.
 */
const all = <Row extends { id: string }>(
  documents: Documents,
  name: string,
  where?: Parameters<Documents['list']>[1],
) => documents.list<Omit<Row, 'id'>>(name, where).map(({ id, data }) => ({ ...data, id }) as Row)

// ---- which lots are published

/** An approved report is about to be published: its lots keep the results that were signed. */
const lotsOf = (report: Data | null, id: string) => {
  // A missing report, or one in another status, gives an empty set. Creating, deleting, publishing
  // and taking back therefore all come down to comparing two sets, and a withdrawn lot looks like
  // one that was never in the report.
  const one = report && ({ ...report, id } as unknown as QualityReport)
  return one && (isPublished(one) || one.status === 'APPROVED')
    ? new Set(one.lotsSnapshot.filter(({ withdrawn }) => !withdrawn).map((lot) => reportedKey(one, lot)))
    : new Set<string>()
}

onWrite(QUALITY_REPORTS, ({ backend: { documents }, id, before, after }) => {
  const [was, now] = [lotsOf(before, id), lotsOf(after, id)]
  // Keeps the keys found on one side only. If the report held lots A and B and now holds B and C,
  // A and C remain; B needs no write.
  const changed = [...was, ...now].filter((key) => was.has(key) !== now.has(key))
  // A key is a four-digit year, a slash and the lot's number: 2024/15 goes to the document 2024,
  // under 15. Each year touched is read and written once.
  for (const year of new Set(changed.map((key) => key.slice(0, 4)))) {
    const path = `${PUBLISHED_LOTS}/${year}`
    const lots = { ...documents.get<PublishedLots>(path)?.lots }
    for (const key of changed.filter((one) => one.startsWith(`${year}/`))) {
      const number = key.slice(year.length + 1)
      // Several reports can hold the same lot, each under its own id. Only this report's entry is
      // taken out, so the lot stays listed as long as another report still has it.
      const { [id]: _own, ...others } = lots[number] ?? {}
      // `after` exists here: without it the set of now would be empty.
      if (now.has(key)) lots[number] = { ...others, [id]: String(after!.sampleDate || after!.fromDate) }
      else if (Object.keys(others).length) lots[number] = others
      else delete lots[number]
    }
    documents.set(path, { lots } satisfies PublishedLots)
  }
})

// ---- daily reports

/** How lots are judged, by the settings that the laboratory's pages follow too. */
function judging(documents: Documents) {
  const setting = <Value>(name: string) => documents.get(`${LAB_SETTINGS}/${name}`) as Value | null
  const standard = standardOf(setting<{ value?: string }>('activeStandard')?.value)
  const national = standard === 'TCVN3769'
  const specs =
    setting<StandardDocument<GradeTable>>(`standardSpecs_${standard}`)?.specs ??
    (national ? DEFAULT_TCVN_3769_SPECS : DEFAULT_SVR_SPECS)
  // Rules and allowable range fall back separately: a stored document with rules but no range
  // keeps its rules and takes the default range.
  const decisions = setting<DecisionDocument>(national ? 'decisionRulesTCVN' : 'decisionRules')
  const rules = decisions?.rules ?? (national ? DEFAULT_DECISION_RULES_TCVN : DEFAULT_DECISION_RULES)
  const range = decisions?.allowableRange ?? (national ? DEFAULT_ALLOWABLE_RANGE_TCVN : DEFAULT_ALLOWABLE_RANGE)
  // Stored values replace the defaults field by field, so a setting that names just some of them
  // leaves the others in force.
  const uncertainty = { ...DEFAULT_UNCERTAINTY, ...documents.get(UNCERTAINTY_SETTINGS) }
  const specOf = (grade: string) => specs[grade] ?? {}
  // Under the national standard one range holds for all grades; otherwise it is looked up by
  // grade, and a grade without an entry is judged with an empty one.
  const judge = (lot: SvrLot, grade: string) =>
    evaluate(lot, {
      spec: specOf(grade),
      rules,
      range: national ? (range as AllowableRange) : ((range as Record<string, AllowableRange>)[grade] ?? {}),
      uncertainty,
    })
  return { standard: standardLabels[standard], specOf, judge }
}

/**
 * Cuts off fractions and turns what is no number into 0: '3.7' gives 3, undefined and 'abc' give
 * 0.
 */
const whole = (value: unknown) => Math.trunc(Number(value)) || 0

/** `required`: results without which a lot waits for its verdict; `needed`: those that count, also where none is required now. */
function quantities(documents: Documents): Record<'required' | 'needed', Needed> {
  const book = new RuleBook(all<QtyRule>(documents, QTY_RULES))
  /** By the table, else as agreed. Else the most that the sampling plan asks: nothing is reported before it is complete. */
  const required: Needed = (sample, indicator) => {
    const { factory, grade = '', materialSource, sampleDate: day = '', batchNM } = sample
    const flag = flagOf(indicator)
    const rule = book.inForce(factory, grade, materialSource, flag, { day, number: productionNumber(batchNM) })
    // A rule in force outranks the quantity kept in the sample, even when the rule states none:
    // then the defaults below apply, not the sample's number.
    const stored = rule ? rule.qty : sample[quantityOf(flag)]
    // A stored 0 is an answer and ends the search: nothing is required. Only a missing value goes
    // on to the defaults.
    if (stored !== undefined && stored !== null) return whole(stored)
    if (isInternalGrade(grade)) return INTERNAL_QTY
    return grade === 'SVR 10' && flag === 'chkML' ? SVR10_ML_FIXED_QTY : getSampSizeTCVN(flag, 1, 'normal')
  }
  // With a rule of 0 and a sample that names 3, `required` gives 0 and `needed` gives 3: the lot
  // does not wait for these results, yet they count when they are there.
  const needed: Needed = (sample, indicator, grade) =>
    required(sample, indicator, grade) || whole(sample[quantityOf(flagOf(indicator))])
  return { required, needed }
}

/** The lots with their results and verdicts; `from`: no sheet is older. */
export function judgeLots(documents: Documents, open: ReadonlyMap<LotKey, SvrSample>, from: string) {
  const { required, needed } = quantities(documents)
  const judges = judging(documents)
  // The book is built from all samples, while lots are gathered only for the open keys. Deleted
  // sheets are dropped before that, so their results reach no verdict.
  const lots = gatherLots({
    sheets: all<TestSheet>(documents, TESTS_SVR, { where: [['testDate', '>=', from]] }).filter((one) => !one.deletedAt),
    book: new LotBook(all<SvrSample>(documents, SAMPLES)),
    needed,
    only: new Set(open.keys()),
  })
  const statusOfLot = (key: LotKey) => {
    const lot = lots.get(key)
    // An open lot for which no sheets were gathered has no entry and counts as pending, without
    // asking the judge.
    return { lot, status: lot ? statusOf(lot, open.get(key), required, judges.judge) : ('pending' as const) }
  }
  return { ...judges, statusOfLot }
}

/** Answers how many reports were drawn up. Once more at the same moment: none. */
export function lapBaoCaoTuDong({ documents }: Pick<Backend, 'documents'>): number {
  const { autoFrom } = documents.get<Partial<ApprovalSettings>>(APPROVAL_SETTINGS) ?? {}
  // A setting that is missing or is no valid day gives way to the fixed start. The same day limits
  // both the open lots and the test sheets read for them.
  const from = isDay(autoFrom) ? autoFrom : AUTO_REPORTS_FROM
  const reports = all<QualityReport>(documents, QUALITY_REPORTS)
  const open = openLots(all<SvrSample>(documents, SAMPLES), reports, from)
  // Ends before rules, standards and sheets are read, which would be wasted without an open lot.
  if (!open.size) return 0
  const { standard, statusOfLot } = judgeLots(documents, open, from)
  // Existing reports go in beside the open lots, so what was drawn up earlier is known when the
  // new drafts are made.
  const drafts = dailyReports(open, reports, statusOfLot, { standard, now: new Date().toISOString() })
  // All drafts go into one commit, each under a new id, so no existing report is overwritten.
  documents.commit(drafts.map((data) => ({ set: `${QUALITY_REPORTS}/${newId()}`, data })))
  return drafts.length
}

daily('quality reports', '04:30', lapBaoCaoTuDong)

// How often lots are sampled: the quantity table, the seasons, and the verdicts by which the next lots may be sampled less.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/contract'
import { SAMPLES, SAMPLING_TRACKING } from '#records/laboratory'
import { QTY_RULE_HELD, SEASON_HELD, TRACKING_HELD } from '#records/laboratory-held'
import type { SvrSample } from '#records/laboratory-samples'
import { productionNumber, RuleBook } from '#chatluong/sampling/core/quantity-rules'
import { isAutomatic, lotOfTracking } from '#chatluong/sampling/core/sampling-chain'
import { quantityOf } from '#chatluong/terms/core/indicators'
import { lotKey, productionYear } from '#chatluong/terms/core/lot-identity'
import { QTY_RULES, type QtyRule, QTY_SETTINGS, SAMPLING_SEASONS, type Tracking } from '#records/laboratory-plan'
import { addDays, dayOf, today } from '#utils/dates'
import { signs } from '#backend/rules/authors'
import { binned } from '#backend/rules/bin'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { judgeLots } from './lot-verdicts'
import type { Reader } from '#backend/rules/reader'
import { areFew, isAdmin, isLately, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'
import { hidesAsHimself, isInTrash, record, worksInLab } from './laboratory'

/** Pages write them one by one; each is held against the results of its lot. */
const MOST_TOLD = 5
/** Ten lots that passed let the next ones be sampled less: the results say which did, as far as they say anything yet. */
function tellsVerdict(ask: Ask) {
  const { doc, next, earlier } = ask
  if (!next || ask.may('laboratory.canDelete')) return true
  const isBack = () =>
    binned(ask, SAMPLING_TRACKING).some(
      ({ result, createdBy }) => result === next.result && createdBy === next.createdBy,
    )
  if (!noted(!next.archived || !!doc?.archived, 'a lot that the plan would forget')) return false
  // Under a grade that the lot has not any verdict would pass, and come back with the record.
  const [was, is] = [doc, next].map((one) => one && lotOfTracking(one as unknown as Tracking))
  if (doc && !noted(was === is, 'the verdict of another lot')) return false
  const isOwn = (!doc || next.createdBy !== doc.createdBy) && !isAutomatic(next as unknown as Tracking)
  if (!noted(!isOwn || isBack(), 'a verdict that later results would not correct')) return false
  if (doc?.result === next.result) return true
  const number = String(next.lotPKN ?? '')
  const year = productionYear({ sampleDate: String(next.sampleDate ?? ''), prepDate: String(next.date ?? '') })
  const samples = (earlier(SAMPLES, 'batchPKN', '==', number) as unknown as SvrSample[]).filter(
    (one) => productionYear(one) === year,
  )
  if (!samples.length) return noted(next.result !== 'A' || isBack(), 'a lot that passed without a sample')
  // One that is hidden for a while, or has another grade for a while, would have no results against it.
  const sample = samples.find((one) => !one.deletedAt && one.grade === next.grade)
  if (!sample) return noted(false, 'the verdict of a hidden sample, or of another grade')
  if (!noted(areFew(ask, SAMPLING_TRACKING, MOST_TOLD), 'verdicts of so many lots')) return false
  const { status } = judgeLots(ask, new Set([lotKey(sample)])).statusOfLot(lotKey(sample))
  const isRight = status === 'pending' || (status === 'A') === (next.result === 'A')
  return noted(isRight, `the results of the lot say ${status}`)
}

/** Who may delete gives lots other numbers, and their records other names. */
const tracking: Rule = {
  read: record.read,
  write: (ask) =>
    worksInLab(ask) &&
    (!!ask.next || ask.may('laboratory.canDelete') || isInTrash(SAMPLING_TRACKING, ask)) &&
    hidesAsHimself(ask, SAMPLING_TRACKING) &&
    tellsVerdict(ask),
}

/**
 * Only so many results count as a lot needs samples. A version that covers lots which were tested already would let one that
 * failed pass, without anybody having looked at it.
 */
function keepsFailures(ask: Ask) {
  const { id, next, get, earlier, find } = ask
  const { factory, grade, materialSource, indicator } = next as unknown as QtyRule
  // Two versions that go together may each be the one that made up for the other.
  const withThis: Reader['earlier'] = (name, ...where) =>
    name === QTY_RULES ? [...find(name, ...where), { ...next, id }] : earlier(name, ...where)
  const [before, after] = [earlier, withThis].map(
    (read) => new RuleBook(read(QTY_RULES, 'indicator', '==', indicator) as unknown as QtyRule[]),
  ) as [RuleBook, RuleBook]
  const asked = (book: RuleBook, { sampleDate: day = '', batchNM, [quantityOf(indicator)]: agreed }: SvrSample) =>
    // Where none is asked for, all results count.
    book.inForce(factory, grade, materialSource, indicator, { day, number: productionNumber(batchNM) })?.qty ||
    agreed ||
    Infinity
  const isOwn = (one: SvrSample | Tracking) =>
    one.factory === factory && one.grade === grade && (one.materialSource ?? '') === (materialSource ?? '')
  const fewer = (earlier(SAMPLES, 'grade', '==', grade) as unknown as SvrSample[]).filter(
    (one) => isOwn(one) && asked(after, one) < asked(before, one), // results count, whatever the sample is to be tested for
  )
  if (!fewer.length) return true
  // Those that have passed go on passing.
  const passing = new Set(
    (earlier(SAMPLING_TRACKING, 'grade', '==', grade) as unknown as Tracking[])
      .filter((one) => isOwn(one) && one.result === 'A')
      .map(({ lotPKN, sampleDate, date }) => lotKey({ batchPKN: lotPKN, sampleDate, prepDate: date })),
  )
  const lots = fewer.filter((one) => one.status !== 'completed' || !passing.has(lotKey(one)))
  const { allResults, judge, statusOfLot } = judgeLots({ get, earlier: withThis }, new Set(lots.map(lotKey)))
  const results = allResults()
  const passed = lots.find((one) => {
    const lot = results.get(lotKey(one))
    return !!lot && judge(lot, grade).status === 'RH' && ['A', 'B'].includes(statusOfLot(lotKey(one)).status)
  })
  return insist(
    !passed,
    `Lô P.KN ${passed?.batchPKN} có kết quả không đạt sẽ thành đạt: chọn ngày, hoặc số lô, sau lô đó.`,
  )
}

/** Withdrawn at once, it leaves the lots as they were before, unless another one went meanwhile; devices may be a day wrong. */
function isSlip({ find }: Ask, { createdAt, factory, grade, indicator }: Data) {
  const since = addDays(today(), -1)
  const isGone = (one: Data) =>
    one.factory === factory && one.grade === grade && dayOf(String(one.archivedAt ?? '')) >= addDays(since, -1)
  return dayOf(String(createdAt)) >= since && !find(QTY_RULES, 'indicator', '==', indicator).some(isGone)
}

const withdrawal: readonly string[] = ['archivedAt', 'archivedBy', 'archivedByName', '_syncAt']
/** Who may issue quantities does it for his own indicators. A version is never changed: only withdrawn. */
function issues(ask: Ask) {
  const { doc, next } = ask
  const indicator = String((next ?? doc)?.indicator ?? '').slice('chk'.length)
  if (!next || !ask.may('laboratory.canEditSampleQty') || !ask.may(`laboratory.tests:${indicator}`)) return false
  // The latest version is in force, and says who issued it.
  if (!doc) return signs(ask, next.createdBy, next.createdByName) && isLately(next.createdAt) && keepsFailures(ask)
  const fields = Object.keys({ ...doc, ...next })
  return (
    signs(ask, next.archivedBy, next.archivedByName) &&
    (!next.archivedAt || next.archivedAt === doc.archivedAt || isLately(next.archivedAt)) &&
    fields.every((field) => withdrawal.includes(field) || isDeepStrictEqual(doc[field], next[field])) &&
    (isSlip(ask, doc) || keepsFailures(ask))
  )
}

export const rules: Rules = {
  [SAMPLING_TRACKING]: { holds: TRACKING_HELD, ...tracking },
  [QTY_RULES]: { holds: QTY_RULE_HELD, read: (ask) => !!staff(ask), write: issues },
  [QTY_SETTINGS.split('/')[0]!]: { read: (ask) => !!staff(ask), write: isAdmin },
  [SAMPLING_SEASONS]: {
    holds: SEASON_HELD,
    read: (ask) => !!staff(ask),
    write: (ask) => ask.may('laboratory.canApprove'),
  },
}

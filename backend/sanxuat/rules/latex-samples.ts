// The samples of centrifuged latex: their numbers, the tanks that they were taken from, and their results.
import type { Data } from '#backend/contract'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { LATEX_RECEIVE_LOG, LATEX_SAMPLES, TESTS_LATEX } from '#records/laboratory'
import { LATEX_RECEIPT_HELD, LATEX_SAMPLE_HELD } from '#records/laboratory-held'
import type { LatexSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { hasValue } from '#chatluong/terms/core/indicators'
import { type FiledAs, filedAs, latexTests } from '#chatluong/sheets/core/latex'
import { daysBetween } from '#utils/dates'
import { codeKey } from '#utils/text'
import { binned } from '#backend/rules/bin'
import { isRenamed, withCode } from '#backend/rules/codes'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { hasFailedLatex } from '#backend/chatluong/rules/issued-certificates'
import { mayCorrect } from '#backend/chatluong/rules/laboratory-samples'
import { tankOf } from '#backend/chatluong/rules/tanks-of-samples'
import { sendsSample } from './latex-lots'
import { isAdmin } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'
import { latexSettled } from '#chatluong/samples/core/settled'
import { keepsSettled } from '#backend/rules/settled'
import { intoTrash, record, worksInLab } from '#backend/chatluong/rules/laboratory'

/** "LTX261224-179". A day begins where all days before have ended, in the laboratory's own book. */
const latexBook: NumberBook = {
  name: LATEX_SAMPLES,
  placeOf(one) {
    const [, day, number] = /^(LTX\d{6}-)(\d+)/.exec(String(one.batchPKN)) ?? []
    return day ? [day, Number(number)] : undefined
  },
  ofSeries: (day) => ['batchPKN', '>=', day],
  skips: 10_000,
}

/** Has anybody measured something of this sample of latex? */
const isMeasured = ({ find }: Pick<Ask, 'find'>, { lot, day }: FiledAs) =>
  (find(TESTS_LATEX, 'testDate', '==', day) as unknown as TestSheet[]).some(({ deletedAt, rows = [] }) =>
    rows.some((row) => !deletedAt && String(row.lot) === lot && hasValue(row.result)),
  )

/** A test that is under way could fail: the certificate waits for it until somebody who answers for it drops it. */
function keepsTests(ask: Ask) {
  const { doc, next } = ask
  const dropped = doc && next ? latexTests.filter(([flag]) => doc[flag] === true && !next[flag]) : []
  return (
    !dropped.length ||
    ask.may('laboratory.canApprove') ||
    insist(
      !isMeasured(ask, filedAs(doc as Partial<LatexSample>)),
      `Mẫu đã có kết quả: nhờ người có quyền phê duyệt bỏ chỉ tiêu ${dropped.map(([, label]) => label).join(', ')}.`,
    )
  )
}

/** The sample as it stood; deleted and entered anew it is the same one. */
const formerly = ({ doc, next, earlier }: Ask): Data[] =>
  doc
    ? [doc]
    : earlier(TRASH_COLLECTION, 'originalData.batchPKN', '==', next?.batchPKN ?? '').flatMap(
        ({ originalCollection, originalData }) => (originalCollection === LATEX_SAMPLES ? [originalData as Data] : []),
      )

/** With another number or day a sample would leave its results behind, for better ones: they go along in the same commit. */
function takesResultsAlong(ask: Ask) {
  const to = ask.next && filedAs(ask.next as Partial<LatexSample>)
  if (!to) return true
  const left = formerly(ask).some((one) => {
    const from = filedAs(one as Partial<LatexSample>)
    const isSame = !from.lot || (from.lot === to.lot && from.day === to.day)
    return !isSame && isMeasured(ask, from)
  })
  return insist(!left, 'Mẫu đã có kết quả thử nghiệm: đổi ngày hoặc số P.KN cùng với kết quả.')
}

/**
 * Under the factory's number of another lot its good results would be that one's, which may have failed. Over New Year the day of
 * sampling alone makes it last year's lot of that number, and takes its results out of this one.
 */
function keepsFactoryLot(ask: Ask) {
  const { next, earlier } = ask
  if (!next || mayCorrect(ask)) return true
  const tank = tankOf(ask, next as unknown as LatexSample)?.id
  const isOther = (one: Partial<LatexSample>) =>
    codeKey(one.batchNM) !== codeKey(next.batchNM) || tankOf(ask, one as LatexSample)?.id !== tank
  const before = formerly(ask) as Partial<LatexSample>[]
  return insist(
    !before.some((one) => isOther(one) && isMeasured({ find: earlier }, filedAs(one))),
    'Mẫu đã có kết quả: nhờ người có quyền xóa hoặc phê duyệt sửa số lô NM, ngày lấy mẫu.',
  )
}

/** Does the text name tanks as the factory's book does, "12.1", or nearly: "Bồn 12,1", "12-1", "12.1, 13.1"? */
const namesTanks = (text: string) => /(?<!\d)\d{1,2}[.,]\d|(?<![\p{L}\d])\d{1,2}[^\p{L}\d]\d/u.test(text)
/** Nearly a tank's number is none: what is found in "Bồn 12,1" would keep no latex of 12.1 from leaving. */
function namesItsTank(ask: Ask) {
  const sample = (ask.next ?? {}) as unknown as LatexSample
  const { batchNM = '', lyTamLoId } = sample
  const isOld = () => formerly(ask).some((one) => one.batchNM === batchNM)
  // Certificates print the number beside the results of the tank that it was taken from.
  const code = lyTamLoId && tankOf(ask, sample)?.code
  insist(!code || codeKey(batchNM) === codeKey(code) || isOld(), `Nhà máy lấy mẫu này từ lô ${code}: giữ số lô NM đó.`)
  const isPlain = () => /^[1-9]\d?\.\d+$/.test(batchNM) || !!tankOf(ask, sample) || isOld()
  return insist(
    !!lyTamLoId || !namesTanks(batchNM) || isPlain(),
    `Số lô NM "${batchNM}": ghi số của một bồn như sổ nhà máy, ví dụ 12.1.`,
  )
}

/** Without the sample that failed, an earlier one would speak for the same latex. */
function showsFailedLatex(ask: Ask) {
  const { doc, next } = ask
  if (!doc || (next && (!next.deletedAt || doc.deletedAt)) || mayCorrect(ask)) return true
  return insist(
    !hasFailedLatex(ask, doc as Partial<LatexSample>),
    'Mẫu có kết quả không đạt: nhờ người có quyền xóa hoặc phê duyệt xóa mẫu.',
  )
}

/** Days by which somebody may have been wrong. */
const MOST_MOVED = 31
/** Pages write one day for both. By the one its tank is found, by the other its results. */
function isOfOneDay({ doc, next }: Ask) {
  const { sampleDate = '', prepDate = '' } = (next ?? {}) as Partial<LatexSample>
  const isSame = doc?.sampleDate === sampleDate && (doc.prepDate ?? '') === prepDate
  const isFar = !!sampleDate && !!prepDate && !(Math.abs(daysBetween(sampleDate, prepDate)) <= MOST_MOVED)
  return noted(isSame || !isFar, 'a sample that was prepared in another season')
}

/** Which tank it came from the factory says: certificates promise no more than that held. */
function keepsTank(ask: Ask) {
  const { doc, next } = ask
  if (!next || isAdmin(ask) || sendsSample(ask)) return true
  const before = doc ? [doc] : binned(ask, LATEX_SAMPLES)
  const tanks = before.length ? before.map(({ lyTamLoId }) => lyTamLoId ?? '') : ['']
  return noted(tanks.includes(next.lyTamLoId ?? ''), 'the latex of another tank')
}

/** Results of centrifuged latex are filed by the sample's number: no other sample gets it. */
const latexSample: Rule = {
  holds: LATEX_SAMPLE_HELD,
  read: record.read,
  write: (ask) => {
    const number = ask.next?.batchPKN
    const isFree = () => !isRenamed(ask, 'batchPKN') || !withCode(ask, LATEX_SAMPLES, 'batchPKN', number).length
    return (
      (worksInLab(ask) || sendsSample(ask)) &&
      insist(isFree(), `Số P.KN ${String(number)} đã có mẫu khác.`) &&
      runsOn(ask, latexBook) &&
      keepsTank(ask) &&
      takesResultsAlong(ask) &&
      namesItsTank(ask) &&
      keepsFactoryLot(ask) &&
      isOfOneDay(ask) &&
      showsFailedLatex(ask) &&
      keepsTests(ask) &&
      keepsSettled(ask, latexSettled)
    )
  },
}

export const rules: Rules = {
  [LATEX_SAMPLES]: intoTrash(LATEX_SAMPLES, latexSample),
  [LATEX_RECEIVE_LOG]: intoTrash(LATEX_RECEIVE_LOG, { ...record, holds: LATEX_RECEIPT_HELD }),
}

// The samples of centrifuged latex. Their results are filed by number and day, and say whether a tank's latex may leave.
import { LATEX_RECEIVE_LOG, LATEX_SAMPLES, TESTS_LATEX } from '#records/laboratory'
import { LATEX_RECEIPT_FIELDS, LATEX_SAMPLE_FIELDS } from '#records/laboratory-fields'
import type { LatexSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { latexSettled } from '#chatluong/samples/core/settled'
import { filedAs, latexTests } from '#chatluong/sheets/core/latex'
import { hasValue } from '#chatluong/terms/core/indicators'
import { tenLoai } from '#sanxuat/lytam/specification'
import { twins } from '#backend/rules/codes'
import type { Ask, Rules } from '#backend/rules/index'
import { holdsAll, insist } from '#backend/rules/refusal'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'
import { keepsSettled } from '#backend/rules/settled'
import { hasFailedLatex } from '#backend/chatluong/rules/issued-certificates'
import { tankOf } from '#backend/chatluong/rules/tanks-of-samples'
import { intoTrash, labRecord, worksInLab } from '#backend/chatluong/rules/laboratory'
import { mayCorrect } from '#backend/chatluong/rules/laboratory-samples'
import { lotAfter, mayInLatex } from './latex-rows'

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

/** The factory sends samples of its lots: new ones, which wait for their results and name the lot as it is. */
function comesFromFactory(ask: Ask) {
  const is = ask.next as Partial<LatexSample> | null
  const lot = !ask.doc && is?.nguon === 'lytam' ? lotAfter(ask, is.lyTamLoId) : null
  const isNamed = !!lot && is!.batchNM === lot.code && is!.grade === tenLoai(lot.loai)
  return isNamed && is!.status === 'pending' && !is!.result && mayInLatex(ask, 'create', 'bon')
}

/** Does the text name tanks as the factory's book does, "12.1", or nearly: "Bồn 12,1", "12-1", "12.1, 13.1"? */
const namesTanks = (text = '') => /(?<!\d)\d{1,2}[.,]\d|(?<![\p{L}\d])\d{1,2}[^\p{L}\d]\d/u.test(text)

/** Results are found by the tank's name as the factory's book has it: "6.1", not "6,1". */
function namesItsTank(ask: Ask<LatexSample>) {
  const { doc: was, next: is } = ask
  const lot = is?.batchNM ?? ''
  const isClear = lot === (was?.batchNM ?? '') || !namesTanks(lot) || /^[1-9]\d?\.\d+$/.test(lot) || !!tankOf(ask, is!)
  return insist(isClear, `Số lô NM "${lot}": ghi số của một bồn như sổ nhà máy, ví dụ 12.1.`)
}

/** Results are filed by number and day: they go along in the same commit. */
function takesItsResults({ doc: was, next: is, find }: Ask<LatexSample>) {
  if (!was || !is) return true
  const [from, to] = [filedAs(was), filedAs(is)]
  if (!from.lot || (from.lot === to.lot && from.day === to.day)) return true
  const sheets = find(TESTS_LATEX, 'testDate', '==', from.day) as unknown as TestSheet[]
  const isLeft = sheets.some(
    ({ deletedAt, rows = [] }) =>
      !deletedAt && rows.some((row) => String(row.lot) === from.lot && hasValue(row.result)),
  )
  return insist(!isLeft, 'Mẫu đã có kết quả thử nghiệm: đổi ngày hoặc số P.KN cùng với kết quả.')
}

/** Whether its latex may leave says the latest sample. */
function keepsFailed(ask: Ask<LatexSample>) {
  const { doc: was, next: is } = ask
  if (!was || mayCorrect(ask)) return true
  const isGone = !was.deletedAt && (!is || !!is.deletedAt)
  const isOther = !!is && (was.batchNM !== is.batchNM || tankOf(ask, was)?.id !== tankOf(ask, is)?.id)
  const isLess = !!is && latexTests.some(([flag]) => was[flag] && !is[flag])
  const hides = (isGone || isOther || isLess) && hasFailedLatex(ask, was)
  const words = `Mẫu ${was.batchPKN} có kết quả không đạt: nhờ người có quyền xóa hoặc phê duyệt ẩn mẫu, sửa số lô NM, ngày lấy mẫu, chỉ tiêu.`
  return insist(!hides, words)
}

/** Why a sample is refused. */
const keepsSample = holdsAll<Ask<LatexSample>>({
  'whoever works in the laboratory writes it; the factory sends those of its lots': (ask) =>
    worksInLab(ask) || comesFromFactory(ask),
  'no other sample has its number': (ask) =>
    insist(!twins(ask, LATEX_SAMPLES, 'batchPKN').length, `Số P.KN ${ask.next?.batchPKN} đã có mẫu khác.`),
  'it names a tank as the factory does': namesItsTank,
  'its results go with it': takesItsResults,
  'one that has failed stays': keepsFailed,
  'its number is among the next ones of the day': (ask) => runsOn(ask, latexBook),
  'what reports and certificates say of it stays': (ask) => keepsSettled(ask, latexSettled),
})

export const rules: Rules = {
  [LATEX_SAMPLES]: intoTrash(LATEX_SAMPLES, { holds: LATEX_SAMPLE_FIELDS, read: labRecord.read, write: keepsSample }),
  [LATEX_RECEIVE_LOG]: intoTrash(LATEX_RECEIVE_LOG, { ...labRecord, holds: LATEX_RECEIPT_FIELDS }),
}

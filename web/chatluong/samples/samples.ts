// The sample books of the page: lots of block rubber and samples of centrifuged latex, hidden ones too.
import { LATEX_RECEIVE_LOG, LATEX_SAMPLES, SAMPLES } from '#records/laboratory'
import type { LatexReceipt, LatexSample, SvrSample } from '#records/laboratory-samples'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { mapInSlices } from '#utils/page/slices'
import { LotBook, type LotKey } from '#chatluong/terms/core/lot-identity'
import { labList } from '#chatluong/frame/lists'
import type { SheetKind } from '#chatluong/terms/core/indicators'
import { withDay } from './day-first'

let book: LotBook<SvrSample> | undefined
/** The book of rows that are shown in this very turn. */
let next: { book: LotBook<SvrSample>; rows: readonly SvrSample[] } | undefined
let turn = 0
/** Another number: what was made of the sample book is old. */
export const bookTurn = () => turn
let latexByNumber: Map<string, LatexSample> | undefined

export const sampleList = labList<SvrSample>(SAMPLES, {
  renewed: () => forgetLotBook(),
  followed: true,
  copy: withDay,
  async ahead(rows) {
    const [before, made] = [turn, new LotBook<SvrSample>()]
    await mapInSlices(rows, (sample) => made.add(sample))
    if (before === turn) next = { book: made, rows }
    setTimeout(() => (next = undefined)) // samples may change where they stand
  },
  arriving: async (...arrived) => (await import('./sample-numbers')).numbersOnArrival(...arrived),
})
export const latexSampleList = labList<LatexSample>(LATEX_SAMPLES, {
  renewed() {
    latexByNumber = undefined
    changed('samples')
  },
  followed: true,
  arriving: async (...arrived) => (await import('./sample-numbers')).latexNumbersOnArrival(...arrived),
})
export const latexReceiptList = labList<LatexReceipt>(LATEX_RECEIVE_LOG, {
  order: 'receiveDate',
  renewed: () => changed('samples'),
  followed: true,
})
/** Whoever changes the number or dates of a record in place calls `forgetLotBook()`. */
export const samples = sampleList.rows
export const latexSamples = latexSampleList.rows
export const latexReceiveLog = latexReceiptList.rows

/** Finds the lot of a number, a key or a row of a test sheet. */
export const labLots = () => (book ??= new LotBook(samples))

/** Numbers of latex name their day: no other sample has the same. */
export function latexSampleOf(number: unknown) {
  latexByNumber ??= new Map(
    latexSamples.flatMap((one) => (one.batchPKN && !one.deletedAt ? [[String(one.batchPKN), one]] : [])),
  )
  return latexByNumber.get(String(number ?? ''))
}

let grades = new Map<LotKey, string>()

/** The grade that the living samples of a lot agree on; '' when there is none, or two. */
export function gradeOfLot(key: LotKey): string {
  let grade = grades.get(key)
  if (grade === undefined) {
    const living = labLots()
      .all(key)
      .filter((one) => one.grade && !one.deletedAt)
    grade = living.every((one) => one.grade === living[0]!.grade) ? (living[0]?.grade ?? '') : ''
    grades.set(key, grade)
  }
  return grade
}
/** That of the lot to which a row belongs. */
export const bookGrade = (testDate: string, lot: unknown) => gradeOfLot(labLots().keyOfRow(testDate, lot)) || undefined

function forgetLotBook() {
  const isNext = next?.rows.length === samples.length && next.rows.every((row, at) => row === samples[at])
  book = isNext ? next!.book : undefined
  next = undefined
  grades = new Map()
  turn++
  changed('samples')
}

export async function loadSamples() {
  await sampleList.load()
  changed('samplesRead', 'SVR')
}
export async function loadLatexSamples() {
  await latexSampleList.load()
  changed('samplesRead', 'LATEX')
}
export const loadLatexReceiveLog = () => latexReceiptList.load()

publish({
  samples,
  latexSamples,
  latexReceiveLog,
  loadSamples,
  loadLatexSamples,
  loadLatexReceiveLog,
  _invalidateSampleByPknIdx: forgetLotBook,
})
declare module '#utils/news' {
  interface News {
    /** The sample books and receive books show something else: they were read, or one of their records has changed. */
    samples: void
    /** A sample book was read from the server, as far as it answered. */
    samplesRead: SheetKind
  }
}

// The laboratory's figures, reckoned from all its samples.
import { LATEX_RECEIVE_LOG, LATEX_SAMPLES, SAMPLES, TESTS_SVR } from '#records/laboratory'
import type { LatexSample, SvrSample } from '#records/laboratory-samples'
import type { TestRow, TestSheet } from '#records/laboratory-sheets'
import { onThread } from '#backend/threads/index'
import { hasResults, resultsOf } from '#chatluong/verdicts/core/evaluate'
import { flagOf, quantityOf, svrIndicators } from '#chatluong/terms/core/indicators'
import { LotBook, type LotKey } from '#chatluong/terms/core/lot-identity'
import { lotResults } from '#chatluong/verdicts/core/lot-results'
import { lotsReceived } from '#chatluong/samples/core/receive-book'
import { countBooks } from '#chatluong/samples/core/sample-book'

/** "A" for lots with all their results, whatever the grade; "pending" for those with some. */
function progress(samples: readonly SvrSample[], sheets: readonly TestSheet[]): Map<LotKey, string> {
  // The same book keys the rows and is asked for the samples afterwards, so a key that `keyOf`
  // gives finds its sample again in `get`.
  const book = new LotBook(samples)
  // A lot's number does not suffice to find its sample: the book asks for the day of the test,
  // too, and that stands on the sheet, not on the row.
  type Dated = TestRow & { testDate: string }
  // Deleted sheets count for nothing, and a sheet without rows adds none.
  const rows = (indicator: string): Dated[] =>
    sheets
      .filter((sheet) => sheet.indicator === indicator && !sheet.deletedAt)
      .flatMap(({ testDate, rows: own = [] }) => own.map((row) => ({ ...row, testDate })))
  const lots = lotResults({
    rows,
    sampleOf: (row) => book.ofRow((row as Dated).testDate, row.lot),
    keyOf: (row) => book.keyOfRow((row as Dated).testDate, row.lot),
    // A quantity that is missing or is no number counts as 0.
    needed: (sample, indicator) => Number(sample[quantityOf(flagOf(indicator))]) || 0,
  })
  return new Map(
    lots.filter(hasResults).map((lot) => {
      const sample = book.get(lot.key!)
      // An indicator that is not flagged asks for nothing. With a quantity of 2 and one result the
      // lot is pending; a second result completes it, and more do no harm.
      const done = svrIndicators.every((indicator) => {
        const flag = flagOf(indicator)
        return !sample?.[flag] || resultsOf(lot, indicator).length >= (Number(sample[quantityOf(flag)]) || 0)
      })
      return [lot.key!, done ? 'A' : 'pending']
    }),
  )
}

/** Samples of all years and their sheets. */
export const countSamples = onThread(import.meta.url, 'countSamples', (documents) => {
  // The id comes last, so that the document's own wins over a field of that name in its data.
  const all = <Row>(name: string) => documents.list<Row>(name).map(({ id, data }) => ({ ...data, id }) as Row)
  const samples = all<SvrSample>(SAMPLES)
  return countBooks({
    samples,
    latexSamples: all<LatexSample>(LATEX_SAMPLES),
    received: { svr: lotsReceived(samples), latex: documents.list(LATEX_RECEIVE_LOG).length },
    results: progress(samples, all<TestSheet>(TESTS_SVR)),
  })
})

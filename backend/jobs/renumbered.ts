// When lots are numbered anew, the log of corrected readings goes on naming the right ones.
import { SAMPLES } from '#records/laboratory'
import { TEST_CHANGES, type TestChange } from '#records/laboratory-audit'
import { LotBook } from '#chatluong/terms/core/lot-identity'
import { correct } from './correct'
import { onChange } from './index'

onChange(SAMPLES, ['batchPKN'], ({ backend: { documents }, id, before: was, after: now }) => {
  if (!was.batchPKN) return
  const book = new LotBook([was]) // a lot of another year may have had the number, too
  // What an earlier change of the same renumbering brought here has its sample already.
  const isOwn = ({ sampleId, testDate }: TestChange) =>
    sampleId ? sampleId === id : !!book.ofRow(testDate, was.batchPKN)
  const named = { lot: now.batchPKN, sampleId: id }
  correct(documents, TEST_CHANGES, { lot: was.batchPKN }, (one) => (isOwn(one) ? named : undefined))
})

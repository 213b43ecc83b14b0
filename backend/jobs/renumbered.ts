// When lots are numbered anew, the log of corrected readings goes on naming the right ones.
import { SAMPLES } from '#records/laboratory'
import { TEST_CHANGES } from '#records/laboratory-audit'
import { LotBook } from '#chatluong/terms/core/lot-identity'
import { onChange } from './index'

onChange(SAMPLES, ['batchPKN'], ({ backend: { documents }, id, before: was, after: now }) => {
  if (!was.batchPKN) return
  const book = new LotBook([was]) // a lot of another year may have had the number, too
  const changes = documents.list(TEST_CHANGES, { where: [['lot', '==', was.batchPKN]] })
  // What an earlier change of the same renumbering brought here has its sample already.
  const own = changes.filter(({ data }) =>
    data.sampleId ? data.sampleId === id : !!book.ofRow(data.testDate, was.batchPKN),
  )
  documents.commit(own.map(({ path }) => ({ update: path, data: { lot: now.batchPKN, sampleId: id } })))
})

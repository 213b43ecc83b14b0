// When the laboratory gives a sample another number, the log of corrected readings goes on naming the right lot. One that failed
// under its grade may get another: that it was tested under the first one stays known, and no other sample takes its place there.
import { isTested } from '#backend/chatluong/rules/lot-verdicts'
import { lotsNumbered } from '#backend/chatluong/rules/sampled-lots'
import { type Reader, readerFor } from '#backend/rules/reader'
import type { Backend } from '#backend/services'
import { gradeKey } from '#records/factories'
import { FINISHED_LOTS } from '#records/finished-lots'
import { SAMPLES } from '#records/laboratory'
import { TEST_CHANGES, type TestChange } from '#records/laboratory-audit'
import type { SvrSample } from '#records/laboratory-samples'
import { LotBook } from '#chatluong/terms/core/lot-identity'
import { lotOfSample } from '#sanxuat/lots/core/known-by'
import { correct } from '#backend/jobs/correct'
import { onChange } from '#backend/jobs/index'

onChange(SAMPLES, ['batchPKN'], ({ backend: { documents }, id, before, after: now }) => {
  if (!before.batchPKN) return
  const book = new LotBook([before]) // a lot of another year may have had the number, too
  // What an earlier change of the same renumbering brought here has its sample already.
  const isOwn = ({ sampleId, testDate }: TestChange) =>
    sampleId ? sampleId === id : !!book.ofRow(testDate, before.batchPKN)
  const named = { lot: now.batchPKN, sampleId: id }
  correct(documents, TEST_CHANGES, { lot: before.batchPKN }, (one) => (isOwn(one) ? named : undefined))
})

/** One for all samples of a commit: it reads each sheet once. */
const readers = new WeakMap<Backend, Reader>()
function readerOf(backend: Backend) {
  const from = readers.get(backend) ?? readerFor(backend.documents)
  if (!readers.has(backend)) queueMicrotask(() => readers.delete(backend))
  readers.set(backend, from)
  return from
}

onChange(SAMPLES, ['grade'], ({ backend, id, path, before, after: now }) => {
  const { documents } = backend
  const from = readerOf(backend)
  if (!before.grade || !isTested(from, before)) return
  documents.update(path, { testedAs: [...new Set([...(now.testedAs ?? []), before.grade])] })
  // Its number is taken under the new grade, too: results are found by it.
  const named = from.earlier(SAMPLES, 'batchNM', '==', before.batchNM) as unknown as SvrSample[]
  const lot = lotOfSample(before, lotsNumbered(from.earlier, before.batchNM ?? ''), [{ ...before, id }, ...named])
  if (lot)
    documents.update(`${FINISHED_LOTS}/${lot.id}`, {
      sampledAs: [...new Set([...(lot.sampledAs ?? []), gradeKey(now.grade)])],
    })
})

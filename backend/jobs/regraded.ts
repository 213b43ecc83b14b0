// A lot that failed one grade may get another. That it was tested under the first one stays known: no other sample takes its
// place there.
import { isTested } from '#backend/rules/lot-verdicts'
import { type Reader, reader } from '#backend/rules/reader'
import type { Backend } from '#backend/services'
import { SAMPLES } from '#records/laboratory'
import { onChange } from './index'

/** One for all samples of a commit: it reads each sheet once. */
const readers = new WeakMap<Backend, Reader>()
function readerOf(backend: Backend) {
  const from = readers.get(backend) ?? reader(backend.documents)
  if (!readers.has(backend)) queueMicrotask(() => readers.delete(backend))
  readers.set(backend, from)
  return from
}

onChange(SAMPLES, ['grade'], ({ backend, path, before: was, after: now }) => {
  if (was.grade && isTested(readerOf(backend), was))
    backend.documents.update(path, { testedAs: [...new Set([...(now.testedAs ?? []), was.grade])] })
})

// The laboratory's figures for the next opening of its page, and published results once more.
import { publishResults } from '#backend/chatluong/jobs/quality-reports'
import type { Backend } from '#backend/services'
import { LAB_STATS } from '#records/laboratory-plan'
import { isPublished, QUALITY_REPORTS, type QualityReport } from '#records/quality-reports'
import { callable, FunctionError, only, writersOnly } from '#backend/functions/registry'
import { countSamples } from './sample-figures'

/** Under way: who asks meanwhile waits for the same. */
const counting = new WeakMap<Backend, Promise<void>>()
async function count(backend: Backend) {
  // The summary is written only once all figures are there, so a count that fails leaves the
  // previous one in place.
  const figures = await countSamples(backend, undefined)
  backend.documents.set(`${LAB_STATS}/summary`, { ...figures, updatedAt: new Date() })
}
callable('refreshQualityStats', writersOnly, async ({ backend }) => {
  // Nothing is awaited between the get and the set, so two calls cannot both start a count. The
  // entry goes away on failure as well as on success: those waiting share the error, and the next
  // call counts afresh.
  const running = counting.get(backend) ?? count(backend).finally(() => counting.delete(backend))
  counting.set(backend, running)
  await running
  return { success: true }
})

const reporters = only(
  (ask) => ask.may('quality.compile') || ask.may('quality.approve'),
  'Chỉ người lập và người duyệt báo cáo được công bố lại kết quả.',
)
callable('publishLotResults', reporters, ({ data, backend: { documents } }) => {
  const { id } = (data ?? {}) as { id?: unknown }
  // An id belongs to one document at most, hence the first entry; with no match it is undefined,
  // and the next line refuses that just like an unpublished report.
  const stored = documents.list<QualityReport>(QUALITY_REPORTS, { where: [['__name__', '==', String(id)]] })[0]
  if (!stored || !isPublished(stored.data))
    throw new FunctionError('FAILED_PRECONDITION', 'Phiếu này không còn là bản đang công bố')
  // The document's own id comes last, so it wins over an id field inside the data.
  return publishResults(documents, { ...stored.data, id: stored.id })
})

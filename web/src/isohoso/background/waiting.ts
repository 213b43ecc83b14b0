// What waits for the signed-in person: figures on the tabs and the bell. They come behind the page's first scripts, with
// what the screens open from each other.
import { waitingFor } from '#iso/documents/core/queues'
import { countOf, gatherMyWork } from '#iso/mywork/gather'
import { openNcrs } from '#iso/nonconformities/core/register'
import { allDocs, allNCRs, me } from '#iso/page'

export { bell } from '#iso/notifications'
export { openDocDetail } from '#iso/operations'

/** By the keys of the tabs; 0 is not shown. */
export const counts: Partial<Record<string, () => number>> = {
  mywork: () => countOf(gatherMyWork()),
  workflow: () => waitingFor(allDocs, me()).length,
  audit: () => openNcrs(allNCRs).length,
}

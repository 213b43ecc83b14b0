// What waits for the signed-in person: figures on the tabs and the bell. They come behind the page's first scripts, with
// what the screens open from each other.
import { waitingFor } from '#iso/documents/core/queues'
import '#iso/editor/draft-entry' // what waits on the device is sent by its file
import { countOf, myWork } from '#iso/mywork/gather'
import { openNcrs } from '#iso/nonconformities/core/register'
import { loadOnce } from '#iso/laboratory/status'
import { allDocs, allNCRs, isOwner, loaded } from '#iso/page'
import { me } from '#utils/me'
import { cachedResult } from '#utils/lists/reckoned'

export { bell } from '#iso/notifications'
export { openDocDetail } from '#iso/operations'

const open = cachedResult(
  [allNCRs],
  () => [],
  () => openNcrs(allNCRs).length,
)
const forMe = cachedResult(
  [allDocs],
  () => [me.id],
  () => waitingFor(allDocs, me.id).length,
)

/** By the keys of the tabs; 0 is not shown. */
export const counts: Partial<Record<string, () => number>> = {
  mywork: () => {
    // The laboratory's part is counted on every tab; it comes behind the page's own lists.
    if (isOwner() && loaded.has('acks')) loadOnce()
    return countOf(myWork())
  },
  workflow: forMe,
  audit: open,
}

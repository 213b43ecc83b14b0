// What waits for the signed-in person: figures on the tabs and the bell. They come behind the page's first scripts, with
// what the screens open from each other.
import { waitingFor } from '#iso/documents/core/queues'
import '#iso/editor/draft-entry' // what waits on the device is sent by its file
import { countOf, gatherMyWork } from '#iso/mywork/gather'
import { openNcrs } from '#iso/nonconformities/core/register'
import { _labStatus, loadOnce } from '#iso/laboratory/status'
import { allAuditPlans, allDocs, allNCRs, allReadAcks, allRecords, isOwner, loaded, me, readOnly } from '#iso/page'
import { today } from '#utils/dates'
import { modules } from '#utils/modules'
import { reckoned } from '#utils/reckoned'

export { bell } from '#iso/notifications'
export { openDocDetail } from '#iso/operations'

const ofPerson = reckoned(
  [allDocs, allReadAcks, allRecords, allNCRs, allAuditPlans],
  () => [today(), modules.userData, modules.isAdmin, isOwner(), readOnly(), loaded.size, _labStatus()],
  () => countOf(gatherMyWork()),
)

/** By the keys of the tabs; 0 is not shown. */
export const counts: Partial<Record<string, () => number>> = {
  mywork: () => {
    // The laboratory's part is counted on every tab; it comes behind the page's own lists.
    if (isOwner() && loaded.has('acks')) loadOnce()
    return ofPerson()
  },
  workflow: () => waitingFor(allDocs, me()).length,
  audit: () => openNcrs(allNCRs).length,
}

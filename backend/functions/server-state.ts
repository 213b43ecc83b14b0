// What waits for administrators, for their portal: what is wrong with the server, also while nothing can be written, and
// who asked for his face data to be deleted.
import { stateOf, troublesOf } from '#backend/copies/state'
import { requestText } from '#backend/diemdanh/jobs/face-data'
import { DELETION_REQUESTS, type DeletionRequest } from '#records/consents'
import { adminsOnly, plainRequest } from './registry'

/** Days for which the portal names a request to delete face data. */
const SHOWN_DAYS = 7

plainRequest('serverTroubles', adminsOnly, async ({ backend }) => {
  const state = await stateOf(backend)
  const since = new Date(Date.now() - SHOWN_DAYS * 86_400_000)
  const requests = backend.documents.list<DeletionRequest>(DELETION_REQUESTS, { where: [['at', '>', since]] })
  return { troubles: [...(state ? troublesOf(state) : []), ...requests.map(({ data }) => requestText(backend, data))] }
})

// Builds the yield tables anew each night: the year so far, closed at yesterday.
import type { Operation } from '#backend/documents/admin'
import type { Backend } from '#backend/services'
import { oneByOne } from '#backend/threads/index'
import { daily } from '#backend/jobs/index'
import { reckonYear } from './yield-reckoning'

/** Each run is complete, and sees what was stored before it was asked for. */
export const rebuildYield = oneByOne(async (backend: Backend) => {
  let together: Operation[] = []
  return reckonYear(backend, new Date(), async ({ operations, last }) => {
    for (const operation of operations) together.push(operation)
    if (!last) return
    await backend.documents.commitLarge(together)
    together = []
  })
})

daily('yield', '02:15', rebuildYield)

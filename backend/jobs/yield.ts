// Builds the yield tables anew each night: the year so far, closed at yesterday.
import type { Operation } from '#backend/documents/admin'
import type { Backend } from '#backend/services'
import { daily } from './index'
import { reckonYear } from './yield-reckoning'

export { yieldEngine } from './yield-reckoning'

async function rebuild(backend: Backend) {
  let together: Operation[] = []
  return reckonYear(backend, new Date(), async ({ operations, last }) => {
    for (const operation of operations) together.push(operation)
    if (!last) return
    await backend.documents.commitLarge(together)
    together = []
  })
}

const last = new WeakMap<Backend, Promise<unknown>>()

/** One after the other: each is complete, and sees what was stored before it was asked for. */
export function rebuildYield(backend: Backend) {
  const run = (last.get(backend) ?? Promise.resolve()).then(() => rebuild(backend))
  last.set(
    backend,
    run.catch(() => {}),
  )
  return run
}

daily('yield', '02:15', rebuildYield)

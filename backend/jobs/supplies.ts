// How many orders each session has, as the list of sessions shows it.
import type { Backend } from '#backend/services'
import { SUPPLY_ORDERS, SUPPLY_SESSIONS } from '#records/supplies'
import { onWrite } from './index'

const waiting = new WeakMap<Backend, Set<string>>()

/** What one batch adds or deletes is counted together. */
function recount(backend: Backend, ids: string[]) {
  const together = waiting.get(backend)
  if (together) {
    for (const id of ids) together.add(id)
    return undefined
  }
  const sessions = new Set(ids)
  waiting.set(backend, sessions)
  return Promise.resolve().then(() => {
    waiting.delete(backend)
    for (const id of sessions) {
      const path = `${SUPPLY_SESSIONS}/${id}`
      if (!backend.documents.get(path)) continue
      const orderCount = backend.documents.count(SUPPLY_ORDERS, { where: [['sessionId', '==', id]] })
      backend.documents.update(path, { orderCount })
    }
  })
}

onWrite(SUPPLY_ORDERS, ({ backend, before, after }) => {
  if (before?.sessionId === after?.sessionId) return
  const ids = [before?.sessionId, after?.sessionId].filter((id): id is string => typeof id === 'string' && !!id)
  return recount(backend, ids)
})

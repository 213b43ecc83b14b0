// Older records of people name their department and position, and spell their role otherwise. They get the ids and the word by
// which pages, rules and queries know them.
import { setImmediate as breathe } from 'node:timers/promises'
import { readerOf } from '#backend/rules/kept-rights'
import { placeIds } from '#backend/rules/place-ids'
import type { Backend } from '#backend/services'
import { GLOBAL_ROLES, type Personnel, PERSONNEL, roleOf } from '#records/personnel'
import { daily, onWrite } from '#backend/jobs/index'

function settle({ store, documents }: Backend, path: string, person: Personnel) {
  const isSpelt = !person.role || GLOBAL_ROLES.includes(person.role)
  const known = { ...placeIds(readerOf(store), person), ...(!isSpelt && { role: roleOf(person) }) }
  if (Object.keys(known).length) documents.update(path, known)
}

onWrite(PERSONNEL, ({ backend, path, after }) => after && settle(backend, path, after))

/** Those of earlier days, and those whose department has been entered since. */
daily('places of people', '00:10', async (backend) => {
  for (const [at, { path, data }] of backend.documents.list(PERSONNEL).entries()) {
    settle(backend, path, data)
    if (at % 50 === 49) await breathe()
  }
})

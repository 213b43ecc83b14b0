// People whose records name their department or position get its id there: pages, rules and queries go by ids.
import { setImmediate as breathe } from 'node:timers/promises'
import { readerOf } from '#backend/rules/kept-rights'
import { placeIds } from '#backend/rules/place-ids'
import type { Backend } from '#backend/services'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { daily, onWrite } from './index'

function place({ store, documents }: Backend, path: string, person: Personnel) {
  const ids = placeIds(readerOf(store), person)
  if (Object.keys(ids).length) documents.update(path, ids)
}

onWrite(PERSONNEL, ({ backend, path, after }) => after && place(backend, path, after))

/** Those of earlier days, and those whose department has been entered since. */
daily('places of people', '00:10', async (backend) => {
  for (const [at, { path, data }] of backend.documents.list<Personnel>(PERSONNEL).entries()) {
    place(backend, path, data)
    if (at % 50 === 49) await breathe()
  }
})

// Lists that a page keeps on the device: shown before the server answers, with the records that only the device has.
// Those carry an id that begins with `local_`, and are sent when the server can be reached.
import { newCode } from './codes'
import { collection, db, doc, runTransaction, serverTimestamp } from './db'
import { deviceValue, keepOnDevice } from './device-store'
import { sendWaiting } from './upload-queue'

interface Row {
  id: string
}

/** Where the lists lie: the small device store, or a page's own one for large lists. */
export interface ListStore {
  read: (key: string) => unknown
  write: (key: string, rows: unknown[]) => unknown
}
const small: ListStore = { read: deviceValue, write: keepOnDevice }

export const isLocal = (id: string) => id.startsWith('local_')
/** For a record that the server could not take. The document it becomes is named by it: sent twice it is stored once. */
export const localId = () => `local_${newCode(`${Date.now()}_`)}`
const documentOf = (id: string) => id.slice('local_'.length)

/** The list kept under its collection's name; empty when there is none. */
export function keptList<Kept extends Row>(name: string, store = small): Kept[] {
  const rows = store.read(name)
  return Array.isArray(rows) ? (rows as Kept[]) : []
}

/** Takes the server's rows over and answers the list to show: records that have not been sent yet stay in front. */
export function keepList<Kept extends Row>(name: string, fromServer: Kept[], store = small): Kept[] {
  const arrived = new Set(fromServer.map(({ id }) => id))
  const waiting = keptList<Kept>(name, store).filter(
    ({ id }) => isLocal(id) && !arrived.has(id) && !arrived.has(documentOf(id)),
  )
  const rows = [...waiting, ...fromServer]
  store.write(name, rows)
  return rows
}

/** Sends the records that only the device has. `sent` hears the old and the new id, for the page's own list. */
export const sendList = (name: string, sent?: (from: string, to: string) => void, store = small) =>
  sendWaiting(
    {
      name,
      all: async () => keptList(name, store).filter(({ id }) => isLocal(id)),
      async remove({ id }) {
        // Read again: the page may have changed its list meanwhile.
        const rows = keptList(name, store).map((row) => (row.id === id ? { ...row, id: documentOf(id) } : row))
        store.write(name, rows)
        sent?.(id, documentOf(id))
      },
    },
    async ({ id, ...record }) => {
      const ref = doc(collection(db, name), documentOf(id))
      const now = serverTimestamp()
      await runTransaction(db, async (transaction) => {
        // It may have arrived at an earlier try and been edited since.
        if ((await transaction.get(ref)).exists()) return
        transaction.set(ref, { ...record, createdAt: now, updatedAt: now, syncedFrom: 'offline' })
      })
    },
  )

// Lists that a page keeps on the device: shown before the server answers, with the records that only the device has.
// Those carry an id that begins with `local_`, and are sent when the server can be reached.
import { newCode } from './codes'
import { collection, db, doc, type FirestoreError, runTransaction, serverTimestamp } from './db'
import { deviceValue, keepOnDevice } from './device-store'
import { sendWaiting } from './upload-queue'
import { whenSaved } from './when-saved'

interface Row {
  id: string
}
/** A record that waits; `unsent` names what was changed in it since it was first sent. */
interface Waiting extends Row {
  unsent?: string[]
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

/** Makes the document of a record that waits. Sent twice it is stored once. */
function send(name: string, { id, unsent, ...record }: Waiting) {
  const ref = doc(collection(db, name), documentOf(id))
  const now = serverTimestamp()
  return runTransaction(db, async (transaction) => {
    // It may have arrived at an earlier try and been edited since: then only what was changed here goes on top.
    const arrived = (await transaction.get(ref)).exists()
    if (!arrived) transaction.set(ref, { ...record, createdAt: now, updatedAt: now, syncedFrom: 'offline' })
    else if (unsent?.length) {
      const fields = record as Record<string, unknown>
      transaction.update(ref, { ...Object.fromEntries(unsent.map((field) => [field, fields[field]])), updatedAt: now })
    }
  })
}

type Sent = (from: string, to: string) => void

/** After the sending. The list is read again, for the page may have changed it; a record edited meanwhile waits on. */
function arrived(name: string, row: Waiting, lists: ListStore, sent?: Sent) {
  const rows = keptList<Waiting>(name, lists)
  const at = rows.findIndex(({ id }) => id === row.id)
  if (at >= 0 && JSON.stringify(rows[at]) !== JSON.stringify(row)) return row.id
  const { unsent: _, ...stored } = row
  const id = documentOf(row.id)
  if (at >= 0) rows[at] = { ...stored, id }
  if (at >= 0) lists.write(name, rows)
  sent?.(row.id, id)
  return id
}

/** Sends the records that only the device has. `sent` hears the old and the new id, for the page's own list. */
export const sendList = (name: string, sent?: Sent, lists = small) =>
  sendWaiting(
    {
      name,
      all: async () => keptList<Waiting>(name, lists).filter(({ id }) => isLocal(id)),
      remove: async (row) => arrived(name, row, lists, sent),
    },
    (row) => send(name, row),
  )

const noNetwork = new Set(['unavailable', 'deadline-exceeded', 'cancelled', 'aborted', 'internal', 'unknown'])

/**
 * Saves a record that the server does not have yet, new or waiting under `id`. It lies on the device first, so that
 * nothing is lost. Answers its id, which stays local while the network is missing. A refusal is thrown.
 */
export async function saveWaiting(name: string, record: object, id = localId(), sent?: Sent, lists = small) {
  const held = () => keptList<Waiting>(name, lists).find((row) => row.id === id)
  const hold = (row?: Waiting) => {
    const others = keptList<Waiting>(name, lists).filter((other) => other.id !== id)
    return lists.write(name, row ? [...others, row] : others)
  }
  const before = held()
  const unsent = before && [...new Set([...(before.unsent ?? []), ...Object.keys(record)])]
  if (hold({ ...before, ...record, id, unsent }) === false) throw new Error('Bộ nhớ trên máy đã đầy, chưa lưu được.')
  const row = held()! // as it will be read later
  let now = id
  const sending = send(name, row).then(
    () => {
      now = arrived(name, row, lists, sent)
    },
    (error: FirestoreError) => {
      if (!noNetwork.has(error.code)) throw error
    },
  )
  try {
    await whenSaved(sending)
  } catch (error) {
    hold(before)
    throw error
  }
  return now
}

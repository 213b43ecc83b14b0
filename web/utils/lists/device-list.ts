// Lists that a page keeps on the device: shown before the server answers, with the records that only the device has.
// Those carry an id that begins with `local_`, and are sent when the server can be reached.
import { newCode, UNSENT_PREFIX } from '#utils/codes'
import { collection, db, doc, runTransaction, serverTimestamp, type Transaction } from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { notify } from '#utils/notify'
import { sentAgain } from '#utils/documents/once'
import { isPartMissing, NO_RIGHT, reasonOf } from '#utils/reason'
import { sendWaiting } from '#utils/offline/upload-queue'
import { isOffline, whenSaved } from '#utils/documents/when-saved'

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

export const isUnsentId = (id: string) => id.startsWith(UNSENT_PREFIX)
/** For a record that the server could not take. The document it becomes is named by it: sent twice it is stored once. */
export const localId = () => UNSENT_PREFIX + newCode(`${Date.now()}_`)
/** The document that an unsent record becomes. */
export const documentIdOf = (id: string) => id.slice(UNSENT_PREFIX.length)

/** The list kept under its collection's name; empty when there is none. */
export function deviceRows<Kept extends Row>(name: string, store = small): Kept[] {
  const rows = store.read(name)
  return Array.isArray(rows) ? (rows as Kept[]) : []
}

/** Takes the server's rows over and answers the list to show: records that have not been sent yet stay in front. */
export function keepList<Kept extends Row>(name: string, fromServer: Kept[], store = small): Kept[] {
  const arrived = new Set(fromServer.map(({ id }) => id))
  const waiting = deviceRows<Kept>(name, store).filter(
    ({ id }) => isUnsentId(id) && !arrived.has(id) && !arrived.has(documentIdOf(id)),
  )
  const rows = [...waiting, ...fromServer]
  store.write(name, rows)
  return rows
}

/**
 * What only the server can say of new records, by their local ids: a number that nobody else has got. It reads before it
 * writes, within the transaction that stores them; `stored` is called after it.
 */
export type Arriving<Kept extends { id: string } = any> = (
  transaction: Transaction,
  records: readonly Kept[],
) => Promise<{ said: ReadonlyMap<string, object>; stored?: () => unknown }>

/** Makes the documents of records that wait, all or none. Sent twice each is stored once. */
async function send(name: string, rows: readonly Waiting[], late = true, arriving?: Arriving) {
  const now = serverTimestamp()
  const stamps = { createdAt: now, updatedAt: now, ...(late && { syncedFrom: 'offline' }) }
  const store = async (transaction: Transaction) => {
    const refs = rows.map(({ id }) => doc(collection(db, name), documentIdOf(id)))
    const there = await Promise.all(refs.map((ref) => transaction.get(ref)))
    const made = rows.filter((_, at) => !there[at]!.exists())
    const more = made.length ? await arriving?.(transaction, made) : undefined
    for (const [at, row] of rows.entries()) {
      const { id, unsent = [], ...record } = row
      if (!there[at]!.exists()) transaction.set(refs[at]!, { ...record, ...more?.said.get(id), ...stamps })
      else if (unsent.length) {
        // It arrived at an earlier try and may have been edited since: only what was changed here goes on top.
        const fields = record as Record<string, unknown>
        const changes = Object.fromEntries(unsent.map((field) => [field, fields[field]]))
        transaction.update(refs[at]!, { ...changes, updatedAt: now })
      }
    }
    return more
  }
  const news = await sentAgain(() => runTransaction(db, store))
  await news?.stored?.()
}

const refusals = new Set<string>()
/** Who entered it would wait in vain for what the server will never take. Told once on a page: it is tried again and again. */
function tellRefusal({ id }: Row, error: unknown) {
  const why = reasonOf(error)
  const { readOnly } = Object(error) as { readOnly?: boolean } // a strip on the page says so
  if (readOnly || isOffline(error) || isPartMissing(error) || refusals.has(`${id} ${why}`)) return
  refusals.add(`${id} ${why}`)
  // Rights end over night, and are given again.
  const next = why === NO_RIGHT ? 'Mục đó vẫn ở trên máy, và được gửi khi bạn có quyền.' : 'Sửa hoặc xóa mục đó.'
  notify(`Chưa gửi được một mục lưu tạm trên máy: ${why} ${next}`, 'error')
}

type Sent = (from: string, to: string) => void

/** After the sending. The list is read again, for the page may have changed it; a record edited meanwhile waits on. */
function arrived(name: string, row: Waiting, lists: ListStore, sent?: Sent) {
  const rows = deviceRows<Waiting>(name, lists)
  const at = rows.findIndex(({ id }) => id === row.id)
  if (at >= 0 && JSON.stringify(rows[at]) !== JSON.stringify(row)) return row.id
  const { unsent: _, ...stored } = row
  const id = documentIdOf(row.id)
  if (at >= 0) rows[at] = { ...stored, id }
  if (at >= 0) lists.write(name, rows)
  sent?.(row.id, id)
  return id
}

/**
 * Sends the records that only the device has. `sent` hears the old and the new id, for the page's own list. `only`: what
 * another person left on the device waits for him.
 */
export const sendList = (
  name: string,
  sent?: Sent,
  lists = small,
  only?: (row: Record<string, unknown>) => boolean,
  arriving?: Arriving,
) =>
  sendWaiting(
    {
      name,
      all: async () => deviceRows<Waiting>(name, lists).filter(({ id }) => isUnsentId(id)),
      remove: async (row) => arrived(name, row, lists, sent),
    },
    (row) =>
      send(name, [row], true, arriving).catch((error: unknown) => {
        tellRefusal(row, error)
        throw error
      }),
    { only: only && ((row) => only({ ...row })) },
  )

/**
 * Saves records that the server does not have yet, new or waiting under their `id`. They lie on the device first, so that
 * nothing is lost. Answers their ids, which stay local while the network is missing. A refusal is thrown.
 */
export async function saveWaiting(
  name: string,
  records: readonly Partial<Row>[],
  sent?: Sent,
  lists = small,
  arriving?: Arriving,
) {
  const all = () => deviceRows<Waiting>(name, lists)
  const ids = records.map(({ id }) => id ?? localId())
  const hold = (rows: Waiting[]) => lists.write(name, [...all().filter(({ id }) => !ids.includes(id)), ...rows])
  const before = all().filter(({ id }) => ids.includes(id))
  const next = records.map((record, at) => {
    const old = before.find(({ id }) => id === ids[at])
    const unsent =
      old && [...new Set([...(old.unsent ?? []), ...Object.keys(record)])].filter((field) => field !== 'id')
    return { ...old, ...record, id: ids[at]!, unsent }
  })
  if (hold(next) === false) {
    // The device is full: what the server takes at once is saved all the same.
    await send(name, next, before.length > 0, arriving).catch((error: unknown) => {
      throw isOffline(error) ? new Error('Bộ nhớ trên máy đã đầy, chưa lưu được.') : error
    })
    if (before.length) hold([])
    return ids.map((id) => {
      sent?.(id, documentIdOf(id))
      return documentIdOf(id)
    })
  }
  const rows = ids.map((id) => all().find((row) => row.id === id)!) // as they will be read later
  let now = ids
  const sending = send(name, rows, before.length > 0, arriving).then(
    () => {
      now = rows.map((row) => arrived(name, row, lists, sent))
    },
    (error: unknown) => {
      if (!isOffline(error)) throw error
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

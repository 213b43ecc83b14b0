// What others write appears in the page's lists at once: in a second window, on another device.
import { type TrashEntry, TRASH_COLLECTION } from '#records/lab-trash'
import { stampedLists } from '#records/laboratory'
import { auth } from '#utils/backend'
import { collection, db, doc, getDocFromServer, onSnapshot, query, Timestamp, where } from '#utils/db'
import { _soGiaTri } from './whole-lists'

type Row = { id: string }
export interface Follower<One extends Row> {
  rows: readonly One[]
  /** Records as they are now, new ones too. */
  written: (records: One[]) => void
  deleted: (id: string) => void
}

/** Stamps of writes side by side may arrive out of turn. */
const LOOK_BACK = 60
const SINCE = 3_600_000

const followers = new Map<string, Follower<any> & { stop: () => void }>()
/** The SDK ends a listener that fails: the next reading of the list begins another. */
const failed = (name: string) => (error: Error) => {
  console.warn(`[${name}] không theo dõi được thay đổi:`, error.message)
  if (name === TRASH_COLLECTION) stopTrash = undefined
  else followers.delete(name)
}

let stopTrash: (() => unknown) | undefined

/** A record that was deleted may have been made anew under its id, and one that was put back has its old stamp. */
async function lookAgain(name: string, id: string, follower: Follower<any>) {
  const record = await getDocFromServer(doc(db, name, id))
  const isHere = follower.rows.some((row) => row.id === id)
  if (!record.exists() && isHere) follower.deleted(id)
  if (record.exists() && !isHere) follower.written([{ ...record.data(), id }])
}

/** When the server let this person in or renewed it, at most an hour ago: the clock of a device may be wrong. */
async function serverTime() {
  const token = await auth.currentUser?.getIdTokenResult().catch(() => undefined)
  return Date.parse(token?.issuedAtTime ?? '') || Date.now()
}

/** One for all lists. */
async function followTrash() {
  stopTrash?.()
  let stopped = false
  stopTrash = () => (stopped = true)
  const since = Timestamp.fromMillis((await serverTime()) - SINCE)
  if (stopped) return
  stopTrash = onSnapshot(
    query(collection(db, TRASH_COLLECTION), where('deletedAt', '>', since)),
    (news) => {
      for (const { type, doc: entry } of news.docChanges()) {
        const { originalCollection: name, originalId: id } = entry.data() as TrashEntry
        const follower = followers.get(name)
        const isHere = follower?.rows.some((row) => row.id === id)
        if (follower && (type === 'added' ? isHere : type === 'removed' && !isHere))
          lookAgain(name, id, follower).catch((error: Error) => console.warn(`[${name}] ${id}:`, error.message))
      }
    },
    failed(TRASH_COLLECTION),
  )
}

/** For a list that has just been read. The same list is followed once. */
export function follow<One extends Row>(name: string, follower: Follower<One>) {
  const before = followers.get(name)
  if (before?.written === follower.written) return
  before?.stop()
  const field = stampedLists.includes(name) ? '_syncAt' : 'updatedAt'
  const stampOf = (row: Row | undefined) => (row as Record<string, unknown> | undefined)?.[field]
  const latest = follower.rows.reduce((last, row) => {
    const stamp = stampOf(row)
    return stamp instanceof Timestamp ? Math.max(last, stamp.seconds) : last
  }, 0)
  if (before || !stopTrash) void followTrash()
  const stop = onSnapshot(
    query(collection(db, name), where(field, '>', new Timestamp(Math.max(0, latest - LOOK_BACK), 0))),
    (news) => {
      const here = new Map(follower.rows.map((row) => [row.id, row]))
      const records = news.docChanges().flatMap(({ type, doc: one }) => {
        if (type === 'removed' || one.metadata.hasPendingWrites) return []
        const record = { ...one.data(), id: one.id } as One
        const old = here.get(one.id)
        return !old || _soGiaTri(stampOf(record), stampOf(old)) > 0 ? [record] : []
      })
      if (records.length) follower.written(records)
    },
    failed(name),
  )
  followers.set(name, { ...follower, stop })
}

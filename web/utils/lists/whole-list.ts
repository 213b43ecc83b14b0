// A large collection as a list that follows the store. The SDK would store each document on the device first, a
// millisecond apiece and more on phones; this reads them straight from the server, the newest first, and then only what
// the server notes as changed. The collection stands in `followedNames`.
import { changeLogPath, EVERYTHING } from '#records/catalogs'
import type { FollowedName } from '#records/followed-names'
import {
  collection,
  db,
  doc,
  type FirestoreError,
  hook,
  limit,
  onSnapshot,
  orderBy,
  query,
  type QuerySnapshot,
} from '#utils/db'
import { whenIdle } from '#utils/page/idle'
import { keptCollection } from './kept-collection'
import { plainChange } from '#utils/documents/plain-change'
import { isRefused, readDocuments, readInPieces, readWhole } from './whole-collection'

/** Documents in one answer: a phone takes a few of them in a tenth of a second. */
const PIECE = 1000
const FIRST = 200
/** More changes at once, and the whole is read again. */
const MOST_CHANGES = 100
/** Documents written here that are followed one by one, so that they are seen at once. */
const MOST_OWN = 50
/** After the last change, ms. */
const COPIED = 2000

interface Options<Row> {
  /** The page's list. It is refilled, so that everybody who holds it sees the new rows. */
  rows: Row[]
  /** What is read, together, each by fields that have a value; the same document may come several times. */
  parts: readonly (readonly (readonly [field: string, operator: '==', value: string | boolean])[])[]
  /** Begins with the largest values of this field. */
  newest: string
  /** `complete`: the server has answered all of it. */
  changed: (complete: boolean) => void
  failed: (error: unknown, isRefused: boolean) => void
  /** Begins with the device's copy, which also serves without a network. Only for what everybody here may read whole. */
  kept?: boolean
}

/** Answers the way to stop it. */
export function wholeList<Row extends { id: string }>(
  name: FollowedName,
  { rows, parts, newest, changed, failed, kept }: Options<Row>,
) {
  const all = collection(db, name)
  const device = kept ? keptCollection<Row>(name) : undefined
  let stored = new Map<string, Row>()
  let complete = false
  let stopped = false
  /** Who may not read them any more sees nothing of the device's copy either. */
  let closed = false
  /** Of the read under way: an older one gives up. */
  let run = 0
  /** The last whole read failed, and with it perhaps news of the log. */
  let behind = false
  /** Known from after the read under way began: what it brings of them may be older. */
  const fresh = new Set<string>()
  const own = new Map<string, () => void>()
  /** Written here and not answered yet. The SDK shows no change of a document that the device does not hold. */
  const unsent = new Map<string, ReturnType<typeof plainChange>>()

  const tell = () => {
    if (stopped) return
    rows.length = 0
    if (!closed) for (const row of stored.values()) rows.push(row)
    changed(complete)
  }
  /** Whoever may see only some of them hears of the others' changes, too. */
  const fits = (data: object) =>
    parts.some((part) => part.every(([field, , value]) => (data as Record<string, unknown>)[field] === value))
  /** What has changed on an open page must not look unchanged on the next one that has no network. */
  let copying: ReturnType<typeof setTimeout> | undefined
  const copyLater = () => {
    clearTimeout(copying)
    if (device && !stopped) copying = setTimeout(() => void device.stored().catch(() => {}), COPIED)
  }
  const put = (id: string, data: object | undefined) => {
    copyLater()
    fresh.add(id)
    if (data && fits(data)) stored.set(id, { ...data, id } as Row)
    else stored.delete(id)
  }

  /** The row as it is with what was written here; nothing for one that was deleted or is not in the list. */
  function changedHere(id: string) {
    const row = stored.get(id)
    const change = unsent.get(id)
    return row && change !== null ? { ...row, ...change } : undefined
  }

  const newestFirst = { orderBy: [{ field: { fieldPath: newest }, direction: 'DESCENDING' }], limit: FIRST }
  /** What the device has, else the newest; the log is asked for meanwhile. */
  async function readFirst() {
    const copy = await device?.kept()
    const found = copy?.length
      ? copy.map((row) => ({ ...row })) // the page may change its rows
      : (await Promise.all(parts.map((part) => readWhole(all, part, newestFirst))))
          .flat()
          .map(({ id, data }) => ({ ...data, id }) as Row)
    for (const row of found) if (!fresh.has(row.id)) stored.set(row.id, row)
    if (!complete) tell()
  }
  let first: Promise<void> | undefined = readFirst()
  // Without a network the log is silent, and the whole read, which tells of what fails, does not begin.
  first.catch((error) => {
    first = undefined
    if (!known && !stopped) failed(error, isRefused(error))
  })

  async function readAll() {
    const mine = ++run
    behind = false
    fresh.clear()
    const found = new Map<string, Row>()
    const take = (into: Map<string, Row>) => (piece: { id: string; data: object }[]) => {
      if (mine !== run) throw new Error('Another read has begun.')
      for (const { id, data } of piece) if (!fresh.has(id)) into.set(id, { ...data, id } as Row)
    }
    try {
      if (!complete) {
        await (first ??= readFirst())
        if (!device) await whenIdle(1000)
      }
      // Fails also while something written here has not been sent.
      const copy = await device?.stored().then(
        (rows) => rows ?? device.kept(),
        () => undefined,
      )
      if (copy) take(found)(copy.map((row) => ({ id: row.id, data: row })))
      else
        for (const part of parts)
          await readInPieces(all, part, PIECE, async (piece) => {
            take(found)(piece)
            await whenIdle(500)
          })
      if (mine !== run) return
      for (const id of fresh) if (stored.has(id)) found.set(id, stored.get(id)!)
      stored = found
      complete = true
      tell()
    } catch (error) {
      first = undefined
      if (mine !== run || stopped) return
      behind = !isRefused(error)
      failed(error, !behind)
    }
  }

  /** Who asked last for a document: answers overtake each other. */
  const asked = new Map<string, object>()
  /** One that may not be read any more leaves the list like one that was deleted. */
  async function readAgain(ids: string[]) {
    for (const id of ids) asked.set(id, ids)
    const refs = ids.map((id) => doc(all, id))
    const one = (ref: (typeof refs)[number]) =>
      readDocuments<object>([ref]).catch((error) => {
        if (isRefused(error)) return [undefined]
        throw error
      })
    try {
      const found = await readDocuments<object>(refs).catch(async () => (await Promise.all(refs.map(one))).flat())
      for (const [at, id] of ids.entries()) {
        if (asked.get(id) !== ids) continue
        asked.delete(id)
        if (!own.has(id)) put(id, found[at])
      }
      tell()
    } catch {
      void readAll() // the network was away for a moment
    }
  }

  /** One by one, so that what is written here is seen at once. */
  function follow(id: string) {
    if (stopped || own.has(id) || own.size >= MOST_OWN) return
    own.set(id, () => {})
    const stop = onSnapshot(
      doc(all, id),
      { includeMetadataChanges: true }, // else nobody says that a deletion has arrived
      (found) => {
        const { fromCache, hasPendingWrites } = found.metadata
        // What the device holds may be older than the list, or nothing.
        if (fromCache && !hasPendingWrites) return
        if (!hasPendingWrites) unsent.delete(id)
        put(id, found.data({ serverTimestamps: 'estimate' }))
        tell()
      },
      () => {
        own.delete(id)
        // Whose the document is says the document: a new one may be read only once it is stored, and then the log tells.
        if (unsent.has(id)) return
        put(id, undefined)
        tell()
      },
    )
    own.set(id, stop)
  }

  // The first answer only says where the log stands.
  let known: Set<string> | undefined
  const log = query(collection(db, changeLogPath(name)), orderBy('at', 'desc'), limit(MOST_CHANGES))
  const noted = ({ docs, metadata }: QuerySnapshot) => {
    if (metadata.fromCache) return
    const before = known
    known = new Set(docs.map(({ id }) => id))
    if (!before || behind) return void readAll()
    const news = docs.filter(({ id }) => !before.has(id)).map((one) => String(one.get('id')))
    // Nothing known is left: more has changed than the log shows, also after weeks without a network.
    if (news.includes(EVERYTHING) || (news.length && news.length === docs.length)) void readAll()
    else if (news.length) void readAgain([...new Set(news)].filter((id) => !own.has(id)))
  }
  const stopLog = onSnapshot(log, { includeMetadataChanges: true }, noted, (error: FirestoreError) => {
    const isClosed = error.code === 'permission-denied'
    if (device && isClosed) {
      closed = true
      rows.length = 0
      void device.forget()
    }
    failed(error, isClosed)
  })

  const removeHook = hook({
    write({ ref }) {
      if (ref.parent.path === all.path) follow(ref.id)
    },
    around(call, next) {
      const outcome = next()
      const mine = call.writes.filter(({ ref }) => ref.parent.path === all.path)
      // A transaction is stored or refused at once, and needs the network.
      if (call.kind !== 'save' || call.name === 'runTransaction' || !mine.length) return outcome
      const ids = [...new Set(mine.map(({ ref }) => ref.id))]
      for (const write of mine) {
        const { id } = write.ref
        const change = plainChange(write)
        unsent.set(id, change && { ...unsent.get(id), ...change })
        if (stored.has(id)) put(id, changedHere(id))
      }
      tell()
      const settled = () => ids.forEach((id) => unsent.delete(id))
      ;(outcome as Promise<unknown>).then(settled, () => {
        settled()
        void readAgain(ids)
      })
      return outcome
    },
  })

  return () => {
    stopped = true
    run++
    clearTimeout(copying)
    stopLog()
    removeHook()
    for (const stop of own.values()) stop()
  }
}

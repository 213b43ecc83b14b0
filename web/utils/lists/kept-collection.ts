// A collection with a copy on the device: what the device knows is there at once, and of the server's answer comes only
// what has changed since. What is written here lies over the rows until a reading has brought it. The collection stands in
// `followedNames` or `catalogNames`.
import { type CatalogName, isCatalog } from '#records/catalogs'
import type { FollowedName } from '#records/followed-names'
import { catalogPlace, changeCopy, claimCopies, copyOwner, dropCopy, readCopy } from './catalog-store'
import { readParts } from './copy-parts'
import type { Copy, Held } from './read-and-keep'
import { askStamps, isYoung, listenToStamps, whenStamped, youngStamps } from './stamps'
import { db, addHook, type Write } from '#utils/db'
import { noAnswerError } from '#utils/network'
import { whileIdle } from '#utils/page/idle'
import { plainChange } from '#utils/documents/plain-change'
import { mapInSlices } from '#utils/page/slices'
import { parseStored } from '#utils/documents/stored-json'
import { allSent, type AnyOf } from './whole-collection'

interface Row {
  id: string
}
/** Comes when there is something to read or to keep: a page whose lists lie on the device begins without it. */
export const readAndKeep = () => import('./read-and-keep')

/** A weak network must not hold up a page whose catalogs lie on the device, ms. */
const TIMEOUT_MS = 5000
const lateAt = (time: number) =>
  new Promise<never>((_, fail) => setTimeout(() => fail(noAnswerError()), time - Date.now()))

/** For one list: each says by itself whether it shows what is known here. */
export interface KeptCollection<One extends Row> {
  /** What is known here, with what was written here; none where the device keeps nothing. */
  kept: () => Promise<One[]>
  /**
   * As the server has it now; nothing when that is what `kept` answers. Fails when the server does not answer, and while
   * it lacks what was written here.
   */
  stored: () => Promise<One[] | undefined>
  /**
   * Of a catalog, for whoever asks: with what was written here, and with what has changed anywhere, of which the server is
   * asked once a minute. Where it does not answer, as it is known here; fails where that is nothing. After `lifetime`, ms, the
   * whole is read again.
   */
  latest: (lifetime: number) => Promise<One[]>
  /**
   * Calls when something has changed anywhere; answers the way to stop it. `written`: when something is written here, which
   * `kept` knows at once.
   */
  follow: (changed: () => void, written?: () => void) => () => void
  forget: () => Promise<void>
}

/** What was written here to one document. It lies over its row until a reading has brought what the server made of it. */
interface Own {
  change: ReturnType<typeof plainChange>
  /** Which write of this page it was; 0: of an earlier page. */
  turn: number
  /** The server has not answered yet. */
  waits: boolean
}
interface Hearer {
  changed: () => void
  written?: () => void
}
interface Collection {
  name: FollowedName | CatalogName
  /** For somebody who may not read all. */
  part?: AnyOf
  /** Where its copy lies on the device. */
  place: string
  hearers: Set<Hearer>
  /** Of who is signed in. */
  rows?: ReturnType<typeof rowsOf<any>>
}
/** By their places. */
const collections = new Map<string, Collection>()

/** Another account finds nothing of the one before, also not what that one's readings bring late. */
function rowsNow<One extends Row>(of: Collection): ReturnType<typeof rowsOf<One>> {
  const owner = copyOwner()
  if (of.rows?.owner !== owner) of.rows = rowsOf<One>(of, owner)
  return of.rows
}

addHook({
  around(call, next) {
    const outcome = next()
    if (call.kind !== 'save') return outcome
    const note = () =>
      [...collections.values()].flatMap((one) => {
        const mine = call.writes.filter(({ ref }) => ref.parent.path === one.name)
        return mine.length ? rowsNow(one).wrote(mine) : []
      })
    // A transaction is stored or refused at once, and has its writes only then.
    const ends = call.name === 'runTransaction' ? [] : note()
    const end = (stored: boolean) => (ends.length || !stored ? ends : note()).forEach((one) => one(stored))
    ;(outcome as Promise<unknown>).then(
      () => end(true),
      () => end(false),
    )
    return outcome
  },
})

/** Another number whenever the rows of a collection are others. */
let versions = 0

/** The rows of one account on this page: who changes one has changed it for everybody until it is read again. */
function rowsOf<One extends Row>({ name, part, place, hearers }: Collection, owner: string) {
  const unsent = `${place}/unsent`
  let isForgotten = false
  let lifetime: number | undefined
  /** What the rows are as of. */
  let mark: Pick<Copy, 'v' | 't'> | undefined
  let rows = new Map<string, One>()
  let version = ++versions
  const own = new Map<string, Own>()
  /** Who reads meanwhile has read an old state. */
  let writes = 0
  /** To be read again whatever has changed: written here, or refused late, when the page's rows may still show it. */
  const doubtful = new Set<string>()

  const notKept = (error: unknown) => console.warn(`[${name}] bản trên máy:`, error)

  async function open() {
    await claimCopies(owner)
    const [held, before] = await Promise.all([readParts<Held>(place, ({ pieces }) => pieces), readCopy(unsent)])
    for (const [id, change] of Object.entries(parseStored<Record<string, Own['change']>>(db, before ?? '{}')))
      if (!own.has(id)) own.set(id, { change, turn: 0, waits: true })
    // What an earlier build has left of a catalog: a garden without a network needs it.
    const former = isCatalog(name) && !held ? await readParts<Held>(name) : undefined
    const rowFrom = (row: any): One => (former ? { ...row.d, id: row.i } : row)
    const copy = held ?? former
    if (copy?.t === undefined || !copy.pieces.length) return // an empty list is read at once
    const all = new Map<string, One>()
    await mapInSlices(copy.pieces, (piece) => {
      for (const row of parseStored<object[]>(db, piece.text).map(rowFrom)) all.set(row.id, row)
      piece.text = '' // of ten years they take more room than the rows
    })
    rows = all
    version = ++versions
    // Without a network it serves; with one the whole is read, for no change goes into a copy of that build.
    mark = { v: copy.v ?? '', t: former ? 0 : copy.t }
  }
  let opening: Promise<void> | undefined
  const opened = () => (opening ??= open().catch(notKept)) // the server has it

  /** On the device, too: other tabs keep theirs in the same place. */
  const keepOwn = (ids: readonly string[]) =>
    void changeCopy(unsent, (text) => {
      const all = JSON.parse(text ?? '{}') as Record<string, Own['change']>
      for (const id of ids)
        if (own.has(id)) all[id] = own.get(id)!.change
        else delete all[id]
      return Object.keys(all).length ? JSON.stringify(all) : undefined
    }).catch(notKept)
  function wrote(mine: Write[]) {
    const turn = ++writes
    for (const write of mine) {
      const { id } = write.ref
      const [row, before] = [rows.get(id), own.get(id)?.change]
      const change = plainChange(write, row || before ? { ...row, ...before } : undefined)
      own.set(id, { change: change && { ...before, ...change }, turn, waits: true })
    }
    const ids = mine.map(({ ref }) => ref.id)
    keepOwn(ids)
    for (const { written } of hearers) written?.()
    return (stored: boolean) => {
      for (const id of ids) {
        const one = own.get(id)
        if (one?.turn === turn && stored) one.waits = false
        else if (one?.turn === turn) own.delete(id)
        if (!stored) doubtful.add(id)
      }
      if (stored) return
      keepOwn(ids)
      for (const { changed } of hearers) changed()
    }
  }
  function known() {
    if (!own.size) return [...rows.values()]
    const now = new Map(rows)
    for (const [id, { change }] of own)
      if (change) now.set(id, { ...now.get(id), ...change, id } as One)
      else now.delete(id)
    return [...now.values()]
  }

  let saving = Promise.resolve()
  /**
   * When the browser has nothing else to do. What could not be written leaves the copy as old as it was: the next page reads on
   * from there.
   */
  function keepLater(write: () => Promise<void>) {
    saving = saving.then(() => whileIdle(1000, () => (isForgotten ? undefined : write()))).catch(notKept)
  }

  async function readAll(stamp: string) {
    const { readCatalog, readLongList } = await readAndKeep()
    const read = isCatalog(name) ? readCatalog<One> : readLongList<One>
    const { v, t, found, now, keep } = await read({ name, part, place, owner }, stamp)
    // An empty catalog is taken for a fault, unless this page itself has deleted every row.
    if (isCatalog(name) && !found.size && [...rows.keys()].some((id) => !own.has(id))) return
    rows = found
    doubtful.clear()
    version = ++versions
    mark = { v, t }
    keepLater(keep)
    if (v !== now) await readSince(now) // an earlier page had begun
  }

  async function stampsNow() {
    const young = youngStamps()
    const asked = young ?? askStamps()
    await opened()
    if (!mark) {
      readAndKeep().catch(() => {}) // comes while the server answers
      // Where all rows are yet to be read, they are as new as any stamp from before: a first visit waits for no other one.
      return asked.stamps
    }
    // An empty one may have got its first rows.
    if (isCatalog(name) && rows.size) return Promise.race([asked.stamps, lateAt(asked.at + TIMEOUT_MS)])
    return (young ? askStamps() : asked).stamps
  }

  async function readOnce() {
    const last = writes
    const known = await stampsNow()
    const waits = () => [...own.values()].some((one) => one.waits)
    // A weak phone takes seconds until the SDK can say this: nobody waits for it where nothing was written.
    if (waits())
      await allSent().catch((error) => {
        if (waits()) throw error // else only writes to other collections wait
      })
    const mine = [...own].filter(([, { turn }]) => turn <= last)
    for (const [id] of mine) doubtful.add(id)
    await readSince(known[name] ?? '')
    const read = mine.flatMap(([id, one]) => (own.get(id) === one && own.delete(id) ? [id] : []))
    if (!read.length) return
    version = ++versions
    keepLater(async () => keepOwn(read)) // behind the rows: a page that is closed before leaves one of both
  }

  async function readSince(stamp: string) {
    const again = [...doubtful]
    if (!mark || !isYoung(mark, lifetime)) return readAll(stamp)
    const { v, t } = mark
    if (v === stamp && !again.length) return
    const { readChanges, writeChanges } = await readAndKeep()
    const changed = await readChanges<One>(name, v, stamp, again)
    if (!changed) return readAll(stamp)
    for (const [id, row] of changed)
      if (row) rows.set(id, { ...row }) // the page may change it
      else rows.delete(id)
    for (const id of again) doubtful.delete(id)
    version = ++versions
    mark = { v: stamp, t }
    keepLater(() => writeChanges({ place, owner }, v, stamp, changed))
  }

  async function read() {
    listenToStamps()
    for (let turn = 1, before = -1; writes !== before && turn < 4; turn++) {
      before = writes
      await readOnce()
    }
  }

  let reading: Promise<void> | undefined
  let next: Promise<void> | undefined
  const begin = () => (reading = read().finally(() => (reading = undefined)))
  /** One that began before it was asked for may miss what was stored in between. */
  const readNow = () =>
    reading
      ? (next ??= reading
          .catch(() => {})
          .then(() => {
            next = undefined
            return begin()
          }))
      : begin()

  return {
    owner,
    opened,
    readNow,
    wrote,
    known,
    stored: () => [...rows.values()],
    version: () => version,
    isOlderThan: (stamp: string) => !!mark && mark.v !== stamp,
    async latest(time: number) {
      lifetime = time
      await readNow().catch((error) => {
        if (!mark) throw error
      })
      return known()
    },
    async forget() {
      isForgotten = true
      await Promise.all([dropCopy(place), dropCopy(unsent), isCatalog(name) && dropCopy(name)])
    },
  }
}

/** `part`: for somebody who may not read all. */
export function keptCollection<One extends Row>(name: FollowedName | CatalogName, part?: AnyOf): KeptCollection<One> {
  const place = part ? `${name}/${JSON.stringify(part)}` : isCatalog(name) ? catalogPlace(name) : name
  const one = collections.get(place) ?? { name, part, place, hearers: new Set() }
  collections.set(place, one)
  const now = () => rowsNow<One>(one)
  let shown = 0
  return {
    async kept() {
      const { opened, known, version } = now()
      await opened()
      shown = version()
      return known()
    },
    async stored() {
      const { readNow, stored, version } = now()
      await readNow()
      if (shown === version()) return undefined
      shown = version()
      return stored()
    },
    latest: (lifetime) => now().latest(lifetime),
    follow(changed, written) {
      const mine = { changed, written }
      one.hearers.add(mine)
      const stop = whenStamped(name, (stamp) => now().isOlderThan(stamp) && changed())
      return () => {
        one.hearers.delete(mine)
        stop()
      }
    },
    forget() {
      const before = now()
      one.rows = undefined
      return before.forget()
    },
  }
}

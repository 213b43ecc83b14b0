// A collection with a copy on the device: what the device knows is there at once, and of the server's answer comes only
// what has changed since. One document says for all collections when each has changed last, and a log says what. The copy
// lies in pieces, so that no long list is read or written in one go. The collection stands in `followedNames`.
import { versionsPath } from '#records/catalogs'
import type { FollowedName } from '#records/followed-names'
import { auth } from '#utils/server/backend'
import { changeCopy, claimCopies, dropCopy, readCopy } from './catalog-store'
import { changedBetween } from './change-log'
import { newPieceKey, type CopyPiece, readParts, writeParts } from './copy-parts'
import { collection, db, doc, addHook, onSnapshot, type Write } from '#utils/db'
import { whenIdle } from '#utils/page/idle'
import { plainChange } from '#utils/documents/plain-change'
import { mapInSlices } from '#utils/page/slices'
import { parseStored } from '#utils/documents/stored-json'
import { allSent, type AnyOf, isRefused, readDocuments, readInPieces } from './whole-collection'

/** Characters: a phone parses them in 10 ms. */
const PIECE_LENGTH = 60_000
/** Documents in one answer of the server, which must arrive in time on a slow network. Short ones come by more. */
const answerAfter = (before?: { data: object }) => (before && JSON.stringify(before.data).length < 2000 ? 1000 : 250)
/** After so long the whole is read again, ms; the server keeps its log for a month. */
const MAX_AGE_MS = 7 * 24 * 3_600_000

interface Row {
  id: string
}
interface Copy {
  /** The server's stamp before the rows were read; empty for a collection that has never changed. */
  v: string
  /** Time of the last whole reading. */
  t: number
  /** JSON of the rows in the order of their ids, and the first id of each piece. */
  pieces: (CopyPiece & { from: string })[]
}
/** On the device: perhaps nothing whole yet, and what has arrived of a whole reading. */
interface Held extends Partial<Pick<Copy, 'v' | 't'>> {
  pieces: Copy['pieces']
  next?: Copy
}
const isWhole = (held: Held): held is Held & Copy => held.t !== undefined
const lastKey = (copy?: Copy) => copy?.pieces.at(-1)?.key
/** Old ones are read again. */
const isYoung = ({ t }: Pick<Copy, 't'>) => t <= Date.now() && Date.now() - t < MAX_AGE_MS
/** Without a row: it has been deleted. */
export type Changed<One extends Row> = ReadonlyMap<string, One | undefined>

const account = () => auth.currentUser?.uid ?? ''
const byId = (one: Row, other: Row) => (one.id < other.id ? -1 : 1)

// ---- the server's stamps

type Stamps = Record<string, string>
let together: Promise<Stamps> | undefined
let latest: { at: number; known: Stamps } | undefined
/** With older ones the next reading would find too much that has changed, ms. */
const YOUNG_MS = 60_000
/** What is asked for in one turn is one question. */
function stamps() {
  together ??= Promise.resolve().then(async () => {
    together = undefined
    const at = Date.now()
    const known = (await readDocuments<Stamps>([doc(db, versionsPath)]))[0] ?? {}
    latest = { at, known }
    return known
  })
  return together
}

const followers = new Map<string, Set<(stamp: string) => void>>()
let stopStamps: (() => void) | undefined
/** One listener for all lists of the page. The SDK ends it when it fails: the next reading begins another. */
function listen() {
  if (stopStamps || ![...followers.values()].some(({ size }) => size)) return
  stopStamps = onSnapshot(
    doc(db, versionsPath),
    (found) => {
      if (found.metadata.fromCache) return
      const stamp = (found.data() ?? {}) as Record<string, string>
      for (const [name, those] of followers) for (const hears of those) hears(stamp[name] ?? '')
    },
    () => (stopStamps = undefined),
  )
}
function whenStamped(name: string, told: (stamp: string) => void) {
  const mine = followers.get(name) ?? new Set()
  followers.set(name, mine.add(told))
  listen()
  return () => {
    mine.delete(told)
    if ([...followers.values()].some(({ size }) => size)) return
    stopStamps?.()
    stopStamps = undefined
  }
}

// ---- the copy

const newPiece = (from: string, text: string) => ({ from, key: newPieceKey(), text })

async function piecesOf(rows: readonly Row[]) {
  const pieces: { from: string; rows: string[]; size: number }[] = []
  await mapInSlices([...rows].sort(byId), (row) => {
    const text = JSON.stringify(row)
    let last = pieces.at(-1)
    if (!last || last.size > PIECE_LENGTH) pieces.push((last = { from: row.id, rows: [], size: 0 }))
    last.rows.push(text)
    last.size += text.length
  })
  return pieces.map((piece) => newPiece(piece.from, `[${piece.rows.join()}]`))
}

/** The pieces in which these rows stand or belong, each with what it gets. */
function touched(pieces: Copy['pieces'], changed: Changed<Row>) {
  const places = new Map<Copy['pieces'][number], Row[]>()
  for (const [id, row] of pieces.length ? changed : []) {
    let at = pieces.length - 1
    while (at > 0 && pieces[at]!.from > id) at--
    const piece = pieces[at]!
    places.set(piece, [...(places.get(piece) ?? []), ...(row ? [row] : [])])
  }
  return places
}

/** The pieces in which nothing has changed stay as they are, also without their texts. */
function patched(pieces: Copy['pieces'], changed: Changed<Row>) {
  if (!pieces.length) return piecesOf([...changed.values()].filter((row) => !!row))
  const places = touched(pieces, changed)
  return mapInSlices(pieces, (piece) => {
    const news = places.get(piece)
    if (!news) return piece
    const rows = (JSON.parse(piece.text) as Row[]).filter(({ id }) => !changed.has(id))
    return newPiece(piece.from, JSON.stringify([...rows, ...news].sort(byId)))
  })
}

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
type Ended = (stored: boolean) => void
interface Known {
  path: string
  forList: () => KeptCollection<any>
  wrote: (writes: Write[]) => Ended
}
/** By their places on the device. */
const collections = new Map<string, Known>()

addHook({
  around(call, next) {
    const outcome = next()
    if (call.kind !== 'save') return outcome
    const note = () =>
      [...collections.values()].flatMap(({ path, wrote }) => {
        const mine = call.writes.filter(({ ref }) => ref.parent.path === path)
        return mine.length ? wrote(mine) : []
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

/**
 * The rows are one for the whole page: who changes one has changed it for everybody until it is read again. `part`: for
 * somebody who may not read all.
 */
export function keptCollection<One extends Row>(name: FollowedName, part?: AnyOf): KeptCollection<One> {
  const place = part ? `${name}/${JSON.stringify(part)}` : name
  const there = collections.get(place)
  if (there) return there.forList()
  const written = `${place}/unsent`
  let owner: string | undefined
  let opening: Promise<void> | undefined
  /** What the rows are as of. */
  let mark: Pick<Copy, 'v' | 't'> | undefined
  let rows = new Map<string, One>()
  /** Stamp of the copy on the device, and what that lacks: single rows, or all of them. Its texts would fill the memory. */
  let copied: string | undefined
  let lacks: { whole?: Copy['pieces']; changed: Map<string, One | undefined> } = { changed: new Map() }
  /** Of a whole reading that has not ended, perhaps on an earlier page: the next one goes on behind it. */
  let arrived: Copy | undefined
  /** Its last piece on the device. */
  let arrivedTo: string | undefined
  /** Another number once `rows` are others. */
  let version = 0
  const own = new Map<string, Own>()
  /** Who reads meanwhile has read an old state. */
  let writes = 0
  /** Refused late: the page's rows may still show it. */
  const doubtful = new Set<string>()
  const hearers = new Set<{ changed: () => void; written?: () => void }>()

  async function open() {
    const mine = account()
    if (owner !== undefined && owner !== mine) own.clear()
    owner = mine
    rows.clear()
    version++
    mark = copied = arrived = undefined
    lacks = { changed: new Map() } // of another account
    await claimCopies(mine)
    const [held, before] = await Promise.all([readParts<Held>(place), readCopy(written)])
    const found = await mapInSlices(held?.pieces ?? [], (piece) => {
      const rows = parseStored<One[]>(db, piece.text)
      piece.text = '' // of ten years they take more room than the rows
      return rows
    }).catch(() => {})
    if (mine !== owner) return
    for (const [id, change] of Object.entries(parseStored<Record<string, Own['change']>>(db, before ?? '{}')))
      if (!own.has(id)) own.set(id, { change, turn: 0, waits: true })
    if (!held?.pieces || !found) return // or written by another version
    arrived = held.next
    arrivedTo = lastKey(arrived)
    if (!isWhole(held) || !held.pieces.length) return // an empty list is read at once
    const all = new Map<string, One>()
    await mapInSlices(found, (piece) => piece.forEach((row) => all.set(row.id, row)))
    if (mine !== owner) return
    rows = all
    mark = { v: held.v, t: held.t }
    copied = held.v
  }
  /** Another account finds nothing of the one before. */
  const opened = () => (owner === account() && opening ? opening : (opening = open()))

  /** On the device, too: other tabs keep theirs in the same place. */
  const keepOwn = (ids: readonly string[]) =>
    changeCopy(written, (text) => {
      const all = JSON.parse(text ?? '{}') as Record<string, Own['change']>
      for (const id of ids)
        if (own.has(id)) all[id] = own.get(id)!.change
        else delete all[id]
      return Object.keys(all).length ? JSON.stringify(all) : undefined
    })
  function wrote(mine: Write[]): Ended {
    const turn = ++writes
    for (const write of mine) {
      const { id } = write.ref
      const [row, before] = [rows.get(id), own.get(id)?.change]
      const change = plainChange(write, row || before ? { ...row, ...before } : undefined)
      own.set(id, { change: change && { ...before, ...change }, turn, waits: true })
    }
    const ids = mine.map(({ ref }) => ref.id)
    void keepOwn(ids)
    for (const { written } of hearers) written?.()
    return (stored) => {
      for (const id of ids) {
        const one = own.get(id)
        if (one?.turn === turn && stored) one.waits = false
        else if (one?.turn === turn) own.delete(id)
        if (!stored) doubtful.add(id)
      }
      if (stored) return
      void keepOwn(ids)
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

  let saving: Promise<void> | undefined
  const keepLater = () => (saving ??= save())
  /** When the browser has nothing else to do. */
  async function save() {
    await whenIdle(1000)
    const [before, now, mine, { whole, changed }] = [copied, mark, account(), lacks]
    const since = (lacks = { changed: new Map() })
    let goesOn = true
    try {
      if (!now || mine !== owner) return
      copied = now.v
      if (whole) {
        const pieces = await patched(whole, changed)
        if (mine !== account()) return
        await claimCopies(mine)
        await writeParts<Held>(place, () => ({ ...now, pieces }))
      } else while (!(await patchCopy(before, now.v, changed, mine)));
    } catch (error) {
      console.warn(`[${name}] bản trên máy:`, error)
      if (lacks === since) {
        lacks = { whole, changed: new Map([...changed, ...since.changed]) } // goes with the next change
        copied = before
        goesOn = false
      }
    } finally {
      saving = undefined
      if (goesOn && (lacks.whole || lacks.changed.size)) void keepLater()
    }
  }

  /**
   * Other tabs write the same copy, and even under the same stamp their pieces are others: what lies there by now is read,
   * and patched only if it still lies there afterwards. False: once more.
   */
  async function patchCopy(before: string | undefined, v: string, changed: Changed<One>, mine: string) {
    if (mine !== account()) return true
    await claimCopies(mine)
    const held = await readParts<Held>(place, ({ pieces }) => [...touched(pieces, changed).keys()])
    if (!held || !isWhole(held) || before === undefined) return true
    // One from in between takes all that has changed since `before`, too.
    if (held.v !== before && (held.v < before || held.v >= v)) return true // another tab was faster
    const pieces = await patched(held.pieces, changed)
    const keys = held.pieces.map(({ key }) => key).join()
    let isSame = false
    await writeParts<Held>(place, (there) => {
      isSame = there?.v === held.v && there.pieces.map(({ key }) => key).join() === keys
      return isSame ? { v, t: held.t, pieces } : undefined
    })
    return isSame
  }

  let keeping: Promise<void> | undefined
  async function keepArrived() {
    await whenIdle(1000)
    const [copy, mine, before] = [arrived, account(), arrivedTo]
    if (!copy || mine !== owner) return // or all of it has arrived
    await claimCopies(mine)
    const next = { ...copy, pieces: [...copy.pieces] }
    arrivedTo = lastKey(next)
    // Another tab that reads, too, keeps what it has.
    const isMine = (held?: Held) => copy === arrived && lastKey(held?.next) === before
    await writeParts<Held>(place, (held) => (isMine(held) ? { pieces: [], ...held, next } : undefined))
  }

  async function readAll(stamp: string) {
    const before = arrived && isYoung(arrived) ? arrived : undefined
    const goesOn = before && (before.v === stamp || (await changedBetween(name, before.v, stamp)))
    const held =
      goesOn && (await mapInSlices(before.pieces, ({ text }) => parseStored<One[]>(db, text)).catch(() => {}))
    const copy: Copy = (arrived = held ? before! : { v: stamp, t: Date.now(), pieces: [] })
    const found = (held || []).flat()
    const last = found.at(-1)
    await readInPieces<Omit<One, 'id'>>(
      collection(db, name),
      part ?? [],
      answerAfter,
      async (piece) => {
        const news = piece.map(({ id, data }) => ({ ...data, id }) as One)
        copy.pieces.push(...(await piecesOf(news))) // the page may change its rows
        found.push(...news)
        keeping ??= keepArrived()
          .catch(() => {}) // it is read again
          .finally(() => (keeping = undefined))
      },
      last && { id: last.id, data: last },
    )
    const now = new Map<string, One>()
    await mapInSlices(found, (row) => now.set(row.id, row))
    rows = now
    arrived = undefined
    doubtful.clear()
    version++
    lacks = { whole: copy.pieces, changed: new Map() }
    mark = { v: copy.v, t: copy.t }
    void keepLater()
    // What an earlier page has read may have changed since.
    if (copy.v !== stamp) await readSince(stamp)
  }

  async function readOnce() {
    const last = writes
    // Where all rows are yet to be read, they are as new as any stamp from before: a first visit waits for no other one.
    const before = latest && Date.now() - latest.at < YOUNG_MS ? latest.known : undefined
    const asOf = before ? opened().then(() => (mark || arrived ? stamps() : before)) : stamps()
    const [known] = await Promise.all([asOf, opened()])
    const waits = () => [...own.values()].some((one) => one.waits)
    // A weak phone takes seconds until the SDK can say this: nobody waits for it where nothing was written.
    const isSent =
      !waits() ||
      (await allSent().then(
        () => true,
        () => false, // perhaps only writes to other collections
      ))
    const mine = [...own].filter(([, { turn, waits }]) => turn <= last && (isSent || !waits))
    if (!isSent && waits()) throw new Error('Chưa gửi hết lên máy chủ')
    await readSince((mine.length ? await stamps() : known)[name] ?? '') // what was sent meanwhile has changed the stamp
    const read = mine.flatMap(([id, one]) => (own.get(id) === one && own.delete(id) ? [id] : []))
    if (!read.length) return
    version++
    void keepOwn(read)
  }

  async function readSince(stamp: string) {
    const since = mark && isYoung(mark) ? mark : undefined
    const again = [...doubtful]
    if (since?.v === stamp && !again.length) return
    const news = since?.v === stamp ? [] : since && (await changedBetween(name, since.v, stamp))
    if (!news) return readAll(stamp)
    const ids = [...new Set([...news, ...again])]
    const all = collection(db, name)
    const found = await readDocuments<Omit<One, 'id'>>(ids.map((id) => doc(all, id))).catch((error) => {
      if (!isRefused(error)) throw error
    })
    if (!found) return readAll(stamp) // one of them is closed to this person by now
    for (const [at, id] of ids.entries()) {
      const row = found[at] && ({ ...found[at], id } as One)
      if (row) rows.set(id, row)
      else rows.delete(id)
      lacks.changed.set(id, row && { ...row })
    }
    for (const id of again) doubtful.delete(id)
    version++
    mark = { v: stamp, t: since!.t }
    void keepLater()
  }

  async function read() {
    listen()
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

  function forList(): KeptCollection<One> {
    let shown = -1
    return {
      async kept() {
        await opened()
        shown = version
        return known()
      },
      async stored() {
        await readNow()
        if (shown === version) return undefined
        shown = version
        return [...rows.values()]
      },
      follow(changed, written) {
        const mine = { changed, written }
        hearers.add(mine)
        const stop = whenStamped(name, (stamp) => mark && stamp !== mark.v && changed())
        return () => {
          hearers.delete(mine)
          stop()
        }
      },
      async forget() {
        opening = undefined
        own.clear()
        doubtful.clear()
        await Promise.all([dropCopy(place), dropCopy(written)])
      },
    }
  }
  collections.set(place, { path: name, forList, wrote })
  return forList()
}

// A list of records that follows the store. The page's own writes come back at once, also offline; changes made
// elsewhere wait while somebody works in the list, and are offered.
import {
  addHook,
  isWhole,
  onSnapshot,
  type DocumentData,
  type FirestoreError,
  type Query,
  type QuerySnapshot,
} from '#utils/db'

export interface LiveList {
  /** Changes from elsewhere wait: show `updateBanner(list)` from `components/page/update-banner`. */
  waiting: boolean
  /** False before the first answer: the list is not known yet, which is not the same as empty. */
  loaded: boolean
  /** The rows come from the device: the server has not answered (yet). */
  fromCache: boolean
  /** The rows can be counted: without the server's answer the device may have only some of them, and none tells nothing. */
  known: boolean
  /** False after an error or `stop()`: the rows stay, start a new list to go on. */
  live: boolean
  /** Settles with the first answer, or with the error that came in its place. */
  ready: Promise<void>
  /** Rows behind those of the query, which its owner reads and follows. `news`: as they are after a change. */
  extend: (older: readonly (readonly [path: string, row: { id: string }])[], news?: boolean) => void
  /** Takes the waiting changes in: for the banner's button, and when a form has been closed. */
  apply: () => void
  stop: () => void
}

/**
 * A record with what waits on this device (`utils/offline/outbox`), or the whole record where only the device has it;
 * null where it is to be deleted.
 */
type Waiting = (stored: any) => { id: string } | undefined | null
const kinds = new Map<string, ReadonlyMap<string, Waiting>>()
let waiting: ReadonlyMap<string, Waiting> = new Map()
const refills = new Set<() => void>()
const over = (laid: ReturnType<Waiting>, stored: unknown, lay: Waiting) =>
  laid === null ? null : (lay(laid ?? stored) ?? laid)
/** By path: until it has arrived, all lists show it as if it were stored. `next`: all of this kind. */
export function showWaiting(kind: string, next: ReadonlyMap<string, Waiting>) {
  if (!next.size && !kinds.get(kind)?.size) return
  kinds.set(kind, next)
  const all = new Map<string, Waiting>()
  for (const [path, lay] of [...kinds.values()].flatMap((one) => [...one])) {
    const before = all.get(path) // entries of another kind may wait for the same record
    all.set(path, before ? (stored) => over(before(stored), stored, lay) : lay)
  }
  waiting = all
  for (const refill of refills) refill()
}
/** Does anything wait? Else lists of thousands need not be looked through for it. */
export const holdsAny = () => waiting.size > 0

/** The same for rows that somebody has read himself. `takes`: which of the records that only this device has. */
export function withWaiting<Row extends { id: string }>(
  rows: readonly (readonly [path: string, row: Row])[],
  takes: (row: Row, path: string) => boolean,
): Row[] {
  const now = rows.flatMap(([path, row]) => {
    const laid = waiting.get(path)?.(row) as Row | undefined | null
    return laid === null ? [] : (laid ?? row)
  })
  if (!waiting.size) return now
  const known = new Set(rows.map(([path]) => path))
  const own = [...waiting].flatMap(([path, lay]) => {
    const row = known.has(path) ? undefined : (lay(undefined) as Row | undefined | null)
    return row && takes(row, path) ? [row] : []
  })
  return [...now, ...own]
}

interface Options<Row> {
  /** The page's list. It is refilled, so that everybody who holds it sees the new rows. */
  rows: Row[]
  /** Leaves records out that the query cannot, as a rule the deleted ones. */
  keep?: (row: Row) => boolean
  /** Does a record that only this device has belong into the list? Without it none does. */
  takes?: (row: Row, path: string) => boolean
  /** Without it the query's own order holds. */
  order?: (a: Row, b: Row) => number
  /** Is somebody typing in these rows, or in a form made from them? */
  busy?: () => boolean
  /** As a rule `redraw`. `elsewhere` tells that changes of other devices came in. */
  changed: (elsewhere: boolean) => void
  failed?: (error: FirestoreError) => void
}

export function liveList<Row extends { id: string }>(
  query: Query<DocumentData>,
  { rows, keep = () => true, takes = () => false, order, busy = () => false, changed, failed }: Options<Row>,
): LiveList {
  const stored = new Map<string, Row>() // by path, as the store has them now
  let places: string[] = []
  const behind = new Map<string, Row>()
  let extended = false
  let shown: [path: string, row: Row][] = []
  let answered = false
  // Written here and not yet confirmed. Own deletions and transactions come back without any mark of their own.
  const written = new Set<string>()
  const note = (path: string) => {
    if (written.size > 1000) written.clear()
    written.add(path)
  }
  const removeHook = addHook({ write: ({ ref }) => note(ref.path) })

  const fill = (next: typeof shown) => {
    shown = order ? next.sort(([, a], [, b]) => order(a, b)) : next
    rows.length = 0
    for (const row of withWaiting(shown, takes)) rows.push(row)
  }
  const refill = () => {
    fill(shown)
    changed(false)
  }
  refills.add(refill)
  const fillAll = () => {
    list.waiting = false
    const own = new Set(places)
    fill([
      ...places.flatMap((path): typeof shown => (stored.has(path) ? [[path, stored.get(path)!]] : [])),
      ...(extended ? [...behind].filter(([path]) => !own.has(path)) : []),
    ])
  }
  /** The rows stay as they are, but for these. */
  const fillOwn = (own: Set<string>) => {
    const before = new Set(shown.map(([path]) => path))
    const now = (path: string) => stored.get(path) ?? behind.get(path)
    const next = shown.map(([path, row]): [string, Row | undefined] => [path, own.has(path) ? now(path) : row])
    for (const path of own) if (!before.has(path)) next.push([path, now(path)])
    fill(next.filter((entry): entry is [string, Row] => !!entry[1]))
  }

  let stopped = false
  let settle = () => {}
  const end = () => {
    list.live = false
    removeHook()
    refills.delete(refill)
    settle()
  }
  const list: LiveList = {
    waiting: false,
    loaded: false,
    fromCache: true,
    known: false,
    live: true,
    ready: new Promise((done) => (settle = done)),
    extend(older, news = false) {
      if (stopped) return
      extended = true
      for (const [path, row] of older)
        if (keep(row as Row)) behind.set(path, row as Row)
        else behind.delete(path)
      const own = older.flatMap(([path]) => (written.has(path) ? path : []))
      if (news && busy()) {
        if (own.length) fillOwn(new Set(own))
        list.waiting ||= own.length < older.length
      } else fillAll()
      changed(news && own.length < older.length && !list.waiting)
    },
    apply() {
      if (stopped) return // the rows are somebody else's by now
      fillAll()
      changed(true)
    },
    stop() {
      stopped = true
      unsubscribe()
      end()
    },
  }

  const next = (snapshot: QuerySnapshot<DocumentData>) => {
    const own = new Set<string>()
    /** A new row takes the last place of a limited query: the row that had it goes behind, it was not deleted. */
    const last = places.indexOf(snapshot.docs.at(-1)?.ref.path ?? '')
    const pushedOut = (path: string) => last >= 0 && snapshot.size >= places.length && places.indexOf(path) > last
    let elsewhere = false
    for (const { type, doc } of snapshot.docChanges({ includeMetadataChanges: true })) {
      const { path } = doc.ref
      const pending = doc.metadata.hasPendingWrites
      if (pending || written.has(path)) own.add(path)
      else elsewhere = true
      if (pending) note(path)
      else written.delete(path)
      const row = { ...doc.data({ serverTimestamps: 'estimate' }), id: doc.id } as Row
      if (type !== 'removed' && keep(row)) stored.set(path, row)
      else {
        stored.delete(path)
        if (keep(row) && pushedOut(path)) behind.set(path, row)
        else behind.delete(path)
      }
    }
    places = snapshot.docs.map((doc) => doc.ref.path)
    const first = !list.loaded
    const turned = list.fromCache !== snapshot.metadata.fromCache
    list.loaded = true
    list.fromCache = snapshot.metadata.fromCache
    list.known ||= !list.fromCache || (!snapshot.empty && isWhole(snapshot))
    // What the device had kept is no more than a first look: the server's first answer still belongs to the opening.
    const opening = !answered
    answered ||= !list.fromCache
    if (opening || !busy()) {
      if (first || elsewhere || own.size || list.waiting) fillAll()
    } else {
      if (own.size) fillOwn(own)
      list.waiting ||= elsewhere
    }
    settle()
    if (first || turned || elsewhere || own.size) changed(elsewhere && !list.waiting)
  }
  const error = (problem: FirestoreError) => {
    end()
    if (failed) failed(problem)
    else console.error('[live-list]', problem)
    changed(false)
  }
  // Without the changes of metadata a confirmed write cannot be told from one made elsewhere.
  const unsubscribe = onSnapshot(query, { includeMetadataChanges: true }, { next, error })
  return list
}

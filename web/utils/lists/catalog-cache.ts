// Whole catalogs, kept on the device. One small version document tells what changed; of a changed catalog only the
// changed documents are read again, and whenever that cannot be trusted, all of it.
import { onAuthStateChanged } from 'firebase/auth'
import { catalogNames, versionsPath, type CatalogName } from '#records/catalogs'
import { auth, isOnPage } from '#utils/server/backend'
import { claimCopies, copyNames, dropCopy, forgetCopies, hasCopies, noteUnsent, unsentWrites } from './catalog-store'
import { changedBetween, MOST_CHANGES } from './change-log'
import { newPieceKey, type CopyPiece, readParts, writeParts } from './copy-parts'
import {
  answered,
  collection,
  db,
  doc,
  type DocumentReference,
  getDoc,
  getDocs,
  addHook,
  Timestamp,
  type Firestore,
  type Write,
} from '#utils/db'
import { fieldAt } from '#utils/documents/field-at'
import { whileIdle } from '#utils/page/idle'
import { publish } from '#utils/modules'
import { networkIsAway, whileNetworkHolds } from '#utils/network'
import { rightNow } from '#utils/server/server-clock'
import { mapInSlices } from '#utils/page/slices'
import { parseStored } from '#utils/documents/stored-json'
import { readDocuments, readWhole } from './whole-collection'

const minute = 60_000
const defaultLifetime = 720 // minutes
const recheck = minute
/** A weak network must not hold up a page whose catalogs lie on the device. */
const patience = 5000

type Fields = Record<string, unknown>
interface Row {
  i: string
  d: Fields
}
interface Entry {
  /** The catalog's stamp when it was loaded. */
  v?: string
  /** Time of the last full load. */
  t: number
  d: Row[]
}
/** On the device: the rows as JSON, so many in a text. One of megabytes would hold the page up when it is read or written. */
interface Copy extends Omit<Entry, 'd'> {
  pieces: CopyPiece[]
}
const ROWS_PER_PIECE = 100
type Versions = Record<string, string>

export interface CatalogOptions {
  ttlMinutes?: number
}

/** What a query's result offers, whether it came from the device or straight from the collection. */
export interface CatalogRows<T> {
  docs: CatalogDocument<T>[]
  size: number
  empty: boolean
  forEach: (callback: (document: CatalogDocument<T>) => void) => void
  _fromCatalogCache?: boolean
}
export interface CatalogDocument<T> {
  id: string
  ref: DocumentReference
  exists: () => boolean
  data: () => T
  get: (field: string) => unknown
}

const memory = new Map<string, Entry>()

// The page's own writes

interface Own {
  name: string
  id: string
  /** The rows were read while the write was under way: if it is refused, they hold what never was. */
  read?: boolean
}
const catalogs = new Set<string>(catalogNames)
const sending = new Set<Own>()
const written = new Map<string, Set<string>>()

function noteWritten(name: string, id: string) {
  let ids = written.get(name)
  if (!ids) written.set(name, (ids = new Set()))
  ids.add(id)
}

for (const path of unsentWrites()) {
  const [name, id] = path.split('/') as [string, string]
  noteWritten(name, id)
}

const inCatalogs = (writes: Write[]): Own[] =>
  writes.flatMap(({ ref }) => (catalogs.has(ref.parent.path) ? { name: ref.parent.path, id: ref.id } : []))
const paths = (own: Own[]) => own.map(({ name, id }) => `${name}/${id}`)

const underWay = (name: string) => [...sending].filter((own) => own.name === name)
const changedHere = (name: string) => new Set([...(written.get(name) ?? []), ...underWay(name).map(({ id }) => id)])

addHook({
  around(call, next) {
    if (call.kind !== 'save') return next()
    const outcome = next() as Promise<unknown>
    const own = inCatalogs(call.writes)
    for (const one of own) sending.add(one)
    noteUnsent(paths(own), [])
    const end = (changed: Own[]) => {
      for (const one of own) sending.delete(one)
      noteUnsent([], paths(own))
      for (const { name, id } of changed) {
        if (CatalogCache.patching) noteWritten(name, id)
        else void CatalogCache.forget(name)
      }
    }
    outcome.then(
      () => end(inCatalogs(call.writes)), // a transaction's writes are known only now
      () => end(own.filter(({ read }) => read)),
    )
    return outcome
  },
})

async function stored(store: Firestore, name: string) {
  const held = memory.get(name)
  if (held) return held
  try {
    const copy = await readParts<Copy>(name)
    if (!copy) return undefined
    const { pieces, ...rest } = copy
    return { ...rest, d: (await mapInSlices(pieces, ({ text }) => parseStored<Row[]>(store, text))).flat() }
  } catch {
    return undefined // written by another version
  }
}

function keep(name: string, entry: Entry, account: string) {
  if (account !== accountId()) return
  memory.set(name, entry)
  // What is still under way may yet be refused, and must not outlive this page.
  if (changedHere(name).size) return
  const write = () => writeEntry(name, entry).catch((error: unknown) => console.warn(`[${name}]`, error))
  void (isOnPage ? whileIdle(2000, write) : write()) // the screen comes first
}
async function writeEntry(name: string, entry: Entry) {
  await claimed?.done
  const { d: rows, ...rest } = entry
  const starts = Array.from({ length: Math.ceil(rows.length / ROWS_PER_PIECE) }, (_, at) => at * ROWS_PER_PIECE)
  const pieces = await mapInSlices(starts, (at) => ({
    key: newPieceKey(),
    text: JSON.stringify(rows.slice(at, at + ROWS_PER_PIECE)),
  }))
  // Forgotten or followed by a newer one meanwhile.
  if (memory.get(name) === entry) await writeParts<Copy>(name, () => ({ ...rest, pieces }))
}

// Versions

let versions: { at: number; whole: Promise<Versions>; soon: Promise<Versions> } | undefined

function stampOf(value: unknown): string {
  if (value instanceof Timestamp) return String(value.toMillis())
  const { seconds, nanoseconds } = Object(value) as { seconds?: number; nanoseconds?: number }
  return seconds !== undefined && nanoseconds !== undefined ? `${seconds}.${nanoseconds}` : String(value)
}

async function readVersions(store: Firestore): Promise<Versions> {
  if (networkIsAway()) return {}
  const place = doc(store, versionsPath)
  // On a slow network the SDK's answer comes behind all scripts.
  const direct = isOnPage && (await readDocuments<Fields>([place]).catch(() => undefined))
  const snapshot = direct ? undefined : await getDoc(place)
  if (snapshot?.metadata.fromCache) return {}
  const read = direct ? direct[0] : snapshot?.data()
  return Object.fromEntries(Object.entries(read ?? {}).map(([name, value]) => [name, stampOf(value)]))
}

/** One read for all catalogs. Without an answer no catalog has a stamp, and only its lifetime decides. */
function currentVersions(store: Firestore) {
  if (!versions || rightNow() - versions.at >= recheck) {
    const late = new Promise<Versions>((resolve) => setTimeout(() => resolve({}), patience))
    const whole = whileNetworkHolds(readVersions(store)).catch(() => ({}))
    versions = { at: rightNow(), whole, soon: Promise.race([whole, late]) }
  }
  return versions
}

// Loading

/** Takes note that these documents were read: what the server has confirmed needs no second look. */
function settle(name: string, ids: Iterable<string>, unconfirmed: Set<string>) {
  for (const own of underWay(name)) own.read = true
  const confirmed = [...ids].filter((id) => !unconfirmed.has(id))
  for (const id of confirmed) written.get(name)?.delete(id)
  const open = new Set(underWay(name).map(({ id }) => id))
  noteUnsent(
    [],
    confirmed.filter((id) => !open.has(id)).map((id) => `${name}/${id}`),
  )
}

async function reload(store: Firestore, name: string, stamp?: string, entry?: Entry): Promise<Row[]> {
  const account = accountId()
  const own = changedHere(name)
  // What this page has written lies only in the SDK's copy until it is confirmed.
  const unsure = underWay(name).length > 0 || unsentWrites().some((path) => path.startsWith(`${name}/`))
  const direct = isOnPage && !unsure && (await readWhole(collection(store, name)).catch(() => undefined))
  if (direct && direct.length) {
    const rows = direct.map(({ id, data }) => ({ i: id, d: data }))
    for (const id of own) written.get(name)?.delete(id)
    for (const one of underWay(name)) one.read = true
    keep(name, { v: stamp, t: rightNow(), d: rows }, account)
    return rows
  }
  let snapshot
  try {
    snapshot = await getDocs(collection(store, name))
  } catch (error) {
    if (!entry) throw error
    memory.set(name, entry)
    return entry.d
  }
  if (!entry) answered(snapshot)
  const rows = snapshot.docs.map((document) => ({ i: document.id, d: document.data() as Fields }))
  if (snapshot.metadata.fromCache) return entry && rows.length < entry.d.length ? overlaid(entry.d, rows, own) : rows
  if (!rows.length) {
    // An empty answer is taken for a fault, unless this page itself has deleted every row.
    if (!entry || entry.d.every(({ i }) => own.has(i))) return rows
    memory.set(name, entry)
    return entry.d
  }
  const waiting = new Set(snapshot.docs.filter((one) => one.metadata.hasPendingWrites).map((one) => one.id))
  settle(name, own, waiting)
  keep(name, { v: stamp, t: rightNow(), d: rows }, account)
  return rows
}

/** Offline the SDK may know only a part of the collection: it lies over the older rows. */
function overlaid(old: Row[], known: Row[], own: Set<string>) {
  const fresh = new Map(known.map((row) => [row.i, row]))
  const rows = old.flatMap((row) => fresh.get(row.i) ?? (own.has(row.i) ? [] : row))
  const before = new Set(old.map((row) => row.i))
  return [...rows, ...known.filter((row) => !before.has(row.i))]
}

/** Reads only what changed. Gives nothing when the whole catalog must be read. */
async function patch(store: Firestore, name: string, entry: Entry, stamp?: string): Promise<Row[] | undefined> {
  const account = accountId()
  // A copy that was read without a stamp cannot tell what it has missed.
  const noted = stamp === undefined ? [] : entry.v && (await changedBetween(name, entry.v, stamp))
  if (!noted) return
  const ids = [...new Set([...noted, ...changedHere(name)])]
  if (ids.length > MOST_CHANGES) return
  const read = await Promise.all(ids.map((id) => getDoc(doc(store, name, id))))
  if (stamp !== undefined && read.some(({ metadata }) => metadata.fromCache)) return
  const fresh = new Map(read.map((one) => [one.id, one.exists() ? { i: one.id, d: one.data() as Fields } : undefined]))
  const before = new Set(entry.d.map((row) => row.i))
  const rows = entry.d.flatMap((row) => (fresh.has(row.i) ? (fresh.get(row.i) ?? []) : row))
  for (const [id, row] of fresh) if (row && !before.has(id)) rows.push(row)
  const waiting = read.filter(({ metadata }) => metadata.fromCache || metadata.hasPendingWrites).map(({ id }) => id)
  settle(name, ids, new Set(waiting))
  keep(name, { v: stamp ?? entry.v, t: entry.t, d: rows }, account)
  return rows
}

async function rowsOf(store: Firestore, name: string, { ttlMinutes = defaultLifetime }: CatalogOptions) {
  const copies = await claim()
  const { whole, soon } = currentVersions(store)
  // A device that is new to this account has nothing for it: the server is asked while it is being cleared.
  const held = copies.isNew ? memory.get(name) : await stored(store, name)
  const entry = held?.d.length ? held : undefined // an empty copy may be left from a failed load
  // A copy without a stamp would be read anew at the next visit: where there is none yet, the stamp is worth the wait.
  const stamp = (await (entry ? soon : whole))[name]
  if (entry && rightNow() - entry.t < ttlMinutes * minute) {
    const matches = stamp === undefined || stamp === entry.v
    if (matches && !changedHere(name).size) {
      memory.set(name, entry)
      return entry.d
    }
    const patched =
      CatalogCache.patching && (await patch(store, name, entry, matches ? undefined : stamp).catch(() => {}))
    if (patched) return patched
  }
  if (entry || changedHere(name).size) return reload(store, name, stamp, entry)
  // Several parts of a page ask for it at a first visit.
  const running = firstReadings.get(name) ?? reload(store, name, stamp).finally(() => firstReadings.delete(name))
  firstReadings.set(name, running)
  return running
}
const firstReadings = new Map<string, Promise<Row[]>>()

// Accounts

const accountId = () => auth.currentUser?.uid ?? ''
interface Claim {
  account: string
  /** Others' copies are still being cleared away. */
  isNew: boolean
  done: Promise<void>
}
let claimed: Claim | undefined

function forgetPage() {
  memory.clear()
  written.clear()
  firstReadings.clear()
  versions = undefined
}

/** Before anything is read from the device: the copies there must be this account's own. */
async function claim() {
  await auth.authStateReady()
  const account = accountId()
  if (claimed?.account !== account) {
    if (claimed) forgetPage()
    const mine: Claim = {
      account,
      isNew: !hasCopies(account),
      done: claimCopies(account).then(() => void (mine.isNew = false)),
    }
    claimed = mine
  }
  if (!claimed.isNew) await claimed.done
  return claimed
}

onAuthStateChanged(auth, (account) => {
  if (account) return
  forgetPage()
  claimed = undefined
  void forgetCopies()
})

// What callers get

/** Callers may change what they get: the rows of the cache stay as they are. */
function copy<T>(value: T): T {
  if (Array.isArray(value)) return value.map(copy) as T
  if (!value || Object.getPrototypeOf(value) !== Object.prototype) return value
  const own = { ...value } as Fields
  for (const name in own) if (typeof own[name] === 'object') own[name] = copy(own[name])
  return own as T
}

function check(store: unknown, name: unknown) {
  if (!store || !name) throw new Error('CatalogCache: thiếu db/tên bộ dữ liệu')
}

export const CatalogCache = {
  /** Off: every read goes to the database, and nothing is kept. */
  enabled: true,
  /** Off: a changed catalog is read again as a whole. */
  patching: true,

  /** The whole collection, like the result of a query. */
  async get<T = Fields>(store: Firestore, name: CatalogName, options: CatalogOptions = {}): Promise<CatalogRows<T>> {
    check(store, name)
    if (!CatalogCache.enabled) return (await getDocs(collection(store, name))) as unknown as CatalogRows<T>
    const docs = (await rowsOf(store, name, options)).map(({ i, d }) => ({
      id: i,
      exists: () => true,
      data: () => copy(d) as T,
      get: (field: string) => copy(fieldAt(d, field)),
      get ref() {
        return doc(store, name, i)
      },
    }))
    return {
      docs,
      size: docs.length,
      empty: !docs.length,
      forEach: (callback) => docs.forEach((document) => callback(document)),
      _fromCatalogCache: true,
    }
  },

  /** The whole collection as plain records with their `id`. */
  async list<T = Fields>(
    store: Firestore,
    name: CatalogName,
    options?: CatalogOptions,
  ): Promise<(T & { id: string })[]> {
    const { docs } = await CatalogCache.get<T>(store, name, options)
    return mapInSlices(docs, (row) => Object.assign(row.data() as T & { id: string }, { id: row.id }))
  },

  /** The next reading asks the server what has changed, although it was asked within the last minute. */
  recheck() {
    versions = undefined
  },

  async forget(name: string) {
    memory.delete(name)
    await dropCopy(name)
  },

  /** For the console: what lies on this device. */
  async info() {
    const names = new Set([...memory.keys(), ...(await copyNames())])
    const rows = await Promise.all(
      [...names].map(async (name) => {
        try {
          const { d, t, v } = (await stored(db, name))!
          return {
            'Bộ dữ liệu': name,
            'Số bản ghi': d.length,
            KB: Math.round(JSON.stringify(d).length / 1024),
            'Tuổi (phút)': Math.round((rightNow() - t) / minute),
            Mốc: String(v ?? ''),
          }
        } catch {
          return { 'Bộ dữ liệu': name, 'Số bản ghi': '?', KB: '?', 'Tuổi (phút)': '?', Mốc: '?' }
        }
      }),
    )
    const count = (value: number | string) => Number(value) || 0
    rows.sort((a, b) => count(b['Số bản ghi']) - count(a['Số bản ghi']))
    const records = rows.reduce((sum, row) => sum + count(row['Số bản ghi']), 0).toLocaleString('vi-VN')
    const size = rows.reduce((sum, row) => sum + count(row.KB), 0)
    console.info(`Đang đệm ${rows.length} bộ · ${records} bản ghi · ${size} KB`)
    console.table(rows)
    return rows
  },
}

publish({ CatalogCache })

// A whole collection of some thousand documents with a copy on the device: what the device knows is there at once, and
// of the server's answer comes only what it has noted as changed since. The SDK's own copy takes a browser half a second
// for each thousand. The collection stands in `followedNames`.
import { changeLogPath, type FollowedName } from '#records/catalogs'
import { auth } from './backend'
import { claimCopies, dropCopy, readCopy, writeCopy } from './catalog-store'
import { collection, db, doc, type Timestamp } from './db'
import { whenIdle } from './idle'
import { parseStored } from './stored-json'
import { allSent, readDocuments, readWhole } from './whole-collection'

/** With more changes the whole is read again. */
const MOST_CHANGES = 300
/** Changes may arrive in the log a little out of order, ms. */
const LOOK_BACK = 10_000
/** After so long the whole is read again, ms. */
const OLDEST = 24 * 3_600_000

interface Row {
  id: string
}
interface Copy<One extends Row> {
  /** Time of the last whole reading. */
  t: number
  /** Ids of the newest entries of the log that the rows hold, those within `LOOK_BACK`. */
  log: string[]
  d: One[]
}

const account = () => auth.currentUser?.uid ?? ''

async function copyOf<One extends Row>(name: FollowedName): Promise<Copy<One> | undefined> {
  await claimCopies(account())
  const text = await readCopy(name)
  try {
    const copy = text ? parseStored<Copy<One>>(db, text) : undefined
    return copy?.log && copy
  } catch {
    return undefined // written by another version
  }
}

async function keep<One extends Row>(name: FollowedName, copy: Copy<One>) {
  const owner = account()
  const d = copy.d.map((row) => ({ ...row })) // the page may change its rows
  await whenIdle(100) // the first rows are drawn meanwhile
  const text = JSON.stringify({ ...copy, d })
  if (owner !== account()) return
  await claimCopies(owner)
  await writeCopy(name, text)
}

/** The newest entries of the log, the newest first. */
async function newestOf(name: FollowedName, most: number) {
  const order = { orderBy: [{ field: { fieldPath: 'at' }, direction: 'DESCENDING' }], limit: most }
  const found = await readWhole(collection(db, changeLogPath(name)), [], order)
  return found.map(({ id, data }) => ({ id, changed: String(data.id), at: (data.at as Timestamp).toMillis() }))
}
type Log = Awaited<ReturnType<typeof newestOf>>
const recent = (log: Log) => log.flatMap(({ id, at }) => (at < log[0]!.at - LOOK_BACK ? [] : id))

/** The copy with what changed since; nothing when the log does not go back to it. */
async function broughtUp<One extends Row>(name: FollowedName, copy: Copy<One>): Promise<Copy<One> | undefined> {
  const known = new Set(copy.log)
  const log = await newestOf(name, known.size + MOST_CHANGES)
  const held = log.filter(({ id }) => known.has(id))
  // The server drops old entries: where none is known, others may have been between.
  if (!held.length) return log.length ? undefined : copy
  const since = held.at(-1)!.at
  const ids = [...new Set(log.flatMap(({ id, at, changed }) => (at < since || known.has(id) ? [] : changed)))]
  if (!ids.length) return copy
  const all = collection(db, name)
  const found = await readDocuments<Omit<One, 'id'>>(ids.map((id) => doc(all, id)))
  const rows = new Map(copy.d.map((row) => [row.id, row]))
  for (const [at, id] of ids.entries())
    if (found[at]) rows.set(id, { ...found[at], id } as One)
    else rows.delete(id)
  return { ...copy, log: recent(log), d: [...rows.values()] }
}

/** What the device keeps of the collection; none where it keeps nothing. */
export const keptRows = async <One extends Row>(name: FollowedName) => (await copyOf<One>(name))?.d ?? []

export const forgetRows = (name: FollowedName) => dropCopy(name)

const unsentName = (name: FollowedName) => `${name}/unsent`
/** What was written on this device and has not been answered, by document; null for a deletion. */
export async function keptUnsent(name: FollowedName): Promise<Record<string, Record<string, unknown> | null>> {
  await claimCopies(account())
  const text = await readCopy(unsentName(name))
  return text ? parseStored(db, text) : {}
}
export const keepUnsent = (name: FollowedName, unsent: ReadonlyMap<string, object | null>) =>
  unsent.size ? writeCopy(unsentName(name), JSON.stringify(Object.fromEntries(unsent))) : dropCopy(unsentName(name))

/** All documents as the server has them now. Fails when it does not answer, and while it lacks what was written here. */
export async function storedRows<One extends Row>(name: FollowedName): Promise<One[]> {
  const [copy] = await Promise.all([copyOf<One>(name), allSent()])
  const now = copy && Date.now() - copy.t < OLDEST && (await broughtUp(name, copy))
  if (now) {
    if (now !== copy) void keep(name, now)
    return now.d
  }
  const log = await newestOf(name, MOST_CHANGES) // first: what changes meanwhile is read again next time
  const found = await readWhole(collection(db, name))
  const rows = found.map(({ id, data }) => ({ ...data, id }) as unknown as One)
  void keep(name, { t: Date.now(), log: recent(log), d: rows })
  return rows
}

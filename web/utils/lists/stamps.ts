// The server's stamps: when each collection that devices keep has changed last. One document says it for all of them.
import { versionsPath } from '#records/catalogs'
import { db, doc, onSnapshot } from '#utils/db'
import { readDocuments } from './whole-collection'

/** After so long the whole is read again, ms; the server keeps its log of changes for a month. */
const MAX_AGE_MS = 7 * 24 * 3_600_000
/** `t`: when the whole was read. */
export const isYoung = ({ t }: { t: number }, oldest = MAX_AGE_MS) => t <= Date.now() && Date.now() - t < oldest

/** Of each collection, by its name. */
type Stamps = Record<string, string>
/** The server writes texts; a time that was put there otherwise can be compared, too. */
const stampsOf = (found: object = {}): Stamps =>
  Object.fromEntries(Object.entries(found).map(([name, at]) => [name, String(at)]))
interface Asked {
  at: number
  stamps: Promise<Stamps>
}
let latest: Asked | undefined
export const forgetStamps = () => void (latest = undefined)
/** With older ones the next reading would find too much that has changed, ms. */
const YOUNG_MS = 60_000
export const youngStamps = () => (latest && isYoung({ t: latest.at }, YOUNG_MS) ? latest : undefined)

let together: Asked | undefined
/** What is asked for in one turn is one question. */
export function askStamps(): Asked {
  if (together) return together
  const read = async () => {
    together = undefined
    return stampsOf((await readDocuments<object>([doc(db, versionsPath)]))[0])
  }
  const asked = { at: Date.now(), stamps: Promise.resolve().then(read) }
  asked.stamps.catch(() => latest === asked && forgetStamps())
  return (together = latest = asked)
}

const followers = new Map<string, Set<(stamp: string) => void>>()
let stopStamps: (() => void) | undefined
/** One listener for all lists of the page. The SDK ends it when it fails: the next reading begins another. */
export function listenToStamps() {
  if (stopStamps || ![...followers.values()].some(({ size }) => size)) return
  stopStamps = onSnapshot(
    doc(db, versionsPath),
    (found) => {
      if (found.metadata.fromCache) return
      const stamp = stampsOf(found.data())
      for (const [name, those] of followers) for (const hears of those) hears(stamp[name] ?? '')
    },
    () => (stopStamps = undefined),
  )
}
export function whenStamped(name: string, told: (stamp: string) => void) {
  const mine = followers.get(name) ?? new Set()
  followers.set(name, mine.add(told))
  listenToStamps()
  return () => {
    mine.delete(told)
    if ([...followers.values()].some(({ size }) => size)) return
    stopStamps?.()
    stopStamps = undefined
  }
}

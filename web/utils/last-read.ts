// What a field screen reads, kept on the device as one piece: where the server does not answer, the last reading serves,
// with its time. A copy is only ever a whole reading, and goes when the server refuses some of it.
//
//   await lastRead('bonphan/2026', () => readYear(2026), (found, asOf) => Object.assign(year, found, { asOf }))
import { auth } from './backend'
import { claimCopies, dropCopy, readCopy, writeCopy } from './catalog-store'
import { db } from './db'
import { whenIdle } from './idle'
import { lineIsAway } from './line'
import { rightNow } from './server-clock'
import { parseStored } from './stored-json'

/** A weak line must not hold up somebody whose device knows the lot, ms. */
const PATIENCE = 5000

interface Kept<Found> {
  at: number
  d: Found
}

const account = () => auth.currentUser?.uid ?? ''
/** Each account finds only its own copies. */
const mine = () => claimCopies(account())

async function copyOf(name: string) {
  await mine()
  return readCopy(name)
}
function parsed<Found>(text: string | undefined): Kept<Found> | undefined {
  try {
    return text ? parseStored<Kept<Found>>(db, text) : undefined
  } catch {
    return undefined // written by another version
  }
}

async function keep(name: string, found: object) {
  const owner = account()
  const at = rightNow()
  const text = JSON.stringify({ at, d: found })
  await whenIdle(1000) // what was found is drawn meanwhile
  if (owner !== account()) return
  await mine()
  await writeCopy(name, text)
}

/** Shown from the device: read again when the line is back. */
const old = new Map<string, () => Promise<void>>()
globalThis.addEventListener?.('online', () => {
  for (const again of old.values()) again().catch((error: unknown) => console.warn('[last read]', error))
})

/** What a screen reads, as one piece. */
export interface Reading {
  /** What could not be read; '' when it is whole. */
  problem: string
  /** Some of it may not be read by this person any more. */
  refused?: boolean
}

/**
 * `read` answers all that the screen needs as the server has it now. `show` gets it; before it, where the server is late or
 * away, the last whole reading with its time. Ends with the first of them.
 */
export async function lastRead<Found extends Reading>(
  name: string,
  read: () => Promise<Found>,
  show: (found: Found, asOf?: number) => unknown,
): Promise<void> {
  const copy = copyOf(name)
  let isShown = false
  const fresh = read().then(async (found) => {
    if (found.refused) await dropCopy(name)
    else if (found.problem && parsed(await copy)) return // the old whole goes before a new half
    isShown = true
    old.delete(name)
    if (!found.problem) void keep(name, found) // before the page changes the rows
    show(found)
  })
  fresh.catch(() => {}) // it may fail before the copy has been looked up: who waits for it hears of it below
  const text = await copy
  if (!text) return fresh
  const late = new Promise<void>((done) => setTimeout(done, lineIsAway() ? 0 : PATIENCE))
  await Promise.race([fresh, late])
  if (isShown) return
  const kept = parsed<Found>(text) // thousands of records, for nothing where the server answers
  if (!kept) return fresh
  old.set(name, () => lastRead(name, read, show))
  show(kept.d, kept.at)
  fresh.catch((error: unknown) => console.warn(`[${name}]`, error))
}

/** A reading of this morning serves until the evening, ms. */
export const TODAYS = 12 * 3_600_000
/** Whether the device has a reading that is no older, ms. */
export const hasRead = async (name: string, age: number) => (parsed(await copyOf(name))?.at ?? 0) > rightNow() - age

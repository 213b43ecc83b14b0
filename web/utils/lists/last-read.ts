// What a field screen reads, kept on the device as one piece: where the server does not answer, the last reading serves,
// with its time. A copy is only ever a whole reading, and goes when the server refuses some of it.
//
//   await lastRead('bonphan/2026', () => readYear(2026), (found, asOf) => Object.assign(year, found, { asOf }))
//   await lastRead('giaoxe/5', () => readDay(day), show, day) // in the place of the Friday before
import { claimCopies, copyOwner, dropCopy } from './catalog-store'
import { type CopyPiece, readParts } from './copy-parts'
import { newPieceKey, writeParts } from './copy-writing'
import { today } from '#utils/dates'
import { db } from '#utils/db'
import { whenIdle } from '#utils/page/idle'
import { networkIsAway } from '#utils/network'
import { rightNow } from '#utils/server/server-clock'
import { mapInSlices } from '#utils/page/slices'
import { parseStored } from '#utils/documents/stored-json'
import { isRefused } from './whole-collection'

/** A weak network must not hold up somebody whose device knows the lot, ms. */
const TIMEOUT_MS = 5000

/** Rows that become one text: a phone writes or reads them in some 10 ms. */
const ROWS_PER_PIECE = 50

/** Each member as JSON; of lists the keys of their pieces. */
interface Kept {
  at: number
  of?: string
  members: Record<string, string | string[]>
  pieces: CopyPiece[]
}

async function copyOf(name: string, of?: string) {
  await claimCopies(copyOwner())
  const held = await readParts<Kept>(name)
  return held?.of === of ? held : undefined
}
async function parsed<Found>({ members = {}, pieces = [] }: Partial<Kept> = {}): Promise<Found | undefined> {
  const found: Record<string, unknown> = {}
  const texts = new Map(pieces.map(({ key, text }) => [key, text]))
  try {
    for (const [name, held] of Object.entries(members))
      found[name] =
        typeof held === 'string'
          ? parseStored(db, held)
          : (await mapInSlices(held, (one) => parseStored<unknown[]>(db, texts.get(one)!))).flat()
  } catch {
    return undefined // written by another version
  }
  return Object.keys(found).length ? (found as Found) : undefined
}

/** Answers how to keep it: once that is there, the page may change the rows. */
async function copied(name: string, found: object, of?: string) {
  const owner = copyOwner()
  const copy: Kept = { at: rightNow(), of, members: {}, pieces: [] }
  for (const [member, value] of Object.entries(found) as [string, unknown][])
    if (Array.isArray(value)) {
      const starts = Array.from({ length: Math.ceil(value.length / ROWS_PER_PIECE) }, (_, at) => at * ROWS_PER_PIECE)
      copy.members[member] = await mapInSlices(starts, (at) => {
        const key = newPieceKey()
        copy.pieces.push({ key, text: JSON.stringify(value.slice(at, at + ROWS_PER_PIECE)) })
        return key
      })
    } else if (value !== undefined) copy.members[member] = JSON.stringify(value)
  return async () => {
    await whenIdle(1000) // what was found is drawn meanwhile
    await writeParts(owner, name, () => copy)
  }
}

/** Shown from the device: read again when the network is back. */
const old = new Map<string, () => Promise<void>>()
globalThis.addEventListener?.('online', () => {
  for (const again of old.values()) again().catch((error: unknown) => console.warn('[last read]', error))
})

/** What a screen reads, as one piece. */
export interface ScreenReading {
  /** What could not be read; '' when it is whole. */
  problem: string
  /** Some of it may not be read by this person any more. */
  refused?: boolean
}

/**
 * `read` answers all that the screen needs as the server has it now. `show` gets it; before it, where the server is late or
 * away, the last whole reading with its time. Ends with the first of them. Where places are few, several questions share
 * one: `of` says which is asked, and only its own answer serves.
 */
export async function lastRead<Found extends ScreenReading>(
  name: string,
  read: () => Promise<Found>,
  show: (found: Found, asOf?: number) => unknown,
  of?: string,
): Promise<void> {
  const copy = copyOf(name, of)
  let isShown = false
  const fresh = read().then(async (found) => {
    if (found.refused) await dropCopy(name)
    else if (found.problem && (await parsed(await copy))) return // the old whole goes before a new half
    const keep = found.problem ? undefined : await copied(name, found, of)
    isShown = true
    old.delete(name)
    keep?.().catch((error: unknown) => console.warn(`[${name}]`, error)) // no room on the device
    await show(found)
  })
  fresh.catch(() => {}) // it may fail before the copy has been looked up: who waits for it hears of it below
  const held = await copy
  if (!held) return fresh
  const late = new Promise<void>((done) => setTimeout(done, networkIsAway() ? 0 : TIMEOUT_MS))
  const ended = fresh.catch(async (error: unknown) => {
    if (!isRefused(error)) return // the copy serves
    await dropCopy(name)
    throw error
  })
  await Promise.race([ended, late])
  if (isShown) return
  const kept = await parsed<Found>(held) // thousands of records, for nothing where the server answers
  if (!kept) return fresh
  if (isShown) return
  old.set(name, () => lastRead(name, read, show, of))
  fresh.catch((error: unknown) => console.warn(`[${name}]`, error))
  await show(kept, held.at)
}

/** A reading of this morning serves until the evening, ms. */
export const HALF_DAY = 12 * 3_600_000
/** Whether the device has a reading that is no older, ms. */
export const hasKeptReading = async (name: string, age: number) => ((await copyOf(name))?.at ?? 0) > rightNow() - age

/**
 * Of what is read by the year, as `NAME/2027`: from December on the coming year lies on the device, too. Who works on New
 * Year's Day without a network finds it there, and without it could write nothing.
 */
export async function readNextYear<Found extends ScreenReading>(name: string, read: (year: number) => Promise<Found>) {
  const [year, month] = today().split('-').map(Number) as [number, number]
  const next = `${name}/${year + 1}`
  if (month === 12 && !(await hasKeptReading(next, HALF_DAY)))
    await lastRead(
      next,
      () => read(year + 1),
      () => {},
    )
}

// The tanks and compartments that the page holds. The work of a day needs those around it and the compartments, which is
// little; the whole list is read for whoever asks for it, first from the device's copy.
import { redraw } from '#components/screens'
import { BLENDING, type Tank, type TankStatus } from '#records/blending'
import { DAYS_AROUND } from '#eudr/blending/core/tanks'
import { containerKindOf, factoryNow } from '#eudr/factories'
import { sharedList } from '#eudr/shared-list'
import { addDays, today } from '#utils/dates'
import { collection, db } from '#utils/db'
import { type DocsQuery, FirestoreService } from '#utils/documents/firestore-service'
import { modules } from '#utils/modules'
import { readMany } from '#utils/lists/whole-collection'
import { reasonOf } from '#utils/reason'
import { compareText } from '#utils/text'

/** Callers within this time share a read, ms. */
const MAX_AGE_MS = 60_000
/** After so long the device's copy serves, ms. */
const TIMEOUT_MS = 1000

const newestFirst = (one: Tank, other: Tank) => compareText(other.date, one.date) || compareText(other.id, one.id)
export const tankList = sharedList<Tank>(BLENDING, { order: newestFirst, only: ({ date }) => !!date })
export const tanks = tankList.rows

// ---- parts of the list

interface Part {
  key: string
  where: NonNullable<DocsQuery['where']>
  /** Does the query answer this one? */
  holds: (tank: Tank) => boolean
}
interface Reading {
  began: number
  answer?: Promise<void>
  /** All of them are there, if only as the device had kept them. */
  held?: boolean
}
const readings = new Map<string, Reading>()
let partsReadAt = 0
let allDaysHeld = false
let problem = ''

const dated = (from: string, to: string) => (tank: Tank) => tank.date >= from && tank.date <= to

/** The tanks around a day. */
function around(day: string): Part {
  const [from, to] = [addDays(day, -DAYS_AROUND), addDays(day, DAYS_AROUND)]
  return {
    key: day,
    where: [
      ['date', '>=', from],
      ['date', '<=', to],
    ],
    holds: dated(from, to),
  }
}
/** Where latex is blended, those of other factories are of no use. */
function compartments(): Part {
  const factory = factoryNow()
  const all = !factory || containerKindOf(factory) === 'coagulum'
  return {
    key: all ? 'all' : factory,
    where: [['materialType', '==', 'coagulum'], ...(all ? [] : ([['factory', 'in', [factory, '']]] as const))],
    holds: (tank) => tank.materialType === 'coagulum' && (all || tank.factory === factory || tank.factory === ''),
  }
}

/** What went wrong with the last read; '' when it went well. */
export const loadProblem = () => problem || tankList.problem
/** Changes when tanks were read. */
export const readAt = () => Math.max(tankList.loadedAt(), partsReadAt)
/** Whether the board has what it shows. An empty day stands for all days. */
export function isHeld(day: string) {
  if (tankList.loadedAt()) return true
  if (!day) return allDaysHeld
  const part = containerKindOf(factoryNow()) === 'coagulum' ? compartments() : around(day)
  return !!readings.get(part.key)?.held
}

/** What `holds` is true of is replaced by what was found. */
function take(found: readonly Tank[], holds: Part['holds']) {
  const next = new Map(tanks.filter((tank) => !holds(tank)).map((tank) => [tank.id, tank]))
  for (const tank of found) if (tank.date && !tank.deletedAt) next.set(tank.id, tank)
  tanks.splice(0, tanks.length, ...[...next.values()].sort(newestFirst))
  partsReadAt = Date.now()
}

function ensure({ key, where, holds }: Part, since: number): Promise<void> {
  const before = readings.get(key)
  if (before?.answer && before.began > since) return before.answer
  const mine: Reading = { began: Date.now(), held: before?.held }
  readings.set(key, mine)
  const read = async (source: DocsQuery['source']) =>
    (await FirestoreService.getDocs(BLENDING, { where, source })) as unknown as Tank[]
  const show = (found: readonly Tank[]) => {
    if (readings.get(key) !== mine) return // a later read knows better
    take(found, holds)
    mine.held = true
    redraw()
  }
  const showKept = async () => {
    if (mine.held || tankList.loadedAt()) return
    const kept = await read('kept').catch(() => undefined)
    if (kept && !mine.held) show(kept)
  }
  const late = setTimeout(() => void showKept(), TIMEOUT_MS)
  problem = ''
  mine.answer = read('server').then(show, async (error: Error) => {
    mine.answer = undefined // the next caller tries again
    console.warn('[EUDR] eudrBlending', key, error.message)
    await showKept()
    problem = error.message
    throw error
  })
  return mine.answer.finally(() => clearTimeout(late))
}

/**
 * The tanks around a day, and the compartments, as the server had them after `since`. A weak network does not hold up the
 * page: until the server answers, the device's copy is shown. Fails when it does not answer.
 */
export async function ensureDay(day: string, since = Date.now() - MAX_AGE_MS): Promise<void> {
  await Promise.all([around(day), compartments()].map((part) => ensure(part, since)))
}

// ---- tanks that goods were or will be made of, whatever their day

/** Ids that one query may ask for. */
const VALUES_PER_QUERY = 30
/** Asked for, and not there: deleted, or never a tank. */
const gone = new Set<string>()

/** Does the page know these tanks, or that there are none? */
export const areHeld = (ids: readonly string[]) => ids.every((id) => gone.has(id) || !!tankList.byId(id))
const noteGone = (ids: readonly string[]) => ids.filter((id) => !tankList.byId(id)).forEach((id) => gone.add(id))

async function stored(ids: readonly string[]): Promise<Tank[]> {
  const where = [['__name__', 'in', ids]] as const
  const found = await FirestoreService.getDocs(BLENDING, { where, source: 'server' }).catch(async (error: Error) => {
    const kept = await FirestoreService.getDocs(BLENDING, { where, source: 'cache' }).catch(() => [])
    if (kept.length < ids.length) throw error
    return kept
  })
  return found as unknown as Tank[]
}

async function renew(ids: readonly string[], known: readonly Tank[] = []) {
  const groups: string[][] = []
  for (let at = 0; at < ids.length; at += VALUES_PER_QUERY) groups.push(ids.slice(at, at + VALUES_PER_QUERY))
  const found = [...known, ...(await Promise.all(groups.map(stored))).flat()]
  const renewed = new Set([...ids, ...found.map(({ id }) => id)])
  if (renewed.size) take(found, ({ id }) => renewed.has(id))
  noteGone(ids)
}

/** Reads those of these tanks that the page does not hold, or all of them `again`. Fails when one cannot be read. */
export async function ensureTanks(ids: readonly string[], again = false): Promise<void> {
  if (!modules.eudrIsPartner) return renew([...new Set(ids)].filter((id) => id && (again || !areHeld([id]))))
  await tankList.ensureLoaded()
  noteGone(ids)
}

/** The tanks in one of these states, as the server has them now. When it does not answer: what the device knows, and fails. */
export async function ensureStatus(...states: TankStatus[]): Promise<void> {
  if (modules.eudrIsPartner) {
    await tankList.ensureLoaded()
    return
  }
  const where = [['status', 'in', states]] as const
  const read = async (source: DocsQuery['source']) =>
    (await FirestoreService.getDocs(BLENDING, { where, source })) as unknown as Tank[]
  try {
    const found = await read('server')
    const still = new Set(found.map(({ id }) => id))
    const moved = tanks.filter(({ id, status }) => status && states.includes(status) && !still.has(id))
    await renew(
      moved.map(({ id }) => id),
      found,
    )
  } catch (error) {
    const kept = await read('cache').catch(() => [])
    await renew(
      [],
      kept.filter(({ id }) => !tankList.byId(id)),
    )
    throw error
  }
}

// ---- all days

/** The tanks of a season are many: they come in stretches of so many days, the newest first. */
const BATCH_DAYS = 60
const EVER = '9999-12-31'
/** While older ones are on their way: the first day that is here. */
export let readDownTo = ''
let round = 0

/** Reads the tanks of all days, as long as they are wanted. */
export async function ensureAllDays(wanted: () => boolean): Promise<void> {
  const mine = ++round
  problem = ''
  try {
    const first = { orderBy: 'date', orderDir: 'asc', limit: 1, source: 'server' } as const
    const [oldest] = await FirestoreService.getDocs(BLENDING, first)
    let to = EVER
    while (mine === round && wanted() && oldest && to >= oldest.date) {
      const from = addDays(to === EVER ? today() : to, -BATCH_DAYS)
      const found = await readMany<Omit<Tank, 'id'>>(collection(db, BLENDING), [
        ['date', '>=', from],
        ['date', '<=', to],
      ])
      take(
        found.map(({ id, data }) => ({ ...data, id }) as Tank),
        dated(from, to),
      )
      readDownTo = from
      allDaysHeld = true
      redraw()
      to = addDays(from, -1)
    }
  } catch (error) {
    problem = reasonOf(error)
    throw error
  } finally {
    if (mine === round) readDownTo = ''
  }
}

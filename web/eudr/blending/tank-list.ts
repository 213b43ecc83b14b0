// The tanks and compartments that the page holds. The work of a day needs those around it and the compartments, which is
// little; the whole list is read for whoever asks for it, first from the device's copy.
import { redraw } from '#components/screens'
import { BLENDING, type Tank } from '#records/blending'
import { containersOf } from '#eudr/factories'
import { keptList } from '#eudr/kept-list'
import { addDays } from '#utils/dates'
import { type DocsQuery, FirestoreService } from '#utils/firestore-service'
import { modules } from '#utils/modules'

/** A truck's latex may lie in tanks of so many days around it. */
export const AROUND = 3
/** Callers within this time share a read, ms. */
const REUSE = 60_000
/** After so long the device's copy serves, ms. */
const PATIENCE = 1000

export const list = keptList<Tank>(BLENDING, { name: 'eudrBlending', orderBy: 'date' })
export const tanks = list.items

interface Reading {
  began: number
  answer?: Promise<void>
  /** The tanks are there, if only as the device had kept them. */
  held?: boolean
}
export const factoryNow = () => modules.getEudrFactory?.() || modules.currentFactory || ''

/** By factory and day. */
const readings = new Map<string, Reading>()
const keyOf = (factory: string, day: string) => `${factory}|${day}`
let daysReadAt = 0
let problem = ''

/** What went wrong with the last read; '' when it went well. */
export const loadProblem = () => problem || list.problem()
/** Changes when tanks were read. */
export const readAt = () => Math.max(list.loadedAt(), daysReadAt)
/** An empty day stands for all days. */
export const isHeld = (day: string, factory = factoryNow()) =>
  !!list.loadedAt() || !!readings.get(keyOf(factory, day))?.held

const near = (day: string): DocsQuery['where'] => [
  ['date', '>=', addDays(day, -AROUND)],
  ['date', '<=', addDays(day, AROUND)],
]
/** Where latex is blended, those of other factories are of no use. */
const compartments = (factory: string): DocsQuery['where'] => [
  ['materialType', '==', 'coagulum'],
  ...(factory && containersOf(factory) !== 'coagulum' ? ([['factory', 'in', [factory, '']]] as const) : []),
]

async function read(factory: string, day: string, source: DocsQuery['source']) {
  const parts = [near(day), compartments(factory)]
  const answers = await Promise.all(parts.map((where) => FirestoreService.getDocs(BLENDING, { where, source })))
  return answers.flat() as unknown as Tank[]
}

/** They take the place of what the page holds of these days and compartments. */
function take(found: readonly Tank[], factory: string, day: string) {
  const [from, to] = [addDays(day, -AROUND), addDays(day, AROUND)]
  const all = !factory || containersOf(factory) === 'coagulum'
  const isRead = (tank: Tank) =>
    (tank.date >= from && tank.date <= to) ||
    (tank.materialType === 'coagulum' && (all || !tank.factory || tank.factory === factory))
  const next = new Map(tanks.filter((tank) => !isRead(tank)).map((tank) => [tank.id, tank]))
  for (const tank of found) if (tank.date && !tank.deletedAt) next.set(tank.id, tank)
  const newestFirst = (one: Tank, other: Tank) => (one.date < other.date ? 1 : one.date > other.date ? -1 : 0)
  tanks.splice(0, tanks.length, ...[...next.values()].sort(newestFirst))
  daysReadAt = Date.now()
}

/**
 * The tanks around a day, and the compartments, as the server had them after `since`. A weak network does not hold up the
 * page: until the server answers, the device's copy is shown. Fails when it does not answer.
 */
export function ensureDay(day: string, since = Date.now() - REUSE): Promise<void> {
  const factory = factoryNow()
  const key = keyOf(factory, day)
  const before = readings.get(key)
  if (before?.answer && before.began > since) return before.answer
  const mine: Reading = { began: Date.now(), held: before?.held }
  readings.set(key, mine)
  const show = (found: readonly Tank[]) => {
    if (readings.get(key) !== mine) return // a later read knows better
    take(found, factory, day)
    mine.held = true
    redraw()
  }
  const showKept = async () => {
    if (isHeld(day, factory)) return
    const kept = await read(factory, day, 'cache').catch(() => [])
    if (kept.length && !mine.held) show(kept)
  }
  const late = setTimeout(() => void showKept(), PATIENCE)
  problem = ''
  mine.answer = read(factory, day, 'server').then(show, async (error: Error) => {
    mine.answer = undefined // the next caller tries again
    console.warn('[EUDR] eudrBlending', day, error.message)
    await showKept()
    problem = error.message
    throw error
  })
  return mine.answer.finally(() => clearTimeout(late))
}

// The shift plans of the factories: reading and saving them, the factory's shifts and crews, and the shift of a person.
import { type FactoryCode, type LineGroup, lineGroups, type ShiftDefinition, shifts } from '#records/factories'
import {
  CREWS,
  type CrewList,
  FACTORY_SETTINGS,
  SHIFT_SCHEDULES,
  type ShiftEntry,
  type ShiftSchedule,
  shiftScheduleId,
} from '#records/shift-schedules'
import { choices } from '#components/choices'
import { redraw } from '#components/screens'
import { addDays } from '#utils/dates'
import {
  answered,
  collection,
  db,
  doc,
  getDoc,
  getDocs,
  query,
  runTransaction,
  serverTimestamp,
  where,
} from '#utils/db'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { me } from '#utils/me'
import { mergedRows } from '#utils/together/merged-members'
import { modules, publish } from '#utils/modules'
import { QCache } from '#sanxuat/qcache'
import { getDocSoon } from '#utils/lists/read-soon'
import { isOffline } from '#utils/documents/when-saved'
import {
  byProduction,
  endsNextDay,
  otherDay,
  type PlanKind,
  type PlanPair,
  type PlanRow,
  planRows,
  shiftsOfProductionDay,
  withRows,
} from './core/shift-plan'
import { momentOf, planDays } from './core/moments'
import { isPlanned, shiftAt, shiftsOfGroup } from './core/shifts'
import { SanxuatStages } from '#sanxuat/stages'
import { onChanged } from '#utils/news'

const factory = () => modules.currentFactory ?? ''
export const lineGroupsOf = (code: string): readonly LineGroup[] => lineGroups[code as FactoryCode] ?? []
export const groupIds = (code: string) => lineGroupsOf(code).map(({ id }) => id)

// ---- plans

/** Kept for the life of the page; many editors ask for the same days at once. */
const plans = new Map<string, Promise<ShiftSchedule | null>>()
/** Those that have come. */
const read = new WeakMap<Promise<unknown>, ShiftSchedule | null>()

/** The last ones that were read: a tablet that is started while the network is away still has to know its shifts. */
const PLANS_HERE = 'sxShiftPlans'
const MAX_KEPT = 16
const plansHere = () => deviceValue<Record<string, ShiftSchedule | null>>(PLANS_HERE) ?? {}
function keepPlan(id: string, plan: ShiftSchedule | null) {
  const others = Object.entries(plansHere()).filter(([other]) => other !== id)
  keepOnDevice(PLANS_HERE, Object.fromEntries([[id, plan], ...others].slice(0, MAX_KEPT)))
  return plan
}

/** The plan of a day; null when there is none. A failed read is an error, and the next call reads again. */
export function shiftPlan(id: string): Promise<ShiftSchedule | null> {
  let plan = plans.get(id)
  if (!plan) {
    plan = getDoc(doc(db, SHIFT_SCHEDULES, id)).then(
      (stored) => keepPlan(id, (stored.data() as ShiftSchedule | undefined) ?? null),
      (error: unknown) => {
        plans.delete(id)
        const kept = isOffline(error) ? plansHere()[id] : undefined
        if (kept === undefined) throw error
        return kept
      },
    )
    plans.set(id, plan)
    plan.then(
      (found) => read.set(plan!, found),
      () => {},
    )
  }
  return plan
}

/** Forgets one plan, or all. */
export function forgetPlans(id?: string) {
  if (id) plans.delete(id)
  else plans.clear()
}

const idsOf = (kind: PlanKind, day: string) =>
  [day, otherDay(kind, day)].map((one) => shiftScheduleId(factory(), one)) as [string, string]

export async function planPair(kind: PlanKind, day: string): Promise<PlanPair<ShiftSchedule | null>> {
  const [own, other] = await Promise.all(idsOf(kind, day).map(shiftPlan))
  return { own: own ?? null, other: other ?? null }
}

/**
 * Both documents at once, from what is stored at that moment: neighbouring days write the same ones, and somebody else may
 * be planning the same day. `opened`: the rows as the person first saw them.
 */
export async function saveShiftPlan(
  kind: PlanKind,
  day: string,
  rows: readonly PlanRow[],
  opened: readonly PlanRow[] = [],
): Promise<void> {
  // Another factory may be chosen while the rest is read.
  const [code, ids] = [factory(), idsOf(kind, day)]
  const definitions = await shiftDefinitions()
  const refs = ids.map((id) => doc(db, SHIFT_SCHEDULES, id))
  await runTransaction(db, async (transaction) => {
    const [own = null, other = null] = (await Promise.all(refs.map((ref) => transaction.get(ref)))).map(
      (stored) => (stored.data() as ShiftSchedule | undefined) ?? null,
    )
    const groups = [...new Set(rows.map(({ group }) => group))]
    const now = groups.flatMap((group) => planRows(kind, day, group, definitions, { own, other }))
    const merged = mergedRows(opened, rows, now, ({ group, code: shift }) => `${group} ${shift}`)
    const next = withRows(kind, day, merged, { own, other }, groupIds(code))
    const stamps = {
      updatedBy: me.id || null,
      updatedByName: me.name,
      updatedAt: serverTimestamp(),
    }
    const days = [day, otherDay(kind, day)]
    for (const [at, lineSchedules] of [next.own, next.other].entries())
      transaction.set(refs[at]!, { factory: code, date: days[at], lineSchedules, ...stamps }, { merge: true })
  })
  ids.forEach(forgetPlans)
}

const groupOfLine = (line: string) =>
  SanxuatStages.getDCLinesForFactory(factory()).find(({ id }) => id === line)?.lineGroup

/** Shifts that a line works on a day, whatever they serve; null when the plan could not be read. */
export async function shiftsOfLine(line: string, day: string): Promise<ShiftEntry[] | null> {
  const group = groupOfLine(line)
  if (!day || !group) return null
  try {
    return shiftsOfGroup(await shiftPlan(shiftScheduleId(factory(), day)), group).filter(isPlanned)
  } catch {
    return null
  }
}

/** The shifts of a production day of the coagulum factory. Fails when a plan cannot be read. */
export async function productionShifts(line: string, day: string): Promise<ShiftEntry[]> {
  const group = groupOfLine(line)
  return day && group ? shiftsOfProductionDay(group, day, await planPair(byProduction, day)) : []
}

/** The same without a plan that cannot be read. */
export async function shiftsForProductionDay(line: string, day: string): Promise<ShiftEntry[]> {
  const group = groupOfLine(line)
  if (!day || !group) return []
  const [own, other] = await Promise.all(idsOf(byProduction, day).map((id) => shiftPlan(id).catch(() => null)))
  return shiftsOfProductionDay(group, day, { own: own ?? null, other: other ?? null })
}

// ---- at once, for screens

const asked = new WeakSet<Promise<unknown>>()
const failed = new Map<string, number>()
const RETRY_MS = 10_000

/** The same at once; undefined while the plan is being read: the page is drawn again then. */
export function shiftsNow(line: string, day: string): readonly ShiftEntry[] | undefined {
  const group = groupOfLine(line)
  if (!day || !group) return []
  const id = shiftScheduleId(factory(), day)
  if (Date.now() - (failed.get(id) ?? 0) < RETRY_MS) return undefined
  const plan = shiftPlan(id)
  if (read.has(plan)) return shiftsOfGroup(read.get(plan), group).filter(isPlanned)
  if (!asked.has(plan)) {
    asked.add(plan)
    plan.then(
      () => {
        failed.delete(id)
        redraw()
      },
      (error: Error) => {
        console.warn('[shift plans]', error.message)
        failed.set(id, Date.now())
        redraw()
      },
    )
  }
  return undefined
}

/**
 * The shift of a typed time, as far as the plans are known. `absolute`: its moment; without it, or where no shift is planned
 * then, the time goes by the clock in the plan of `day`.
 */
export function shiftOfTime(
  line: string,
  time: string,
  absolute: number | null,
  day: string,
): Pick<ShiftEntry, 'code' | 'name' | 'crew'> | null {
  const plansOf = (days: readonly string[]) => new Map(days.map((one) => [one, shiftsNow(line, one) ?? []]))
  const moment = absolute === null ? undefined : momentOf(absolute, plansOf(planDays(absolute)))
  return moment?.shift ?? shiftAt(time, shiftsNow(line, day))
}

/** The shifts of a production day of the coagulum factory, in the same way. */
export function productionShiftsNow(line: string, day: string): readonly ShiftEntry[] | undefined {
  const [own, before] = [shiftsNow(line, day), shiftsNow(line, addDays(day, -1))]
  return (
    own &&
    before && [
      ...own.filter(({ prodDate = day }) => prodDate === day),
      ...before.filter(({ prodDate }) => prodDate === day),
    ]
  )
}
/** Somebody may have planned it on another machine. */
export const readShiftsAgain = (day: string) =>
  [day, addDays(day, -1)].forEach((one) => forgetPlans(shiftScheduleId(factory(), one)))

/** Some plan could not be read: times may have no shift. */
export const plansFailed = () => failed.size > 0
export function readPlansAgain() {
  failed.clear()
  redraw()
}

// ---- the factory's shifts

const DEPARTMENTS = 'categoryDepartments'
const SHIFT_TYPE = 'ca_sx'
const MAX_AGE_MS = 5 * 60_000
interface Department {
  id: string
  code?: string
  name?: string
  type?: string
  factory?: string
}

let definitions: readonly ShiftDefinition[] = []
let reading: Promise<readonly ShiftDefinition[]> | undefined

async function departmentsOf(code: string): Promise<Department[]> {
  const found = await modules.TabAdmin?.getDepartmentsByType(SHIFT_TYPE).catch((error: Error) => {
    console.warn('[ca sản xuất]', error.message)
    return []
  })
  if (found?.length) return found
  const all = await QCache.get('sx:shifts', MAX_AGE_MS, async () => {
    const { docs } = answered(await getDocs(query(collection(db, DEPARTMENTS), where('type', '==', SHIFT_TYPE))))
    return docs.map((one) => ({ ...one.data(), id: one.id }) as Department)
  })
  return all.filter((one) => one.factory === code)
}

/** The shifts that the administration gives the factory, else the usual ones. */
export function shiftDefinitions(): Promise<readonly ShiftDefinition[]> {
  if (definitions.length) return Promise.resolve(definitions)
  if (reading) return reading
  const code = factory()
  const mine = (code ? departmentsOf(code) : Promise.resolve([]))
    .catch((error: Error) => {
      console.warn('[ca sản xuất]', error.message)
      return []
    })
    .then((found) => {
      const own = found.map(({ id, code: short, name }) => ({ code: short || id, name: name || short || id }))
      if (reading === mine) {
        definitions = own
        reading = undefined
      }
      return own.length ? own : shifts.sanxuat
    })
  reading = mine
  return mine
}

function forgetDefinitions() {
  definitions = []
  reading = undefined
}
onChanged('factory', () => {
  forgetDefinitions()
  forgetPlans()
})
onChanged('departments', () => {
  QCache.drop('sx:shifts')
  forgetDefinitions()
})

/** At once, for names and choices. */
export const knownShifts = (): readonly ShiftDefinition[] => (definitions.length ? definitions : shifts.sanxuat)
export const shiftName = (code: string) => knownShifts().find((shift) => shift.code === code)?.name ?? code

/** The times that a shift usually has: the administration names the factory's shifts without any. */
export function usualTimes(code: string | undefined) {
  const usual = [...knownShifts(), ...shifts.sanxuat].find((one) => one.code === code && one.defaultStart)
  return { startTime: usual?.defaultStart ?? '', endTime: usual?.defaultEnd ?? '' }
}

/**
 * The production day of the sheets that a shift makes: the day on which it ends. One that works until the latex is used up
 * ends about when it usually does.
 */
export function sheetDay({
  code,
  startDate,
  startTime,
  endTime,
  openEnded,
}: Pick<ShiftEntry, 'code' | 'startTime' | 'endTime' | 'openEnded'> & { startDate: string }): string {
  const end = (!openEnded && endTime) || usualTimes(code).endTime
  return addDays(startDate, endsNextDay({ startTime, endTime: end, openEnded: false }) ? 1 : 0)
}

// ---- crews

const CREWS_HERE = 'sanxuat_production_crews'
let crews: readonly string[] = []

function knownCrews() {
  if (crews.length) return crews
  const kept = deviceValue<unknown>(CREWS_HERE)
  crews = Array.isArray(kept) ? kept.map(String) : []
  return crews
}

/** After the administration has changed them. */
export function takeCrews(names: readonly string[]) {
  crews = names
  keepOnDevice(CREWS_HERE, names)
  redraw()
}

/** The names of the crews; those that the device remembers when they cannot be read. */
export async function loadCrews(): Promise<readonly string[]> {
  if (crews.length) return crews
  knownCrews()
  try {
    const list = ((await getDoc(doc(db, FACTORY_SETTINGS, CREWS))).data() as CrewList | undefined)?.crews
    if (Array.isArray(list)) crews = list
    keepOnDevice(CREWS_HERE, crews)
  } catch (error) {
    console.warn('[kíp]', (error as Error).message)
  }
  return crews
}

/** The options of a crew; one that is no longer in the list stays where it is chosen. */
export function crewOptions(selected?: string | null) {
  const known = knownCrews().map((name) => ({ value: name, label: name }))
  const former = selected && !known.some(({ value }) => value === selected)
  return choices(
    [...known, ...(former ? [{ value: selected, label: `${selected} (cũ)` }] : [])],
    selected ?? '',
    '— Ca thực hiện —',
  )
}

// ---- the shift of a person

let person: { id: string; code: string | null } | undefined

/** The production shift of the signed-in person; null for everybody else, who may act for any. Rejects when it is unread. */
export async function userShift(): Promise<string | null> {
  const user = me.record
  if (!user) return null
  if (person?.id === user.id) return person.code
  const department = user.department
    ? ((await getDocSoon(doc(db, DEPARTMENTS, user.department))).data() as Department | undefined)
    : undefined
  const code = department?.type === SHIFT_TYPE ? department.code || null : null
  person = { id: user.id, code }
  return code
}

/** At once; undefined until it was read. */
export const userShiftNow = () => (person && person.id === me.id ? person.code : undefined)

publish({
  _getSchedDoc: (id: string) => shiftPlan(id).catch(() => null),
  _invalidateSchedDoc: forgetPlans,
  _getScheduledShiftsForDcDate: shiftsOfLine,
  _mtShiftsForProdDate: shiftsForProductionDay,
  _getSXShiftsFromAdmin: shiftDefinitions,
  _getSXShiftsCached: knownShifts,
  _forgetSXShifts: forgetDefinitions,
  _ensureSxCrews: loadCrews,
  _sxCrewOptions: crewOptions,
  getUserShiftCode: userShift,
})
declare module '#utils/modules' {
  interface Modules {
    _forgetSXShifts: typeof forgetDefinitions
    _invalidateSchedDoc: typeof forgetPlans
  }
}

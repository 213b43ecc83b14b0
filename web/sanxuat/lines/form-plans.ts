// The shift plans of the production day in the line record's form, and of the day after it.
import { type LineSchedules, type ShiftEntry, shiftScheduleId } from '#records/shift-schedules'
import { runDay } from '#sanxuat/lines/core/line-days'
import { fieldText } from '#sanxuat/processing/form-state'
import { usableShifts } from '#sanxuat/shifts/core/shift-plan'
import { groupIds, shiftOfTime, shiftPlan, shiftsNow } from '#sanxuat/shifts/shift-plans'
import { SanxuatStages } from '#sanxuat/stages'
import { absoluteMinutes, addDays } from '#utils/dates'
import { modules, publish } from '#utils/modules'

/** Usable shifts by line group. `day`: null until they are read. */
export const formPlans = { day: null as LineSchedules | null, next: {} as LineSchedules }

function take(plans: Partial<typeof formPlans>) {
  const { day, next } = Object.assign(formPlans, plans)
  publish({ _cachedLineSchedules: day, _cachedNextDaySchedules: next })
}
take({})

const factory = () => modules.currentFactory ?? ''

let nextDay = ''
/** The usable shifts of the day after, by line group. */
async function loadNextDay(day: string) {
  const id = day && shiftScheduleId(factory(), addDays(day, 1))
  nextDay = id
  take({ next: {} })
  const plan = id ? await shiftPlan(id).catch(() => null) : null
  if (nextDay === id) take({ next: usableShifts(plan, groupIds(factory())) })
}

/** Which days `formPlans.day` holds; '' for none. */
let loaded = ''

/** A night shift counts for the day on which it ends, and stands in the plan of the day on which it begins. */
const planDays = (day: string) => [...new Set([day, fieldText('lineRecordShiftStartDate') || day])]
const keyOf = (days: readonly string[]) => [factory(), ...days].join('|')

/** Rejects when the plan cannot be read: no plan is something else. */
export async function loadFormPlans(day: string) {
  if (!day || !factory()) return
  const days = planDays(day)
  const key = keyOf(days)
  if (key === loaded) return
  loaded = ''
  take({ day: null })
  const groups = groupIds(factory())
  const planOf = (one: string) => shiftPlan(shiftScheduleId(factory(), one))
  const before = planOf(addDays(days.at(-1)!, -1)).catch(() => null) // its night works on in the first hours
  const [plans] = await Promise.all([Promise.all(days.map(planOf)), loadNextDay(day), before])
  if (key !== keyOf(planDays(fieldText('lineRecordProductionDate')))) return
  const usable = plans.map((plan) => usableShifts(plan, groups))
  const schedules = groups.map((group) => [group, usable.flatMap((plan) => plan[group] ?? [])])
  take({ day: Object.fromEntries(schedules) as LineSchedules })
  loaded = key
}

export const plansLoaded = (day: string) => keyOf(planDays(day)) === loaded

/** That of the form, else the one that an oven serves. */
function lineOf(oven: string) {
  const lines = SanxuatStages.getDCLinesForFactory(factory())
  const line =
    lines.find(({ id }) => id === fieldText('lineRecordDCLine')) ?? lines.find(({ ovenId }) => ovenId === oven)
  return line?.id ?? ''
}

const runHere = () =>
  runDay({
    date: fieldText('lineRecordProductionDate'),
    taodongDate: fieldText('lineRecordTaodongDate'),
    shiftStartDate: fieldText('lineRecordShiftStartDate'),
  })

/**
 * The shifts of the oven's run in the form; null while they are not known. The plan of its day may also have the first one of
 * the next run.
 */
export function getScheduleForOven(oven: string): ShiftEntry[] | null {
  const day = runHere()
  const before = addDays(day, -1)
  const shifts = shiftsNow(lineOf(oven), day)
  return shifts?.filter(({ coagDate = before, prodDate = day }) => coagDate === before && prodDate === day) ?? null
}

export const shiftInForm = (oven: string, time: string, day: string) =>
  shiftOfTime(lineOf(oven), time, absoluteMinutes(day, time), runHere())

publish({ _ensureScheduleLoadedForDate: loadFormPlans, _loadNextDaySchedule: loadNextDay, getScheduleForOven })

// The shift that presses the bales of a trolley. Everything here answers at once: undefined while a shift plan is being
// read, and the page is drawn again when it is there.
import type { ShiftEntry } from '#records/shift-schedules'
import { DAY_MINUTES, dayNumber } from '#sanxuat/core/clock'
import { rollingWindows } from '#sanxuat/rolling/core/rolling-windows'
import { shiftsEndingOn } from '#sanxuat/bales/core/tank-balance'
import type { TankTrolley } from '#sanxuat/bales/core/tank-trolleys'
import { exitShift, type ExitShift, pressingShift, type PressingShift } from '#sanxuat/drying/core/trolley-shift'
import { onOrAfter, planDays, type ShiftPlans } from '#sanxuat/shifts/core/moments'
import { shiftsNow, shiftsOfLine } from '#sanxuat/shifts/shift-plans'
import { addDays, isDay, minutesOf } from '#utils/dates'
import { publish } from '#utils/modules'

function plansFor(line: string, days: readonly string[]): ShiftPlans | undefined {
  const plans = days.map((day): [string, readonly ShiftEntry[] | undefined] => [day, shiftsNow(line, day)])
  return plans.every(([, shifts]) => shifts) ? new Map(plans as [string, readonly ShiftEntry[]][]) : undefined
}

/** Null while the trolley is inside. */
export function pressedBy({ dc, raLoAbs }: Pick<TankTrolley, 'dc' | 'raLoAbs'>): PressingShift | null | undefined {
  if (raLoAbs === null || !dc) return null
  const minute = Math.floor(raLoAbs / 60)
  const plans = plansFor(dc, planDays(minute))
  return plans && pressingShift(minute, plans)
}

/** The shift that counts for a production day, with its times and crew. */
export const shiftOfDay = (line: string, day: string, code: string) =>
  expectedShifts(line, day).find((shift) => shift.code === code)

/** The shifts of the plan that end on a day; none while it is being read. */
export const expectedShifts = (line: string, day: string) =>
  day ? shiftsEndingOn(shiftsNow(line, addDays(day, -1)) ?? [], shiftsNow(line, day) ?? []) : []

/** By the run of the oven: its day, lighting and the exit, in minutes of the day. */
function shiftOfExit(
  line: string,
  anchorDay: number,
  ovenStart: number | null,
  exit: number | null | undefined,
): ExitShift | null | undefined {
  if (exit === null || exit === undefined || !line || !Number.isFinite(anchorDay)) return null
  const minute = anchorDay * DAY_MINUTES + exit + (ovenStart !== null && exit < ovenStart ? DAY_MINUTES : 0)
  const plans = plansFor(line, planDays(minute))
  return plans && exitShift(minute, plans)
}

/** The production day of an exit; '' for none. */
export function productionDayOfExitShift(...exit: Parameters<typeof shiftOfExit>): string | undefined {
  const shift = shiftOfExit(...exit)
  return shift === null ? '' : shift?.date
}

/**
 * By the latex in the trolley: `day` is that of the exit. Without it, it left the first time that the clock showed this
 * after the first shift had begun to roll the latex.
 */
function exitOfTrolley(
  line: string,
  coagulated: string,
  time: string,
  day?: string | null,
): PressingShift | null | undefined {
  const minute = minutesOf(time)
  if (!line || !isDay(coagulated) || minute === null) return null
  if (isDay(day)) return pressedBy({ dc: line, raLoAbs: (dayNumber(day) * DAY_MINUTES + minute) * 60 })
  const [own, next] = [shiftsNow(line, coagulated), shiftsNow(line, addDays(coagulated, 1))]
  if (!own || !next) return undefined
  const [first] = rollingWindows(coagulated, { own, next })
  if (!first) return { code: '', crew: '', day: '', endDay: '' }
  const start = (dayNumber(coagulated) + first.dayOffset) * DAY_MINUTES + minutesOf(first.startTime)!
  return pressedBy({ dc: line, raLoAbs: onOrAfter(minute, start) * 60 })
}

publish({
  _exitShiftInfo: shiftOfExit,
  _exitShiftDate: productionDayOfExitShift,
  _hoExitInfo: exitOfTrolley,
  _hoLoadCrew: shiftsOfLine,
})

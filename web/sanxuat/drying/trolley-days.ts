// Gives the trolleys of a drying sheet the production day and shift of their bales.
import type { DryingStage, DryingTrolley } from '#records/line-records'
import type { ShiftEntry } from '#records/shift-schedules'
import { minutesOf } from '#utils/dates'
import { publish } from '#utils/modules'
import { absoluteExitMinute, exitShift, type ExitShift, mostFrequent } from './core/trolley-shift'
import { planDays } from '#sanxuat/shifts/core/moments'
import { shiftsOfLine } from '#sanxuat/shifts/shift-plans'

/** The shift in which a trolley left; `unread` when a plan could not be read and no other one tells the shift. */
async function findShift(line: string, absolute: number): Promise<ExitShift & { unread?: boolean }> {
  const plans = new Map<string, readonly ShiftEntry[]>()
  let unread = false
  for (const day of planDays(absolute)) {
    const shifts = await shiftsOfLine(line, day)
    if (shifts) plans.set(day, shifts)
    else unread = true
  }
  const found = exitShift(absolute, plans)
  return found.ca ? found : { ...found, unread }
}

/** `ovenStart` and `exit` are minutes of the day, counted from the calendar day `day`. */
export async function productionDayOfExit(
  line: string,
  day: string,
  ovenStart: number | null,
  exit: number | null | undefined,
): Promise<ExitShift | null> {
  if (exit === null || exit === undefined || !day) return null
  const { date, ca } = await findShift(line, absoluteExitMinute(day, exit, ovenStart))
  return { date, ca }
}

/** Stamps the trolleys in place and tells the day that most of them share; null when none has left the oven. */
export async function stampProductionDays(sheet: DryingStage | null | undefined, line: string, day: string) {
  if (!sheet?.trolleyDrying || !day) return null
  const ovenStart = minutesOf(sheet.ovenStartTime)
  const found = new Map<number, ReturnType<typeof findShift>>()
  const days: string[] = []
  for (const trolley of sheet.trolleyDrying) {
    const exit = minutesOf(trolley.timeOut)
    if (exit === null) continue
    const absolute = absoluteExitMinute(day, exit, ovenStart)
    if (!found.has(exit)) found.set(exit, findShift(line, absolute))
    const { date, ca, unread } = await found.get(exit)!
    if (!date) continue
    // Without its plan a shift over midnight cannot be seen: an earlier stamp that fits the exit knows better.
    const { ngaySanXuat: stamped, raLoCa } = trolley
    const keep = unread && raLoCa && (stamped === date || stamped === planDays(absolute + 1440)[0])
    if (!keep) trolley.ngaySanXuat = date
    if (ca) trolley.raLoCa = ca
    days.push(trolley.ngaySanXuat!)
  }
  return mostFrequent(days)
}

/** The same for trolleys that left on several days. */
export async function stampExits(trolleys: readonly DryingTrolley[], line: string) {
  const days = new Map<string, DryingTrolley[]>()
  for (const trolley of trolleys)
    if (trolley.timeOut && trolley.dateOut) days.set(trolley.dateOut, [...(days.get(trolley.dateOut) ?? []), trolley])
  for (const [day, trolleyDrying] of days) await stampProductionDays({ trolleyDrying }, line, day)
}

publish({ _thungNgaySanXuat: productionDayOfExit, _applySayProductionDates: stampProductionDays })

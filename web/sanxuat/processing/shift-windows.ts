// The rolling shifts of the lines for the day in view, kept so that typing never waits for a plan.
//
//   await loadWindows('MN1', coagulated)          // once, when the table opens
//   windowOf(windowsOf('MN1', coagulated), time)  // at every key: the shift of a typed time; undefined while unknown
//
// A day's plan holds the shifts of several batches. What is worked on the day in view goes by `coagulationDay()`, also
// for troughs that coagulated earlier and had to wait.
import { redraw } from '#components/screens'
import type { ProcessingLine } from '#records/factories'
import { SHIFT_SCHEDULES, type ShiftSchedule, shiftScheduleId } from '#records/shift-schedules'
import { type RollingWindow, rollingWindows, shiftColours } from '#sanxuat/rolling/core/rolling-windows'
import type { ShiftChip } from '#sanxuat/labels'
import { forgetPlans, shiftName, shiftPlan, shiftsOfLine } from '#sanxuat/shifts/shift-plans'
import { SanxuatStages } from '#sanxuat/stages'
import { processing } from './processing-state'
import { addDays } from '#utils/dates'
import { db, doc, onSnapshot } from '#utils/db'
import { modules, publish } from '#utils/modules'

/** The latex that the day in view works: it was poured the day before. */
export const coagulationDay = () => processing.date && addDays(processing.date, -1)

const kept = new Map<string, readonly RollingWindow[]>()
const key = (line: string, day: string) => `${modules.currentFactory}|${line}|${day}`

/** At once; undefined until they were loaded. */
export const rollingWindowsOf = (line: string, day: string) => kept.get(key(line, day))

/**
 * By their start; empty without a plan. Plans are read once and again when they were changed here, so this may be called
 * whenever a table opens. A plan that cannot be read is an error.
 */
export async function loadWindows(line: string, day: string): Promise<readonly RollingWindow[]> {
  const place = key(line, day)
  const [own, next] = await Promise.all([day, addDays(day, 1)].map((one) => shiftsOfLine(line, one)))
  if (!own || !next) throw new Error('Chưa đọc được lịch ca.')
  const windows = rollingWindows(day, { own, next })
  kept.set(place, windows)
  return windows
}

/** The lines that roll field latex. */
export const rollingLines = (): ProcessingLine[] =>
  SanxuatStages.getDCLinesForFactory(modules.currentFactory ?? '').filter(({ lineGroup }) => lineGroup === 'muNuoc')

let failed = ''
/** The plan of the day in view could not be read: no time has a shift. */
export const planUnread = () => !!failed && failed === coagulationDay()

let followed = { ids: '', stop: () => {} }

/** Somebody plans the day, or corrects it, on another machine: the tables that are open go by it at once. */
function followPlans(day: string) {
  const ids = [day, addDays(day, 1)].map((one) => shiftScheduleId(modules.currentFactory ?? '', one))
  if (followed.ids === ids.join()) return
  followed.stop()
  const mine = { ids: ids.join(), stop: () => stops.forEach((stop) => stop()) }
  const shiftsIn = (plan: ShiftSchedule | null | undefined) =>
    JSON.stringify(plan?.lineSchedules ?? plan?.shifts ?? null)
  const stops = ids.map((id) =>
    onSnapshot(
      doc(db, SHIFT_SCHEDULES, id),
      async (stored) => {
        if (stored.metadata.fromCache) return
        const known = await shiftPlan(id).catch(() => undefined)
        if (followed !== mine || shiftsIn(known) === shiftsIn(stored.data() as ShiftSchedule | undefined)) return
        forgetPlans(id)
        await loadPlans()
        redraw()
      },
      (error) => {
        console.warn('[shift plans]', error.message)
        if (followed === mine) followed = { ids: '', stop: () => {} }
      },
    ),
  )
  followed = mine
}

/** The shifts of all lines; see `planUnread`. */
export async function loadPlans() {
  const day = coagulationDay()
  if (day) followPlans(day)
  try {
    await Promise.all(rollingLines().map(({ id }) => loadWindows(id, day)))
    failed = ''
  } catch (error) {
    console.warn('[shift plans]', error)
    failed = day
  }
}

/** How a shift is shown: its name in the factory, its colours and its number. */
export const shiftInfo = (code: string | null | undefined): ShiftChip & { number: number } => ({
  name: (code && shiftName(code)) || 'Ca ?',
  ...shiftColours(code),
})

publish({
  _cmCaWindows: (line: string, day: string) => loadWindows(line, day).catch(() => []),
  _cmCaInfo: (record: { shift?: string } | null | undefined) => shiftInfo(record?.shift),
  _cmCaInfoByCode: shiftInfo,
})

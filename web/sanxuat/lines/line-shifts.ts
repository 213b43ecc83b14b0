// The shift of a line record: those that the plan has for its latex and day, and the production day that follows from it.
import type { LineRecord } from '#records/line-records'
import type { ShiftEntry } from '#records/shift-schedules'
import { type RollingWindow, rollingWindows } from '#sanxuat/rolling/core/rolling-windows'
import { endsNextDay } from '#sanxuat/shifts/core/shift-plan'
import {
  knownShifts,
  sheetDay,
  shiftDefinitions,
  shiftName,
  shiftsForProductionDay,
  shiftsOfLine,
  usualTimes,
} from '#sanxuat/shifts/shift-plans'
import { isCoagulumLine } from '#sanxuat/stages'
import { selectInput } from '#sanxuat/processing/form-fields'
import { formState, setField, setFieldList, fieldText } from '#sanxuat/processing/form-state'
import { addDays, showShortDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { redraw } from '#components/screens'

/** A shift that can be chosen, with the days on which it begins and ends. */
export interface OfferedShift extends Pick<RollingWindow, 'code' | 'startDate' | 'startTime'> {
  /** The code, "@@" and the first day. */
  value: string
  label: string
  endDate: string
  crew: string
}

const offered = () => (formState.lists.lineRecordShifts ?? []) as readonly OfferedShift[]
const shiftValue = (code: string, startDate: string) => (code ? `${code}@@${startDate}` : '')
export const shiftOfChoice = (value: string) => value.split('@@')[0]!
export const chosenShift = () => offered().find(({ value }) => value === fieldText('lineRecordShift'))

type Planned = Pick<ShiftEntry, 'code' | 'name' | 'startTime' | 'endTime' | 'openEnded' | 'crew'> & {
  startDate: string
}

function offer(shift: Planned) {
  const { code, name, startTime, endTime = '', openEnded = false, crew = '', startDate } = shift
  const endDate = sheetDay(shift)
  const hours = startTime ? ` · ${startTime}–${openEnded ? 'hết mủ' : endTime}` : ''
  const days = endDate === startDate ? showShortDay(startDate) : `${showShortDay(startDate)} → ${showShortDay(endDate)}`
  const label = `${name || shiftName(code)}${hours} (${days})`
  return { value: shiftValue(code, startDate), label, code, startDate, startTime, endDate, crew }
}

/** Latex that coagulated on `coagulated` is rolled by its own shifts; what had to wait, by those of the production day. */
async function plannedShifts(line: string, coagulated: string, day: string): Promise<OfferedShift[]> {
  if (isCoagulumLine(line)) {
    const planned = await shiftsForProductionDay(line, day)
    return planned.map((shift) => offer({ ...shift, startDate: addDays(day, shift.dayOffset === -1 ? -1 : 0) }))
  }
  const days = [...new Set([coagulated, addDays(day, -1), addDays(day, -2)])].filter(Boolean)
  const plans = new Map<string, Promise<ShiftEntry[] | null>>()
  const plan = async (one: string) => {
    if (!plans.has(one)) plans.set(one, shiftsOfLine(line, one))
    return (await plans.get(one)) ?? []
  }
  const found: OfferedShift[] = []
  for (const one of days)
    for (const window of rollingWindows(one, { own: await plan(one), next: await plan(addDays(one, 1)) })) {
      const shift = offer(window)
      const fits = one === coagulated || shift.endDate === day
      if (fits && !found.some(({ value }) => value === shift.value)) found.push(shift)
    }
  return found.sort((a, b) => `${a.startDate}${a.startTime}`.localeCompare(`${b.startDate}${b.startTime}`))
}

/** Without a plan: the factory's usual shifts, as they end on the production day. */
const usualShifts = (day: string) =>
  knownShifts().map(({ code, name }) => {
    const times = usualTimes(code)
    const night = endsNextDay({ ...times, openEnded: false })
    return offer({ code, name, ...times, startDate: addDays(day, night ? -1 : 0) })
  })

let asked = 0
/**
 * Fills the list of shifts for the line and days in the form, and chooses `code`; null chooses none, or that of `chosen`, where
 * the list still has it.
 */
export async function offerShifts(code: string | null = null, chosen?: string) {
  const mine = ++asked
  const [line, coagulated, day] = ['lineRecordDCLine', 'lineRecordTaodongDate', 'lineRecordProductionDate'].map(
    fieldText,
  )
  await shiftDefinitions()
  const planned = line && day ? await plannedShifts(line, coagulated!, day) : []
  if (mine !== asked) return
  const list = planned.length || !day ? planned : usualShifts(day)
  const started = fieldText('lineRecordShiftStartDate')
  if (code && !list.some(({ value }) => value === shiftValue(code, started))) {
    // The sheet keeps its shift, whatever the plan says now.
    const kept = offer({ code, name: shiftName(code), ...usualTimes(code), startDate: started || day! })
    list.push({ ...kept, endDate: day || kept.endDate })
  }
  setFieldList('lineRecordShifts', list)
  const kept = list.some(({ value }) => value === chosen) ? chosen : ''
  setField('lineRecordShift', code ? shiftValue(code, started || day!) : kept)
  redraw()
}

export const shiftInput = () =>
  selectInput(
    'lineRecordShift',
    offered().map(({ value, label, startDate, endDate }) => ({
      value,
      label,
      data: { startday: startDate, endday: endDate },
    })),
    '-- Chọn ca --',
  )

/** When the shift of a sheet began, for its times; older sheets are known by the usual times of their shift. */
export function windowsFor({ shift, shiftStartDate, date }: Partial<LineRecord>): RollingWindow[] {
  const ofCode = offered().filter(({ code }) => code === shift)
  const own = ofCode.find(({ startDate }) => startDate === shiftStartDate) ?? ofCode[0]
  const startTime = own?.startTime || usualTimes(shift).startTime
  const startDate = shiftStartDate || own?.startDate || date || ''
  return startTime ? [{ code: shift, startTime, startDate } as RollingWindow] : []
}

publish({ _populateLineRecordShifts: offerShifts })

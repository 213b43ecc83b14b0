// The sheets of a shift name its crew. When crews swap, the plan is put right afterwards, and the sheets follow it.
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { SHIFT_SCHEDULES, type ShiftSchedule } from '#records/shift-schedules'
import { correct } from '#backend/jobs/correct'
import { onWrite } from '#backend/jobs/index'

/** One day may have a shift twice, for the latex of two days. */
function crewOf({ lineSchedules }: ShiftSchedule, { lineGroup = '', shift, taodongDate }: LineRecord) {
  const entries = lineSchedules?.[lineGroup]?.filter(({ code, active }) => code === shift && active !== false)
  return (entries?.find(({ coagDate }) => coagDate === taodongDate) ?? entries?.[0])?.crew
}

onWrite(SHIFT_SCHEDULES, ({ backend: { documents }, before, after }) => {
  if (!after?.date || JSON.stringify(before?.lineSchedules) === JSON.stringify(after.lineSchedules)) return
  const { date: shiftStartDate, factory } = after
  correct(documents, LINE_RECORDS, { shiftStartDate, factory }, (sheet) => {
    const crew = crewOf(after, sheet)
    return crew && sheet.crew !== undefined ? { crew } : undefined // a campaign of several days names none
  })
})

// The processing date: its tanks, line records and shift plan are read together.
import { loadLineRecords } from '#sanxuat/lines/day-records'
import { renderDailyShiftSchedule } from '#sanxuat/shifts/shift-panel'
import { today } from '#utils/dates'
import { modules } from '#utils/modules'
import { mes } from './processing-state'
import { showStage } from './stage-in-view'
import { loadTanks } from './tanks-in-view'

export async function initMESDate() {
  mes.date ||= today()
  await onMESDateChange()
}

export async function onMESDateChange(day = mes.date) {
  if (!day) return
  mes.date = day
  // Treatment and coagulation belong to one day of reception: the tank board follows.
  const board = modules.EudrBlending
  const shown = board?.getWorkDate() // none: all days
  if (shown && shown !== day)
    try {
      board!.setWorkDate(day)
    } catch (error) {
      console.warn('[tank board]', error)
    }
  const read = [loadTanks(day), loadLineRecords()]
  mes.dayRead = Promise.allSettled([...read, renderDailyShiftSchedule(day)])
  await Promise.all(read)
  showStage()
}

/** From the tank board, which has just changed its own day. */
export async function syncMesDate(day: string) {
  if (day && day !== mes.date) await onMESDateChange(day)
}

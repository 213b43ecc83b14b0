// The processing date: its tanks, line records and shift plan are read together.
import { readAround } from '#sanxuat/batches/batch-list'
import { loadLineRecords } from '#sanxuat/lines/day-records'
import { renderDailyShiftSchedule } from '#sanxuat/shifts/shift-panel'
import { viewHeld, whenStored } from '#sanxuat/view-held'
import { followCurrent, timeNow, today } from '#utils/dates'
import { me } from '#utils/me'
import { modules } from '#utils/modules'
import { openSheets } from './day-sheets'
import { processing } from './processing-state'
import { isBatchStage, showStage } from './stage-in-view'
import { loadTanksInView } from './tanks-in-view'

const follow = followCurrent(today)
const NIGHT_ENDS = '06:00'

export async function initMESDate() {
  await goToDay(follow(processing.date || today()))
}

/** For what is begun on a page that stayed open over night. */
export async function followToday() {
  const day = follow(processing.date)
  if (day !== processing.date) await goToDay(day)
}

/**
 * Nobody presses a button on a screen that hangs on the wall: it goes on with the new day by itself, once the night shift,
 * which works under the day before, has gone home.
 */
function followOnWall() {
  const isLeft = !!chosenOn && processing.date === chosenOn && chosenOn !== today()
  if (!me.writes && isLeft && timeNow() >= NIGHT_ENDS) void goToDay(today())
}
setInterval(followOnWall, 60_000)

/** The present day when the day in view was chosen. */
export let chosenOn = ''

/** Shows this day's production; the tank board goes with it. */
export async function goToDay(day = processing.date) {
  if (!day) return
  if (day !== processing.date && viewHeld()) await whenStored()
  if (day !== processing.date || !chosenOn) {
    follow(day) // chosen today, yesterday stays
    chosenOn = today()
  }
  processing.date = day
  // Treatment and coagulation belong to one day of reception: the tank board follows.
  const board = modules.EudrBlending
  const shown = board?.getWorkDate() // none: all days
  if (shown && shown !== day)
    try {
      board!.setWorkDate(day)
    } catch (error) {
      console.warn('[tank board]', error)
    }
  void readAround(day)
  const [tanks, records] = [loadTanksInView(day), loadLineRecords()]
  processing.dayRead = Promise.allSettled([tanks, records, renderDailyShiftSchedule(day)])
  if (isBatchStage(processing.stage)) await tanks
  else void openSheets() // their tables stand on these, and on no tank
  await records
  showStage()
  await tanks
}

/** From the tank board, which has just changed its own day. */
export async function syncMesDate(day: string) {
  if (day && day !== processing.date) await goToDay(day)
}

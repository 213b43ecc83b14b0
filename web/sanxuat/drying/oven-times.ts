// The run of the oven in the drying section: the log of temperatures, entries and exits at the interval, and the heat.
import { showConfirm } from '#components/dialog'
import { redraw } from '#components/screens'
import {
  burnerLimit,
  entryTimes,
  exitTimes,
  heatOf,
  planEnd,
  runSummary,
  showDuration,
  showTemperatures,
  temperatureProblem,
  temperaturesOf,
  temperatureSlots,
} from '#sanxuat/drying/core/oven-run'
import { fieldNumber, fieldText } from '#sanxuat/processing/form-state'
import { minutesOf } from '#utils/dates'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { readNumber } from '#utils/numbers'
import {
  collectLog,
  type DryingRow,
  exitInterval,
  ovenLog,
  logRowOf,
  ovenId,
  typedOvenTimes,
  dryingRows,
} from './drying-sheet'
import { resolveShift, tellRefused } from './drying-shifts'
import { getScheduleForOven } from '#sanxuat/lines/form-plans'

// ---- temperatures

const limit = () => burnerLimit(fieldText('paramNhienLieu'))

/**
 * Appends to the log in place and draws nothing itself; void drops the new length that push
 * returns.
 */
export const addTempRow = (from = '', to = '') => void ovenLog.rows.push(logRowOf({ from, to }))

/**
 * Each check that can refuse comes before ovenLog.rows is replaced. A missing time, an empty list
 * of slots or a declined question therefore leaves the log exactly as it was.
 */
export async function generateTempTimeSlots() {
  const [start, shutdown] = [fieldText('ovenStartTime'), fieldText('ovenShutdownTime')]
  const [first, last] = [minutesOf(start), minutesOf(shutdown)]
  // Compared with null and not tested for truth, because midnight is minute 0 and a valid time.
  if (first === null || last === null)
    return notify('Nhập giờ mở lò và giờ tắt lò trước để tự sinh dòng nhiệt độ', 'warning')
  const slots = temperatureSlots(start, shutdown)
  if (!slots.length) return notify('Giờ mở lò phải trước giờ tắt lò', 'warning')
  // What was read off the burners stays with its half hour.
  const known = new Map(ovenLog.rows.map((row) => [row.from, row]))
  // Only rows that carry a reading for either burner count as lost; rows without one go without a
  // question. A row from 06:15 with a reading is lost when no new slot starts at 06:15, however
  // close its neighbours are.
  const lost = ovenLog.rows.filter(({ from, burner1, burner2 }) => {
    return (burner1 || burner2) && !slots.some((slot) => slot.from === from)
  })
  const question = `${lost.length} dòng đã ghi nhiệt độ không khớp khung giờ mới và sẽ bị bỏ. Tiếp tục?`
  if (lost.length && !(await showConfirm(question))) return
  ovenLog.rows = slots.map(({ from, to }) => {
    const row = known.get(from)
    // The known row object itself is kept and only its end changes, so its readings and its key
    // survive. The table keys its lines on that key.
    return row ? Object.assign(row, { to }) : logRowOf({ from, to })
  })
  const span = `${showDuration(last - first)} từ ${start} đến ${shutdown}`
  redraw()
  notify(`Đã tạo ${slots.length} khung giờ nhiệt độ (${span})`, 'success')
}

/**
 * Worked out from the rows at each call. The drawing of the log and the validation both go through
 * here, so they show the same problem.
 */
export const wrongTemperatureRows = () => temperatureProblem(ovenLog.rows)

/** Says the first problem of the log. */
function temperaturesAreRight() {
  // An empty message means that the log has no problem, hence the negation: true lets the caller
  // go on.
  const { message } = wrongTemperatureRows()
  if (message) notify(message, 'warning')
  return !message
}

/**
 * Only a reading above the limit warns; one equal to it is still fine. With a limit of 900, 900
 * gives param-ok and 901 param-warning. Text that is not a number gets no look at all. The limit
 * is read from the fuel field at each call, so another fuel changes the looks at the next drawing.
 */
export function checkTempRange(typed: string): '' | 'param-ok' | 'param-warning' {
  const reading = readNumber(typed)
  return reading === null ? '' : reading > limit() ? 'param-warning' : 'param-ok'
}

// ---- the heat of a trolley

const getTrolleyHeatInfo = (row: DryingRow) => heatOf(row, typedOvenTimes())

/**
 * Keyed by the status that heatOf reports, so a new status there needs an entry here. The empty
 * mark of a normal run makes the table leave the mark out.
 */
const marks = { normal: '', warmup: 'KĐ', shutdown: 'TL', both: 'KĐ+TL' }

/** What stands in the cell: "4h30m", its mark, the temperatures, and all of it in words. */
export function heatCell(row: DryingRow) {
  const heat = getTrolleyHeatInfo(row)
  // Null tells the table to draw a dash. A heat of 0 minutes is not null and still gets a cell.
  if (heat.minutes === null) return null
  const seen = temperaturesOf(row, typedOvenTimes(), collectLog(), limit())
  const temperatures = showTemperatures(seen)
  const inWords = temperatures && `Nhiệt độ trong lò: ${temperatures}${seen.overheated ? ' (VƯỢT NGƯỠNG)' : ''}`
  return {
    duration: showDuration(heat.minutes),
    mark: marks[heat.status],
    temperatures,
    overheated: seen.overheated,
    title: [...heat.badges, inWords].filter(Boolean).join(' · '),
  }
}

// ---- entries and exits

/** The trolleys after this one enter at the interval, but for those whose entry somebody knows. */
export function autoFillEntryTimes(from?: DryingRow) {
  const list = dryingRows()
  // Without a row, the start handed to entryTimes is undefined instead of a position. The pairs
  // that come back hold a position in this same list, so the list must not be reordered in
  // between.
  for (const [at, time] of entryTimes(list, exitInterval(), from && list.indexOf(from))) {
    const row = list[at]!
    // An entry that still equals the last reckoned one may move; anything else was typed and
    // stays. With 06:20 reckoned, a cell showing 06:20 is filled anew, while one changed to 06:25
    // is passed over.
    if (row.timeIn.trim() && row.timeIn !== row.reckonedIn) continue
    // Both fields are set together, as their equality is what marks the entry as reckoned at the
    // next run.
    row.timeIn = row.reckonedIn = time
    resolveShift(row, 'in', true)
  }
}

export function autoFillExitTimes() {
  const list = dryingRows()
  if (!list.length) return
  // An interval of 0 is refused just like an empty one.
  if (!exitInterval()) return notify('Nhập chu kỳ ra lò (phút) để tính giờ ra lò', 'warning')
  const shutdown = fieldText('ovenShutdownTime')
  // The number of trolleys in the oven is the first of the two fields that is not 0, else the
  // number of rows. With 0 in the first and 12 in the second, 12 is used.
  const exits = exitTimes(list, {
    ...typedOvenTimes(),
    interval: exitInterval(),
    trolleys: fieldNumber('paramSoThungTrongLo') || fieldNumber('paramSoThungSayDC') || list.length,
    planEnd: planEnd(getScheduleForOven(ovenId())),
  })
  // Refusals are gathered over all the exits and told once after the loop, not in a message for
  // each trolley.
  const refused: string[] = []
  for (const [at, time] of exits.times) {
    const row = list[at]!
    row.timeOut = time
    refused.push(resolveShift(row, 'out', true))
  }
  tellRefused(refused)
  const bound = shutdown ? 'giờ tắt lò' : 'giờ kết thúc ca'
  const more = shutdown ? '' : ' — nhập "Giờ tắt lò" (muộn hơn) rồi bấm lại để tính đủ thùng'
  if (exits.stay) notify(`${exits.stay} thùng ra sau ${bound} (${exits.latest}) → giữ trong lò${more}`, 'warning')
  else notify(`Đã tính giờ ra lò cho ${list.length} thùng (chu kỳ ${fieldText('exitInterval')} phút)`, 'success')
}

/** "TG khởi động: 1h15m" and "TG chạy sau thùng cuối: 50m". */
export function ovenSummary(): string[] {
  // Null leaves a part out of the summary, while a duration of 0 minutes is still shown.
  const { warmUp, afterLast } = runSummary(dryingRows(), typedOvenTimes())
  return [
    warmUp === null ? '' : `TG khởi động: ${showDuration(warmUp)}`,
    afterLast === null ? '' : `TG chạy sau thùng cuối: ${showDuration(afterLast)}`,
  ].filter(Boolean)
}

publish({
  generateTempTimeSlots,
  _validateTempRanges: temperaturesAreRight,
  // Wrapped so that an argument from an outside caller is not taken for the row to start from.
  autoFillEntryTimes: () => autoFillEntryTimes(),
  autoFillExitTimes,
  /** It follows from the rows at each drawing. */
  updateOvenSummary: () => redraw(),
})

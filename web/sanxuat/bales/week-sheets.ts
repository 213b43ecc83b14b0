// The line records of the day in view and of the six days before it: trolleys of a tank leave the oven over several days.
// Older tanks come along while bales of theirs wait for a lot.
import { redraw } from '#components/screens'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { daySheets, sheetsRead } from '#sanxuat/processing/day-sheets'
import { processing } from '#sanxuat/processing/processing-state'
import { spillDays } from '#sanxuat/rolling/core/rolling-windows'
import { addDays } from '#utils/dates'
import { answered, collection, db, getDocs, query, where } from '#utils/db'
import { modules, publish } from '#utils/modules'

const DAYS = 7
/** Read once for a day: it only adds what the lists that follow the store do not reach. */
const week = { place: '', records: [] as LineRecord[], reading: '', failed: '' }
/** Sheets by the day of their latex. */
const earlier = new Map<string, readonly LineRecord[]>()
/** As many days as one question takes. */
const MOST_DAYS = 30
const here = () => (modules.currentFactory && processing.date ? `${modules.currentFactory}|${processing.date}` : '')

/** Are the sheets of all these days known? */
export const weekRead = () => !!week.place && week.place === here()
/** Older sheets could not be read: tanks may be missing. */
export const weekFailed = () => !!week.failed && week.failed === here()

/** The sheets of the day in view and of the six days before. */
export async function loadWeekSheets(): Promise<void> {
  const place = here()
  if (!place || week.place === place || week.reading === place) return
  week.reading = place
  try {
    const days = Array.from({ length: DAYS }, (_, at) => addDays(processing.date, -at))
    const { docs } = answered(
      await getDocs(
        query(collection(db, LINE_RECORDS), where('factory', '==', modules.currentFactory), where('date', 'in', days)),
      ),
    )
    if (here() !== place) return
    week.records = docs
      .map((one) => ({ ...one.data(), id: one.id }) as LineRecord)
      .filter(({ deletedAt }) => !deletedAt)
    week.place = place
    week.failed = ''
  } catch (error) {
    console.warn('[hoBalWide] nạp 7 ngày lỗi (dùng ngày đang xem):', (error as Error).message)
    if (here() === place) week.failed = place
  } finally {
    if (week.reading === place) week.reading = ''
    redraw()
  }
}

/** The sheets of latex that coagulated on these days, as far as the week does not reach them. */
export async function readEarlier(days: readonly string[]): Promise<void> {
  const factory = modules.currentFactory ?? ''
  const missing = days.filter((day) => !earlier.has(`${factory}|${day}`)).slice(-MOST_DAYS)
  if (!missing.length) return
  const { docs } = answered(
    await getDocs(
      query(collection(db, LINE_RECORDS), where('factory', '==', factory), where('taodongDate', 'in', missing)),
    ),
  )
  const records = docs.map((one) => ({ ...one.data(), id: one.id }) as LineRecord).filter(({ deletedAt }) => !deletedAt)
  for (const day of missing)
    earlier.set(
      `${factory}|${day}`,
      records.filter(({ taodongDate }) => taodongDate === day),
    )
  redraw()
}
const earlierHere = () =>
  [...earlier].flatMap(([key, records]) => (key.startsWith(`${modules.currentFactory}|`) ? records : []))

/** The sheets of the week, each once. Those that the page follows are as they are now. */
export function weekSheets(): LineRecord[] {
  const current = daySheets()
  if (week.place !== here()) return current
  const ids = new Set(current.map(({ id }) => id))
  const inWeek = new Set(week.records.map(({ id }) => id))
  const followed = sheetsRead() ? spillDays(processing.date) : []
  const older = week.records.filter(
    ({ id, date, taodongDate = '' }) => !ids.has(id) && date !== processing.date && !followed.includes(taodongDate),
  )
  const waiting = earlierHere().filter(({ id, date = '' }) => !ids.has(id) && !inWeek.has(id) && date < processing.date)
  return [...current, ...older, ...waiting]
}

export const sheetOfWeek = (id: string) => weekSheets().find((record) => record.id === id)

publish({ _hoBalLoadWide: loadWeekSheets, _hoLotWideRecs: weekSheets, _hoLotFindRec: sheetOfWeek })

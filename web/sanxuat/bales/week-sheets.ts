// The line records of the day in view and of the six days before it: trolleys of a tank leave the oven over several days.
import { redraw } from '#components/screens'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { daySheets, sheetsRead } from '#sanxuat/processing/day-sheets'
import { mes } from '#sanxuat/processing/processing-state'
import { spillDays } from '#sanxuat/rolling/core/rolling-windows'
import { addDays } from '#utils/dates'
import { collection, db, getDocs, query, where } from '#utils/db'
import { modules, publish } from '#utils/modules'

const DAYS = 7
/** Read once for a day: it only adds what the lists that follow the store do not reach. */
const week = { place: '', records: [] as LineRecord[], reading: '', failed: '' }
const here = () => (modules.currentFactory && mes.date ? `${modules.currentFactory}|${mes.date}` : '')

/** Are the sheets of all these days known? */
export const weekRead = () => !!week.place && week.place === here()
/** Older sheets could not be read: tanks may be missing. */
export const weekFailed = () => !!week.failed && week.failed === here()

/** The sheets of the day in view and of the six days before. */
export async function _hoBalLoadWide(): Promise<void> {
  const place = here()
  if (!place || week.place === place || week.reading === place) return
  week.reading = place
  try {
    const days = Array.from({ length: DAYS }, (_, at) => addDays(mes.date, -at))
    const { docs } = await getDocs(
      query(collection(db, LINE_RECORDS), where('factory', '==', modules.currentFactory), where('date', 'in', days)),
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

/** The sheets of the week, each once. Those that the page follows are as they are now. */
export function _hoLotWideRecs(): LineRecord[] {
  const current = daySheets()
  if (week.place !== here()) return current
  const ids = new Set(current.map(({ id }) => id))
  const followed = sheetsRead() ? spillDays(mes.date) : []
  const older = week.records.filter(
    ({ id, date, taodongDate = '' }) => !ids.has(id) && date !== mes.date && !followed.includes(taodongDate),
  )
  return [...current, ...older]
}

export const sheetOfWeek = (id: string) => _hoLotWideRecs().find((record) => record.id === id)

const names = { _hoBalLoadWide, _hoLotWideRecs, _hoLotFindRec: sheetOfWeek }
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}

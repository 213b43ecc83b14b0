// The attendance of a month: a mark for each worker and day. The server makes it of plans and weighings; where it has not
// yet, the page makes one of the plans alone.
import type { AttendanceMonth } from '#records/attendance-months'
import type { TappingPlan } from '#records/tapping-plans'
import type { Weighing } from '#records/weighings'
import { dayOf, lastDay, type StoredDate } from '#utils/dates'
import type { Attending } from './day'
import { isOnLeave, isDayAtWork, type PanelPeriods, type Place, placeOf } from './placement'
import { substitutesOf } from './plan-check'

export type DayMarks = AttendanceMonth['cells']
export interface MonthWorker {
  id: string
  ten: string
  doi: string
  to: string
  cells: DayMarks
  /** Days at work, and on leave. */
  cong: number
  nghi: number
  canhBao: boolean
}

/** So many days on leave are worth a word. */
export const MANY_LEAVE_DAYS = 4
export const daysInMonth = (month: string) => Number(lastDay(month).slice(8))

/** From which day on a month's table is incomplete: it was made before the month had ended, and days have passed since. */
export function incompleteFrom(month: string, madeAt: StoredDate, today: string) {
  const made = dayOf(madeAt)
  return made && made <= lastDay(month) && made < today ? made : ''
}

function count(cells: DayMarks) {
  const marks = Object.values(cells)
  const nghi = marks.filter((mark) => mark === 'N').length
  return { cong: marks.length - nghi, nghi }
}

/** Of the plans alone: planned is at work unless marked as on leave. */
export function liveMonth(
  plans: readonly TappingPlan[],
  { periods, resigned, inScope }: Pick<Attending, 'periods' | 'resigned' | 'inScope'>,
): MonthWorker[] {
  const workers = new Map<string, { ten: string; place: Place; cells: DayMarks }>()
  const placed = new Map<string, Place>()
  const inOrder = [...plans].sort((one, other) => (one.ngay === other.ngay ? 0 : one.ngay < other.ngay ? -1 : 1))
  for (const plan of inOrder) {
    const { ngay, idnhanvien: id, ten_nhanvien } = plan
    const place = placeOf(periods, plan)
    if (!id || resigned(id, ngay) || !inScope(place)) continue
    const worker = workers.get(id) ?? { ten: id, place, cells: {} }
    workers.set(id, worker)
    if (worker.ten === id) worker.ten = ten_nhanvien || id
    // The day's first panel tells the place.
    const day = `${id} ${ngay}`
    if (!placed.has(day)) placed.set(day, place)
    worker.place = placed.get(day)!
    const cell = String(Number(ngay.slice(8)))
    if (isOnLeave(plan)) worker.cells[cell] = 'N'
    else worker.cells[cell] ??= 'X'
  }
  return [...workers].map(([id, { ten, place, cells }]) => {
    const counted = count(cells)
    return { id, ten, ...place, cells, ...counted, canhBao: counted.nghi >= MANY_LEAVE_DAYS }
  })
}

interface Day {
  name?: string
  place: Place
  /** Latex of his panels was weighed, and some that he tapped himself, also on a colleague's panel. */
  weighed?: boolean
  tapped?: boolean
  leave?: boolean
}

/** Whoever is on leave has not come to work because a colleague tapped for him; the colleague has. */
const isAtWork = ({ weighed, tapped, leave }: Day) => tapped || (weighed && !leave)

/** Collects a month from its plans and weighings, some days after the other; both in the order of their days. */
export function monthTable(
  month: string,
  {
    periods,
    resigned,
    nameOf,
    today,
  }: { periods: PanelPeriods; resigned: Attending['resigned']; nameOf: (worker: string) => string; today: string },
) {
  const workers = new Map<string, Map<string, Day>>()
  function dayOf(id: string, record: TappingPlan | Weighing, name?: string) {
    const days = workers.get(id) ?? new Map<string, Day>()
    workers.set(id, days)
    const day = days.get(record.ngay) ?? { place: placeOf(periods, record) }
    days.set(record.ngay, day)
    day.name ||= name
    return day
  }
  return {
    add(plans: readonly TappingPlan[], weighings: readonly Weighing[]) {
      for (const plan of plans) {
        const { idnhanvien: id, ngay, ten_nhanvien } = plan
        if (!id || resigned(id, ngay)) continue
        const day = dayOf(id, plan, ten_nhanvien)
        day.leave ||= isOnLeave(plan)
      }
      for (const weighing of weighings) {
        if (!isDayAtWork(weighing)) continue
        const { idnhanvien: id = '', ten_nvns, idnhanvien_caochoang } = weighing
        const others = substitutesOf(idnhanvien_caochoang).filter((one) => one.id !== id)
        const day = dayOf(id, weighing, ten_nvns)
        day.weighed = true
        day.tapped ||= !others.length
        for (const other of others) dayOf(other.id, weighing, other.ten).tapped = true
      }
    },
    /** Who is planned for today or later and has weighed nothing yet is not on leave. */
    rows(): Omit<AttendanceMonth, 'tinhLuc'>[] {
      return [...workers].flatMap(([id, days]) => {
        const cells: DayMarks = {}
        for (const [date, day] of days)
          if (isAtWork(day) || day.leave || date < today)
            cells[String(Number(date.slice(8)))] = isAtWork(day) ? 'X' : 'N'
        if (!Object.keys(cells).length) return []
        const inOrder = [...days].sort(([one], [other]) => (one < other ? -1 : 1)).map(([, day]) => day)
        const { doi, to } = inOrder.at(-1)!.place
        const ten = nameOf(id) || inOrder.filter(({ name }) => name).at(-1)?.name || id
        const of = { thang: month, nam: Number(month.slice(0, 4)), idnhanvien: id, ten, doiId: doi, toId: to }
        return { ...of, cells, ...count(cells), dim: daysInMonth(month) }
      })
    },
  }
}

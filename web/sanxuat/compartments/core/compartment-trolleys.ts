// The trolleys of a storage compartment on their way into lots: the order in which they left the oven over all campaigns, the
// production day of their bales, and their dry rubber.
import type { FinishedLot } from '#records/finished-lots'
import type { DryingTrolley, LineRecord } from '#records/line-records'
import { addDays } from '#utils/dates'
import { dayNumber, dayOfNumber, secondsOf } from '#sanxuat/core/clock'
import { dryingTrolleys } from '#sanxuat/lines/core/line-days'
import { dryWeights } from '#sanxuat/lots/core/lot-planner'

const DAY = 86_400
const NOON = 12 * 3600
const EVENING = 18 * 3600

/** The trolley's own day: numbers begin again on each. */
const trolleyDay = ({ date }: DryingTrolley, record: Pick<LineRecord, 'shiftStartDate' | 'date'>) =>
  date || record.shiftStartDate || record.date || ''

// ---- exits

/**
 * From this second of the day on, exits count for the next production day: older entries do not name theirs. Null: production
 * days are those of the calendar.
 */
function boundaryOf(record: LineRecord): number | null {
  const start = secondsOf(record.stageData?.say?.ovenStartTime)
  if (start !== null && start >= NOON) return start
  const days = new Map<string, number[]>()
  for (const trolley of dryingTrolleys(record)) {
    const entry = secondsOf(trolley.timeIn)
    const day = trolleyDay(trolley, record)
    if (entry !== null) days.set(day, [...(days.get(day) ?? []), entry])
  }
  const all = [...days.values()]
  const overnight = all.some((day) => day.some((entry) => entry >= EVENING) && day.some((entry) => entry < NOON))
  return overnight ? Math.min(...all.flat().filter((entry) => entry >= EVENING)) : null
}

export interface CompartmentTrolley {
  recId: string
  trolleyNo: number
  date: string
  /** Production day of the exit: that of its bales. */
  dateOut: string
  timeOut: string
  /** Absolute second of the exit. */
  abs: number
  dry: number
  /** The compartment's DRC, or the kilograms of a box, are missing. */
  thieu: boolean
  /** `recId|date|trolleyNo` */
  key: string
  /** The lot that holds it; '' for none. */
  lot: string
  /** Its place among all that left. */
  stt: number
}

export const trolleyKey = (recId: string, date: string, trolleyNo: number | string) => `${recId}|${date}|${trolleyNo}`

/** The lots of trolleys by `trolleyKey`; older lots do not name the day. */
export function packedTrolleys(lots: readonly FinishedLot[], codeOf: (lot: FinishedLot) => string) {
  const packed = new Map<string, string>()
  for (const lot of lots)
    if (!lot.deletedAt)
      for (const { recId, trolleyNo, date } of lot.packedTrolleys ?? [])
        packed.set(date ? trolleyKey(recId, date, trolleyNo) : `${recId}|${trolleyNo}`, codeOf(lot))
  return packed
}

/** As `dryWeights` has them. */
const numbered = (record: LineRecord) => dryingTrolleys(record).filter(({ trolleyNo }) => `${trolleyNo ?? ''}` !== '')

/** All trolleys of a compartment that have left, in the order in which they did. */
export function compartmentTrolleys(
  campaigns: readonly LineRecord[],
  packed: ReadonlyMap<string, string>,
): CompartmentTrolley[] {
  return campaigns
    .flatMap((record) => {
      const { stageData, storageInfo } = record
      const thieu = !Number(stageData?.taohat?.params?.paramKLHoc) || !Number(storageInfo?.drc)
      const weights = dryWeights(record, [], () => undefined)
      const boundary = boundaryOf(record)
      const start = secondsOf(record.stageData?.say?.ovenStartTime)
      return numbered(record).flatMap((trolley, at): Omit<CompartmentTrolley, 'stt'>[] => {
        const { timeOut = '', exitAbs, raLoCa, ngaySanXuat } = trolley
        if (!timeOut) return []
        const date = trolleyDay(trolley, record)
        const left = secondsOf(timeOut) ?? 0
        const abs = exitAbs
          ? exitAbs * 60
          : (dayNumber(date) || 0) * DAY + left + (start !== null && left < start ? DAY : 0)
        const day = dayOfNumber(abs / DAY)
        const next = boundary !== null && abs % DAY >= boundary
        const trolleyNo = Number(trolley.trolleyNo)
        const key = trolleyKey(record.id, date, trolleyNo)
        return [
          {
            recId: record.id,
            trolleyNo,
            date,
            // Once the shift is known, its day is that on which it ends.
            dateOut: (raLoCa && ngaySanXuat) || (next ? addDays(day, 1) : day),
            timeOut,
            abs,
            dry: thieu ? 0 : (weights[at]?.dryKg ?? 0),
            thieu,
            key,
            lot: packed.get(key) ?? packed.get(`${record.id}|${trolleyNo}`) ?? '',
          },
        ]
      })
    })
    .sort(
      (one, other) =>
        one.abs - other.abs ||
        (one.recId < other.recId ? -1 : one.recId > other.recId ? 1 : one.trolleyNo - other.trolleyNo),
    )
    .map((trolley, at) => ({ ...trolley, stt: at + 1 }))
}

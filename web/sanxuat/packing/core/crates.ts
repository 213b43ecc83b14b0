// Which trolleys a line record packs: its own, and those of earlier days that left the oven on this one.
import type { LineRecord } from '#records/line-records'
import { round } from '#utils/numbers'
import { dryingTrolleys, packingExitDay, toldElsewhere } from '#sanxuat/lines/core/line-days'
import type { TrolleyWeight } from '#sanxuat/lots/core/lot-planner'

export interface PackTrolley {
  /** Its number; "73~0213" for one that came with the record of 13 February: numbers begin again every day. */
  trolleyNo: string
  /** Only of a trolley of an earlier day. */
  carried?: {
    trolleyNo: string
    /** Production day and id of its record. */
    day: string
    record: string
    /** That record has packed it already. */
    packed: boolean
    /** Another record of the day of packing has. */
    packedToday?: boolean
  }
  /** 0 when it is not known. */
  dryKg: number
  muongNos: number[]
}

export const ownTrolleys = (weights: readonly TrolleyWeight[]): PackTrolley[] =>
  weights.map(({ trolleyNo, dryKg, muongNos }) => ({ trolleyNo, dryKg, muongNos }))

const packedBy = ({ stageData }: LineRecord) => (stageData?.baogoi?.cratePack?.trolleys ?? []).map(String)

/** `ofDay`: the line's records of the day of packing, which may have packed some of them. */
export function carriedTrolleys(
  earlier: readonly LineRecord[],
  packing: string,
  day: string,
  weigh: (record: LineRecord) => readonly TrolleyWeight[],
  ofDay: readonly LineRecord[] = [],
): PackTrolley[] {
  const packedToday = new Set(ofDay.filter(({ id }) => id !== packing).flatMap(packedBy))
  const before = earlier.filter(({ id, date }) => id !== packing && !!date && date < day)
  const lastDay = before.reduce((last, { date }) => (date! > last ? date! : last), '')
  const found = before.flatMap((record) => {
    const weights = weigh(record)
    const packed = new Set(packedBy(record))
    return dryingTrolleys(record).flatMap((trolley): PackTrolley[] => {
      const number = `${trolley.trolleyNo ?? ''}`
      if (!number || !trolley.timeIn) return []
      const exit = packingExitDay(trolley, record)
      if (exit ? exit !== day : record.date !== lastDay) return []
      const weight = weights.find(({ trolleyNo }) => trolleyNo === number)
      const trolleyNo = `${number}~${record.date!.slice(5).replace('-', '')}`
      return [
        {
          trolleyNo,
          carried: {
            trolleyNo: number,
            day: record.date!,
            record: record.id,
            packed: packed.has(number),
            ...(packedToday.has(trolleyNo) && { packedToday: true }),
          },
          dryKg: weight?.dryKg ?? 0,
          muongNos: weight?.muongNos ?? trolley.muongNos ?? [],
        },
      ]
    })
  })
  const order = ({ carried }: PackTrolley) => carried!.day
  return found.sort(
    (one, other) =>
      order(one).localeCompare(order(other)) || Number(one.carried!.trolleyNo) - Number(other.carried!.trolleyNo),
  )
}

/**
 * A trolley that stayed over night may stand on two sheets: it is packed with the one that tells its exit. What somebody has
 * `chosen` stays. `sheets`: the record that packs and those around it.
 */
export function eachOnce(
  trolleys: readonly PackTrolley[],
  packing: string,
  sheets: readonly LineRecord[],
  chosen: readonly string[],
): PackTrolley[] {
  const isTold = toldElsewhere(sheets)
  const told = new Set(
    sheets.flatMap((sheet) =>
      dryingTrolleys(sheet).flatMap((one) => (isTold(sheet, one) ? `${sheet.id}|${one.trolleyNo}` : [])),
    ),
  )
  return trolleys.filter(
    ({ trolleyNo, carried = { record: packing, trolleyNo } }) =>
      chosen.includes(trolleyNo) || !told.has(`${carried.record}|${carried.trolleyNo}`),
  )
}

/** What is proposed: all but those that are packed already. */
export const proposedTrolleys = (trolleys: readonly PackTrolley[]) =>
  trolleys.filter(({ carried }) => !carried?.packed && !carried?.packedToday).map(({ trolleyNo }) => trolleyNo)

/** Whole bales of each trolley, added up. */
export const expectedBales = (trolleys: readonly PackTrolley[], baleWeight: number) =>
  baleWeight > 0 ? trolleys.reduce((sum, { dryKg }) => sum + round(dryKg / baleWeight), 0) : 0

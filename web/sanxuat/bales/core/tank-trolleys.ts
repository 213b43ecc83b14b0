// The drying trolleys of each tank. A tank is a production batch: the sheets of one or two lines roll its troughs, and a
// trough may end in the oven of another line than the one that rolled it.
import type { DryingTrolley, LineRecord } from '#records/line-records'
import { absoluteMinutes, addDays, isDay, minutesOf } from '#utils/dates'
import { DAY_MINUTES, dayNumber } from '#sanxuat/core/clock'
import { recordLoads, trolleyLoads } from '#sanxuat/crumbing/core/filled-trolleys'
import { countingExitDay, dryingTrolleys, isCampaign, toldElsewhere } from '#sanxuat/lines/core/line-days'

export interface TankTrolley {
  trolleyNo: number
  /** Line of its oven; the line that rolled it, where that is another one. */
  dc: string
  fromDC: string
  /** The sheet that dries it, and its day. */
  recordId: string
  sheetDay: string
  /** Those of the tank. */
  muongs: number[]
  dateIn: string
  timeIn: string
  timeOut: string
  /** The day on which it left the oven; '' while it is inside. */
  dateOut: string
  /** Production day and shift of its exit, as the sheet has them. */
  ngaySanXuat: string
  raLoCa: string
  /** An exit is recorded, which may still lie ahead; its absolute second. */
  raLo: boolean
  raLoAbs: number | null
  /** The same by the run of the oven: number of the day from which its minutes count, lighting, exit. */
  anchorDN: number
  ovenStartMins: number | null
  exitMins: number | null
}

export interface TankTrolleys {
  /** In the order of the sheets. */
  thungs: Record<string, TankTrolley>
  /** Trolleys that crumbing filled from each trough. */
  muongThung: Record<number, number>
}

/** Sheets from before days were stored with the trolleys: their run began on the day of the sheet. */
function entryDay({ dateIn, dateOut, timeIn, timeOut }: DryingTrolley, sheetDay: string, ovenStart: number | null) {
  if (isDay(dateIn)) return dateIn
  const [into, out] = [minutesOf(timeIn), minutesOf(timeOut)]
  if (isDay(dateOut) && into !== null && out !== null) return addDays(dateOut, out < into ? -1 : 0)
  return isDay(sheetDay) ? addDays(sheetDay, into !== null && ovenStart !== null && into < ovenStart ? 1 : 0) : ''
}

/** Which tank a trough belongs to. */
function tankFinder(records: readonly LineRecord[]) {
  const byDay = new Map<string, string>()
  for (const { taodongDate, linkedBatches = [] } of records)
    for (const { batchId, muongs = [] } of linkedBatches)
      for (const trough of muongs) {
        const place = `${taodongDate}|${Number(trough)}`
        if (!byDay.has(place)) byDay.set(place, batchId)
      }
  return (record: LineRecord, trough: number) => {
    const links = record.linkedBatches ?? []
    return (
      links.find(({ muongs }) => muongs?.some((one) => Number(one) === trough))?.batchId ??
      byDay.get(`${record.taodongDate}|${trough}`) ??
      // Older sheets name their only batch without its troughs.
      (links.length === 1 && !links[0]!.muongs?.length ? links[0]!.batchId : undefined)
    )
  }
}

/** Trolleys that are in the oven or have been there, by the tank's id. */
export function trolleysByTank(all: readonly LineRecord[]): Record<string, TankTrolleys> {
  const records = all.filter((record) => !record.deletedAt && !isCampaign(record))
  const tankOf = tankFinder(records)
  const tanks: Record<string, TankTrolleys> = {}
  const tank = (id: string) => (tanks[id] ??= { thungs: {}, muongThung: {} })

  for (const record of records) {
    const filled = record.stageData?.taohat?.params
    const counts = new Map(
      (filled?.muongThung ?? []).map(({ muong, soThung }) => [Number(muong), Number(soThung) || 0]),
    )
    if (!counts.size)
      for (const { troughs } of trolleyLoads(filled?.trolleys).values())
        for (const trough of troughs) counts.set(trough, (counts.get(trough) ?? 0) + 1)
    for (const [trough, count] of counts) {
      const id = count && tankOf(record, trough)
      // What two sheets say of one trough is the same trolleys.
      if (id) tank(id).muongThung[trough] = Math.max(count, tank(id).muongThung[trough] ?? 0)
    }
  }

  const seen = new Set<string>()
  const isTold = toldElsewhere(records)
  for (const record of records) {
    const loads = recordLoads(record)
    const ovenStartMins = minutesOf(record.stageData?.say?.ovenStartTime)
    for (const trolley of dryingTrolleys(record)) {
      const { timeIn = '', timeOut = '', transferred, fromRecordId, fromDCLine } = trolley
      const trolleyNo = Number(trolley.trolleyNo) || 0
      if (!trolleyNo || (!timeIn && !timeOut) || isTold(record, trolley)) continue
      const source = (transferred && records.find(({ id }) => id === fromRecordId)) || record
      const muongs = (trolley.muongNos?.length ? trolley.muongNos : (loads.get(trolleyNo)?.troughs ?? [])).map(Number)
      const dc = record.productionLine ?? ''
      const { taodongDate = '' } = source
      const same = [dc, taodongDate, trolleyNo, timeIn, muongs.join()].join('|')
      if (seen.has(same)) continue
      seen.add(same)

      const dateIn = entryDay(trolley, record.date ?? '', ovenStartMins)
      const exitMins = minutesOf(timeOut)
      const dateOut = exitMins === null ? '' : countingExitDay({ ...trolley, dateIn })
      const exit = absoluteMinutes(dateOut, timeOut)
      const seconds = Number(/:\d\d:(\d\d)$/.exec(timeOut)?.[1]) || 0
      const late = ovenStartMins !== null && exitMins !== null && exitMins < ovenStartMins
      const found: Omit<TankTrolley, 'muongs'> = {
        trolleyNo,
        dc,
        fromDC: transferred ? fromDCLine || source.productionLine || '' : '',
        recordId: record.id,
        sheetDay: record.date ?? '',
        dateIn,
        timeIn,
        timeOut,
        dateOut,
        ngaySanXuat: trolley.ngaySanXuat ?? '',
        raLoCa: trolley.raLoCa ?? '',
        raLo: exitMins !== null,
        raLoAbs: exit === null ? null : exit * 60 + seconds,
        anchorDN: exit === null ? dayNumber(record.date) : Math.floor(exit / DAY_MINUTES) - (late ? 1 : 0),
        ovenStartMins,
        exitMins,
      }
      for (const trough of muongs) {
        const id = tankOf(source, trough)
        if (!id) continue
        const { thungs } = tank(id)
        const key = `${record.id}|${trolleyNo}`
        if (thungs[key]) thungs[key].muongs.push(trough)
        else thungs[key] = { ...found, muongs: [trough] }
      }
    }
  }
  return tanks
}

/** The line that dried most trolleys; of equal ones that which had so many first. '' without trolleys. */
export function homeLine({ thungs }: TankTrolleys): string {
  const counts = new Map<string, number>()
  let home = ''
  for (const { dc } of Object.values(thungs)) {
    if (!dc) continue
    const count = (counts.get(dc) ?? 0) + 1
    counts.set(dc, count)
    if (count > (counts.get(home) ?? 0)) home = dc
  }
  return home
}

export const expectedTrolleys = ({ thungs, muongThung }: TankTrolleys) =>
  Object.values(muongThung).reduce((sum, count) => sum + count, 0) || Object.keys(thungs).length

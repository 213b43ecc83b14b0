// Days of line records and of their drying trolleys: when a trolley leaves the oven, which day a record counts for.
import type { DryingTrolley, LineRecord } from '#records/line-records'
import { LINE_STAGES, type LineStage } from '#records/production-stages'
import { addDays, isDay, minutesOf, yearIfOlder, showShortDay } from '#utils/dates'
import { DAY_MINUTES } from '#sanxuat/core/clock'

/** Older records keep the list among the parameters of the stage. */
export const dryingTrolleys = (record: Pick<LineRecord, 'stageData'> | null | undefined): DryingTrolley[] => {
  const stage = record?.stageData?.say
  return stage?.trolleyDrying ?? stage?.params?.trolleyDrying ?? []
}

/**
 * A trolley that went on over night stands on the sheet of the next day, too, and leaves the oven on one of them. True for
 * an entry of which another sheet tells more: its exit, or else the later day.
 */
export function toldElsewhere(records: readonly LineRecord[]): (record: LineRecord, trolley: DryingTrolley) => boolean {
  const markOf = ({ productionLine, taodongDate }: LineRecord, { trolleyNo, timeIn, muongNos }: DryingTrolley) =>
    [productionLine, taodongDate, Number(trolleyNo), timeIn, muongNos].join('|')
  const told = new Map<string, { record: LineRecord; left: boolean }>()
  for (const record of records)
    for (const trolley of record.deletedAt || isCampaign(record) ? [] : dryingTrolleys(record)) {
      const [mark, left] = [markOf(record, trolley), !!trolley.timeOut]
      const known = told.get(mark)
      const isLater = !!known && left === known.left && (record.date ?? '') > (known.record.date ?? '')
      if (!known || (left && !known.left) || isLater) told.set(mark, { record, left })
    }
  return (record, trolley) => {
    const best = trolley.timeIn ? told.get(markOf(record, trolley)) : undefined
    return !!best && best.record.id !== record.id
  }
}

/** The stage that made the sheet, as far as it entered anything. */
export const beganAt = (record: Pick<LineRecord, 'stageData'> | null | undefined): LineStage | undefined =>
  LINE_STAGES.find((stage) => record?.stageData?.[stage])

/** Sheets of the coagulum line, which works out of storage compartments. */
export const isCampaign = ({ lineGroup, storageCompartment }: Partial<LineRecord>) =>
  lineGroup === 'muTap' || !!storageCompartment

const crossesMidnight = ({ timeIn, timeOut }: DryingTrolley) => {
  const [entry, exit] = [minutesOf(timeIn), minutesOf(timeOut)]
  return entry !== null && exit !== null && exit < entry
}

/** For packing: the day on which the trolley left the oven; null while it is inside. */
export function packingExitDay(trolley: DryingTrolley, record: Pick<LineRecord, 'date'>): string | null {
  if (!trolley.timeOut) return null
  const entry = trolley.dateIn || record.date
  const known = isDay(entry) && minutesOf(trolley.timeIn) !== null && minutesOf(trolley.timeOut) !== null
  if (known) return addDays(entry, crossesMidnight(trolley) ? 1 : 0)
  return trolley.dateOut || trolley.ngaySanXuat || null
}

/** For the bale counts of a shift: the same by the trolley alone; '' when nothing tells it. */
export function countingExitDay(trolley: DryingTrolley): string {
  const { dateIn, timeOut, dateOut, ngaySanXuat } = trolley
  if (!isDay(dateIn) || minutesOf(timeOut) === null) return ngaySanXuat || ''
  const next = addDays(dateIn, crossesMidnight(trolley) ? 1 : 0)
  return isDay(dateOut) && dateOut > next ? dateOut : next // over a day without work
}

/** Trolleys that crossed midnight but are stored as if they had left on the day of their entry get the next day. */
export function fixExitDays<List>(trolleys: List): List {
  if (!Array.isArray(trolleys)) return trolleys
  for (const trolley of trolleys as DryingTrolley[]) {
    const { trolleyNo, dateIn, timeIn, timeOut } = trolley
    if (!isDay(dateIn) || !crossesMidnight(trolley)) continue
    const stored = trolley.dateOut || trolley.ngaySanXuat
    if (isDay(stored) && stored !== dateIn) continue
    const day = addDays(dateIn, 1)
    console.warn(`[Sấy] Thùng ${trolleyNo}: vào ${timeIn}, ra ${timeOut}, ngày ra ${stored || '—'} → ${day}`)
    trolley.dateOut = trolley.ngaySanXuat = day
  }
  return trolleys
}

/** The clock text of a line group's latest exit; times before `wrapMinute` fell after midnight. '' for none. */
export function latestExit(records: readonly LineRecord[], group: string, wrapMinute: number | null = null): string {
  let latest = { minute: -1, text: '' }
  for (const record of records) {
    if (record.lineGroup !== group) continue
    for (const { timeOut } of record.stageData?.say?.trolleyDrying ?? []) {
      let minute = minutesOf(timeOut)
      if (minute === null) continue
      if (wrapMinute !== null && minute < wrapMinute) minute += DAY_MINUTES
      if (minute > latest.minute) latest = { minute, text: timeOut! }
    }
  }
  return latest.text
}

/** The day for which a record counts: rolling follows coagulation by a day, or by more when the troughs had to wait. */
export function productionDay(record: Partial<LineRecord> | null | undefined): string {
  if (!record) return ''
  if (record.prodDay) return record.prodDay
  const earliest = isDay(record.taodongDate) ? addDays(record.taodongDate, 1) : ''
  const troughs = record.stageData?.canmu?.params?.canmuChannels ?? []
  const rolled = troughs.find((trough) => trough.canDate)?.canDate || record.shiftStartDate || ''
  if (earliest && rolled > earliest) return rolled
  return earliest || rolled || record.canDate || record.date || ''
}

/** The day of the oven's run: that on which the shift began, or a later one for troughs that had to wait. */
export function runDay(record: Partial<LineRecord>): string {
  const [named, worked] = [record.shiftStartDate || record.date || '', productionDay(record)]
  return worked > named ? worked : named
}

/** "10/03 → 12/03 · 3 thùng" of a campaign on the coagulum line; "mở 09/03" before its first trolley. */
export function campaignSpan(record: LineRecord): string {
  const opened = record.shiftStartDate || record.date || ''
  const short = (day: string) => showShortDay(isDay(day) ? day : '') || day
  const trolleys = dryingTrolleys(record)
  const days = [...new Set(trolleys.map((trolley) => trolley.date || opened).filter(Boolean))].sort()
  if (!days.length) return opened && `mở ${short(opened)}`
  const span = [days[0]!, ...(days.length > 1 ? [days.at(-1)!] : [])].map(short).join(' → ')
  return `${span} · ${trolleys.length} thùng`
}

/** A campaign goes by the name of its compartment, whose fillings are numbered anew each year: it was named in its own. */
export function campaignLabel({ storageBinLabel: name, recordCode, id, date }: LineRecord): string {
  if (!name) return recordCode || id
  return name.includes('/') ? name : `${name}${yearIfOlder(date?.slice(0, 4))}`
}
/** What groups the campaigns of one compartment. */
export const compartmentKey = ({ storageCompartment, id }: LineRecord) => storageCompartment || `?${id}`

/** Of the campaigns of one compartment the one that stands for them and holds its bales: most trolleys, then earliest. */
export function mainCampaign<Campaign extends LineRecord>(campaigns: readonly Campaign[]): Campaign | undefined {
  const [main] = [...campaigns].sort(
    (a, b) =>
      dryingTrolleys(b).length - dryingTrolleys(a).length ||
      (a.shiftStartDate || a.date || '').localeCompare(b.shiftStartDate || b.date || '') ||
      campaignLabel(a).localeCompare(campaignLabel(b), 'vi') ||
      a.id.localeCompare(b.id),
  )
  return main
}

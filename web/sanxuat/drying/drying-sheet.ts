// What the drying section of a line record's form holds: its trolleys, the times of the oven, the log of temperatures.
import type { DryingStage, DryingTrolley, LineRecord, TemperatureRow, TrolleyShift } from '#records/line-records'
import { recordLoads, type TransferTrolley, type TrolleyLoad } from '#sanxuat/crumbing/core/filled-trolleys'
import { readingStart, burnersOf } from '#sanxuat/drying/core/oven-log'
import { dryingTrolleys } from '#sanxuat/lines/core/line-days'
import type { OvenTimes } from '#sanxuat/drying/core/oven-run'
import { EARLY_START } from '#sanxuat/rolling/core/rolling-windows'
import { troughChoices } from '#sanxuat/rolling/core/troughs'
import { shiftName } from '#sanxuat/shifts/shift-plans'
import { SanxuatStages } from '#sanxuat/stages'
import { openedSheet } from '#sanxuat/processing/form-rows'
import { fieldNumber, fieldText } from '#sanxuat/processing/form-state'
import { shiftOfChoice, windowsFor } from '#sanxuat/lines/line-shifts'
import { dryingSheet, type SheetRow } from '#sanxuat/shifts/shift-handover'
import { absoluteMinutes, addDays, instantOf, minutesOf } from '#utils/dates'
import { modules } from '#utils/modules'
import { readNumber } from '#utils/numbers'
import { rightNow } from '#utils/server/server-clock'
import { isEqual } from '#utils/together/merge'

export interface DryingRow extends SheetRow {
  key: number
  trolleyNo: number
  timeIn: string
  timeOut: string
  /** The entry that the interval gave it; one that was typed or stored stays when others are reckoned. */
  reckonedIn?: string
  shiftIn: TrolleyShift | null
  shiftOut: TrolleyShift | null
  /** The shift is being chosen by hand. */
  choosing?: 'shiftIn' | 'shiftOut'
  exitConfirmed: boolean
  overnight: boolean
  /** What the trolley was stored or taken over with: the crumbing of this record may not know it. */
  load: TrolleyLoad
  from?: Pick<TransferTrolley, 'fromDCLine' | 'fromRecordId'>
  stored?: DryingTrolley
  /** The exit that was typed lies outside every shift. */
  refused?: boolean
}

export interface LogRow {
  key: number
  from: string
  to: string
  burner1: string
  burner2: string
  stored?: TemperatureRow
}

export const dryingRows = () => dryingSheet.rows as DryingRow[]
export const setDryingRows = (list: DryingRow[]) => void (dryingSheet.rows = list)
export const ovenLog = { rows: [] as LogRow[] }
let keys = 0

// ---- the oven

const lineHere = () =>
  SanxuatStages.getDCLinesForFactory(modules.currentFactory ?? '').find(
    ({ id }) => id === fieldText('lineRecordDCLine'),
  )
export const ovensHere = () => SanxuatStages.OVEN_CONFIG[modules.currentFactory as 'A1'] ?? []
/** That which alone serves the line. */
export const fixedOven = () => lineHere()?.ovenId
export const ovenId = () => fixedOven() ?? fieldText('ovenSelect')
export const ovenOf = (id: string) => ovensHere().find((oven) => oven.id === id)

/** The record goes on with trolleys that were in the oven when the day before ended. */
export const isFromOvernight = () => !!openedSheet.record?.stageData?.say?.overnightFrom
/** Of the day before, as far as it is known. */
export const dayBefore: { run: DryingStage | null } = { run: null }

export const typedOvenTimes = (): OvenTimes => ({
  ovenStartTime: fieldText('ovenStartTime'),
  ovenReadyTime: fieldText('ovenReadyTime'),
  ovenShutdownTime: fieldText('ovenShutdownTime'),
  ...(isFromOvernight() && { shutdownBefore: dayBefore.run?.ovenShutdownTime }),
})
/** Minutes between two trolleys that leave the oven; 0 for none. */
export const exitInterval = () => Math.max(0, fieldNumber('exitInterval') ?? 0)

// ---- trolleys

const readShift = (shift: DryingTrolley['shiftIn']): TrolleyShift | null =>
  typeof shift === 'string' ? (shift ? { code: shift, name: shiftName(shift) } : null) : shift?.code ? shift : null

export const rowOf = (trolley: Partial<DryingTrolley>, more: Partial<DryingRow> = {}): DryingRow => ({
  key: ++keys,
  trolleyNo: Number(trolley.trolleyNo),
  timeIn: trolley.timeIn ?? '',
  timeOut: trolley.timeOut ?? '',
  shiftIn: readShift(trolley.shiftIn),
  shiftOut: readShift(trolley.shiftOut),
  exitConfirmed: !!trolley.exitConfirmed,
  overnight: !!trolley.overnight,
  exitedByShift: trolley.exitedByShift,
  load: { troughs: troughChoices(trolley.muongNos ?? []), filledAt: trolley.xhTime ?? '' },
  ...(trolley.transferred && {
    from: { fromDCLine: trolley.fromDCLine ?? '?', fromRecordId: trolley.fromRecordId ?? '' },
  }),
  ...more,
})

export const logRowOf = (row: TemperatureRow, stored?: TemperatureRow): LogRow => {
  const shown = (reading: unknown) => String(readNumber(reading) ?? '').replace('.', ',')
  const { b1, b2 } = burnersOf(row)
  return {
    key: ++keys,
    from: readingStart(row),
    to: row.to ?? '',
    burner1: shown(b1),
    burner2: shown(b2),
    stored,
  }
}

/** The trolleys that crumbing filled in this record, or in an older batch that was dried itself. */
export const crumbedHere = () => {
  const { techParams, stageData } = openedSheet.batch ?? {}
  const taohat = stageData?.taohat ?? { params: techParams }
  return recordLoads(
    openedSheet.batch ? ({ stageData: { ...stageData, taohat } } as Partial<LineRecord>) : openedSheet.record,
  )
}

/** Crumbing knows best; trolleys of other records, and of the day before, bring theirs along. */
export function loadOf(row: DryingRow, crumbed: ReadonlyMap<number, TrolleyLoad> = crumbedHere()): TrolleyLoad {
  const own = row.from || (row.overnight && isFromOvernight()) ? undefined : crumbed.get(row.trolleyNo)
  return {
    troughs: own?.troughs.length ? own.troughs : row.load.troughs,
    filledAt: own?.filledAt || row.load.filledAt,
  }
}

// ---- days

/** When the shift of the record began: its trolleys entered after that. */
function shiftStart(): { day: string; minute: number | null } {
  const production = fieldText('lineRecordProductionDate')
  const shift = { shift: shiftOfChoice(fieldText('lineRecordShift')), date: production }
  const [window] = windowsFor({ ...shift, shiftStartDate: fieldText('lineRecordShiftStartDate') })
  return window
    ? { day: window.startDate, minute: minutesOf(window.startTime) }
    : { day: production, minute: minutesOf(fieldText('ovenStartTime')) }
}

/** Calendar days of entry and exit; '' while they are not known. */
export function daysOf({ timeIn, timeOut, overnight, stored }: DryingRow): { dateIn: string; dateOut: string } {
  const start = shiftStart()
  const [entry, exit] = [minutesOf(timeIn), minutesOf(timeOut)]
  const production = fieldText('lineRecordProductionDate')
  const late = entry !== null && start.minute !== null && entry < start.minute - EARLY_START
  const known = stored?.timeIn === timeIn ? stored.dateIn : undefined
  const dateIn =
    entry === null
      ? ''
      : known || (overnight && isFromOvernight() ? addDays(production, -1) : addDays(start.day, late ? 1 : 0))
  const over = overnight || (entry !== null && exit !== null && exit < entry)
  return { dateIn, dateOut: exit === null || !dateIn ? '' : addDays(dateIn, over ? 1 : 0) }
}

dryingSheet.isToCome = (row) => {
  const { timeOut, exitConfirmed } = row as DryingRow
  const exit = exitConfirmed ? undefined : instantOf(`${daysOf(row as DryingRow).dateOut} ${timeOut}`)
  return !!exit && exit.getTime() > rightNow()
}

// ---- storing

export type ExitDay = Pick<DryingTrolley, 'dateIn' | 'dateOut' | 'ngaySanXuat' | 'raLoCa'>

/** A shift that the plan told for a time that nobody changed is no change of this form's. */
const shiftToStore = (shift: TrolleyShift | null, stored: DryingTrolley['shiftIn'], sameTime: boolean) =>
  sameTime && shift?.resolved ? stored : shift

/** Members that nothing changed stay as they are stored, also those that only other tables know. */
function entryOf(row: DryingRow, crumbed: ReadonlyMap<number, TrolleyLoad>, days: ExitDay | undefined): DryingTrolley {
  const load = loadOf(row, crumbed)
  const inside = minutesOf(row.timeOut) === null
  const now: Partial<DryingTrolley> = {
    timeIn: row.timeIn,
    timeOut: row.timeOut,
    ...days,
    muongNos: load.troughs.length ? load.troughs : undefined,
    xhTime: load.filledAt,
    shiftIn: row.timeIn ? shiftToStore(row.shiftIn, row.stored?.shiftIn, row.stored?.timeIn === row.timeIn) : null,
    shiftOut: inside ? null : shiftToStore(row.shiftOut, row.stored?.shiftOut, row.stored?.timeOut === row.timeOut),
    exitConfirmed: !inside && row.exitConfirmed,
    exitedByShift: row.exitedByShift,
    overnight: row.overnight,
    transferred: !!row.from,
    fromRecordId: row.from?.fromRecordId,
    fromDCLine: row.from?.fromDCLine,
  }
  const entry: Record<string, unknown> = { ...row.stored, trolleyNo: row.stored?.trolleyNo ?? row.trolleyNo }
  // Sheets that reckon with absolute minutes find them right.
  const { entryAbs, exitAbs } = row.stored ?? {}
  if (entryAbs && days) now.entryAbs = absoluteMinutes(days.dateIn ?? '', row.timeIn)
  if ((exitAbs || entryAbs) && days) now.exitAbs = absoluteMinutes(days.dateOut ?? '', row.timeOut)
  for (const [field, value] of Object.entries(now)) {
    if (isEqual(entry[field], value) || (!entry[field] && !value)) continue
    if (value) entry[field] = value
    else delete entry[field]
  }
  return entry as unknown as DryingTrolley
}

export function collectDryingTrolleys(days: ReadonlyMap<number, ExitDay>): DryingTrolley[] {
  const crumbed = crumbedHere()
  return dryingRows().map((row) => entryOf(row, crumbed, days.get(row.key)))
}

export function collectLog(): TemperatureRow[] {
  return ovenLog.rows.flatMap(({ stored, ...typed }) => {
    const row = {
      from: typed.from,
      to: typed.to,
      burner1: readNumber(typed.burner1),
      burner2: readNumber(typed.burner2),
    }
    if (!row.from && !row.to && row.burner1 === null && row.burner2 === null) return []
    const before_ = stored && logRowOf(stored)
    const same =
      before_ && (['from', 'to', 'burner1', 'burner2'] as const).every((field) => before_[field] === typed[field])
    return same ? stored : row
  })
}

/** A campaign of several days numbers its trolleys anew each day: its own table enters them. */
export const hasCampaignTrolleys = () => dryingTrolleys(openedSheet.record).some(({ date }) => date)

// The day of an oven, which all records whose trolleys go through it share: its times, its interval, its temperatures.
import { LINE_RECORDS, type DryingStage, type LineRecord, type TemperatureRow } from '#records/line-records'
import { OVEN_DAYS, type OvenDay, ovenDayId } from '#records/oven-days'
import { readingStart } from '#sanxuat/drying/core/oven-log'
import { inRun } from '#sanxuat/drying/core/oven-run'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'
import { openedSheet } from '#sanxuat/processing/form-rows'
import { fieldText } from '#sanxuat/processing/form-state'
import { productionDay } from '#sanxuat/lines/core/line-days'
import { takesCompartment } from '#sanxuat/lines/line-compartment'
import { mergeRows } from '#sanxuat/lines/line-save'
import { lineRecords } from '#sanxuat/processing/processing-state'
import { addDays, instantOf, minutesOf } from '#utils/dates'
import { db, doc, getDoc, serverTimestamp, type Transaction } from '#utils/db'
import { me } from '#utils/me'
import { modules, publish } from '#utils/modules'
import { getDocSoon } from '#utils/lists/read-soon'
import { isOffline } from '#utils/documents/when-saved'
import { ovenId } from './drying-sheet'
import { isEqual } from '#utils/together/merge'

/** What a sheet knows of the oven. */
export type OvenData = Pick<
  OvenDay,
  'ovenStartTime' | 'ovenReadyTime' | 'ovenShutdownTime' | 'exitInterval' | 'tempLog'
>
const fields = ['ovenStartTime', 'ovenReadyTime', 'ovenShutdownTime', 'exitInterval'] as const

/** Null when there is none; rejects when it cannot be read. */
export async function loadOvenDay(oven: string, day: string, coagulation?: string | null): Promise<OvenDay | null> {
  if (!oven || !day) return null
  const stored = await getDocSoon(doc(db, OVEN_DAYS, ovenDayId(oven, day, coagulation)))
  return (stored.data() as OvenDay | undefined) ?? null
}

/** A night's sheet bears the next day, but its trolleys go through the oven with those of the shifts before it. */
function dayHere() {
  const [date, taodongDate, shiftStartDate] = ['ProductionDate', 'TaodongDate', 'ShiftStartDate'].map((name) =>
    fieldText(`lineRecord${name}`),
  )
  return productionDay(openedSheet.record?.date === date ? openedSheet.record : { date, taodongDate, shiftStartDate })
}

/** The oven's day for the record in the form. The latex of each day has its own run. */
const keyHere = () => ({
  oven: ovenId(),
  day: dayHere(),
  coagulation: takesCompartment() ? null : fieldText('lineRecordTaodongDate') || null,
})

/** As it was read for the open form; what the form holds is compared with it. */
export const sharedOvenDay = { id: '', day: null as OvenDay | null }

export async function loadShared(): Promise<OvenDay | null> {
  const { oven, day, coagulation } = keyHere()
  Object.assign(sharedOvenDay, { id: '', day: null })
  try {
    sharedOvenDay.day = await loadOvenDay(oven, day, coagulation)
    sharedOvenDay.id = oven && day && ovenDayId(oven, day, coagulation)
  } catch (error) {
    if (!isOffline(error)) throw error // a day that was not read only gets what it lacks
  }
  return sharedOvenDay.day
}

const isEmpty = (value: unknown) => value === null || value === undefined || value === ''

/** The log in the order of the run. */
export function logInOrder(log: readonly TemperatureRow[], start: string | null | undefined): TemperatureRow[] {
  const minute = (row: TemperatureRow) => inRun(readingStart(row), minutesOf(start)) ?? Infinity
  return [...log].sort((one, other) => minute(one) - minute(other) || 0)
}

/**
 * The run as a sheet shows it: what the records share goes first, unless the drying table of the day wrote into this one
 * later. Older sheets of a night have readings that the others never got.
 */
export function ovenRunOf(stage: DryingStage | undefined, day: OvenDay | null): OvenData {
  const later = Date.parse(stage?.updatedAt ?? '') > (instantOf(day?.updatedAt)?.getTime() ?? 0) + 60_000
  const [first, second] = later ? [stage, day] : [day, stage]
  const [readings, more] = [first?.tempLog ?? [], second?.tempLog ?? []]
  const missing = more.filter((row) => !readings.some((one) => readingStart(one) === readingStart(row)))
  const run = {
    ovenStartTime: first?.ovenStartTime || second?.ovenStartTime,
    ovenReadyTime: first?.ovenReadyTime || second?.ovenReadyTime,
    ovenShutdownTime: first?.ovenShutdownTime || second?.ovenShutdownTime,
    exitInterval: first?.exitInterval || second?.exitInterval,
  }
  return { ...run, tempLog: logInOrder([...readings, ...missing], run.ovenStartTime) }
}

/**
 * What the form changes in the oven's day. Another day than the one that was read, after a change of oven or date, only
 * gets what it lacks.
 */
export function ovenChanges(stored: OvenDay | undefined, now: OvenData, opened: OvenData | null): OvenData {
  const changes: OvenData = {}
  for (const field of fields) {
    const mine = isEmpty(now[field]) ? null : now[field]
    const before = isEmpty(opened?.[field]) ? null : opened![field]
    const wanted = stored && (opened ? mine !== before : isEmpty(stored[field]) && mine !== null)
    if (!stored || wanted) Object.assign(changes, { [field]: mine })
  }
  const [log, theirs] = [now.tempLog ?? [], stored?.tempLog ?? []]
  const merged = opened
    ? mergeRows(opened.tempLog, log, theirs, readingStart)
    : [...theirs, ...log.filter((row) => !theirs.some((one) => readingStart(one) === readingStart(row)))]
  const tempLog = logInOrder(merged as TemperatureRow[], now.ovenStartTime)
  if (!stored || !isEqual(tempLog, theirs)) changes.tempLog = tempLog
  return changes
}

/** In the transaction that stores the record. */
export async function storeOvenDay(transaction: Transaction, now: OvenData): Promise<() => void> {
  const { oven, day, coagulation } = keyHere()
  if (!oven || !day) return () => {}
  const id = ovenDayId(oven, day, coagulation)
  const ref = doc(db, OVEN_DAYS, id)
  const stored = (await transaction.get(ref)).data() as OvenDay | undefined
  const changes = ovenChanges(stored, now, id === sharedOvenDay.id ? (sharedOvenDay.day ?? {}) : null)
  const nothing = Object.values(changes).every((value) => isEmpty(value) || (Array.isArray(value) && !value.length))
  if (stored ? !Object.keys(changes).length : nothing) return () => {}
  const head = { factoryId: modules.currentFactory ?? '', ovenId: oven, date: day, coagDate: coagulation }
  const stamps = {
    updatedAt: serverTimestamp(),
    updatedBy: me.id || null,
    updatedByName: me.name,
  }
  return () => void transaction.set(ref, { ...head, ...changes, ...stamps }, { merge: true })
}

// ---- the day before

type Source = { recordId?: string } | null | undefined

/** The record from which the overnight trolleys came, else that of the line on the day before. */
export async function previousRecord(day: string, source: Source): Promise<LineRecord | undefined> {
  if (source?.recordId) {
    const known = lineRecords.find(({ id }) => id === source.recordId)
    if (known) return known
    const stored = await getDoc(doc(db, LINE_RECORDS, source.recordId))
    if (stored.exists()) return { ...stored.data(), id: stored.id } as LineRecord
  }
  const line = fieldText('lineRecordDCLine')
  const records = line ? await LineRecordProcessor.loadRecords(modules.currentFactory ?? '', addDays(day, -1)) : []
  const ofLine = records.filter(({ productionLine }) => productionLine === line)
  return ofLine.find(({ stageData }) => stageData?.say?.tempLog?.length) ?? ofLine[0]
}

/** The run of the day before, with its temperatures; null when there are none, rejects when they cannot be read. */
export async function loadPreviousRun(
  oven: string,
  day: string,
  source?: Source,
): Promise<OvenData | DryingStage | null> {
  const run = await loadOvenDay(oven, day && addDays(day, -1))
  if (run?.tempLog?.length) return run
  const stage = (await previousRecord(day, source))?.stageData?.say
  if (!stage?.tempLog?.length) return null
  const { ovenStartTime = null, ovenReadyTime = null, ovenShutdownTime = null, tempLog } = stage
  return { ovenStartTime, ovenReadyTime, ovenShutdownTime, tempLog }
}

publish({ _loadOvenDailyOps: loadOvenDay, _loadPrevDayOvenData: loadPreviousRun })

// Saves what was typed in the drying tables, trolley by trolley, on top of what other machines stored meanwhile: several
// shifts work on the same sheets at once.
import { askOnce } from '#components/dialog'
import { LINE_RECORDS, type DryingStage, type DryingTrolley, type LineRecord } from '#records/line-records'
import type { TemperatureRow } from '#records/line-records'
import { OVEN_DAYS, type OvenDay, ovenDayId } from '#records/oven-days'
import { LINE_STAGES } from '#records/production-stages'
import { trolleyKey } from '#sanxuat/drying/core/drying-days'
import { readingStart } from '#sanxuat/drying/core/oven-log'
import { dryingTrolleys, productionDay } from '#sanxuat/lines/core/line-days'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'
import { SxPerm } from '#sanxuat/perm'
import { shiftName, shiftOfTime } from '#sanxuat/shifts/shift-plans'
import { timelineEntry } from '#sanxuat/timeline'
import { me } from '#utils/me'
import { stampExits } from './trolley-days'
import { giveUpGone, holdSheets } from '#sanxuat/processing/day-entries'
import { enteredByBoth, lateSheet, saveReport, whenListed } from '#sanxuat/processing/table-saving'
import { whenSent } from '#utils/network'
import { whileThere } from '#utils/offline/outbox'
import { daySheets, sheetsKept, takeOthers } from '#sanxuat/processing/day-sheets'
import { processing } from '#sanxuat/processing/processing-state'
import { mineStays } from '#utils/together/both-told'
import { mergeRows } from '#sanxuat/lines/line-save'
import { absoluteMinutes, completeTime, fromAbsoluteMinutes, thisMoment } from '#utils/dates'
import { arrayUnion, db, doc, serverTimestamp, type Transaction } from '#utils/db'
import { notify } from '#utils/notify'
import { round } from '#utils/numbers'
import {
  type DryingBlock,
  dryingDraft,
  dryingBlocks,
  givenNumbers,
  exitIntervalOf,
  logRows,
  oddOven,
  oddStay,
  ovenPlace,
  ovenTimeFields,
  type DryingTableRow,
  storedTimes,
  storedLog,
  typed,
} from './drying-block'
import { outOfOrder } from './core/oven-run'
import { isEqual } from '#utils/together/merge'

/**
 * `leave` is handed the whole list of what stayed unsaved; to add to it, `saveDrying` passes
 * `troubles()` along with the new lines.
 */
export const { troubles, leave, say } = saveReport(typed)

/** What changes on a sheet. */
interface Job {
  /**
   * The record as this machine knew it when the plan was made. It is the base of the merge in
   * `dataOf`, so it must not be swapped for a fresher copy.
   */
  record: LineRecord
  trolleys?: DryingTrolley[]
  /** Numbers that the table shows. */
  shown?: ReadonlySet<number>
  /**
   * Only the members that differ from this sheet's own stage; empty means that the oven needs no
   * writing.
   */
  oven?: Partial<DryingStage>
  ovenId?: string
  log?: { before: readonly TemperatureRow[]; now: readonly TemperatureRow[] }
}

// ---- trolleys

const isTime = (text: string) => !text.trim() || !!completeTime(text)

/**
 * Gives the first trouble found, or an empty text when the row may be stored. Locked times are
 * compared with the stored ones, so a row with a locked entry can still get its exit time.
 */
function problem({ timeIn, timeOut, stored, lockIn, lockOut }: DryingTableRow): string {
  if (!isTime(timeIn) || !isTime(timeOut)) return 'giờ không đọc được'
  if (lockIn && timeIn !== (stored?.timeIn ?? '')) return `giờ vào là của ca ${lockIn}`
  if (lockOut && timeOut !== (stored?.timeOut ?? '')) return `giờ ra là của ca ${lockOut}`
  if (timeOut.trim() && !timeIn.trim()) return 'có giờ ra mà chưa có giờ vào'
  return ''
}

/**
 * A row without a stored trolley is compared with empty texts, so a new trolley with no times
 * counts as unchanged. `planBlock` therefore asks for `isNew` as well.
 */
const isChanged = ({ stored, timeIn, timeOut }: DryingTableRow) =>
  timeIn !== (stored?.timeIn ?? '') || timeOut !== (stored?.timeOut ?? '')

/** The trolley as it is to be stored; members that other steps write stay. */
function entryOf(line: string, row: DryingTableRow): DryingTrolley {
  const { stored, trolleyNo, load, from, minutes } = row
  const [timeIn, timeOut] = [completeTime(row.timeIn), completeTime(row.timeOut)]
  const day = (minute: number | null) => (minute === null ? '' : fromAbsoluteMinutes(minute).day)
  // The dates come from the row's absolute minutes, not from the production day, because a time
  // after midnight belongs to another calendar day. Without a time there is no date.
  const [dateIn, dateOut] = [timeIn && day(minutes.entry), timeOut && day(minutes.exit)]
  const shift = (time: string, minute: number | null) => {
    const code = time && shiftOfTime(line, time, minute, processing.date)?.code
    return code ? { code, name: shiftName(code), resolved: true } : null
  }
  const entry: DryingTrolley = { ...stored, trolleyNo: stored?.trolleyNo ?? trolleyNo, timeIn, timeOut }
  // What hangs on a time is kept while that time is the stored one and worked out anew when it
  // changes. Entering the exit later thus leaves the shift of the entry alone, while a corrected
  // exit loses its old `raLoCa`.
  const now: Partial<DryingTrolley> = {
    dateIn,
    dateOut,
    // The shift in which it left tells the day of its bales: see `stampExits`.
    ngaySanXuat: dateOut && (stored?.timeOut === timeOut && stored.ngaySanXuat ? stored.ngaySanXuat : dateOut),
    raLoCa: stored?.timeOut === timeOut ? stored.raLoCa : '',
    muongNos: load.troughs,
    xhTime: load.filledAt,
    shiftIn: stored?.timeIn === timeIn && stored.shiftIn ? stored.shiftIn : shift(timeIn, minutes.entry),
    shiftOut: stored?.timeOut === timeOut && stored.shiftOut ? stored.shiftOut : shift(timeOut, minutes.exit),
    exitConfirmed: !!timeOut && stored?.exitConfirmed,
    ...(stored?.entryAbs && { entryAbs: absoluteMinutes(dateIn, timeIn) }),
    ...(stored?.exitAbs && { exitAbs: absoluteMinutes(dateOut, timeOut) }),
    ...(from && { transferred: true, fromRecordId: from.record, fromDCLine: from.line }),
  }
  // Empty values are removed instead of stored. Clearing an exit time takes `dateOut`,
  // `ngaySanXuat`, `raLoCa`, `shiftOut` and `exitConfirmed` with it; `timeOut` itself stays as an
  // empty text, since it is not in `now`.
  for (const [field, value] of Object.entries(now))
    if (value) Object.assign(entry, { [field]: value })
    else delete entry[field as keyof DryingTrolley]
  return entry
}

/** A machine may have given the number of a taken-over trolley to another one meanwhile. */
function renumbered(line: string, rows: readonly DryingTableRow[]): DryingTableRow[] {
  const isTaken = ({ place }: DryingTableRow) => place.startsWith('cross|')
  const used = new Set(
    givenNumbers(
      line,
      rows.filter((row) => !isTaken(row)),
    ),
  )
  // The highest number is taken over all rows, also the taken-over ones, so a new number cannot
  // hit any of them. With 13 and 14 taken over here and 13 stored meanwhile by another machine, 13
  // becomes 15 and 14 stays.
  let last = Math.max(0, ...givenNumbers(line, rows))
  return rows.map((row) => (isTaken(row) && used.has(row.trolleyNo) ? { ...row, trolleyNo: ++last } : row))
}

// ---- the oven

function ovenOf({ oven }: DryingBlock, stage: DryingStage | undefined): Partial<DryingStage> {
  const interval = exitIntervalOf(oven)
  const now: Partial<DryingStage> = {
    ...Object.fromEntries(ovenTimeFields.map(([field]) => [field, completeTime(oven[field])])),
    exitInterval: interval ? round(interval, 4) : null,
  }
  // Missing, empty and zero values count as the same, so a field that was never filled is not
  // written. A cleared time still differs from a stored one and goes out as an empty text.
  return Object.fromEntries(
    Object.entries(now).filter(
      ([field, value]) => !isEqual(value || null, stage?.[field as keyof DryingStage] || null),
    ),
  )
}

function logOf(line: string) {
  const rows = logRows(line)
  const problems = new Map<string, string>()
  const now = rows.flatMap(({ place, stored, from, to, burner1, burner2 }): TemperatureRow[] => {
    const blank = !from.trim() && !to.trim() && burner1 === null && burner2 === null
    // Leaving the row out of `now` while it is still in `before` is what deletes a stored reading.
    if (blank) return []
    if (!completeTime(from) || !isTime(to)) {
      problems.set(place, `khung nhiệt ${from || to || ''}: giờ chưa đúng`)
      // The stored reading goes back in unchanged; without it the merge would take the mistyped
      // row for a deleted one. A new row is left out and waits in the form with its problem.
      return stored ? [stored] : []
    }
    const { time: _time, b1: _b1, b2: _b2, ...kept } = stored ?? {}
    const row = { ...kept, from: completeTime(from), to: completeTime(to), burner1, burner2 }
    // An unchanged reading is returned as the stored object itself. The rebuilt row lacks `time`,
    // `b1` and `b2`, and that alone would make the log look changed in `planBlock`.
    return [stored && isEqual({ ...stored, ...row }, stored) ? stored : row]
  })
  return { before: storedLog(line), now, problems }
}

// ---- what changes

async function planBlock(block: DryingBlock) {
  const line = block.line.id
  const { removed, filled } = dryingDraft()
  const { sheets } = block
  const rows = renumbered(line, block.rows)
  // Troubles by the place of the row. Rows in here are not stored now, and `saveDrying` uses the
  // same places to keep what was typed for them.
  const open = new Map<string, string>()
  for (const row of rows) {
    const what = (isChanged(row) || row.place.startsWith('cross|')) && problem(row)
    if (what) open.set(row.place, `thùng ${row.trolleyNo}: ${what}`)
  }
  const isNew = ({ stored }: DryingTableRow) => !stored
  const good = rows.filter(({ place }) => !open.has(place))
  // The sheets whose trolley list must be written: with changed rows, with taken-over trolleys, or
  // with new rows on a line marked in `filled`.
  const touched = new Set(
    good
      .filter((row) => isChanged(row) || row.place.startsWith('cross|') || (filled.has(line) && isNew(row)))
      .map(({ record }) => record),
  )
  // The bar after the id matters: without it, a removal on sheet A10 would also touch sheet A1.
  for (const record of sheets)
    if ([...removed.keys()].some((key) => key.startsWith(`${record.id}|`))) touched.add(record)

  const changed: DryingTrolley[] = []
  const jobs = new Map<string, Job>()
  for (const record of touched) {
    const here = good.filter((row) => row.record === record)
    // Starts from the stored trolleys minus the removed ones, then lays the typed rows over them
    // by number. A row with a trouble is not among `here`, so its trolley keeps the stored times.
    const entries = new Map<number, DryingTrolley>()
    for (const trolley of dryingTrolleys(record))
      if (!removed.has(`${record.id}|${Number(trolley.trolleyNo) || 0}`))
        entries.set(Number(trolley.trolleyNo), trolley)
    for (const row of here) {
      // On a touched sheet new rows are stored even without times, so that their numbers are held.
      if (!isChanged(row) && !isNew(row)) continue
      const entry = entryOf(line, row)
      entries.set(row.trolleyNo, entry)
      changed.push(entry)
    }
    const trolleys = [...entries.values()].sort((a, b) => a.trolleyNo - b.trolleyNo)
    jobs.set(record.id, { record, trolleys, shown: new Set(here.map(({ trolleyNo }) => trolleyNo)) })
  }
  // Works on the same entry objects that the jobs already hold, so its stamps reach the sheets
  // without being handed back. It must be finished before anything is written.
  await stampExits(changed, line)

  // The oven is one for all sheets of the line; the first one has it while there are no trolleys.
  const sent = typed().changes()
  const log = logOf(line)
  const logChanged = !isEqual(log.before, log.now)
  const dried = sheets.filter(({ id, stageData }) => jobs.has(id) || stageData?.say)
  const own = sheets.filter(({ id }) => jobs.has(id))
  // A change of the oven or its log goes to all sheets that dry or have a drying stage, not only
  // to those with changed trolleys. Otherwise just the sheets in `jobs` are looked at.
  const together = sent.has(ovenPlace(line)) || logChanged ? (dried.length ? dried : sheets.slice(0, 1)) : own
  for (const record of together) {
    const job: Job = jobs.get(record.id) ?? { record }
    job.oven = ovenOf(block, record.stageData?.say)
    job.ovenId = block.line.ovenId || record.stageData?.say?.ovenId || ''
    // A sheet that has no temperature log yet gets the line's log, even when nobody changed a
    // reading.
    if (logChanged || (log.now.length && !record.stageData?.say?.tempLog?.length)) job.log = log
    jobs.set(record.id, job)
  }
  for (const [place, what] of log.problems) open.set(place, what)
  return { line, jobs: [...jobs.values()], open }
}

// ---- writing

const numberOf = ({ trolleyNo }: DryingTrolley) => Number(trolleyNo)

/** `stored`: the sheet as it is at this moment. `both` hears of trolleys for which somebody else has entered other times. */
function dataOf(
  { record, trolleys, shown: here, oven, log }: Job,
  stored: LineRecord,
  updatedAt: string,
  both?: (words: string) => void,
) {
  const stage: Record<string, unknown> = { ...oven }
  if (trolleys) {
    const theirs = dryingTrolleys(stored)
    // Three-way merge by trolley number: what this machine started from, what it wants, and what
    // is stored now. Comparing with the start is what tells a trolley removed here from one added
    // elsewhere.
    const merged = mergeRows(dryingTrolleys(record), trolleys, theirs, numberOf, both) as DryingTrolley[]
    const kept = merged.map(numberOf).filter((number) => !here?.has(number))
    if (kept.length)
      console.warn(
        `[saveSayInline] giữ lại ${kept.length} thùng không có trên bảng · phiếu ${record.id}: ${kept.join(', ')}`,
      )
    stage.trolleyDrying = [...merged].sort((a, b) => numberOf(a) - numberOf(b))
    if (stored.stageData?.say?.params?.trolleyDrying) stage['params.trolleyDrying'] = null
  }
  if (log) {
    const theirs = stored.stageData?.say?.tempLog ?? []
    const known = new Set(theirs.map(readingStart))
    // Readings that the line had but this sheet lacks are added to its side of the merge, so that
    // their absence does not pass for a deletion by somebody else.
    const all = [...theirs, ...log.before.filter((row) => !known.has(readingStart(row)))]
    stage.tempLog = mergeRows(log.before, log.now, all, readingStart)
  }
  Object.assign(stage, { updatedAt, updatedBy: me.id || null, updatedByName: me.name })
  const dries = trolleys?.some(({ timeIn }) => timeIn)
  // The first entry time moves the sheet on to drying; a sheet that is already there or further is
  // never set back.
  const reached = LineRecordProcessor.getLineStageIndex(stored.currentStage) >= LINE_STAGES.indexOf('say')
  // Each member gets its own path, so that only the named ones are written and not the stage as a
  // whole.
  return {
    ...Object.fromEntries(Object.entries(stage).map(([field, value]) => [`stageData.say.${field}`, value])),
    ...(dries && !reached && { currentStage: 'say' }),
    timeline: arrayUnion(timelineEntry('stage_saved', 'say')),
  }
}

/** The forms of all records read the oven's day first: where there is one, it follows. */
async function ovenDays(transaction: Transaction, jobs: readonly Job[]) {
  const changed = new Map<string, Job>()
  for (const job of jobs) {
    const { record, ovenId, oven, log } = job
    const day = productionDay(record)
    const id = ovenId && day ? ovenDayId(ovenId, day, record.taodongDate) : ''
    // Several sheets can share one oven day; the first job with something to write stands for all
    // of them, so the document is written once.
    if (id && !changed.has(id) && (log || Object.keys(oven ?? {}).length)) changed.set(id, job)
  }
  // Only reads here and hands back the writes as functions, because a Firestore transaction must
  // do all its reads before its first write.
  return Promise.all(
    [...changed].map(async ([id, { oven, log }]) => {
      const ref = doc(db, OVEN_DAYS, id)
      const stored = (await transaction.get(ref)).data() as OvenDay | undefined
      const { ovenOffTime: _off, ...times } = oven ?? {}
      const data = {
        ...Object.fromEntries(Object.entries(times).map(([field, value]) => [field, value || null])),
        ...(log && { tempLog: mergeRows(log.before, log.now, stored?.tempLog ?? [], readingStart) }),
        updatedAt: serverTimestamp(),
        updatedBy: me.id || null,
        updatedByName: me.name,
      }
      // A day that has no document is left without one.
      return () => {
        if (stored) transaction.update(ref, data)
      }
    }),
  )
}

/** True once the server has it; false while it waits on the device. */
async function write(jobs: readonly Job[]): Promise<boolean> {
  // One stamp for all sheets of this save; `whenListed` below waits for the same one.
  const updatedAt = thisMoment().toISOString()
  let said: string[] = []
  const written = await whileThere(async (transaction) => {
    // The transaction can run again after a conflict; without this the words of the failed run
    // would be told twice.
    said = []
    const stored = await Promise.all(jobs.map(({ record }) => transaction.get(doc(db, LINE_RECORDS, record.id))))
    const days = await ovenDays(transaction, jobs)
    for (const [at, job] of jobs.entries()) {
      const { id, recordCode } = job.record
      const now = stored[at]!.data() as LineRecord | undefined
      // Throwing ends the whole transaction, so one deleted sheet keeps all the others from being
      // written too.
      if (!now || now.deletedAt) throw new Error(`Phiếu ${recordCode ?? id} đã bị xóa trên máy khác.`)
      const data = dataOf(job, now, updatedAt, (words) => said.push(words))
      await LineRecordProcessor.saveRecord(data, id, me.record, { transaction, id })
    }
    // After the sheets, in the same transaction: sheets and oven days are stored together or not
    // at all.
    for (const follow of days) follow()
  })
  if (said.length) notify(mineStays(said), 'warning')
  if (!written)
    return holdSheets(
      typed,
      jobs.map((job) => lateSheet(job.record.id, dataOf(job, job.record, updatedAt), job.record)),
    )
  await whenListed(
    jobs.map(({ record }) => record.id),
    'say',
    updatedAt,
  )
  return true
}

/** Of other lines or days they keep no order with these. */
const passages = (rows: readonly DryingTableRow[]) =>
  rows
    .filter(({ carried, from }) => !carried && !from)
    .map((row) => ({ trolleyNo: row.trolleyNo, ...row.minutes, isChanged: isChanged(row) }))

/** Who took a trolley out did not see the times that another machine entered for it since: it stays. */
function takeBack(removed: Map<string, string>): number[] {
  const stored = new Map(
    daySheets().flatMap((record) =>
      dryingTrolleys(record).map((trolley) => [trolleyKey(record.id, trolley.trolleyNo), trolley] as const),
    ),
  )
  return [...removed].flatMap(([key, times]) => {
    const now = stored.get(key)
    // A trolley that is already gone, or still has the times seen at its removal, stays removed.
    // With other times the key is dropped from the draft and the number is reported.
    if (!now || storedTimes(now) === times) return []
    removed.delete(key)
    return numberOf(now)
  })
}

export async function saveDrying(): Promise<void> {
  if (!SxPerm.guard('mes', 'edit', 'say')) return
  if (!sheetsKept())
    return notify('Chưa đọc được phiếu từ máy chủ nên chưa lưu. Giờ đã nhập vẫn còn trong bảng.', 'error')
  // Comes before the tables are read, so that the questions and the plans start from what others
  // have stored.
  takeOthers()
  const sheet = typed()
  const mine = dryingDraft()
  const sent = sheet.changes()
  const odd = dryingBlocks().flatMap((block) => [
    ...block.rows.filter(isChanged).map(oddStay),
    ...outOfOrder(passages(block.rows)),
    sent.has(ovenPlace(block.line.id)) ? oddOven(block) : '',
  ])
  // Odd but possible times need a yes. A no ends here, before anything in the draft has been
  // altered.
  if (!(await askOnce(odd.filter(Boolean), sheet))) return
  // Must come before the copy in `before` and before the plans, or the trolley would still be
  // planned as removed.
  const returned = takeBack(mine.removed)
  // Copies of the draft as it is sent. Rows and removals added while the server is working are not
  // in them and so outlast the clearing at the end.
  const before = {
    cross: [...mine.cross],
    removed: [...mine.removed.keys()],
    log: [...mine.log],
    gone: [...mine.logRemoved],
  }
  const plans = await Promise.all(dryingBlocks().map(planBlock))
  const open = new Map(plans.flatMap((plan) => [...plan.open]))
  const rows = dryingBlocks().flatMap((block) => block.rows)
  const places = new Set(rows.map(({ place }) => place))
  // Times typed for a trolley whose row has since disappeared or changed its place. They can't be
  // stored; the message repeats them, so that they can be entered again.
  const gone = [...sent].flatMap(([place, cells]) =>
    ('in' in cells || 'out' in cells) && !places.has(place) ? place : [],
  )
  for (const place of gone) {
    const [, record, number] = place.split('|')
    const now = rows.find(({ key }) => key === `${record}|${number}`)
    const why = now ? `nay chứa mương ${now.load.troughs.join(', ')}` : 'không còn trong bảng này'
    open.set(place, `thùng ${number}: ${why} (đã nhập ${Object.values(sent.get(place)!).join('–')})`)
  }
  giveUpGone(typed, gone)
  leave([
    ...returned.map((trolleyNo) => `Không gỡ thùng ${trolleyNo}: máy khác vừa ghi giờ của thùng này.`),
    ...[...open.values()].map((what) => `Chưa lưu ${what}.`),
  ])
  // A job may have been made only to compare the oven. Without trolleys, log or differing members
  // it would write nothing but a new stamp.
  const jobs = plans
    .flatMap((plan) => plan.jobs)
    .filter(({ trolleys, log, oven }) => trolleys || log || Object.keys(oven ?? {}).length)
  if (!jobs.length) return say(troubles().length ? '' : 'Không có gì mới để lưu.', 'info')

  const both = enteredByBoth(typed, open)
  const done = await write(jobs)
  if (done) leave([...troubles(), ...both])
  // Reached also when the save only waits on the device, but not when `write` throws: then the
  // draft stays whole. Of three trolleys taken over, one with an unreadable time stays in the
  // draft and the two others leave it.
  mine.cross = mine.cross.filter((one) => !before.cross.includes(one) || open.has(one.place))
  mine.log = mine.log.filter((one) => !before.log.includes(one) || open.has(one.place))
  for (const key of before.removed) mine.removed.delete(key)
  for (const place of before.gone) mine.logRemoved.delete(place)
  mine.filled.clear()
  // Only what was sent and has no trouble counts as saved; cells of the places in `open` remain
  // typed.
  sheet.saved(new Map([...sent].filter(([place]) => !open.has(place))))
  if (done) say(`Đã lưu ${jobs.length} phiếu sấy.`, 'success')
  else say(`${jobs.length} phiếu sấy đã lưu tạm trên máy, sẽ gửi ${whenSent()}.`, 'warning')
}

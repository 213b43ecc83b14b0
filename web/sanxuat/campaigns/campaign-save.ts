// Saves the campaign sheet: every open campaign gets its trolleys and the figures of the common oven, closed ones the exits of
// trolleys that still lay in it. Exits follow from the trolleys of all campaigns, so that a change made elsewhere meanwhile is
// taken in first and all is reckoned again.
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { askOnce } from '#components/dialog'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import type { ProcessingLine } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { type DryingTrolley, LINE_RECORDS, type LineRecord, type TemperatureRow } from '#records/line-records'
import type { StageParams } from '#records/production-stages'
import { openBalances } from '#sanxuat/compartments/compartment-rest'
import { isPackedIn, lotCode } from '#sanxuat/lots/core/finished-lots'
import { campaignLabel, dryingTrolleys } from '#sanxuat/lines/core/line-days'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'
import { SxPerm } from '#sanxuat/perm'
import { timelineEntry } from '#sanxuat/timeline'
import { outOfOrder } from '#sanxuat/drying/core/oven-run'
import { stampExits } from '#sanxuat/drying/trolley-days'
import { holdSheets } from '#sanxuat/processing/day-entries'
import { enteredByBoth, lateSheet, saveReport } from '#sanxuat/processing/table-saving'
import { whileThere } from '#utils/offline/outbox'
import { daySheets, sheetsKept, takeOthers } from '#sanxuat/processing/day-sheets'
import { processing } from '#sanxuat/processing/processing-state'
import { addDays, completeSeconds, fromAbsoluteMinutes, showShortDay, thisMoment, timeNow } from '#utils/dates'
import { arrayUnion, collection, db, doc, getDocsFromServer, query, where } from '#utils/db'
import { whileNetworkHolds, whenSent } from '#utils/network'
import { changed } from '#utils/news'
import { notify } from '#utils/notify'
import { isOffline } from '#utils/documents/when-saved'
import {
  campaignLines,
  changeRows,
  campaignDraft,
  cycleMinutes,
  logRows,
  openCampaigns,
  ovenNow,
  ovenTimeFields,
  type CampaignRow,
  plansAnswered,
  tomorrowAt,
  trolleyRows,
  typed,
} from './campaign-block'
import { parameterPlace, campaignParameters } from './campaign-parameters'
import { isEqual } from '#utils/together/merge'

/**
 * Messages of the last save. `store` fills them with `leave` and reads them back through
 * `troubles`, so whatever `problems` finds ends the save before anything is written.
 */
export const { troubles, leave, say } = saveReport(typed)

const KEPT = 'Giờ đã nhập vẫn còn trong bảng.'
/**
 * A trolley that goes or changes its campaign must first be looked up among the lots on the
 * server. Other changes can be held on the machine until later, these cannot.
 */
const NEEDS_NETWORK = `Xóa thùng hoặc đổi đợt của thùng cần có mạng. ${KEPT}`

// ---- trolleys

export const isChanged = ({ stored, timeIn, timeOut, exit }: CampaignRow) =>
  !stored || timeIn !== (stored.timeIn ?? '') || timeOut !== (stored.timeOut ?? '') || (stored.exitAbs ?? exit) !== exit

/** Members that other steps write stay. */
function entryOf(row: CampaignRow): DryingTrolley {
  const { stored, trolleyNo, date, entry, exit } = row
  // Hands back the very object that is stored, not a copy: `plan` tells by identity whether a
  // trolley has changed, and a copy here would make an untouched list look new.
  if (stored && !isChanged(row)) return stored
  // Entries are counted in seconds, exits in minutes. An entry at 23:59:40 rounds up to midnight
  // in `entryAbs`, while `dateIn` below takes the floor, 23:59, and so keeps the day on which the
  // trolley went in.
  const next: DryingTrolley = {
    ...stored,
    trolleyNo: stored?.trolleyNo ?? trolleyNo,
    date,
    timeIn: completeSeconds(row.timeIn),
    timeOut: completeSeconds(row.timeOut),
    entryAbs: entry === null ? null : Math.round(entry / 60),
  }
  // Cleared before they are derived again, so that a row whose entry was emptied, or which has no
  // exit any more, keeps nothing from its former times.
  for (const name of ['dateIn', 'exitAbs', 'dateOut', 'ngaySanXuat', 'raLoCa', 'exitConfirmed'] as const)
    delete next[name]
  if (entry !== null) next.dateIn = fromAbsoluteMinutes(Math.floor(entry / 60)).day
  if (exit === null) return row.before ? { ...next, exitConfirmed: false } : next
  const { day } = fromAbsoluteMinutes(exit)
  // The shift in which it left tells the day of its bales: see `stampExits`.
  return { ...next, exitAbs: exit, dateOut: day, ngaySanXuat: day }
}

// ---- what changes

interface Job {
  record: LineRecord
  /**
   * The full list that takes the place of the stored one: a trolley left out of it is thereby
   * deleted. Undefined leaves the stored list alone, whereas an empty list is a change and is
   * written.
   */
  trolleys?: DryingTrolley[]
  /** Of the drying stage. */
  stage?: Record<string, unknown>
  params?: StageParams
}

const changesIn = (now: Record<string, unknown>, stored: object | undefined) => {
  const before = stored as Record<string, unknown> | undefined
  // A missing value, null and an empty list count as the same, so a field that nobody filled makes
  // no change. With exitInterval 20 stored, exitInterval 20 and ovenTrolleys null yield undefined;
  // null over a stored 2 is written.
  const changed = Object.entries(now).filter(([name, value]) => !isEqual(value ?? [], before?.[name] ?? []))
  return changed.length ? Object.fromEntries(changed) : undefined
}

/** A later campaign has no part in what the oven did before it. */
const logOf = ({ shiftStartDate, date }: LineRecord, rows: readonly TemperatureRow[]) => {
  // Begins a day early, so that rows of the eve stay in: a campaign whose shift starts on
  // 2026-03-09 keeps those from 2026-03-08 on. Rows without a date are kept too.
  const first = addDays(shiftStartDate || date || '', -1)
  return rows.filter((row) => !row.date || row.date >= first)
}

/**
 * Turns the rows of one line into jobs, at most one for a record, and drops those with nothing to
 * write. An empty answer tells `store` that nothing is new.
 */
async function plan(line: ProcessingLine): Promise<Job[]> {
  const rows = trolleyRows(line)
    .filter(({ blank }) => !blank)
    .map((row) => ({ row, entry: entryOf(row) }))
  // Has to finish before the jobs are built: its answer is not used, and the entries handed over
  // are the same objects that go into the lists below. Unchanged ones are left out, being the
  // stored objects themselves.
  await stampExits(
    rows.flatMap(({ row, entry }) => (entry === row.stored ? [] : entry)),
    line.id,
  )
  const oven = ovenNow(line)
  const times = Object.fromEntries(ovenTimeFields.map(([name]) => [name, oven[name]]))
  const changes = changeRows(line.id).map(({ now }) => now)
  const log = logRows(line.id).map(({ now }) => now)

  const open = openCampaigns(line.id).map((record): Job => {
    const before = dryingTrolleys(record)
    // A row that was moved has its new campaign as owner, so it leaves one list and enters the
    // other within the same save.
    const trolleys = rows.flatMap(({ row, entry }) => (row.owner === record ? entry : []))
    const stored = record.stageData?.say
    const days = { ...stored?.ovenDays, [processing.date]: times }
    // The times also stand on the stage itself, but only those of the latest day. Saving the sheet
    // of 2026-03-10 while 2026-03-11 is already in `ovenDays` changes just the entry of the 10th.
    const isLast = Object.keys(days).every((day) => day <= processing.date)
    const stage = {
      exitInterval: cycleMinutes(oven),
      ovenTrolleys: oven.trolleys,
      ovenChanges: changes,
      tempLog: logOf(record, log),
      ovenDays: days,
      ...(isLast && times),
    }
    const params = record.stageData?.taohat?.params
    const typedParams = campaignParameters.map(({ key }) => [
      key,
      typed().value(parameterPlace(record), key, params?.[key] ?? null),
    ])
    // The length shows a trolley that went, the identity check one that is new or altered.
    // Swapping one for another leaves the length as it was, so both are needed.
    return {
      record,
      ...((trolleys.length !== before.length || trolleys.some((one) => !before.includes(one))) && { trolleys }),
      stage: changesIn(stage, stored),
      params: changesIn(Object.fromEntries(typedParams), params),
    }
  })
  // Of a compartment that was closed: only the exits of its last trolleys.
  const closed = new Set(rows.flatMap(({ row, entry }) => (row.carried && entry !== row.stored ? row.record! : [])))
  // Trolleys of the record that have no row here stay as they are stored. Without this fallback
  // they would be lost, as the list is replaced whole.
  const carried = [...closed].map((record): Job => ({
    record,
    trolleys: dryingTrolleys(record).map((stored) => rows.find(({ row }) => row.stored === stored)?.entry ?? stored),
  }))
  return [...open, ...carried].filter(({ trolleys, stage, params }) => trolleys || stage || params)
}

// ---- writing

type Writer = NonNullable<Parameters<typeof LineRecordProcessor.saveRecord>[3]>['transaction']
const save = (data: object, id: string, transaction: Writer) =>
  LineRecordProcessor.saveRecord(data, id, me.record, { transaction, id })

function dataOf({ stage, params }: Job, updatedAt: string, trolleyDrying?: unknown) {
  // The drying stage is stamped even when only parameters have changed, since `versionOf` looks at
  // that stamp and no other.
  const stamps = { updatedAt, updatedBy: me.id || null, updatedByName: me.name }
  // Dotted paths such as stageData.say.exitInterval name single members, so that their neighbours
  // in the stage are not overwritten.
  const fields = (path: string, values: object) =>
    Object.fromEntries(Object.entries(values).map(([name, value]) => [`stageData.${path}.${name}`, value]))
  return {
    ...fields('say', { ...stage, ...stamps, ...(!!trolleyDrying && { trolleyDrying }) }),
    ...(params && { ...fields('taohat.params', params), ...fields('taohat', stamps) }),
    timeline: arrayUnion(timelineEntry('stage_saved', 'say')),
  }
}

/**
 * Gives, for example, "2026-03-09T10:00:00Z|false". The flag makes the closing of a compartment
 * count as a change even where the stamp stayed the same.
 */
const versionOf = ({ stageData, nganClosed }: LineRecord) => `${stageData?.say?.updatedAt ?? ''}|${!!nganClosed}`

/** Answers the records that were changed elsewhere since the page has read them: then nothing was written. */
const write = (jobs: readonly Job[], updatedAt: string) =>
  whileThere(async (transaction): Promise<LineRecord[]> => {
    const moved: LineRecord[] = []
    // All records are read before the first is written, as a transaction demands, and so that the
    // decision to write rests on all of them.
    for (const { record } of jobs) {
      const stored = (await transaction.get(doc(db, LINE_RECORDS, record.id))).data() as LineRecord | undefined
      if (!stored || stored.deletedAt) throw new Error(`đợt "${campaignLabel(record)}" đã bị xóa trên máy khác.`)
      if (versionOf(stored) !== versionOf(record)) moved.push({ ...stored, id: record.id })
    }
    // One record that moved holds back the others too: their exits were reckoned from its trolleys
    // as they were before.
    if (!moved.length)
      for (const job of jobs) await save(dataOf(job, updatedAt, job.trolleys), job.record.id, transaction)
    return moved
  })

/** What a transaction wrote, or others did, comes with the list a moment later. */
async function arrived(versions: ReadonlyMap<string, string>) {
  // Compares as text, which works for ISO stamps. After a write the version is the bare stamp, and
  // a stored "stamp|false" is greater than it because it is longer.
  const isHere = ([id, version]: [string, string]) =>
    daySheets().some((record) => record.id === id && versionOf(record) >= version)
  // Waits at most 60 times 50 ms, about three seconds, and then goes on without an error; the next
  // round of `store` compares versions again anyway.
  for (let tries = 60; tries && ![...versions].every(isHere); tries--) {
    await new Promise((done) => setTimeout(done, 50))
    takeOthers()
  }
}

/** Who took a trolley out did not see the entry that a colleague has corrected since: it stays. */
function takeBack(): string[] {
  const { removed, leaving } = campaignDraft()
  // Runs over a copy, since places are deleted from the set on the way.
  return [...removed].flatMap((place) => {
    const seen = leaving.get(place)
    const now =
      seen &&
      dryingTrolleys(daySheets().find(({ id }) => id === seen.record)).find(
        (one) => Number(one.trolleyNo) === seen.trolleyNo && (one.date ?? seen.date) === seen.date,
      )
    // The removal stands if the trolley is gone already, if no entry time was noted when it was
    // taken out, or if that time is still the same.
    if (!now || seen.timeIn === undefined || now.timeIn === seen.timeIn) return []
    removed.delete(place)
    leaving.delete(place)
    return `Không xóa thùng #${seen.trolleyNo}: máy khác vừa sửa giờ vào của thùng này.`
  })
}

/** Two people copied the same sheet of paper: one oven takes in one trolley at a time, so it is the one that is stored. */
function dropTwice(): string[] {
  const mine = campaignDraft()
  return campaignLines().flatMap((line) => {
    const rows = trolleyRows(line)
    return rows.flatMap(({ stored, entry, owner, place, timeIn }) => {
      // Only a new row gives way, and only to a stored one of the same campaign with the same
      // entry to the second. Two new rows with equal times both stay.
      const there =
        !stored && entry !== null && rows.find((one) => one.stored && one.owner === owner && one.entry === entry)
      if (!there) return []
      mine.added = mine.added.filter((one) => one.place !== place)
      mine.owners.delete(place)
      typed().dropRow(place)
      return `Thùng vào lò ${timeIn} đã có người ghi (#${there.trolleyNo}), nên không ghi lần nữa.`
    })
  })
}

/** Trolleys that go, or move, may have been packed on another machine since the lot book was read: those come back. */
async function packedMeanwhile(): Promise<string> {
  const mine = campaignDraft()
  const leaving = [...mine.leaving]
  const found: string[] = []
  for (const record of new Set(leaving.map(([, one]) => one.record))) {
    // Asks the server and not the local cache, which might lack the very lot that matters here. It
    // runs once for each record, however many of its trolleys leave.
    const { docs } = await getDocsFromServer(
      query(collection(db, FINISHED_LOTS), where('sourceLineRecordIds', 'array-contains', record)),
    )
    const lots = docs.map((one) => ({ ...one.data(), id: one.id }) as FinishedLot)
    for (const [place, trolley] of leaving) {
      const lot = lots.find((one) => isPackedIn(one, trolley))
      if (!lot) continue
      found.push(`thùng #${trolley.trolleyNo} ngày ${showShortDay(trolley.date)} vừa vào lô ${lotCode(lot)}`)
      // Both a removal and a change of campaign are undone, whichever it was, so the row stands
      // again where it was stored.
      for (const list of [mine.leaving, mine.removed, mine.owners]) list.delete(place)
    }
  }
  if (found.length) redraw()
  return found.join(', ')
}

// ---- the button

function problems(): string[] {
  const found: string[] = []
  for (const line of campaignLines()) {
    // Begins anew for each line, because two lines may each have a trolley of the same number and
    // day; across the campaigns of one line that is a duplicate.
    const known = new Set<string>()
    for (const { timeIn, timeOut, trolleyNo, date } of trolleyRows(line)) {
      const name = `thùng #${trolleyNo} ngày ${showShortDay(date)}`
      for (const time of [timeIn, timeOut])
        if (time.trim() && !completeSeconds(time)) found.push(`${name}: không đọc được giờ "${time}"`)
      if (known.has(name)) found.push(`${name} có hai dòng, hãy xóa một dòng`)
      known.add(name)
    }
  }
  return found
}

/**
 * The day comes first, as numbers start again: #8 of 09/03 stands before #1 of 10/03.
 */
const byNumber = (one: CampaignRow, other: CampaignRow) =>
  one.date.localeCompare(other.date) || one.trolleyNo - other.trolleyNo

/** Times that hardly can be, beside those of the trolleys before and behind. */
const doubts = () =>
  campaignLines().flatMap((line) => {
    const rows = trolleyRows(line).filter(({ blank, carried }) => !blank && !carried)
    return outOfOrder(
      rows.sort(byNumber).map((row) => ({
        trolleyNo: row.trolleyNo,
        entry: row.entry === null ? null : Math.floor(row.entry / 60),
        exit: row.exit,
        isChanged: isChanged(row),
      })),
    )
  })

/** The banner above the table is out of sight for who types at its end. */
const ofTonight = () =>
  campaignLines().flatMap((line) => {
    const tomorrow = tomorrowAt(line)
    if (!tomorrow) return []
    const [yesterday, now] = [addDays(processing.date, -1), timeNow()]
    // Asks only about times typed now that fell on the evening before and that the clock has
    // passed tonight. At 20:00 an entry of 19:30 could be meant for tonight; one of 21:00 could
    // not yet have happened.
    const early = trolleyRows(line).flatMap(({ trolleyNo, date, entry, timeIn, stored }) => {
      if (date !== processing.date || entry === null || timeIn === stored?.timeIn) return []
      const { day, time } = fromAbsoluteMinutes(Math.floor(entry / 60))
      return day === yesterday && time <= now ? `#${trolleyNo} (${time})` : []
    })
    const where = `Ca đang làm nhập ở bảng ngày ${showShortDay(tomorrow)}.`
    return early.length ? `Thùng ${early.join(', ')}: sẽ ghi là tối ${showShortDay(yesterday)}. ${where}` : []
  })

/** New trolleys get their number after those that are stored. */
const newNumbers = () =>
  campaignLines()
    .flatMap(trolleyRows)
    .flatMap(({ stored, blank, trolleyNo }) => (stored || blank ? [] : `#${trolleyNo}`))
    .join(', ')

const MAX_TRIES = 5

export async function saveCampaigns(): Promise<void> {
  if (!SxPerm.guard('mes', 'edit', 'say')) return
  if (!sheetsKept()) return notify(`Chưa đọc được phiếu từ máy chủ nên chưa lưu. ${KEPT}`, 'error')
  // The day of an entry depends on the shift plans, so the questions below must wait for them;
  // otherwise people would be asked about days that are still going to change.
  await plansAnswered()
  if (!(await askOnce([...ofTonight(), ...doubts()], typed()))) return
  // New trolleys become stored ones, in rows of their own: what somebody would type into them meanwhile would be gone.
  await withProgress('Đang lưu…', store)
}

async function store(): Promise<void> {
  // Numbers are noted before the first `takeOthers`, to tell at the end whether trolleys of other
  // machines have shifted them.
  const [sheet, mine, numbers] = [typed(), campaignDraft(), newNumbers()]
  const returned: string[] = []
  // Each round reckons everything again from the newest records. A round is repeated only when
  // `write` found a record changed and therefore stored nothing.
  for (let tries = MAX_TRIES; tries; tries--) {
    takeOthers()
    returned.push(...takeBack(), ...dropTwice())
    leave(problems().map((what) => `Chưa lưu: ${what}.`))
    if (troubles().length) return say('', 'error')
    // What this round sends. `sheet.saved` gets exactly this at the end, not whatever the sheet
    // holds by then.
    const sent = sheet.changes()
    const { rows } = mine
    // Rows in which nobody typed are not stored, so they must not be dropped from the draft after
    // the save either.
    const blank = new Set(
      campaignLines()
        .flatMap(trolleyRows)
        .flatMap((row) => (row.blank ? row.place : [])),
    )
    const added = mine.added.filter(({ place }) => !blank.has(place))
    const both = enteredByBoth(typed)
    const jobs = (await Promise.all(campaignLines().map(plan))).flat()
    if (!jobs.length) {
      leave(returned)
      return say(returned.length ? '' : 'Không có gì mới để lưu.', 'info')
    }
    const now = newNumbers()
    // One stamp for all jobs of the round, which is also what `arrived` looks for afterwards.
    const updatedAt = thisMoment().toISOString()
    let done = true
    try {
      const packed = mine.leaving.size ? await whileNetworkHolds(packedMeanwhile()) : ''
      if (packed)
        return notify(`Chưa lưu: ${packed}, nên đã trở lại bảng. Muốn bỏ thì gỡ/xoá lô đó trước. ${KEPT}`, 'error')
      const written = await write(jobs, updatedAt)
      if (written) {
        const moved = written.result
        await arrived(
          new Map(
            moved.length
              ? moved.map((record) => [record.id, versionOf(record)])
              : jobs.map(({ record }) => [record.id, updatedAt]),
          ),
        )
        if (moved.length) {
          // Goes back to the start with the draft untouched, since nothing was written; the pause
          // lets the other machine finish.
          await new Promise((done) => setTimeout(done, 200))
          continue
        }
      } else if (mine.leaving.size) return notify(NEEDS_NETWORK, 'error')
      else {
        // No transaction ran, so the same data is held as late sheets, each with the record it was
        // reckoned from.
        const late = jobs.map((job) => lateSheet(job.record.id, dataOf(job, updatedAt, job.trolleys), job.record))
        done = await holdSheets(typed, late)
      }
    } catch (error) {
      if (mine.leaving.size && isOffline(error)) return notify(NEEDS_NETWORK, 'error')
      console.error('[campaigns]', error)
      return notify(`Lỗi lưu: ${reasonOf(error)} ${KEPT}`, 'error')
    }
    // Reached only after a write or a hold; the returns above leave the draft as it is, so the
    // user can press save again.
    mine.added = mine.added.filter((one) => !added.includes(one))
    mine.rows = mine.rows.filter((one) => !rows.includes(one))
    for (const list of [mine.removed, mine.rowsRemoved, mine.anew, mine.owners, mine.leaving]) list.clear()
    for (const { place } of [...added, ...rows]) sheet.dropRow(place)
    sheet.saved(sent)
    changed('compartments')
    void openBalances()
    if (done) leave([...returned, ...both])
    const note = now === numbers ? '' : ` Máy khác vừa ghi thêm thùng: thùng bạn thêm nay là ${now}.`
    if (done) say(`Đã lưu Gia Công & Sấy (${jobs.length} đợt).${note}`, 'success')
    else say(`${jobs.length} đợt đã lưu tạm trên máy, sẽ gửi ${whenSent()}.${note}`, 'warning')
    return
  }
  notify(`Nhiều máy đang lưu cùng lúc. ${KEPT} Hãy lưu lại sau ít giây.`, 'error')
}

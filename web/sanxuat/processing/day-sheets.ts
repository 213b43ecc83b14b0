// The sheets that the tables of rolling, crumbing and drying are made from. A day works latex of the day before and what
// older batches left over, so its sheets carry several dates; the list of the processing date has only a part of them. On
// the coagulum line they are campaigns, which last for days and keep the date of the first one.
//
//   await openSheets()                 // in `open` of a table: follows the store for the day in view
//   sheetsRead()                       // false until the server has answered: show what there is, but save nothing
//   sheetsWhole()                      // also where the network is away and the device has read all of them before
//   sheetsKept()                       // also where it knows only some: these may be changed, but none begun
//   await takeStored()                 // before something is stored by itself: the lists as the server has them now
//   daySheets()                        // the day's records, then the sheets of the batches, each once
//   sheetsOfBatch('MN1', coagulated)   // those of one line and day of coagulation
//
// Own writes are in the lists at once. What other machines change waits for the banner; `takeOthers()` takes it in, and a
// save begins with it: typed cells lie over the list, so nothing typed is lost by that.
import { redraw } from '#components/screens'
import { LINE_RECORDS, type LineRecord } from '#records/line-records'
import { spillDays } from '#sanxuat/rolling/core/rolling-windows'
import { lineRecords, liveLists, processing } from './processing-state'
import { busyWithRecords } from '#sanxuat/lines/day-records'
import { collection, db, doc, query, where } from '#utils/db'
import { addDays, instantOf } from '#utils/dates'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { doubtNetwork, networkIsAway } from '#utils/network'
import { liveList, withWaiting } from '#utils/lists/live-list'
import { modules, publish } from '#utils/modules'
import { getDocSoon } from '#utils/lists/read-soon'
import { readWhole, type Conditions } from '#utils/lists/whole-collection'
import { worksCoagulum } from '#sanxuat/page'

/** A compartment is worked off in some days; nobody corrects a campaign that began so long ago. */
const CAMPAIGN_DAYS = 60
/** Longer than a slow network takes, ms. */
const TIMEOUT_MS = 4000

/** Campaigns that began later count, too: their trolleys pushed those of the day out of the oven. */
const ofDay = (day: string): Conditions[number] =>
  worksCoagulum() ? ['date', '>=', addDays(day, -CAMPAIGN_DAYS)] : ['taodongDate', 'in', spillDays(day)]

const isOfDay = (day: string, { date = '', taodongDate = '' }: LineRecord) =>
  worksCoagulum() ? date >= addDays(day, -CAMPAIGN_DAYS) : spillDays(day).includes(taodongDate)

/** Of yesterday's batches and of those before them, whichever day they were rolled. */
export const batchSheets: LineRecord[] = []

/** Factories and days whose sheets this device has had from the server: a reload without a network knows them all. */
const READ_HERE = 'sxSheetsRead'
const MAX_KEPT = 12
const readHere = () => deviceValue<string[]>(READ_HERE) ?? []

let followed = ''
/** `followed` was read before this page was opened. */
let known = false
/** Once the server has answered, a lost connection is no hindrance: own writes are known. */
let read = false
let problem = ''

/** What is typed over sheets that the device kept goes over what others stored meanwhile: `lines/core/late-changes`. */
export const sheetsKept = () => sheetsWhole() || (!!problem && networkIsAway() && daySheets().length > 0)
export const sheetsWhole = () => sheetsRead() || (known && followed === here() && !!problem && networkIsAway())
export const sheetsRead = () => read && followed === here() && !!liveLists.batchSheets?.live
/** Why the sheets could not be read; '' while all is well. */
export const sheetsProblem = () => problem

const here = () => (modules.currentFactory && processing.date ? `${modules.currentFactory}|${processing.date}` : '')

/** Settles with the first answer, also when that is a failure: see `sheetsProblem`. */
export async function openSheets(): Promise<void> {
  const place = here()
  if (!place || (followed === place && liveLists.batchSheets?.live)) return liveLists.batchSheets?.ready
  liveLists.batchSheets?.stop()
  batchSheets.length = 0
  followed = place
  known = readHere().includes(place)
  read = false
  problem = ''
  const list = liveList<LineRecord>(
    query(
      collection(db, LINE_RECORDS),
      where('factory', '==', modules.currentFactory),
      where(...ofDay(processing.date)),
    ),
    {
      rows: batchSheets,
      keep: ({ deletedAt }) => !deletedAt,
      takes: (record, path) =>
        path.startsWith(LINE_RECORDS) &&
        followed === place &&
        record.factory === modules.currentFactory &&
        isOfDay(processing.date, record),
      busy: busyWithRecords,
      changed() {
        // A list that has ended says so here, too, with the answer that it once had.
        if (followed === place && list.live && !list.fromCache && list.loaded) {
          if (!known) keepOnDevice(READ_HERE, [place, ...readHere()].slice(0, MAX_KEPT))
          known = read = true
          problem = ''
        }
        redraw()
      },
      failed(error) {
        if (followed !== place) return
        console.warn('[batch sheets]', error)
        problem = error.message || 'lỗi tải'
        read = false
      },
    },
  )
  liveLists.batchSheets = list
  void sayWhenAway(() => followed === place && !read && !problem)
  await list.ready
}

/** Nobody waits for a server that does not answer. */
async function sayWhenAway(waits: () => boolean) {
  if (!networkIsAway()) {
    await new Promise((done) => setTimeout(done, TIMEOUT_MS))
    if (waits()) await doubtNetwork()
  }
  if (!waits() || !networkIsAway()) return
  problem = 'mất mạng'
  redraw()
}

export function takeOthers() {
  if (liveLists.records?.waiting) liveLists.records.apply()
  if (liveLists.batchSheets?.waiting) liveLists.batchSheets.apply()
}

/** Sheets as a transaction has just read them; without one it is gone. The lists follow in their own time. */
export function putSheets(stored: readonly (readonly [id: string, sheet: LineRecord | undefined])[]) {
  for (const [id, sheet] of stored) {
    const live = sheet?.deletedAt ? undefined : sheet
    const holders = [lineRecords, batchSheets].filter((rows) => rows.some((row) => row.id === id))
    for (const rows of holders)
      rows.splice(
        rows.findIndex((row) => row.id === id),
        1,
        ...(live ? [live] : []),
      )
    if (live && !holders.length) batchSheets.push(live)
  }
}

/**
 * Takes in what the server has and the lists lack: the tabs of a device share one connection to it, and one of them may hold a list for
 * whole while sheets are missing. What is stored by itself, with nobody looking, asks here first. Fails without a network; false
 * where the lists may not change now, since somebody types in them, or are those of another day by now.
 */
export async function takeStored(): Promise<boolean> {
  const place = here()
  const all = collection(db, LINE_RECORDS)
  const own = ['factory', '==', modules.currentFactory ?? ''] as const
  const parts = [ofDay(processing.date), ['date', '==', processing.date] as const]
  const found = (await Promise.all(parts.map((part) => readWhole(all, [own, part])))).flat()
  if (place !== here()) return false
  const stored = withWaiting(
    found.map(({ id, data }) => [`${all.path}/${id}`, { ...data, id } as LineRecord] as const),
    () => false,
  )
  const versionOf = ({ updatedAt }: LineRecord) => instantOf(updatedAt)?.getTime() ?? 0
  const shown = new Map(daySheets().map((sheet) => [sheet.id, versionOf(sheet)]))
  const others = stored.filter((sheet) => shown.get(sheet.id) !== (sheet.deletedAt ? undefined : versionOf(sheet)))
  if (others.length && busyWithRecords()) return false
  putSheets(others.map((sheet) => [sheet.id, sheet]))
  return true
}

const once = (records: readonly LineRecord[]) => {
  const ids = new Set<string>()
  return records.filter(({ id, deletedAt }) => !deletedAt && !ids.has(id) && !!ids.add(id))
}

export const daySheets = () => once([...lineRecords, ...batchSheets])

/** As it is stored now: the page's list waits while somebody types in it, and holds only one day. */
export async function readSheet(id: string): Promise<LineRecord | undefined> {
  const place = doc(db, LINE_RECORDS, id)
  const isOwn = (_: LineRecord, path: string) => path === place.path
  const known = daySheets().find((one) => one.id === id) ?? withWaiting<LineRecord>([], isOwn)[0]
  try {
    const stored = await getDocSoon(place)
    const rows = stored.exists() ? [[place.path, { ...stored.data(), id } as LineRecord] as const] : []
    const [record] = withWaiting(rows, isOwn)
    return record?.deletedAt ? undefined : record
  } catch (error) {
    if (known) return known
    throw error
  }
}

export const sheetsOfBatch = (line: string, coagulated: string) =>
  daySheets().filter(({ productionLine, taodongDate }) => productionLine === line && taodongDate === coagulated)

publish({
  _cmMecPool: batchSheets,
  _cmLoadMecPool: openSheets,
  _thRecPool: daySheets,
  _cmRecsForMec: sheetsOfBatch,
})

// What testers type, on its way into the sheets: it waits on the device until the server has it, and where it does not get
// into its sheet the tester decides.
//
//   await saveSheets([{ kind: 'SVR', indicator: 'PRI', testDate, rows: [changeOf(definition, stored, row)!] }])
import { LAB_READINGS, LATEX_SAMPLES, SAMPLES } from '#records/laboratory'
import type { LabSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { alsoWaits } from '#components/page/offline-bar'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { type FirestoreError, getDoc } from '#utils/db'
import { showDay } from '#utils/dates'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { changed } from '#utils/news'
import { oneAtATime } from '#utils/offline/upload-queue'
import { whenSaved } from '#utils/documents/when-saved'
import { definitionOf, type SheetKind } from '#chatluong/terms/core/indicators'
import {
  besideStored,
  type Conflict,
  joinChanges,
  replacingStored,
  type RowChange,
  rowKey,
  type RowName,
} from './core/sheet-merge'
import { filedAs } from './core/latex'
import { filedNow, type LotsTyped, numbersIn } from './core/lots-typed'
import { reasonOf } from '#utils/reason'
import type { CellReasons } from '#chatluong/trash/trash-reasons'
import { sendRecords, unsentRecords } from '#chatluong/frame/lists'
import { latexSampleOf, labLots } from '#chatluong/samples/samples'
import { isUnsentId } from '#utils/lists/device-list'
import { nameOf, refOf, type Saved, type SheetChange, SheetClosed, writeTyped } from './sheet-changes'
import { sampleBooks } from './sheets'
import { lockPublishedRows } from '#chatluong/reports/report-locks'
import { isEqual } from '#utils/together/merge'

/** The typed cells of one sheet, joined into one change. */
export interface Waiting extends SheetChange {
  id: string
  /**
   * Why these readings are not in the sheet. They stay here, beside what the sheet holds, until a person sends them again
   * or drops them; the sheet doesn't show them.
   */
  refused?: string
  /** The reason: somebody else has stored other values. */
  clash?: boolean
}
const waiting = () => deviceValue<Waiting[]>(LAB_READINGS) ?? []
alsoWaits.push(() => waiting().filter(({ refused }) => !refused).length)
const isOf = (a: Waiting, b: Waiting) =>
  a.kind === b.kind && a.id === b.id && a.tester?.id === b.tester?.id && !a.refused && !b.refused
/** Whoever signs in on the device next does not store it in his name. */
const isOwn = ({ tester }: Waiting) => typeof tester !== 'object' || tester.id === me.id

/** What this device has typed and the server does not have. The page shows it on top of the sheet. */
export const waitingChanges = (kind: SheetKind, id?: string) =>
  waiting().filter((change) => change.kind === kind && (!id || change.id === id) && !change.refused)
export const refusedChanges = (kind: SheetKind) =>
  waiting().filter((change) => change.kind === kind && !!change.refused)
export const hasRefusedReadings = (kind: SheetKind) => refusedChanges(kind).length > 0

const booksOf = { SVR: SAMPLES, LATEX: LATEX_SAMPLES }
/** Readings of lots that only this device has: the server may give these another number. */
const waitsForLot = ({ kind, testDate, rows }: SheetChange) =>
  unsentRecords<LabSample & { id: string }>(booksOf[kind]).some(
    ({ batchPKN, prepDate, sampleDate }) =>
      (prepDate || sampleDate) === testDate && rows.some(({ lot }) => String(lot) === batchPKN),
  )

/** Lots got other numbers when they reached the server: what waits for them goes there. */
export function followNumbers(kind: SheetKind, lots: readonly { day: string; from: string; to: string }[]) {
  const all = waiting()
  if (!all.length) return
  const moved = all.map((change) => {
    if (change.kind !== kind) return change
    const next = <Name extends RowName>(row: Name): Name => {
      const to = lots.find(({ day, from }) => day === change.testDate && from === String(row.lot ?? ''))?.to
      return to ? { ...row, lot: to } : row
    }
    const rows = change.rows.map((row) => next({ ...row, before: row.before && next(row.before) }))
    return { ...change, rows, lots: undefined }
  })
  keepOnDevice(LAB_READINGS, moved)
}

function lotsOf(change: SheetChange): LotsTyped {
  const all = [...numbersIn(change)].flatMap((number) => {
    const sample = change.kind === 'SVR' ? labLots().ofRow(change.testDate, number) : latexSampleOf(number)
    return sample && !isUnsentId(sample.id) ? [[number, { id: sample.id, day: filedAs(sample).day }] as const] : []
  })
  return Object.fromEntries(all)
}
/** All that waits, by the numbers and days that its samples have in the page's books. */
const waitingNow = () =>
  waiting().flatMap((change) =>
    filedNow(change, (id) => sampleBooks[change.kind].byId(id)).map((one): Waiting => ({ ...one, id: nameOf(one) })),
  )

/** A sample went out of the book, and its number may be another lot's: the tester decides. */
function withoutSample(change: Waiting): Waiting[] {
  const { kind, refused, rows, lots: named = {} } = change
  const isGone = ({ lot }: RowName) => !!named[lot] && !sampleBooks[kind].byId(named[lot].id)
  const gone = refused ? [] : rows.filter(isGone)
  if (!gone.length) return [change]
  const left = rows.filter((row) => !isGone(row))
  return [
    ...(left.length || change.runs ? [{ ...change, rows: left }] : []),
    { ...change, rows: gone, runs: undefined, refused: 'Mẫu đã bị xóa khỏi sổ, số P.KN này có thể là của lô khác.' },
  ]
}

function hold(changes: readonly Waiting[]) {
  const all = waitingNow()
  for (const change of changes.map((one) => ({ ...one, lots: lotsOf(one) }))) {
    const at = all.findIndex((one) => isOf(one, change))
    const old = all[at]
    const reasons = { ...old?.reasons, ...change.reasons }
    const named = { ...old?.lots, ...change.lots }
    if (old) all[at] = { ...old, ...change, reasons, lots: named, rows: joinChanges(old.rows, change.rows) }
    else all.push(change)
    if (old?.runs && change.runs) all[at]!.runs = { was: old.runs.was, now: change.runs.now }
    else if (old?.runs) all[at]!.runs = old.runs
  }
  if (keepOnDevice(LAB_READINGS, all) === false) throw new Error('Bộ nhớ trên máy đã đầy, chưa lưu được.')
  return all.filter((one) => changes.some((change) => isOf(one, change)))
}
function drop(changes: readonly Waiting[], instead: readonly Waiting[] = []) {
  const sent = changes.map((change) => JSON.stringify(change))
  const left = [...waiting().filter((one) => !sent.includes(JSON.stringify(one))), ...instead] // typed meanwhile: waits on
  keepOnDevice(LAB_READINGS, left.length ? left : undefined)
}

const noNetwork = new Set([
  'unavailable',
  'deadline-exceeded',
  'cancelled',
  'aborted',
  'internal',
  'unknown',
  'unauthenticated',
])
const isOffline = (error: unknown) => noNetwork.has((error as FirestoreError).code)

/**
 * Saves what was typed, all sheets or none; it may wait on the device for the network. Throws when it is refused: then
 * nothing waits, and the page keeps its cells.
 */
export async function saveSheets(changes: readonly SheetChange[]): Promise<Saved> {
  const before = waiting()
  const all = hold(changes.map((change) => ({ ...change, id: nameOf(change) })))
  let saved: Saved = { sheets: [], conflicts: [], offline: true }
  if (all.some(waitsForLot)) {
    void sendSheets()
    return saved
  }
  let answered = false
  const sending = writeTyped(all, () => answered).then(
    (result) => {
      // Nobody waits for the answer any more: the next sending tells what stayed.
      if (answered && result.conflicts.length) return void sendSheets()
      drop(all)
      saved = { ...result, offline: false }
    },
    (error: unknown) => {
      if (answered) return void sendSheets()
      if (!isOffline(error)) throw error
    },
  )
  try {
    await whenSaved(sending)
  } catch (error) {
    keepOnDevice(LAB_READINGS, before.length ? before : undefined)
    throw error
  } finally {
    answered = true
  }
  return saved
}

const nameForPeople = ({ kind, indicator, testDate }: SheetChange) =>
  `${definitionOf(kind, indicator)?.label ?? indicator} ngày ${showDay(testDate)}`

const whyRefused = (error: unknown) =>
  (error as FirestoreError).code === 'permission-denied'
    ? 'Kết quả của lô đã công bố, phiếu đã khóa, hoặc bạn không được nhập chỉ tiêu này.'
    : reasonOf(error)

/** Cells in which somebody else's values stayed. */
function clashOf(change: Waiting, conflicts: readonly Conflict[]): Waiting[] {
  const rows = change.rows.flatMap((row) => {
    const cells = Object.entries(row.cells).flatMap(([field, cell]) => {
      const found = conflicts.find((one) => one.field === field && rowKey(one) === rowKey(row))
      return found ? [[field, { ...cell, stored: found.theirs }]] : []
    })
    const keepsNumber = conflicts.some((one) => one.field === 'sampleNo' && rowKey(one) === rowKey(row))
    const before = keepsNumber ? row.before : undefined
    return cells.length ? [{ ...row, before, cells: Object.fromEntries(cells) as RowChange['cells'] }] : []
  })
  return rows.length ? [{ ...change, rows, runs: undefined, clash: true, refused: 'Người khác đã nhập số khác.' }] : []
}

/** Sends one change; answers what of it did not get into the sheet. */
const send = async (change: Waiting) => clashOf(change, (await writeTyped([change])).conflicts)

async function refusedFor(change: Waiting, error: unknown): Promise<Waiting> {
  const sheet = (await getDoc(refOf(change.kind, change.id))).data() as TestSheet | undefined
  return { ...change, rows: besideStored(change.rows, sheet?.rows ?? []), refused: whyRefused(error) }
}

/** A lot that the server refuses holds back no other lot of its sheet. */
async function sendByLot(change: Waiting, refusal: unknown): Promise<Waiting[]> {
  const lots = [...new Set(change.rows.map(({ lot }) => String(lot)))]
  if (refusal instanceof SheetClosed || (lots.length < 2 && !(lots.length && change.runs)))
    return [await refusedFor(change, refusal)]
  const parts: Waiting[] = lots.map((lot) => ({
    ...change,
    runs: undefined,
    rows: change.rows.filter((row) => String(row.lot) === lot),
  }))
  if (change.runs) parts.push({ ...change, rows: [] })
  const left = new Map<string, Waiting>()
  for (const part of parts) {
    const own = await send(part).catch((error: unknown) => {
      if (isOffline(error)) throw error // the whole change goes once more; what arrived is not written twice
      return refusedFor(part, error).then((one) => [one])
    })
    for (const one of own) {
      const same = left.get(one.refused!)
      left.set(one.refused!, same ? { ...same, rows: [...same.rows, ...one.rows], runs: same.runs ?? one.runs } : one)
    }
  }
  return [...left.values()]
}

/** Sends what waits. What does not get into its sheet waits on, for the tester to decide. */
export const sendSheets = () =>
  oneAtATime('send sheets', async () => {
    // Their lots may get other numbers.
    for (const kind of new Set(waiting().map((one) => one.kind))) {
      await sendRecords(booksOf[kind])
      if (!(await sampleBooks[kind].load())) return
    }
    if (waiting().length) keepOnDevice(LAB_READINGS, waitingNow().flatMap(withoutSample))
    for (const change of waiting().filter((one) => !one.refused && isOwn(one) && !waitsForLot(one)))
      try {
        const left = await send(change).catch((error: unknown) => {
          if (isOffline(error)) throw error
          return sendByLot(change, error)
        })
        const typedOn = !waiting().some((one) => isEqual(one, change))
        if (typedOn) continue // it goes whole with the next sending
        drop([change], left)
        if (!left.length) continue
        // The page doesn't go on showing them as part of the sheet.
        changed('sheets', { kind: change.kind, days: [change.testDate], atOnce: true })
        if (change.kind === 'SVR') void lockPublishedRows(true)
        const clash = left.every((one) => one.clash)
        const what = clash
          ? 'người khác đã nhập số khác với số bạn nhập lúc mất mạng. Phiếu giữ số của họ.'
          : 'máy chủ không nhận số liệu đã nhập lúc mất mạng.'
        showToast(
          `Phiếu ${nameForPeople(change)}: ${what} Mở tab Kết quả ${change.kind === 'SVR' ? 'SVR' : 'Latex'} để xem.`,
          clash ? 'warning' : 'error',
        )
      } catch (error) {
        console.warn(`[phiếu] ${change.id} chưa gửi được:`, error)
      }
    redraw()
  })

/** Readings that cannot be saved any more, with what the sheet holds: for the tester to read. */
export function keepRefused(changes: readonly SheetChange[], refused: string) {
  if (!changes.length) return
  keepOnDevice(LAB_READINGS, [...waiting(), ...changes.map((change) => ({ ...change, id: nameOf(change), refused }))])
  redraw()
}

export function dropRefused(change: Waiting) {
  drop([change])
  redraw()
}

/** The person wants these readings in the sheet, in the place of what it holds. Throws what people read. */
export async function sendRefused(change: Waiting, reasons?: CellReasons) {
  const { refused: _reason, clash: _clash, ...own } = change
  const { conflicts } = await saveSheets([{ ...own, reasons, rows: replacingStored(change.rows) }]).catch(
    (error: unknown) => {
      throw new Error(whyRefused(error))
    },
  )
  drop([change], clashOf(change, conflicts))
  redraw()
}

publish({ hasRefusedReadings })
declare module '#utils/modules' {
  interface Modules {
    hasRefusedReadings: typeof hasRefusedReadings
  }
}

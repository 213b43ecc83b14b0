// Writing test sheets. Whatever changes a stored sheet reads it again in a transaction: several testers fill one sheet at
// the same time, and repairs run beside them.
//
//   await saveSheets([{ kind: 'SVR', indicator: 'PRI', testDate, rows: [changeOf(definition, stored, row)!] }])
//   await changeSheet('SVR', id, ({ rows = [] }) => ({ rows: rows.filter(…) }), 'bulk-delete-lots') // fewer rows: say why
import type { EquipmentRun, TestSheet } from '#records/laboratory-sheets'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { db, deleteField, doc, type FirestoreError, runTransaction, serverTimestamp, type Transaction } from '#utils/db'
import { showDay } from '#utils/dates'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { modules } from '#utils/modules'
import { exclusive } from '#utils/upload-queue'
import { whenSaved } from '#utils/when-saved'
import { definitionOf, type SheetKind } from './core/indicators'
import { type Conflict, joinChanges, mergeRows, mergeRuns, type RowChange } from './core/sheet-merge'
import { sheetId, sheetLists } from './sheets'

/** What was typed on one page for one sheet. */
export interface SheetChange {
  kind: SheetKind
  indicator: string
  testDate: string
  /** The stored sheet, where the page has read it. */
  id?: string
  rows: RowChange[]
  runs?: { was: EquipmentRun[]; now: EquipmentRun[] }
  tester?: string
}
export interface Saved {
  /** The sheets as they are stored now; none while they wait for the network. */
  sheets: TestSheet[]
  /** Cells in which somebody else's value stayed. */
  conflicts: (Conflict & { sheet: string })[]
  offline: boolean
}

/** A sheet that its tester has closed; an administrator opens it again. */
export class SheetClosed extends Error {}

const refOf = (kind: SheetKind, id: string) => doc(db, sheetLists[kind].name, id)
const nameOf = (change: SheetChange) => change.id ?? sheetId(change.kind, change.indicator, change.testDate)

const forgetDay = (kind: SheetKind, day: string) =>
  kind === 'SVR' ? modules._invalidateSVRCache?.(day) : modules._invalidateLatexCache?.(day)

function shown(kind: SheetKind, sheets: readonly TestSheet[]) {
  const before = sheets.flatMap(({ id }) => sheetLists[kind].byId(id) ?? []).map((sheet) => ({ ...sheet }))
  for (const { id, ...sheet } of sheets) sheetLists[kind].put(id, sheet)
  for (const day of new Set(sheets.map(({ testDate }) => testDate))) forgetDay(kind, day)
  if (kind === 'SVR') modules.updateSVRStats?.([...before, ...sheets])
}

// ---- what testers type

async function write(changes: readonly SheetChange[]): Promise<Omit<Saved, 'offline'>> {
  const result = await runTransaction(db, async (transaction) => {
    const refs = changes.map((change) => refOf(change.kind, nameOf(change)))
    const there = await Promise.all(refs.map((ref) => transaction.get(ref)))
    const sheets: TestSheet[] = []
    const conflicts: Saved['conflicts'] = []
    for (const [at, change] of changes.entries()) {
      const { kind, indicator, testDate, runs, tester } = change
      const ref = refs[at]!
      const stored = there[at]!.data() as TestSheet | undefined
      const old = stored?.deletedAt ? undefined : stored
      if (old?.submittedBy)
        throw new SheetClosed(`Phiếu đã được ${old.submittedByName ?? 'KNV'} hoàn tất, chỉ quản trị viên mở khoá được.`)
      const merged = mergeRows(definitionOf(kind, indicator)!, old?.rows ?? [], change.rows)
      for (const conflict of merged.conflicts) conflicts.push({ ...conflict, sheet: ref.id })
      const fields = {
        rows: merged.rows,
        equipAssignments: runs
          ? mergeRuns(old?.equipAssignments ?? [], runs.was, runs.now)
          : (old?.equipAssignments ?? []),
        tester: tester || old?.tester || '',
      }
      const stamps = { updatedAt: serverTimestamp() }
      if (stored)
        transaction.update(ref, {
          ...fields,
          ...stamps,
          ...(!old && { deletedAt: deleteField(), trimReason: `restart-${Date.now()}` }),
          ...(!stored.createdAt && { createdAt: serverTimestamp() }),
        })
      else transaction.set(ref, { indicator, testDate, ...fields, ...stamps, createdAt: serverTimestamp() })
      const now = { updatedAt: new Date(), createdAt: stored?.createdAt ?? new Date() }
      sheets.push({ ...old, indicator, testDate, ...fields, ...now, id: ref.id })
    }
    return { sheets, conflicts }
  })
  for (const kind of new Set(changes.map((one) => one.kind)))
    shown(
      kind,
      result.sheets.filter((_, at) => changes[at]!.kind === kind),
    )
  modules._autoCreateTrackingFromTestResults?.(result.sheets.filter((_, at) => changes[at]!.kind === 'SVR'))
  return result
}

// Without a network the typed cells wait on the device, joined into one change for each sheet.
const WAITING = 'qualityTests__waiting'
export interface Waiting extends SheetChange {
  id: string
  /** Somebody else's values stand in these cells: a person decides. */
  held?: boolean
  /** Why the server doesn't take them. They stay here, to be read, until a person sends them again or drops them. */
  refused?: string
}
const waiting = () => deviceValue<Waiting[]>(WAITING) ?? []
const isOf = (a: Waiting, b: Waiting) => a.kind === b.kind && a.id === b.id && !a.refused && !b.refused

/** What this device has typed and the server does not have. The page shows it on top of the sheet. */
export const waitingChanges = (kind: SheetKind, id?: string) =>
  waiting().filter((change) => change.kind === kind && (!id || change.id === id) && !change.refused)
export const refusedChanges = (kind: SheetKind) =>
  waiting().filter((change) => change.kind === kind && !!change.refused)

function hold(changes: readonly Waiting[]) {
  const all = waiting()
  for (const change of changes) {
    const at = all.findIndex((one) => isOf(one, change))
    const old = all[at]
    if (old) all[at] = { ...old, ...change, rows: joinChanges(old.rows, change.rows), held: undefined }
    else all.push(change)
    if (old?.runs && change.runs) all[at]!.runs = { was: old.runs.was, now: change.runs.now }
    else if (old?.runs) all[at]!.runs = old.runs
  }
  if (keepOnDevice(WAITING, all) === false) throw new Error('Bộ nhớ trên máy đã đầy, chưa lưu được.')
  return all.filter((one) => changes.some((change) => isOf(one, change)))
}
function drop(changes: readonly Waiting[], instead: readonly Waiting[] = []) {
  const sent = changes.map((change) => JSON.stringify(change))
  const left = [...waiting().filter((one) => !sent.includes(JSON.stringify(one))), ...instead] // typed meanwhile: waits on
  keepOnDevice(WAITING, left.length ? left : undefined)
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
  const sending = write(all).then(
    (result) => {
      drop(all)
      saved = { ...result, offline: false }
    },
    (error: unknown) => {
      if (!isOffline(error)) throw error
    },
  )
  try {
    await whenSaved(sending)
  } catch (error) {
    keepOnDevice(WAITING, before.length ? before : undefined)
    throw error
  }
  return saved
}

const nameForPeople = ({ kind, indicator, testDate }: SheetChange) =>
  `${definitionOf(kind, indicator)?.label ?? indicator} ngày ${showDay(testDate)}`

const whyRefused = (error: unknown) =>
  (error as FirestoreError).code === 'permission-denied'
    ? 'Kết quả của lô đã công bố, phiếu đã khóa, hoặc bạn không được nhập chỉ tiêu này.'
    : (error as Error).message

/** Sends one change; answers what of it must go on waiting. */
async function send(change: Waiting): Promise<Waiting[]> {
  const { conflicts } = await write([change])
  const rows = change.rows.flatMap((row) => {
    const cells = Object.entries(row.cells).filter(([field]) =>
      conflicts.some((one) => one.field === field && one.lot === row.lot && one.sampleNo === row.sampleNo),
    )
    return cells.length ? [{ ...row, cells: Object.fromEntries(cells) }] : []
  })
  if (!rows.length) return []
  showToast(
    `Phiếu ${nameForPeople(change)}: ${rows.length} mẫu đã có người khác nhập số khác. Mở phiếu để kiểm tra.`,
    'warning',
  )
  return [{ ...change, rows, runs: undefined, held: true }]
}

/** A lot that the server refuses holds back no other lot of its sheet. */
async function sendByLot(change: Waiting, refusal: unknown): Promise<Waiting[]> {
  const refused = { ...change, refused: whyRefused(refusal) }
  const lots = [...new Set(change.rows.map(({ lot }) => String(lot)))]
  if (refusal instanceof SheetClosed || (lots.length < 2 && !(lots.length && change.runs))) return [refused]
  const parts: Waiting[] = lots.map((lot) => ({
    ...change,
    runs: undefined,
    rows: change.rows.filter((row) => String(row.lot) === lot),
  }))
  if (change.runs) parts.push({ ...change, rows: [] })
  const left: Waiting[] = []
  for (const part of parts)
    try {
      left.push(...(await send(part)))
    } catch (error) {
      if (isOffline(error)) throw error // the whole change goes once more; what arrived is not written twice
      left.push({ ...part, refused: whyRefused(error) })
    }
  const held = left.filter((one) => !one.refused)
  const others = left.filter((one) => one.refused)
  return [...(held.length ? [{ ...held[0]!, rows: held.flatMap(({ rows }) => rows) }] : []), ...others]
}

/**
 * Sends what waits. Cells that somebody else has filled meanwhile wait on, for the tester to decide; so does what the
 * server refuses.
 */
export const sendSheets = () =>
  exclusive('send sheets', async () => {
    let count = 0
    for (const change of waiting().filter(({ held, refused }) => !held && !refused))
      try {
        const left = await send(change).catch((error: unknown) => {
          if (isOffline(error)) throw error
          return sendByLot(change, error)
        })
        const typedOn = !waiting().some((one) => JSON.stringify(one) === JSON.stringify(change))
        if (typedOn) continue // it goes whole with the next sending
        drop([change], left)
        if (!left.some(({ refused }) => refused)) {
          count++
          continue
        }
        forgetDay(change.kind, change.testDate) // the page doesn't go on showing them as part of the sheet
        showToast(
          `Phiếu ${nameForPeople(change)}: máy chủ không nhận số liệu đã nhập lúc mất mạng. Mở tab Kết quả ${change.kind === 'SVR' ? 'SVR' : 'Latex'} để xem.`,
          'error',
        )
      } catch (error) {
        console.warn(`[phiếu] ${change.id} chưa gửi được:`, error)
      }
    redraw()
    return count
  })

/** A person has read a refusal: the readings are sent once more, or dropped. */
export async function settleRefused(change: Waiting, again: boolean) {
  if (again) hold([{ ...change, refused: undefined }])
  drop([change])
  if (again) await sendSheets()
  redraw()
}

// ---- everything else

type Change = (sheet: TestSheet) => Partial<TestSheet> | undefined

/** The same within a transaction of the caller's: its reads come first. */
export function changeIn(transaction: Transaction, kind: SheetKind, sheet: TestSheet, change: Change, why?: string) {
  const fields = change(sheet)
  if (!fields) return undefined
  const shorter = fields.rows && fields.rows.length < (sheet.rows?.length ?? 0)
  if (shorter && !why) throw new Error(`Phiếu ${sheet.id}: bớt dòng phải có lý do`)
  const whole = { ...fields, ...(shorter && { trimReason: `${why}-${Date.now()}` }) }
  transaction.update(refOf(kind, sheet.id), { ...whole, updatedAt: serverTimestamp() })
  return { ...sheet, ...whole, updatedAt: new Date() }
}

/**
 * Changes a stored sheet by what is in it now; `change` may run several times, and answers the fields to write, or
 * nothing. Fewer rows need `why`. Answers the sheet as it is then; undefined when nothing was written.
 */
export async function changeSheet(kind: SheetKind, id: string, change: Change, why?: string) {
  const changed = await runTransaction(db, async (transaction) => {
    const stored = await transaction.get(refOf(kind, id))
    if (!stored.exists()) return undefined
    return changeIn(transaction, kind, { ...stored.data(), id } as TestSheet, change, why)
  })
  if (changed) shown(kind, [changed])
  return changed
}

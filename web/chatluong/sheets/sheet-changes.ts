// Writing test sheets. Whatever changes a stored sheet reads it again in a transaction: several testers fill one sheet at
// the same time, and repairs run beside them. What testers type goes by way of `sheet-sending`.
//
//   await changeSheet('SVR', id, ({ rows = [] }) => ({ rows: rows.filter(…) }), 'bulk-delete-lots') // fewer rows: say why
import type { EquipmentRun, TestSheet } from '#records/laboratory-sheets'
import { db, deleteField, doc, runTransaction, serverTimestamp, type Transaction } from '#utils/db'
import { thisMoment } from '#utils/dates'
import { noAnswerError } from '#utils/network'
import { me } from '#utils/me'
import { changed } from '#utils/news'
import { definitionOf, type SheetKind } from '#chatluong/terms/core/indicators'
import { type Conflict, mergeRows, mergeRuns, type RowChange, type Tester } from './core/sheet-merge'
import type { LotsTyped } from './core/lots-typed'
import { logReadingChanges, type CellReasons } from '#chatluong/trash/trash-reasons'
import { editsOf } from './core/edits'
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
  /** Who has typed it; nobody else sends it. */
  tester?: Tester
  /** Why stored values change. */
  reasons?: CellReasons
  /** Whose readings they are, while they wait. */
  lots?: LotsTyped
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

export const refOf = (kind: SheetKind, id: string) => doc(db, sheetLists[kind].name, id)
export const nameOf = (change: SheetChange) => change.id ?? sheetId(change.kind, change.indicator, change.testDate)

function shown(kind: SheetKind, sheets: readonly TestSheet[], typed = false) {
  const before = sheets.flatMap(({ id }) => sheetLists[kind].byId(id) ?? []).map((sheet) => ({ ...sheet }))
  for (const { id, ...sheet } of sheets) sheetLists[kind].put(id, sheet)
  changed('sheets', { kind, days: sheets.map(({ testDate }) => testDate), written: [...before, ...sheets], typed })
}

/** `isLate`: they wait on the device by now, and go with what their lots are called when there is a network (`sendSheets`). */
export async function writeTyped(
  changes: readonly SheetChange[],
  isLate = () => false,
): Promise<Omit<Saved, 'offline'>> {
  const store = async (transaction: Transaction) => {
    if (isLate()) throw noAnswerError()
    const refs = changes.map((change) => refOf(change.kind, nameOf(change)))
    const there = await Promise.all(refs.map((ref) => transaction.get(ref)))
    const sheets: TestSheet[] = []
    const conflicts: Saved['conflicts'] = []
    for (const [at, change] of changes.entries()) {
      const { kind, indicator, testDate, runs, tester, reasons } = change
      const ref = refs[at]!
      const stored = there[at]!.data() as TestSheet | undefined
      const old = stored?.deletedAt ? undefined : stored
      if (old?.submittedBy)
        throw new SheetClosed(`Phiếu đã được ${old.submittedByName ?? 'KNV'} hoàn tất, chỉ quản trị viên mở khoá được.`)
      const merged = mergeRows(definitionOf(kind, indicator)!, old?.rows ?? [], change.rows, tester)
      if (!me.isAdmin) {
        const sheet = { collection: sheetLists[kind].name, docId: ref.id, indicator, testDate }
        logReadingChanges(transaction, sheet, editsOf(old?.rows ?? [], merged.rows, indicator), reasons)
      }
      for (const conflict of merged.conflicts) conflicts.push({ ...conflict, sheet: ref.id })
      const fields = {
        rows: merged.rows,
        equipAssignments: runs
          ? mergeRuns({ shown: runs.was, mine: runs.now, stored: old?.equipAssignments ?? [] })
          : (old?.equipAssignments ?? []),
        tester: old?.tester || tester?.name || '',
      }
      const stamps = { updatedAt: serverTimestamp() }
      if (stored)
        transaction.update(ref, {
          ...fields,
          ...stamps,
          ...(!old && { deletedAt: deleteField(), trimReason: `restart-${Date.now()}` }),
          ...(!stored.createdAt && { createdAt: serverTimestamp() }),
        })
      else {
        const { testMethod } = definitionOf(kind, indicator)!
        transaction.set(ref, { indicator, testDate, testMethod, ...fields, ...stamps, createdAt: serverTimestamp() })
      }
      const now = { updatedAt: thisMoment(), createdAt: stored?.createdAt ?? thisMoment() }
      sheets.push({ ...old, indicator, testDate, ...fields, ...now, id: ref.id })
    }
    return { sheets, conflicts }
  }
  // What is typed lies on the device until it has arrived: nobody has to enter it again.
  const result = await runTransaction(db, store, { unasked: true })
  for (const kind of new Set(changes.map((one) => one.kind)))
    shown(
      kind,
      result.sheets.filter((_, at) => changes[at]!.kind === kind),
      true,
    )
  changed(
    'readings',
    result.sheets.filter((_, at) => changes[at]!.kind === 'SVR'),
  )
  return result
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
  return { ...sheet, ...whole, updatedAt: thisMoment() }
}

/**
 * Changes a stored sheet by what is in it now; `change` may run several times, and answers the fields to write, or
 * nothing. Fewer rows need `why`. Answers the sheet as it is then; undefined when nothing was written.
 */
export async function changeSheet(kind: SheetKind, id: string, change: Change, why?: string) {
  const sheet = await runTransaction(db, async (transaction) => {
    const stored = await transaction.get(refOf(kind, id))
    if (!stored.exists()) return undefined
    return changeIn(transaction, kind, { ...stored.data(), id } as TestSheet, change, why)
  })
  if (sheet) shown(kind, [sheet])
  return sheet
}

declare module '#utils/news' {
  interface News {
    /** What testers typed is stored in these sheets of block rubber. */
    readings: readonly TestSheet[]
  }
}

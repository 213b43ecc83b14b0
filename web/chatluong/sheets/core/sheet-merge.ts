// Several testers fill one sheet at the same time. A page sends what was typed on it, cell by cell, with what stood there
// before; that goes on top of the sheet as it is stored by then. Nobody's reading is overwritten unseen.
import type { EquipmentRun, TestRow } from '#records/laboratory-sheets'
import { computeRow, hasValue, type IndicatorDefinition } from '#chatluong/terms/core/indicators'
import { isMeasured, isPractice, joinMeasured, readingsOf } from './typing'
import { merge, type Versions, isEqual } from '#utils/together/merge'

export interface RowName {
  lot: string
  sampleNo: TestRow['sampleNo']
}
export interface CellChange {
  /** What the cell may hold so that nobody else's reading is lost. */
  was: unknown[]
  now: unknown
  /** What the sheet holds instead, where the reading did not get in. */
  stored?: unknown
}
export interface RowChange extends RowName {
  /** The row had another lot or number before. */
  before?: RowName
  /** Nobody has stored the row yet: under another number it has left none. */
  isNew?: true
  cells: Record<string, CellChange>
}
/** Somebody else has typed another value meanwhile. It stays; `mine` was not written. */
export interface Conflict extends RowName {
  field: string
  mine: unknown
  theirs: unknown
}

export const rowKey = ({ lot, sampleNo }: RowName) => `${String(lot ?? '')}|${String(sampleNo ?? '')}`

/** An empty cell is null, '' or missing. */
const isSame = (a: unknown, b: unknown) => (!hasValue(a) && !hasValue(b)) || isEqual(a, b)

/** What follows from the readings is not sent: the merged readings give it. */
function isComputed(definition: IndicatorDefinition, field: string) {
  const column = definition.columns.find((one) => one.field === field)
  return column?.type === 'result' && !column.isDirectResult && !!(definition.calculate ?? definition.calcExtra)
}

/** Beside the readings: who typed them is said by whoever stores them. */
const unsent: readonly string[] = ['lot', 'sampleNo', 'testers']

/** It came by itself, nobody typed it. */
const isDefault = (definition: IndicatorDefinition, field: string, value: unknown) =>
  hasValue(value) && definition.columns.some((one) => one.field === field && one.defaultVal === value)

/** What was typed into a row. `stored` is the row as it was read; undefined for a new one. Undefined: nothing. */
export function rowChange(definition: IndicatorDefinition, stored: TestRow | undefined, row: TestRow) {
  const change: RowChange = { lot: row.lot, sampleNo: row.sampleNo, ...(!stored && { isNew: true }), cells: {} }
  for (const field of new Set([...Object.keys(stored ?? {}), ...Object.keys(row)])) {
    if (unsent.includes(field) || isComputed(definition, field)) continue
    if (!isSame(stored?.[field], row[field]))
      change.cells[field] = { was: [stored?.[field] ?? null], now: row[field] ?? null }
  }
  const cell = (field: string) => (change.cells[field] ??= { was: [stored?.[field] ?? null], now: row[field] ?? null })
  // Which readings were made up for practice, and which have been measured since.
  if (row.generated && Object.keys(change.cells).length) ['generated', 'measured'].forEach(cell)
  if (stored?.generated && !row.generated) readingsOf(definition).forEach(cell)
  if (stored && rowKey(stored) !== rowKey(row)) change.before = { lot: stored.lot, sampleNo: stored.sampleNo }
  return !stored || change.before || Object.keys(change.cells).length ? change : undefined
}

/** Two changes of one sheet, one after the other, as one. */
export function joinChanges(first: readonly RowChange[], then: readonly RowChange[]): RowChange[] {
  const joined = new Map(first.map((change) => [rowKey(change), change]))
  for (const change of then) {
    const old = joined.get(rowKey(change.before ?? change))
    const cells = { ...old?.cells }
    for (const [field, { was, now }] of Object.entries(change.cells)) {
      const before = cells[field]
      cells[field] = { was: before ? [...before.was, before.now, ...was] : was, now }
    }
    if (old) joined.delete(rowKey(old))
    const first = old?.isNew ? undefined : (old?.before ?? change.before)
    const isBack = first && rowKey(first) === rowKey(change) // it got its old number again
    joined.set(rowKey(change), {
      ...change,
      ...(old?.isNew && { isNew: true }),
      before: isBack ? undefined : first,
      cells,
    })
  }
  return [...joined.values()]
}

/** Beside each cell what the sheet holds. A row that stands there has its number. */
export const besideStored = (changes: readonly RowChange[], rows: readonly TestRow[]): RowChange[] =>
  changes.map((change) => {
    const row = rows.find((one) => rowKey(one) === rowKey(change))
    const cells = Object.entries(change.cells).map(([field, cell]) => [
      field,
      { ...cell, stored: row?.[field] ?? null },
    ])
    return { ...change, ...(row && { before: undefined }), cells: Object.fromEntries(cells) as RowChange['cells'] }
  })

/** The person has seen what the sheet holds, and wants the own readings in its place. */
export const replacingStored = (changes: readonly RowChange[]): RowChange[] =>
  changes.map((change) => {
    const cells = Object.entries(change.cells).map(([field, { was, now, stored = null }]) => [
      field,
      { was: [...was, stored], now },
    ])
    return { ...change, cells: Object.fromEntries(cells) as RowChange['cells'] }
  })

/** What of a change may go onto the row: readings for practice yield to what somebody has measured meanwhile. */
export function fittingCells(definition: IndicatorDefinition, row: TestRow, { cells }: RowChange): RowChange['cells'] {
  if (!cells.generated?.now || !isMeasured(definition, row)) return cells
  const own = (cells.measured?.now as string[] | null) ?? []
  const yields = new Set(readingsOf(definition).filter((field) => !own.includes(field)))
  yields.add('generated')
  if (!row.generated) yields.add('measured')
  return Object.fromEntries(Object.entries(cells).filter(([field]) => !yields.has(field)))
}

export interface Tester {
  id: string
  name: string
}

/** Who has typed all the readings of a row is its tester; who typed some of them is one of them. */
export function signRow(
  definition: IndicatorDefinition,
  row: TestRow,
  typed: ReadonlySet<string>,
  { id, name }: Tester,
) {
  const readings = readingsOf(definition)
  if (!readings.some((field) => typed.has(field))) return
  const isWhole = readings.every((field) => typed.has(field) || !hasValue(row[field]))
  row.testers = { ...(isWhole ? {} : row.testers), [id]: name }
}

/**
 * Gives rows their new numbers, all at once: one may get the number that another one leaves. Answers the rows that had
 * another number before, by their change.
 */
function rename(rows: readonly TestRow[], changes: readonly RowChange[], conflicts: Conflict[]) {
  const find = (name: RowName) => rows.find((row) => rowKey(row) === rowKey(name))
  const renamed = new Map<RowChange, TestRow>()
  let moving: [RowChange, TestRow][] = []
  for (const change of changes) {
    const [old, there] = [change.before && find(change.before), find(change)]
    const cells = Object.entries(change.cells)
    const isHere = there && cells.length && cells.every(([field, { now }]) => isSame(there[field], now))
    if (!old || isHere) continue // it has arrived before
    renamed.set(change, old)
    moving.push([change, old])
  }
  for (let stays = true; stays;) {
    const leaving = new Set(moving.map(([, row]) => row))
    const free = moving.filter(([change]) => {
      const there = find(change)
      return !there || leaving.has(there)
    })
    stays = free.length < moving.length
    for (const [{ lot, sampleNo, before }] of moving.filter((one) => !free.includes(one)))
      conflicts.push({ lot, sampleNo, field: 'sampleNo', mine: before!.sampleNo, theirs: sampleNo })
    moving = free
  }
  for (const [{ lot, sampleNo }, row] of moving) Object.assign(row, { lot, sampleNo })
  return renamed
}

/** The stored rows with these changes on top, in their order; new rows at the end. `tester`: who typed them. */
export function mergeRows(
  definition: IndicatorDefinition,
  stored: readonly TestRow[],
  changes: readonly RowChange[],
  tester?: Tester,
) {
  const rows = stored.map((row) => ({ ...row }))
  const conflicts: Conflict[] = []
  const find = (name: RowName) => rows.find((row) => rowKey(row) === rowKey(name))
  const renamed = rename(rows, changes, conflicts)
  for (const change of changes) {
    const { lot, sampleNo } = change
    let row = renamed.get(change) ?? find(change)
    if (!row) rows.push((row = { lot, sampleNo }))
    const { generated, measured, ...cells } = fittingCells(definition, row, change)
    const made = readingsOf(definition).filter((field) => isPractice(row, field))
    const typed = new Set<string>()
    for (const [field, { was, now }] of Object.entries(cells)) {
      const there = row[field]
      if (hasValue(there) && !isSame(there, now) && isDefault(definition, field, now)) continue
      // The grade comes from the sample book, not from a tester.
      const free =
        field === 'grade' || isSame(there, now) || made.includes(field) || was.some((value) => isSame(value, there))
      if (!free) conflicts.push({ lot, sampleNo, field, mine: now, theirs: there })
      else if (!isSame(there, now)) {
        row[field] = now
        if (field !== 'grade' && hasValue(now)) typed.add(field)
      }
    }
    if (generated?.now) row.generated = true
    else if (generated) {
      delete row.generated
      delete row.measured
    }
    if (row.generated && measured?.now) joinMeasured(definition, row, measured.now as string[])
    // What somebody measured may be the very value that was made up.
    for (const field of made) if (hasValue(row[field]) && !isPractice(row, field)) typed.add(field)
    const own = new Set([...typed].filter((field) => !isPractice(row, field)))
    if (tester?.id) signRow(definition, row, own, tester)
    if (row.testers && !isMeasured(definition, row)) delete row.testers
    if (typed.size && row.archived) {
      delete row.archived
      delete row.archivedAt
      delete row.archivedReason
    }
    if (
      Object.keys(change.cells).some((field) =>
        definition.columns.some((column) => column.field === field && column.type === 'number'),
      )
    )
      computeRow(definition, row)
  }
  return { rows, conflicts }
}

export const mergeRuns = (versions: Versions<readonly EquipmentRun[]>) => [...merge(versions)]

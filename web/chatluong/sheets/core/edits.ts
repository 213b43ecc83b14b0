// Changes of stored test values: which of them need a reason, and their log as people read it.
import { type CellEdit, type TestChange, WHOLE_ROW } from '#records/laboratory-audit'
import { TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import type { Reading, TestRow } from '#records/laboratory-sheets'
import { instantOf } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { csvCell } from '#utils/text'
import { definitionOf, hasValue, indicatorsOf, type SheetKind } from '#chatluong/terms/core/indicators'
import { rowKey } from './sheet-merge'
import { isMeasured, isPractice } from './typing'

/** Readings and the result; other figures between them follow from these. */
function valueFields(kind: SheetKind, indicator: string) {
  const { columns } = definitionOf(kind, indicator)!
  // The result counts whatever its type, even when hidden; another column must be numeric and
  // visible. sampleNo is numeric too, but tells rows apart and measures nothing.
  return columns.flatMap(({ field, type, webHide }) =>
    field === 'result' || (type === 'number' && field !== 'sampleNo' && !webHide) ? [field] : [],
  )
}
const AUDIT_VALUE_FIELDS: Partial<Record<string, readonly string[]>> = Object.fromEntries(
  (['SVR', 'LATEX'] as const).flatMap((kind) => indicatorsOf(kind).map((key) => [key, valueFields(kind, key)])),
)

/** Filling in an empty cell is no change, nor a reading in the place of a made-up one; nor are rows that came, went or were renamed. */
export function changedReadings(oldRows: readonly TestRow[], newRows: readonly TestRow[], indicator: string) {
  // Rows are matched by key, not by position, so sorting a sheet makes no edits. Of old rows with
  // the same key the last one counts.
  const stored = new Map(oldRows.map((row) => [rowKey(row), row]))
  const fields = AUDIT_VALUE_FIELDS[indicator] ?? ['result']
  return newRows.flatMap((row) =>
    fields.flatMap((field): CellEdit[] => {
      // A row without a stored partner gives undefined here and so no edit; if it was renamed,
      // removedRows reports the old key.
      const old = stored.get(rowKey(row))
      const oldValue = old?.[field] as Reading
      const newValue = hasValue(row[field]) ? (row[field] as Reading) : null
      // Compared as text: a stored 60.5 and a typed "60.5" are equal, while "60.50" counts as a
      // change. A cleared cell is null, which differs from any stored figure, so clearing needs a
      // reason.
      if (!hasValue(oldValue) || isPractice(old, field) || String(oldValue) === String(newValue)) return []
      return [{ lot: String(row.lot ?? ''), sampleNo: row.sampleNo ?? null, field, oldValue, newValue }]
    }),
  )
}

/** Measured rows that are not there any more, or under another number. */
export function removedRows(oldRows: readonly TestRow[], newRows: readonly TestRow[], indicator: string): CellEdit[] {
  const definition = definitionOf('SVR', indicator) ?? definitionOf('LATEX', indicator)
  // Whether a row was measured depends on the columns, so an unknown indicator reports no
  // removals, though changedReadings still compares its result.
  if (!definition) return []
  const there = new Set(newRows.map(rowKey))
  return oldRows.flatMap((row) => {
    if (there.has(rowKey(row)) || !isMeasured(definition, row)) return []
    // The row is gone afterwards, so its figures are kept as one labelled text in oldValue; empty
    // fields are left out.
    const values = (AUDIT_VALUE_FIELDS[indicator] ?? ['result']).flatMap((field) =>
      hasValue(row[field]) ? `${fieldLabel(indicator, field)}: ${valueText(row[field])}` : [],
    )
    const { lot, sampleNo } = row
    return [
      {
        lot: String(lot ?? ''),
        sampleNo: sampleNo ?? null,
        field: WHOLE_ROW,
        oldValue: values.join(' · '),
        newValue: null,
      },
    ]
  })
}

/** Everything that needs a reason. */
export const editsOf = (...rows: Parameters<typeof changedReadings>) => [
  ...changedReadings(...rows),
  ...removedRows(...rows),
]
/**
 * The field is needed because one row can have several edits.
 */
export const editKey = (edit: CellEdit) => `${rowKey(edit)}|${edit.field}`

/** The column's head on the sheet. */
export function fieldLabel(indicator: string, field: string) {
  // Stands for a removed row and is no column, so it is answered before the lookup, which would
  // fall back to the bare field name.
  if (field === WHOLE_ROW) return 'Cả dòng'
  const definition = definitionOf('SVR', indicator) ?? definitionOf('LATEX', indicator)
  return definition?.columns.find((column) => column.field === field)?.label ?? field
}
/** With all its figures. */
export function valueText(value: unknown) {
  if (typeof value !== 'number') return hasValue(value) ? String(value) : '—'
  // Decimals are counted from the number's own text: 60.25 shows two, 12 shows none. Readings
  // stored as text skip this and keep their zeros.
  return showNumber(value, String(value).split('.')[1]?.length ?? 0)
}

// ---- the log

export interface LogFilter {
  collection: string
  indicator: string
  search: string
}

/**
 * An empty filter field lets everything pass, an empty search included, since every text contains
 * ''. The search ignores case and finds parts: "12" also finds lot 112.
 */
export function passesLog(entry: TestChange, { collection, indicator, search }: LogFilter) {
  if (collection && entry.collection !== collection) return false
  if (indicator && entry.indicator !== indicator) return false
  const { lot, userName, userEmail, reason } = entry
  return [lot, userName, userEmail, reason].join(' ').toLowerCase().includes(search.trim().toLowerCase())
}

/** The day of the sheet, not of the change. */
export const dayOfEntry = ({ testDate, timestampLocal }: TestChange) => testDate || (timestampLocal ?? '').slice(0, 10)
/**
 * The local time goes first; only without it is the timestamp used, which toISOString gives in
 * UTC. With neither the cell stays empty.
 */
export const timeOfEntry = ({ timestampLocal, timestamp }: TestChange) =>
  timestampLocal || (instantOf(timestamp)?.toISOString() ?? '')

const kinds: Record<string, string> = { [TESTS_SVR]: 'SVR', [TESTS_LATEX]: 'Latex' }
export const kindOfEntry = ({ collection }: TestChange) => kinds[collection] ?? collection

/**
 * Twelve heads, in the order of the cells in logCsv; a new column has to go into both at the same
 * place.
 */
const head = 'Thời gian|Người sửa|Email|Loại|Chỉ tiêu|Ngày TN|Lô|Mẫu#|Trường|Cũ|Mới|Lý do'.split('|')

export function logCsv(entries: readonly TestChange[]) {
  const lines = entries.map((entry) => [
    timeOfEntry(entry),
    entry.userName,
    entry.userEmail,
    kindOfEntry(entry),
    entry.indicator,
    entry.testDate,
    entry.lot,
    entry.sampleNo || '',
    entry.field,
    entry.oldValue,
    entry.newValue,
    entry.reason,
  ])
  // The byte order mark lets spreadsheet programs recognise UTF-8; without it the Vietnamese
  // letters may come out garbled. The heads pass through csvCell like the other lines.
  return `\uFEFF${[head, ...lines].map((line) => line.map(csvCell).join(',')).join('\n')}`
}

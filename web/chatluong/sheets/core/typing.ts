// What follows when a tester fills in a cell of a test sheet: the result, the cells of the lot that share the reading,
// and what is odd about it.
import type { Reading, TestRow } from '#records/laboratory-sheets'
import type { GradeSpec, LatexSpec } from '#records/laboratory-standards'
import {
  computeRow,
  definitionOf,
  hasResult,
  hasValue,
  type IndicatorDefinition,
  type SheetColumn,
  type SheetKind,
} from '#chatluong/terms/core/indicators'
import { mooneyBand } from '#chatluong/verdicts/core/standards-rules'

/** What is measured for each sample; what names it and what the whole sheet shares is not. */
export const readingsOf = ({ columns }: IndicatorDefinition) =>
  columns.flatMap(({ field, type, webHide, isDirectResult }) =>
    (type === 'number' && !webHide && field !== 'sampleNo') || isDirectResult ? [field] : [],
  )

const measuredIn = ({ measured: fields }: TestRow) => fields ?? []

/** Does the row hold anything that somebody measured? */
export const isMeasured = (definition: IndicatorDefinition, row: TestRow) =>
  row.generated ? measuredIn(row).length > 0 : readingsOf(definition).some((field) => hasValue(row[field]))

/** The reading is one that was made up for practice. */
export const isPractice = (row: TestRow | undefined, field: string) =>
  !!row?.generated && !measuredIn(row).includes(field)

/** What two testers have measured of a practice row, together. */
export function joinMeasured(definition: IndicatorDefinition, row: TestRow, more: readonly string[]) {
  const typed = new Set([...measuredIn(row), ...more])
  if (readingsOf(definition).every((field) => typed.has(field))) {
    delete row.generated
    delete row.measured
  } else row.measured = [...typed]
}

/** A row that was filled in for practice counts again once all its readings have been measured. */
function measured(definition: IndicatorDefinition, row: TestRow, field: string) {
  if (!row.generated || !hasValue(row[field])) return
  if (readingsOf(definition).includes(field)) joinMeasured(definition, row, [field])
}

/** Changes the row, and other rows of the lot, which are answered with it. `step`: what the Mooney instrument tells apart. */
export function fillCell(
  kind: SheetKind,
  indicator: string,
  rows: readonly TestRow[],
  row: TestRow,
  field: string,
  value: Reading,
  step = 0.1,
): { changed: TestRow[]; warning?: string } {
  const definition = definitionOf(kind, indicator)!
  const svr = kind === 'SVR'
  const isMooney = svr && indicator === 'ML' && field === 'result'
  row[field] = isMooney && step === 0.5 && typeof value === 'number' ? Math.round(value * 2) / 2 : value
  const changed = [row]
  if (svr && indicator === 'NITO' && field === 'Vmtr' && row.lot)
    for (const other of rows)
      if (other !== row && String(other.lot) === String(row.lot)) {
        other.Vmtr = value
        changed.push(other)
      }
  for (const one of changed) {
    computeRow(definition, one)
    measured(definition, one, field)
  }
  const { m7, m8 } = row
  const odd = svr && indicator === 'BH' && (field === 'm7' || field === 'm8') && hasValue(m7) && hasValue(m8)
  return odd && Number(m8) >= Number(m7)
    ? { changed, warning: `m₈ phải nhỏ hơn m₇ (m₇ = ${String(m7)}, m₈ = ${String(m8)})` }
    : { changed }
}

/** One reading for the whole sheet. */
export function fillShared(definition: IndicatorDefinition, rows: readonly TestRow[], field: string, value: Reading) {
  for (const row of rows) {
    row[field] = value
    computeRow(definition, row)
  }
}

export const sharedColumns = ({ columns }: IndicatorDefinition) =>
  columns.filter(({ webHide, type }) => webHide && type === 'number')

export function newRow({ columns }: IndicatorDefinition): TestRow {
  const empty = ({ type, defaultVal }: SheetColumn) =>
    type === 'result' ? null : (defaultVal ?? (type === 'number' ? null : ''))
  return Object.fromEntries(columns.map((column) => [column.field, empty(column)])) as TestRow
}

/** The number of one more sample: a gap first. `limit`: how many the lot needs; 0: unknown. */
export function nextSampleNo(rows: readonly TestRow[], limit = 0) {
  const used = new Set(rows.map(({ sampleNo }) => Number(sampleNo) || 0))
  const highest = Math.max(0, ...used)
  for (let number = 1; number <= (limit > 0 ? limit : highest + 1); number++) if (!used.has(number)) return number
  return highest + 1
}

// ---- against the limits

export type Specs = GradeSpec & LatexSpec

/** Undefined where nothing is judged. */
export function isWithinLimits(definition: IndicatorDefinition, specs: Specs, value: unknown, field: string) {
  const { specField, specType, extraSpec } = definition
  const own = field === 'result' ? undefined : extraSpec?.find((one) => one.field === field)
  if (field !== 'result' && !own) return undefined
  const limit = specs[(own?.specField ?? specField) as keyof Specs]
  const kind = own?.specType ?? specType
  if (!hasValue(value) || !hasValue(limit)) return undefined
  if (field === 'result' && !hasResult(definition, { result: Number(value) })) return undefined
  const number = Number(value)
  if (kind === 'max') return number <= limit!
  if (kind === 'min') return number >= limit!
  const band = mooneyBand(specs)
  return band && number >= band.min && number <= band.max
}

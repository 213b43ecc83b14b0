// What cannot have been measured: weighings that were swapped, a digit too many. The sheet says so while somebody types, and
// the server stores none of it. What each column takes stands with it (`terms/core/indicators`).
import type { DeclaredNumber } from '#records/declaration'
import type { TestRow } from '#records/laboratory-sheets'
import { type Fault, faultOf } from '#utils/documents/declared'
import { showNumber } from '#utils/numbers'
import {
  formulaResult,
  hasValue,
  type IndicatorDefinition,
  type SheetColumn,
  spanOf,
} from '#chatluong/terms/core/indicators'

const heldIn = (column: SheetColumn): DeclaredNumber => {
  const [min, max] = spanOf(column)
  const whole = column.field === 'sampleNo' || undefined
  return { is: 'number', label: column.label, min, max, usual: column.usual, whole }
}

/** What speaks against this value in the column; `unlikely` where it can be, but hardly is. */
export const cellFault = (column: SheetColumn, value: unknown): Fault | undefined =>
  column.type === 'number' || column.type === 'result'
    ? faultOf({ name: '', holds: { [column.field]: heldIn(column) } }, column.field, value)
    : undefined

/** The result that the row's readings give; the row itself has none where it cannot be. */
export const resultShown = (definition: IndicatorDefinition, row: TestRow) =>
  hasValue(row.result) ? row.result : formulaResult(definition, row)

/** Nobody typed the result of a formula: it is the readings that are to be looked at. */
function resultFault(definition: IndicatorDefinition, column: SheetColumn, row: TestRow): Fault[] {
  const shown = resultShown(definition, row)
  const fault = cellFault(column, shown)
  if (!fault) return []
  if (fault.unlikely || formulaResult(definition, row) === null) return [fault]
  const text = `${fault.text}, mà các số đo cho ra ${showNumber(shown, column.decimals)}: xem lại có số gõ nhầm hay lộn ô không`
  return [{ ...fault, text }]
}

/** Percent between portions of one sample. Good weighings give less than half of it; a digit too many hides in the mean. */
const MAX_DIFFERENCE = 0.5

function apart({ parallels }: IndicatorDefinition, row: TestRow): Fault[] {
  const parts = (parallels?.(row) ?? []).filter((part) => part !== null)
  const [least, most] = [Math.min(...parts), Math.max(...parts)]
  if (parts.length < 2 || most - least <= MAX_DIFFERENCE) return []
  const text = `hai phần mẫu cho ra ${parts.map((part) => showNumber(part, 2)).join(' và ')} %, lệch nhau quá ${showNumber(MAX_DIFFERENCE)}`
  return [{ field: 'result', text, unlikely: true }]
}

/** Of these fields of a row, with the result that follows from them. */
export function rowFaults(definition: IndicatorDefinition, row: TestRow, fields: readonly string[]): Fault[] {
  const changed = definition.columns.filter(({ field, type }) => type !== 'text' && fields.includes(field))
  if (!changed.length) return []
  const faults = definition.columns.flatMap((column) => {
    if (column.field === 'result') return resultFault(definition, column, row)
    return changed.includes(column) && column.field !== 'sampleNo' ? (cellFault(column, row[column.field]) ?? []) : []
  })
  faults.push(...apart(definition, row))
  const { TSC, DRC } = row
  if (
    hasValue(TSC) &&
    hasValue(DRC) &&
    Number(DRC) > Number(TSC) &&
    fields.some((one) => one === 'TSC' || one === 'DRC')
  )
    faults.push({ field: 'DRC', text: 'DRC (%): không thể cao hơn TSC' })
  return faults
}

// The printed test sheet of an indicator, for one lot or for all of a day.
import { html, nothing } from 'lit-html'
import { markupOf } from '#components/print/markup'
import type { SvrSample } from '#records/laboratory-samples'
import type { TestRow } from '#records/laboratory-sheets'
import type { SheetState } from '#chatluong/sheets/core/gathering'
import { definitionOf, hasValue, type SheetColumn, type SheetKind } from '#chatluong/terms/core/indicators'
import { printedValue, timeLines } from '#chatluong/sheets/core/printed-sheet'
import { sharedColumns } from '#chatluong/sheets/core/typing'
import { factoryFullName } from '#chatluong/frame/organisation'
import { formDocument, formSheet } from '#chatluong/frame/paper'
import { latexSampleOf, labLots } from '#chatluong/samples/samples'
import { isDay, showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { instrumentNames } from './sheet-equipment'

/**
 * All that one printed sheet needs, gathered by the caller. With `lot` set, `rows` must hold that
 * lot's rows alone: nothing below filters them, and lot and grade then stand above the table
 * instead of in each row.
 */
export interface PrintedSheet {
  kind: SheetKind
  indicator: string
  /** Its instruments, their times and the tester; `testDate`: a day near its lots, which tells their year. */
  state: Partial<SheetState>
  rows: readonly TestRow[]
  /** When the lots were prepared and tested. */
  days: string
  /** Without it the table names the lots. */
  lot?: string
  /** See `printedValue`. */
  plain?: boolean
}

/**
 * Handed to every sheet, so a change here alters the sheet of one lot and those of a whole day
 * alike.
 */
const signs = ['NGƯỜI THỰC HIỆN', 'NGƯỜI KIỂM TRA', 'TRƯỞNG PHÒNG']

/**
 * Builds the name and value lines above the table from three sources: the lot's sample, the
 * columns that `sharedColumns` picks, and the state of the sheet.
 */
function factsOf({ kind, indicator, state, rows, days, lot, plain }: PrintedSheet) {
  const definition = definitionOf(kind, indicator)!
  // Block rubber needs the test day as well as the number to find the sample. Without a lot, or
  // when none is found, the empty object below leaves the sample's fields undefined instead of
  // throwing.
  const sample = lot && (kind === 'SVR' ? labLots().ofRow(state.testDate ?? '', lot) : latexSampleOf(lot))
  const { batchNM, materialSuffix, factory, sampleDate } = (sample || {}) as Partial<SvrSample>
  const shared = sharedColumns(definition).map((column): [string, string] => {
    // Empty cells are skipped, and equal printed values are named once in the order of the rows:
    // cells printed as 25, 25 and 27 give "25; 27".
    const values = rows.flatMap((row) =>
      hasValue(row[column.field]) ? printedValue(row[column.field], column, plain) : [],
    )
    return [column.label, [...new Set(values)].join('; ')]
  })
  // The order here is the order on paper.
  const facts: [string, unknown][] = [
    ['Lô P.KN', lot],
    ['Lô nhà máy', batchNM && `${batchNM}${materialSuffix ?? ''}`],
    ['Hạng', lot && rows.find(({ grade }) => grade)?.grade],
    ['Nhà máy', factory && factoryFullName(factory)],
    ['Ngày sản xuất', showDay(sampleDate)],
    ['Ngày thử nghiệm', isDay(days) ? showDay(days) : days],
    ['Phương pháp', state.testMethod || definition.testMethod],
    ...shared,
    ['Người thực hiện', state.tester],
    ['Thiết bị', instrumentNames(state, lot)],
  ]
  // Lines without a value disappear, so a sheet for many lots shows no empty lot or grade. Shared
  // values are strings by now: a measured "0" stays, while a column without values gives '' and
  // goes.
  return facts.filter(([, value]) => value)
}

/**
 * One line per row, in the order given. For a single lot the lot and grade columns are left out,
 * since `factsOf` names them already.
 */
function table({ kind, indicator, rows, lot, plain }: PrintedSheet) {
  const ofLot = (field: string) => field === 'lot' || field === 'grade'
  const columns = definitionOf(kind, indicator)!.columns.filter(
    ({ field, webHide }) => !webHide && !(lot && ofLot(field)),
  )
  // Notes get no class, results get `c b`, other cells `c`.
  const look = ({ type, field }: SheetColumn) => (field === 'note' ? '' : type === 'result' ? 'c b' : 'c')
  return html`<table>
    <thead>
      <tr>
        ${columns.map(({ label }) => html`<th>${label}</th>`)}
      </tr>
    </thead>
    <tbody>
      ${rows.map(
        (row) =>
          html`<tr>
            ${columns.map((column) => html`<td class=${look(column)}>${printedValue(row[column.field], column, plain)}</td>`)}
          </tr>`,
      )}
    </tbody>
  </table>`
}

/**
 * The indicator must have a definition for this kind; an unknown one throws here.
 */
export function sheetPage(print: PrintedSheet) {
  const { kind, indicator, state, lot } = print
  const { label, appendix } = definitionOf(kind, indicator)!
  // A sheet without instruments gives an empty list to work from; when no lines come back, their
  // block is left out altogether.
  const times = timeLines(indicator, state.equipAssignments ?? [], lot)
  return formSheet({
    issuedAs: appendix,
    heading: 'PHIẾU KẾT QUẢ THỬ NGHIỆM',
    line: `Chỉ tiêu: ${label}`,
    body: markupOf(
      html`<div class="facts">${factsOf(print).map(([name, value]) => html`<div>${name}: <b>${value}</b></div>`)}</div>
        ${times.length ? html`<div style="margin-bottom:2mm;white-space:pre-wrap">${times.map((line) => html`<div>${line}</div>`)}</div>` : nothing}
        ${table(print)}`,
    ),
    signs,
  })
}

/** One lot of the set of all sheets. */
export const lotSheetPage = (
  type: string,
  indicator: string,
  state: Partial<SheetState>,
  rows: readonly TestRow[],
  days: string,
  lot: string,
) => sheetPage({ kind: type === 'SVR' ? 'SVR' : 'LATEX', indicator, state, rows, days, lot, plain: true })

export const sheetsDocument = (pages: readonly string[]) => formDocument('Phiếu kết quả thử nghiệm', pages)

// Callers by these names pass loose arguments, and any type other than exactly 'SVR' is printed as
// latex.
publish({ _buildPhieuPageHTML: lotSheetPage, _wrapMultiPagePhieuHTML: sheetsDocument })

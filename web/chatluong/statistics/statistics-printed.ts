// Reports that are made as workbooks, as pages to look at and print.
import { letterhead } from '#chatluong/frame/paper'
import { escapeHtml } from '#utils/html'
import type { ReportColumn, ReportSheet } from '#utils/papers/excel-report'
import { round, showNumber, sum } from '#utils/numbers'
import { PRINT_STYLES } from '#utils/papers/printed-sheets'

/** Head of a printed report. Its body says `class="landscape"` when it is wide. */
const reportHead = () => `<!doctype html><html lang="vi"><head><meta charset="utf-8"><style>
@page { margin: 10mm } @page wide { size: A4 landscape; margin: 10mm } .landscape { page: wide } ${PRINT_STYLES}
body { margin: 0; padding: 4mm; font: 12pt "Times New Roman", "Liberation Serif", serif; color: #000; background: #fff }
table { width: 100%; table-layout: fixed; border-collapse: collapse; margin: 2mm 0 }
th, td { padding: 2px 3px; border: 1px solid #000; font-size: 10pt; text-align: center }
th { font-weight: bold; background: #e9e9e9; print-color-adjust: exact; -webkit-print-color-adjust: exact }
.title { margin-top: 3mm; font-size: 14pt; font-weight: bold; text-align: center } .sub { font-size: 11pt; text-align: center }
.left { text-align: left } .right { text-align: right } .bold { font-weight: bold } .num { font-size: 10pt; text-align: right }
.total td { font-weight: bold; border-top: 2px solid #000 }
.dense th, .dense td { padding: 1px; font-size: 7pt } .densest th, .densest td { padding: 1px 0; font-size: 6pt }
section { padding-top: 2mm } section:not(:last-child) { break-after: page } .top { display: flex; justify-content: space-between; font-size: 10pt } .top > :first-child { text-align: center; font-weight: bold } .note { font-size: 10pt; font-style: italic; margin: 1mm 0 }
.signs { display: flex; margin-top: 6mm; min-height: 28mm } .signs > * { flex: 1; text-align: center; font-weight: bold }
@media print { body { padding: 0 } }
</style></head>`

/**
 * Decimals for the kinds of column that hold numbers. A kind that is missing here is printed as
 * text, even when its value is a number.
 */
const places: Partial<Record<NonNullable<ReportColumn['kieu']>, number>> = { so: 0, so1: 1, so2: 2, so3: 3, pt: 1 }

/**
 * Both conditions must hold for number formatting: the value is a number and the column has a
 * place in the table above. A text such as "-" in a number column therefore goes through the
 * escaped branch, centred, and only `chu`, which is also the default kind, is set to the left.
 */
function cell(value: unknown, { kieu = 'chu' }: ReportColumn) {
  const number = places[kieu]
  if (typeof value === 'number' && number !== undefined)
    return `<td class="num">${showNumber(value, number)}${kieu === 'pt' ? '%' : ''}</td>`
  return `<td${kieu === 'chu' ? ' class="left"' : ''}>${escapeHtml(value)}</td>`
}

/**
 * Gives one row of headings, or two as soon as one column belongs to a group.
 */
function head(columns: readonly ReportColumn[]) {
  const grouped = columns.some(({ nhom }) => nhom)
  if (!grouped) return `<tr>${columns.map(({ ten }) => `<th>${escapeHtml(ten)}</th>`).join('')}</tr>`
  const upper: string[] = []
  // Takes a run of neighbours with the same group at a time. Columns with groups none, G, G, none
  // give a cell two rows high, a cell two columns wide, and another two rows high. Equal groups
  // that are not adjacent stay separate headings.
  for (let at = 0; at < columns.length;) {
    const { nhom, ten } = columns[at]!
    let to = at + 1
    // Without the test of `nhom`, neighbouring columns that have no group would compare as equal
    // and merge. Past the last column the lookup gives undefined, which ends the run.
    while (nhom && columns[to]?.nhom === nhom) to++
    upper.push(nhom ? `<th colspan="${to - at}">${escapeHtml(nhom)}</th>` : `<th rowspan="2">${escapeHtml(ten)}</th>`)
    at = to
  }
  // Ungrouped columns are left out because their upper cell already reaches down into this row; a
  // cell for them would push the others to the right.
  const lower = columns.filter(({ nhom }) => nhom).map(({ ten }) => `<th>${escapeHtml(ten)}</th>`)
  return `<tr>${upper.join('')}</tr><tr>${lower.join('')}</tr>`
}

/** As wide as in the workbook. */
const widths = (columns: readonly ReportColumn[]) => {
  // Widths become shares of their sum, and a column without one counts as 8. Widths of 5, 8 and 7
  // give 25, 40 and 35 percent.
  const whole = sum(columns.map(({ rong = 8 }) => rong))
  return columns.map(({ rong = 8 }) => `<col style="width:${round((100 * rong) / whole, 2)}%">`).join('')
}

function section({ cot, dong, tong, tieuDe, phuDe = '', donVi = '', maBM = [], ghiChu = [], ky = [] }: ReportSheet) {
  const rows = dong.map((row) => {
    // A row is either an object with `cong`, whose text spans the table, or a list of values read
    // by the position of their column.
    if ('cong' in row) return `<tr><td class="left bold" colspan="${cot.length}">${escapeHtml(row.cong)}</td></tr>`
    return `<tr>${cot.map((column, at) => cell(row[at], column)).join('')}</tr>`
  })
  if (tong) {
    const { nhan, gia = [] } = tong
    // The label covers the columns before the first total: for null, null, 9.6 it spans two. With
    // no total at all findIndex gives -1, and with one in the first column 0; the label still
    // keeps one column, since a colspan must be at least 1.
    const first = Math.max(
      1,
      gia.findIndex((value) => value !== null && value !== undefined),
    )
    // `at` counts from the cut, so `first` is added to find the value that belongs to the column.
    const cells = cot.slice(first).map((column, at) => cell(gia[first + at], column))
    rows.push(`<tr class="total"><td colspan="${first}">${escapeHtml(nhan)}</td>${cells.join('')}</tr>`)
  }
  // The form code may be one text or several; flat makes a list of either. Escaping comes before
  // the join, or the line breaks would be escaped too.
  const code = [maBM].flat().map(escapeHtml).join('<br>')
  // More than 16 columns get the smaller type and more than 30 the smallest, so that a wide table
  // still fits the page.
  return `<section>
<div class="top"><div>${letterhead()}</div><div class="right">${code}</div></div>
<div class="title">${escapeHtml(tieuDe)}</div><div class="sub">${escapeHtml(phuDe)}</div><div class="right note">${escapeHtml(donVi)}</div>
<table class="${cot.length > 30 ? 'densest' : cot.length > 16 ? 'dense' : ''}"><colgroup>${widths(cot)}</colgroup><thead>${head(cot)}</thead><tbody>${rows.join('')}</tbody></table>
${ghiChu.map((note) => `<p class="note">${escapeHtml(note)}</p>`).join('')}
<div class="signs">${ky.map((one) => `<div>${escapeHtml(one)}</div>`).join('')}</div>
</section>`
}

/**
 * The class on the body selects the wide landscape page of the style sheet, which also starts a
 * new page after every section but the last.
 */
export const printedReport = (sheets: readonly ReportSheet[]) =>
  `${reportHead()}<body class="landscape">${sheets.map(section).join('')}</body></html>`

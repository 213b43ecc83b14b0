// The workbooks of report templates: whoever sent them, they are opened in a thread that may take so much and no more.
import type { Worksheet } from 'exceljs'
import { onFileThread } from '#backend/threads/index'
import { unpacked } from '#backend/unpack'
import type { TemplateDefinition } from '#utils/assistant/protocol'
import { shownCell } from '#utils/papers/cell-format'
import { newWorkbook, workbookBytes } from '#utils/papers/excel'
import { escapeHtml } from '#utils/html'
import { showNumber } from '#utils/numbers'
import { pageOf } from './report-form'
import { fillSheet, type Filling } from './template-filling'
import { readLayout } from './template-reading'

/** Bytes that a workbook may unpack to. */
const MAX_UNPACKED_BYTES = 30 << 20

/**
 * The size limit is applied before exceljs parses anything, so a small upload that unpacks to more
 * than 30 MiB is not loaded as a workbook.
 */
async function openBook(base64: string) {
  const book = await newWorkbook()
  await book.xlsx.load(unpacked(Buffer.from(base64, 'base64'), MAX_UNPACKED_BYTES) as unknown as ArrayBuffer)
  return book
}

interface Asked {
  base64: string
  /** Name of a sheet; '' for all. */
  wanted: string
  file: string
  teams: readonly string[]
}
/** Undefined for a workbook without sheets. */
export const layoutsOf = onFileThread(import.meta.url, 'layoutsOf', async ({ base64, wanted, file, teams }: Asked) => {
  const { worksheets } = await openBook(base64)
  const read = worksheets.filter(({ name }) => !wanted || name === wanted)
  // Names of all sheets, also those not read, so that the caller can offer the others. A `wanted`
  // name that does not exist gives the names with an empty `layouts`.
  const names = worksheets.map(({ name }) => name)
  return names.length ? { names, layouts: read.map((sheet) => readLayout(sheet, file, teams)) } : undefined
})

/** The filled sheet for the printer: texts only. */
function sheetPage(sheet: Worksheet, title: string, under: string) {
  const spans = new Map<string, string>()
  for (const range of sheet.model.merges as unknown as string[]) {
    const [from, to] = range.split(':').map((address) => sheet.getCell(address)) as [
      ReturnType<Worksheet['getCell']>,
      ReturnType<Worksheet['getCell']>,
    ]
    // Both ends are included, hence the + 1: a merge over B2:D3 gets rowspan 2 and colspan 3,
    // stored under B2.
    const [down, across] = [Number(to.row) - Number(from.row) + 1, Number(to.col) - Number(from.col) + 1]
    spans.set(from.address, ` rowspan="${down}" colspan="${across}"`)
  }
  const rows: string[] = []
  for (let row = 1; row <= sheet.rowCount; row++) {
    let cells = ''
    for (let column = 1; column <= sheet.columnCount; column++) {
      const cell = sheet.getCell(row, column)
      // Cells that a merge covers must give no `td`: the span of its top left cell already takes
      // their place, and another cell would push the row to the right.
      if (cell.isMerged && cell.master.address !== cell.address) continue
      const isNumber = typeof cell.value === 'number'
      const look = isNumber ? 'so' : cell.border?.top || cell.border?.bottom ? '' : 'tron'
      // Formula cells stay blank, since nothing here calculates them. Numbers without a format of
      // their own go through `showNumber`; the rest is shown as the cell formats it, and escaped.
      const text = cell.formula ? '' : isNumber && !cell.numFmt ? showNumber(cell.value) : escapeHtml(shownCell(cell))
      cells += `<td class="${look}"${spans.get(cell.address) ?? ''}>${text}</td>`
    }
    rows.push(`<tr>${cells}</tr>`)
  }
  return pageOf(title, `<table>${rows.join('')}</table><p>${escapeHtml(under)}</p>`)
}

interface Fill {
  base64: string
  definition: TemplateDefinition
  filling: Filling
  /** As a page for the printer in place of a workbook. */
  print?: { title: string; under: string }
}
/**
 * `html` when `print` was asked for, otherwise the workbook.
 */
type Filled = { html: string } | { base64: string }
export const filledBook = onFileThread(import.meta.url, 'filledBook', async (asked: Fill): Promise<Filled> => {
  const { base64, definition, filling, print } = asked
  const book = await openBook(base64)
  // The sheet that the definition names must be in this workbook; `!` does not check it.
  const sheet = book.getWorksheet(definition.sheet)!
  fillSheet(sheet, definition, filling)
  if (print) return { html: sheetPage(sheet, print.title, print.under) }
  // `fillSheet` writes formulas without results, so Excel has to calculate them when the workbook
  // is opened.
  book.calcProperties.fullCalcOnLoad = true
  return { base64: Buffer.from(await workbookBytes(book)).toString('base64') }
})

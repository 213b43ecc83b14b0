// The spreadsheet twin of a printed form: the same tables and texts, cell by cell, with numbers as numbers.
import type { CellValue, Style, Workbook, Worksheet } from 'exceljs'
import { DONG_CTY, DONG_NM, MA_TT } from '#sanxuat/lytam/specification'

const FIRST_ROW = 5 // of the body, counted from 0 like all rows and columns here

/**
 * A number as the forms write it: "5.048", "0,055", "61,9%". Undefined for texts, also for codes with zeros in front,
 * which a number would lose.
 */
export function soOExcel(text: string): { value: number; format: string } | undefined {
  const [, minus = '', whole, decimals = '', percent = ''] =
    /^(-?)((?:0|[1-9]\d{0,2})(?:\.\d{3})*|[1-9]\d*)(?:,(\d+))?(%?)$/.exec(text.trim()) ?? []
  if (whole === undefined || whole.startsWith('0.')) return undefined
  const number = Number(`${minus}${whole.replaceAll('.', '')}.${decimals || 0}`)
  return {
    // Not divided, which would make 0.6190000000000001 of 61,9%.
    value: percent ? Number(`${number}e-2`) : number,
    format: `${percent ? '0' : '#,##0'}${decimals && `.${'0'.repeat(decimals.length)}`}${percent}`,
  }
}

const blocks = new Set(['DIV', 'P', 'TABLE', 'TR', 'LI', 'UL', 'OL'])
/** The text as it is read, with the breaks between its lines. */
export function linesOf(node: Node): string[] {
  const read = (one: Node): string => {
    if (one.nodeType === Node.TEXT_NODE) return (one.textContent ?? '').replace(/\s+/g, ' ')
    if (one.nodeType !== Node.ELEMENT_NODE) return ''
    if (one.nodeName === 'BR') return '\n'
    const inside = Array.from(one.childNodes, read).join('')
    return blocks.has(one.nodeName) ? `\n${inside}\n` : inside
  }
  const text = Array.from(node.childNodes, read).join('')
  return text
    .split(/\n+/)
    .map((line) => line.trim().replace(/ {2,}/g, ' '))
    .filter(Boolean)
}

const font = { name: 'Times New Roman', size: 11 }
const line = { style: 'thin' } as const
const thinBorder = { top: line, left: line, bottom: line, right: line }

/** A sheet that remembers how wide its columns must be. */
export interface Grid {
  sheet: Worksheet
  widths: number[]
}

function put({ sheet, widths }: Grid, row: number, column: number, value: CellValue, style: Partial<Style>) {
  const cell = sheet.getCell(row + 1, column + 1)
  cell.value = value === '' ? null : value
  cell.style = style
  const text = typeof value === 'number' ? value.toFixed(2) : String(value ?? '')
  if (text && row >= FIRST_ROW) widths[column] = Math.max(widths[column] ?? 6, Math.min(40, text.length + 2))
}

function merge({ sheet }: Grid, row: number, column: number, rows: number, columns: number) {
  if (rows > 1 || columns > 1) sheet.mergeCells(row + 1, column + 1, row + rows, column + columns)
}

/** Lays a table into the grid; answers the next free row, and how many columns it has. */
function placeTable(table: HTMLTableElement, grid: Grid, first: number): { next: number; columns: number } {
  const covered = new Set<string>()
  const has = (element: Element, name: string) => element.classList.contains(name)
  const rows = [...table.querySelectorAll('tr')]
  let columns = 0
  rows.forEach((line, place) => {
    const row = first + place
    let column = 0
    for (const cell of line.querySelectorAll<HTMLTableCellElement>('th, td')) {
      while (covered.has(`${row} ${column}`)) column++
      const heading = cell.nodeName === 'TH'
      const text = linesOf(cell).join(' ')
      const number = heading ? undefined : soOExcel(text)
      const [down, right] = [cell.rowSpan || 1, cell.colSpan || 1]
      put(grid, row, column, number?.value ?? text, {
        border: thinBorder,
        alignment: {
          vertical: 'middle',
          wrapText: true,
          horizontal: heading || has(cell, 'c') ? 'center' : number || has(cell, 'r') ? 'right' : 'left',
        },
        font: { ...font, bold: heading || has(cell, 'b') || has(line, 'b') },
        ...(heading && { fill: { type: 'pattern', pattern: 'solid', fgColor: { argb: 'FFF1F5F9' } } }),
        ...(number && { numFmt: number.format }),
      })
      merge(grid, row, column, down, right)
      for (let lower = 0; lower < down; lower++)
        for (let beside = 0; beside < right; beside++) covered.add(`${row + lower} ${column + beside}`)
      column += right
      columns = Math.max(columns, column)
    }
  })
  return { next: first + rows.length, columns }
}

export interface Form {
  form: string
  title: string
  subtitle: string
  captions: readonly string[]
}

/** Fills a new sheet of the book with the form; `body` holds its tables and texts in their order. */
export function addForm(book: Workbook, { form, title, subtitle, captions }: Form, body: Element): Worksheet {
  const name = form
    .replace(/[\\/?*[\]:]/g, ' ')
    .slice(0, 31)
    .trim()
  const sheet = book.addWorksheet(name || 'So', { pageSetup: { paperSize: 9, orientation: 'landscape' } })
  const grid: Grid = { sheet, widths: [] }
  const texts: number[] = []
  let row = FIRST_ROW
  let columns = 1
  for (const part of body.children) {
    if (part instanceof HTMLTableElement) {
      const laid = placeTable(part, grid, row)
      columns = Math.max(columns, laid.columns)
      row = laid.next + 1
    } else
      for (const text of linesOf(part)) {
        texts.push(row)
        put(grid, row++, 0, text, { font, alignment: { wrapText: true, vertical: 'top' } })
      }
  }

  const last = columns - 1
  const right = { font, alignment: { horizontal: 'right' } } as const
  put(grid, 0, 0, DONG_CTY, { font })
  put(grid, 1, 0, DONG_NM, { font: { ...font, bold: true } })
  if (last) {
    put(grid, 0, last, form, right)
    put(grid, 1, last, MA_TT, right)
  }
  const centred = { alignment: { horizontal: 'center' } } as const
  put(grid, 2, 0, title, { font: { ...font, size: 14, bold: true }, ...centred })
  put(grid, 3, 0, subtitle, { font, ...centred })
  for (const across of [2, 3, ...texts]) merge(grid, across, 0, 1, columns)

  if (captions.length) {
    row++
    const width = Math.max(1, Math.floor(columns / captions.length))
    captions.forEach((caption, place) => {
      put(grid, row, place * width, caption, { font: { ...font, bold: true }, ...centred })
      merge(grid, row, place * width, 1, width)
    })
  }

  const widths = Array.from({ length: Math.max(columns, captions.length) }, (_, column) => grid.widths[column] ?? 8)
  widths.forEach((width, column) => (sheet.getColumn(column + 1).width = width))
  // Merged cells do not grow by themselves with a long text.
  const room = widths.slice(0, columns).reduce((sum, width) => sum + width, 0)
  for (const at of texts) {
    const lines = Math.ceil(String(sheet.getCell(at + 1, 1).value).length / room)
    if (lines > 1) sheet.getRow(at + 1).height = 15 * lines
  }
  return sheet
}

export const formFileName = (title: string, subtitle: string) =>
  `${`${title} ${subtitle}`
    .replace(/[\\/:*?"<>|]+/g, '-')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 120)}.xlsx`

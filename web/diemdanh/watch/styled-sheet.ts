// A list as one Excel sheet: title, a line about it, headings that stay in sight, and cells with borders and fills.
import { newWorkbook, saveWorkbook } from '#utils/papers/excel'

/**
 * `value` runs once for each row, with the row's index from zero. Its result goes to `fill` and
 * `ink` as it is, so both must cope with '' as well.
 */
export interface StyledColumn<Row> {
  title: string
  /** In characters. */
  width: number
  value: (row: Row, at: number) => string | number
  left?: boolean
  wrap?: boolean
  /** Fill of the cell, six digits; none for ''. */
  fill?: (value: string | number) => string
  /** Colour of bold letters. */
  ink?: (value: string | number) => string
}

const edge = { style: 'thin', color: { argb: 'FFCBD5E1' } } as const
const border = { top: edge, right: edge, bottom: edge, left: edge }
/**
 * Colours come as six digits. The FF put before them is the opaque alpha that ARGB wants, so
 * '1D4ED8' becomes 'FF1D4ED8'.
 */
const solid = (colour: string) => ({ type: 'pattern', pattern: 'solid', fgColor: { argb: `FF${colour}` } }) as const

export async function styledBook<Row>(
  name: string,
  [title, about]: readonly [string, string],
  columns: readonly StyledColumn<Row>[],
  rows: readonly Row[],
) {
  const book = await newWorkbook()
  // Four rows stay in sight: title, the line about it, an empty one and the headings. The split
  // has to match the row 4 used for headings below.
  const sheet = book.addWorksheet(name, { views: [{ state: 'frozen', ySplit: 4 }] })
  columns.forEach(({ width }, at) => (sheet.getColumn(at + 1).width = width))
  for (const [at, text] of [title, about].entries()) {
    const cell = sheet.getCell(at + 1, 1)
    cell.value = text
    // The index is 0 for the title and 1 for the line about it, so the title takes the second,
    // bold style.
    cell.font = at
      ? { italic: true, size: 10, color: { argb: 'FF64748B' } }
      : { bold: true, size: 14, color: { argb: 'FF0F172A' } }
    cell.alignment = { horizontal: 'center' }
    sheet.mergeCells(at + 1, 1, at + 1, columns.length)
  }
  columns.forEach((column, at) => {
    const head = sheet.getCell(4, at + 1)
    head.value = column.title
    head.font = { bold: true, color: { argb: 'FFFFFFFF' } }
    head.fill = solid('1D4ED8')
    head.alignment = { horizontal: 'center', vertical: 'middle', wrapText: true }
    head.border = border
    rows.forEach((row, line) => {
      const cell = sheet.getCell(line + 5, at + 1)
      const value = column.value(row, line)
      // An empty text leaves a truly empty cell, while the number 0 is still written.
      cell.value = value === '' ? null : value
      cell.border = border
      cell.alignment = { horizontal: column.left ? 'left' : 'center', vertical: 'middle', wrapText: !!column.wrap }
      const [fill, ink] = [column.fill?.(value), column.ink?.(value)]
      if (fill) cell.fill = solid(fill)
      if (ink) cell.font = { bold: true, color: { argb: `FF${ink}` } }
    })
  })
  return book
}

export const saveStyled = async <Row>(file: string, ...sheet: Parameters<typeof styledBook<Row>>) =>
  saveWorkbook(await styledBook(...sheet), file)

// Procurement documents as they come back signed, for the sample company and for tests: PDF pages drawn from our own Word
// templates, with a line for each electronic signature.
import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { PDFDocument, type PDFFont, rgb } from '@cantoo/pdf-lib'
import PizZip from 'pizzip'
import { duLieuVanBan } from '#hosomuasam/core/document-data'
import { boVanBan } from '#hosomuasam/core/document-sets'
import { nguoiPhaiKy } from '#hosomuasam/core/signed-status'
import { doanCua } from '#hosomuasam/core/wording'
import { dienKhuon } from '#hosomuasam/documents/fill'
import { templateFile } from '#hosomuasam/templates/index'
import type { ProcurementPackage } from '#records/procurement'
import { fontSource } from '#utils/papers/pdf'
import { embedSerif } from '#utils/papers/pdf-changing'

/**
 * In points on a page of 595 by 842. Rows run from 800 down to 50, and the text ends at 60 + 480 =
 * 540.
 */
const [LEFT, WIDTH, TOP, BOTTOM] = [60, 480, 800, 50]

/**
 * Fills each line with as many words as fit. A single word wider than the column keeps a line to
 * itself and is not broken; an empty paragraph still gives one empty line, so it keeps its height
 * on the page.
 */
function wrapped(text: string, font: PDFFont, size: number, width: number) {
  const lines: string[] = []
  for (const part of text.split('\n')) {
    let line = ''
    for (const word of part.replace(/[\t\s]+/g, ' ').split(' ')) {
      const longer = line ? `${line} ${word}` : word
      if (line && font.widthOfTextAtSize(longer, size) > width) {
        lines.push(line)
        line = word
      } else line = longer
    }
    lines.push(line)
  }
  return lines
}

/**
 * The blank or bracket after the name keeps a search for p from finding pPr. The match ends at the
 * first closing tag, so an element that holds another of the same name would be cut there.
 */
const all = (xml: string, name: string) => xml.match(new RegExp(`<w:${name}[ >][\\s\\S]*?</w:${name}>`, 'g')) ?? []
/**
 * Paragraphs are joined by line breaks, at which wrapped divides them again.
 */
const textOf = (xml: string) =>
  all(xml, 'p')
    .map((paragraph) =>
      doanCua(paragraph)
        .map(({ chu }) => chu)
        .join(''),
    )
    .join('\n')
const numbers = (xml: string, mark: RegExp) => [...xml.matchAll(mark)].map(([, value]) => Number(value))

/** Of the package as it is now. Those of `unsigned` have not signed. */
export async function signedPaper(
  pack: ProcurementPackage,
  template: string,
  unsigned: string[] = [],
): Promise<Uint8Array> {
  fontSource.read = (address) => readFile(resolve(import.meta.dirname, `../../../web/public${address}`))
  // A Word file is a zip archive, and its main text lies in this one entry.
  const body = new PizZip(dienKhuon(templateFile(template), duLieuVanBan(pack))).file('word/document.xml')!.asText()
  const pdf = await PDFDocument.create()
  const font = await embedSerif(pdf)
  let page = pdf.addPage([595, 842])
  let y = TOP
  const row = (cells: { text: string; x: number; width: number }[], size: number, color = rgb(0, 0, 0)) => {
    // The 4 points taken off keep the text of neighbouring columns apart.
    const columns = cells.map(({ text, width }) => wrapped(text, font, size, width - 4))
    // The tallest cell decides: two lines at size 10 need 2 × 10 × 1.25 = 25 points.
    const height = Math.max(...columns.map((lines) => lines.length)) * size * 1.25
    // Checked before anything is drawn, so a row moves to the next page whole and its cells stay
    // side by side.
    if (y - height < BOTTOM) {
      page = pdf.addPage([595, 842])
      y = TOP
    }
    for (const [at, lines] of columns.entries())
      for (const [n, line] of lines.entries())
        page.drawText(line, { x: cells[at]!.x, y: y - (n + 1) * size * 1.25, size, font, color })
    y -= height + 2
  }
  // Tables and paragraphs come in the order of the document. A table is taken as one block, so the
  // paragraphs in its cells are not printed a second time.
  for (const [block] of body.matchAll(/<w:tbl>[\s\S]*?<\/w:tbl>|<w:p[ >][\s\S]*?<\/w:p>/g)) {
    if (!block.startsWith('<w:tbl>')) {
      row([{ text: textOf(block), x: LEFT, width: WIDTH }], 12)
      continue
    }
    const grid = numbers(block, /<w:gridCol w:w="(\d+)"/g)
    // Stretches the grid to the full text width. Columns of 2000, 4000 and 3000 become about 107,
    // 213 and 160 points.
    const scale = WIDTH / grid.reduce((total, width) => total + width, 0)
    for (const line of all(block, 'tr')) {
      let [column, x] = [0, LEFT]
      const cells = all(line, 'tc').map((cell) => {
        // A cell without a gridSpan covers one column. One that spans the first two columns of
        // that example is 320 points wide, and the next cell starts at the third.
        const [span = 1] = numbers(cell, /<w:gridSpan w:val="(\d+)"/g)
        const width = grid.slice(column, column + span).reduce((total, each) => total + each, 0) * scale
        const place = { text: textOf(cell), x, width }
        column += span
        x += width
        return place
      })
      row(cells, grid.length > 7 ? 8 : 10)
    }
  }
  // The template must be among the documents of this package, or there is nobody to ask for
  // signatures.
  const paper = boVanBan(pack).find((one) => one.template === template)!
  const { tgd, tgd_cv, ncc_dd } = duLieuVanBan(pack)
  const title = (name: string) => (name === tgd ? tgd_cv : name === ncc_dd ? 'Giám đốc' : 'Trưởng phòng')
  // Names in unsigned must be spelled exactly as nguoiPhaiKy gives them; any other spelling still
  // gets its signature line.
  for (const name of nguoiPhaiKy(pack, paper))
    if (!unsigned.includes(name))
      row([{ text: `Ký số: ${title(name)} ${name}`, x: LEFT, width: WIDTH }], 11, rgb(0.75, 0.1, 0.1))
  return pdf.save()
}

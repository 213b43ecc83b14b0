// Quotations as suppliers send them, for the sample company and for tests: PDF pages with a text that can be read.
import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { PDFDocument } from '@cantoo/pdf-lib'
import { dinhDangSo, lamTron } from '#hosomuasam/core/numbers'
import { sum } from '#utils/numbers'
import { fontSource } from '#utils/papers/pdf'
import { embedSerif } from '#utils/papers/pdf-changing'

/**
 * Everything is printed as given except the numbers in hang, from which the amounts, taxes and
 * total are worked out. Nothing compares these with a record, so the caller must pass the same
 * figures to both.
 */
export interface QuotationPaper {
  ten: string
  so: string
  /** "dd/mm/yyyy" */
  ngay: string
  dc: string
  mst: string
  dt: string
  dd: string
  tk: string
  nh: string
  /**
   * sl times dg is the amount of a row before tax; vat is a percentage, so 8 and not 0.08.
   */
  hang: { ten: string; dvt: string; sl: number; dg: number; vat: number }[]
}

/**
 * Left edges of the six columns of the goods table, in points on a page 595 wide.
 */
const COLUMNS = [50, 75, 330, 370, 410, 485]

/** Each quotation on a page of its own; rates stand only at the foot. */
export async function quotationPdf(papers: QuotationPaper[]): Promise<Uint8Array> {
  // Fonts are read from the disk here. This has to be set before the first embedSerif, and address
  // must begin with a slash, as it is joined directly to the folder.
  fontSource.read = (address) => readFile(resolve(import.meta.dirname, `../../../web/public${address}`))
  const pdf = await PDFDocument.create()
  const [font, bold] = [await embedSerif(pdf), await embedSerif(pdf, 'bold')]
  for (const { ten, so, ngay, dc, mst, dt, dd, tk, nh, hang } of papers) {
    const page = pdf.addPage([595, 842])
    // PDF pages measure from the bottom edge, so y starts high and falls with each line.
    let y = 790
    // Draws one line, each cell at the position of the same number in at, then moves y down by
    // gap. There must be as many positions as cells.
    const write = (cells: string[], { face = font, at = COLUMNS, size = 11, gap = 20 } = {}) => {
      for (const [n, text] of cells.entries()) page.drawText(text, { x: at[n]!, y, size, font: face })
      y -= gap
    }
    write([ten.toLocaleUpperCase('vi')], { face: bold, size: 13 })
    write([`Địa chỉ: ${dc}`])
    write([`MST: ${mst} – Điện thoại: ${dt}`])
    write([`Tài khoản: ${tk} – Ngân hàng: ${nh}`], { gap: 34 })
    write(['BÁO GIÁ'], { face: bold, size: 18, at: [255] })
    write([`Số: ${so} – Ngày: ${ngay}`], { at: [220], gap: 30 })
    write(['STT', 'Tên hàng hoá', 'ĐVT', 'SL', 'Đơn giá', 'Thành tiền'], { face: bold })
    for (const [n, one] of hang.entries())
      write([`${n + 1}`, one.ten, one.dvt, ...[one.sl, one.dg, one.sl * one.dg].map(dinhDangSo)])
    y -= 8
    const goods = sum(hang.map(({ sl, dg }) => sl * dg))
    // One tax line for each rate, rounded once on the sum of its goods and not row by row. For 5 ×
    // 14,900,000 and 5 × 1,850,000 at 8% the base is 83,750,000, the tax 6,700,000 and the total
    // 90,450,000.
    const taxes = [...new Set(hang.map(({ vat }) => vat))].map((vat) => {
      const base = sum(hang.filter((one) => one.vat === vat).map(({ sl, dg }) => sl * dg))
      return { vat, base, tien: lamTron((base * vat) / 100) }
    })
    const foot = { at: [75, 485] }
    write(['Cộng tiền hàng', dinhDangSo(goods)], foot)
    for (const { vat, base, tien } of taxes)
      write([`Thuế GTGT ${vat}% trên ${dinhDangSo(base)}`, dinhDangSo(tien)], foot)
    write(['Tổng cộng', dinhDangSo(goods + sum(taxes.map(({ tien }) => tien)))], { ...foot, face: bold, gap: 40 })
    write(['GIÁM ĐỐC'], { at: [420], face: bold, gap: 70 })
    write([dd], { at: [410] })
  }
  return pdf.save()
}

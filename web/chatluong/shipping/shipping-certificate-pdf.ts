// The quality certificate as a PDF: a column for each lot, a row for each indicator.
import type { CellHookData } from 'jspdf-autotable'
import { ask } from '#components/dialog'
import { showToast } from '#components/toast'
import type {
  LatexCertificate,
  PrintedCertificate,
  PrintedIndicator,
  ShippingOrder,
  SvrCertificate,
} from '#records/quality-shipping'
import {
  certificateRows,
  LATEX_STANDARD,
  latexRows,
  overColumn,
  printedCertificate,
} from '#chatluong/shipping/core/certificate'
import { offCertificate } from '#chatluong/shipping/core/order-status'
import { department } from '#chatluong/frame/paper'
import { standardLabels } from '#chatluong/verdicts/core/standards-rules'
import { activeStandard, getActiveSpecs, getLatexSpecs } from '#chatluong/verdicts/standards'
import { showDay } from '#utils/dates'
import { newPdf, pdfTable } from '#utils/papers/pdf'
import { settings } from '#utils/settings'
import { latexLotsOfOrder, lotsOfOrder, orderOf } from './shipping-summary'

type Row = SvrCertificate | LatexCertificate
/**
 * Left edge of texts and tables alike, and also the height at which a table starts on a further
 * page.
 */
const MARGIN_MM = 15

/**
 * Opens the document and writes the head of its first page; `top` is where the table may begin,
 * below however many lines the facts took.
 */
async function page(row: Row, printed: PrintedCertificate) {
  const latex = 'productType' in row
  // Counts all lots of the paper, not those of one page: seven rubber lots already turn it to
  // landscape. Latex stays upright, with its few columns to a page.
  const wide = !latex && printed.columns.length > 6
  const pdf = await newPdf({ orientation: wide ? 'landscape' : 'portrait' })
  const width = pdf.internal.pageSize.getWidth()
  // Sets font and size on each call, so no line depends on the one before. Text at the left margin
  // needs both `x` and `align`, as the defaults centre it.
  const line = (
    text: string,
    y: number,
    size: number,
    style = 'normal',
    x = width / 2,
    align: 'center' | 'left' = 'center',
  ) => pdf.setFont('times', style).setFontSize(size).text(text, x, y, { align })
  line(settings.companyName.toUpperCase(), 16, 11, 'bold', MARGIN_MM, 'left')
  line(department, 21, 10, 'normal', MARGIN_MM, 'left')
  line('CHỨNG CHỈ CHẤT LƯỢNG', 33, 16, 'bold')
  line('QUALITY CERTIFICATE', 39, 12, 'italic')
  const { orderNo, certNo, contract, product, standard } = printed
  const factoryLots = printed.factoryLots ?? (latex ? row.lotNM : '')
  // "lô 57; lô 58" becomes "57; 58": the separator is put back by `$1`, and only a "lô" at the
  // start or after a comma or semicolon goes.
  const names = printed.names.replace(/(^|[,;]\s*)lô\s+/gi, '$1') // "Lots" stands in front of them, in both languages
  line(`Số / No: ${certNo || '…'}    Ngày / Date: ${showDay(row.certDate)}`, 46, 11)
  // The size is set before splitting because jsPDF measures with the current font; it must be the
  // 11 with which the lines are then written, or they would overrun the margin.
  const facts = [
    `Khách hàng / Customer: ${row.customer}`,
    `Chỉ thị giao hàng / Delivery order: ${orderNo}${contract ? `    Hợp đồng / Contract: ${contract}` : ''}`,
    `Sản phẩm / Product: ${product}    Số lượng / Quantity: ${row.quantity} MT    Tiêu chuẩn / Standard: ${standard}`,
    `Lô hàng / Lots: ${names}${factoryLots ? `    Lô nhà máy / Factory lots: ${factoryLots}` : ''}`,
  ].flatMap((text) => pdf.setFontSize(11).splitTextToSize(text, width - 2 * MARGIN_MM) as string[])
  for (const [at, text] of facts.entries()) line(text, 55 + at * 5.5, 11, 'normal', MARGIN_MM, 'left')
  // Four facts without a wrapped line give 55 + 22 + 2 = 79; each wrapped line moves the table
  // down by 5.5.
  return { pdf, width, top: 55 + facts.length * 5.5 + 2 }
}

type Pdf = Awaited<ReturnType<typeof newPdf>>

/** "Mean" over "Min-Max", or the unit, at the right end of the first column. */
function beside(pdf: Pdf, texts: readonly string[], { cell }: CellHookData) {
  const right = cell.x + cell.width - 1
  const middle = cell.y + cell.height / 2
  // Height of one text line, from points to millimetres: 8.5 points give about 3.45. Two texts
  // then stand one such line apart around the middle of the cell, level with the two lines of the
  // name.
  const height = (cell.styles.fontSize || 8.5) * 0.352778 * 1.15
  pdf.setFont('times', 'normal').setTextColor(0)
  if (texts.length === 1) pdf.setFontSize(8).text(texts[0]!, right, middle + 1, { align: 'right' })
  else
    for (const [at, text] of texts.entries())
      pdf.setFontSize(7.5).text(text, right, middle - height + (at + 0.8) * height, { align: 'right' })
}

/** Columns that a page has room for; further lots go on the next one. Numbers of latex lots are long. */
const MOST_LOTS = 12
const MOST_LATEX_LOTS = 4

type Table = Pick<PrintedCertificate, 'columns' | 'rows'>

function rubberTable(pdf: Pdf, { columns, rows }: Table, startY: number) {
  const red = { lineColor: [200, 0, 0] as [number, number, number], lineWidth: 0.4 }
  return pdfTable(pdf, {
    startY,
    margin: { left: MARGIN_MM, right: MARGIN_MM },
    head: [
      [
        { content: 'Chỉ tiêu\nProperties', rowSpan: 2 },
        { content: 'Kết quả theo lô / Results by lot', colSpan: columns.length || 1 },
        { content: 'Giới hạn\nLimits', rowSpan: 2, styles: { fontSize: 7 } },
        { content: 'Phương pháp\nTest method', rowSpan: 2 },
      ],
      columns,
    ],
    body: rows.map(cellsOf),
    styles: { fontSize: 8.5, halign: 'center', valign: 'middle' },
    columnStyles: { 0: { halign: 'left', cellWidth: 52 } },
    // Red borders for the lot columns alone: with three lots these are columns 1 to 3. Index 0 is
    // the indicator, and limits and method follow after the last lot.
    didParseCell({ column, cell }) {
      if (column.index > 0 && column.index <= columns.length) Object.assign(cell.styles, red)
    },
    // Runs once the cell's own text is drawn. Head rows have indexes from 0 too, so without the
    // check of the section they would get the texts of the first indicators.
    didDrawCell(hook) {
      const texts = hook.section === 'body' && hook.column.index === 0 && rows[hook.row.index]?.beside
      if (texts && texts.length) beside(pdf, texts, hook)
    },
  })
}

/**
 * One head row is enough here, and nothing is drawn beside the names, since `latexRows` leaves
 * `beside` empty.
 */
const latexTable = (pdf: Pdf, { columns, rows }: Table, startY: number) =>
  pdfTable(pdf, {
    startY,
    margin: { left: MARGIN_MM, right: MARGIN_MM },
    head: [['Chỉ tiêu / Properties', ...columns, 'Giới hạn / Limits', 'Phương pháp / Test method']],
    body: rows.map(cellsOf),
    styles: { fontSize: 9, halign: 'center', valign: 'middle' },
    columnStyles: { 0: { halign: 'left' } },
  })

/**
 * The order must match the heads of both tables: name, one value for each lot, limit, method.
 */
const cellsOf = ({ name, values, limit, method }: PrintedIndicator) => [name, ...values, limit, method]

/**
 * Leaves the new page as the current one, so the next table lands there. The line stands 3 mm
 * above the table's start.
 */
const continued = (pdf: Pdf, orderNo: string, certDate: string) =>
  pdf
    .addPage()
    .setFont('times', 'italic')
    .setFontSize(10)
    .setTextColor(0)
    .text(`CTGH ${orderNo}, ${showDay(certDate)} (tiếp theo / continued)`, MARGIN_MM, MARGIN_MM - 3)

/**
 * Needs more than 45 mm below the table. On a page 297 mm high, a table ending at 250 still has
 * room; one ending at 255 sends the signature to a new page.
 */
function sign(pdf: Pdf, width: number, from: number) {
  const room = pdf.internal.pageSize.getHeight() - from > 45
  if (!room) pdf.addPage()
  const y = room ? from + 12 : 25
  pdf
    .setTextColor(0)
    .setFont('times', 'bold')
    .setFontSize(11)
    .text('TRƯỞNG PHÒNG QUẢN LÝ CHẤT LƯỢNG', width - 60, y, { align: 'center' })
  pdf.setFont('times', 'italic').text('Head of Quality Department', width - 60, y + 5, { align: 'center' })
}

/** For certificates from before they kept what they say: with the results as they are now. */
async function printedNow(
  row: Row,
  kind: 'SVR' | 'Latex',
  stored: ShippingOrder | undefined,
): Promise<PrintedCertificate | undefined> {
  // Without its order the paper can't be rebuilt; the caller turns this into the message.
  if (!stored) return undefined
  // The lots kept in the book line go before those of the order, which may have been changed
  // since.
  const order = { ...stored, selectedLots: row.selectedLots ?? stored.selectedLots }
  if (kind === 'Latex') {
    const own = await latexLotsOfOrder(order)
    const rows = latexRows(own, getLatexSpecs(order.grade))
    return printedCertificate(row, order, { standard: LATEX_STANDARD, columns: own.map(({ lot }) => lot), rows })
  }
  // Columns and rows both come from `own`, in one order, so each value stands under its own lot.
  const own = await lotsOfOrder(order)
  const rows = certificateRows(own, getActiveSpecs((row as SvrCertificate).svrType || order.grade))
  return printedCertificate(row, order, {
    standard: standardLabels[activeStandard()],
    columns: own.map(overColumn),
    rows,
  })
}

export async function printCertificate(row: Row, kind: 'SVR' | 'Latex') {
  // Read even when the paper is kept in `row.printed`, because the warning below compares the
  // order with its certificate. A kept paper prints without an order too, then without a warning.
  const order = await orderOf(row.shippingOrderId)
  const printed = row.printed ?? (await printedNow(row, kind, order))
  if (!printed) return showToast('Không tìm thấy chỉ thị giao hàng của chứng chỉ này', 'error')
  // The paper says what it said; whoever hands it over hears what the laboratory knows by now.
  const text = order ? offCertificate(order).join('\n') : ''
  // Asked before anything is drawn; a refusal ends here and no file is saved.
  if (text && !(await ask({ title: 'Vẫn in chứng chỉ này?', text, yes: 'In' }))) return undefined
  const { pdf, width, top } = await page(row, printed)
  const [most, draw] = kind === 'Latex' ? ([MOST_LATEX_LOTS, latexTable] as const) : ([MOST_LOTS, rubberTable] as const)
  let end = top
  // Thirty rubber lots make three tables, from 0, 12 and 24. Without any columns the loop still
  // runs once, so that the indicators and limits are printed.
  for (let from = 0; from < (printed.columns.length || 1); from += most) {
    if (from) continued(pdf, printed.orderNo, row.certDate)
    // Heads and values are cut by the same bounds; cutting only one of them would put results
    // under another lot.
    const shown = <Value>(all: readonly Value[]) => all.slice(from, from + most)
    const rows = printed.rows.map((one) => ({ ...one, values: shown(one.values) }))
    // Waited for one by one, as all tables draw on the current page. The last `end` tells `sign`
    // where the free space begins.
    end = await draw(pdf, { columns: shown(printed.columns), rows }, from ? MARGIN_MM : top)
  }
  sign(pdf, width, end)
  pdf.save(`Chung-chi_${printed.orderNo}_${row.certDate}.pdf`)
}

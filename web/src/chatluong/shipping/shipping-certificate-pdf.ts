// The quality certificate as a PDF: a column for each lot, a row for each indicator.
import type { CellHookData } from 'jspdf-autotable'
import { showToast } from '#components/toast'
import type { LatexCertificate, ShippingOrder, SvrCertificate } from '#records/quality-shipping'
import { certificateRows } from '#src/chatluong/shipping/core/certificate'
import type { SvrLot } from '#src/chatluong/verdicts/core/evaluate'
import { namesOf } from '#src/chatluong/terms/core/lot-identity'
import { department } from '#src/chatluong/frame/paper'
import { methodOf } from '#src/chatluong/terms/core/methods'
import { standardLabels } from '#src/chatluong/verdicts/core/standards-rules'
import { activeStandard, getActiveSpecs, getLatexSpecs } from '#src/chatluong/verdicts/standards'
import { showDay } from '#utils/dates'
import { round } from '#utils/numbers'
import { newPdf, pdfTable } from '#utils/pdf'
import { settings } from '#utils/settings'
import { latexLotsOfOrder, lotsOfOrder, orderOf } from './shipping-summary'

const SIDE = 15

async function page(order: ShippingOrder, row: SvrCertificate | LatexCertificate) {
  const wide = order.productType !== 'Latex' && order.selectedLots.length > 6
  const pdf = await newPdf({ orientation: wide ? 'landscape' : 'portrait' })
  const width = pdf.internal.pageSize.getWidth()
  const line = (
    text: string,
    y: number,
    size: number,
    style = 'normal',
    x = width / 2,
    align: 'center' | 'left' = 'center',
  ) => pdf.setFont('times', style).setFontSize(size).text(text, x, y, { align })
  line(settings.companyName.toUpperCase(), 16, 11, 'bold', SIDE, 'left')
  line(department, 21, 10, 'normal', SIDE, 'left')
  line('CHỨNG CHỈ CHẤT LƯỢNG', 33, 16, 'bold')
  line('QUALITY CERTIFICATE', 39, 12, 'italic')
  // As it was issued, also when the instruction was changed since.
  const latex = 'productType' in row
  const product = (latex ? row.productType : row.svrType) || order.productType
  const contract = latex ? row.contractRef : order.contract
  const { lotNamePallet, lotNameLoose } = latex ? order : row
  const named = [lotNamePallet, lotNameLoose].filter(Boolean).join('; ') || namesOf(order.selectedLots).join(', ')
  const names = named.replace(/(^|[,;]\s*)lô\s+/gi, '$1') // "Lots" stands in front of them, in both languages
  line(`Số / No: ${(latex ? row.certNo : order.certNo) || '…'}    Ngày / Date: ${showDay(row.certDate)}`, 46, 11)
  const standard = latex ? 'TCCS 114' : standardLabels[activeStandard()]
  const facts = [
    `Khách hàng / Customer: ${row.customer}`,
    `Chỉ thị giao hàng / Delivery order: ${order.orderNo}${contract ? `    Hợp đồng / Contract: ${contract}` : ''}`,
    `Sản phẩm / Product: ${product}    Số lượng / Quantity: ${row.quantity} MT    Tiêu chuẩn / Standard: ${standard}`,
    `Lô hàng / Lots: ${names}${latex && row.lotNM ? `    Lô nhà máy / Factory lots: ${row.lotNM}` : ''}`,
  ].flatMap((text) => pdf.setFontSize(11).splitTextToSize(text, width - 2 * SIDE) as string[])
  for (const [at, text] of facts.entries()) line(text, 55 + at * 5.5, 11, 'normal', SIDE, 'left')
  return { pdf, width, top: 55 + facts.length * 5.5 + 2 }
}

type Pdf = Awaited<ReturnType<typeof newPdf>>

/** "Mean" over "Min-Max", or the unit, at the right end of the first column. */
function beside(pdf: Pdf, texts: readonly string[], { cell }: CellHookData) {
  const right = cell.x + cell.width - 1
  const middle = cell.y + cell.height / 2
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

async function lotTable(pdf: Pdf, own: readonly SvrLot[], grade: string, startY: number) {
  const rows = certificateRows(own, getActiveSpecs(grade))
  const red = { lineColor: [200, 0, 0] as [number, number, number], lineWidth: 0.4 }
  return pdfTable(pdf, {
    startY,
    margin: { left: SIDE, right: SIDE },
    head: [
      [
        { content: 'Chỉ tiêu\nProperties', rowSpan: 2 },
        { content: 'Kết quả theo lô / Results by lot', colSpan: own.length || 1 },
        { content: 'Giới hạn\nLimits', rowSpan: 2, styles: { fontSize: 7 } },
        { content: 'Phương pháp\nTest method', rowSpan: 2 },
      ],
      own.map(({ lot, nm }) => [lot, nm].filter(Boolean).join('\n')),
    ],
    body: rows.map(({ cells }) => cells),
    styles: { fontSize: 8.5, halign: 'center', valign: 'middle' },
    columnStyles: { 0: { halign: 'left', cellWidth: 52 } },
    didParseCell({ column, cell }) {
      if (column.index > 0 && column.index <= own.length) Object.assign(cell.styles, red)
    },
    didDrawCell(hook) {
      const texts = hook.section === 'body' && hook.column.index === 0 && rows[hook.row.index]?.beside
      if (texts && texts.length) beside(pdf, texts, hook)
    },
  })
}

const continued = (pdf: Pdf, order: ShippingOrder, { certDate }: Pick<SvrCertificate, 'certDate'>) =>
  pdf
    .addPage()
    .setFont('times', 'italic')
    .setFontSize(10)
    .setTextColor(0)
    .text(`CTGH ${order.orderNo}, ${showDay(certDate)} (tiếp theo / continued)`, SIDE, SIDE - 3)

async function svr(order: ShippingOrder, row: SvrCertificate) {
  const { pdf, width, top } = await page(order, row)
  const own = await lotsOfOrder(order)
  let end = top
  for (let from = 0; from < (own.length || 1); from += MOST_LOTS) {
    if (from) continued(pdf, order, row)
    end = await lotTable(pdf, own.slice(from, from + MOST_LOTS), row.svrType || order.grade, from ? SIDE : top)
  }
  sign(pdf, width, end)
  return pdf
}

async function latex(order: ShippingOrder, row: LatexCertificate) {
  const own = await latexLotsOfOrder(order)
  const { pdf, width, top } = await page(order, row)
  const specs = getLatexSpecs(order.grade)
  const limit = (text: string, value: number | null | undefined) => (value ? `${value} ${text}` : '')
  const alkalinity = limit('min', specs.alkalinityMin) || limit('max', specs.alkalinityMax)
  // With the decimals of each method.
  const lines = [
    ['Total solids content (TSC), %', 'tsc', 2, limit('min', specs.tscMin), 'TSC'],
    ['Dry rubber content (DRC), %', 'drc', 2, limit('min', specs.drcMin), 'DRC'],
    ['Alkalinity (NH3), %', 'nh3', 2, alkalinity, 'NH3'],
    ['Volatile fatty acid number', 'vfa', 3, '', 'VFA'],
    ['KOH number', 'koh', 2, limit('max', specs.kohMax), 'KOH'],
    ['Mechanical stability, s', 'mst', 0, limit('min', specs.mstMin), 'MST'],
    ['Viscosity, cP', 'viscosity', 0, '', 'Viscosity'],
  ] as const
  let end = top
  for (let from = 0; from < (own.length || 1); from += MOST_LATEX_LOTS) {
    const columns = own.slice(from, from + MOST_LATEX_LOTS)
    if (from) continued(pdf, order, row)
    end = await pdfTable(pdf, {
      startY: from ? SIDE : top,
      margin: { left: SIDE, right: SIDE },
      head: [
        ['Chỉ tiêu / Properties', ...columns.map(({ lot }) => lot), 'Giới hạn / Limits', 'Phương pháp / Test method'],
      ],
      body: lines.map(([name, key, decimals, bound, method]) => [
        name,
        ...columns.map(({ [key]: value }) => (value === undefined ? '-' : round(value, decimals).toFixed(decimals))),
        bound,
        methodOf(method),
      ]),
      styles: { fontSize: 9, halign: 'center', valign: 'middle' },
      columnStyles: { 0: { halign: 'left' } },
    })
  }
  sign(pdf, width, end)
  return pdf
}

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

export async function printCertificate(row: SvrCertificate | LatexCertificate, kind: 'SVR' | 'Latex') {
  const stored = await orderOf(row.shippingOrderId)
  if (!stored) return showToast('Không tìm thấy chỉ thị giao hàng của chứng chỉ này', 'error')
  const order = { ...stored, selectedLots: row.selectedLots ?? stored.selectedLots }
  const pdf = kind === 'Latex' ? await latex(order, row as LatexCertificate) : await svr(order, row as SvrCertificate)
  pdf.save(`Chung-chi_${order.orderNo}_${row.certDate}.pdf`)
}

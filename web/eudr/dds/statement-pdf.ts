// The statement on paper, in English for the authorities of the EU.
import type { jsPDF } from 'jspdf'
import type { Order } from '#records/orders'
import { type Article9, type Statement, statementStatus } from '#records/statements'
import { EudrCompliance } from '#eudr/compliance'
import { countryInEnglish } from '#eudr/dds/core/statement'
import { SIGNATURE_BOX } from '#eudr/sign'
import type { SourcePlot } from '#eudr/plots/source-plots'
import { dayOf, today } from '#utils/dates'
import { centroid, type MultiPolygon, outlineParts } from '#utils/map/geo'
import { newPdf, pdfTable } from '#utils/papers/pdf'
import { plainLetters } from '#utils/text'

export interface SignAssets {
  /** Data addresses; '' leaves room for a hand and a real stamp. */
  sigImg: string
  stampImg: string
  signerName: string
}
export const noAssets: SignAssets = { sigImg: '', stampImg: '', signerName: '' }

export interface ContainerQr {
  code: string
  qr: string
}
export interface PaperInput {
  statement: Statement
  order?: Order
  find: (code: string) => SourcePlot | undefined
  codes: readonly ContainerQr[]
  assets: SignAssets
}

const LEFT = 14 // mm, like all measures here
const WIDTH = 182
const TOP = 18
const MM_PER_POINT = 25.4 / 72

type Colour = [number, number, number]
const colours = {
  band: [22, 101, 52],
  label: [100, 116, 139],
  text: [15, 23, 42],
  line: [203, 213, 225],
  amber: [217, 119, 6],
  blue: [59, 130, 246],
  green: [22, 163, 74],
  red: [220, 38, 38],
} satisfies Record<string, Colour>

const statusNames: Record<keyof typeof statementStatus, string> = {
  draft: 'Draft',
  submitted: 'Submitted',
  approved: 'Approved',
  rejected: 'Rejected',
}
const requirements: Record<keyof Article9, string> = {
  geoLocation: 'Geolocation of all plots of land',
  operator: 'Operator and EORI number',
  commodity: 'Commodity and HS code',
  quantity: 'Quantity (net mass)',
  country: 'Country of production',
  buyer: 'Buyer of the goods',
  deforestationFree: 'Deforestation-free',
}

/** The built-in font knows Western letters only. */
const text = (value: unknown) => plainLetters(value).replace(/[^\n\u0020-\u00ff–—‘’“”•…€]/g, '?')
const number = (value: unknown, decimals = 0) =>
  Number(value || 0).toLocaleString('en-US', { minimumFractionDigits: decimals, maximumFractionDigits: decimals })

/** Writes from top to bottom, and goes on a new page when one is full. */
class Paper {
  private y = TOP
  private sections = 0
  constructor(readonly pdf: jsPDF) {}

  private get height() {
    return this.pdf.internal.pageSize.getHeight()
  }
  private turn() {
    this.pdf.addPage()
    this.y = TOP
  }
  /** So much room, here or on a new page; gives where it begins. */
  room(height: number) {
    if (this.y + height > this.height - 16) this.turn()
    const from = this.y
    this.y += height
    return from
  }
  font(style: 'normal' | 'bold', size: number, colour: Colour) {
    this.pdf
      .setFont('helvetica', style)
      .setFontSize(size)
      .setTextColor(...colour)
  }

  title(title: string, line: string) {
    this.font('bold', 16, colours.text)
    this.pdf.text(title, LEFT, this.y + 2)
    this.font('normal', 9, colours.label)
    this.pdf.text(text(line), LEFT, this.y + 8)
    this.y += 8
  }
  section(title: string) {
    this.y += 5
    if (this.y > this.height - 22) this.turn()
    this.pdf.setFillColor(...colours.band).roundedRect(LEFT, this.y, WIDTH, 8.4, 1.5, 1.5, 'F')
    this.font('bold', 10.5, [255, 255, 255])
    this.pdf.text(`${++this.sections}.  ${title}`, LEFT + 3, this.y + 5.7)
    this.y += 14
  }
  row(label: string, value: unknown) {
    if (this.y > this.height - 16) this.turn()
    this.font('bold', 9, colours.label)
    this.pdf.text(label, LEFT + 2, this.y)
    this.font('normal', 9, colours.text)
    const lines = this.pdf.splitTextToSize(text(value) || '-', WIDTH - 58) as string[]
    for (const line of lines) {
      if (this.y > this.height - 16) this.turn() // a long text
      this.pdf.text(line, LEFT + 58, this.y)
      this.y += 5.2
    }
    if (lines.length === 1) this.y += 1
  }
  async table(head: string[], body: string[][], colour?: (column: number, value: string) => Colour | undefined) {
    this.y = await pdfTable(this.pdf, {
      startY: this.y - 4,
      margin: { left: LEFT, right: LEFT, top: TOP, bottom: 16 },
      head: [head],
      body,
      styles: { font: 'helvetica', fontSize: 8, cellPadding: 1.2, lineColor: colours.line },
      headStyles: { lineColor: colours.line },
      didParseCell({ section, column, cell }) {
        const own = section === 'body' && colour?.(column.index, cell.text.join(' '))
        if (own) Object.assign(cell.styles, { textColor: own, fontStyle: 'bold' })
      },
    })
    this.y += 6
  }
  /** Moves to a place on this page, or on the next one when it is written already. */
  at(y: number) {
    if (this.y > y) this.turn()
    this.y = y
  }
}

function picture(pdf: jsPDF, data: string, box: { x: number; y: number; width: number; height: number }) {
  if (!data) return
  try {
    const { width, height } = pdf.getImageProperties(data)
    const scale = Math.min(box.width / width, box.height / height)
    const [w, h] = [width * scale, height * scale]
    pdf.addImage(data, box.x + (box.width - w) / 2, box.y + (box.height - h) / 2, w, h)
  } catch (error) {
    console.warn('[DDS] ảnh không dùng được:', error) // room for a hand
  }
}

const answers = { compliant: 'YES', non_compliant: 'NO', pending: 'TO VERIFY' }

export async function buildPdf({ statement, order, find, codes, assets }: PaperInput): Promise<jsPDF> {
  const pdf = await newPdf({ putOnlyUsedFonts: true })
  const paper = new Paper(pdf)
  const { code = '', status = 'draft', plotCodes = [], riskStats = {}, checklist = {} } = statement
  pdf.setProperties({ title: `Due Diligence Statement ${code}` })
  // What was filed bears its own day, whenever it is printed.
  const day =
    (status !== 'draft' && dayOf(statement.submittedAt ?? statement.signedAt ?? statement.createdAt)) || today()
  paper.title('DUE DILIGENCE STATEMENT', `Regulation (EU) 2023/1115 · ${code} · ${day}`)

  paper.section('OPERATOR')
  paper.row('Operator', statement.operatorName)
  paper.row('EORI number', statement.eori)
  paper.row('Processed for', statement.tollPartnerName || 'Own production')

  paper.section('PRODUCT')
  paper.row('Commodity', statement.commodity || 'Natural Rubber')
  paper.row('HS code', statement.hsCode)
  paper.row('Country of production', countryInEnglish(statement.prodCountry || statement.country))
  paper.row('Net mass', `${number(statement.netMassKg)} kg`)

  paper.section('SHIPMENT')
  paper.row('Contract', statement.orderCode || order?.orderCode)
  paper.row('Buyer', [order?.buyerName, countryInEnglish(order?.buyerCountry)].filter(Boolean).join(', '))
  paper.row('Buyer EORI', order?.buyerEori)
  paper.row('Delivery instruction', statement.diId ? statement.diCode : 'Whole contract')
  paper.row('Delivery date', statement.deliveryDate)
  paper.row('Containers', codes.map((container) => container.code).join(', '))

  paper.section('EU INFORMATION SYSTEM')
  paper.row('Status', statusNames[status] ?? status)
  paper.row('Reference number', statement.euReferenceNumber)
  paper.row('Verification number', statement.euVerificationNumber)

  paper.section('RISK ASSESSMENT (ARTICLES 9 AND 10)')
  paper.row('Risk level', EudrCompliance.riskLabel(statement.riskLevel, 'en'))
  paper.row(
    'Plots of land',
    `${plotCodes.length}: ${riskStats.compliant ?? 0} compliant, ${riskStats.non_compliant ?? 0} non-compliant, ${riskStats.pending ?? 0} to verify`,
  )
  for (const [key, label] of Object.entries(requirements))
    if (checklist[key as keyof Article9] !== undefined || key === 'geoLocation')
      paper.row(label, checklist[key as keyof Article9] ? 'Yes' : 'No')
  paper.row('Risk mitigation measures', statement.mitigationMeasures)

  const plots = plotCodes.map((plot) => ({ plot, found: find(plot) }))
  const shape = (found?: SourcePlot) =>
    !found?.outlines.length ? 'None' : found.outlines.flatMap(outlineParts).length > 1 ? 'MultiPolygon' : 'Polygon'
  paper.section('PLOTS OF LAND')
  await paper.table(
    ['No.', 'Geometry', 'Plot', 'Farm / team', 'Area (ha)', 'Planted', 'Certificate', 'Compliant'],
    plots.map(({ plot, found }, at) => [
      `${at + 1}`,
      shape(found),
      text(found?.code ?? plot),
      text(found?.team) || '-',
      found?.area ? number(found.area, 2) : '-',
      `${found?.year || '-'}`,
      text(found?.certificate) || '-',
      answers[found?.status ?? 'pending'],
    ]),
    (column, value) =>
      column === 1
        ? value === 'Polygon'
          ? colours.amber
          : colours.blue
        : column === 7
          ? value === 'YES'
            ? colours.green
            : value === 'NO'
              ? colours.red
              : colours.amber
          : undefined,
  )

  paper.section('GEOLOCATION OF THE PLOTS (WGS 84)')
  await paper.table(
    ['No.', 'Plot', 'Latitude', 'Longitude', 'Polygons', 'Corner points'],
    plots.map(({ plot, found }, at) => {
      const coordinates = found?.outlines.flatMap(outlineParts) ?? []
      const centre = centroid({ type: 'MultiPolygon', coordinates } satisfies MultiPolygon)
      return [
        `${at + 1}`,
        text(found?.code ?? plot),
        centre ? centre.lat.toFixed(6) : 'NOT AVAILABLE',
        centre ? centre.lng.toFixed(6) : '',
        `${coordinates.length || ''}`,
        `${coordinates.flat(2).length || ''}`,
      ]
    }),
    (column, value) => (column === 2 && value === 'NOT AVAILABLE' ? colours.red : undefined),
  )
  paper.row('Complete outlines', `GeoJSON file ${code}.geojson`)

  if (codes.length) {
    paper.section('CONTAINERS - SCAN TO TRACE')
    const across = 5
    for (let from = 0; from < codes.length; from += across) {
      const y = paper.room(40)
      for (const [at, container] of codes.slice(from, from + across).entries()) {
        const x = LEFT + at * (WIDTH / across)
        picture(pdf, container.qr, { x, y: y - 3, width: WIDTH / across, height: 31 })
        paper.font('bold', 8, colours.text)
        pdf.text(text(container.code), x + WIDTH / across / 2, y + 31, { align: 'center' })
      }
    }
  }
  signature(paper, assets)

  const pages = pdf.getNumberOfPages()
  for (let page = 1; page <= pages; page++) {
    pdf.setPage(page)
    paper.font('normal', 8, colours.label)
    pdf.text(`${text(code)}  ·  page ${page} of ${pages}`, LEFT + WIDTH, 290, { align: 'right' })
  }
  return pdf
}

/** At the foot of the last page, where the signing service puts its signature too. */
function signature(paper: Paper, { sigImg, stampImg, signerName }: SignAssets) {
  const { pdf } = paper
  const [x, y, width, height] = [SIGNATURE_BOX.x, SIGNATURE_BOX.y, SIGNATURE_BOX.width, SIGNATURE_BOX.height].map(
    (points) => points * MM_PER_POINT,
  ) as [number, number, number, number]
  paper.at(y - 14)
  paper.font('normal', 9, colours.text)
  const declaration =
    'The operator declares that due diligence was carried out in accordance with Regulation (EU) 2023/1115.'
  pdf.text(pdf.splitTextToSize(declaration, x - LEFT - 10) as string[], LEFT, y - 8)
  paper.font('bold', 9, colours.text)
  pdf.text('AUTHORISED SIGNATURE AND STAMP', x + width / 2, y - 3, { align: 'center' })
  pdf.setDrawColor(...colours.line).rect(x - 6, y - 8, width + 12, height + 16)
  picture(pdf, stampImg, { x: x - 4, y: y - 2, width: height + 4, height: height + 4 })
  picture(pdf, sigImg, { x, y, width, height })
  if (!signerName) return
  pdf
    .setFont('times', 'bold')
    .setFontSize(10)
    .setTextColor(...colours.text) // the name with all its letters
  pdf.text(signerName, x + width / 2, y + height + 5, { align: 'center' })
}

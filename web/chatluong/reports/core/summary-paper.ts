// The report on many lots as a PDF, with places for two signatures. Quality reports are this document too. Pages and the
// server draw it alike.
import type { jsPDF } from 'jspdf'
import type { RowInput } from 'jspdf-autotable'
import type { GradeSpec } from '#records/laboratory-standards'
import type { SignAnchor } from '#records/quality-reports'
import { isDay, showDay, showDayTime, showShortDay } from '#utils/dates'
import { newPdf, pdfTable } from '#utils/papers/pdf'
import { settings } from '#utils/settings'
import { department } from '#chatluong/terms/core/constants'
import { figureGroups, reportFigures, figureTitles, type JudgedLot } from './summary-report'

/**
 * Draws judged lots as a landscape PDF table with two signature places below it, and reports where
 * those places are. Headings, column widths and rows come from the same figure groups, so all
 * three must be built with the same `wide`. The page is filled downwards: each step starts at the
 * height where the one before ended, and the last rows are held back to stay with the signatures.
 * Page numbers are written at the end, when the number of pages is known.
 */
export interface SummaryPaper {
  lots: readonly JudgedLot[]
  /** The limits of a grade. */
  specOf: (grade: string) => GradeSpec
  /** As the standard is called. */
  standard: string
  dateFrom: string
  dateTo: string
  /** "TOÀN CÔNG TY" */
  factoryLabel?: string
  filterText?: string
  /** What the dates are. */
  dateLabel?: string
  /** With the columns that only the screen has otherwise. */
  wide?: boolean
  /** Drawn up by the system and approved by this person, without signatures. `at`: ISO time. */
  approved?: { by: string; at: string }
}

const MARGIN_MM = 8
/** Signatures are stamped at the upper edge of every page, right of its middle, and the lower edge stays as free. */
const LOWER_MARGIN_MM = 20
const BOX = { width: 70, height: 24 }
/** What they take below the table. */
const SIGNATURES_MM = 14 + BOX.height

const red = [190, 20, 20] as [number, number, number]
/**
 * The colour follows the wording of the verdict, so a change in `inWords` can change it. A wording
 * that fits no case is green, as "SVR 10 (A)" is.
 */
const colourOf = (verdict: string): [number, number, number] =>
  verdict.startsWith('Rớt')
    ? red
    : verdict.endsWith('(B)')
      ? [176, 104, 0]
      : verdict.startsWith('Chờ')
        ? [110, 110, 110]
        : [20, 102, 58]

/**
 * Three rows of headings over the same columns as the body: 4 before the figures and 2 after them,
 * so 28 in the narrow layout with its 22 figures. The second row holds units only, because the
 * cells around them reach down from the first.
 */
function headOf(wide: boolean, dateLabel: string): RowInput[] {
  const groups = figureGroups(wide)
  const high = (content: string) => ({ content, rowSpan: 3 })
  return [
    [
      high(dateLabel.replace(' ', '\n')),
      { content: 'SỐ LÔ', colSpan: 2, rowSpan: 2 },
      high('HẠNG\nDỰ KIẾN'),
      ...groups.map(({ title, columns }) => ({ content: title, colSpan: columns.length })),
      high('ĐẠT\nHẠNG'),
      high('TÌNH\nTRẠNG'),
    ],
    groups.map(({ unit, columns }) => ({ content: unit, colSpan: columns.length })),
    ['P.KN', 'NM', ...groups.flatMap(({ columns }) => columns.map(({ figure }) => figureTitles[figure]))],
  ]
}

const bodyOf = ({ lots, specOf, wide = false }: SummaryPaper) =>
  lots.map(({ lot, verdict, state }): RowInput => [
    isDay(lot.testDate) ? showShortDay(lot.testDate) : lot.testDate,
    lot.lot,
    lot.nm,
    lot.grade,
    ...reportFigures(lot, specOf(lot.grade), wide).map(({ text, bad, column }) => ({
      content: text,
      styles: { ...(column.judged && { fontStyle: 'bold' as const }), ...(bad && { textColor: red }) },
    })),
    { content: verdict, styles: { fontStyle: 'bold' as const, textColor: colourOf(verdict) } },
    state,
  ])

/** Day, numbers and grade; the figures share what is left by verdict and state. */
function widthsOf(wide: boolean, width: number) {
  // Widths in the order of the body's cells. On a page 297 mm wide, 281 remain between the
  // margins; the narrow layout gives 100 to its fixed columns, and each of the 22 figures gets 181
  // / 22, about 8.2.
  const names = wide ? [10, 9, 10, 17] : [12, 10, 12, 19]
  const ends = wide ? [19, 22] : [22, 25]
  const count = figureGroups(wide).flatMap(({ columns }) => columns).length
  const rest = width - [...names, ...ends].reduce((sum, one) => sum + one, 0)
  const all = [...names, ...Array.from({ length: count }, () => rest / count), ...ends]
  return Object.fromEntries(all.map((cellWidth, at) => [at, { cellWidth }]))
}

function signatures(pdf: jsPDF, below: number, approved: SummaryPaper['approved']): SignAnchor[] {
  const [width, height] = [pdf.internal.pageSize.getWidth(), pdf.internal.pageSize.getHeight()]
  // Titles stand 7 mm below the table and the boxes 7 mm below the titles; with 24 mm of box that
  // makes the 38 mm of `SIGNATURES_MM`. If one of these distances changes, the sum must follow, or
  // a box can run into the lower margin.
  let y = below + 7
  if (below + SIGNATURES_MM > height - LOWER_MARGIN_MM) {
    pdf.addPage()
    y = LOWER_MARGIN_MM + 4
  }
  // Read after a possible new page, so that the anchors name the page on which the titles are
  // drawn.
  const page = pdf.getNumberOfPages()
  const places = [
    ['TKKL', 'NGƯỜI LẬP BÁO CÁO', width / 4],
    ['TPKN', 'PHỤ TRÁCH PHÒNG KIỂM NGHIỆM', (width * 3) / 4],
  ] as const
  const unsigned = approved && {
    TKKL: 'Hệ thống tự lập',
    TPKN: `Đã duyệt trên hệ thống lúc ${showDayTime(approved.at)}\n${approved.by}`,
  }
  return places.map(([role, title, middle]) => {
    pdf.setFont('times', 'bold').setFontSize(10).text(title, middle, y, { align: 'center' })
    pdf
      .setFont('times', 'italic')
      .setFontSize(9)
      .text(unsigned?.[role] ?? '(Ký, ghi rõ họ tên)', middle, y + 4.5, { align: 'center' })
    return { role, page, x: middle - BOX.width / 2, y: y + 7, ...BOX }
  })
}

/** The document, and where its last page is signed. */
export async function drawSummary(paper: SummaryPaper): Promise<{ pdf: jsPDF; signAnchors: SignAnchor[] }> {
  const { dateFrom, dateTo, factoryLabel, filterText, standard, dateLabel = 'NGÀY SX', wide = false } = paper
  const pdf = await newPdf({ orientation: 'landscape' })
  const [width, height] = [pdf.internal.pageSize.getWidth(), pdf.internal.pageSize.getHeight()]
  // Text is set left only if `x` is exactly the margin; at any other `x` it is centred.
  const write = (text: string, y: number, size: number, bold: boolean, x = width / 2) =>
    pdf
      .setFont('times', bold ? 'bold' : 'normal')
      .setFontSize(size)
      .text(text, x, y, { align: x === MARGIN_MM ? 'left' : 'center' })
  write(settings.companyName.toUpperCase(), 10, 10, false, MARGIN_MM)
  write(department, 15, 10, true, MARGIN_MM)
  write('BÁO CÁO TỔNG HỢP KẾT QUẢ KIỂM NGHIỆM CAO SU SVR', 26, 14, true)
  const period = dateFrom === dateTo ? showDay(dateFrom) : `${showDay(dateFrom)} – ${showDay(dateTo)}`
  const about = [factoryLabel, `${dateLabel}: ${period}`, `Tiêu chuẩn: ${standard}`]
  write(about.filter(Boolean).join('   ·   '), 32, 10.5, false)
  // Lines are split in the font set last, at 10.5 points, and drawn at 10, so they stay between
  // the margins.
  const filters: string[] = filterText ? pdf.splitTextToSize(filterText, width - 2 * MARGIN_MM) : []
  for (const [line, text] of filters.entries()) write(text, 37 + line * 4.5, 10, false)
  const rows = bodyOf(paper)
  const table = (body: RowInput[], startY: number, headed: boolean) =>
    pdfTable(pdf, {
      startY,
      margin: { top: LOWER_MARGIN_MM, bottom: LOWER_MARGIN_MM, left: MARGIN_MM, right: MARGIN_MM },
      head: headOf(wide, dateLabel),
      showHead: headed ? 'everyPage' : 'never',
      body,
      rowPageBreak: 'avoid',
      styles: {
        fontSize: wide ? 6.5 : 7.5,
        halign: 'center',
        valign: 'middle',
        cellPadding: { horizontal: 0.4, vertical: 0.9 },
      },
      headStyles: { fontStyle: 'bold' },
      columnStyles: widthsOf(wide, width - 2 * MARGIN_MM),
      didParseCell({ section, row, cell }) {
        if (section === 'body' && row.index % 2) cell.styles.fillColor = 244
      },
    })
  // Nobody signs an empty page: the last rows go with the signatures.
  const last = rows.length > 4 ? 2 + (rows.length % 2) : 0
  // The last 2 or 3 rows are taken so that the first part has an even number: 7 rows make 4 and 3,
  // 8 make 6 and 2. The second table counts from 0 again, and the grey of every second row goes on
  // without a break.
  let end = await table(rows.slice(0, rows.length - last), 36 + filters.length * 4.5, true)
  // Without this check `slice(-0)` would return all rows and print them twice.
  if (last) {
    // Reckons 6 mm for a row. With 2 rows left on a page 210 mm high, the table must end above 140
    // mm to go on here; otherwise the rows start a new page with headings of their own.
    const fits = end + last * 6 + SIGNATURES_MM < height - LOWER_MARGIN_MM
    if (!fits) pdf.addPage()
    end = await table(rows.slice(-last), fits ? end : LOWER_MARGIN_MM, !fits)
  }
  const signAnchors = signatures(pdf, end, paper.approved)
  const pages = pdf.getNumberOfPages()
  for (let page = 1; page <= pages; page++) {
    pdf.setPage(page)
    write(`Trang ${page}/${pages}`, height - 8, 8.5, false, MARGIN_MM)
  }
  return { pdf, signAnchors }
}

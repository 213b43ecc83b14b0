// Test sheets on paper: the one in front, the day's summary, and all sheets of a production day.
import { reasonOf } from '#utils/reason'
import { showToast } from '#components/toast'
import type { TestRow } from '#records/laboratory-sheets'
import { pdfTableHead } from '#chatluong/frame/analysis-table'
import { type DateKind, gatherSheets, samplesOf } from '#chatluong/sheets/core/gathering'
import { definitionOf, indicatorsOf, type SheetKind } from '#chatluong/terms/core/indicators'
import { isPrinted, printedLots, testersOf } from '#chatluong/sheets/core/printed-sheet'
import { isMeasured } from '#chatluong/sheets/core/typing'
import { loadLibrary } from '#chatluong/frame/libraries'
import { showReportPreview } from '#chatluong/frame/preview'
import { seesIndicator } from '#chatluong/frame/rights'
import { bookThere } from './early-day'
import { printedPrepDays, readSheets, samplesFor } from './sheets'
import { activeStandard } from '#chatluong/verdicts/standards'
import { showDay } from '#utils/dates'
import { newPdf, pdfTable } from '#utils/papers/pdf'
import type { SheetDay } from './sheet-day'
import { latexDay, latexView } from './sheet-latex'
import { lotSheetPage, sheetsDocument, sheetPage } from './print-page'
import { svrDay, svrView } from './svr'

/**
 * Both views in one shape, so that an export asks for the kind once and then works the same way
 * for either.
 */
interface Screen {
  kind: SheetKind
  /** An indicator, or the summary. */
  tab: string
  by: DateKind
  date: string
  /** Only this lot is shown. */
  lot?: string | null
  day: SheetDay
}
/**
 * Whatever is not exactly 'SVR' counts as latex.
 */
const kindOf = (type: string): SheetKind => (type === 'SVR' ? 'SVR' : 'LATEX')
/**
 * The tab, date and lot are copied at the moment of the call, so an export keeps working with
 * those that were in front when it began. The day is the live object, which readAgain refreshes in
 * place.
 */
const screenOf = (type: string): Screen =>
  kindOf(type) === 'SVR' ? { kind: 'SVR', ...svrView, day: svrDay } : { kind: 'LATEX', ...latexView, day: latexDay }

/** The page may have been open since before others entered their results. */
async function readAgain(day: SheetDay) {
  await bookThere(day.kind)
  await day.refresh()
  // An incomplete day only gives a warning here, and printing goes on. The export of a whole
  // production day stops in the same case.
  if (!day.whole) showToast('Không có mạng: bản in theo số liệu trên máy này, có thể thiếu số mới.', 'warning')
}

// ---- the sheet in front

export async function exportIndicatorSheetPDF(type: string) {
  const { kind, tab, by, date, lot, day } = screenOf(type)
  await readAgain(day)
  // A tab without a sheet, such as the summary, ends the export without a message.
  const state = day.sheets[tab]
  if (!state) return
  // Asked after the refresh, so that the answer belongs to the rows that are about to be printed.
  if (day.unsaved(tab)) return showToast('Phiếu còn số liệu chưa lưu. Lưu phiếu rồi in.', 'warning')
  // The lot of a row may be a number while the chosen one is text, hence the conversion. Without a
  // chosen lot all rows stay.
  const shown = state.rows.filter((row) => !lot || String(row.lot) === lot)
  const rows = shown.filter(isPrinted)
  if (!rows.length)
    return showToast(
      shown.length ? 'Phiếu chỉ có số liệu tập luyện, không in.' : 'Phiếu chưa có lô nào để in.',
      'warning',
    )
  // A set, because a lot can have several generated rows: two of lot 9 still name it once in the
  // toast.
  const practised = new Set(shown.filter(({ generated }) => generated).map((row) => row.lot))
  if (practised.size) showToast(`Không in số liệu tập luyện của lô ${[...practised].join(', ')}.`, 'warning')
  const days = printedPrepDays(kind, by, date, lot ?? undefined)
  // Only measured rows are handed to testersOf, so a row that is still empty cannot bring a name
  // onto the paper.
  const isFilled = (row: TestRow) => isMeasured(definitionOf(kind, tab)!, row)
  const page = sheetPage({
    kind,
    indicator: tab,
    state: { ...state, testDate: date, tester: testersOf(rows.filter(isFilled), state.tester) },
    rows,
    days,
    lot: lot ?? undefined,
  })
  showReportPreview(sheetsDocument([page]))
}

// ---- the summary

type Colour = [number, number, number]
const head: Colour = [6, 182, 212]
const [green, red, amber]: Colour[] = [
  [34, 197, 94],
  [239, 68, 68],
  [245, 158, 11],
]
/**
 * The verdicts are compared whole, because 'KHÔNG ĐẠT' contains 'ĐẠT'; the grade marks are
 * searched for inside the text. The first match wins, so a text with both '(A)' and 'Rớt hạng'
 * turns green. Undefined leaves the cell in the table's own colour.
 */
const colourOf = (text: string) =>
  text === 'ĐẠT' || text.includes('(A)')
    ? green
    : text === 'KHÔNG ĐẠT' || text.includes('Rớt hạng')
      ? red
      : text.includes('(B)')
        ? amber
        : undefined

/** What a cell says; its buttons stay on the screen. */
const textOf = (cell: HTMLTableCellElement) => {
  // The buttons are taken out of a copy, so the table on the page keeps its own.
  const copy = cell.cloneNode(true) as HTMLElement
  for (const button of copy.querySelectorAll('button')) button.remove()
  return (copy.textContent ?? '').replace(/\s+/g, ' ').trim()
}

/**
 * Puts the table that is drawn on the page onto paper instead of working the results out again, so
 * the summary has to be on the screen. The cells are read as text, the colours are found again
 * from that text, and the lines for signatures follow below the table.
 */
export async function exportSummaryPDF(type: string) {
  const { kind, date, day } = screenOf(type)
  const isSvr = kind === 'SVR'
  await readAgain(day)
  // Covers all sheets of the day and not just one tab, since the summary draws on all of them.
  const unsaved = day.unsavedSheets()
  if (unsaved.length)
    return showToast(`Phiếu ${unsaved.join(', ')} còn số liệu chưa lưu. Lưu phiếu rồi xuất.`, 'warning')
  const table = document.querySelector<HTMLTableElement>(`#${isSvr ? 'svrSummary' : 'latexSummaryArea'} table`)
  // A line over the whole width says why there are no lots.
  const lines = [...(table?.tBodies[0]?.rows ?? [])].filter(({ cells }) => cells.length > 1)
  // A missing table and one that holds nothing but the full-width line end the same way.
  if (!table || !lines.length) return showToast('Chưa có dữ liệu tổng hợp', 'warning')
  const body = lines.map(({ cells }) => [...cells].map(textOf))
  const titles = pdfTableHead(table.tHead)

  // Loaded only once there is something to print, so a refused export does not fetch the library.
  await loadLibrary('pdf')
  const pdf = await newPdf({ orientation: 'landscape', format: isSvr ? 'a3' : 'a4' })
  const [width, height] = [pdf.internal.pageSize.getWidth(), pdf.internal.pageSize.getHeight()]
  const standard = activeStandard() === 'TCVN3769' ? 'TCVN 3769' : 'TCCS 112'
  const title = isSvr ? `SVR - ${standard}` : 'LATEX - TCCS 114'
  pdf.setFontSize(14).text(`TỔNG HỢP KẾT QUẢ KIỂM NGHIỆM ${title}`, width / 2, 15, { align: 'center' })
  pdf.setFontSize(10).text(`Ngày: ${showDay(date)}`, 14, 25)
  const end = await pdfTable(pdf, {
    startY: 30,
    margin: { left: 8, right: 8 },
    head: titles,
    body,
    rowPageBreak: 'avoid',
    styles: { fontSize: isSvr ? 6.5 : 9, cellPadding: 1.2, overflow: 'linebreak', halign: 'center', valign: 'middle' },
    headStyles: { fillColor: head, textColor: 255, fontStyle: 'bold' },
    // Runs for the cells of the head as well, which must keep their white text; for them the
    // colour is false. The text of a cell is a list of lines, so it is joined before it is
    // compared.
    didParseCell({ section, cell }) {
      const colour = section === 'body' && colourOf(cell.text.join(' '))
      if (colour) cell.styles.textColor = colour
    },
  })
  // The signatures stand 15 below the table and need 20 above the lower edge. On a page 210 high,
  // a table ending at 180 puts them at 195, which is over 190, so they move to a new page at 25.
  let y = end + 15
  if (y > height - 20) {
    pdf.addPage()
    y = 25
  }
  pdf.setFont('times', 'normal').setFontSize(9).setTextColor(0)
  // The second and third places are shares of the width, so the line fits both paper sizes: on a
  // page 420 wide they start at 168 and 315.
  for (const [who, x] of [
    ['Người thực hiện', 14],
    ['Người kiểm tra', width * 0.4],
    ['Trưởng phòng', width * 0.75],
  ] as const)
    pdf.text(`${who}: ............................`, x, y)
  const name = `TongHop_${type}_${date || 'nodate'}.pdf`
  pdf.save(name)
  showToast(`Đã xuất PDF tổng hợp: ${name}`, 'success')
}

// ---- all sheets of a production day

export async function exportAllIndicatorSheetsPDF(type: string, day = screenOf(type).date) {
  const kind = kindOf(type)
  if (!day) return showToast('Vui lòng chọn ngày', 'warning')
  await bookThere(kind)
  // Lots are picked by production day, whichever kind of date the screen is set to.
  const samples = samplesOf(kind, samplesFor(kind), 'sampleDate', day)
  if (!samples.length) return showToast(`Không tìm thấy mẫu nào có ngày sản xuất ${showDay(day)}`, 'warning')
  const days = new Map<string, Set<string>>()
  // Collects the test days of each lot. A lot that is in the book twice, prepared on the 12th and
  // on the 13th, gets one entry with both days. A sample without a preparation day counts under
  // the production day.
  for (const { batchPKN = '', prepDate } of samples)
    days.set(String(batchPKN), (days.get(String(batchPKN)) ?? new Set<string>()).add(prepDate || day))
  // Counts different days over all lots: with lot 9 on the 12th and 13th and lot 10 on the 12th,
  // the toast says 2.
  const count = new Set([...days.values()].flatMap((own) => [...own])).size
  showToast(`Đang tải dữ liệu ${count} ngày thử nghiệm...`, 'info')
  let sheets
  try {
    const read = await readSheets(kind, 'sampleDate', day)
    // Thrown so that it takes the same way out as a failed read. A set with sheets missing would
    // otherwise look complete on paper.
    if (!read.whole) throw new Error('không có mạng, bộ phiếu có thể thiếu. Thử lại khi có mạng.')
    // Deleted sheets go out here, before the gathered states and the printed lots are both made
    // from this list.
    sheets = read.sheets.filter(({ deletedAt }) => !deletedAt)
  } catch (error) {
    console.error('Fetch error:', error)
    return showToast(`Lỗi tải dữ liệu: ${reasonOf(error)}`, 'error')
  }
  const states = gatherSheets(kind, sheets, samplesFor(kind), 'sampleDate', day)
  // Filled while the pages are made. A lot with three indicators gives three pages but counts as
  // one lot in the last toast.
  const lots = new Set<string>()
  const pages = indicatorsOf(kind)
    .filter((indicator) => seesIndicator(kind === 'SVR' ? 'svr' : 'latex', indicator))
    .flatMap((indicator) => {
      // The lots are taken from the stored sheets themselves, together with the test days
      // collected above; the gathered state only supplies the rest of the page.
      const own = sheets.filter((sheet) => sheet.indicator === indicator)
      return printedLots(definitionOf(kind, indicator)!, own, days).map(({ lot, rows, tester }) => {
        lots.add(lot)
        // One gathered state serves all lots of an indicator, so each page gets a copy with its
        // own tester, and with the production day in the place of the test date.
        const state = { ...states[indicator], testDate: day, tester }
        const dates = printedPrepDays(kind, 'sampleDate', day, lot)
        return lotSheetPage(kind, indicator, state, rows, dates, lot)
      })
    })
  // The lots exist in the book, but none has a row to print in an indicator that this person may
  // see.
  if (!pages.length) return showToast(`Chưa có dữ liệu kết quả cho các lô của NSX ${showDay(day)}`, 'warning')
  showReportPreview(sheetsDocument(pages))
  showToast(`Đã sinh ${pages.length} phiếu cho ${lots.size} lô (NSX ${showDay(day)})`, 'success')
}

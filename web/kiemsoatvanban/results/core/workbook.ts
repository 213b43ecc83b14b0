// The analysis as sheets of a workbook.
import { convertDatesInText } from '#kiemsoatvanban/core/format'
import type { Analysis } from '#records/assessments'
import type { Cell, PlainSheet } from '#utils/papers/excel'
import { severityWord, statusWord } from './words'

/**
 * Puts findings, scores and summary on one sheet and adds a second for contradictions only if
 * there are some.
 */
export function sheetsOf(analysis: Analysis): PlainSheet[] {
  const { items, overallScore, externalScore, internalScore, summary } = analysis
  const inconsistencies = analysis.inconsistencies ?? []
  // Cells are matched to headings by position alone, so a new column must be put at the same place
  // in both. The empty row sets the scores apart from the findings.
  const rows: Cell[][] = [
    ['STT', 'Nguồn', 'Quy định', 'Điều/Khoản', 'Trạng thái', 'Chi tiết', 'Đề xuất', 'Trích dẫn từ VB'],
    ...items.map((item, at) => [
      at + 1,
      item.source === 'internal' ? 'Nội bộ' : 'Pháp luật',
      item.regulation,
      item.article,
      statusWord(item.status),
      convertDatesInText(item.detail ?? ''),
      convertDatesInText(item.suggestion ?? ''),
      item.quote,
    ]),
    [],
    ['Điểm tổng thể', overallScore ?? 'Chưa đánh giá'],
  ]
  // Compared with null and undefined rather than tested for truth, because a score of 0 must still
  // get its row.
  if (externalScore !== null && externalScore !== undefined) rows.push(['Điểm pháp luật', externalScore])
  if (internalScore !== null && internalScore !== undefined) rows.push(['Điểm nội bộ', internalScore])
  rows.push(['Tóm tắt', summary])
  const sheets: PlainSheet[] = [{ name: 'Kết quả phân tích', rows, widths: [5, 10, 30, 15, 12, 40, 40], wrap: true }]
  if (inconsistencies.length)
    sheets.push({
      name: 'Mâu thuẫn',
      widths: [30, 30, 40, 12, 40],
      wrap: true,
      rows: [
        ['VB Nội bộ', 'VB Pháp luật', 'Vấn đề', 'Mức độ', 'Đề xuất'],
        ...inconsistencies.map((one) => [
          one.internalDoc,
          one.externalDoc,
          one.issue,
          severityWord(one.severity),
          one.suggestion,
        ]),
      ],
    })
  return sheets
}

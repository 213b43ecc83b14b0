// The findings of an analysis that call for a correction, and how they are laid before the AI.
import type { Finding } from '#records/assessments'
import { timViTri } from './locate'

/** Findings of any other status stay as they are. */
export const TRANG_THAI_CAN_SUA: Record<string, string> = { fail: 'Vi phạm', warning: 'Cảnh báo', missing: 'Thiếu' }

export interface NumberedFinding {
  /** Its place among all findings, counted from 1. */
  stt: number
  item: Finding
}

export const chonDiemCanSua = (items: readonly (Finding | null | undefined)[]): NumberedFinding[] =>
  items.flatMap((item, at) =>
    item && Object.hasOwn(TRANG_THAI_CAN_SUA, item.status ?? '') ? [{ stt: at + 1, item }] : [],
  )

/** Batches of even size. Neighbours in the text come together; what has no place in it comes last. */
export function chiaLoTuChinh(text: string, findings: NumberedFinding[], most: number): NumberedFinding[][] {
  const placed = findings.map((finding) => ({
    finding,
    at: timViTri(text, finding.item.quote ?? '')?.start ?? Number.MAX_SAFE_INTEGER,
  }))
  const sorted = placed.sort((x, y) => x.at - y.at).map(({ finding }) => finding)
  const size = Math.ceil(sorted.length / Math.max(1, Math.ceil(sorted.length / most)))
  const batches: NumberedFinding[][] = []
  for (let at = 0; at < sorted.length; at += size) batches.push(sorted.slice(at, at + size))
  return batches.length ? batches : [[]]
}

export function dungDanhSachTuChinh(batch: readonly NumberedFinding[]): string {
  const line = (label: string, value: string | undefined) => (value ? `  ${label}: ${value}\n` : '')
  const list = batch.map(({ stt, item }) => {
    const { status = '', regulation = '', article, quote, detail, suggestion } = item
    return (
      `\n#${stt} [${TRANG_THAI_CAN_SUA[status] ?? status}] ${regulation}${article ? ` — ${article}` : ''}\n` +
      line('Đoạn trong văn bản', quote && `"${quote}"`) +
      line('Căn cứ / nhận xét', detail) +
      line('Đề xuất', suggestion)
    )
  })
  return `===== DANH SÁCH ĐIỂM CẦN SỬA (${batch.length} điểm) =====\n${list.join('')}\n===== HẾT DANH SÁCH =====\n`
}

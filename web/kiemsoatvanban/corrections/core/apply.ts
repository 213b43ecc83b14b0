// Places the chosen edits in a text, refuses those that collide, and gives the corrected text in pieces.
import type { Edit } from '#records/document-revisions'
import type { Choices, Verdict } from './edits'
import { sharedEnds, timViTri } from './locate'
import type { Segment } from './segments'

export interface PlacedEdit {
  sua: number
  /** The span that is removed; empty for an insertion. */
  a: number
  b: number
  e: Edit
}

/** "1.", "1.2)", "b)" … before the words: Word numbers its lists itself, and the AI adds what it saw elsewhere. */
const MARKER = /^\s*(?:\d+(?:\.\d+)*|[a-zđ])[.)]\s+/i

function place(text: string, edit: Edit) {
  const found = timViTri(text, edit.find)
  if (found || !MARKER.test(edit.find)) return { found, e: edit }
  const e = { ...edit, find: edit.find.replace(MARKER, ''), replace: edit.replace.replace(MARKER, '') }
  return { found: timViTri(text, e.find), e }
}

/** The accepted edits in text order; of two that collide the one that begins first wins, then the shorter. */
export function chotSua(text: string, edits: readonly Edit[], choices?: Choices) {
  const problems: Verdict[] = []
  const canhBao: Verdict[] = []
  const placed: PlacedEdit[] = []
  edits.forEach((edit, sua) => {
    if (choices?.[sua] === false) return
    const { found, e } = place(text, edit)
    if (!found) return problems.push({ sua, lyDo: 'Không tìm thấy đoạn gốc trong văn bản (AI chép sai nguyên văn)' })
    const { start, end, soLan } = found
    const old = text.slice(start, end)
    if (e.kind === 'replace' && old === e.replace)
      return problems.push({ sua, lyDo: 'Nội dung mới giống hệt nội dung cũ' })
    if (soLan > 1) canhBao.push({ sua, lyDo: `Đoạn gốc xuất hiện ${soLan} lần — đã sửa ở chỗ ĐẦU TIÊN, cần xem lại` })
    if (e.kind === 'insert_after') return placed.push({ sua, a: end, b: end, e })
    if (e.kind === 'delete') return placed.push({ sua, a: start, b: end, e: { ...e, replace: '' } })
    const { dau, cuoi } = sharedEnds(old, e.replace)
    const replace = e.replace.slice(dau, e.replace.length - cuoi)
    placed.push({ sua, a: start + dau, b: end - cuoi, e: { ...e, replace } })
  })
  const settled: PlacedEdit[] = []
  let reached = 0
  for (const edit of placed.sort((x, y) => x.a - y.a || x.b - y.b)) {
    if (edit.a < reached) {
      const lyDo = `Chồng lên chỗ sửa ${settled.at(-1)!.sua + 1} — bỏ chọn một trong hai`
      problems.push({ sua: edit.sua, lyDo })
      continue
    }
    settled.push(edit)
    reached = edit.b
  }
  return { chot: settled, loi: problems.sort((x, y) => x.sua - y.sua), canhBao }
}

export function apDungSua(text: string, edits: readonly Edit[], choices?: Choices) {
  const { chot, loi, canhBao } = chotSua(text, edits, choices)
  const segments: Segment[] = []
  const add = (loai: Segment['loai'], piece: string, sua: number) => {
    const last = segments.at(-1)
    if (!piece) return
    if (last?.loai === loai && last.sua === sua) last.text += piece
    else segments.push({ loai, text: piece, sua })
  }
  let at = 0
  for (const { sua, a, b, e } of chot) {
    add('giu', text.slice(at, a), -1)
    add('xoa', text.slice(a, b), sua)
    add('them', e.replace, sua)
    at = b
  }
  add('giu', text.slice(at), -1)
  return { doan: segments, daAp: chot.map(({ sua }) => sua).sort((x, y) => x - y), loi, canhBao }
}

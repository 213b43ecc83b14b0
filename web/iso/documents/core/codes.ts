// Codes of controlled documents, as TT-QL-04: kind, department, running number.
import { DOCUMENT_FIELDS, type IsoDocument } from '#records/iso-documents'
import { DOC_TYPE_PREFIX } from '#iso/constants'
import { codeIn, faultOf } from '#utils/documents/declared'

type Coded = Pick<IsoDocument, 'docCode' | 'department'>

/** "tt-kt-01 " is TT-KT-01. */
export const codeOf = (typed: unknown) => codeIn(DOCUMENT_FIELDS, 'docCode', String(typed ?? ''))

const LONGEST_CODE = 60
/** Digits: a date or a slip is no running number, after which everybody would go on. */
const LONGEST_NUMBER = 4
export const isCode = (code: string) =>
  !!code && code.length <= LONGEST_CODE && !faultOf(DOCUMENT_FIELDS, 'docCode', code)

/** The letters by which a department's codes go: those most of its documents have. */
export function departmentLetters(department: string, docs: readonly Coded[]): string {
  const counts = new Map<string, number>()
  for (const doc of docs) {
    const letters = doc.department === department && /^[A-ZĐ]+-([A-ZĐ0-9]+)-/i.exec((doc.docCode ?? '').trim())?.[1]
    if (letters) counts.set(letters.toUpperCase(), (counts.get(letters.toUpperCase()) ?? 0) + 1)
  }
  let best = ''
  for (const [letters, count] of counts) if (count > (counts.get(best) ?? 0)) best = letters
  return best
}

export interface CodeProposal {
  /** Without one the typed code stays. */
  code?: string
  hint: string
}

/** The next free code, counted over all documents, whatever their department and status. */
export function proposeCode(
  { typed = '', type = '', department = '' }: { typed?: string; type?: string; department?: string },
  docs: readonly Coded[],
): CodeProposal {
  if (!department) return { hint: 'Chọn phòng ban trước — số hiệu đặt theo từng đơn vị (TT-QL-01, Phụ lục 1).' }
  const letters = departmentLetters(department, docs)
  if (!letters)
    return {
      hint: 'Phòng này chưa có tài liệu nào nên chưa biết chữ viết tắt — xin gõ tay đủ mã, lần sau app tự nối tiếp.',
    }
  const kind =
    typed
      .split('-')[0]!
      .toUpperCase()
      .replace(/[^A-ZĐ]/g, '') ||
    DOC_TYPE_PREFIX[type] ||
    'TT'
  const start = `${kind}-${letters}`
  let highest = 0
  for (const { docCode = '' } of docs) {
    const [, before, number] = /^([^-]+-[^-]+)-(\d+)$/.exec(docCode.trim()) ?? []
    if (number && number.length <= LONGEST_NUMBER && before!.toUpperCase() === start)
      highest = Math.max(highest, Number(number))
  }
  const two = (n: number) => String(n).padStart(2, '0')
  return {
    code: `${start}-${two(highest + 1)}`,
    hint: highest
      ? `Số lớn nhất đang dùng của ${start} là ${two(highest)} → đề xuất số tiếp theo.`
      : `Chưa có tài liệu ${start} nào — bắt đầu từ 01.`,
  }
}

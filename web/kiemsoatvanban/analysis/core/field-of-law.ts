// Does a law belong to the field that the checked document is about? Keeps laws of other fields out of its analysis.
import { numberKey } from '#kiemsoatvanban/core/document-number'

export interface Candidate {
  number?: string
  title?: string
  fullText?: string
}

const words = (text: string) => new Set(text.split(' '))
/**
 * These words go before the pairs are formed, so a pair can join words that the title keeps apart.
 */
const TITLE_STOP_WORDS = words(
  'của và về các một số điều trong theo tại cho với này đã được có không từ đến ngày năm luật nghị văn bản ban hành sửa đổi bổ sung thay thế',
)
/**
 * Dropped only as single words; in a pair with a neighbour they still count.
 */
const GENERIC_WORDS = words(
  'quy định thông tư phủ bộ khoản mục chương phần tiết nội dung trường hợp quyền hạn trách nhiệm tổng công ty cổ hoạt động tổ chức liên quan nhà nước quản lý chính',
)
const PARENT_BEGINNING = 20_000

/** "CP" of 214/2025/NĐ-CP: who issued it. */
const issuer = (number: string | undefined) => /[A-ZĐ]{2,}$/.exec((number ?? '').trim().toUpperCase())?.[0]

/**
 * Pairs of neighbouring kept words, then single words of more than three letters. "Luật Đất đai"
 * loses "luật" and gives only the pair "đất đai", as both words are too short to stand alone.
 */
function topicTerms(title = '') {
  const kept = title
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\d_\s]/gu, '')
    .split(/\s+/)
    .filter((word) => word.length > 1 && !TITLE_STOP_WORDS.has(word))
  return [
    ...kept.slice(1).map((word, at) => `${kept[at]} ${word}`),
    ...kept.filter((word) => word.length > 3 && !GENERIC_WORDS.has(word)),
  ]
}

/** `upload`: the checked document in lower case. */
export function isRelatedDomain(parent: Candidate, candidate: Candidate | string, upload: string) {
  const { number, title }: Candidate = typeof candidate === 'string' ? { number: candidate } : candidate
  const by = issuer(number)
  // A shared issuer is enough, except for CP, whose decrees cover every field.
  if (by && by !== 'CP' && by === issuer(parent.number)) return true
  const terms = topicTerms(title)
  // A candidate given as a bare number has no title to judge by, so it stays.
  if (!terms.length) return true
  const found = terms.filter((term) => upload.includes(term)).length
  // One term is enough, so the count logged further down is always 0.
  if (found) return true
  const inParent = (parent.fullText ?? '').slice(0, PARENT_BEGINNING).toLowerCase()
  if (terms.some((term) => inParent.includes(term))) {
    console.info(`[phan-tich] ${numberKey(number)}: cùng lĩnh vực với ${parent.number}`)
    return true
  }
  console.info(`[phan-tich] ${number}: khác lĩnh vực – ${title!.slice(0, 40)} (${found}/${terms.length})`)
  return false
}

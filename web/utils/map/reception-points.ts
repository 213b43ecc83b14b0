// Production groups are stored as "Tổ …", as the weighing stations and the ERP name them, and shown as reception points.
import { publish } from '#utils/modules'

/** The wording, for all applications. */
export const NHAN_DTN = {
  don: 'Điểm tiếp nhận',
  donThuong: 'điểm tiếp nhận',
  nhieu: 'Các điểm tiếp nhận',
  truong: 'Phụ trách điểm',
  truongThuong: 'phụ trách điểm',
}

/** Of Vietnamese: for the letters of all languages a phone would read tables of them first. */
const LETTER = String.raw`A-Za-z\u00c0-\u024f\u0300-\u036f\u1e00-\u1eff`
const END = `(?![${LETTER}])`
const SUFFIX = String.raw`\s*(?:SX|sx|Sx|sản\s*xuất|San\s*xuat)${END}`
const GROUP = new RegExp(`(^|[^${LETTER}])([tT][ổỔ])${END}(?:${SUFFIX})?`, 'gu')
/** Supervision, leaders, organisation, deputies, guards, mechanics … are no production groups, however they are written. */
const OTHER = /^\s*(?:giám|trưởng|chức|hợp|phó|viên|bảo\s*vệ|kỹ|kiểm|kho|lái|xe|cơ|vận)/iu

const shown = new Map<string, string>()
const MAX_KEPT = 500
/** The stored name of a production group as it is shown: "Tổ SX 4_Quenby" → "Điểm tiếp nhận 4_Quenby". */
export function pointLabel(stored: unknown): string {
  const text = String(stored ?? '')
  const known = shown.get(text)
  if (known !== undefined) return known
  if (shown.size > MAX_KEPT) shown.clear() // lists ask for the same few at each row; longer texts hold some, too
  const name = worded(text)
  shown.set(text, name)
  return name
}
const worded = (stored: string) =>
  stored.replace(GROUP, (found, before: string, word: string, at: number, text: string) => {
    if (OTHER.test(text.slice(at + found.length))) return found
    const capital = word.startsWith('T') || (at === 0 && !before)
    return before + (capital ? NHAN_DTN.don : NHAN_DTN.donThuong)
  })

publish({ tenDiemTN: pointLabel, NHAN_DTN })

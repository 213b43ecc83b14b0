// The reason in the request letter, worded by the AI: what it is told, and how its answer is taken.
import type { ProcurementPackage } from '#records/procurement'

/** Leads into the request letter's list. `lyDoPhatSinh` takes it off again. */
const CUOI = 'với các nội dung cụ thể như sau:'

export interface WordingWish {
  /** The paragraph as it stands now. */
  banCu?: string
  /** What the person wants changed in it. */
  yeuCau?: string
}
type Worded = Pick<ProcurementPackage, 'ten_goi' | 'mo_ta' | 'dia_diem' | 'items'>

const oneLine = (value: unknown) => (typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : '')
const namesOf = ({ items }: Pick<ProcurementPackage, 'items'>) =>
  (items ?? []).map(({ ten }) => (ten ?? '').trim()).filter(Boolean)
/**
 * Caps only the names told to the AI; `chuanHoaLoiVan` checks numbers against all of them. With 30
 * goods, 25 are listed and "; …" follows.
 */
const MOST_NAMES = 25

export function thongTinChoAI(
  pack: Worded,
  department: { ten?: string } | undefined,
  { banCu, yeuCau }: WordingWish,
): string {
  const names = namesOf(pack)
  const list = names.slice(0, MOST_NAMES).join('; ') + (names.length > MOST_NAMES ? '; …' : '')
  const lines = [
    `Tên gói thầu: ${pack.ten_goi || '(chưa có)'}`,
    `Phòng đề xuất: Phòng ${department?.ten || 'Kế hoạch Vật tư'}`,
    `Địa điểm thực hiện: ${pack.dia_diem || '(không nêu)'}`,
    `Diễn giải sơ bộ của người dùng: ${pack.mo_ta?.trim() || '(không có — viết trung tính theo tên gói)'}`,
  ]
  if (names.length) lines.push(`Danh mục (để hiểu ngữ cảnh, KHÔNG liệt kê lại): ${list}`)
  if (yeuCau?.trim()) {
    // The present paragraph goes along only with a request to change it; without `yeuCau` the AI
    // words the reason from the package alone.
    if (banCu?.trim())
      lines.push(
        `Đoạn ly_do HIỆN TẠI (người dùng có thể đã tự sửa — giữ những gì không bị yêu cầu đổi): ${banCu.trim()}`,
      )
    lines.push(`YÊU CẦU CHỈNH của người dùng (ưu tiên cao nhất, vẫn tuân QUY TẮC BẮT BUỘC): ${yeuCau.trim()}`)
  }
  return lines.join('\n')
}

function ended(paragraph: string) {
  // '' stays '', on which the warning of a missing reason depends. “Cần mua vật tư.” loses its
  // full stop and gets the whole of `CUOI`; a text ending in “như sau.” just gets a colon instead,
  // so that the lead-in is not doubled.
  if (!paragraph || paragraph.endsWith(CUOI)) return paragraph
  const bare = paragraph.replace(/[\s.:;,]+$/, '')
  return /(?:như sau|cụ thể)$/iu.test(bare) ? `${bare}:` : `${bare} ${CUOI}`
}

export function chuanHoaLoiVan(raw: unknown, pack: Worded, { yeuCau }: WordingWish) {
  const given = (raw ?? {}) as Record<string, unknown>
  const phrase = (value: unknown) =>
    oneLine(value)
      .replace(/[.。]+$/, '')
      .trim()
  // Accents must be composed before `ended` compares: the same words with decomposed ones would
  // not match, and the lead-in would be added a second time.
  const ly_do = ended(oneLine(given.ly_do).normalize('NFC'))
  const muc_dich = phrase(given.muc_dich)
  const summary = phrase(given.tom_tat)
  const tom_tat = summary.charAt(0).toLocaleLowerCase('vi') + summary.slice(1)

  const known = [pack.ten_goi, pack.mo_ta, pack.dia_diem, ...namesOf(pack), yeuCau].join(' ')
  // A date or a grouped sum is one number: “12/10/2026.” gives 12/10/2026 without the full stop.
  // It must occur literally in what was typed, so 1.500 is reported where only 1500 stands.
  const numbers = [ly_do, muc_dich, tom_tat].join(' ').match(/\d[\d./-]*\d|\d/g) ?? []
  const strange = [...new Set(numbers)].filter((number) => !known.includes(number))
  const warnings: string[] = []
  if (strange.length)
    warnings.push(`Lời văn có số "${strange.join(', ')}" không có trong dữ liệu bạn nhập — kiểm lại trước khi in.`)
  if (!ly_do) warnings.push('AI không trả về đoạn lý do.')
  return { ly_do, muc_dich, tom_tat, canhBao: warnings }
}

// Which clauses of ISO 9001 the documents in force cover.
import type { IsoDocument } from '#records/iso-documents'

/** The clauses that require documented information. */
const ISO9001_CO_VAN_BAN: readonly [clause: string, name: string][] = [
  ['4.3', 'Phạm vi hệ thống quản lý'],
  ['4.4', 'Hệ thống quản lý và các quá trình'],
  ['5.2', 'Chính sách chất lượng'],
  ['6.2', 'Mục tiêu chất lượng'],
  ['7.1.5', 'Nguồn lực theo dõi và đo lường'],
  ['7.2', 'Năng lực'],
  ['7.5', 'Thông tin dạng văn bản'],
  ['8.1', 'Hoạch định và kiểm soát việc thực hiện'],
  ['8.2', 'Yêu cầu đối với sản phẩm'],
  ['8.4', 'Kiểm soát sản phẩm do bên ngoài cung cấp'],
  ['8.5.1', 'Kiểm soát sản xuất'],
  ['8.5.2', 'Nhận biết và truy xuất nguồn gốc'],
  ['8.5.3', 'Tài sản của khách hàng'],
  ['8.5.6', 'Kiểm soát thay đổi'],
  ['8.6', 'Thông qua sản phẩm'],
  ['8.7', 'Kiểm soát đầu ra không phù hợp'],
  ['9.1', 'Theo dõi, đo lường, phân tích và đánh giá'],
  ['9.2', 'Đánh giá nội bộ'],
  ['9.3', 'Xem xét của lãnh đạo'],
  ['10.2', 'Sự không phù hợp và hành động khắc phục'],
]

/** By the numbers between the dots: 7.5.1 after 7.5, 10.2 after 9.3. */
function _soDieuKhoan(a: string, b: string): number {
  // A part that is no number counts as 0, so "CoC.4.1" becomes 0, 4, 1 and sorts before 4.3.
  const [first, second] = [a, b].map((clause) => clause.split('.').map((part) => Number.parseInt(part, 10) || 0)) as [
    number[],
    number[],
  ]
  // The longer clause sets the number of steps, and parts the shorter one lacks count as 0: 7.5
  // against 7.5.1 gives 0 - 1, so the parent comes first.
  for (let at = 0; at < Math.max(first.length, second.length); at++) {
    const difference = (first[at] ?? 0) - (second[at] ?? 0)
    if (difference) return difference
  }
  return 0
}

export interface CoverageRow {
  clause: string
  /** '' for a clause outside the list. */
  name: string
  docs: IsoDocument[]
  required: boolean
}

/**
 * The dot after the parent keeps 7.10 from passing as a part of 7.1.
 */
const isWithin = (clause: string, parent: string) => clause === parent || clause.startsWith(`${parent}.`)

/** A document on a part of a clause covers the clause, not the other way round. */
export function coverage(active: readonly IsoDocument[]) {
  // Documents by clause as entered, trimmed. The sets count a document once even if it names the
  // same clause twice.
  const filed = new Map<string, Set<IsoDocument>>()
  for (const doc of active)
    for (const entry of doc.isoClauses ?? []) {
      const clause = String(entry).trim()
      if (clause) filed.set(clause, (filed.get(clause) ?? new Set()).add(doc))
    }
  // Each listed clause gathers its own documents and those of its parts. The outer Set is needed
  // because a document filed under both 7.5 and 7.5.1 would otherwise stand twice in the row of
  // 7.5.
  const rows: CoverageRow[] = ISO9001_CO_VAN_BAN.map(([clause, name]) => ({
    clause,
    name,
    docs: [...new Set([...filed].flatMap(([tag, docs]) => (isWithin(tag, clause) ? [...docs] : [])))],
    required: true,
  }))
  // A filed clause gets its own row when no listed clause contains it. 7.5.1 is taken up by 7.5,
  // but 7.1 stays apart, since the listed 7.1.5 is a part of it and not its parent.
  for (const [clause, docs] of filed)
    if (!ISO9001_CO_VAN_BAN.some(([parent]) => isWithin(clause, parent)))
      rows.push({ clause, name: '', docs: [...docs], required: false })
  return {
    rows: rows.sort((a, b) => _soDieuKhoan(a.clause, b.clause)),
    covered: rows.filter(({ required, docs }) => required && docs.length).length,
    untagged: !filed.size,
  }
}

// Rows of a spreadsheet as documents of the register, still without their files.
import { TYPE_LABELS, TYPE_LEVEL } from '#iso/constants'
import { codeOf } from '#iso/documents/core/codes'
import { parseIsoClauses, parseStandardsCSV } from '#iso/core/standards'
import { DOCUMENT_FIELDS, type IsoDocument } from '#records/iso-documents'
import { dayOf, showDay } from '#utils/dates'
import { faultOf } from '#utils/documents/declared'
import { belowHeading, isFailed, isHeadAgain, maybeDay } from '#utils/papers/excel'
import { unaccented, unaccentedWords, oneLine } from '#utils/text'

export type Row = Record<string, unknown>
export const cellText = oneLine

const HEADS = 'Standards Standard Loai Ma Ten PhongBan Owner PhienBan NgayBanHanh NgayHL MoTa ChiTieu'.split(' ')
/** What the register's own export calls them. */
const exported: Record<string, string> = {
  apdung: 'Standards',
  solansoatxet: 'PhienBan',
  solansoatxethientai: 'PhienBan',
}
/** "Phòng ban" is the template's "PhongBan". */
const headOf = (cell: unknown) => {
  const plain = unaccentedWords(cell).replaceAll(' ', '')
  if (Object.hasOwn(exported, plain)) return exported[plain]!
  return HEADS.find((head) => head.toLowerCase() === plain) ?? cellText(cell)
}

/** By their heads, below any title; rows without anything are left out. `#` is the row's number in Excel. */
export function rowsOf(sheet: readonly (readonly unknown[])[]): Row[] {
  const isHeading = (row: readonly unknown[]) => row.some((cell) => headOf(cell) === 'Ma')
  const start = Math.max(0, sheet.slice(0, 40).findIndex(isHeading))
  const heads = (sheet[start] ?? []).map(headOf)
  const first = belowHeading(sheet, start)
  return sheet.slice(first).flatMap((line, at) => {
    if (!line.some((cell) => cellText(cell)) || isHeadAgain(line, sheet[start]!.map(unaccented))) return []
    const cells = heads.flatMap((head, column) => (head ? [[head, line[column] ?? '']] : []))
    return [{ ...Object.fromEntries(cells), '#': first + at + 1 }]
  })
}

/** People know kinds and departments by the names that lists and exports show. `departments`: ids by their names. */
export function withKeys(row: Row, departments: ReadonlyMap<string, string>): Row {
  const [type, department] = [row.Loai, row.PhongBan].map(unaccentedWords)
  const named = Object.keys(TYPE_LABELS).find((key) => unaccentedWords(TYPE_LABELS[key]) === type)
  const id = departments.get(department!)
  return { ...row, ...(named && { Loai: named }), ...(id && { PhongBan: id }) }
}

const isSpoilt = (row: Row) => Object.values(row).some(isFailed) || maybeDay(row.Ma)

/** Why the server would store no document with this value. */
function refusalOf(field: 'docCode' | 'effectiveDate', value: string) {
  const fault = faultOf(DOCUMENT_FIELDS, field, value)
  return fault && !fault.unlikely ? fault.text : ''
}

/** Without the day that cannot be, its document still comes in. */
const issuedIn = (row: Row) => (refusalOf('effectiveDate', dayIn(row)) ? '' : dayIn(row))

interface Names {
  /** By their ids. */
  isDepartment: (id: string) => boolean
  isPerson: (id: string) => boolean
}

/** A name in the place of an id looks right in every list, but belongs to nobody: no department would find its document. */
function strangerIn({ PhongBan, Owner }: Row, { isDepartment, isPerson }: Names) {
  const [department, owner] = [cellText(PhongBan), cellText(Owner)]
  if (department && !isDepartment(department)) return `"${department}" không phải mã phòng ban`
  return owner && !isPerson(owner) ? `"${owner}" không phải tài khoản của chủ tài liệu` : ''
}

/** Why rows will be skipped, or come in with a gap. `known`: codes of the register. */
export function problemsOf(rows: readonly Row[], known: ReadonlySet<string>, names: Names): string[] {
  const codes = new Map<string, unknown>()
  return rows.flatMap((row) => {
    const [code, day] = [codeOf(row.Ma), dayIn(row)]
    const type = cellText(row.Loai)
    const before = codes.get(code)
    if (code && !before) codes.set(code, row['#'])
    const reason = !code
      ? 'thiếu mã, bỏ qua'
      : isSpoilt(row)
        ? 'có công thức lỗi, hoặc mã đã bị Excel đổi thành ngày, bỏ qua'
        : refusalOf('docCode', code)
          ? `${refusalOf('docCode', code)}, bỏ qua`
          : type && !isKnownType(type)
            ? `loại "${type}" không có, bỏ qua`
            : !documentIn(row)
              ? `tiêu chuẩn "${cellText(row.Standards || row.Standard)}" không có, bỏ qua`
              : known.has(code)
                ? 'mã đã có trong danh mục, bỏ qua'
                : before
                  ? `trùng mã với dòng ${String(before)}, bỏ qua`
                  : day && !issuedIn(row)
                    ? `ngày ban hành "${showDay(day) || day}" không dùng được, để trống`
                    : strangerIn(row, names)
    return reason ? [`Dòng ${String(row['#'])}${code ? ` (${code})` : ''}: ${reason}`] : []
  })
}

/** A date cell holds a serial number; what is no date stays as it was written. */
export const dayIn = ({ NgayBanHanh, NgayHL }: Row) => {
  const cell = cellText(NgayBanHanh) ? NgayBanHanh : NgayHL
  return dayOf(cell as string) || cellText(cell)
}

export const isKnownType = (type: string) => Object.hasOwn(TYPE_LEVEL, type)

/** Undefined for a row without a code that can be stored, a standard or a known type. */
export function documentIn(row: Row): Omit<IsoDocument, 'id'> | undefined {
  const standards = parseStandardsCSV(row.Standards || row.Standard)
  const docCode = codeOf(row.Ma)
  const type = cellText(row.Loai) || 'dept_procedure'
  if (isSpoilt(row)) return undefined
  if (!standards.length || !docCode || refusalOf('docCode', docCode) || !isKnownType(type)) return undefined
  return {
    standards,
    standard: standards[0]!,
    docCode,
    title: cellText(row.Ten) || docCode,
    type,
    level: TYPE_LEVEL[type]!,
    department: cellText(row.PhongBan),
    owner: cellText(row.Owner),
    currentVersion: cellText(row.PhienBan) || '0',
    effectiveDate: issuedIn(row),
    description: String(row.MoTa ?? '').trim(),
    labIndicators: parseIsoClauses(row.ChiTieu),
    status: 'pending_upload',
  }
}

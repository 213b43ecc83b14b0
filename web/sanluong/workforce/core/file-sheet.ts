// The personnel office's workbooks: people, departments, sections. Only what has a column is known.
import type { HrUnit } from '#records/personnel-files'
import type { Worker } from '#records/workers'
import { headingTexts, isFailed, isHeadAgain, isTotal, maybeDay } from '#utils/papers/excel'
import { codeKey, unaccented } from '#utils/text'
import { FILE_LABELS, HOSO_FIELDS } from './file-fields'
import { dayOfCell, doubtfulDays, nameReader, sexReader } from './worker-sheet'

type Rows = readonly (readonly unknown[])[]
const textOf = (cell: unknown) => String(cell ?? '').trim()

export type FileRecord = { maNV: string } & Record<string, string>

/** Other names of the columns, folded. */
const alsoCalled: Record<string, readonly string[]> = {
  maNV: ['ma nhan vien', 'ma so nv', 'ma so nhan vien'],
  hoTen: ['ho ten'],
  ngaySinh: ['ngay, thang, nam sinh', 'ngay thang nam sinh'],
  dienThoai: ['so dien thoai', 'sdt'],
  ngayChinhThuc: ['ngay vao lam'],
  ngayNghi: ['ngay nghi'],
  cccd: ['cccd', 'so can cuoc', 'can cuoc'],
}
/** Figures of numbers that begin with zeros, which table programs drop, and the fewest that are left. Older cards have nine. */
const FIGURES: Record<string, readonly [all: number, least: number]> = {
  cccd: [12, 10],
  dienThoai: [10, 9],
  soBHXH: [10, 8],
  maSoThue: [10, 9],
}

function numberText(cell: unknown, key: string) {
  const text = textOf(cell)
  const [all, least] = FIGURES[key] ?? [0, 0]
  return all && /^[1-9]\d*$/.test(text) && text.length >= least ? text.padStart(all, '0') : text
}

/**
 * Nothing when no column holds the code. `notes` gets what could not be read, by row: such a field is not in the record, so
 * that what is stored stays.
 */
export function readFileRecords(rows: Rows, notes: string[] = []): FileRecord[] | undefined {
  const isCode = (head: string) => ['ma nv', ...alsoCalled.maNV!].some((name) => head.startsWith(name))
  const at = rows.slice(0, 40).findIndex((row) => row.map(unaccented).some(isCode))
  if (at < 0) return undefined
  const { heads, first } = headingTexts(rows, at)
  const taken = new Set<number>()
  const columns = HOSO_FIELDS.flatMap(([heading, key, isDay]) => {
    const names = [heading, ...(alsoCalled[key] ?? [])]
    // Whole headings first: "Họ tên vợ" may stand before "Họ và tên". "Ngày cập nhật" is no "Ngày cấp".
    const ways = [
      (line: string, name: string) => line === name,
      (line: string, name: string) => line.startsWith(name) && !line.startsWith('ngay cap nhat'),
    ]
    const column =
      ways
        .flatMap((fits) => names.map((name) => (head: string) => head.split('\n').some((line) => fits(line, name))))
        .map((fits) => heads.findIndex((head, place) => !taken.has(place) && fits(head)))
        .find((place) => place >= 0) ?? -1
    if (column < 0) return []
    taken.add(column)
    return [{ key, column, isDay }]
  })
  const names = columns.find(({ key }) => key === 'hoTen')
  const nameOf = names && nameReader(heads, names.column)
  const bySex = sexReader(
    heads,
    columns.flatMap(({ key, column }) => (['gioiTinh', 'ngaySinh'].includes(key) ? column : [])),
  )
  for (const column of bySex.pairs) taken.add(column + 1)
  const ignored = heads.filter((head, place) => {
    const isGiven = names && place === names.column + 1 && head === 'ten'
    return head && !taken.has(place) && !isGiven && !['stt', 'tt', 'so tt'].includes(head)
  })
  if (ignored.length) notes.push(`Cột không nhập: ${ignored.map((head) => head.replaceAll('\n', ' ')).join(', ')}`)

  const lines = new Map<string, { line: number; name?: string }>()
  const records = rows.slice(first).flatMap((stored, place) => {
    const { row, sex } = bySex.read(stored)
    const line = first + place + 1
    if (isHeadAgain(row, heads)) return []
    const record: Record<string, string> = {}
    const unread: string[] = []
    for (const { key, column, isDay } of columns) {
      const text = key === 'hoTen' ? nameOf!(row) : numberText(row[column], key)
      const value = isDay ? dayOfCell(row[column]) : text
      if (isFailed(row[column])) unread.push(`Dòng ${line}: ${FILE_LABELS[key]} "${text}" không đọc được, giữ nguyên`)
      else if (isDay && text && !value)
        unread.push(`Dòng ${line}: ${FILE_LABELS[key]} "${text}" không phải ngày, giữ nguyên`)
      // Of longer numbers a table program has dropped the last figures.
      else if (typeof row[column] === 'number' && row[column] > 1e15)
        unread.push(`Dòng ${line}: ${FILE_LABELS[key]} ghi dạng số nên Excel đã làm tròn, giữ nguyên`)
      else record[key] = value
    }
    if (sex) record.gioiTinh = sex
    const { maNV, hoTen } = record
    if (!maNV || isTotal(maNV)) {
      if (hoTen && !isTotal(hoTen)) notes.push(`Dòng ${line} (${hoTen}): không có mã NV, không nhập`)
      return []
    }
    notes.push(...unread)
    // Nobody has lost his name: it stands in another column, or was not filled in.
    if (hoTen === '') {
      notes.push(`Dòng ${line} (${maNV}): không có họ tên, giữ tên đang lưu`)
      delete record.hoTen
    }
    const before = lines.get(codeKey(maNV))
    if (before && unaccented(before.name) !== unaccented(hoTen))
      throw new Error(`Dòng ${before.line} và ${line}: hai người cùng mã ${maNV}. Sửa trong file rồi nhập lại.`)
    if (before) notes.push(`Dòng ${before.line} và ${line}: cùng mã ${maNV}, lấy dòng sau`)
    lines.set(codeKey(maNV), { line, name: hoTen })
    return [record as FileRecord]
  })
  for (const { key, column, isDay } of columns)
    if (isDay)
      notes.push(
        ...doubtfulDays(
          FILE_LABELS[key]!,
          rows.slice(first).map((row) => row[column]),
        ),
      )
  return records
}

/** Code of a unit by its name, and of a reception point of it; '' when none matches. */
export interface Finder {
  unit: (name: string) => string
  point: (name: string, unit: string) => string
}

/** Where the file puts somebody. Without a column of departments nothing is said about it. */
export function placeIn({ phongBan, boPhan }: FileRecord, find: Finder, now?: Worker) {
  if (phongBan === undefined) return {}
  const teamId = phongBan && find.unit(phongBan)
  // Without a column of sections people stay at their point, unless it belongs to another unit.
  const kept = now?.idphongban === teamId ? now.idbophan : ''
  const idbophan = boPhan === undefined ? (kept ?? '') : teamId && boPhan && find.point(boPhan, teamId)
  return { idphongban: teamId, idbophan }
}

/** Cells of which the register of workers takes over one of its fields, with that field. */
const TAKEN = [
  [['phongBan', 'boPhan'], 'idphongban'],
  [['tvTu', 'ngayChinhThuc'], 'ngay_vao_lam'],
  [['chucVu'], 'chuc_vu'],
] as const

/**
 * What a workbook says anew about somebody. Where it only repeats the stored file, the register may know better since:
 * people are moved there, and many have no file at all. What it lacks is still filled in.
 */
export function newsIn(record: FileRecord, file: object | undefined, worker: Worker | undefined): FileRecord {
  const stored = file as Record<string, unknown> | undefined
  const known = TAKEN.flatMap(([keys, field]) => {
    const isRepeated = keys.every((key) => record[key] === undefined || record[key] === textOf(stored?.[key]))
    const isMissing = !worker?.[field] && keys.some((key) => record[key])
    return worker && isRepeated && !isMissing ? keys : []
  })
  return Object.fromEntries(Object.entries(record).filter(([key]) => !(known as string[]).includes(key))) as FileRecord
}

/** What the register of workers takes over from a file. */
export function registerFieldsOf(record: FileRecord): Partial<Worker> {
  const { hoTen, ngayChinhThuc, tvTu, ngayNghi, chucVu } = record
  const begins = ngayChinhThuc || tvTu || (ngayChinhThuc === undefined ? undefined : '')
  const known = { ten_nhanvien: hoTen, ngay_vao_lam: begins, ngay_nghi_viec: ngayNghi, chuc_vu: chucVu }
  return Object.fromEntries(Object.entries(known).filter(([, value]) => value !== undefined))
}

const unitHeadings = {
  phongban: ['don vi truc thuoc', 'don vi'],
  bophan: ['phong ban'],
}
export type Catalog = keyof typeof unitHeadings

/** Departments or sections; nothing when codes or names have no column. */
export function readUnits(rows: Rows, catalog: Catalog, updatedAt: string, notes: string[] = []): HrUnit[] | undefined {
  // Above the table may stand the company and a title.
  const named = (row: readonly unknown[], word: string) => row.findIndex((cell) => unaccented(cell).includes(word))
  // A list of people has such columns, too: each of them would become a department.
  const isHeading = (row: readonly unknown[]) =>
    named(row, 'ma') >= 0 && named(row, 'ten') >= 0 && named(row, 'ho va ten') < 0 && named(row, 'ma nv') < 0
  const start = rows.slice(0, 40).findIndex((row) => isHeading(row) && named(row, 'ma') !== named(row, 'ten'))
  if (start < 0) return undefined
  const { heads, first } = headingTexts(rows, start)
  const columnOf = (...keys: string[]) => heads.findIndex((one) => keys.some((key) => one.includes(key)))
  const [code, name, order, above] = [
    columnOf('ma'),
    columnOf('ten'),
    columnOf('stt'),
    columnOf(...unitHeadings[catalog]),
  ]
  if (code < 0 || name < 0) return undefined
  return rows.slice(first).flatMap((row, at) => {
    if ([code, name, order, above].some((column) => isFailed(row[column])) || maybeDay(row[code])) {
      notes.push(`Dòng ${first + at + 1}: công thức lỗi, hoặc mã đã bị Excel đổi thành ngày: không nhập`)
      return []
    }
    const ma = isTotal(row[code]) ? '' : textOf(row[code])
    const parent = above < 0 ? '' : textOf(row[above])
    const stt = order < 0 ? '' : textOf(row[order])
    const unit = { ma, ten: textOf(row[name]), stt, updatedAt }
    return ma ? [{ ...unit, ...(catalog === 'phongban' ? { donViTrucThuoc: parent } : { phongBan: parent }) }] : []
  })
}

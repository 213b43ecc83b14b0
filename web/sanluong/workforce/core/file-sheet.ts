// The personnel office's workbooks: people, departments, sections. Only what has a column is known.
import type { HrUnit } from '#records/personnel-files'
import type { Worker } from '#records/workers'
import { fold } from '#utils/text'
import { HOSO_FIELDS } from './file-fields'
import { _xlSerialToDate } from './worker-sheet'

type Rows = readonly (readonly unknown[])[]
const textOf = (cell: unknown) => String(cell ?? '').trim()

export type FileRecord = { maNV: string } & Record<string, string>

/** Nothing when no column holds the code. */
export function readFiles([head = [], ...rows]: Rows): FileRecord[] | undefined {
  const heads = head.map(fold)
  const columns = HOSO_FIELDS.flatMap(([heading, key, isDay]) => {
    const column = heads.findIndex((one) => one.startsWith(heading))
    return column < 0 ? [] : [{ key, column, isDay }]
  })
  if (!columns.some(({ key }) => key === 'maNV')) return undefined
  return rows
    .map((row) =>
      Object.fromEntries(
        columns.map(({ key, column, isDay }) => [key, isDay ? _xlSerialToDate(row[column]) : textOf(row[column])]),
      ),
    )
    .filter((record): record is FileRecord => !!record.maNV)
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

/** What the register of workers takes over from a file. */
export function inRegister(record: FileRecord): Partial<Worker> {
  const { hoTen, ngayChinhThuc, tvTu, ngayNghi, chucVu } = record
  const begins = ngayChinhThuc === undefined && tvTu === undefined ? undefined : ngayChinhThuc || tvTu || ''
  const known = { ten_nhanvien: hoTen, ngay_vao_lam: begins, ngay_nghi_viec: ngayNghi, chuc_vu: chucVu }
  return Object.fromEntries(Object.entries(known).filter(([, value]) => value !== undefined))
}

const unitHeadings = {
  phongban: ['don vi truc thuoc', 'don vi'],
  bophan: ['phong ban'],
}
export type Catalog = keyof typeof unitHeadings

/** Departments or sections; nothing when codes or names have no column. */
export function readUnits([head = [], ...rows]: Rows, catalog: Catalog, updatedAt: string): HrUnit[] | undefined {
  const heads = head.map(fold)
  const columnOf = (...keys: string[]) => heads.findIndex((one) => keys.some((key) => one.includes(key)))
  const [code, name, order, above] = [
    columnOf('ma'),
    columnOf('ten'),
    columnOf('stt'),
    columnOf(...unitHeadings[catalog]),
  ]
  if (code < 0 || name < 0) return undefined
  return rows.flatMap((row) => {
    const ma = textOf(row[code])
    const parent = above < 0 ? '' : textOf(row[above])
    const stt = order < 0 ? '' : textOf(row[order])
    const unit = { ma, ten: textOf(row[name]), stt, updatedAt }
    return ma ? [{ ...unit, ...(catalog === 'phongban' ? { donViTrucThuoc: parent } : { phongBan: parent }) }] : []
  })
}

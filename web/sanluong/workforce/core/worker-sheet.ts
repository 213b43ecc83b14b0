// New workers from the personnel office's workbook, found by its headings wherever the table begins.
import { type Worker, WORKER_DAYS } from '#records/workers'
import { faultsOf } from '#utils/declared'
import { fold } from '#utils/text'

export interface ImportRow {
  ten: string
  gt: string
  /** Days `YYYY-MM-DD`, or empty. */
  ngaySinh: string
  ngayVao: string
  que: string
}

const DAY = 86_400_000

/** A cell as a day: a serial number of Excel, day first with slashes or hyphens, or year first. */
export function _xlSerialToDate(cell: unknown): string {
  if (typeof cell === 'number' && cell > 20_000 && cell < 80_000)
    return new Date(Date.UTC(1899, 11, 30) + Math.round(cell) * DAY).toISOString().slice(0, 10)
  const text = String(cell ?? '').trim()
  const [, day, month, year] = /^(\d{1,2})[/-](\d{1,2})[/-](\d{4})$/.exec(text) ?? []
  if (day && month) return `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`
  return /^\d{4}-\d{2}-\d{2}/.exec(text)?.[0] ?? ''
}

const headings = {
  ten: ['ho va ten', 'ho ten'],
  gt: ['gioi tinh'],
  ngaySinh: ['sinh nhat', 'ngay sinh'],
  ngayVao: ['ngay lam viec chinh thuc', 'ngay vao lam', 'ngay vao'],
  thuViec: ['thu viec tu'],
  que: ['que quan'],
  phongBan: ['phong ban'],
  boPhan: ['bo phan'],
}
type Heading = keyof typeof headings

/** The first column whose heading holds the first key that is there at all. */
const columnOf = (heads: readonly string[], keys: readonly string[]) => {
  for (const key of keys) {
    const column = heads.findIndex((head) => head.includes(key))
    if (column >= 0) return column
  }
  return -1
}

export function readWorkers(rows: readonly (readonly unknown[])[]) {
  const isHeading = (row: readonly unknown[]) =>
    row.map(fold).some((head) => head.includes('ho va ten') || head === 'ho ten')
  const at = Math.max(0, rows.findIndex(isHeading))
  const heads = (rows[at] ?? []).map(fold)
  const columns = Object.fromEntries(
    Object.entries(headings).map(([name, keys]) => [name, columnOf(heads, keys)]),
  ) as Record<Heading, number>
  const named = rows.slice(at + 1).flatMap((row) => {
    const cell = (name: Heading) => (columns[name] < 0 ? '' : row[columns[name]])
    const text = (name: Heading) => String(cell(name) ?? '').trim()
    return text('ten') ? [{ cell, text }] : []
  })
  const first = (name: Heading) => named.map(({ text }) => text(name)).find(Boolean) ?? ''
  return {
    workers: named.map(({ cell, text }): ImportRow => ({
      ten: text('ten'),
      gt: text('gt'),
      ngaySinh: _xlSerialToDate(cell('ngaySinh')),
      ngayVao: _xlSerialToDate(text('ngayVao') ? cell('ngayVao') : cell('thuViec')),
      que: text('que'),
    })),
    /** Department and section that the workbook names, to propose a unit and a reception point. */
    department: first('phongBan'),
    section: first('boPhan'),
  }
}

/** What the server would refuse of a workbook, by person; '' for none. `known`: what is stored of him stays, right or not. */
export function impossibleDays(workers: readonly { now: Partial<Worker>; known?: Worker }[]): string {
  const faults = workers.flatMap(({ now, known }) => {
    const changes = Object.fromEntries(
      Object.entries(now).filter(([key, value]) => value !== (known as Record<string, unknown> | undefined)?.[key]),
    )
    return faultsOf(WORKER_DAYS, changes, undefined, { ...known, ...now })
      .filter(({ unlikely }) => !unlikely)
      .map(({ text }) => `${now.ten_nhanvien || now.idnhanvien || '?'}: ${text}`)
  })
  return notStored(faults)
}

export function notStored(faults: readonly string[]): string {
  if (!faults.length) return ''
  const more = faults.length > 8 ? `\n… và ${faults.length - 8} chỗ nữa` : ''
  return `Chưa ghi gì. Sửa trong file rồi nhập lại:\n${faults.slice(0, 8).join('\n')}${more}`
}

// New workers from the personnel office's workbook, found by its headings wherever the table begins.
import { dayOf } from '#utils/dates'
import { headingTexts, isFailed, isHeadAgain, isTotal } from '#utils/papers/excel'
import { unaccented } from '#utils/text'

export interface ImportRow {
  ten: string
  gt: string
  /** Days `YYYY-MM-DD`, or empty. */
  ngaySinh: string
  ngayVao: string
  que: string
}

/** A cell as a day: a serial number of Excel, day first or year first; '' for what is none, a year alone too. */
export function dayOfCell(cell: unknown): string {
  const serial = typeof cell === 'string' && /^\d{5}$/.test(cell.trim()) ? Number(cell) : cell
  if (typeof serial === 'number') return serial > 9_000 && serial < 80_000 ? dayOf(Math.floor(serial)) : ''
  const text = String(cell ?? '').trim()
  // Of "5/1/90" nobody can tell the century.
  return /^\d{1,2}[-/.]\d{1,2}[-/.]\d{4}(?!\d)|^\d{4}-/.test(text) ? dayOf(text) : ''
}

/**
 * What a column of days leaves open, in words: a table program with American settings takes 05/01 for the first of May,
 * and leaves 25/12 as a text.
 */
export function doubtfulDays(label: string, cells: readonly unknown[]): string[] {
  const days = (kind: string) =>
    cells.filter((cell) => typeof cell === kind).flatMap((cell) => Number(dayOfCell(cell).slice(8)) || [])
  const [numbers, texts] = [days('number'), days('string')]
  const isSwapped =
    numbers.length > 2 && texts.length > 2 && numbers.every((day) => day < 13) && texts.every((day) => day > 12)
  return isSwapped
    ? [`Cột ${label}: có vẻ Excel đã đảo ngày và tháng ở ${numbers.length} ô (05/01 thành 1 tháng 5). Kiểm lại.`]
    : []
}

const headings = {
  stt: ['stt', 'so tt'],
  ten: ['ho va ten', 'ho ten'],
  gt: ['gioi tinh'],
  ngaySinh: ['sinh nhat', 'ngay sinh', 'nam sinh'],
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

/** A person's name, whose last part may stand beside it, under a heading of its own or under theirs. */
export function nameReader(heads: readonly string[], column: number) {
  const given = column >= 0 && ['', 'ten'].includes(heads[column + 1] ?? '-') ? column + 1 : -1
  return (row: readonly unknown[]) => {
    const parts = [row[column], given < 0 || /\d/.test(String(row[given])) ? '' : row[given]]
    return parts
      .map((part) => (isFailed(part) ? '' : String(part ?? '').trim()))
      .filter(Boolean)
      .join(' ')
      .replace(/\s+/g, ' ')
  }
}

const isSex = (text: string) => /^(nam|nu|male|female|trai|gai|\S)( gioi)?$/.test(unaccented(text))

const sexes: Record<string, string> = { nam: 'Nam', nu: 'Nữ' }
/**
 * "Nam" and "Nữ" below one heading: a birthday, or a cross, stands in the column of the person's sex. Gives each row with
 * the value in the first of the two, whose `columns` these are.
 */
export function sexReader(heads: readonly string[], columns: readonly number[]) {
  const sexAt = (column: number) => sexes[/\n(nam|nu)$/.exec(heads[column] ?? '')?.[1] ?? '']
  const pairs = columns.filter((one) => sexAt(one) && sexAt(one + 1) && sexAt(one) !== sexAt(one + 1))
  const read = (stored: readonly unknown[]) => {
    const row = [...stored]
    let sex = ''
    for (const first of pairs) {
      const filled = [first, first + 1].find((one) => !!String(row[one] ?? '').trim())
      if (filled === undefined) continue
      sex = sexAt(filled)!
      row[first] = row[filled]
    }
    return { row, sex }
  }
  return { pairs, read }
}

/** `notes`: rows and cells that could not be read, for whoever chose the file. */
export function readWorkers(rows: readonly (readonly unknown[])[]) {
  const isHeading = (row: readonly unknown[]) =>
    row.map(unaccented).some((head) => head.includes('ho va ten') || head === 'ho ten')
  const { heads, first } = headingTexts(rows, Math.max(0, rows.findIndex(isHeading)))
  const columns = Object.fromEntries(
    Object.entries(headings).map(([name, keys]) => [name, columnOf(heads, keys)]),
  ) as Record<Heading, number>
  if (columns.stt < 0) columns.stt = heads.indexOf('tt')
  const bySex = sexReader(heads, [columns.gt, columns.ngaySinh])
  const nameOf = nameReader(heads, columns.ten)
  const notes: string[] = []
  const seen = new Set<string>()
  const people = rows.slice(first).flatMap((stored, at) => {
    const { row, sex } = bySex.read(stored)
    const cell = (name: Heading) => (columns[name] < 0 ? '' : row[columns[name]])
    const text = (name: Heading) => (isFailed(cell(name)) ? '' : String(cell(name) ?? '').trim())
    const ten = nameOf(row)
    const line = `Dòng ${first + at + 1}`
    if (Object.values(columns).some((column) => isFailed(row[column])))
      notes.push(`${line}${ten && ` (${ten})`}: có ô công thức lỗi, để trống`)
    // Below a list others sign, also in these columns.
    const isPerson =
      isSex(text('gt')) || (['ngaySinh', 'ngayVao', 'thuViec'] as const).some((name) => /\d/.test(text(name)))
    if (!ten && isPerson) notes.push(`${line}: thiếu họ tên, không nhập`)
    if (!ten || isTotal(ten) || isHeadAgain(row, heads)) return []
    const day = (name: Heading, label: string) => {
      const read = dayOfCell(cell(name))
      if (text(name) && !read) notes.push(`${line} (${ten}): ${label} "${text(name)}" không phải ngày, để trống`)
      return read
    }
    return [{ ten, text, cell, day, line, isPerson, gt: sex || text('gt') }]
  })
  const isNumbered = people.some(({ text }) => /^\d+$/.test(text('stt')))
  const isFilled = people.some(({ isPerson }) => isPerson)
  // Below a list stand those who sign it.
  const named = people.filter(({ ten, text, line, isPerson }) => {
    const stays = isPerson || (isNumbered ? !!text('stt') : !isFilled || !!text('que') || !!text('phongBan'))
    if (!stays) notes.push(`${line} (${ten}): chỉ có tên, không nhập`)
    return stays
  })
  const namesIn = (name: Heading) => [...new Set(named.map(({ text }) => text(name)).filter(Boolean))]
  const [departments, sections] = [namesIn('phongBan'), namesIn('boPhan')]
  if (departments.length > 1)
    notes.unshift(
      `File có người của ${departments.length} phòng ban, nhập ở đây thì tất cả vào một đơn vị. Tách mỗi đơn vị một file, hoặc nhập cả công ty ở Dữ liệu nhân sự → Hồ sơ nhân sự (cần cột Mã NV).`,
    )
  const workers = named.flatMap(({ ten, text, day, line, gt }): ImportRow[] => {
    const ngaySinh = day('ngaySinh', 'ngày sinh')
    const key = `${ten.toLowerCase()}|${ngaySinh}`
    if (ngaySinh && seen.has(key)) {
      notes.push(`${line} (${ten}): đã có ở dòng trên, không nhập lần nữa`)
      return []
    }
    seen.add(key)
    return [
      {
        ten,
        gt,
        ngaySinh,
        ngayVao: day(text('ngayVao') ? 'ngayVao' : 'thuViec', 'ngày vào làm'),
        que: text('que'),
      },
    ]
  })
  for (const [name, label] of [
    ['ngaySinh', 'Ngày sinh'],
    ['ngayVao', 'Ngày vào làm'],
  ] as const)
    notes.push(
      ...doubtfulDays(
        label,
        named.map(({ cell }) => cell(name)),
      ),
    )
  return {
    workers,
    /** Department and section that the workbook names, to propose a unit and a reception point. */
    department: departments[0] ?? '',
    section: sections[0] ?? '',
    notes,
  }
}

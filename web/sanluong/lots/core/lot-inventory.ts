// The workbook of a garden inventory: one line for each lot, the closing day in the heading of the area column.
import { type Lot, LOT_FIELDS } from '#records/lots'
import { LOT_CONDITION_FIELDS, type LotCondition } from '#records/lot-conditions'
import { ALLDOIS, type WithId, TOS } from '#sanluong/page'
import { isDay } from '#utils/dates'
import { faultOf } from '#utils/documents/declared'
import { isFailed, maybeDay } from '#utils/papers/excel'
import { readAmount, readNumber } from '#utils/numbers'
import { unaccented } from '#utils/text'
import { plantingYear } from './lot-entries'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { SchemaRender } from '#sanluong/lots/lot-schema'
import { unitIdByName, pointIdByMapName, doiPrefix } from '#sanluong/core/names'

interface Column {
  /** The field that it fills: of the lot, of its condition, or of both. */
  f: string
  /** Folded headings, whole. */
  hdr: readonly string[]
  /** Beginnings of folded headings. */
  pre?: readonly string[]
  req?: boolean
  /** `count`: "1.500" is 1500. */
  kind?: 'number' | 'count'
  /** Where it is stored; without it in the lot alone. */
  to?: 'both' | 'condition'
  /** Its name in the condition. */
  as?: keyof LotCondition
}

const COLS: readonly Column[] = [
  { f: 'ma', hdr: ['ma lo', 'malo', 'ma danh muc lo', 'idvc danhmuc lo'], pre: ['ma lo'], req: true },
  { f: 'ten_lo', hdr: ['ten lo', 'lo', 'so lo'], pre: ['ten lo'] },
  { f: 'idphongban', hdr: ['doi', 'don vi', 'nong truong', 'ma doi', 'ten doi', 'doi sx'], pre: ['doi san xuat'] },
  { f: 'idbophan', hdr: ['to', 'to sx', 'dtn', 'diem tn'], pre: ['diem tiep nhan', 'to san xuat'] },
  { f: 'namTrong', hdr: ['nam trong'], pre: ['nam trong'], kind: 'number' },
  { f: 'dienTich', hdr: ['dt'], pre: ['dt ', 'dt2', 'dien tich'], kind: 'number', to: 'both' },
  { f: 'giong', hdr: ['giong'], pre: ['giong'] },
  { f: 'loaiVuon', hdr: ['loai vuon', 'hien trang'], pre: ['loai vuon', 'hien trang vuon'], to: 'both' },
  { f: 'nhomVuon', hdr: ['nhom vuon'], pre: ['nhom vuon'], to: 'both' },
  { f: 'loaiHinhCaoSu', hdr: ['loai hinh'], pre: ['loai hinh'] },
  { f: 'hangDat', hdr: ['hang dat'], pre: ['hang dat'], to: 'both' },
  { f: 'loaiDat', hdr: ['loai dat'], pre: ['loai dat'] },
  { f: 'cheDoCao', hdr: ['che do cao'], pre: ['che do cao'], to: 'both' },
  { f: 'phuongPhapTrong', hdr: ['phuong phap trong'], pre: ['phuong phap trong', 'pp trong'] },
  { f: 'kcTrong', hdr: ['khoang cach', 'kc trong'], pre: ['khoang cach trong'], to: 'both' },
  { f: 'matDoHo', hdr: ['mat do'], pre: ['mat do'], kind: 'count' },
  { f: 'huongTrong', hdr: ['huong trong'], pre: ['huong trong'] },
  { f: 'moHinh', hdr: ['mo hinh'], pre: ['mo hinh'] },
  { f: 'namThu', hdr: ['nam thu', 'nam cao thu'], kind: 'number' },
  { f: 'namDKMoCao', hdr: ['nam dk mo cao'], pre: ['nam du kien mo cao'], kind: 'number' },
  {
    f: 'namCaoThucTe',
    hdr: ['nam cao', 'nam mo cao', 'nam cao thuc te'],
    pre: ['nam mo cao thuc te'],
    kind: 'number',
    to: 'both',
    as: 'namCao',
  },
  { f: 'namCaoUp', hdr: ['nam cao up'], pre: ['nam cao up', 'nam bat dau cao up'], kind: 'number' },
  { f: 'namCaoTanThu', hdr: ['nam cao tan thu'], pre: ['nam cao tan thu', 'nam bat dau cao tan thu'], kind: 'number' },
  { f: 'chung_chi', hdr: ['chung chi'], pre: ['chung chi'] },
  { f: 'kinhDo', hdr: ['kinh do'], pre: ['kinh do'], kind: 'number' },
  { f: 'viDo', hdr: ['vi do'], pre: ['vi do'], kind: 'number' },
  { f: 'qhbcChiTiet', hdr: ['chi tiet qhbc', 'chi tiet qh bc'] },
  { f: 'qhbc', hdr: ['qhbc', 'qh bc', 'quy hoach', 'quy hoach qhbc'] },
  {
    f: 'slcc',
    hdr: ['slcc', 'cay cao', 'cay dang cao'],
    pre: ['so luong cay cao', 'so cay cao'],
    kind: 'count',
    to: 'both',
  },
  {
    f: 'slchuac',
    hdr: ['slchuac', 'cay chua cao'],
    pre: ['so luong cay chua cao', 'so cay chua cao'],
    kind: 'count',
    to: 'condition',
  },
  {
    f: 'slk1',
    hdr: ['slk1', 'nhom 1', 'cay kho mieng'],
    pre: ['cay nhom 1', 'vuon cay nhom 1', 'so cay nhom 1'],
    kind: 'count',
    to: 'condition',
  },
  {
    f: 'slk2',
    hdr: ['slk2', 'nhom 2', 'cay khq'],
    pre: ['cay nhom 2', 'vuon cay nhom 2', 'so cay nhom 2'],
    kind: 'count',
    to: 'condition',
  },
  {
    f: 'caykk',
    hdr: ['caykk', 'cay kk', 'tong cay'],
    pre: ['cay kiem ke', 'tong so cay', 'tong cay kiem ke'],
    kind: 'count',
    to: 'condition',
  },
  { f: 'ghiChu', hdr: ['ghi chu'], pre: ['ghi chu'], to: 'condition' },
]
const BO_QUA = ['stt', 'tt', 'so tt', 'so thu tu']

/** Dots and dashes count as blanks: "QH.BC" → "qh bc". */
const heading = (text: unknown) =>
  unaccented(text)
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()

/** Where each field stands, which needed columns are missing, and the headings that nothing is taken from. */
export function mapHeadings(row: readonly unknown[]) {
  const headings = row.map(heading)
  const idx: Record<string, number> = {}
  const missing: string[] = []
  for (const { f, hdr, pre = [], req } of COLS) {
    const at = headings.findIndex(
      (text) => text && (hdr.includes(text) || pre.some((beginning) => text.startsWith(beginning))),
    )
    if (at >= 0) idx[f] = at
    else if (req) missing.push(hdr[0] ?? pre[0]!)
  }
  const taken = new Set(Object.values(idx))
  const la = row.flatMap((text, at) => {
    const ignored = !headings[at] || taken.has(at) || BO_QUA.some((beginning) => headings[at]!.startsWith(beginning))
    return ignored ? [] : [String(text).trim()]
  })
  return { idx, missing, la }
}

/** The closing day: "DT 01/01/2026", or only its year; '' for none. */
export function closingDayIn(headings: readonly unknown[]): string {
  for (const text of headings.map(unaccented)) {
    if (!text.startsWith('dt')) continue
    const [, day = '', month = '', year] = /(\d{1,2})[/.-](\d{1,2})[/.-](\d{4})/.exec(text) ?? []
    const date = `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`
    if (isDay(date)) return date
    const alone = /20\d{2}/.exec(text)?.[0]
    if (alone) return `${alone}-01-01`
  }
  return ''
}

export interface InventoryRow {
  /** Code of the catalog's lot, for a new one the standard form of the file's. */
  ma: string
  /** Document of the catalog; none: the lot is new there. */
  lotId?: string
  /** What the file says about the lot, and what of it differs from the catalog. */
  lot: Partial<Lot>
  changes: Partial<Lot>
  condition: Partial<LotCondition>
}

export interface InventoryFile {
  rows: InventoryRow[]
  asOf: string
  /** Headings that nothing was taken from, cells that could not be read, lines without a lot code. */
  la: string[]
  loi: string[]
  /** Values that are taken, but hardly can be. */
  ngo: string[]
  boQua: number
  /** Lots whose tree groups do not add up to their total. */
  lechCay: string[]
}

/** Throws, in words for the person, when the file is no inventory. Empty cells say nothing about a lot. */
export function readInventory(
  sheets: readonly { name: string; rows: readonly (readonly unknown[])[] }[],
  lots: readonly WithId<Lot>[],
): InventoryFile {
  const tables = sheets.flatMap(({ rows }) =>
    rows.slice(0, 40).map((row, at) => ({
      rows,
      at,
      row,
      ...(row.length ? mapHeadings(row) : { idx: {}, missing: ['ma lo'], la: [] }),
    })),
  )
  const width = ({ idx }: { idx: Record<string, number> }) => Object.keys(idx).length
  const table = tables
    .filter((one) => !one.missing.length && width(one) > 1)
    .reduce<(typeof tables)[number] | undefined>(
      (best, one) => (best && width(best) >= width(one) ? best : one),
      undefined,
    )
  if (!table) throw new Error('Không tìm thấy dòng tiêu đề có cột "Mã lô".')

  const { idx, la } = table
  const known = lotsByKey(lots)
  const lines = new Map<string, number[]>()
  const file: InventoryFile = { rows: [], asOf: closingDayIn(table.row), la, loi: [], ngo: [], boQua: 0, lechCay: [] }

  table.rows.slice(table.at + 1).forEach((cells, below) => {
    const line = table.at + below + 2 // as Excel counts
    const text = (field: string) => {
      const written = String((idx[field] === undefined ? '' : cells[idx[field]]) ?? '').trim()
      return /^[-–—]$/.test(written) ? '' : written
    }
    if (cells.every((cell) => String(cell ?? '').trim() === '')) return
    const key = lotKeyOf(text('ma'))
    const stored = known.get(key)
    // Else it is a total, the heading of a team, a line of column numbers, a signature.
    const isLot = stored ?? (/\d/.test(key) && (teamOfCode(key) || teamNamed(text('idphongban'))))
    if (!isLot) {
      file.boQua++
      return
    }
    const ma = stored?.idvc_danhmuc_lo ?? key
    lines.set(ma, [...(lines.get(ma) ?? []), line])
    const row: InventoryRow = { ma, lotId: stored?.id, lot: {}, changes: {}, condition: {} }
    const wrong = (field: string) =>
      file.loi.push(`dòng ${line}, cột "${String(table.row[idx[field]!]).trim()}": ${text(field)}`)
    for (const { f, kind, to, as } of COLS) {
      if (f === 'ma' || !text(f)) continue
      const cell = cells[idx[f]!]
      const held = (stored as Record<string, unknown> | undefined)?.[f]
      // Table programs make a number of the lot "1.10", which is another one's name.
      const isHeld = !kind && typeof cell === 'number' && readNumber(held) === cell
      const value = isHeld ? String(held) : valueOf(f, cell, kind, key, row.lot.idphongban ?? stored?.idphongban)
      if (value === null || value === '') {
        wrong(f)
        continue
      }
      const fault = to === 'condition' ? faultOf(LOT_CONDITION_FIELDS, as ?? f, value) : faultOf(LOT_FIELDS, f, value)
      if (fault) (fault.unlikely ? file.ngo : file.loi).push(`dòng ${line}: ${fault.text}`)
      if (fault && !fault.unlikely) continue
      if (to !== 'condition') Object.assign(row.lot, { [f]: value })
      if (to) Object.assign(row.condition, { [as ?? f]: value })
    }
    if (!stored) row.lot.idphongban ??= teamOfCode(key)
    const { idphongban: team, idbophan: point } = row.lot
    // Another team has points of its own: the lot has none until somebody names it.
    if (team && !point && stored?.idbophan && team !== stored.idphongban && !isPointOf(team, stored.idbophan))
      row.lot.idbophan = ''
    row.changes = differing(row.lot, stored)
    const { caykk, slcc = 0, slchuac = 0, slk1 = 0, slk2 = 0 } = row.condition
    if (caykk !== undefined && caykk !== slcc + slchuac + slk1 + slk2) file.lechCay.push(ma)
    file.rows.push(row)
  })

  const twice = [...lines].filter(([, places]) => places.length > 1)
  if (twice.length) {
    const some = twice.slice(0, 5).map(([key, places]) => `${key} (dòng ${places.join(', ')})`)
    throw new Error(`${twice.length} lô có nhiều dòng trong file, không biết lấy dòng nào: ${some.join('; ')}.`)
  }
  if (!file.rows.length) throw new Error('File không có dòng nào có mã lô.')
  return file
}

function valueOf(field: string, cell: unknown, kind: Column['kind'], key: string, team = ''): string | number | null {
  if (kind) return (kind === 'count' ? readAmount : readNumber)(cell)
  const text = String(cell).trim()
  if (isFailed(cell) || maybeDay(cell)) return null
  if (field === 'idphongban') return teamNamed(text)
  if (field === 'idbophan') {
    const own = team || teamOfCode(key)
    return TOS.find((point) => point.idbophan === text)?.idbophan ?? pointIdByMapName(text, own)
  }
  return SchemaRender.codeOf('lo', field, text)
}

function teamNamed(text: string) {
  if (!text) return ''
  const code = text.toUpperCase()
  const unit = ALLDOIS.find(({ idphongban }) => idphongban === text || doiPrefix(idphongban) === code)
  return unit?.idphongban ?? unitIdByName(text)
}

const isPointOf = (team: string, point: string) =>
  TOS.some(({ idbophan, idphongban }) => idbophan === point && idphongban === team)

const teamOfCode = (key: string) =>
  ALLDOIS.find(({ idphongban }) => {
    const prefix = doiPrefix(idphongban)
    return !!prefix && key.startsWith(prefix)
  })?.idphongban ?? ''

/** Does a stored field say what the workbook says? */
export const isSameValue = (value: unknown, old: unknown) =>
  typeof value === 'number' ? readNumber(old) === value : String(old ?? '').trim() === value

function differing(lot: Partial<Lot>, stored?: Lot): Partial<Lot> {
  const before = { ...stored, namTrong: stored && plantingYear(stored) } as Record<string, unknown>
  return Object.fromEntries(Object.entries(lot).filter(([field, value]) => !isSameValue(value, before[field])))
}

// Reads a list of measuring devices from a workbook whose heads were typed by hand, and numbers among symbols.
import { dayOf } from '#utils/dates'
import { belowHeading, isFailed, isHeadAgain, isTotal, maybeDay } from '#utils/papers/excel'
import { unaccented } from '#utils/text'

/** Fields of the calibration list with what their columns are called, in the order in which they are tried. */
const heads: readonly (readonly [field: string, ...names: string[]])[] = [
  ['stt', 'stt', 'st', 'tt'],
  ['tenThietBi', 'tên thiết bị', 'ten thiet bi', 'tên tb', 'ten tb', 'thiet bi'],
  ['soHieu', 'số hiệu', 'so hieu', 'số ký hiệu', 'ma so'],
  ['namSD', 'năm sd', 'nam sd', 'năm sđ', 'nam', 'năm sản xuất'],
  ['nuocSanXuat', 'nước sx', 'nuoc sx', 'nước sản xuất', 'nuoc san xuat', 'xuất xứ'],
  ['phamViDo', 'phạm vi đo', 'pham vi do', 'phạm vi', 'pvđ'],
  ['shc', 'shc', 'số hiệu chuẩn'],
  ['kdbdd', 'kđbđ', 'kdbdd', 'kđbđđ', 'kd bdd', 'độ không đảm bảo đo'],
  ['yeuCauSuDung', 'yêu cầu sử dụng', 'yeu cau su dung', 'ycsd', 'yêu cầu sd'],
  ['ketLuan', 'kết luận', 'ket luan', 'kl'],
  ['kiemSoatKD', 'kđ', 'kd', 'kiểm định'],
  ['kiemSoatHC', 'hc', 'hiệu chuẩn'],
  ['kiemSoatKT', 'kt', 'kiểm tra'],
  ['kiemSoatBT', 'bt', 'bảo trì'],
  ['ngayCapNhat', 'ngày cập nhật', 'ngay cap nhat', 'ngày'],
]

/** The order of the list's own workbook, behind the running number. */
const usual = Object.fromEntries(heads.slice(1).map(([field], at) => [field, at + 1]))

export interface ColumnMap {
  headerIdx: number
  colMap: Record<string, number>
}

const textOf = (cell: unknown) =>
  String(cell ?? '')
    .trim()
    .toLowerCase()
    .normalize('NFC')

/** The row of the heads among the first five, and the column of each field. */
export function readColumnMap(rows: readonly (readonly unknown[])[]): ColumnMap {
  for (const [headerIdx, row] of rows.slice(0, 5).entries()) {
    const colMap: Record<string, number> = {}
    const taken = new Set<number>()
    for (const fits of [
      (text: string, name: string) => text === name,
      (text: string, name: string) => text.includes(name),
    ])
      for (const [at, cell] of row.entries()) {
        const text = textOf(cell)
        if (!text || taken.has(at)) continue
        const head = heads.find(([field, ...names]) => !(field in colMap) && names.some((name) => fits(text, name)))
        if (!head) continue
        colMap[head[0]] = at
        taken.add(at)
      }
    if (taken.size >= 3) return { headerIdx, colMap }
  }
  return { headerIdx: 0, colMap: { ...usual } }
}

const symbols: Record<number, string> = { 0xf0b0: '°', 0xf0b1: '±', 0xf0b8: '÷', 0xf06f: '°' }

/** Signs that a symbol font has left in copied text. */
export const fixSymbolFont = (text: string) =>
  text.replace(/[\uF020-\uF07E\uF0B0\uF0B1\uF0B8]/g, (sign) => {
    const code = sign.charCodeAt(0)
    return symbols[code] ?? String.fromCharCode(code - 0xf000)
  })

/** The last number in a text like "± 0,05 °C", without its sign; null when there is none. */
export function parseNumericValue(text: string | null | undefined): number | null {
  if (!text || text === '-') return null
  const found = fixSymbolFont(text)
    .trim()
    .replaceAll(',', '.')
    .match(/\d+(\.\d+)?/g)
  return found ? Number(found.at(-1)) : null
}

/** Fit when the uncertainty is within what the tests ask for; '' when one of the texts holds no number. */
export function calcKetLuan(uncertainty: string, requirement: string): 'PH' | 'KPH' | '' {
  const [u, limit] = [parseNumericValue(uncertainty), parseNumericValue(requirement)]
  return u === null || limit === null ? '' : u <= limit ? 'PH' : 'KPH'
}

// ---- the devices of a sheet

const texts = ['tenThietBi', 'soHieu', 'namSD', 'nuocSanXuat', 'phamViDo', 'shc', 'kdbdd', 'yeuCauSuDung'] as const
const flags = ['kiemSoatKD', 'kiemSoatHC', 'kiemSoatKT', 'kiemSoatBT'] as const
const fieldsOf = <Field extends string, Value>(fields: readonly Field[], value: (field: Field) => Value) =>
  Object.fromEntries(fields.map((field) => [field, value(field)])) as Record<Field, Value>

const isFilled = (cell: unknown) => !!textOf(cell)

/** A year of use may stand in a date cell. */
const yearIn = (cell: unknown) =>
  typeof cell === 'number' && cell > 10_000 ? dayOf(cell).slice(0, 4) : String(cell ?? '').trim()

/**
 * The rows below the heads that name a device and its number; a mark in a control column is any text but a dash. `notes`:
 * what could not be read, by row.
 */
export function devicesIn(sheet: readonly (readonly unknown[])[]) {
  // Company, title and empty lines stand above the table, often more than five.
  const above = Math.max(
    0,
    sheet.findIndex((row) => row.filter(isFilled).length > 2),
  )
  const rows = sheet.slice(above)
  let { headerIdx, colMap } = readColumnMap(rows)
  const [head = [], below = []] = rows.slice(headerIdx)
  const nameAt = colMap.tenThietBi ?? 0
  // Heads of two lines: "KĐ", "HC" … stand below one that they share.
  const isHead = isFilled(below[nameAt])
    ? textOf(below[nameAt]) === textOf(head[nameAt])
    : below.some(isFilled) && !isFilled(below[colMap.stt ?? 0])
  if (isHead) ({ colMap } = readColumnMap([head.map((cell, at) => (isFilled(below[at]) ? below[at] : cell))]))
  const first = belowHeading(rows, headerIdx)
  const notes: string[] = []
  const devices = rows.slice(first).flatMap((row, at) => {
    const cell = (field: string) => (colMap[field] === undefined ? '' : row[colMap[field]])
    const failed = Object.keys(colMap).some((field) => isFailed(cell(field)))
    const text = (field: string) =>
      field === 'namSD' ? yearIn(cell(field)) : fixSymbolFont(String(cell(field) ?? '')).trim()
    const fields = fieldsOf(texts, text)
    const { tenThietBi, soHieu } = fields
    const line = `Dòng ${above + first + at + 1}`
    if (isTotal(tenThietBi) || isTotal(text('stt')) || isHeadAgain(row, head.map(unaccented))) return []
    if (failed) {
      notes.push(`${line} (${tenThietBi}): có ô công thức lỗi, không nhập`)
      return []
    }
    if (!tenThietBi || !soHieu) {
      if (tenThietBi) notes.push(`${line} (${tenThietBi}): không có số hiệu, không nhập`)
      else if (soHieu && isFilled(cell('stt'))) notes.push(`${line} (${soHieu}): không có tên thiết bị, không nhập`)
      return []
    }
    if (maybeDay(cell('soHieu')))
      notes.push(`${line} (${tenThietBi}): số hiệu ${soHieu} có thể là một mã Excel đã đổi thành ngày, xem lại`)
    const stated = text('ketLuan').toUpperCase()
    const ngayCapNhat = dayOf(cell('ngayCapNhat') as string | number)
    if (text('ngayCapNhat') && !ngayCapNhat)
      notes.push(`${line} (${soHieu}): "${text('ngayCapNhat')}" không phải ngày, để trống`)
    return {
      ...fields,
      ...fieldsOf(flags, (field) => !['', '-', '0'].includes(text(field))),
      ketLuan: calcKetLuan(fields.kdbdd, fields.yeuCauSuDung) || (stated === 'PH' || stated === 'KPH' ? stated : ''),
      ngayCapNhat,
    }
  })
  return { devices, notes }
}

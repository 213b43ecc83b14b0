// Reads the layout of a report that people have made in Excel: where its rows begin and end, and what stands in each column.
import type { Worksheet } from 'exceljs'
import type { Grouping, TemplateDefinition } from '#utils/assistant/protocol'
import { unaccented } from '#utils/text'
import { FIELDS } from './report-form'

/** What a column can hold, by what one row of the report is. */
const withNumber = (grouping: Grouping) => ({ stt: 'Số thứ tự', ...FIELDS[grouping] })
export const TEMPLATE_FIELDS: Record<Grouping, Record<string, string>> = {
  doi: withNumber('doi'),
  ngay: withNumber('ngay'),
  cong_nhan: withNumber('cong_nhan'),
  lo: withNumber('lo'),
  xe: withNumber('xe'),
  thu_mua: withNumber('thu_mua'),
}

/** How people head the columns, without accents. The first that fits counts. */
const headings: [field: string, form: RegExp][] = [
  ['stt', /^(stt|tt|so tt|so thu tu)$/],
  ['tsc', /\btsc\b/],
  ['dienTich', /dien tich/],
  ['nangSuat', /nang suat/],
  ['nuoc', /\b(mu )?nuoc\b/],
  ['chen', /\bchen\b/],
  ['dong', /\bdong\b/],
  ['day', /\bday\b/],
  ['tong', /quy kho|^(tong|cong)\b|san luong/],
  ['ma', /^ma\b/],
  ['ten', /ho (va )?ten|cong nhan|^ten$/],
  ['diem', /diem tiep nhan|^to( sx| san xuat)?$/],
  ['chuyen', /chuyen/],
  ['xe', /\bxe\b/],
  ['lo', /\blo\b/],
  ['donVi', /don vi|khach hang|nguoi ban/],
  ['doi', /\bdoi\b|don vi/],
  ['ngay', /^ngay/],
]
/** The column that tells what a row is. */
const named: Record<Grouping, string[]> = {
  thu_mua: ['donVi'],
  doi: ['doi'],
  xe: ['xe'],
  ngay: ['ngay'],
  cong_nhan: ['ten', 'ma'],
  lo: ['lo'],
}
const groupings: Grouping[] = ['doi', 'ngay', 'cong_nhan', 'lo', 'xe', 'thu_mua']

const HEADING_ROWS = 40 // rows in which the headings are looked for
const MAX_COLUMNS = 60
const TOTAL_ROWS = 20 // rows below the data in which totals are looked for

const textAt = (sheet: Worksheet, row: number, column: number) =>
  row < 1 ? '' : sheet.getCell(row, column).text.replace(/\s+/g, ' ').trim()
const isFresh = (key: string) => /\btuoi\b/.test(key)
const isDry = (key: string) => /\bkho\b/.test(key)

function fieldFor(heading: string, grouping: Grouping) {
  const key = unaccented(heading)
  const fields = TEMPLATE_FIELDS[grouping]
  const other = grouping === 'xe' ? isDry(key) : isFresh(key) // the report has the one weight or the other
  if (!key || other) return null
  return headings.find(([field, form]) => Object.hasOwn(fields, field) && form.test(key))?.[0] ?? null
}

/** Titles and their days: what changes with the period and the team. */
const DATE = /\d{1,2}[/-]\d{1,2}[/-]\d{4}|(?<![.…])[.…]{2,}\s*[/-]\s*[.…]{2,}\s*[/-]\s*[.…]{2,}/g
const MONTH = /(tháng)\s*(?:\d{1,2}|[.…]{2,})\s*(?:[/-]|năm)\s*(?:\d{4}|[.…]{2,})/iu
/** `teams`: the names of all production teams. */
const teamForm = (teams: readonly string[]) => {
  const names = teams.map((name) => name.replace(/[^\p{L}\p{N} ]/gu, '.'))
  return new RegExp(`đội(?: sản xuất)?\\s*:?\\s*(?:${[...names, '[.…]{2,}'].join('|')})`, 'iu')
}

export interface TitlePeriod {
  tu: string
  den: string
  doi: string
  /** Who fills it, and when: for workbooks that began as one of the system's own reports. */
  made?: string
}
const MADE = / lập lúc \d\d\/\d\d\/\d{4}/
export function filledText(text: string, { tu, den, doi, made }: TitlePeriod, teams: readonly string[]) {
  if (made && MADE.test(text)) return made
  const shown = (day: string) => day.split('-').reverse().join('/')
  const days = text.match(DATE)?.length ?? 0
  let at = 0
  return text
    .replace(DATE, () => shown(days > 1 && at++ === 0 ? tu : den))
    .replace(MONTH, (_, word: string) => `${word} ${den.slice(5, 7)}/${den.slice(0, 4)}`)
    .replace(teamForm(teams), (found) => {
      const name = doi ? `Đội sản xuất ${doi}` : 'Toàn công ty'
      return found === found.toUpperCase() ? name.toUpperCase() : name
    })
}
const SOME_PERIOD: TitlePeriod = { tu: '1900-01-01', den: '1900-01-02', doi: '' }

/** Not who signs below the table: "Tổng Giám đốc", "Công ty …". */
const TOTAL = /^(tong(?! giam doc| cong ty)|cong(?! ty| nhan)|thu mua|mu thu mua)\b/

export function readLayout(sheet: Worksheet, name: string, teams: readonly string[]): TemplateDefinition {
  const columns = Array.from({ length: Math.min(MAX_COLUMNS, sheet.columnCount) }, (_, at) => at + 1)
  /** A row above with several texts holds the common headings: "Mủ nước" over "Tươi" and "Quy khô". */
  const isHeading = (row: number) =>
    new Set(columns.map((column) => textAt(sheet, row, column)).filter(Boolean)).size > 1
  const headingsAt = (row: number) => {
    const above = isHeading(row - 1)
    return columns.map((column) =>
      [...new Set([above ? textAt(sheet, row - 1, column) : '', textAt(sheet, row, column)])].filter(Boolean).join(' '),
    )
  }
  const best = { score: 0, row: 1, nhomTheo: 'doi' as Grouping, heads: [] as string[] }
  for (let row = 1; row <= Math.min(HEADING_ROWS, sheet.rowCount); row++) {
    const heads = headingsAt(row)
    for (const grouping of groupings) {
      const found = new Set(heads.map((head) => fieldFor(head, grouping)).filter(Boolean))
      const score = found.size && found.size + (named[grouping].some((field) => found.has(field)) ? 3 : 0)
      if (score > best.score) Object.assign(best, { score, row, nhomTheo: grouping, heads })
    }
  }

  // A second line of headings leaves what is common to both empty, or merged.
  const isFromAbove = (row: number, column: number) => {
    const cell = sheet.getCell(row, column)
    return !cell.text || (cell.isMerged && Number(cell.master.row) < row)
  }
  const next = best.row + 1
  const key = best.heads.findIndex((head) => named[best.nhomTheo].includes(fieldFor(head, best.nhomTheo) ?? '')) + 1
  const own = columns.filter((column) => !isFromAbove(next, column)).map((column) => textAt(sheet, next, column))
  if (
    key &&
    isFromAbove(next, key) &&
    own.some((text) => /\p{L}{2}/u.test(text)) &&
    !own.some((text) => /^[\d.,]+$/.test(text))
  )
    Object.assign(best, { row: next, heads: headingsAt(next) })

  const taken = new Set<string>()
  const wanted = columns.flatMap((column) => {
    const heading = best.heads[column - 1] ?? ''
    if (!heading) return []
    const field = fieldFor(heading, best.nhomTheo)
    const truong = field && !taken.has(field) ? field : null
    if (truong) taken.add(truong)
    return { cot: sheet.getColumn(column).letter, tieuDe: heading, truong }
  })

  // Columns may be numbered below their headings: "(1)", "(2)".
  let first = best.row + 1
  const numbered = columns.map((column) => textAt(sheet, first, column)).filter(Boolean)
  if (numbered.length > 2 && numbered.every((text) => /^\(?([A-Z]|\d{1,2})\)?$/.test(text))) first++

  const kindOf = (row: number): TemplateDefinition['dongDacBiet'][number]['loai'] | undefined => {
    const [text = ''] = columns.slice(0, 4).flatMap((column) => {
      const key = unaccented(textAt(sheet, row, column))
      return TOTAL.test(key) ? key : []
    })
    if (!text) return undefined
    return text.includes('thu mua') ? 'thu_mua' : text.startsWith('tong cong') ? 'tong_cong' : 'tong'
  }
  const rows = Array.from({ length: Math.max(0, sheet.rowCount - first + 1) }, (_, at) => first + at)
  const total = rows.find((row) => row > first && kindOf(row))
  const empty = rows.find((row) => columns.every((column) => !textAt(sheet, row, column)))
  const last = Math.max(first, (total ?? empty ?? sheet.rowCount + 1) - 1)
  const dongDacBiet = rows
    .filter((row) => row > last && row <= last + TOTAL_ROWS)
    .flatMap((hang) => {
      const loai = kindOf(hang)
      return loai ? { hang, loai } : []
    })

  const oSo: TemplateDefinition['oSo'] = []
  const oChu: TemplateDefinition['oChu'] = []
  for (let row = 1; row < best.row - (isHeading(best.row - 1) ? 1 : 0); row++)
    for (const column of columns) {
      const cell = sheet.getCell(row, column)
      if (cell.isMerged && cell.master.address !== cell.address) continue
      if (typeof cell.value === 'number' && /^tong\b/.test(unaccented(textAt(sheet, row, column - 1))))
        oSo.push({ o: cell.address, truong: 'tong' })
      else if (filledText(cell.text, SOME_PERIOD, teams) !== cell.text) oChu.push({ o: cell.address })
    }
  const known = wanted.filter(({ truong }) => truong).length
  return {
    ten: name.slice(0, 80),
    nhomTheo: best.nhomTheo,
    sheet: sheet.name,
    hangDuLieu: first,
    hangCuoiDuLieu: last,
    cot: wanted,
    dongDacBiet,
    oSo: Object.hasOwn(TEMPLATE_FIELDS[best.nhomTheo], 'tong') ? oSo : [],
    oChu,
    ghiChu:
      known < wanted.length ? `${wanted.length - known} cột chưa rõ điền số liệu nào — xem lại trước khi lưu.` : '',
  }
}

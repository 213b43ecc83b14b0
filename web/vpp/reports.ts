// Excel reports of the office-supplies page: `BaoCaoExcel.xuatNhieu({ tenTep: excelFileName('DonHang'), trang: [reportSheet(…)] })`.
import { showDay, today, type StoredDate, thisMoment } from '#utils/dates'
import type { Cell } from '#utils/papers/excel'
import type { ReportSheet } from '#utils/papers/excel-report'
import { fileName } from '#utils/text'
import { SUMMED_COLUMNS, REPORT_COLUMNS } from './constants'

/** A sheet from records whose keys are the titles of its columns. */
export function reportSheet(
  sheet: string,
  tieuDe: string,
  phuDe: string,
  records: readonly Record<string, Cell>[],
  huong: 'doc' | 'ngang' = 'doc',
): ReportSheet {
  const keys = Object.keys(records[0] ?? {})
  const numbered = keys[0] !== 'STT'
  const column = (ten: string) => {
    const [rong, kieu] = REPORT_COLUMNS[ten] ?? [12, 'chu']
    return { ten, rong, kieu }
  }
  const sum = (key: string) => records.reduce((total, record) => total + (Number(record[key]) || 0), 0)
  const sums = keys.map((key) => (SUMMED_COLUMNS.includes(key) ? sum(key) : null))
  return {
    sheet,
    tieuDe,
    phuDe,
    huong,
    cot: [...(numbered ? [column('STT')] : []), ...keys.map(column)],
    dong: records.map((record, at) => [...(numbered ? [at + 1] : []), ...keys.map((key) => record[key] ?? '')]),
    tong: keys.some((key) => SUMMED_COLUMNS.includes(key))
      ? { nhan: 'TỔNG CỘNG', gia: [...(numbered ? [null] : []), ...sums] }
      : undefined,
  }
}

/** "Quý 1 NĂM 2026", "Tháng 3 NĂM 2026" from the name of a session; else the name itself. */
export function periodLabel(name = '') {
  const quarter = /Qu[íiýy]\s*(\d)[/\-năm\s]*(\d{4})/i.exec(name)
  if (quarter) return `Quý ${quarter[1]} NĂM ${quarter[2]}`
  const month = /Th[áa]ng\s*(\d{1,2})[/\-năm\s]*(\d{4})/i.exec(name)
  return month ? `Tháng ${month[1]} NĂM ${month[2]}` : name
}

/** The session at the head of a subtitle; most names begin with the word themselves. */
export const sessionLabel = (name?: string) => (name ? (/^đợt/i.test(name) ? name : `Đợt: ${name}`) : 'Tất cả đợt')
/** The day, behind " · ngày lập ". */
export const reportDay = (now = thisMoment()) => showDay(now)
/** The day in the name of a file. */
export const dayInFileName = (date?: StoredDate) => (showDay(date ?? null) || showDay(today())).replaceAll('/', '-')
export const excelFileName = (name: string) => fileName(/\.xlsx$/i.test(name) ? name : `${name}.xlsx`)

// The factory's own workbooks of settlements: a sheet for each month, in the layout of the printed form.
import type { OwnRow, SettledMonth, Signers } from '#records/materials-settlement'
import { round, sum } from '#utils/numbers'
import { aliasMap, DM_BY, SEC_G0 } from './catalogue'
import { foldKeepingD, readFigure } from './numbers'

export interface SheetMonth {
  thang: number | null
  nam: number | null
  tt: Record<string, number>
  dmTay: Record<string, number>
  them: Record<string, OwnRow>
  /** What the sheet itself says from January on. */
  lk: Record<string, { tt: number | null; dm: number | null }>
  giaiTrinh: string
  ky: Required<Signers>
  /** Names that the catalogue lacks. */
  la: string[]
  /** Figures that are none, with their rows, and columns that were moved. */
  unread?: string[]
}
export type ReadMonth = SheetMonth & { thang: number; sheet: string }

const veloa = foldKeepingD('Veloa')

/** The section that a heading opens; '' for what is none. */
export function sectionOfHeading(text: unknown): string {
  const name = foldKeepingD(text)
  if (!/^((i{1,3}|iv|v|vi{1,3}|ix|x)\s*\/|day chuyen|he thong|cong tac)/.test(name)) return ''
  if (name.includes('nuoc thai')) return 'XL'
  if (name.includes('ly tam')) return 'LT'
  if (name.includes(veloa)) return 'VA'
  return /cong tac|đang kiem|cho vat tu/.test(name) ? 'CT' : ''
}

/** With a column put in or taken out, norms would be read as what was used. */
function movedColumns(row: readonly unknown[]): string[] {
  const names = Array.from(row, foldKeepingD)
  const heads = [
    { head: 'THỰC TẾ', at: names.findIndex((name) => name.startsWith('thuc te')), due: 1 },
    { head: 'ĐỊNH MỨC', at: names.findIndex((name) => name.startsWith('đinh muc')), due: 2 },
  ]
  if (heads.some(({ at }) => at < 0)) return []
  const letter = (at: number) => String.fromCharCode(65 + at)
  return heads
    .filter(({ at, due }) => at !== due)
    .map(({ head, at, due }) => `${head} ở cột ${letter(at)}, mẫu là cột ${letter(due)}`)
}

export function docSheetQT(aoa: readonly (readonly unknown[])[]): SheetMonth {
  const month: SheetMonth = {
    thang: null,
    nam: null,
    tt: {},
    dmTay: {},
    them: {},
    lk: {},
    giaiTrinh: '',
    ky: { quanDoc: '', lapBang: '' },
    la: [],
  }
  const reasons: string[] = []
  let section = ''
  let group = ''
  let part: 'rows' | 'reasons' | 'signers' = 'rows'
  for (const [at, row] of aoa.entries()) {
    const [text, beside] = [String(row[0] ?? '').trim(), String(row[5] ?? '').trim()]
    if (part === 'signers' && beside) month.ky.lapBang = beside
    const moved = section ? [] : movedColumns(row)
    if (moved.length) (month.unread ??= []).push(...moved)
    if (!text) continue
    const name = foldKeepingD(text)
    if (month.thang === null) {
      const title = /thang\s*(\d{1,2})\s*nam\s*(\d{4})/.exec(name)
      if (title) {
        ;[month.thang, month.nam] = [Number(title[1]), Number(title[2])]
        continue
      }
    }
    if (name.startsWith('giai trinh')) part = 'reasons'
    else if (name.startsWith('quan đoc')) part = 'signers'
    else if (part === 'signers') month.ky.quanDoc = text
    else if (part === 'reasons') reasons.push(text.replace(/\s*[\r\n]+\s*/g, ' '))
    else if (sectionOfHeading(text)) {
      section = sectionOfHeading(text)
      group = section === 'CT' ? 'ct' : ''
    } else if (/^\d\s*\//.test(name)) group = section === 'CT' ? 'ct' : name.includes('nhien lieu') ? 'nl' : 'hc'
    else if (section && !/^(cong\b|tong cong|ghi chu|đon vi|\d+$|_)/.test(name)) {
      const unread = [row[1], row[2]].filter((cell) => readFigure(cell) === null && /[\d#]/.test(String(cell ?? '')))
      if (unread.length) (month.unread ??= []).push(`dòng ${at + 1} (${text}): "${unread.join('", "')}"`)
      item(month, row, { text, name, section, group })
    }
  }
  month.giaiTrinh = reasons.join('\n')
  return month
}

function item(
  month: SheetMonth,
  row: readonly unknown[],
  { text, name, section, group }: Record<'text' | 'name' | 'section' | 'group', string>,
) {
  const [used, norm, usedSoFar, normSoFar] = [
    readFigure(row[1]),
    readFigure(row[2]),
    readFigure(row[5]),
    readFigure(row[6]),
  ]
  if (used === null && norm === null) return
  let id = aliasMap.get(`${section}|${name}`)
  if (!id) {
    const key = name.replace(/[^a-z0-9đ]+/g, '_').replace(/^_+|_+$/g, '')
    id = `x_${section.toLowerCase()}_${key.slice(0, 40)}`
    if (!month.them[id]) month.la.push(text)
    month.them[id] ??= { s: section, g: group || SEC_G0[section]!, t: text, dv: '' }
  }
  if (used !== null) month.tt[id] = round((month.tt[id] ?? 0) + used, 4)
  if (norm !== null) month.dmTay[id] = round((month.dmTay[id] ?? 0) + norm, 4)
  if (usedSoFar !== null || normSoFar !== null) month.lk[id] = { tt: usedSoFar, dm: normSoFar }
}

/** The months of a workbook, from its sheets T1 to T12. */
export const readMonthSheets = (
  sheets: readonly { ten: string; aoa: readonly (readonly unknown[])[] }[],
): ReadMonth[] =>
  sheets
    .flatMap(({ ten, aoa }) => {
      const named = /^\s*t\s*(\d{1,2})\s*$/i.exec(ten)
      if (!named) return []
      const month = docSheetQT(aoa)
      const monthKey = month.thang ?? Number(named[1])
      return monthKey >= 1 && monthKey <= 12 ? [{ ...month, thang: monthKey, sheet: ten.trim() }] : []
    })
    .sort((a, b) => a.thang - b.thang)

/** Two sheets of one month: one would replace the other. '' when there are none. */
export function sameMonth(months: readonly ReadMonth[]): string {
  const second = months.find((month, at) => months[at - 1]?.thang === month.thang)
  if (!second) return ''
  const names = months.filter(({ thang }) => thang === second.thang).map(({ sheet }) => sheet)
  return `Các sheet ${names.join(', ')} cùng ghi tháng ${second.thang} ở dòng tiêu đề — sửa lại trong file rồi nạp lại`
}

/**
 * In a new year's copy of the workbook the sheets of months to come still hold the old figures: they are left out. `now`: the
 * present month, `YYYY-MM`.
 */
export function untilNow(months: readonly ReadMonth[], year: number, now: string) {
  const isToCome = ({ thang }: ReadMonth) => `${year}-${String(thang).padStart(2, '0')}` > now
  return { months: months.filter((one) => !isToCome(one)), later: months.filter(isToCome).map(({ sheet }) => sheet) }
}

/** A month's template that nobody has filled in yet would empty what was entered on the page. */
export function withFigures(months: readonly ReadMonth[]) {
  const isFilled = ({ tt, unread }: ReadMonth) => !!unread || Object.keys(tt).length > 0
  return { months: months.filter(isFilled), empty: months.filter((one) => !isFilled(one)).map(({ sheet }) => sheet) }
}

/** One import is of one year. '' when all months are. */
export function otherYear(months: readonly ReadMonth[]): string {
  const year = months.find(({ nam }) => nam)?.nam
  const others = months.filter(({ nam }) => nam && nam !== year)
  return others.length
    ? `Sheet ${others.map(({ sheet }) => sheet).join(', ')} ghi năm ${others[0]!.nam}, không phải ${year} — mỗi lần nạp một năm: xóa các sheet đó hoặc sửa dòng tiêu đề rồi nạp lại`
    : ''
}

/** A figure that is left out would be settled as nothing. '' when all were read. */
export function unreadFigures(months: readonly ReadMonth[]): string {
  const found = months.flatMap(({ sheet, unread = [] }) => unread.map((one) => `${sheet} ${one}`))
  return found.length ? `Không đọc được số: ${found.slice(0, 5).join('; ')} — sửa lại trong file rồi nạp lại` : ''
}

export interface RunningTotalCheck {
  lech: { id: string; ten: string; tuCong: number; excel: number }[]
  tong: number
}
/** Do the months add up to what the last sheet says from January on? `there`: those that the file may lack. */
export function checkRunningTotals(
  list: readonly SheetMonth[],
  there: Partial<Record<number, Pick<SettledMonth, 'tt'>>> = {},
): RunningTotalCheck {
  const missing = Object.entries(there).filter(([month]) => !list.some(({ thang }) => thang === Number(month)))
  const months = [...list, ...missing.map(([, month]) => month!)]
  const check: RunningTotalCheck = { lech: [], tong: 0 }
  const last = list.at(-1)
  for (const [id, { tt: excel }] of Object.entries(last?.lk ?? {})) {
    if (excel === null) continue
    check.tong++
    const tuCong = sum(months.map(({ tt }) => tt?.[id]))
    if (Math.abs(tuCong - excel) > 0.5)
      check.lech.push({ id, ten: DM_BY[id]?.t ?? last!.them[id]?.t ?? id, tuCong: round(tuCong, 2), excel })
  }
  return check
}

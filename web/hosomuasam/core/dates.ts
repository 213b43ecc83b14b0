// Days of a package's documents: typed in short, kept in the order of the procedure, suggested where they are missing.
import type { ProcurementPackage, Lessons } from '#records/procurement'
import { addDays, daysBetween, today } from '#utils/dates'
import { AFTER_QUOTATIONS, DATED_DOCUMENTS } from '#hosomuasam/constants'
import { signedDateCodes, dateCodes } from './document-sets'
import { isSettled } from './settled'

const pad = (number: number, width = 2) => String(number).padStart(width, '0')

/** '' for what is no `YYYY-MM-DD`. */
export function congNgay(day: string | undefined, days: number): string {
  const [, year, month, date] = /^(\d{4})-(\d{2})-(\d{2})$/.exec(day ?? '') ?? []
  return year ? addDays(`${year}-${month}-01`, +date! - 1 + Math.round(days)) : ''
}

const YEAR_FIRST = /^(\d{4})-(\d{1,2})-(\d{1,2})$/
/** As in the browser's own date fields, which put the strokes in by themselves. */
const DIGITS_ALONE = /^(\d\d)(\d\d)(\d{4})$/
const DAY_FIRST = /^(\d{1,2})[/.\-\s]+(\d{1,2})(?:[/.\-\s]+(\d{4}|\d{2}))?$/

/** '' when nothing was typed, null for what is no day. */
export function docNgay(typed: string, year = 0): string | null {
  const text = typed.trim().replace(DIGITS_ALONE, '$1/$2/$3')
  if (!text) return ''
  const [, y, m, d] = YEAR_FIRST.exec(text) ?? []
  if (y) return realDay(+y, +m!, +d!)
  const [, day, month, typedYear] = DAY_FIRST.exec(text) ?? []
  if (!day) return null
  return realDay(typedYear ? +typedYear + (typedYear.length === 2 ? 2000 : 0) : year, +month!, +day)
}

function realDay(year: number, month: number, day: number) {
  const leap = (year % 4 === 0 && year % 100 !== 0) || year % 400 === 0
  const last = [31, leap ? 29 : 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31][month - 1]
  return year && last && day >= 1 && day <= last ? `${pad(year, 4)}-${pad(month)}-${pad(day)}` : null
}

/** "5/1" typed in December is next January's. */
export function docNgayGanNhat(typed: string, now = today()): string | null {
  const thisYear = +now.slice(0, 4)
  if (!/^\d{1,2} *[/.-] *\d{1,2}$/.test(typed.trim())) return docNgay(typed, thisYear)
  const days = [-1, 0, 1].map((offset) => docNgay(typed, thisYear + offset)).filter((day) => day !== null)
  const distance = (day: string) => Math.abs(daysBetween(now, day))
  return days.sort((a, b) => distance(a) - distance(b))[0] ?? null
}

export function tachNgay(day: string | undefined) {
  const [, yyyy = '', mm = '', dd = ''] = /^(\d{4})-(\d{2})-(\d{2})$/.exec(day ?? '') ?? []
  return { ngay: yyyy && `${dd}/${mm}/${yyyy}`, dd, mm, yyyy }
}
/** "dd/mm/yyyy" */
export const dayFirst = (day: string | undefined) => tachNgay(day).ngay

/** Need the quotations: a day that was typed before their deadline moves behind it. */
const NEED_QUOTATIONS = ['bb', 'ttdt', 'qddt']

export interface DateMove {
  code: string
  name: string
  from: string
  to: string
}

/** Which days must move forward so that no document is older than the one before it. Changes nothing itself. */
export function ngayCanDoi(
  { ngay, tm }: Pick<ProcurementPackage, 'ngay' | 'tm'>,
  fixed: (ma: string) => boolean = () => false,
  codes?: string[],
): DateMove[] {
  const moves: DateMove[] = []
  const afterQuotations = congNgay(tm?.han, 1)
  let before = ''
  for (const [code, name] of DATED_DOCUMENTS) {
    let day = ngay[code]
    if (!day || (codes && !codes.includes(code))) continue
    if (!fixed(code)) {
      const earliest = NEED_QUOTATIONS.includes(code) && afterQuotations > before ? afterQuotations : before
      if (day < earliest) {
        moves.push({ code, name, from: day, to: earliest })
        day = earliest
      }
    }
    if (day > before) before = day
  }
  return moves
}

/** Moves them in the package; whoever calls it saves. Signed documents keep their days, `kept` its new one. */
export function tuDoiNgaySau(pack: ProcurementPackage | null | undefined, kept?: string): DateMove[] {
  if (!pack || pack.tap) return []
  const signed = signedDateCodes(pack)
  const stays = (code: string) => code === kept || signed.has(code) || isSettled(pack, `ngay.${code}`)
  const moves = ngayCanDoi(pack, stays, dateCodes(pack))
  for (const { code, to } of moves) pack.ngay[code] = to
  return moves
}

/** A day for a document that has none: from the document before it, the deadline, and what earlier packages took. */
export function ngayGoiY(
  { ngay, tm }: Pick<ProcurementPackage, 'ngay' | 'tm'>,
  itsCode: string,
  lessons?: Pick<Lessons, 'khoang'>,
): string {
  const at = DATED_DOCUMENTS.findIndex(([code]) => code === itsCode)
  if (at < 0 || ngay[itsCode]) return ''
  const gap = (key: string) => lessons?.khoang[key]?.ngay ?? 0
  const previous = DATED_DOCUMENTS.slice(0, at)
    .filter(([code]) => ngay[code])
    .at(-1)?.[0]
  const suggested = previous ? congNgay(ngay[previous], gap(`${previous}>${itsCode}`)) : ''
  const afterDeadline = AFTER_QUOTATIONS.has(itsCode) ? congNgay(tm?.han, Math.max(1, gap(`han>${itsCode}`))) : ''
  return afterDeadline > suggested ? afterDeadline : suggested
}

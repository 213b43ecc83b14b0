// One load, batch or filling that two people copy into a book from the same paper: it would count twice.
import type { BookRows } from '#records/latex-workbook'
import { showDay } from '#utils/dates'
import { normCode } from '#utils/text'
import { transferMass, truckMass } from './core/masses'
import { fmtKg } from './core/numbers'

type Row<Book extends keyof BookRows> = BookRows[Book]
/** By what a row is known again, where it says all of it. */
const marks: { [Book in keyof BookRows]?: (row: Row<Book>) => readonly unknown[] } = {
  xe: ({ xe, can1, can2 }) => [normCode(xe), can1, can2],
  ho: ({ hoSo, ngayLT }) => [hoSo, ngayLT],
  tc: (row) => [row.bonTC, row.gioDay, transferMass({ ...row, kg: null })], // the time may be the form's own
}
const says: { [Book in keyof BookRows]?: (row: Row<Book>) => string } = {
  xe: (row) => `xe ${row.xe}, ${fmtKg(truckMass(row).nhan)} kg`,
  ho: ({ hoSo, ngayLT }) => `hồ số ${hoSo}, ly tâm ${showDay(ngayLT!)}`,
  tc: (row) => `bồn TC ${row.bonTC} đầy lúc ${row.gioDay}, ${fmtKg(transferMass(row))} kg`,
}

/** The row of the book that tells of the same, in words; '' without one. */
export function twinOf<Book extends keyof BookRows>(
  book: Book,
  rows: Record<string, Row<Book>> | undefined,
  id: string | undefined,
  row: Row<Book>,
): string {
  const markOf = (one: Row<Book>) => marks[book]?.(one).map((mark) => (mark == null ? '' : String(mark))) ?? ['']
  const mark = markOf(row)
  if (mark.includes('')) return ''
  const twin = Object.entries(rows ?? {}).find(
    ([other, one]) => other !== id && markOf(one).join('|') === mark.join('|'),
  )
  return twin ? says[book]!(twin[1]) : ''
}

// What the rules of the centrifuge's books share: who works on which book, and what a row must be that somebody writes.
import type { Data } from '#backend/services'
import type { Declaration } from '#records/declaration'
import { STORAGE_LOTS, type StorageLot } from '#records/latex-workbook'
import { PERSONNEL, type Personnel, nameOfPerson } from '#records/personnel'
import { rowFault } from '#sanxuat/lytam/row-faults'
import { addDays, today } from '#utils/dates'
import { mayInFactory, mayOnTabs } from './factory-rights'
import type { Ask } from '#backend/rules/index'
import { changed } from '#backend/rules/people'
import { insist, noFault } from '#backend/rules/refusal'

/** A storage lot as the commit leaves it. */
export const lotAfter = ({ after }: Pick<Ask, 'after'>, id: string | null | undefined) => {
  const lot = id ? after(`${STORAGE_LOTS}/${id}`) : null
  return lot && ({ ...lot, id } as StorageLot)
}

type Action = 'create' | 'edit' | 'delete'
const anyAction: readonly Action[] = ['create', 'edit', 'delete']

export const mayInLatex = (ask: Ask, action: Action, book?: string) => mayInFactory(ask, 'lytam', action, book)
export const worksOn = (ask: Ask, ...books: string[]) =>
  books.some((book) => anyAction.some((action) => mayInLatex(ask, action, book)))
/** Changes something in any of the books. */
export const worksHere = (ask: Ask) => anyAction.some((action) => mayOnTabs(ask, action, 'lytam'))

/** Whoever enters rows takes his own out again: one that he entered twice. */
export function mayChangeRow(ask: Ask, book: string, before: Data | undefined, after: Data | undefined) {
  if (!after)
    return mayInLatex(ask, 'delete', book) || (mayInLatex(ask, 'create', book) && isOwnName(ask, before?.suaBoi))
  return mayInLatex(ask, before ? 'edit' : 'create', book)
}

const readings = new Set('drc tsc nh3 ph vfa mg koh mst suaLuc suaBoi'.split(' '))
/** The factory's laboratory brings its readings into rows that others have made, and into the results of a day. */
export const onlyReadings = (before: Data, after: Data): boolean =>
  changed({ doc: before, next: after }).every(
    (key) =>
      readings.has(key) ||
      ((key === 'tl' || key === 'nl') && onlyReadings((before[key] ?? {}) as Data, (after[key] ?? {}) as Data)),
  )

/** As the caller signs rows: where the record has no name, the page takes the account's address. */
export function isOwnName({ caller, get }: Ask, name: unknown): boolean {
  const person = get(`${PERSONNEL}/${caller?.uid}`) as Personnel | null
  return [nameOfPerson(person), nameOfPerson({ email: caller?.email }), person?.username, caller?.uid].includes(
    name as string,
  )
}

export type Entries = Record<string, Data | undefined> | null | undefined
/** Rows hold what can be, and bear the name of who wrote them last; readings come into them under that of others. */
export function areSound(ask: Ask, declaration: Declaration | undefined, before: Entries, after: Entries): boolean {
  const tomorrow = addDays(today(), 1) // by a device whose clock runs ahead at midnight
  return changed({ doc: before ?? {}, next: after ?? {} }).every((id) => {
    const [was, row] = [before?.[id] ?? {}, after?.[id]]
    if (!row) return true
    const fault = declaration && rowFault(declaration, was, row, tomorrow)
    const isSigned = isOwnName(ask, row.suaBoi) || (row.suaBoi === was.suaBoi && onlyReadings(was, row))
    return noFault(fault) && insist(isSigned, 'Người ghi không phải là bạn. Tải lại trang rồi ghi lần nữa.')
  })
}

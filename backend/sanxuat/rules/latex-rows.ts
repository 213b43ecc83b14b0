// What the rules of the centrifuge's books share: who works on which book, and what a row must be that somebody writes.
import type { Data } from '#backend/services'
import type { Declaration } from '#records/declaration'
import { STORAGE_LOTS, type StorageLot } from '#records/latex-workbook'
import { PERSONNEL, type Personnel } from '#records/personnel'
import { rowFault } from '#sanxuat/lytam/row-faults'
import { userName } from '#utils/current-user'
import { addDays, today } from '#utils/dates'
import { mayInFactory, mayOnTabs } from './factory-rights'
import type { Ask } from '#backend/rules/index'
import { changed, isLight } from '#backend/rules/people'
import { insist } from '#backend/rules/refusal'

/** A storage lot as the commit leaves it. */
export const lotAfter = ({ after }: Ask, id: string) => {
  const lot = after(`${STORAGE_LOTS}/${id}`)
  return lot && ({ ...lot, id } as StorageLot)
}

export type Action = 'create' | 'edit' | 'delete'
const anyAction: readonly Action[] = ['create', 'edit', 'delete']

export const may = (ask: Ask, action: Action, book?: string) => mayInFactory(ask, 'lytam', action, book)
export const worksOn = (ask: Ask, ...books: string[]) =>
  books.some((book) => anyAction.some((action) => may(ask, action, book)))
/** Whoever enters rows takes his own out again: one that he entered twice. */
export const mayRemove = (ask: Ask, book: string, row: Data | undefined) =>
  may(ask, 'delete', book) || (may(ask, 'create', book) && isOwnName(ask, row?.suaBoi))
/** Changes something in any of the books. */
export const worksHere = (ask: Ask) => anyAction.some((action) => mayOnTabs(ask, action, 'lytam'))

export type Entries = Record<string, Data | undefined> | null | undefined

const readings = new Set('drc tsc nh3 ph vfa mg koh mst suaLuc suaBoi'.split(' '))
/** The factory's laboratory brings its readings into rows that others have made, and into the results of a day. */
export const onlyReadings = (before: Data, after: Data): boolean =>
  changed({ doc: before, next: after }).every(
    (key) =>
      readings.has(key) ||
      ((key === 'tl' || key === 'nl') && onlyReadings((before[key] ?? {}) as Data, (after[key] ?? {}) as Data)),
  )

/** Nobody is refused for what stood there before. A device whose clock runs ahead at midnight writes tomorrow. */
function isReal(declaration: Declaration | undefined, before: Data | undefined, after: Data | undefined): boolean {
  const words = declaration && after ? rowFault(declaration, before, after, addDays(today(), 1)) : ''
  return insist(!words, words)
}

/** The same for each entry of a map. */
export const areReal = (declaration: Declaration, before: Entries, after: Entries) =>
  changed({ doc: before ?? {}, next: after ?? {} }).every((id) => isReal(declaration, before?.[id], after?.[id]))

/** As the caller signs rows: where the record has no name, the page takes the account's address. */
export function isOwnName({ caller, get }: Ask, name: unknown): boolean {
  const person = get(`${PERSONNEL}/${caller?.uid}`) as Personnel | null
  return [userName(person), userName({ email: caller?.email }), person?.username, caller?.uid].includes(name as string)
}

/** Rows bear the name of who wrote them last; readings come into them under their own. */
export function areSigned(ask: Ask, before: Entries, after: Entries) {
  const strange = changed({ doc: before ?? {}, next: after ?? {} }).find((id) => {
    const [was, row] = [before?.[id] ?? {}, after?.[id]]
    if (!row || isOwnName(ask, row.suaBoi)) return false
    return row.suaBoi !== was.suaBoi || !onlyReadings(was, row)
  })
  return insist(!strange, 'Người ghi không phải là bạn. Tải lại trang rồi ghi lần nữa.')
}

/** Letters: a remark as long as a page. All of a day lies in one document, and the garden lots of a truck are the server's. */
const LONGEST = 6000
/** One row fills no document, in which nobody could write any more. */
export function areLight(before: Entries, after: Entries) {
  const heavy = changed({ doc: before ?? {}, next: after ?? {} }).some(
    (id) => !isLight({ next: { ...after?.[id], plotCodes: null } }, LONGEST),
  )
  return insist(!heavy, 'Nội dung quá dài: rút ngắn ghi chú.')
}

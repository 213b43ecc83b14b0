// How the books' rows are written: only what somebody changed, on top of what is stored at that moment.
import type { Declaration, Held } from '#records/declaration'
import { type BookRows, FAC, type LastEdit } from '#records/latex-workbook'
import { BOOKS_FIELDS, PARTS_FIELDS } from '#records/latex-workbook-fields'
import { valueText } from '#sanxuat/lines/core/late-changes'
import { showDay } from '#utils/dates'
import { deleteField, type DocumentReference, FieldPath, serverTimestamp } from '#utils/db'
import { fieldAt, withFields } from '#utils/documents/field-at'
import { DeletedMeanwhile } from '#sanxuat/late-entry'
import { isMap, valuesByPath, signedInPerson, rowStamps, workOf } from '#sanxuat/late-work'
import { rowFault } from './row-faults'
import { twinOf } from './twins'
import { addToWorkbook, findRow, refNgay, TabLyTam } from './workbook'
import { isEqual } from '#utils/together/merge'

/** What a form changed of the row that it first showed. Lists count as a whole. */
export function changesOf(now: object, shown: object): Record<string, unknown> {
  const before = shown as Record<string, unknown>
  const changed: Record<string, unknown> = {}
  for (const [key, value] of Object.entries(now)) {
    const old = Object.hasOwn(before, key) ? before[key] : undefined
    if (isMap(value) && isMap(old)) {
      const inside = changesOf(value, old)
      if (Object.keys(inside).length) changed[key] = inside
    } else if (!isEqual(value, old)) changed[key] = value
  }
  return changed
}

const dayStamps = () => ({ updatedAt: serverTimestamp(), updatedBy: signedInPerson().uid })

/**
 * The arguments of a write that changes only this row, for batches and transactions:
 * `transaction.set(...rowWrite('tc', id, row, day))`.
 */
export const rowWrite = <Book extends keyof BookRows>(
  book: Book,
  id: string,
  row: Partial<BookRows[Book]>,
  day = TabLyTam._ngay,
  stamps = rowStamps(),
) =>
  [
    refNgay(day) as DocumentReference,
    { factory: FAC, ngay: day, ...dayStamps(), [book]: { [id]: { ...row, ...stamps } } },
    { merge: true },
  ] as const

/** Without a network the server would refuse it hours later, when nobody looks. */
function canBe(book: keyof BookRows, before: object | undefined, after: object) {
  const words = BOOKS_FIELDS[book] ? rowFault(BOOKS_FIELDS[book], { ...before }, { ...after }) : ''
  if (words) throw new Error(words)
}

/** Where somebody else has entered other values since this person saw them. */
export function enteredByBoth(stored: object, shown: object, changes: object, held?: Declaration<any>): string[] {
  return valuesByPath(changes).flatMap(([path, mine]) => {
    const [now, before] = [stored, shown].map((one) => fieldAt(one, path))
    if (isEqual(now, before) || isEqual(now, mine)) return []
    const [name = '', part] = path.split('.').slice(-2).reverse()
    const { label = '' } = ((PARTS_FIELDS[part ?? ''] ?? held)?.holds as Record<string, Held | undefined>)?.[name] ?? {}
    return `${label} ${valueText(now)} (bạn nhập ${valueText(mine)})`.trim()
  })
}

/** The row as it will be. */
export const withChanges = <Row extends object>(stored: Row | undefined, changes: object) =>
  withFields({ ...stored }, Object.fromEntries(valuesByPath(changes))) as Row

/** Figures that follow from a row's cells, by book: two people may mend different cells of one row. */
export const derivedFigures: {
  [Book in keyof BookRows]?: (row: BookRows[Book], stored?: BookRows[Book]) => Partial<BookRows[Book]>
} = {}

interface Rows {
  book: keyof BookRows
  day: string
  rows: Record<string, object>
  /** Those that were there, as the form first showed them. */
  shown?: Record<string, object>
}
const storeRows = workOf('dong', async (transaction, { book, day, rows, shown = {} }: Rows, { late, stamps, both }) => {
  const stored = ((await transaction.get(refNgay(day))).data()?.[book] ?? {}) as Record<string, object>
  const said: string[] = []
  for (const [id, row] of Object.entries(rows)) {
    const [was, now] = [shown[id], stored[id]]
    if (!was && now) continue // it has arrived before
    const twin = late && !was && twinOf(book, stored, id, row)
    if (twin) said.push(`${twin} đã có trong sổ`)
    if (was && !now && Object.keys(was).length) throw new DeletedMeanwhile()
    const changes = was ? changesOf(row, was) : row
    if (!Object.keys(changes).length) continue
    const follow = derivedFigures[book] as ((row: object, stored?: object) => object) | undefined
    const reckoned = follow?.(withChanges(now, changes), now) ?? {}
    const typed = Object.fromEntries(Object.entries(changes).filter(([name]) => !(name in reckoned)))
    if (was && now) said.push(...enteredByBoth(now, was, typed, BOOKS_FIELDS[book]))
    const next = { ...typed, ...reckoned }
    canBe(book, now, withChanges(now, next))
    transaction.set(...rowWrite(book, id, next, day, stamps))
  }
  both(said)
})

/**
 * Writes one row; all others stay, and of this one the fields that are not named. Of an edited row hand over how the form
 * first showed it: then only what the person changed is written, and `derivedFigures` what depends on it. True once the server has
 * it, false while the device holds it for a better network; a refusal is thrown.
 */
export const saveRow = async <Book extends keyof BookRows>(
  book: Book,
  id: string,
  row: Partial<BookRows[Book]>,
  day = TabLyTam._ngay,
  shown?: object,
  title?: string,
): Promise<boolean> => !!(await storeRows({ book, day, rows: { [id]: row }, shown: shown && { [id]: shown } }, title))

/** Several rows at once, which are always there. */
export const saveRows = async (book: keyof BookRows, rows: Rows['rows'], day: string, shown: Rows['rows']) =>
  !!(await storeRows({ book, day, rows, shown }))

/** The arguments of an update that takes a row out, for batches and transactions. */
export const rowRemoval = (book: keyof BookRows, id: string, day = TabLyTam._ngay) =>
  [
    refNgay(day) as DocumentReference,
    new FieldPath(book, id),
    deleteField(),
    ...Object.entries(dayStamps()).flat(),
  ] as const

/** Without a network a row goes later, unless somebody has changed it since. */
export function mustBeAsSeen<Row extends LastEdit>(stored: Row, seen: object, late: boolean) {
  const { suaLuc: _at, suaBoi: _by, ...now } = stored
  if (late && Object.keys(changesOf(now, seen)).length)
    throw new Error('Dòng này vừa được người khác sửa, nên chưa xoá.')
}

const removeRow = workOf(
  'xoaDong',
  async (transaction, { book, id, day, seen }: Omit<Rows, 'rows'> & { id: string; seen: object }, { late }) => {
    const row = (await transaction.get(refNgay(day))).data()?.[book] as Record<string, LastEdit> | undefined
    if (!row?.[id]) return
    mustBeAsSeen(row[id], seen, late)
    transaction.update(...rowRemoval(book, id, day))
  },
)
/** True and false as of `saveRow`. */
export const deleteRow = async (book: keyof BookRows, id: string, day = TabLyTam._ngay): Promise<boolean> =>
  !!(await removeRow({ book, id, day, seen: findRow(book, id) ?? {} }, `Xoá dòng ngày ${showDay(day)}`))

addToWorkbook({ _ghiDong: saveRow, _xoaDong: deleteRow })

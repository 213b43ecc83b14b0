// The days of the centrifuge workbook: several shifts and the laboratory write the same document, so each book is asked for by
// itself. What the rows bring into storage lots is written with the lots: `./latex-lots`.
import type { Data } from '#backend/services'
import { weighRecord } from '#eudr/trucks/core/typed-slips'
import { FAC, type MachineDay, WORKBOOK_DAYS, WORKBOOK_SETTINGS, type WorkbookDay } from '#records/latex-workbook'
import { BOOKS_FIELDS, WORKBOOK_DAY_FIELDS, SETTINGS_FIELDS } from '#records/latex-workbook-fields'
import { receivedBy } from '#sanxuat/lytam/core/stock'
import { pumpingFault } from '#sanxuat/lytam/lot-rules'
import { TOLERANCE } from '#sanxuat/lytam/specification'
import { addDays, showDay, today } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'
import { besideTanks } from '#backend/eudr/rules/tank-trucks'
import type { Ask, Rules } from '#backend/rules/index'
import { changed, colleagues } from '#backend/rules/people'
import { holdsAll, insist, noFault } from '#backend/rules/refusal'
import { normOf } from './balance'
import { isSlip } from '#sanxuat/core/surplus'
import { isFactoryAdmin } from './factory-rights'
import { holdsFill } from './latex-lots'
import {
  areSound,
  type Entries,
  isOwnName,
  lotAfter,
  mayInLatex,
  mayChangeRow,
  onlyReadings,
  worksHere,
  worksOn,
} from './latex-rows'

// ---- who may

/** Whose right is asked for the rows of a day. */
const BOOKS: Record<string, string> = {
  xe: 'xe',
  ho: 'ho',
  may: 'may',
  tc: 'tc',
  clNgay: 'cl',
  phuPham: 'bon',
  ptn: 'ptn',
}
/**
 * These change along with the rows, so no right is asked for them. `factory` and `ngay` are not
 * free either: `mayWriteDay` ties both to the document's id before it looks at single fields.
 */
const STAMPS = new Set(['factory', 'ngay', 'updatedAt', 'updatedBy'])

/**
 * Judges one row of one book; a missing `before` is a new row, a missing `after` a removed one.
 * Whoever works on 'ptn' may change readings alone in rows that others keep; for other changes the
 * right of the book itself decides. `field` has to be a key of BOOKS, which the caller checks.
 */
function changesRow(ask: Ask, field: string, before: Data | undefined, after: Data | undefined) {
  const book = BOOKS[field]!
  const isThere = !!before || field === 'clNgay'
  if (['xe', 'ho', 'clNgay'].includes(field) && isThere && after && onlyReadings(before ?? {}, after))
    if (worksOn(ask, 'ptn')) return true
  // A result of the day and by-products are entered into cards that are always there.
  if (after && field === 'clNgay') return mayInLatex(ask, 'edit', book)
  // Either right will do here. A removed entry has no `after`, so it passes by this line and is
  // judged by `mayChangeRow`.
  if (after && field === 'phuPham') return mayInLatex(ask, 'edit', book) || mayInLatex(ask, 'edit')
  // A machine without any `cyc` counts as not there yet, so filling it in is judged as a new row
  // and not as a change.
  const isEmpty = field === 'may' && !(before as MachineDay | undefined)?.cyc?.length
  return mayChangeRow(ask, book, isEmpty ? undefined : before, after)
}

function mayWriteDay(ask: Ask) {
  const { doc, next } = ask
  if (isFactoryAdmin(ask)) return true
  // A deleted day has no `next` and fails here, so only a factory admin gets that far.
  if (!worksHere(ask) || next?.factory !== FAC || ask.id !== `${FAC}_${String(next.ngay)}`) return false
  return changed(ask).every((field) => {
    if (STAMPS.has(field)) return true
    if (field === 'pl1') return mayInLatex(ask, doc?.pl1 ? 'edit' : 'create', 'pl1')
    if (field === 'ptnMeta') return mayInLatex(ask, 'edit', 'ptn')
    // A field that belongs to no book is refused, so a new field of the day needs an entry in
    // BOOKS, or its own line above, before others than admins can write it.
    if (!Object.hasOwn(BOOKS, field)) return false
    const [before, after] = [doc?.[field] ?? {}, next[field] ?? {}] as [Data, Data]
    return changed({ doc: before, next: after }).every((id) =>
      changesRow(ask, field, before[id] as Data | undefined, after[id] as Data | undefined),
    )
  })
}

/** Each row by itself: what it holds, and who signed it. */
const areRowsSound = (ask: Ask) =>
  areSound(ask, undefined, { pl1: ask.doc?.pl1 as Data }, { pl1: ask.next?.pl1 as Data }) &&
  Object.keys(BOOKS).every((book) =>
    areSound(
      ask,
      BOOKS_FIELDS[book as keyof typeof BOOKS_FIELDS],
      ask.doc?.[book] as Entries,
      ask.next?.[book] as Entries,
    ),
  )

// ---- why not

/** Only deployment sheets are drawn up ahead. */
function hasCome(ask: Ask<WorkbookDay>) {
  const day = ask.next?.ngay ?? ''
  // Tomorrow still passes: on 2 March rows for 3 March are taken, those for 4 March refused. `pl1`
  // is not in BOOKS and is therefore free of this limit.
  const isAhead = day > addDays(today(), 1) && changed(ask).some((name) => name in BOOKS)
  return insist(!isAhead, `Ngày ${showDay(day)} chưa tới`)
}

/** What lies in a blending tank is not centrifuged. */
function poursOnce(ask: Ask<WorkbookDay>) {
  const { doc: was, next: is, get } = ask
  const rows = Object.entries(is?.xe ?? {})
  // Only rows that name another slip or take more of the same one are judged, so lowering a figure
  // is not refused here. For a new row the ids already differ, and `before.nhan` is not read.
  const more = rows.filter(([id, { wex, nhan }]) => {
    const before = was?.xe?.[id]
    return wex && (wex.id !== before?.wex?.id || (nhan ?? 0) > (before.nhan ?? 0))
  })
  const free = more.length ? besideTanks(ask, is!.ngay!, FAC) : undefined
  return more.every(([id, { wex, xe }]) => {
    const left = free!.get(wex!.id)
    if (left === undefined) {
      // A slip not offered for this day is accepted only where the row named it already.
      const isIssuedAnew = wex!.id === was?.xe?.[id]?.wex?.id
      return insist(isIssuedAnew, `Xe ${xe}: ngày này không có phiếu cân WEX đó. Tải lại danh sách xe.`)
    }
    // All rows on the slip count, changed or not: two rows of 6,000 kg make 12,000 against what is
    // left.
    const kg = sum(rows.map(([, row]) => (row.wex?.id === wex!.id ? row.nhan : 0)))
    // Less left than was weighed means that part went elsewhere; then there is only a ceiling,
    // `left` raised by the norm. Without a weight the comparison is with NaN, hence false, and
    // `isSlip` judges.
    const isShared = left < Number(weighRecord(get, wex!.id)?.muNuoc)
    const fits = isShared ? kg <= left * (1 + normOf(ask)) + TOLERANCE : !isSlip(kg, [left])
    const where = isShared ? ', phần kia đã vào hồ phối liệu: ghi nhầm thì gỡ ở hồ đó trước' : ''
    return insist(fits, `Xe ${xe}: ${showNumber(kg, 0)} kg, phiếu cân WEX chỉ còn ${showNumber(left, 0)} kg${where}`)
  })
}

/** What is there already may go to another day's book. */
function fillsItsLots({ doc: was, next: is, get, after }: Ask<WorkbookDay>) {
  if (!is) return true
  return changed({ doc: was?.tc ?? {}, next: is.tc ?? {} }).every((id) => {
    const [old, row] = [was?.tc?.[id], is.tc?.[id]]
    // Both lots are read as the commit leaves them, because the day and its lots are written
    // together. `before` uses the same helper on the stored state.
    const [left, lot] = [lotAfter({ after }, old?.loId), lotAfter({ after }, row?.loId)]
    const before = lot && lotAfter({ after: get }, lot.id)
    // Latex counts as there already if the row keeps its lot, or if the lot has received no more
    // than before, as when kilograms move from one day to another in one commit.
    const isThere = row?.loId === old?.loId || (!!before && receivedBy(lot) <= receivedBy(before))
    const fault = row && lot ? pumpingFault(lot, row, isThere) : ''
    // A changed row must end in an existing lot. The lot it left is checked too, or that one could
    // go on counting the fill.
    const isHeld = (!row || lot) && [left, lot].every((one) => !one || holdsFill(one, is.ngay!, is))
    const words = `Bồn ${row?.bonTT ?? old?.bonTT} không khớp sổ ngày: tải lại trang rồi ghi lại.`
    return noFault(fault) && insist(isHeld, words)
  })
}

/** Why a day is refused. */
const keepsDay = holdsAll<Ask<WorkbookDay>>({
  'whoever keeps a book writes its rows': mayWriteDay,
  'each row is possible, and signed': areRowsSound,
  'its day has come': hasCome,
  'a truck is poured once': poursOnce,
  'latex goes into a lot of its kind that is still filling': fillsItsLots,
})

export const rules: Rules = {
  [WORKBOOK_DAYS]: { holds: WORKBOOK_DAY_FIELDS, read: colleagues, write: keepsDay },
  [WORKBOOK_SETTINGS]: {
    holds: SETTINGS_FIELDS,
    read: colleagues,
    // There is one settings document, named by FAC. Others than admins cannot delete it, and must
    // sign the change with their own name.
    write: (ask) =>
      ask.id === FAC &&
      (isFactoryAdmin(ask) || (!!ask.next && mayInLatex(ask, 'edit') && isOwnName(ask, ask.next.suaBoi))),
  },
}

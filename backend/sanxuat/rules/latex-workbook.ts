// The days of the centrifuge workbook: several shifts and the laboratory write the same document, so each book is asked for by
// itself. What the rows bring into storage lots is written with the lots: `./latex-lots`.
import type { Data } from '#backend/services'
import { HARVEST } from '#records/harvest'
import { FAC, type MachineDay, WORKBOOK_DAYS, WORKBOOK_SETTINGS, type WorkbookDay } from '#records/latex-workbook'
import { BOOKS_HELD, DAY_HELD, SETTINGS_HELD } from '#records/latex-workbook-held'
import { receivedBy } from '#sanxuat/lytam/core/stock'
import { pumpingFault } from '#sanxuat/lytam/lot-rules'
import { TOLERANCE } from '#sanxuat/lytam/specification'
import { addDays, showDay, today } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'
import { besideTanks } from '#backend/eudr/rules/tank-trucks'
import { type Condition, meets } from '#backend/rules/conditions'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { changed, staff } from '#backend/rules/people'
import { normOf } from './balance'
import { isSlip } from '#sanxuat/core/surplus'
import { isFactoryAdmin } from './factory-rights'
import { holdsFill } from './latex-lots'
import {
  areSound,
  type Entries,
  isOwnName,
  lotAfter,
  may,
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
const STAMPS = new Set(['factory', 'ngay', 'updatedAt', 'updatedBy'])

function changesRow(ask: Ask, field: string, before: Data | undefined, after: Data | undefined) {
  const book = BOOKS[field]!
  const isThere = !!before || field === 'clNgay'
  if (['xe', 'ho', 'clNgay'].includes(field) && isThere && after && onlyReadings(before ?? {}, after))
    if (worksOn(ask, 'ptn')) return true
  // A result of the day and by-products are entered into cards that are always there.
  if (after && field === 'clNgay') return may(ask, 'edit', book)
  if (after && field === 'phuPham') return may(ask, 'edit', book) || may(ask, 'edit')
  const isEmpty = field === 'may' && !(before as MachineDay | undefined)?.cyc?.length
  return mayChangeRow(ask, book, isEmpty ? undefined : before, after)
}

function mayWriteDay(ask: Ask) {
  const { doc, next } = ask
  if (isFactoryAdmin(ask)) return true
  if (!worksHere(ask) || next?.factory !== FAC || ask.id !== `${FAC}_${String(next.ngay)}`) return false
  return changed(ask).every((field) => {
    if (STAMPS.has(field)) return true
    if (field === 'pl1') return may(ask, doc?.pl1 ? 'edit' : 'create', 'pl1')
    if (field === 'ptnMeta') return may(ask, 'edit', 'ptn')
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
    areSound(ask, BOOKS_HELD[book as keyof typeof BOOKS_HELD], ask.doc?.[book] as Entries, ask.next?.[book] as Entries),
  )

// ---- why not

interface Day {
  was: WorkbookDay | null
  is: WorkbookDay
}
const CONDITIONS: readonly Condition<Day>[] = [
  // Only deployment sheets are drawn up ahead.
  ({ is }, ask) =>
    is.ngay! > addDays(today(), 1) &&
    changed(ask).some((name) => name in BOOKS) &&
    `Ngày ${showDay(is.ngay!)} chưa tới`,

  // A truck is poured once: what lies in a blending tank is not centrifuged.
  ({ was, is }, ask) => {
    const rows = Object.entries(is.xe ?? {})
    const more = rows.filter(([id, { wex, nhan }]) => {
      const before = was?.xe?.[id]
      return wex && (wex.id !== before?.wex?.id || (nhan ?? 0) > (before.nhan ?? 0))
    })
    const free = more.length ? besideTanks(ask, is.ngay!, FAC) : undefined
    for (const [id, { wex, xe }] of more) {
      const left = free!.get(wex!.id)
      if (left === undefined && wex!.id === was?.xe?.[id]?.wex?.id) continue // issued anew since
      if (left === undefined) return `Xe ${xe}: ngày này không có phiếu cân WEX đó. Tải lại danh sách xe.`
      const kg = sum(rows.map(([, row]) => (row.wex?.id === wex!.id ? row.nhan : 0)))
      const isShared = left < Number(ask.get(`${HARVEST}/${wex!.id}`)?.muNuoc)
      if (isShared ? kg > left * (1 + normOf(ask)) + TOLERANCE : isSlip(kg, [left]))
        return `Xe ${xe}: ${showNumber(kg, 0)} kg, phiếu cân WEX chỉ còn ${showNumber(left, 0)} kg`
    }
  },

  // Latex goes into a lot of its kind that is still filling. What is there already may go to another day's book.
  ({ was, is }, ask) => {
    for (const id of changed({ doc: was?.tc ?? {}, next: is.tc ?? {} })) {
      const [old, row] = [was?.tc?.[id], is.tc?.[id]]
      const [left, lot] = [lotAfter(ask, old?.loId), lotAfter(ask, row?.loId)]
      const before = lot && lotAfter({ after: ask.get }, lot.id)
      const isThere = row?.loId === old?.loId || (!!before && receivedBy(lot) <= receivedBy(before))
      const fault = row && lot && pumpingFault(lot, row, isThere)
      if (fault) return fault
      const isHeld = (!row || lot) && [left, lot].every((one) => !one || holdsFill(one, is.ngay!, is))
      if (!isHeld) return `Bồn ${row?.bonTT ?? old?.bonTT} không khớp sổ ngày: tải lại trang rồi ghi lại.`
    }
  },
]

const read: Rule['read'] = (ask) => !!staff(ask)

export const rules: Rules = {
  [WORKBOOK_DAYS]: {
    holds: DAY_HELD,
    read,
    write: (ask) =>
      mayWriteDay(ask) &&
      areRowsSound(ask) &&
      (!ask.next || meets({ was: ask.doc as WorkbookDay | null, is: ask.next as WorkbookDay }, ask, CONDITIONS)),
  },
  [WORKBOOK_SETTINGS]: {
    holds: SETTINGS_HELD,
    read,
    write: (ask) =>
      ask.id === FAC && (isFactoryAdmin(ask) || (!!ask.next && may(ask, 'edit') && isOwnName(ask, ask.next.suaBoi))),
  },
}

// The days of the centrifuge workbook: several shifts and the laboratory write the same document, so each book is asked for
// by itself. What the rows say of storage lots is written with the lots: `./latex-lots`.
import type { Data } from '#backend/services'
import {
  FAC,
  type FeedBatch,
  type Indicator,
  type Limit,
  type MachineDay,
  STORAGE_LOTS,
  type StorageLot,
  type TransferRow,
  type TruckRow,
  WORKBOOK_DAYS,
  WORKBOOK_SETTINGS,
  type WorkbookDay,
  type WorkbookSettings,
} from '#records/latex-workbook'
import { BOOKS_HELD, DAY_HELD, SETTINGS_HELD } from '#records/latex-workbook-held'
import { textCT } from '#sanxuat/lytam/core/limits'
import { _tcKg, fillOf } from '#sanxuat/lytam/core/masses'
import { otherLotFault, pumpingFault } from '#sanxuat/lytam/lot-rules'
import { _gop, defaults, KINDS, TEN_CT, TOLERANCE } from '#sanxuat/lytam/specification'
import { addDays, showDay, today } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'
import { isFactoryAdmin } from './factory-rights'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { keepsFedTrucks } from './latex-fed'
import { alike } from './latex-lots'
import { normOf } from './balance'
import {
  areLight,
  areReal,
  areSigned,
  type Entries,
  isOwnName,
  may,
  mayRemove,
  onlyReadings,
  worksHere,
  worksOn,
  lotAfter,
} from './latex-rows'
import { changed, isLight, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'
import { besideTanks } from '#backend/eudr/rules/tank-trucks'

// ---- what rows may hold

function hasRealRows(ask: Ask): boolean {
  const { doc, next } = ask
  const fed = (next?.ho ?? {}) as Record<string, FeedBatch>
  const known = (doc?.ho ?? {}) as Record<string, FeedBatch>
  const early = Object.entries(fed).some(
    ([id, { ngayLT }]) => ngayLT && ngayLT < String(next!.ngay) && ngayLT !== known[id]?.ngayLT,
  )
  insist(!early, 'Ngày ly tâm: trước ngày sản xuất')
  // Deployment sheets are drawn up ahead; a device whose clock runs ahead at midnight writes tomorrow.
  const isToCome = String(next?.ngay) > addDays(today(), 1)
  const touched = changed(ask).some((name) => Object.hasOwn(dayBooks, name))
  insist(!isToCome || !touched, `Ngày ${showDay(String(next?.ngay))} chưa tới`)
  return Object.keys(dayBooks).every((book) => {
    const rows = [doc?.[book], next?.[book]] as [Entries, Entries]
    const declaration = BOOKS_HELD[book as keyof typeof BOOKS_HELD]
    return (!declaration || areReal(declaration, ...rows)) && areSigned(ask, ...rows) && areLight(...rows)
  })
}

/** The deployment sheet is one row, as long as a page of names. */
const LONGEST_SHEET = 40_000
const LONGEST_NOTE = 1000
function isOwnSheet(ask: Ask) {
  const [was, is] = [ask.doc?.pl1, ask.next?.pl1] as (Data | undefined)[]
  const { ptnMeta, updatedBy } = ask.next ?? {}
  return (
    areSigned(ask, { pl1: was }, { pl1: is }) &&
    isLight({ next: is ?? {} }, LONGEST_SHEET) &&
    isLight({ next: { ptnMeta, updatedBy } }, LONGEST_NOTE)
  )
}

/** What a truck brought and a tank gave follows from what was weighed or measured. */
function addsUp({ doc, next }: Ask): boolean {
  const [was, is] = [doc, next] as (WorkbookDay | null)[]
  const trucks = Object.entries(is?.xe ?? {}).every(([id, { can1, can2, nhan, wex, xe }]) => {
    const before: TruckRow = was?.xe?.[id] ?? {}
    // Without its receipt the truck is free for a blending tank: what was weighed here stays, what was not goes.
    const isSame = before.can1 === can1 && before.can2 === can2 && before.nhan === nhan && !before.wex === !wex
    if (isSame) return true
    const isWeighed = can1 != null && can2 != null
    const fits = isWeighed ? Math.abs((nhan ?? 0) - (can1 - can2)) <= TOLERANCE : !!wex || nhan == null
    return insist(fits, `Xe ${xe}: KL nhà máy nhận không bằng Cân lần 1 − Cân lần 2`)
  })
  const transfers = Object.entries(is?.tc ?? {}).every(([id, row]) => {
    const before = was?.tc?.[id]
    const isSame = before && (['kg', 'kgTay', 'lit', 'tyTrong'] as const).every((name) => before[name] === row[name])
    return isSame || Math.abs(_tcKg(row) - _tcKg({ ...row, kg: null })) <= 1
  })
  return trucks && noted(transfers, 'kilograms that do not follow from the litres')
}

/**
 * Of a receipt of the weighbridge the books take no more than came and no blending tank holds, whoever changes the row. Trucks
 * are taken over on their own day: the tanks look for them there.
 */
function holdsReceipts(ask: Ask): boolean {
  const [was, is] = [ask.doc, ask.next] as (WorkbookDay | null)[]
  const rows = Object.values(is?.xe ?? {})
  const days = new Map<string, ReadonlyMap<string, number>>()
  const leftOf = (day: string, truck: string) => {
    if (!days.has(day)) days.set(day, besideTanks(ask, day, FAC))
    return days.get(day)!.get(truck)
  }
  return Object.entries(is?.xe ?? {}).every(([id, { wex, nhan, xe }]) => {
    const before = was?.xe?.[id]
    const isNew = !!wex && (wex.id !== before?.wex?.id || wex.ngay !== before.wex.ngay)
    if (!wex || (!isNew && (nhan ?? 0) <= (before?.nhan ?? 0))) return true
    const day = ask.id.slice(-10)
    // Under another day the receipt would be looked for in vain, and the truck weigh anything.
    const left = isNew && wex.ngay !== day ? undefined : leftOf(wex.ngay, wex.id)
    if (left === undefined) return insist(!isNew, `Xe ${xe}: ngày này không có phiếu cân WEX đó. Tải lại danh sách xe.`)
    const taken = sum(rows.map((row) => (row.wex?.id === wex.id ? row.nhan : 0)))
    const words = `Xe ${xe}: ${showNumber(taken, 0)} kg, phiếu cân WEX chỉ còn ${showNumber(left, 0)} kg`
    return insist(taken <= left * (1 + normOf(ask)) + TOLERANCE, words)
  })
}

/** The books of a day: whose right is asked for a row. */
const dayBooks: Record<string, string> = {
  xe: 'xe',
  ho: 'ho',
  may: 'may',
  tc: 'tc',
  clNgay: 'cl',
  phuPham: 'bon',
  ptn: 'ptn',
}
const stamps = new Set(['factory', 'ngay', 'updatedAt', 'updatedBy'])

function mayChangeRow(ask: Ask, field: string, before: Data | undefined, after: Data | undefined) {
  const book = dayBooks[field]!
  if (!after) return mayRemove(ask, book, before)
  if ((field === 'xe' || field === 'ho' ? !!before : field === 'clNgay') && onlyReadings(before ?? {}, after))
    if (worksOn(ask, 'ptn')) return true
  // A result of the day and by-products are entered into cards that are always there.
  if (field === 'clNgay') return may(ask, 'edit', book)
  if (field === 'phuPham') return may(ask, 'edit', book) || may(ask, 'edit')
  const isNew = field === 'may' ? !(before as MachineDay | undefined)?.cyc?.length : !before
  return may(ask, isNew ? 'create' : 'edit', book)
}

// ---- what a lot holds follows from the transfers, which are written with it

/** Latex goes into a lot of its kind that is still filling, and the lots hold what the day brought. */
function reachesLots(ask: Ask) {
  const [before, next] = [ask.doc, ask.next] as [WorkbookDay | null, WorkbookDay]
  const [old, now] = [before?.tc ?? {}, next.tc ?? {}]
  const lotOf = (row: TransferRow | undefined) => (row?.loId ? lotAfter(ask, row.loId) : null)
  const lotsOf = (tank: number) => ask.find(STORAGE_LOTS, 'bon', '==', tank) as unknown as StorageLot[]
  return changed({ doc: old, next: now }).every((id) => {
    const [was, is] = [old[id], now[id]]
    const lot = lotOf(is)
    if (is) {
      if (!noted(lot && String(lot.bon) === String(is.bonTT), 'latex that went into no lot')) return false
      const isOwn = is.loId === was?.loId
      const fault = pumpingFault(lot!, is, isOwn) || (!isOwn && otherLotFault(lot!, lotsOf(lot!.bon), next.ngay!))
      insist(!fault, fault || '')
    }
    return [lotOf(was), lot].every((one) => !one || alike(one.nhap?.[next.ngay!], fillOf(next, one)))
  })
}

function mayWriteDay(ask: Ask) {
  const { doc, next } = ask
  if (isFactoryAdmin(ask)) return true
  if (!worksHere(ask) || !next || next.factory !== FAC || ask.id !== `${FAC}_${String(next.ngay)}`) return false
  if (!reachesLots(ask) || !keepsFedTrucks(ask)) return false
  return changed(ask).every((field) => {
    if (stamps.has(field)) return true
    if (field === 'pl1') return may(ask, doc?.pl1 ? 'edit' : 'create', 'pl1')
    if (field === 'ptnMeta') return may(ask, 'edit', 'ptn')
    if (!Object.hasOwn(dayBooks, field)) return false
    const [before, after] = [(doc?.[field] ?? {}) as Data, (next[field] ?? {}) as Data]
    return changed({ doc: before, next: after }).every((id) =>
      mayChangeRow(ask, field, before[id] as Data | undefined, after[id] as Data | undefined),
    )
  })
}

const read: Rule['read'] = (ask) => !!staff(ask)

/** A customer may ask for better latex than the standard does. That worse may leave is not said by who is judged by it. */
function keepsStandard({ doc, next }: Ask): boolean {
  const [was, is] = [doc, next].map((one) => _gop(defaults.TCVN6314, (one as WorkbookSettings | null)?.TCVN6314))
  return KINDS.every((kind) =>
    (Object.entries(defaults.TCVN6314[kind]) as [Indicator, Limit][]).every(([key, standard]) => {
      const [before, now] = [was, is].map((limits) => limits![kind]?.[key]) as [Limit, Limit]
      const holds = (bound: 'min' | 'max', sign: 1 | -1) =>
        standard[bound] === undefined ||
        before?.[bound] === now?.[bound] ||
        Number(now?.[bound]) * sign >=
          Math.min(standard[bound] * sign, Number(before?.[bound] ?? standard[bound]) * sign)
      return insist(
        holds('min', 1) && holds('max', -1),
        `${TEN_CT[key]} ${textCT(standard)} theo TCVN 6314:2013: chỉ quản trị nhà máy nới được điều kiện xuất hàng.`,
      )
    }),
  )
}

/** Limits decide what may leave: whoever sets them says so, and only administrators take the document away. */
const setsLimits = (ask: Ask) =>
  ask.id === FAC &&
  (isFactoryAdmin(ask) ||
    (!!ask.next && may(ask, 'edit') && noted(isOwnName(ask, ask.next.suaBoi), 'another name') && keepsStandard(ask)))

export const rules: Rules = {
  [WORKBOOK_DAYS]: {
    holds: DAY_HELD,
    read,
    write: (ask) => mayWriteDay(ask) && isOwnSheet(ask) && hasRealRows(ask) && addsUp(ask) && holdsReceipts(ask),
  },
  [WORKBOOK_SETTINGS]: { holds: SETTINGS_HELD, read, write: setsLimits },
}

// The centrifuge workbook: several shifts and the laboratory write the same documents, so each book and each part of a
// lot is asked for by itself.
import type { Data } from '#backend/services'
import {
  EXPORT_SLIPS,
  type ExportSlip,
  FAC,
  type FeedBatch,
  type Fill,
  type LotExport,
  type LotResult,
  type MachineDay,
  STORAGE_LOTS,
  type StorageLot,
  type TransferRow,
  WORKBOOK_DAYS,
  WORKBOOK_SETTINGS,
  type WorkbookDay,
  type WorkbookSettings,
} from '#records/latex-workbook'
import {
  ADJUSTMENT_HELD,
  BOOKS_HELD,
  DAY_HELD,
  LOT_RESULT_HELD,
  SETTINGS_HELD,
  SLIP_HELD,
  STORAGE_LOT_HELD,
} from '#records/latex-workbook-held'
import { LATEX_SAMPLES, TESTS_LATEX } from '#records/laboratory'
import type { LatexSample } from '#records/laboratory-samples'
import type { TestSheet } from '#records/laboratory-sheets'
import { PERSONNEL, type Personnel } from '#records/personnel'
import { exportCheck, fillOf, firstDayOf, tonLo } from '#sanxuat/lytam/calculations'
import { meansOf, takenOver } from '#sanxuat/lytam/quality-results'
import { rowFault } from '#sanxuat/lytam/row-faults'
import { _gop, defaults, REWEIGHED, TOLERANCE } from '#sanxuat/lytam/specification'
import { userName } from '#utils/current-user'
import { addDays, showDay, today } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'
import type { Declaration } from '#records/declaration'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { isFactoryAdmin, mayInFactory, mayOnTabs } from './factory-rights'
import type { Ask, Rule, Rules } from './index'
import { changed, staff } from './people'
import { insist, noted } from './refusal'

type Action = 'create' | 'edit' | 'delete'
const anyAction: readonly Action[] = ['create', 'edit', 'delete']

const may = (ask: Ask, action: Action, book?: string) => mayInFactory(ask, 'lytam', action, book)
const worksOn = (ask: Ask, ...books: string[]) =>
  books.some((book) => anyAction.some((action) => may(ask, action, book)))
/** Changes something in any of the books. */
const worksHere = (ask: Ask) => anyAction.some((action) => mayOnTabs(ask, action, 'lytam'))

const readings = new Set('drc tsc nh3 ph vfa mg koh mst suaLuc suaBoi'.split(' '))
/** The factory's laboratory brings its readings into rows that others have made, and into the results of a day. */
const onlyReadings = (before: Data, after: Data): boolean =>
  changed({ doc: before, next: after }).every(
    (key) =>
      readings.has(key) ||
      ((key === 'tl' || key === 'nl') && onlyReadings((before[key] ?? {}) as Data, (after[key] ?? {}) as Data)),
  )

// ---- what rows may hold

/** Nobody is refused for what stood there before. A device whose clock runs ahead at midnight writes tomorrow. */
function isReal(declaration: Declaration | undefined, before: Data | undefined, after: Data | undefined): boolean {
  const words = declaration && after ? rowFault(declaration, before, after, addDays(today(), 1)) : ''
  return insist(!words, words)
}

type Entries = Record<string, Data | undefined> | null | undefined
/** The same for each entry of a map. */
const areReal = (declaration: Declaration, before: Entries, after: Entries) =>
  changed({ doc: before ?? {}, next: after ?? {} }).every((id) => isReal(declaration, before?.[id], after?.[id]))

/** Rows bear the name of who wrote them last; readings come into them under their own. */
function areSigned({ caller, get }: Ask, before: Entries, after: Entries) {
  const person = get(`${PERSONNEL}/${caller?.uid}`) as Personnel | null
  // Where the record has no name, the page takes the account's address.
  const names = [userName(person), userName({ email: caller?.email }), person?.username, caller?.uid]
  const strange = changed({ doc: before ?? {}, next: after ?? {} }).find((id) => {
    const [was, row] = [before?.[id] ?? {}, after?.[id]]
    if (!row?.suaBoi || names.includes(row.suaBoi as string)) return false
    return row.suaBoi !== was.suaBoi || !onlyReadings(was, row)
  })
  return insist(!strange, 'Người ghi không phải là bạn. Tải lại trang rồi ghi lần nữa.')
}

function hasRealRows(ask: Ask): boolean {
  const { doc, next } = ask
  const fed = (next?.ho ?? {}) as Record<string, FeedBatch>
  const known = (doc?.ho ?? {}) as Record<string, FeedBatch>
  const early = Object.entries(fed).some(
    ([id, { ngayLT }]) => ngayLT && ngayLT < String(next!.ngay) && ngayLT !== known[id]?.ngayLT,
  )
  insist(!early, 'Ngày ly tâm: trước ngày sản xuất')
  return Object.keys(dayBooks).every((book) => {
    const rows = [doc?.[book], next?.[book]] as [Entries, Entries]
    const declaration = BOOKS_HELD[book as keyof typeof BOOKS_HELD]
    return (!declaration || areReal(declaration, ...rows)) && areSigned(ask, ...rows)
  })
}

/** Of a receipt of the weighbridge the book takes no more than came, whoever changes the row. */
function holdsReceipts({ doc, next, get }: Ask): boolean {
  const rows = Object.values((next as WorkbookDay | null)?.xe ?? {})
  const before = (doc as WorkbookDay | null)?.xe ?? {}
  const grown = Object.entries((next as WorkbookDay | null)?.xe ?? {}).filter(
    ([id, { wex, nhan }]) => wex && (nhan ?? 0) > (before[id]?.nhan ?? 0),
  )
  return grown.every(([, { wex, xe }]) => {
    const receipt = get(`${HARVEST}/${wex!.id}`) as Pick<HarvestRecord, 'muNuoc'> | null
    if (!receipt?.muNuoc) return true // the weighbridge sent it anew, under another id
    const taken = sum(rows.map((row) => (row.wex?.id === wex!.id ? row.nhan : 0)))
    const words = `Xe ${xe}: ${showNumber(taken, 0)} kg, phiếu cân WEX chỉ có ${showNumber(receipt.muNuoc, 0)} kg`
    return insist(taken <= receipt.muNuoc * REWEIGHED + TOLERANCE, words)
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
  if (!after) return may(ask, 'delete', book)
  if ((field === 'xe' || field === 'ho' ? !!before : field === 'clNgay') && onlyReadings(before ?? {}, after))
    if (worksOn(ask, 'ptn')) return true
  // A result of the day and by-products are entered into cards that are always there.
  if (field === 'clNgay') return may(ask, 'edit', book)
  if (field === 'phuPham') return may(ask, 'edit', book) || may(ask, 'edit')
  const isNew = field === 'may' ? !(before as MachineDay | undefined)?.cyc?.length : !before
  return may(ask, isNew ? 'create' : 'edit', book)
}

// ---- the books tell the same: what a lot holds follows from transfers and slips, which are written with it

const lotAfter = ({ after }: Ask, id: string) => {
  const lot = after(`${STORAGE_LOTS}/${id}`)
  return lot && ({ ...lot, id } as StorageLot)
}
const alike = (fill: Fill | null | undefined, counted: Fill | null | undefined) =>
  (['kg', 'lit', 'n'] as const).every((field) => (fill?.[field] ?? 0) === (counted?.[field] ?? 0))

/** The lots of the transfers that are written hold what the day brought. */
function reachesLots(ask: Ask) {
  const [before, next] = [ask.doc, ask.next] as [WorkbookDay | null, WorkbookDay]
  const [old, now] = [before?.tc ?? {}, next.tc ?? {}]
  const rows = changed({ doc: old, next: now }).flatMap((id): (TransferRow | undefined)[] => [old[id], now[id]])
  return rows.every((row) => {
    const lot = row?.loId && lotAfter(ask, row.loId)
    return !lot || alike(lot.nhap?.[next.ngay!], fillOf(next, lot))
  })
}

/** What a slip takes of a lot, in whole kilograms. */
const takenBy = (slip: Data | null, lot: string) =>
  Math.round(sum(((slip as ExportSlip | null)?.rows ?? []).filter(({ loId }) => loId === lot).map(({ kg }) => kg)))

/** Nothing comes into a lot but by transfers, and nothing leaves it but by slips, never more than it holds. */
function followsBooks(ask: Ask) {
  const { id, after } = ask
  const [before, next] = [ask.doc ?? {}, ask.next ?? {}] as unknown as [Partial<StorageLot>, StorageLot]
  const [fills, exports] = [next.nhap ?? {}, next.xuat ?? {}]
  const filled = changed({ doc: before.nhap ?? {}, next: fills }).every((day) =>
    alike(fills[day], fillOf(after(`${WORKBOOK_DAYS}/${FAC}_${day}`) ?? {}, { ...next, id })),
  )
  const kg = (map: Record<string, LotExport> | undefined, slip: string) => map?.[slip]?.kg ?? 0
  const shipped = changed({ doc: before.xuat ?? {}, next: exports })
  const more = shipped.some((slip) => kg(exports, slip) > kg(before.xuat, slip))
  return (
    filled &&
    shipped.every((slip) => kg(exports, slip) === takenBy(after(`${EXPORT_SLIPS}/${slip}`), id)) &&
    (!more || tonLo(next).ton >= -2 * TOLERANCE) // both the slip and its entry are rounded
  )
}

/** Latex leaves a lot that is closed and has not failed its tests. */
function mayLeave({ id, doc, next, get }: Ask): boolean {
  const [before, lot] = [doc ?? {}, next ?? {}] as unknown as [Partial<StorageLot>, StorageLot]
  const exports = lot.xuat ?? {}
  if (!Object.keys(exports).some((slip) => exports[slip]!.kg > (before.xuat?.[slip]?.kg ?? 0))) return true
  insist(lot.status !== 'nap', `Lô ${lot.code ?? id} đang nạp — chốt đầy bồn trước khi xuất.`)
  const settings = get(`${WORKBOOK_SETTINGS}/${FAC}`) as WorkbookSettings | null
  const { [lot.loai === 'LA' ? 'LA' : 'HA']: limits } = _gop(defaults.TCVN6314, settings?.TCVN6314)
  const check = exportCheck(lot, limits)
  insist(check, `Lô ${lot.code ?? id} chưa có kết quả kiểm nghiệm — chưa được xuất.`)
  return insist(
    check!.verdict.dat !== false,
    `Lô ${lot.code ?? id} chưa đạt TCVN 6314:2013 (${check!.verdict.loi.join('; ')}).`,
  )
}

/** The lots of a slip name it with what it takes. */
function isTaken(ask: Ask) {
  const slips = [ask.doc, ask.next] as (ExportSlip | null)[]
  return slips
    .flatMap((slip) => slip?.rows ?? [])
    .every(({ loId }) => {
      const lot = loId && lotAfter(ask, loId)
      return !lot || (lot.xuat?.[ask.id]?.kg ?? 0) === takenBy(ask.next, lot.id)
    })
}

function mayWriteDay(ask: Ask) {
  const { doc, next } = ask
  if (isFactoryAdmin(ask)) return true
  if (!worksHere(ask) || !next || next.factory !== FAC || ask.id !== `${FAC}_${String(next.ngay)}`) return false
  if (!reachesLots(ask)) return false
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

/** The entries of a map of the storage book, each asked for by what happens to it. */
const mayChangeEntries = (ask: Ask, field: string, otherwise: (entry: string) => boolean = () => false) => {
  const [before, after] = [(ask.doc?.[field] ?? {}) as Data, (ask.next?.[field] ?? {}) as Data]
  return changed({ doc: before, next: after }).every((entry) => {
    const actions: Action[] = !after[entry] ? ['delete'] : before[entry] ? ['edit'] : ['create', 'edit']
    return actions.some((action) => may(ask, action, 'bon')) || otherwise(entry)
  })
}
const keepsLots = (ask: Ask) => may(ask, 'edit', 'bon')

/** Who brings what into a lot. What no line names is settled when the lot is made. */
const lotParts: Record<string, (ask: Ask) => boolean> = {
  nhap: (ask) => worksOn(ask, 'tc', 'cl', 'ptn'),
  xuat: (ask) => worksOn(ask, 'xuat'),
  // The first slip takes a full lot out of the tanks' hands.
  status: (ask) => keepsLots(ask) || (ask.doc?.status === 'day' && ask.next?.status === 'xuat' && worksOn(ask, 'xuat')),
  // The factory's laboratory has one result of its own for each day.
  kn: (ask) => mayChangeEntries(ask, 'kn', (entry) => entry.startsWith('ptn_') && worksOn(ask, 'ptn')),
  xuLy: (ask) => mayChangeEntries(ask, 'xuLy'),
  mauQLCL: (ask) => mayChangeEntries(ask, 'mauQLCL'),
  ...Object.fromEntries(['code', 'ngayDay', 'ngayKetThuc', 'ghiChu'].map((field) => [field, keepsLots])),
}
/** Who may send a lot's sample to the quality laboratory: only as a new one that waits for its results. */
export const sendsSample = (ask: Ask) =>
  !ask.doc &&
  ask.next?.nguon === 'lytam' &&
  ask.next.status === 'pending' &&
  !ask.next.result &&
  ask.next.batchPKN === ask.id &&
  may(ask, 'create', 'bon')

/** Readings by their days tell what a lot is like, and movements what it held: none is older than the lot. */
function followsFirstLatex({ doc, next }: Ask) {
  const lot = next as unknown as StorageLot | null
  const first = lot ? firstDayOf(lot) : ''
  return (['kn', 'xuLy', 'xuat'] as const).every((map) => {
    const [before, after] = [doc?.[map], lot?.[map]].map((one) => (one ?? {}) as Record<string, { ngay?: string }>)
    const early = Object.keys(after!).some((id) => {
      const day = after![id]?.ngay
      return !!day && day < first && day !== before![id]?.ngay
    })
    return insist(!early, `Ngày trước khi lô bắt đầu nạp (${showDay(first)})`)
  })
}

/** Under the laboratory's number stands what it measured, and nothing else. */
function bearsItsResults({ doc, next, find }: Ask) {
  const [before, after] = [doc?.kn, next?.kn].map((kn) => (kn ?? {}) as Record<string, LotResult>)
  const forged = changed({ doc: before!, next: after! }).some((id) => {
    const { pkn = '', nguon, ...result } = after![id] ?? ({} as LotResult)
    if (!pkn && !nguon) return false
    const samples = find(LATEX_SAMPLES, 'batchPKN', '==', pkn) as unknown as LatexSample[]
    return !samples.some(({ prepDate, sampleDate }) => {
      const sheets = find(TESTS_LATEX, 'testDate', '==', prepDate || sampleDate) as unknown as TestSheet[]
      const measured = Object.entries(takenOver(meansOf(sheets, String(pkn))))
      return measured.every(([key, value]) => (result[key as keyof typeof result] ?? null) === value)
    })
  })
  return noted(!forged, 'results that the laboratory did not measure')
}

const followUps = new Set(['capNhatLuc', 'eudr'])

function mayWriteLot(ask: Ask) {
  if (isFactoryAdmin(ask)) return true
  if (!ask.next || !worksHere(ask) || !followsBooks(ask)) return false
  if (!ask.doc)
    return (
      (may(ask, 'create', 'tc') || may(ask, 'edit', 'tc')) &&
      ['kn', 'xuLy', 'mauQLCL'].every((field) => !Object.keys((ask.next![field] ?? {}) as Data).length)
    )
  return changed(ask).every(
    (field) => followUps.has(field) || (Object.hasOwn(lotParts, field) && lotParts[field]!(ask)),
  )
}

/** Two people who write a slip at once are proposed the same number. */
const isOnlyNumber = ({ id, doc, next, find }: Ask) =>
  !next || next.so === doc?.so || !find(EXPORT_SLIPS, 'so', '==', next.so).some((other) => other.id !== id)

const read: Rule['read'] = (ask) => !!staff(ask)

export const rules: Rules = {
  [WORKBOOK_DAYS]: {
    holds: DAY_HELD,
    read,
    write: (ask) => mayWriteDay(ask) && hasRealRows(ask) && holdsReceipts(ask),
  },
  [STORAGE_LOTS]: {
    holds: STORAGE_LOT_HELD,
    read,
    write: (ask) =>
      mayWriteLot(ask) &&
      followsFirstLatex(ask) &&
      (['kn', 'xuLy'] as const).every((map) => areSigned(ask, ask.doc?.[map] as Entries, ask.next?.[map] as Entries)) &&
      areReal(LOT_RESULT_HELD, ask.doc?.kn as Entries, ask.next?.kn as Entries) &&
      areReal(ADJUSTMENT_HELD, ask.doc?.xuLy as Entries, ask.next?.xuLy as Entries) &&
      bearsItsResults(ask) &&
      mayLeave(ask),
  },
  [EXPORT_SLIPS]: {
    read,
    holds: SLIP_HELD,
    write: (ask) =>
      may(ask, !ask.next ? 'delete' : ask.doc ? 'edit' : 'create', 'xuat') &&
      isOnlyNumber(ask) &&
      (isFactoryAdmin(ask) || isTaken(ask)),
  },
  [WORKBOOK_SETTINGS]: { holds: SETTINGS_HELD, read, write: (ask) => ask.id === FAC && may(ask, 'edit') },
}

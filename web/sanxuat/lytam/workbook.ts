// The state of the workbook, `TabLyTam`: the chosen day and book, what its live documents hold, who may do what, and the
// way in which rows are written. Each file in `books/` adds its own operations.
import { redraw } from '#components/screens'
import {
  type BookRows,
  EXPORT_SLIPS,
  type ExportSlip,
  FAC,
  STORAGE_LOTS,
  type StorageLot,
  type TruckRow,
  WORKBOOK_DAYS,
  WORKBOOK_SETTINGS,
  type WorkbookDay,
  type WorkbookSettings,
} from '#records/latex-workbook'
import { BOOKS_HELD } from '#records/latex-workbook-held'
import { bookLabels, tabLabels } from '#sanxuat/core/rights'
import { holdRecord, mustBeSent } from '#sanxuat/own-records'
import { newCode } from '#utils/codes'
import { userName } from '#utils/current-user'
import { today } from '#utils/dates'
import {
  collection,
  db,
  deleteField,
  doc,
  type DocumentReference,
  FieldPath,
  type FirestoreError,
  getDoc,
  getDocsFromServer,
  onSnapshot,
  query,
  type QuerySnapshot,
  serverTimestamp,
  updateDoc,
  where,
} from '#utils/db'
import { withWaiting } from '#utils/live-list'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { onChanged } from '#utils/news'
import { whileThere } from '#utils/outbox'
import { whenSaved } from '#utils/when-saved'
import { checkState, openLot, trucksOfTank } from './calculations'
import { rowFault } from './row-faults'
import { applySettings } from './specification'
import { SxPerm } from '#sanxuat/perm'

export type BookKey = 'tq' | 'pl1' | 'ptn' | 'xe' | 'ho' | 'may' | 'tc' | 'cl' | 'bon' | 'xuat' | 'nxt' | 'cd' | 'truy'
export type Action = 'view' | 'create' | 'edit' | 'delete'
type LotIds = readonly (string | null | undefined)[]

/** Books add the operations that others call: `declare module '#sanxuat/lytam/workbook' { interface LyTam { … } }`. */
export interface LyTam {
  _ngay: string
  _buoc: BookKey
  /** The lot that is open in the storage book. */
  _loChon: string | null
  /** The chosen day; empty while nobody has written it. */
  _doc: WorkbookDay
  /** The chosen day is known: an empty `_doc` says that there is nothing. */
  _docOk: boolean
  _unDay: { day: string; stop: () => void } | null
  _lots: StorageLot[]
  _unLo: (() => void) | null
  _xuat: ExportSlip[]
  _unXuat: (() => void) | null
  _cauHinh: WorkbookSettings | null

  // Called across books. Not all may be there: `await TabLyTam._dongBoEudr?.([lot.id], true)`.
  /** Adds up again what the day's transfers brought into these lots. */
  _dongBoNhap?: (day: string, lots: LotIds) => Promise<unknown>
  /** Copies lots for traceability; `quiet`: without messages. */
  _dongBoEudr?: (lots: LotIds, quiet?: boolean) => Promise<number>
  /** The same for all lots that latex of this day may have reached. */
  _dongBoEudrTheoNgay?: (day: string) => Promise<unknown>
  moLo?: (lot: string) => void
  truyLo?: (lot: string) => void
  moPP?: () => unknown
  /** The lot view's samples at the quality laboratory. */
  _veQLCL?: (lot: StorageLot) => unknown
  _taiQLCL?: (lot: StorageLot) => Promise<unknown>
  /** The next print goes into a spreadsheet. */
  _cheDoExcel?: () => void
  /** Prints a form; subtitle and body are templates. */
  _in?: (
    form: string,
    title: string,
    subtitle: unknown,
    body: unknown,
    captions?: readonly string[] | null,
    portrait?: boolean,
  ) => unknown
}

export const TabLyTam = {
  _ngay: today(),
  _buoc: 'tq',
  _loChon: null,
  _doc: {},
  _docOk: false,
  _unDay: null,
  _lots: [],
  _unLo: null,
  _xuat: [],
  _unXuat: null,
  _cauHinh: null,
} as unknown as LyTam

/** Adds operations to `TabLyTam`; at the end of each book's file. */
export const addToWorkbook = (members: object) => Object.assign(TabLyTam, members)

/** An operation by its name, as buttons call it; undefined where its book is missing. */
export const operation = (name: string) =>
  (TabLyTam as unknown as Record<string, ((...args: unknown[]) => unknown) | undefined>)[name]

// ---- people and rights

export const nguoi = () => ({ uid: modules.currentUser?.id ?? '', ten: userName() })
/** As rows name who wrote them. */
export const signature = () => nguoi().ten || nguoi().uid

/** Books without rights of their own follow those of the storage tanks; the overview those of the tab. */
const stageOf: Partial<Record<BookKey, string>> = { nxt: 'bon', cd: 'bon', truy: 'bon' }
const _soQ = (book: BookKey) => stageOf[book] ?? (Object.hasOwn(bookLabels, book) ? book : null)
/** Whose right is asked: that of the book in front, of another one, or (`true`) of the tab as a whole. */
type Whose = boolean | BookKey
const stage = (whose: Whose) => (whose === true ? null : _soQ(whose || TabLyTam._buoc))

const words: Record<Action, string> = { view: 'xem', create: 'nhập', edit: 'sửa', delete: 'xóa' }

/** May the person do this? For what is drawn. */
export const quyen = (action: Action, whose: Whose = false): boolean =>
  SxPerm.can('lytam', action, stage(whose)) ?? action === 'view'

/** The same for what is done: says so when the answer is no. `if (!chan('edit')) return` */
export function chan(action: Action, whose: Whose = false): boolean {
  if (quyen(action, whose)) return true
  const label = SxPerm.LT_STAGE_LABELS[stage(whose) ?? '']
  notify(`Bạn không có quyền ${words[action]}${label ? ` ở sổ ${label}` : ` ở tab ${tabLabels.lytam}`}`, 'error')
  return false
}

// ---- the chosen day's rows

export const refNgay = (day = TabLyTam._ngay) =>
  doc(db, WORKBOOK_DAYS, `${FAC}_${day}`) as DocumentReference<WorkbookDay>
export const lotRef = (id: string) => doc(db, STORAGE_LOTS, id) as DocumentReference<StorageLot>

/** Another day as it is stored; null when nobody has written it. A failed read is thrown. */
export const _docNgay = async (day: string): Promise<WorkbookDay | null> => (await getDoc(refNgay(day))).data() ?? null

export type Row<Book extends keyof BookRows> = BookRows[Book] & { id: string }

/** The rows of a book on the chosen day. */
export const hang = <Book extends keyof BookRows>(book: Book): Row<Book>[] =>
  Object.entries(TabLyTam._doc[book] ?? {}).map(([id, row]) => ({ ...(row as BookRows[Book]), id }))

export const findRow = <Book extends keyof BookRows>(book: Book, id: string | undefined | null) =>
  id ? hang(book).find((row) => row.id === id) : undefined

export const idMoi = (prefix: string) => newCode(prefix)

const isMap = (value: unknown): value is Record<string, unknown> =>
  !!value && typeof value === 'object' && !Array.isArray(value)
const alike = (a: unknown, b: unknown) => JSON.stringify(a ?? null) === JSON.stringify(b ?? null)

/** What a form changed of the row that it first showed. Lists count as a whole. */
export function changesOf(now: object, shown: object): Record<string, unknown> {
  const before = shown as Record<string, unknown>
  const changed: Record<string, unknown> = {}
  for (const [key, value] of Object.entries(now)) {
    const old = Object.hasOwn(before, key) ? before[key] : undefined
    if (isMap(value) && isMap(old)) {
      const inside = changesOf(value, old)
      if (Object.keys(inside).length) changed[key] = inside
    } else if (!alike(value, old)) changed[key] = value
  }
  return changed
}

const dayStamps = () => ({ updatedAt: serverTimestamp(), updatedBy: nguoi().uid })
export const rowStamps = () => ({ suaLuc: new Date().toISOString(), suaBoi: signature() })

/**
 * The arguments of a write that changes only this row, for batches and transactions:
 * `transaction.set(...rowWrite('tc', id, row, day))`.
 */
export const rowWrite = <Book extends keyof BookRows>(
  book: Book,
  id: string,
  row: Partial<BookRows[Book]>,
  day = TabLyTam._ngay,
) =>
  [
    refNgay(day) as DocumentReference,
    { factory: FAC, ngay: day, ...dayStamps(), [book]: { [id]: { ...row, ...rowStamps() } } },
    { merge: true },
  ] as const

/** Without a network the server would refuse it hours later, when nobody looks. */
function canBe(book: keyof BookRows, before: object | undefined, after: object) {
  const words = BOOKS_HELD[book] ? rowFault(BOOKS_HELD[book], { ...before }, { ...after }) : ''
  if (words) throw new Error(words)
}

/**
 * Writes one row; all others stay, and of this one the fields that are not named. Of an edited row hand over how the form
 * first showed it: then only what the person changed is written. True once the server has it, false while the device
 * holds it for a better network; a refusal is thrown.
 */
export async function _ghiDong<Book extends keyof BookRows>(
  book: Book,
  id: string,
  row: Partial<BookRows[Book]>,
  day = TabLyTam._ngay,
  shown?: object,
): Promise<boolean> {
  if (shown && day === TabLyTam._ngay && TabLyTam._docOk && !findRow(book, id))
    throw new Error('Dòng này vừa bị người khác xoá.')
  const fields = (shown ? changesOf(row, shown) : row) as typeof row
  if (shown && !Object.keys(fields).length) return true
  canBe(book, shown, { ...shown, ...row })
  return _ghiCacDong(book, { [id]: fields }, day, !!shown)
}

/** By path, the values inside. */
const leaves = (path: string, value: unknown): [path: string, value: unknown][] =>
  isMap(value) ? Object.entries(value).flatMap(([name, one]) => leaves(`${path}.${name}`, one)) : [[path, value]]

/** Several rows at once. `corrects`: one that is stored, and must still be there. */
export async function _ghiCacDong<Book extends keyof BookRows>(
  book: Book,
  rows: Record<string, Partial<BookRows[Book]>>,
  day: string,
  corrects = false,
): Promise<boolean> {
  const all = Object.entries(rows)
  const there = await whileThere(async (transaction) => {
    for (const [id, row] of all) transaction.set(...rowWrite(book, id, row, day))
  })
  if (there) return true
  const signed = all.flatMap(([id]) => leaves(`${book}.${id}`, rowStamps()))
  return _giuNgay(day, Object.fromEntries(leaves(book, rows)), {
    along: Object.fromEntries(signed),
    row: corrects ? `${book}.${all[0]![0]}` : undefined,
  })
}

/** Without a line: values of a day, by path, wait on the device. */
export const _giuNgay = (
  day: string,
  values: Record<string, unknown>,
  { along, ...held }: NonNullable<Parameters<typeof holdRecord>[3]> = {},
) =>
  holdRecord(refNgay(day), false, values, {
    ...held,
    along: { factory: FAC, ngay: day, updatedBy: nguoi().uid, ...along },
    seen: day === TabLyTam._ngay && TabLyTam._docOk ? TabLyTam._doc : undefined,
  })

/**
 * Corrects a row that has figures which follow from its cells. `follows` reckons them from the row as it is stored at that
 * moment with what this person changed: two people may mend different cells at once. It throws `Refused` where they do
 * not fit together. True and false as of `_ghiDong`.
 */
export async function _suaDong<Book extends keyof BookRows>(
  book: Book,
  id: string,
  row: Partial<BookRows[Book]>,
  { day, shown, follows }: { day: string; shown: object; follows: (row: BookRows[Book]) => Partial<BookRows[Book]> },
): Promise<boolean> {
  const changes = changesOf(row, shown) as typeof row
  if (!Object.keys(changes).length) return true
  const whole = (stored: object) => ({ ...changes, ...follows({ ...stored, ...changes } as BookRows[Book]) })
  const there = await whileThere(async (transaction) => {
    const stored = (await transaction.get(refNgay(day))).data()?.[book] as Record<string, object> | undefined
    if (!stored?.[id]) throw new Error('Dòng này vừa bị người khác xoá.')
    const now = whole(stored[id])
    canBe(book, stored[id], { ...stored[id], ...now })
    transaction.set(...rowWrite(book, id, now, day))
  })
  if (there) return true
  const known = findRow(book, id) ?? shown
  const now = whole(known)
  canBe(book, known, { ...known, ...now })
  return _ghiCacDong(book, { [id]: now }, day, true)
}

/** The arguments of an update that takes a row out, for batches and transactions. */
export const rowRemoval = (book: keyof BookRows, id: string, day = TabLyTam._ngay) =>
  [
    refNgay(day) as DocumentReference,
    new FieldPath(book, id),
    deleteField(),
    ...Object.entries(dayStamps()).flat(),
  ] as const

export async function _xoaDong(book: keyof BookRows, id: string, day = TabLyTam._ngay): Promise<boolean> {
  mustBeSent(WORKBOOK_DAYS, refNgay(day).id, `${book}.${id}.`)
  return whenSaved(updateDoc(...rowRemoval(book, id, day)))
}

// ---- trucks and lots of the state

/** The chosen day's trucks in a feed tank: {n, kg, qk}. */
export const _hoTuXe = (tank: string | number | null | undefined) =>
  trucksOfTank(Object.values<TruckRow>(TabLyTam._doc.xe ?? {}), tank)
export const loById = (id: string | null | undefined) => TabLyTam._lots.find((lot) => lot.id === id)
/** A tank's lot that is not finished; undefined for an empty tank. */
export const loMoCuaBon = (tank: number | string | null | undefined) => openLot(TabLyTam._lots, tank)
/** A tank's lots as the server has them: who opens a new one must not miss the last. */
export const lotsOfTank = async (tank: number | string | null | undefined): Promise<StorageLot[]> => {
  const wanted = [where('factory', '==', FAC), where('bon', '==', Number(tank))]
  const { docs } = await getDocsFromServer(query(collection(db, STORAGE_LOTS), ...wanted))
  return docs.map((one) => ({ ...one.data(), id: one.id }) as StorageLot)
}
/** Birthday `sn`, next check `ke`, whether it is late `tre`, age in days `tuoi`. */
export const _trangThaiKiem = (lot: StorageLot) => checkState(lot, today())

// ---- live documents

/** What became of the day's last listener: an error, or whether this device still holds writes. */
export const sync = { problem: '', waiting: false, answered: false }

/** Whether the lists of lots and slips are known: an empty one says nothing before. */
export const lists: Record<'lots' | 'slips', 'asked' | 'known' | 'failed'> = { lots: 'asked', slips: 'asked' }
const heard = (list: keyof typeof lists, { empty, metadata }: QuerySnapshot) => {
  if (!empty || !metadata.fromCache) lists[list] = 'known'
}

function failed(what: string) {
  return (error: FirestoreError) => console.error(`[LyTam] ${what}`, error)
}

/** The chosen day as the store has it. */
let stored: WorkbookDay | undefined
/** The database client still holds writes of it. */
let pending = false
/** With what waits on this device. */
function layWaiting() {
  const { path, id } = refNgay(TabLyTam._unDay?.day)
  const known = stored && { ...stored, id }
  const [day] = withWaiting<WorkbookDay & { id: string }>(known ? [[path, known]] : [], (_, one) => one === path)
  const { id: _id, ...now } = day ?? { id }
  TabLyTam._doc = now
  TabLyTam._docOk ||= !!day
  sync.waiting = pending || day !== known
}
onChanged('outbox', () => {
  if (!TabLyTam._unDay) return
  layWaiting()
  redraw()
})

export function _ngheNgay(day: string) {
  if (TabLyTam._unDay?.day === day) return
  try {
    TabLyTam._unDay?.stop()
  } catch {
    // it had ended by itself
  }
  Object.assign(TabLyTam, { _doc: {}, _docOk: false })
  Object.assign(sync, { problem: '', waiting: false, answered: false })
  const listener = { day, stop: () => {} }
  TabLyTam._unDay = listener
  stored = undefined
  pending = false
  layWaiting()
  listener.stop = onSnapshot(
    refNgay(day),
    { includeMetadataChanges: true },
    (snapshot) => {
      if (TabLyTam._unDay !== listener) return
      pending = snapshot.metadata.hasPendingWrites
      stored = snapshot.data({ serverTimestamps: 'estimate' })
      layWaiting()
      // Without a network the device cannot tell whether a day is empty.
      TabLyTam._docOk ||= snapshot.exists() || !snapshot.metadata.fromCache
      sync.answered ||= !snapshot.metadata.fromCache
      redraw()
    },
    (error) => {
      if (TabLyTam._unDay !== listener) return
      console.error('[LyTam]', error)
      sync.problem = error.message
      TabLyTam._unDay = null // asking for the day again starts anew
      redraw()
    },
  )
}

const compare = (a: string | number = '', b: string | number = '') => (a < b ? -1 : +(a > b))

/** One listener for the life of the page; after an error the next opening of the tab starts another. */
export function _ngheLo() {
  TabLyTam._unLo ??= onSnapshot(
    query(collection(db, STORAGE_LOTS), where('factory', '==', FAC)),
    (found) => {
      heard('lots', found)
      TabLyTam._lots = found.docs
        .map((one) => ({ ...one.data({ serverTimestamps: 'estimate' }), id: one.id }) as StorageLot)
        .sort((a, b) => a.bon - b.bon || compare(b.ngayBatDau, a.ngayBatDau) || b.lan - a.lan)
      redraw()
    },
    (error) => {
      TabLyTam._unLo = null
      lists.lots = 'failed'
      failed('lots')(error)
      redraw()
    },
  )
}

const showSlips: readonly BookKey[] = ['xuat', 'nxt', 'bon']

export function _ngheXuat() {
  TabLyTam._unXuat ??= onSnapshot(
    query(collection(db, EXPORT_SLIPS), where('factory', '==', FAC)),
    (found) => {
      heard('slips', found)
      TabLyTam._xuat = found.docs
        .map((one) => ({ ...one.data({ serverTimestamps: 'estimate' }), id: one.id }) as ExportSlip)
        .sort((a, b) => compare(b.ngay, a.ngay) || compare(b.so ?? '', a.so ?? ''))
      if (showSlips.includes(TabLyTam._buoc)) redraw()
    },
    (error) => {
      TabLyTam._unXuat = null
      lists.slips = 'failed'
      failed('slips')(error)
      redraw()
    },
  )
}

export const refCauHinh = () => doc(db, WORKBOOK_SETTINGS, FAC)
let unSettings: (() => void) | null = null

export function _ngheCauHinh() {
  unSettings ??= onSnapshot(
    refCauHinh(),
    (snapshot) => {
      TabLyTam._cauHinh = (snapshot.data() as WorkbookSettings | undefined) ?? null
      applySettings(TabLyTam._cauHinh)
      redraw()
    },
    (error) => {
      unSettings = null
      failed('settings')(error)
    },
  )
}

// ---- choosing

const _ve = redraw

export function chonBuoc(book: BookKey) {
  TabLyTam._buoc = book
  if (book !== 'bon') TabLyTam._loChon = null
  redraw()
}

export function chonNgay(day: string) {
  if (!day) return
  TabLyTam._ngay = day
  _ngheNgay(day)
  redraw()
}

addToWorkbook({
  _ve,
  chonBuoc,
  chonNgay,
  chan,
  quyen,
  hang,
  _ghiDong,
  _xoaDong,
  _docNgay,
  _hoTuXe,
  _trangThaiKiem,
  loById,
  loMoCuaBon,
  _ngheNgay,
  _ngheLo,
  _ngheXuat,
})
publish({ TabLyTam })

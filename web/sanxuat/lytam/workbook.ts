// The state of the workbook, `TabLyTam`: the chosen day and book, what its live documents hold, and who may do what. Each
// file in `books/` adds its own operations.
import { redraw } from '#components/screens'
import { forgetMessages } from '#components/toast'
import {
  type BookRows,
  EXPORT_SLIPS,
  type ExportSlip,
  FAC,
  STORAGE_LOTS,
  type StorageLot,
  type TruckRow,
  type LastEdit,
  WORKBOOK_DAYS,
  WORKBOOK_SETTINGS,
  type WorkbookDay,
  type WorkbookSettings,
} from '#records/latex-workbook'
import { bookLabels, tabLabels } from '#sanxuat/core/rights'
import { today } from '#utils/dates'
import {
  collection,
  db,
  doc,
  type DocumentReference,
  type FirestoreError,
  getDoc,
  getDocsFromServer,
  onSnapshot,
  query,
  type QuerySnapshot,
  where,
} from '#utils/db'
import { networkIsAway } from '#utils/network'
import { withWaiting } from '#utils/lists/live-list'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { whileNetworkHolds } from '#utils/network'
import { isOffline } from '#utils/documents/when-saved'
import { checkState } from './core/lot-tests'
import { trucksOfTank } from './core/masses'
import { openLot } from './core/stock'
import { knowsAlso, signature } from '#sanxuat/late-work'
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

  // Called across books. Not all may be there: `await TabLyTam._dongBoNhap?.(day, lots)`.
  /** Adds up again what the day's transfers brought into these lots. */
  _dongBoNhap?: (day: string, lots: LotIds) => Promise<unknown>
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

export { signedInPerson, rowStamps, signature } from '#sanxuat/late-work'

/** Books without rights of their own follow those of the storage tanks; the overview those of the tab. */
const stageOf: Partial<Record<BookKey, string>> = { nxt: 'bon', cd: 'bon', truy: 'bon' }
const stageOfBook = (book: BookKey) => stageOf[book] ?? (Object.hasOwn(bookLabels, book) ? book : null)
/** Whose right is asked: that of the book in front, of another one, or (`true`) of the tab as a whole. */
type Whose = boolean | BookKey
const stage = (whose: Whose) => (whose === true ? null : stageOfBook(whose || TabLyTam._buoc))

const words: Record<Action, string> = { view: 'xem', create: 'nhập', edit: 'sửa', delete: 'xóa' }

/** May the person do this? For what is drawn. */
export const mayDo = (action: Action, whose: Whose = false): boolean =>
  SxPerm.can('lytam', action, stage(whose)) ?? action === 'view'

/** Whoever enters rows takes his own out again: one that he entered twice. */
export const mayRemove = (row: LastEdit | undefined, whose: Whose = false) =>
  mayDo('delete', whose) || (!!row && row.suaBoi === signature() && mayDo('create', whose))

/** The same for what is done: says so when the answer is no. `if (!chan('edit')) return` */
export function mayOrRefuse(action: Action, whose: Whose = false): boolean {
  const label = SxPerm.LT_STAGE_LABELS[stage(whose) ?? '']
  const place = label ? `sổ ${label}` : `tab ${tabLabels.lytam}`
  return SxPerm.guard('lytam', action, stage(whose), `Bạn không có quyền ${words[action]} ở ${place}`)
}

// ---- the chosen day's rows

export const refNgay = (day = TabLyTam._ngay) =>
  doc(db, WORKBOOK_DAYS, `${FAC}_${day}`) as DocumentReference<WorkbookDay>
export const lotRef = (id: string) => doc(db, STORAGE_LOTS, id) as DocumentReference<StorageLot>

/** Another day as it is stored; null when nobody has written it. A failed read is thrown. */
export const readDay = async (day: string): Promise<WorkbookDay | null> => (await getDoc(refNgay(day))).data() ?? null

export type Row<Book extends keyof BookRows> = BookRows[Book] & { id: string }

/** The rows of a book on the chosen day. */
export const bookRows = <Book extends keyof BookRows>(book: Book): Row<Book>[] =>
  Object.entries(TabLyTam._doc[book] ?? {}).map(([id, row]) => ({ ...(row as BookRows[Book]), id }))

export const findRow = <Book extends keyof BookRows>(book: Book, id: string | undefined | null) =>
  id ? bookRows(book).find((row) => row.id === id) : undefined

// ---- trucks and lots of the state

/** The chosen day's trucks in a feed tank: {n, kg, qk}. */
export const dayTrucksOfTank = (tank: string | number | null | undefined) =>
  trucksOfTank(Object.values<TruckRow>(TabLyTam._doc.xe ?? {}), tank)
export const loById = (id: string | null | undefined) => TabLyTam._lots.find((lot) => lot.id === id)
/** A tank's lot that is not finished; undefined for an empty tank. */
export const loMoCuaBon = (tank: number | string | null | undefined) => openLot(TabLyTam._lots, tank)
/**
 * A tank's lots as the server has them: who opens a new one must not miss the last. Without a network those that this device
 * knows; what they are good for is asked again when it arrives.
 */
export async function lotsOfTank(tank?: number | string | null): Promise<StorageLot[]> {
  const wanted = [where('factory', '==', FAC), ...(tank ? [where('bon', '==', Number(tank))] : [])]
  try {
    if (!networkIsAway() || listState.lots !== 'known') {
      const { docs } = await whileNetworkHolds(getDocsFromServer(query(collection(db, STORAGE_LOTS), ...wanted)))
      return docs.map((one) => ({ ...one.data(), id: one.id }) as StorageLot)
    }
  } catch (error) {
    if (!isOffline(error) || listState.lots !== 'known') throw error
  }
  return TabLyTam._lots.filter(({ bon }) => !tank || bon === Number(tank))
}
/** Birthday `sn`, next check `ke`, whether it is late `tre`, age in days `tuoi`. */
export const checkStateToday = (lot: StorageLot) => checkState(lot, today())

// ---- live documents

/** What became of the day's last listener: an error, or whether this device still holds writes. */
export const daySync = { problem: '', waiting: false, answered: false }

/** Whether the lists of lots and slips are known: an empty one says nothing before. */
export const listState: Record<'lots' | 'slips', 'asked' | 'known' | 'failed'> = { lots: 'asked', slips: 'asked' }
const heard = (list: keyof typeof listState, { empty, metadata }: QuerySnapshot) => {
  if (!empty || !metadata.fromCache) listState[list] = 'known'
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
  daySync.waiting = pending || day !== known
}

const compare = (a: string | number = '', b: string | number = '') => (a < b ? -1 : +(a > b))
/** Lots and slips as the store has them, by path. */
const rows = { lots: [] as (readonly [string, StorageLot])[], slips: [] as (readonly [string, ExportSlip])[] }
function fillLists() {
  const of = (name: string) => (_: unknown, path: string) => path.startsWith(`${name}/`)
  TabLyTam._lots = withWaiting(rows.lots, of(STORAGE_LOTS)).sort(
    (a, b) => a.bon - b.bon || compare(b.ngayBatDau, a.ngayBatDau) || b.lan - a.lan,
  )
  TabLyTam._xuat = withWaiting(rows.slips, of(EXPORT_SLIPS)).sort(
    (a, b) => compare(b.ngay, a.ngay) || compare(b.so ?? '', a.so ?? ''),
  )
}
onChanged('outbox', () => {
  if (!TabLyTam._unDay) return
  layWaiting()
  fillLists()
  redraw()
})
knowsAlso((path) =>
  path === refNgay().path
    ? [TabLyTam._doc].find((day) => TabLyTam._docOk || Object.keys(day).length)
    : [...TabLyTam._lots, ...TabLyTam._xuat].find(({ id }) => path.endsWith(`/${id}`)),
)

/** Without a network a day is filled in that nobody can read now: what others have written there comes in later. */
export const isDayUnread = () => !TabLyTam._docOk && networkIsAway()

export function listenToDay(day: string) {
  if (TabLyTam._unDay?.day === day) return
  try {
    TabLyTam._unDay?.stop()
  } catch {
    // it had ended by itself
  }
  Object.assign(TabLyTam, { _doc: {}, _docOk: false })
  Object.assign(daySync, { problem: '', waiting: false, answered: false })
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
      daySync.answered ||= !snapshot.metadata.fromCache
      redraw()
    },
    (error) => {
      if (TabLyTam._unDay !== listener) return
      console.error('[LyTam]', error)
      daySync.problem = error.message
      TabLyTam._unDay = null // asking for the day again starts anew
      redraw()
    },
  )
}

const rowsOf = <Row>({ docs }: QuerySnapshot) =>
  docs.map((one) => [one.ref.path, { ...one.data({ serverTimestamps: 'estimate' }), id: one.id } as Row] as const)

/** One listener for the life of the page; after an error the next opening of the tab starts another. */
export function listenToLots() {
  TabLyTam._unLo ??= onSnapshot(
    query(collection(db, STORAGE_LOTS), where('factory', '==', FAC)),
    (found) => {
      heard('lots', found)
      rows.lots = rowsOf(found)
      fillLists()
      redraw()
    },
    (error) => {
      TabLyTam._unLo = null
      listState.lots = 'failed'
      failed('lots')(error)
      redraw()
    },
  )
}

const showSlips: readonly BookKey[] = ['xuat', 'nxt', 'bon']

export function listenToSlips() {
  TabLyTam._unXuat ??= onSnapshot(
    query(collection(db, EXPORT_SLIPS), where('factory', '==', FAC)),
    (found) => {
      heard('slips', found)
      rows.slips = rowsOf(found)
      fillLists()
      if (showSlips.includes(TabLyTam._buoc)) redraw()
    },
    (error) => {
      TabLyTam._unXuat = null
      listState.slips = 'failed'
      failed('slips')(error)
      redraw()
    },
  )
}

export const refCauHinh = () => doc(db, WORKBOOK_SETTINGS, FAC)
let unSettings: (() => void) | null = null

export function listenToSettings() {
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

export function chonBuoc(book: BookKey) {
  TabLyTam._buoc = book
  forgetMessages()
  if (book !== 'bon') TabLyTam._loChon = null
  redraw()
}

export function chooseDay(day: string) {
  if (!day) return
  TabLyTam._ngay = day
  forgetMessages()
  listenToDay(day)
  redraw()
}

addToWorkbook({
  _ve: redraw,
  chonBuoc,
  chonNgay: chooseDay,
  chan: mayOrRefuse,
  quyen: mayDo,
  hang: bookRows,
  _docNgay: readDay,
  _hoTuXe: dayTrucksOfTank,
  _trangThaiKiem: checkStateToday,
  loById,
  loMoCuaBon,
  _ngheNgay: listenToDay,
  _ngheLo: listenToLots,
  _ngheXuat: listenToSlips,
})
publish({ TabLyTam })

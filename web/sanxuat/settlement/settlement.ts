// The settlement of materials, `TabVatTu`: the months of a year as they are stored, and what is written into them.
import { tellBoth } from '#utils/together/both-told'
import { fieldAt, withFields } from '#utils/documents/field-at'
import { ask, askOnce, type Dialog } from '#components/dialog'
import { whenSent } from '#utils/network'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { WorkbookDay } from '#records/latex-workbook'
import {
  MATERIALS_SETTLEMENT,
  type MaterialNorms,
  monthId,
  NORMS_ID,
  SETTLED_CELLS_FIELDS,
  SETTLED_SITE,
  type SettledMonth,
} from '#records/materials-settlement'
import { tabLabels } from '#sanxuat/core/rights'
import { LATE_RECORDS, type LateRecord } from '#utils/offline/late-records'
import { changesTo } from '#sanxuat/lines/core/late-changes'
import { readDays } from '#sanxuat/lytam/days'
import { holdRecord } from '#components/forms/held-records'
import { thisMoment, today } from '#utils/dates'
import { faultOf } from '#utils/documents/declared'
import { collection, db, deleteField, doc, type FirestoreError, onSnapshot, query, where } from '#utils/db'
import { withWaiting } from '#utils/lists/live-list'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { dropEntry, waitingEntries, whileThere } from '#utils/offline/outbox'
import { round } from '#utils/numbers'
import type { RunningTotalCheck, ReadMonth } from './core/sheets'
import { MATERIALS } from './core/catalogue'
import { figureText, readFigure } from './core/numbers'
import { bangQT, monthInWork } from './core/table'
import { SxPerm } from '#sanxuat/perm'
import { merge } from '#utils/together/merge'

export type SettlementView = 'qt' | 'sl' | 'nam'
export interface PendingImport {
  ten: string
  nam: number
  ds: ReadMonth[]
  kiem: RunningTotalCheck
  /** Sheets that were left out: of months to come, and without figures. */
  laterSheets: readonly string[]
  emptySheets: readonly string[]
  /** What these months had when the preview opened, by month. */
  storedMonths: Record<number, SettledMonth | undefined>
}

export const TabVatTu = {
  _nam: 0,
  _thang: 0,
  /** The months of the year that have a record. */
  _thangs: {} as Record<number, SettledMonth>,
  _ch: {} as MaterialNorms,
  _xem: 'qt' as SettlementView,
  _nhap: null as PendingImport | null,
  init,
  luuO,
  luuGT,
  layLyTam,
  khoiPhuc,
  dongModal,
}
publish({ TabVatTu })

// ---- rights

const words = { create: 'nhập', edit: 'sửa' }
export const maySettle = (action: keyof typeof words) => !!SxPerm.can('vattu', action)
export const requireRight = (action: keyof typeof words): boolean =>
  SxPerm.guard('vattu', action, null, `Bạn không có quyền ${words[action]} ở tab ${tabLabels.vattu}`)

// ---- the year in view

export const syncState = { problem: '', waiting: new Set<number>(), answered: false }
let listening: { year: number; stop: () => void } | null = null
let stopNorms: (() => void) | null = null

export const monthRef = (month = TabVatTu._thang, year = TabVatTu._nam) =>
  doc(db, MATERIALS_SETTLEMENT, monthId(year, month))
export const normsRef = () => doc(db, MATERIALS_SETTLEMENT, NORMS_ID)

type Month = SettledMonth & { id: string }
/** The year in view as the store has it, by path. */
let stored: [path: string, month: Month][] = []
let storedNorms: MaterialNorms = {}
/** What waits on this device stands in its cells. */
function layWaiting() {
  const isOfYear = ({ nam }: Month, path: string) =>
    path.startsWith(`${MATERIALS_SETTLEMENT}/`) && nam === TabVatTu._nam
  const months = withWaiting(stored, isOfYear)
  TabVatTu._thangs = Object.fromEntries(months.map(({ id: _id, ...month }) => [month.thang, month]))
  const norms = normsRef()
  const [now] = withWaiting([[norms.path, { ...storedNorms, id: norms.id }]], () => false)
  TabVatTu._ch = now!
  const held = new Set(waitingEntries.flatMap(({ problem, data }) => (problem ? [] : (data as Partial<LateRecord>).id)))
  syncState.waiting = new Set(months.flatMap(({ id, thang }) => (held.has(id) ? thang : [])))
}
onChanged('outbox', () => {
  if (!listening) return
  layWaiting()
  redraw()
})

const valuesOf = (data: object) => (data as LateRecord).values
const refusedHere = () => {
  const { path } = monthRef()
  return waitingEntries.filter(({ kind, problem, data }) => {
    const { collection: name, id } = data as LateRecord
    return kind === LATE_RECORDS && problem && `${name}/${id}` === path
  })
}
/** What the server refused of a cell of the month in view: it stands there until somebody decides. */
export function refusedIn(path: string) {
  const entry = refusedHere()
    .reverse()
    .find(({ data }) => path in valuesOf(data))
  return entry && { value: valuesOf(entry.data)[path], problem: entry.problem! }
}

/** At every opening of the tab. */
function init() {
  if (!TabVatTu._nam) {
    const { nam, thang } = monthInWork(today())
    Object.assign(TabVatTu, { _nam: nam, _thang: thang })
  }
  stopNorms ??= onSnapshot(
    normsRef(),
    (snapshot) => {
      storedNorms = snapshot.data() ?? {}
      layWaiting()
      redraw()
    },
    (error) => {
      stopNorms = null
      console.error('[VatTu] norms', error)
    },
  )
  followYear()
}

export function followYear() {
  const year = TabVatTu._nam
  if (listening?.year === year) return
  listening?.stop()
  stored = []
  layWaiting()
  Object.assign(syncState, { problem: '', answered: false })
  const listener = { year, stop: () => {} }
  listening = listener
  listener.stop = onSnapshot(
    query(collection(db, MATERIALS_SETTLEMENT), where('factory', '==', SETTLED_SITE), where('nam', '==', year)),
    { includeMetadataChanges: true },
    ({ docs, metadata }) => {
      if (listening !== listener) return
      stored = docs.map((one) => [one.ref.path, { ...(one.data() as SettledMonth), id: one.id }])
      layWaiting()
      // Without a network the device cannot tell whether there is nothing.
      syncState.answered ||= docs.length > 0 || !metadata.fromCache
      redraw()
    },
    (error: FirestoreError) => {
      if (listening !== listener) return
      console.error('[VatTu]', error)
      listening = null // asking for the year again starts anew
      syncState.problem = error.message
      redraw()
    },
  )
}

export function chooseInView(changes: Partial<Pick<typeof TabVatTu, '_nam' | '_thang' | '_xem'>>) {
  Object.assign(TabVatTu, changes)
  pullResult.text = ''
  followYear()
  redraw()
}

// ---- writing a month

export const settlementStamps = () => ({
  suaLuc: thisMoment().toISOString(),
  suaBoi: me.name || me.id,
})

/** One after the other: the last of two values typed into one cell stays. */
let turn: Promise<unknown> = Promise.resolve()
/** What this page has written last, by record and place: no colleague's value. */
const writtenHere = new Map<string, unknown>()
/** Whether this is what stood in the cell before the person typed. */
type WasShown = (stored: unknown) => boolean
const isText = (shown: string | undefined, textOf: (stored: unknown) => string): WasShown | undefined =>
  shown === undefined ? undefined : (stored) => textOf(stored) === shown
/** By path; null takes a value away. What was refused in these places before is settled with it. */
function write(values: Record<string, unknown>, title: string, wasShown?: WasShown) {
  const { _nam: nam, _thang: thang } = TabVatTu
  const along = { factory: SETTLED_SITE, nam, thang, ...settlementStamps() }
  const fields = Object.fromEntries(Object.entries(values).map(([path, value]) => [path, value ?? deleteField()]))
  const [ref, seen] = [monthRef(), TabVatTu._thangs[thang]]
  const earlier = refusedHere().filter(({ data }) => Object.keys(valuesOf(data)).some((path) => path in values))
  const mine = turn.then(async () => {
    const there = await whileThere(async (transaction) => {
      const month = wasShown && (await transaction.get(ref)).data()
      for (const [path, value] of Object.entries(month ? values : {})) {
        const now = fieldAt(month, path) ?? null
        const known = [value, writtenHere.get(`${ref.path} ${path}`)].includes(now) || wasShown!(now)
        if (!known) tellBoth(path, { mine: value, stored: now })
      }
      transaction.set(ref, withFields({}, { ...along, ...fields }), { merge: true })
    })
    for (const [path, value] of Object.entries(values)) writtenHere.set(`${ref.path} ${path}`, value)
    const heading = `Quyết toán vật tư ${thang}/${nam}: ${title}`
    if (!there) await holdRecord(ref, false, values, { along, seen, title: heading })
    for (const entry of earlier) await dropEntry(entry)
  })
  turn = mine.catch(() => {})
  return mine
}

async function saved(values: Record<string, unknown>, title: string, wasShown?: WasShown) {
  try {
    await write(values, title, wasShown)
    return true
  } catch (error) {
    console.error('[VatTu]', error)
    showToast(`Lỗi lưu: ${reasonOf(error)}`, 'error')
    return false
  }
}

/** A number as the cells show it. */
export const cellNumber = (value: unknown) => figureText(value as number | null | undefined, 4)

/** A slip of a digit is ten times the norm; honest months are near it. */
const SLIP_FACTOR = 5
function farFromNorm(id: string, used: number | null) {
  const row = bangQT(TabVatTu._thangs, TabVatTu._thang, TabVatTu._ch).find((one) => one.id === id)
  if (!row?.dm || used === null || row.dmNguon === 'tt' || used <= row.dm * SLIP_FACTOR) return ''
  return `${row.t}: ${figureText(used)} ${row.dv}, định mức tháng chỉ ${figureText(row.dm)} ${row.dv}`
}

/**
 * One cell; an empty one is removed. 'refused': the text is no number or the right is missing, and nothing was written.
 * `shown`: what stood there before, as `cellNumber` writes it.
 */
async function luuO(
  truong: 'sl' | 'tt' | 'dmTay',
  id: string,
  v: string,
  shown?: string,
): Promise<boolean | 'refused'> {
  if (!requireRight('edit')) return 'refused'
  const number = readFigure(v)
  if (v.trim() && number === null) {
    showToast(`Số không hợp lệ: ${v}`, 'warning')
    return 'refused'
  }
  const fault = faultOf(SETTLED_CELLS_FIELDS, truong, number)
  if (fault && !fault.unlikely) {
    showToast(fault.text, 'error')
    return 'refused'
  }
  const doubts = [fault?.text ?? '', truong === 'tt' ? farFromNorm(id, number) : ''].filter(Boolean)
  if (!(await askOnce(doubts, {}))) return 'refused'
  const name = bangQT(TabVatTu._thangs, TabVatTu._thang, TabVatTu._ch).find((one) => one.id === id)?.t ?? id
  return saved({ [`${truong}.${id}`]: number }, `${name} ${cellNumber(number)}`, isText(shown, cellNumber))
}

async function luuGT(v: string, shown?: string) {
  return (
    requireRight('edit') &&
    saved(
      { giaiTrinh: v.trim() || null },
      v,
      isText(shown, (text) => (text ?? '') as string),
    )
  )
}

// ---- output from the centrifuge workbook

/** What the last pull found, beside its button. */
export const pullResult = { text: '' }
const tell = (text: string) => {
  pullResult.text = text
  redraw()
}

type Kind = 'HA' | 'LA'
/** Kilograms of centrifuged latex by kind, and the days that have some. */
export function latexOf(days: readonly WorkbookDay[]) {
  const kg: Record<Kind, number> = { HA: 0, LA: 0 }
  const counted = days.filter(({ tc }) => {
    const rows = Object.values(tc ?? {}).flatMap(({ loai, kgTay, kg: mass, lit, tyTrong }) => {
      const litres = readFigure(lit)
      const own =
        readFigure(kgTay) ?? readFigure(mass) ?? (litres === null ? 0 : litres * (readFigure(tyTrong) || 0.94))
      return own && (loai === 'HA' || loai === 'LA') ? [{ loai, own }] : []
    })
    for (const { loai, own } of rows) kg[loai] += own
    return rows.length > 0
  })
  return { kg, days: counted.length }
}

async function layLyTam() {
  if (!requireRight('edit')) return
  const { _nam: year, _thang: month } = TabVatTu
  const prefix = `${year}-${String(month).padStart(2, '0')}`
  tell(' đang đọc sổ…')
  try {
    const days = Object.values(await readDays(`${prefix}-01`, `${prefix}-31`))
    const { kg, days: count } = latexOf(days)
    if (year !== TabVatTu._nam || month !== TabVatTu._thang) return
    if (!count) return tell(` Sổ bồn trung chuyển tháng ${month}/${year} chưa có lượt nào — nhập tay.`)
    const [ha, la] = [round(kg.HA / 1000, 3), round(kg.LA / 1000, 3)]
    const { ha: typedHa, la: typedLa } = TabVatTu._thangs[month]?.sl ?? {}
    const isOther = [typedHa ?? ha, typedLa ?? la].some((typed, at) => Number(typed) !== [ha, la][at])
    const question = {
      title: `Thay số đã nhập của tháng ${month}/${year}?`,
      text: `Đang có: HA ${figureText(typedHa)} t · LA ${figureText(typedLa)} t. Theo sổ: HA ${figureText(ha)} t · LA ${figureText(la)} t.`,
      yes: 'Thay theo sổ',
      no: 'Giữ số đang có',
    }
    if (isOther && !(await ask(question))) return tell('')
    if (year !== TabVatTu._nam || month !== TabVatTu._thang) return
    await write({ 'sl.ha': ha, 'sl.la': la }, `HA ${figureText(ha)} t · LA ${figureText(la)} t`)
    tell(` ✓ ${count} ngày có số: HA ${figureText(ha)} t · LA ${figureText(la)} t`)
  } catch (error) {
    console.error('[VatTu]', error)
    tell('')
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

// ---- norms

let dialog: Dialog | undefined
export const keepDialog = (opened: Dialog) => (dialog = opened)
function dongModal() {
  dialog?.close()
  dialog = undefined
}

export const heldText = () => ` — trên máy này, sẽ gửi ${whenSent()}`
/** What others changed since they were `shown` stays. False while it waits for the network. */
export async function storeNorms(shown: MaterialNorms, mine: Pick<MaterialNorms, 'cach' | 'norm' | 'ky'>) {
  const there = await whileThere(async (transaction) => {
    const stored = ((await transaction.get(normsRef())).data() ?? {}) as MaterialNorms
    const merged = (Object.keys(mine) as (keyof typeof mine)[]).map((key) => [
      key,
      merge<object>({ shown: shown[key] ?? {}, mine: mine[key]!, stored: stored[key] ?? {} }),
    ])
    transaction.set(normsRef(), {
      ...stored,
      factory: SETTLED_SITE,
      ...Object.fromEntries(merged),
      ...settlementStamps(),
    })
  })
  const { fields } = changesTo(shown, mine)
  const said = Object.entries(fields).map(([path, value]) => {
    const material = MATERIALS.find(({ id }) => id === path.split('.')[1])
    return `${material?.t ?? 'người ký'} ${typeof value === 'number' ? figureText(value, 4) : String(value ?? 'theo QĐ 868')}`
  })
  const along = { factory: SETTLED_SITE, ...settlementStamps() }
  const title = `Định mức vật tư: ${said.join('; ')}`
  return !!there || holdRecord(normsRef(), false, fields, { along, seen: shown, title })
}

async function khoiPhuc() {
  if (!requireRight('edit')) return
  const sure = await ask({
    title: 'Khôi phục định mức',
    text: 'Đưa toàn bộ định mức và cách tính về đúng QĐ 868? (người ký giữ nguyên)',
    yes: 'Khôi phục',
  })
  if (!sure) return
  try {
    const sent = await storeNorms(TabVatTu._ch, { cach: {}, norm: {} })
    dongModal()
    showToast(`Đã khôi phục QĐ 868${sent ? '' : heldText()}`, 'success')
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

/** The months with a record, in their order. */
export const monthsWithData = () =>
  Object.keys(TabVatTu._thangs)
    .map(Number)
    .sort((a, b) => a - b)

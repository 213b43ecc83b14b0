// What a workbook of tapping panels would change in the catalog: nothing is deleted, periods end and others begin.
import type { Panel } from '#records/panels'
import type { WithId } from '#sanluong/page'
import { addDays, showDay, today, dayOf } from '#utils/dates'
import { readNumber, showNumber } from '#utils/numbers'
import { unaccented } from '#utils/text'
import { doiName, toName, workerName } from '#sanluong/core/names'
import { doubtOfDay } from '#sanluong/core/old-year'
import { heldSince, takenLater } from './hand-over-day'
import { panelKindOf, currentPeriods, panelGroupNames, isVacant, panelKey, sessionOf } from './panel-code'
import type { ImportRow } from './panel-sheet'

export type Period = WithId<Panel>
type Current = Period & { _ds: string }

export type PlanKind = 'moi' | 'chuyento' | 'doicn' | 'doitt' | 'ngung' | 'giu'

/** In the order in which they are shown. */
export const PLAN_KINDS: Record<PlanKind, { label: string; look: string; text: string }> = {
  ngung: { label: 'Ngừng', look: 'k-st bad', text: 'đang có trong danh mục nhưng không có trong file' },
  chuyento: { label: 'Chuyển điểm tiếp nhận', look: 'k-st warn', text: 'phần cạo sang điểm tiếp nhận khác' },
  doicn: { label: 'Đổi công nhân', look: 'k-st info', text: 'người cạo khác với danh mục' },
  doitt: { label: 'Đổi thông tin', look: 'k-st info', text: 'diện tích, số cây hoặc thông tin khác' },
  moi: { label: 'Mới', look: 'k-st ok', text: 'mã chưa có trong danh mục' },
  giu: { label: 'Giữ nguyên', look: 'k-st', text: 'khớp với danh mục, không ghi gì' },
}

/** The fields that a row of the file decides. */
export interface NewValues {
  idnhanvien: string
  idbophan: string
  idphongban: string
  idvc_danhmuc_lo: string
  idphiencao: string
  nhom: string
  stt_phancao: number | null
  dien_tich?: number | null
  so_cay_cao?: number | null
}

const LABELS: Record<keyof NewValues, string> = {
  idbophan: 'Điểm tiếp nhận',
  idnhanvien: 'Công nhân',
  idphongban: 'Đội',
  idvc_danhmuc_lo: 'Lô',
  idphiencao: 'Phiên',
  nhom: 'Nhóm',
  stt_phancao: 'STT',
  dien_tich: 'Diện tích',
  so_cay_cao: 'Số cây',
}

export interface Difference {
  f: keyof NewValues
  l: string
  a: unknown
  b: unknown
}

export interface PlanItem {
  kind: PlanKind
  ma: string
  /** First day of the new period, or the first day without the panel. */
  D: string
  /** Row and values of the file; a stop has none. */
  x?: ImportRow
  nv?: NewValues
  /** The period that runs now, and its first day. */
  cur?: Current
  curD?: string
  diff?: Difference[]
  err?: string
  /** The running period began on the same day: it is corrected in place. */
  sameDay?: boolean
  /** Why it is stopped; `huy`: its period has not begun and goes to the trash. */
  why?: string
  huy?: boolean
}

export interface ImportPlan {
  items: PlanItem[]
  by: Record<PlanKind, PlanItem[]>
  Dstop: string
  errs: PlanItem[]
}

const _pciNew = (row: ImportRow): NewValues => ({
  idnhanvien: row.cn,
  idbophan: row.toId,
  idphongban: row.doiId,
  idvc_danhmuc_lo: row.loCode,
  idphiencao: row.phien,
  nhom: row.isPhu ? panelGroupNames.phu : panelGroupNames.chinh,
  stt_phancao: row.stt || null,
  dien_tich: row.dt,
  so_cay_cao: row.socay,
})

const sameNumber = (one: unknown, other: unknown) => {
  const [a, b] = [readNumber(one), readNumber(other)]
  return a === b || (a !== null && b !== null && Math.abs(a - b) < 1e-9)
}
const plain = (value: unknown) => String(value ?? '').trim()

function same(field: keyof NewValues, cur: Panel, next: NewValues) {
  if (field === 'dien_tich' || field === 'so_cay_cao') return sameNumber(cur[field], next[field])
  if (field === 'nhom') return panelKindOf(cur) === (unaccented(next.nhom).includes('phu') ? 'phu' : 'chinh')
  if (field === 'idphiencao') return sessionOf(cur) === next.idphiencao.toUpperCase()
  return plain(cur[field]) === plain(next[field])
}

const _pciDiff = (cur: Panel, next: NewValues): Difference[] =>
  (Object.keys(LABELS) as (keyof NewValues)[]).flatMap((f) =>
    same(f, cur, next) ? [] : { f, l: LABELS[f], a: cur[f], b: next[f] },
  )

export const panelLastDay = (panel: Panel) => dayOf(panel.ngay_hethieuluc) || '9999-12-31'

export interface PlanBasis {
  /** All rows of the file: what another reception point lists is not missing. */
  file: readonly ImportRow[]
  /** All periods that are not in the trash. */
  periods: readonly Period[]
}

/** The changes that these rows mean for the reception points. */
export function planImport(
  rows: readonly ImportRow[],
  points: ReadonlySet<string>,
  { file, periods }: PlanBasis,
): ImportPlan {
  const now = today()
  const current = currentPeriods(periods.filter((panel) => panelLastDay(panel) >= now))
  const lastDays = new Map<string, string>()
  for (const panel of periods) {
    const key = panelKey(panel.idvc_phancao)
    if (panelLastDay(panel) < now && panelLastDay(panel) > (lastDays.get(key) ?? ''))
      lastDays.set(key, panelLastDay(panel))
  }
  const codes = new Set(file.flatMap(({ ma, expected }) => [panelKey(ma), panelKey(expected)]))
  const lots = new Set(rows.map(({ loCode }) => loCode))
  const days = new Map<string, number>()

  const items = rows.map((x): PlanItem => {
    const D = x.ngay || now
    days.set(D, (days.get(D) ?? 0) + 1)
    const key = panelKey(x.ma)
    const cur = current.get(key)
    const nv = _pciNew(x)
    // A column that the file does not have leaves the values as they are.
    if (nv.dien_tich === undefined) nv.dien_tich = cur?.dien_tich ?? null
    if (nv.so_cay_cao === undefined) nv.so_cay_cao = cur?.so_cay_cao ?? null
    const item = { ma: x.ma, D, x, nv }
    if (!cur || panelLastDay(cur) < D) {
      const last = lastDays.get(key) ?? ''
      const err = `Ngày hiệu lực ${showDay(D)} nằm trong kỳ cũ (đến ${showDay(last)}) — không nhập lùi được`
      return { ...item, kind: 'moi', ...(last >= D && { err }) }
    }
    const diff = _pciDiff(cur, nv)
    const differs = (field: keyof NewValues) => diff.some(({ f }) => f === field)
    const curD = cur._ds
    const known = { ...item, cur, curD, diff }
    if (!diff.length) return { ...known, kind: 'giu' }
    const kind = differs('idbophan') ? 'chuyento' : differs('idnhanvien') ? 'doicn' : 'doitt'
    const taken = kind === 'doitt' ? '' : takenLater(cur, D)
    const before = D < curD ? `Ngày hiệu lực ${showDay(D)} TRƯỚC kỳ đang có (${showDay(curD)})` : taken
    return {
      ...known,
      kind,
      ...(before && { err: `${before} — không nhập lùi được` }),
      ...(D === curD && { sameDay: true }),
    }
  })

  let Dstop = now
  let most = 0
  for (const [day, count] of days) if (count > most) [Dstop, most] = [day, count]
  for (const [key, cur] of current) {
    const { idvc_phancao: ma, idvc_danhmuc_lo: lot = '', idbophan: point = '', _ds: curD } = cur
    if (codes.has(key) || panelLastDay(cur) < Dstop) continue
    const why = lots.has(lot)
      ? 'Lô có trong file nhưng không còn mã này'
      : points.has(point) && 'Thuộc điểm tiếp nhận được nhập nhưng lô không có trong file'
    if (!why) continue
    // A panel that has been tapped since keeps its period, also when the file is dated back: it ends today.
    const begun = curD < now
    const since = heldSince(cur)
    const D = begun && since >= Dstop ? (since > now ? since : now) : Dstop
    items.push({ kind: 'ngung', ma, D, cur, curD, why, huy: !begun && curD >= Dstop })
  }

  const by = Object.fromEntries(Object.keys(PLAN_KINDS).map((kind) => [kind, [] as PlanItem[]])) as ImportPlan['by']
  for (const item of items) by[item.kind].push(item)
  return { items, by, Dstop, errs: items.filter(({ err }) => err) }
}

/** Days of long ago from which panels that are tapped now would be somebody else's, or nobody's. */
export const oldDayDoubts = ({ items }: ImportPlan) => [
  ...new Set(items.flatMap(({ kind, cur, huy, D }) => (cur && kind !== 'giu' && !huy && doubtOfDay(D)) || [])),
]

export const countWrites = ({ items, by }: ImportPlan) => items.length - by.giu.length
/** Stopped panels that somebody taps. */
export const heldStops = ({ by }: ImportPlan) => by.ngung.filter(({ cur }) => !isVacant(cur!)).length

const NAMES: Partial<Record<keyof NewValues, (code: string) => string>> = {
  idnhanvien: (code) => workerName(code) && `${workerName(code)} (${code})`,
  idbophan: toName,
  idphongban: doiName,
  dien_tich: showNumber,
  so_cay_cao: showNumber,
}
/** A compared value as people read it. */
export const showValue = (field: keyof NewValues, value: unknown) =>
  NAMES[field]?.(plain(value)) || plain(value) || '(trống)'

export const dayBefore = (day: string) => showDay(addDays(day, -1))

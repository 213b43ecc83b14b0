// The production tables of the minutes, filled from the station's weighings, and the choice of the lots that count in them.
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { cnName, dates } from '#giamsatmu/page'
import { COL } from '#records/garden'
import type { Lot } from '#records/lots'
import type { ProductionBlock, ProductionKind } from '#records/supervision-minutes'
import { type Weighing, WEIGHINGS } from '#records/weighings'
import { lotKeyOf, lotsByKey } from '#sanluong/core/lot-key'
import { CatalogCache } from '#utils/lists/catalog-cache'
import { addDays, showDay, today } from '#utils/dates'
import { collection, db } from '#utils/db'
import { byText } from '#utils/text'
import { readMany } from '#utils/lists/whole-collection'
import { PRODUCTION } from './core/blocks'
import {
  weighedKg,
  chosenLots,
  corrections,
  DAYS_BACK,
  productionKinds,
  production,
  sourceOf,
  weighed,
} from './core/production'
import { type DayLot, form, storedBlock, typeField, typedIn } from './minutes'
import { bbBanBuoc, bbBanDong, bbBanMo, bbBanThoi, bbDangBan, isCancelled, type OverlayTask } from './overlay'

/** The block with what has been computed and chosen since it was saved. */
export const productionBlock = (): ProductionBlock => ({ ...storedBlock(PRODUCTION), ...typedIn(PRODUCTION) })
const keep = (fields: ProductionBlock) => {
  for (const [field, value] of Object.entries(fields)) typeField(PRODUCTION, field, value)
}

export const dayAndPoint = () => ({ ngay: dates.bbNgay || today(), toId: form.point })

// ---- lots

type NamedLot = Lot & { id: string }
let lots = new Set<string>()
/** By the keys of the codes that they have or had: weighings go on naming the panels of before a correction. */
let named = new Map<string, NamedLot>()

/** The names of lots; without them their codes are shown. */
export async function readLots() {
  if (lots.size) return
  const found = await CatalogCache.list<NamedLot>(db, COL.lo).catch(() => [])
  lots = new Set(found.map((lot) => lot.idvc_danhmuc_lo || lot.id))
  named = lotsByKey(found)
}
export const lotLabel = (code: string) => named.get(lotKeyOf(code))?.ten_lo || code
export const lotOfSlip = (slip: Weighing, kind: ProductionKind) => sourceOf(slip, kind, (code) => lots.has(code))

/** Null: all lots. */
export function lotsThatCount(kind: ProductionKind) {
  const { ngay, toId } = dayAndPoint()
  return chosenLots(productionBlock(), kind, ngay, toId)
}
export const doesLotCount = (code: string, kind: ProductionKind) => lotsThatCount(kind)?.includes(code) ?? true

// ---- the tables

/** What the last computation read, of `lastSlips.place`. */
export const lastSlips = { slips: [] as Weighing[], place: '' }

/** Reads the slips of ten days. */
export async function readSlips(day: string, point: string) {
  const conditions = [
    ['idbophan', '==', point],
    ['ngay', '>=', addDays(day, -DAYS_BACK)],
    ['ngay', '<=', day],
  ] as const
  const [found] = await Promise.all([readMany<Weighing>(collection(db, WEIGHINGS), conditions), readLots()])
  const slips = weighed(found.map(({ data }) => data))
  Object.assign(lastSlips, { slips, place: `${day} ${point}` })
  return slips
}

const tables = async (day: string, point: string) =>
  production(await readSlips(day, point), { day, counts: doesLotCount, lotOf: lotOfSlip, nameOf: cnName })

export async function fillTables(task: OverlayTask, day: string, _team: string, point: string) {
  const filled = await tables(day, point)
  bbBanThoi(task)
  keep(filled)
  redraw()
}

/** What the station has corrected since the tables were saved, and how to take it over. */
export async function reweighed() {
  const stored: ProductionBlock = storedBlock(PRODUCTION)
  if (!productionKinds.some((kind) => stored[kind]?.length)) return { news: [], take: () => {} }
  const { ngay, toId } = dayAndPoint()
  const now = await tables(ngay, toId)
  return { news: corrections(stored, now), take: () => keep(now) }
}

/** Fills the tables; within a longer step it takes that one's overlay. */
export async function bbSanLuong(outer?: OverlayTask) {
  const { ngay, toId } = dayAndPoint()
  if (!form.team || !toId) return showToast('Chọn đội và điểm tiếp nhận trước', 'error')
  const inner = !outer?.batDau
  if (inner && bbDangBan()) return
  const step = `Đang đọc phiếu cân ngày ${showDay(ngay)}…`
  const task = inner ? bbBanMo('Đang tải sản lượng', step) : outer
  if (!inner) bbBanBuoc(task, step)
  try {
    await fillTables(task, ngay, form.team, toId)
  } catch (error) {
    if (!inner || !isCancelled(error)) throw error
  } finally {
    if (inner) bbBanDong(task)
  }
}
export const bbAutoFill = () => bbSanLuong()

// ---- the choice of lots

/** Ticked lots of the open panel. */
export const tickedLots: Record<ProductionKind, Set<string>> = { nuoc: new Set(), tap: new Set() }

/** Lots of the day from which latex of the kind came: only these can be ticked. */
export const offeredLots = (kind: ProductionKind) => form.dayLots.filter((lot) => lot[kind])

function dayLots(slips: readonly Weighing[], day: string): DayLot[] {
  const found = new Map<string, DayLot>()
  for (const slip of slips.filter(({ ngay }) => ngay === day))
    for (const kind of productionKinds) {
      const code = lotOfSlip(slip, kind)
      if (!code || weighedKg(slip, kind) <= 0) continue
      const lot = found.get(code) ?? { code, label: lotLabel(code), nuoc: false, tap: false }
      found.set(code, { ...lot, [kind]: true })
    }
  return [...found.values()].sort(byText(({ label }) => label))
}

/** The slips of the chosen day and point, read once. */
export const slipsHere = ({ ngay, toId } = dayAndPoint()) =>
  lastSlips.place === `${ngay} ${toId}` ? lastSlips.slips : readSlips(ngay, toId)

export async function bbMoChonLo() {
  if (form.lotPanel) return bbDongPanelLo()
  const { ngay, toId } = dayAndPoint()
  if (!form.team || !toId) return showToast('Chọn đội và điểm tiếp nhận trước', 'error')
  form.dayLots = dayLots(await slipsHere(), ngay)
  if (!form.dayLots.length) return showToast('Ngày này điểm tiếp nhận chưa có phiếu cân nào ghi lô', 'info')
  for (const kind of productionKinds) {
    const codes = offeredLots(kind).map(({ code }) => code)
    const chosen = lotsThatCount(kind)
    tickedLots[kind] = new Set(codes.filter((code) => chosen?.includes(code) ?? true))
  }
  form.lotPanel = true
  redraw()
}
export function bbDongPanelLo() {
  form.lotPanel = false
  redraw()
}

/** One lot, or without a code all of the kind. */
export function bbTickLo(kind: ProductionKind, code: string | undefined, on: boolean) {
  for (const one of code ? [code] : offeredLots(kind).map((lot) => lot.code))
    if (on) tickedLots[kind].add(one)
    else tickedLots[kind].delete(one)
  redraw()
}

export async function bbApDungLo() {
  if (!productionKinds.some((kind) => tickedLots[kind].size)) return showToast('Phải tick ít nhất một lô', 'error')
  const { ngay, toId } = dayAndPoint()
  const [nuoc, tap] = productionKinds.map((kind) => {
    const all = offeredLots(kind)
    const some = all.filter(({ code }) => tickedLots[kind].has(code))
    const part = some.length < all.length ? some : []
    return {
      total: all.length,
      codes: part.map(({ code }) => code),
      labels: part.map(({ label }) => label).join(', '),
      none: all.length > 0 && !some.length,
    }
  }) as [Chosen, Chosen]
  keep({
    _loNgay: ngay,
    _loTo: toId,
    _loTong: form.dayLots.length,
    _loTongNuoc: nuoc.total,
    _loTongTap: tap.total,
    _loChonNuoc: nuoc.codes,
    _loChonTap: tap.codes,
    _loKhongNuoc: nuoc.none,
    _loKhongTap: tap.none,
    _loTenNuoc: nuoc.labels,
    _loTenTap: tap.labels,
    _loChon: undefined,
    _loTen: '',
  })
  bbDongPanelLo()
  await bbSanLuong()
}
interface Chosen {
  total: number
  codes: string[]
  labels: string
  none: boolean
}

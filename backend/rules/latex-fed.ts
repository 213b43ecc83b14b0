// How much latex of a storage lot its trucks and feed tanks explain: what the books add to that comes from nowhere.
import { vehicleKey } from '#eudr/blending/core/tanks'
import type { FinishedLot } from '#records/finished-lots'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import {
  FAC,
  STORAGE_LOTS,
  type StorageLot,
  type TruckRow,
  WORKBOOK_DAYS,
  type WorkbookDay,
} from '#records/latex-workbook'
import { _tcKg, feedMass, tonLo, truckTotals } from '#sanxuat/lytam/calculations'
import type { OriginDay } from '#sanxuat/lytam/origin'
import { showDay } from '#utils/dates'
import { round, showNumber, sum } from '#utils/numbers'
import { isDocumentId } from '#utils/text'
import type { Ask } from './index'
import type { originIn } from './latex-lots'
import { DIFFERS, WEIGHED_ANEW, RICHEST } from './lot-stock'
import { changed } from './people'
import { insist } from './refusal'

type Read = Pick<Ask, 'get' | 'earlier'>
type Known = NonNullable<ReturnType<typeof originIn>>
type Batch = OriginDay['ho'][number]

/** Dry rubber of latex as it is stored: the standard asks for 60 %. */
const STORED = 0.58

/** With the DRC by which it was accepted; what the workbook says counts where that does not tell. */
const asAccepted =
  ({ get }: Read) =>
  (row: TruckRow): TruckRow => {
    const truck = row.wex && isDocumentId(row.wex.id) ? (get(`${HARVEST}/${row.wex.id}`) as HarvestRecord | null) : null
    const { muNuoc = 0, qkMuNuoc = 0, drc = 0 } = truck ?? {}
    const share = (muNuoc && (qkMuNuoc / muNuoc) * 100) || drc || row.drc
    return { ...row, drc: share ? Math.min(share, RICHEST * 100) : share }
  }

/** Of the trucks that were emptied into a tank a batch has the part that was typed for it; else each has the same. */
function partOf(batch: Batch, day: WorkbookDay | null | undefined): number {
  const together = Object.values(day?.ho ?? {}).filter(({ hoSo }) => String(hoSo) === String(batch.hoSo))
  const typed = sum(together.map(({ kgMu }) => kgMu))
  return together.every(({ kgMu }) => kgMu) ? batch.kgMu! / typed : 1 / together.length
}

/** The most latex that a batch gives, kg: by its rubber, as its trucks brought it, else no more than was fed; null: unknown. */
function latexOf(batch: Batch, trucks: readonly TruckRow[], part: number): number | null {
  const { kg, qk, trucks: came } = feedMass(batch, trucks)
  const fresh = came.n ? Math.min(kg ?? Infinity, came.kg * part * WEIGHED_ANEW) : kg
  const dry = came.qk === null ? qk : came.qk * part
  return fresh === null || dry === null ? fresh : Math.min(fresh, (dry * DIFFERS) / STORED)
}

/**
 * The most latex behind a lot, kg, beside what the other lots took of the same days. Of days whose feed tanks are not known only
 * the fill is; and all of it came on trucks.
 */
function fedInto({ lot, ngays, days }: Known, read: Read) {
  const accepted = asAccepted(read)
  // What was added to a lot by hand came out of its days, too.
  const grown = new Map(
    (read.earlier(STORAGE_LOTS, 'factory', '==', FAC) as unknown as StorageLot[]).map((one) => {
      const { nhap, dieuChinh } = tonLo(one)
      return [one.id, nhap > 0 ? Math.max(1, 1 + dieuChinh / nhap) : 1]
    }),
  )
  const elsewhere = (day: string, kind = '') =>
    sum(
      Object.values(days[day]?.tc ?? {}).map((row) =>
        row.loId && row.loId !== lot.id && (!kind || row.loai === kind) ? _tcKg(row) * (grown.get(row.loId) ?? 1) : 0,
      ),
    )
  const fed = ngays.map(({ ngay, ho, kgVaoLo }) => {
    const tanks = ho.map((batch) => latexOf(batch, batch._xe.map(accepted), partOf(batch, days[batch._ngay])))
    const isKnown = tanks.length && !tanks.includes(null)
    return isKnown ? Math.max(0, sum(tanks) - elsewhere(ngay, lot.loai)) : Math.max(kgVaoLo, sum(tanks))
  })
  const { kg, drc } = truckTotals(Object.values(days).flatMap((day) => Object.values(day?.xe ?? {}).map(accepted)))
  const came = (kg * (drc ? (drc / 100) * DIFFERS : RICHEST)) / STORED
  return Math.min(sum(fed), Math.max(0, came - sum(ngays.map(({ ngay }) => elsewhere(ngay)))))
}

/** The day on which the latex of a truck went through the centrifuges into a lot; '' while it waits. `read`: the books. */
function centrifugedOn({ ho }: WorkbookDay, truck: TruckRow | undefined, read: Ask['get']): string {
  const batches = Object.values(ho ?? {}).filter(({ hoSo }) => !!truck?.ho && String(hoSo) === String(truck.ho))
  const made = batches.find(({ ngayLT, loai }) => {
    const day = ngayLT ? (read(`${WORKBOOK_DAYS}/${FAC}_${ngayLT}`) as WorkbookDay | null) : null
    return Object.values(day?.tc ?? {}).some((row) => row.loId && (!loai || row.loai === loai))
  })
  return made?.ngayLT ?? ''
}

/** A new import gives the record of a truck another id. */
const keyOf = ({ soXe, ngay, trip }: NonNullable<TruckRow['wex']>) => vehicleKey(soXe, ngay, trip)
/** Latex that is in a lot is not free for a blending tank: its truck stays in the books, and in a feed tank. */
export function keepsFedTrucks({ doc, next, get }: Ask): boolean {
  const [was, is] = [doc, next] as (WorkbookDay | null)[]
  if (!was || !changed({ doc, next }).includes('xe')) return true
  const now = Object.values(is?.xe ?? {})
  return Object.values(was.xe ?? {}).every((truck) => {
    if (!truck.wex) return true
    const same = now.filter(({ wex, ho }) => !!ho && !!wex && keyOf(wex) === keyOf(truck.wex!))
    if (same.length && sum(same.map(({ nhan }) => nhan)) * WEIGHED_ANEW >= (truck.nhan ?? 0)) return true
    const day = centrifugedOn(was, truck, get)
    const words = `Mủ của xe ${truck.xe} đã ly tâm ngày ${showDay(day)}: giữ dòng xe và hồ của nó. Nhập nhầm thì nhờ quản trị nhà máy.`
    return insist(!day, words)
  })
}

/** The workbook's lot holds more than its trucks and feed tanks explain, and more than its copy says by now: in words. */
export function unexplained(known: Known, copy: Pick<FinishedLot, 'totalKg'> | null | undefined, read: Read): string {
  const { nhap, dieuChinh } = tonLo(known.lot)
  const kg = round(nhap + dieuChinh)
  const most = fedInto(known, read)
  return kg <= Math.max(copy?.totalKg ?? 0, most)
    ? ''
    : `Lô ${known.lot.code}: ${showNumber(kg)} kg latex, mà mủ nước nạp ly tâm chỉ đủ ${showNumber(most, 0)} kg. Ghi đủ xe và hồ tiếp liệu, hoặc nhờ quản trị nhà máy.`
}

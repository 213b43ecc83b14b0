// What goes into a finished lot: bales of the tanks that it names, latex that is drawn once; and what the store gave out of it by
// vouchers stays a part of it.
import { isDeepStrictEqual } from 'node:util'
import { joinPath } from '#backend/documents/values'
import { unitsOf, unitWeight } from '#eudr/containers/core/shipped'
import { BLENDING, type BlendingTank, type Fill } from '#records/blending'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { baleLines } from '#sanxuat/bales/core/tank-lots'
import { lotCode, lotDay } from '#sanxuat/lots/core/finished-lots'
import { lotRange } from '#sanxuat/lots/core/lot-ranges'
import { heldBefore } from '#sanxuat/lots/core/top-up'
import { outByVouchers, weightOf } from '#sanxuat/warehouse/core/stock'
import { addDays, isDay, showDay } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'
import { dryIn, isSlip, normOf } from './balance'
import { goneOf, namesakes } from './factory-goods'
import type { Ask } from '#backend/rules/index'
import { changed } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'

/** By these a voucher finds its lot, and by its weight the store knows what is left. */
const TOLD =
  /^(code|lotCode|batchNM|materialSuffix|product|grade|factory|productionDate|packDate|topUps|total|weightKg|deletedAt)/

/** Nor does another lot of this number take over what was written for them. */
function takesNoVouchers(ask: Ask): boolean {
  const { id } = ask
  const [was, is] = [held(ask.doc), held(ask.next)].map((lot) => (lot ? [{ ...lot, id } as FinishedLot] : []))
  if (!is?.[0]) return true
  const { lots, vouchers } = namesakes(ask, lotCode(is[0]))
  const out = (lot: FinishedLot, own: FinishedLot[] = []) => outByVouchers(lot, vouchers, [...lots, ...own])
  const robbed = vouchers.length ? lots.find((lot) => out(lot, is) < out(lot, was) - 1) : undefined
  const words = `Phiếu kho của lô ${lotCode(robbed ?? {})} ngày ${showDay(lotDay(robbed ?? {}))} sẽ tính vào lô này: chọn số lô khác.`
  return insist(!robbed, words)
}

/** Goods that left by a voucher do not come back by another name of their lot, nor by another weight. */
export function keepsGivenOut(ask: Ask): boolean {
  const { id, doc, next } = ask
  const was = doc as FinishedLot | null
  if (next?.latexStorage || was?.latexStorage || !changed(ask).some((name) => TOLD.test(name))) return true
  if (!takesNoVouchers(ask)) return false
  if (!was || was.deletedAt) return true
  const { lots, vouchers } = namesakes(ask, lotCode(was))
  const outOf = (lot: object | null) => {
    const one = { ...lot, id } as FinishedLot
    return lot ? outByVouchers(one, vouchers, [...lots, one]) : 0
  }
  const out = outOf(was)
  if (out <= 1) return true // scales and whole kilograms
  const weighs = next ? weightOf(next as unknown as FinishedLot) : 0
  const isThere = () => weighs * (1 + normOf(ask)) >= out + goneOf(ask, { ...next, id } as FinishedLot)
  const stays = outOf(next) === out && (weighs >= weightOf(was) || isThere())
  return insist(stays, `Kho đã xuất ${showNumber(out)} kg của lô ${lotCode(was)} theo phiếu: sửa phiếu kho trước.`)
}

/** In the bin a lot holds nothing: others may have its bales by the time that it comes back. */
const held = <Item extends { deletedAt?: unknown }>(record: Item | null) => (record?.deletedAt ? null : record)

/** Bales are of tanks that their lot names, by which it declares its gardens. Those of a closed tank are packed once. */
export function packsItsTanks(ask: Ask): boolean {
  const { doc, next, after } = ask
  const [was, is] = [held(doc), held(next)] as (FinishedLot | null)[]
  const [had, has] = [was?.hoBanh ?? {}, is?.hoBanh ?? {}]
  const { blendingRefs: tanks = [] } = is ?? {}
  const isSame = isDeepStrictEqual([had, was?.blendingRefs ?? []], [has, tanks])
  // Two lots whose tanks were exchanged are corrected one after the other.
  const isCorrected = !!was && unitsOf(is ?? was) <= unitsOf(was)
  return Object.keys(has).every((counted) => {
    const batch = isSame || !wholeNumber(has[counted]) ? null : after(`${PRODUCTION_BATCHES}/${counted}`)
    const { batchNo, deletedAt, sourceTankId, hoChot } = (batch ?? {}) as Partial<ProductionBatch>
    insist(!deletedAt, `Hồ ${batchNo} đã xóa: khôi phục hồ trước.`)
    const isOlder = counted in had && !was?.blendingRefs?.includes(sourceTankId ?? '')
    insist(
      !sourceTankId || isOlder || tanks.includes(sourceTankId),
      `Lô có bành của hồ ${batchNo} chưa chọn: chọn thêm hồ đó, hoặc sửa số bành.`,
    )
    if (!hoChot || isCorrected) return true
    const lots = ask.find(FINISHED_LOTS, joinPath(['hoBanh', counted]), '>', 0) as unknown as FinishedLot[]
    const others = lots.filter((lot) => held(lot) && lot.id !== ask.id)
    const packed = sum(others.map(({ hoBanh }) => wholeNumber(hoBanh![counted])))
    const given = sum(baleLines(batch as unknown as ProductionBatch).map(({ banh }) => banh))
    const words = `Hồ ${batchNo} chỉ còn ${showNumber(Math.max(0, given - packed))} bành chưa xếp lô.`
    return insist(packed + wholeNumber(has[counted]) <= given * (1 + normOf(ask)), words)
  })
}

/** Kilograms of a lot that came out of the tanks that it names now. */
export const madeOfTanks = (lot: FinishedLot) =>
  (weightOf(lot) || unitsOf(lot) * (unitWeight(lot) || 0)) - heldBefore(lot)

/** What a lot was before it was filled up stays in its history; only the last top-up is undone. */
export function keepsTopUps({ doc, next }: Ask) {
  const [old, now] = [doc, next].map((lot) => (lot as FinishedLot | null)?.topUps ?? []) as [unknown[], unknown[]]
  const known = Math.min(old.length, now.length)
  return noted(!next || isDeepStrictEqual(now.slice(0, known), old.slice(0, known)), 'top-ups that were none')
}

/** Lots share their tanks: what is made of all these together has no digit too many. */
export function isNoSlip({ id, doc, next, find, after }: Ask): boolean {
  const [was, is] = [held(doc), held(next)] as (FinishedLot | null)[]
  const tanks = is?.blendingRefs ?? []
  if (!is || is.latexStorage || !tanks.length) return true
  if (was && madeOfTanks(is) <= madeOfTanks(was) && isDeepStrictEqual(was.blendingRefs, tanks)) return true
  const madeOf = (tank: string) =>
    find(FINISHED_LOTS, 'blendingRefs', 'array-contains', tank) as unknown as FinishedLot[]
  const named = new Map([...tanks.flatMap(madeOf), { ...is, id }].map((lot) => [lot.id, lot]))
  const lots = [...named.values()].filter(held)
  const sources = [...new Set(lots.flatMap(({ blendingRefs = [] }) => blendingRefs))]
  const dry = sources.map((tank) => dryIn(after(`${BLENDING}/${tank}`)))
  const made = sum(lots.map(madeOfTanks))
  const words = `${showNumber(made, 0)} kg thành phẩm từ hồ / ngăn chỉ có ${showNumber(sum(dry), 0)} kg khô: thừa một chữ số?`
  return insist(!isSlip(made, dry), words)
}

/** The first day of its latex. A compartment bears the day of its last intake; older ones tell no other. */
function cameOn({ date = '', fills = [], materialType }: Partial<BlendingTank>): string {
  if (materialType !== 'coagulum') return date.slice(0, 10)
  return fills.map((fill: Partial<Fill>) => fill.date ?? '').sort()[0] ?? ''
}
/** What came after midnight the night crew may press still, whose day is the one before. */
const isTooEarly = (lot: FinishedLot, came: string) => isDay(lotDay(lot)) && addDays(lotDay(lot), 1) < came
const madeTooEarly = (lot: FinishedLot, came: string) =>
  `Lô ${lotCode(lot)} ngày ${showDay(lotDay(lot))} không thể làm từ mủ nhận ngày ${showDay(came)}: xem lại ngày hoặc hồ / ngăn.`
/** Last month's output is not made of this month's latex: the balance of both would be wrong. */
export function isMadeAfterItsLatex({ doc, next, after }: Ask): boolean {
  const [was, is] = [held(doc), next] as (FinishedLot | null)[]
  if (!is || is.latexStorage || is.deletedAt) return true
  const stood = was && lotDay(was) === lotDay(is) ? (was.blendingRefs ?? []) : []
  return (is.blendingRefs ?? []).every((tank) => {
    const came = cameOn(after(`${BLENDING}/${tank}`) ?? {})
    return insist(stood.includes(tank) || !isTooEarly(is, came), madeTooEarly(is, came))
  })
}
type Latex = Pick<FinishedLot, 'dailyFills' | 'totalBales' | 'totalWeight' | 'totalKg'>

type Feeder = Partial<Pick<BlendingTank, 'allocations' | 'totalWeight'>> | null
/** Latex that a feeder tank took in, kg. */
const latexIn = (feeder: Feeder) =>
  feeder?.totalWeight ?? sum((feeder?.allocations ?? []).map(({ allocatedKg }) => Number(allocatedKg) || 0))
const drawnFrom = (feeder: string, { dailyFills = [] }: Latex) =>
  sum(dailyFills.map(({ feedingId, kg }) => (feedingId === feeder ? kg : 0)))
const storageTanks = ({ find }: Ask) =>
  (find(FINISHED_LOTS, 'latexStorage', '==', true) as unknown as FinishedLot[]).filter(held)

/** A storage tank holds what was drawn into it, and no latex is drawn twice. */
export function holdsItsLatex(ask: Ask): boolean {
  const { id, doc, next, after } = ask
  if (!next?.latexStorage || next.deletedAt) return true
  const names = ['totalKg', 'totalBales', 'totalWeight'] as const
  const touched = changed(ask)
  const { dailyFills = [], ...lot } = next as Latex
  const drawn = sum(dailyFills.map(({ kg }) => kg))
  const fits = names.every((name) => !touched.includes(name) || Math.abs((lot[name] ?? 0) - drawn) <= 1)
  if (!noted(fits, 'a storage tank holds something else')) return false
  const others = touched.includes('dailyFills') ? storageTanks(ask).filter((one) => one.id !== id) : []
  return dailyFills.every(({ feedingId = '', feedingCode }) => {
    const kg = drawnFrom(feedingId, next as Latex)
    if (kg <= drawnFrom(feedingId, (doc ?? {}) as Latex)) return true
    const had = latexIn(feedingId ? after(`${BLENDING}/${feedingId}`) : null)
    const left = had - sum(others.map((one) => drawnFrom(feedingId, one as Latex)))
    const words = `Bồn nạp ${feedingCode || feedingId} chỉ còn ${showNumber(Math.max(0, left))} kg.`
    return insist(kg <= left + had * normOf(ask) && had, words)
  })
}

type Trucks = NonNullable<FinishedLot['vehicleRefs']>
/** Buyers read them beside those of the tanks. Only latex goes from trucks into the lot itself, and the server copies that. */
export function namesItsTrucks({ doc, next }: Ask): boolean {
  const [old, now] = [doc, next].map((lot) => lot?.vehicleRefs ?? []) as [Trucks, Trucks]
  const told = ({ deliveryId = '', soXe = '', ngay = '' }: Trucks[number]) => `${deliveryId} ${soXe} ${ngay}`
  const known = new Set(old.map(told))
  return noted(
    now.every((one) => known.has(told(one))),
    'trucks that went into no tank of the lot',
  )
}

/**
 * Samples, results and certificates are those of the numbers that a record stands for, which its label names. Only a single lot
 * gets another one.
 */
function keepsRun({ doc, next }: Ask) {
  const is = next as unknown as FinishedLot
  if (!doc) return !!is.isRange === lotRange(is).isRange && [undefined, '', String(is.batchNM)].includes(is.fromBatchNM)
  const numbers = ['isRange', 'fromBatchNM', 'toBatchNM', ...(doc.isRange ? ['batchNM'] : [])]
  const names = changed({ doc, next })
  // With the first number alone, a single one with a higher number would stand for all between.
  const isRun = names.includes('batchNM') && lotRange(is).isRange !== lotRange(doc as unknown as FinishedLot).isRange
  return !isRun && !names.some((name) => numbers.includes(name))
}

/** What the factory's own rubber puts into a lot: its tanks and their bales, sheets and trolleys. */
const madeOf = ({
  blendingRefs = [],
  hoBanh = {},
  sourceLineRecordIds = [],
  packedTrolleys = [],
}: Partial<FinishedLot>) => [
  ...blendingRefs,
  ...Object.keys(hoBanh).filter((tank) => wholeNumber(hoBanh[tank]) > 0),
  ...sourceLineRecordIds,
  ...packedTrolleys.map(({ recId }) => recId),
]

/**
 * Bought lots keep their makers' numbers, whole runs in one: nothing that was made here turns into one, or goes into one. With
 * the gardens of a tank others' rubber would be declared as the company's.
 */
export function keepsMaker(ask: Ask): boolean {
  const { doc, next } = ask
  if (!next || next.latexStorage) return true
  if (!noted(keepsRun(ask), 'a run of other lots')) return false
  const [was, is] = [doc, next].map((lot) => lot?.origin === 'external')
  const isRun = !!next.isRange && !is && !doc?.isRange
  if (!noted((!doc || was === is) && !isRun, 'a lot of the factory became a bought one')) return false
  const [had, has] = [doc, next].map((lot) => (lot ?? {}) as Partial<FinishedLot>) as [
    Partial<FinishedLot>,
    Partial<FinishedLot>,
  ]
  const known = new Set(madeOf(had))
  const isFilledUp = (has.topUps?.length ?? 0) > (had.topUps?.length ?? 0)
  return insist(
    !is || (!isFilledUp && madeOf(has).every((one) => known.has(one))),
    `Lô ${lotCode(next)} mua ngoài, không làm từ mủ của nhà máy: không ghi hồ / ngăn, không đóng thêm bành vào lô này.`,
  )
}

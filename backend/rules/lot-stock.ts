// What a finished lot holds is there: the tanks gave its bales, the latex books its kilograms, and what the store gave out of
// it by vouchers stays a part of it.
import { isDeepStrictEqual } from 'node:util'
import { joinPath } from '#backend/documents/values'
import { dryOf } from '#eudr/blending/core/allocations'
import { vehicleKey } from '#eudr/blending/core/tanks'
import { unitsOf, unitWeight } from '#eudr/containers/core/shipped'
import { lacksTruck } from '#eudr/settled'
import { type Allocation, BLENDING, type BlendingTank, type Fill } from '#records/blending'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { baleLines, lotsOfTanks } from '#sanxuat/bales/core/tank-lots'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { lotBales, lotCode, lotDay } from '#sanxuat/lots/core/finished-lots'
import { lotRange } from '#sanxuat/lots/core/lot-ranges'
import { heldBefore } from '#sanxuat/lots/core/top-up'
import { batchDay } from '#sanxuat/rolling/core/troughs'
import { outByVouchers, weightOf } from '#sanxuat/warehouse/core/stock'
import { addDays, isDay, showDay } from '#utils/dates'
import { showNumber, sum } from '#utils/numbers'
import { isDocumentId } from '#utils/text'
import { goneOf, namesakes } from './factory-goods'
import type { Ask } from './index'
import { changed } from './people'
import { perCommit } from './per-commit'
import { insist, noted } from './refusal'
import { type Drawn, shared } from './tank-supply'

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
  const isThere = () => weighs >= out + goneOf(ask, { ...next, id } as FinishedLot) - 1
  const stays = outOf(next) === out && (weighs >= weightOf(was) || isThere())
  return insist(stays, `Kho đã xuất ${showNumber(out)} kg của lô ${lotCode(was)} theo phiếu: sửa phiếu kho trước.`)
}

/** Scales and DRC differ; and the last trough of a tank is filled up with latex of the next one, kg dry: half of it at most. */
export const DIFFERS = 1.25
const TROUGH = 500
/** Field latex is never richer in rubber. */
export const RICHEST = 0.6
/** Dry kg of a tank. What its trucks were accepted with counts, not what the tank says of itself. */
function dryIn({ get }: Ask, tank: Partial<BlendingTank>) {
  const { allocations = [], inputDryKg = 0 } = tank
  const { totalWeight = sum(allocations.map(({ allocatedKg }) => Number(allocatedKg) || 0)) } = tank
  const ofTruck = ({ deliveryId, allocatedKg: kg, drc }: Allocation) => {
    const truck = isDocumentId(deliveryId) ? (get(`${HARVEST}/${deliveryId}`) as HarvestRecord | null) : null
    const weighed = truck && { muNuoc: truck.muNuoc ?? 0, qkMuNuoc: truck.qkMuNuoc ?? 0, drc: truck.drc ?? 0 }
    return Math.min(dryOf({ kg, drc }, weighed ?? undefined) || Infinity, kg * RICHEST)
  }
  const most = totalWeight * RICHEST
  return Math.min(allocations.length ? sum(allocations.map(ofTruck)) : inputDryKg || most, most)
}
/** The most that is made of so much dry rubber, kg. */
export const mostOf = (dry: number) => Math.max(dry * DIFFERS, dry + Math.min(TROUGH, dry))
/** Trucks tell what a tank holds, also those that brought next to nothing: its lots have their gardens. */
const isTold = ({ allocations, fills, totalWeight }: Partial<BlendingTank>) =>
  !!allocations?.length || !!fills?.length || !!totalWeight
/** The most rubber that a tank or compartment gives, kg; 0 where nothing tells. */
export function rubberIn(ask: Ask, tank: Partial<BlendingTank>) {
  const { materialType, inputDryKg, fills = [] } = tank
  const { totalWeight = sum(fills.map(({ dryKg, freshKg }: Partial<Fill>) => dryKg || freshKg || 0)) } = tank
  return mostOf(materialType === 'coagulum' ? inputDryKg || totalWeight : dryIn(ask, tank))
}

/** The same of a batch; what somebody typed counts only where its tank does not say. */
export const rubberOf = (
  ask: Ask,
  { sourceTankId, inputWeight = 0 }: Pick<ProductionBatch, 'sourceTankId' | 'inputWeight'>,
) => {
  const tank = sourceTankId ? (ask.after(`${BLENDING}/${sourceTankId}`) as BlendingTank | null) : null
  return (tank && rubberIn(ask, tank)) || inputWeight * RICHEST
}

/** In the bin a lot holds nothing: others may have its bales by the time that it comes back. */
const held = (lot: Ask['doc']) => (lot?.deletedAt ? null : lot)

/** A closed tank gives no more bales than were counted, an open one no more than its latex can hold. */
export function comesOutOfTanks(ask: Ask): boolean {
  const [before, had, now] = [ask.doc, held(ask.doc), ask.next].map(
    (lot) => (lot?.hoBanh ?? {}) as Record<string, unknown>,
  )
  if (!ask.next || ask.next.deletedAt) return true
  const bale = Number(ask.next.baleWeight) || 0
  return changed({ doc: had!, next: now! }).every((tank) => {
    const bales = wholeNumber(now![tank])
    if (bales <= wholeNumber(had![tank])) return true
    const batch = ask.after(`${PRODUCTION_BATCHES}/${tank}`) as Omit<ProductionBatch, 'id'> | null
    const source = batch?.sourceTankId ?? (batch ? '' : tank)
    const refs = (ask.next!.blendingRefs ?? []) as string[]
    const isKnown = !!source && !!ask.after(`${BLENDING}/${source}`)
    if (
      !noted(before![tank] || (isKnown ? refs.includes(source) : batch), 'bales of a tank that the lot does not name')
    )
      return false
    if (!batch) return true
    insist(!batch.deletedAt, `Hồ ${batch.batchNo} đã xóa: khôi phục hồ trước.`)
    const others = ask.find(FINISHED_LOTS, joinPath(['hoBanh', tank]), '>', 0) as unknown as FinishedLot[]
    const packed = lotsOfTanks(others).get(tank) ?? []
    const left = batch.hoChot
      ? sum(baleLines(batch, packed).map(({ remain }) => remain))
      : bale && rubberOf(ask, batch)
        ? Math.floor(rubberOf(ask, batch) / bale) - sum(packed.map((one) => one.bales))
        : Infinity
    return insist(bales <= left, `Hồ ${batch.batchNo} chỉ còn ${showNumber(Math.max(0, left))} bành chưa xếp lô.`)
  })
}

/** For bales whose weight nobody tells, kg. */
const LIGHT_BALE = 20
/** Containers sell a lot without a weight by its bales. */
export const madeOfTanks = (lot: FinishedLot) =>
  (weightOf(lot) || unitsOf(lot) * (unitWeight(lot) || LIGHT_BALE)) - heldBefore(lot)

/** Each top-up keeps what the lot weighed, when, and of which tanks it was; only the last one is undone. */
function keepsTopUps(was: FinishedLot | null, is: FinishedLot | null) {
  const [old = [], now = []] = [was?.topUps, is?.topUps]
  const known = Math.min(old.length, now.length)
  const weighed = now.slice(known).every(
    ({ prev }) =>
      !!was &&
      weightOf((prev ?? {}) as FinishedLot) <= weightOf(was) + 1 &&
      // Vouchers from before a later day would find no lot. Older entries have none.
      ['', lotDay(was)].includes(lotDay(prev ?? {})) &&
      isDeepStrictEqual(prev?.blendingRefs ?? [], was.blendingRefs ?? []),
  )
  return noted(isDeepStrictEqual(now.slice(0, known), old.slice(0, known)) && weighed, 'top-ups that were none')
}

type Packed = Partial<FinishedLot> | null | undefined
const balesIn = (lot: Packed) => wholeNumber(lotBales(lot ?? {}))
/** The blending tank behind bales: they are counted by the batch that was made of it, those of a compartment by its own id. */
const tankBehind = ({ after }: Ask, counted: string) =>
  (after(`${PRODUCTION_BATCHES}/${counted}`) as ProductionBatch | null)?.sourceTankId ?? counted

/** Bales, trolleys and tanks that a lot holds are free for others only once it has fewer bales, or a top-up was undone. */
export function keepsItsSources(ask: Ask): boolean {
  const { doc, next } = ask
  const [was, is] = [doc, next] as [Packed, Packed]
  if (!was || !is || was.deletedAt || is.deletedAt || is.latexStorage) return true
  const undone = was.topUps?.[is.topUps?.length ?? 0]?.prev
  const before = undone ?? was
  const stays = (['packedTrolleys', 'sourceLineRecordIds'] as const).every((name) => {
    const now = (is[name] ?? []) as unknown[]
    return (before[name] ?? []).every((one) => now.some((other) => isDeepStrictEqual(one, other)))
  })
  const dropped = (was.blendingRefs ?? []).filter((tank) => !is.blendingRefs?.includes(tank))
  const holding = dropped.length ? Object.entries(is.hoBanh ?? {}).filter(([, bales]) => wholeNumber(bales) > 0) : []
  const isHeld = holding.some(([counted]) => dropped.includes(tankBehind(ask, counted)))
  insist(!isHeld, 'Lô còn bành của hồ / ngăn vừa bỏ ra: hồ / ngăn đó phải giữ lại.')
  const given = ({ hoBanh = {} }: FinishedLot) => sum(Object.values(hoBanh).map(wholeNumber))
  return noted(
    stays &&
      (!before.blendingRefs?.length || !!is.blendingRefs?.length) &&
      (!undone || balesIn(is) <= balesIn(undone)) &&
      given(was as FinishedLot) - given(is as FinishedLot) <= Math.max(0, balesIn(was) - balesIn(is)),
    'a lot keeps its bales, and gives back what they were made of',
  )
}

/** Tanks whose lots are looked at. What is made of those further off, they may give as well. */
const NEAR = 40
const rubberKnown = perCommit<number>()
/** What a tank gives, kg. Where nothing tells, that is no reason to refuse a lot. */
export function givenBy(ask: Ask, tank: string): number {
  const rubber = rubberKnown(ask)
  if (!rubber.has(tank)) {
    const stored = (ask.after(`${BLENDING}/${tank}`) ?? {}) as Partial<BlendingTank>
    rubber.set(tank, isTold(stored) ? rubberBeside(ask, stored, drawnOf(ask, tank)) : Infinity)
  }
  return rubber.get(tank)!
}
/** All that is made of these tanks, and of those that share lots with them. */
function madeAround({ find }: Ask, from: readonly string[]): FinishedLot[] {
  const tanks = new Set(from)
  const lots = new Map<string, FinishedLot>()
  for (const tank of tanks)
    for (const lot of find(FINISHED_LOTS, 'blendingRefs', 'array-contains', tank) as unknown as FinishedLot[]) {
      if (lot.deletedAt || lots.has(lot.id)) continue
      lots.set(lot.id, lot)
      for (const one of lot.blendingRefs!) if (tanks.size < NEAR) tanks.add(one)
    }
  return [...lots.values()]
}
const drawn = (lot: FinishedLot): Drawn => ({ kg: madeOfTanks(lot), tanks: lot.blendingRefs! })

/** No lots weigh more than the rubber in the latex and coagulum that they were made of, whatever tanks they share. */
export function weighsLessThanTanks(ask: Ask): boolean {
  const { id, doc, next } = ask
  const [was, is] = [held(doc), next] as (FinishedLot | null)[]
  if (!keepsTopUps(doc as FinishedLot | null, is!)) return false
  const { blendingRefs: tanks = [], latexStorage, deletedAt } = is ?? {}
  const grows = !!is && (!was || madeOfTanks(is) > madeOfTanks(was) || !isDeepStrictEqual(was.blendingRefs, tanks))
  if (!grows || !tanks.length || latexStorage || deletedAt) return true
  const strange = tanks.find((tank) => !was?.blendingRefs?.includes(tank) && !ask.after(`${BLENDING}/${tank}`))
  if (!noted(strange === undefined, 'a tank that there is not')) return false
  const others = madeAround(ask, tanks).filter((lot) => lot.id !== id)
  // An empty one beside others gives nothing.
  const filled = tanks.filter((tank) => givenBy(ask, tank) < Infinity)
  const own = { ...drawn(is), tanks: filled.length ? filled : tanks }
  const left = shared([...others.map(drawn), own], (tank) => givenBy(ask, tank)).at(-1)!
  const words = `${showNumber(own.kg, 0)} kg thành phẩm, mà mủ của hồ / ngăn chỉ còn đủ ${showNumber(left, 0)} kg: chọn đủ hồ / ngăn.`
  return insist(own.kg <= left + 1, words)
}

/**
 * At least half of what is made of the company's tanks and a partner's comes out of the company's, over all such lots: named
 * beside a little of its own, all of the partner's rubber would become the company's.
 */
export function isHalfOwn(ask: Ask, lot: FinishedLot, isOwn: (tank: string) => boolean): boolean {
  const ownPart = (one: FinishedLot): Drawn => {
    const tanks = one.blendingRefs!.filter(isOwn)
    return { kg: madeOfTanks(one) / (tanks.length < one.blendingRefs!.length ? 2 : 1), tanks }
  }
  const others = madeAround(ask, lot.blendingRefs!).filter((one) => one.id !== ask.id && !one.tollPartnerId)
  const own = ownPart(lot)
  // An empty one of its own gives nothing.
  const rubber = (tank: string) => (givenBy(ask, tank) < Infinity ? givenBy(ask, tank) : 0)
  return own.kg <= shared([...others.map(ownPart), own], rubber).at(-1)! + 1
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
/** The balance looks for what became of a tank on its day and after it. `came`: the day of the latex. */
const coagulatedAfter = (batch: Partial<ProductionBatch>, came: string) => {
  const day = batchDay(batch)
  const words = `Lô chế biến ${batch.batchNo ?? ''} ngày ${showDay(day)} không thể làm từ mủ nhận ngày ${showDay(came)}: xem lại ngày.`
  return insist(!isDay(day) || addDays(day, 1) >= came, words)
}
export function isMadeOfItsLatex({ doc, next, after }: Ask): boolean {
  const [was, is] = [doc, next] as (Partial<ProductionBatch> | null)[]
  const isSame = !!was && !was.deletedAt && batchDay(was) === batchDay(is!)
  if (!is?.sourceTankId || is.deletedAt || isSame) return true
  return coagulatedAfter(is, cameOn(after(`${BLENDING}/${is.sourceTankId}`) ?? {}))
}
/** Nor does a tank of latex move behind the day of its batch and its lots. */
export function cameBeforeItsLots({ id, doc, next, find }: Ask): boolean {
  const [was, is] = [doc, next].map((tank) => cameOn(tank ?? {})) as [string, string]
  if (!doc || !next || next.materialType === 'coagulum' || is <= was) return true
  const lots = find(FINISHED_LOTS, 'blendingRefs', 'array-contains', id) as unknown as FinishedLot[]
  const early = lots.find((lot) => !lot.deletedAt && isTooEarly(lot, is))
  const batches = find(PRODUCTION_BATCHES, 'sourceTankId', '==', id) as unknown as ProductionBatch[]
  return (
    insist(!early, madeTooEarly(early ?? ({} as FinishedLot), is)) &&
    batches.every((batch) => batch.deletedAt || coagulatedAfter(batch, is))
  )
}

type Fills = [was: BlendingTank['fills'], is: BlendingTank['fills']]
/** The same trucks. Older tanks name their hand-overs, of which nobody knows how rich they were: the truck of that plate stays. */
function keepsLatex({ get }: Ask, { allocations: was = [] }: Partial<BlendingTank>, is: Partial<BlendingTank>) {
  const truckOf = ({ deliveryId }: Allocation) =>
    isDocumentId(deliveryId) ? (get(`${HARVEST}/${deliveryId}`) as HarvestRecord | null) : null
  /** What is written beside a weighed truck counts for nothing. */
  const plateOf = (one: Allocation) => {
    const truck = truckOf(one)
    return truck ? vehicleKey(truck.soXe, truck.importDate) : vehicleKey(one.soXe, one.ngay)
  }
  const latexOf = (allocations: Allocation[] = [], old: Allocation) => {
    const same = truckOf(old)
      ? allocations.filter(({ deliveryId }) => deliveryId === old.deliveryId)
      : allocations.filter((one) => plateOf(one) === plateOf(old))
    return sum(same.map(({ allocatedKg }) => Number(allocatedKg) || 0))
  }
  return was.length > 0 && was.every((one) => latexOf(is.allocations, one) >= latexOf(was, one) - 1)
}
/** The rubber of its lots stays in a tank: its trucks are not taken out, and made into lots once more. */
export function feedsItsLots(ask: Ask): boolean {
  const { id, doc, next } = ask
  if (!doc || !next || next.deletedAt) return true
  const isKnown = rubberIn(ask, doc) > 0
  // A truck lies in one compartment, whatever it weighs there.
  if (isKnown && next.materialType === 'coagulum' && !lacksTruck(...([doc.fills, next.fills] as Fills))) return true
  if (isKnown && next.materialType !== 'coagulum' && keepsLatex(ask, doc, next)) return true
  return givesAsMuch(ask, id, doc, next)
}
/** Do the lots that were made of a tank still find their rubber once it holds something else? */
export function givesAsMuch(ask: Ask, id: string, was: Partial<BlendingTank>, is: Partial<BlendingTank>): boolean {
  const latex = drawnOf(ask, id)
  const [had, now] = [was, is].map((tank) => rubberBeside(ask, tank, latex)) as [number, number]
  // Lots that were made of it while nothing told what it held would have the gardens of whatever little comes first.
  const before = isTold(was) ? had : isTold(is) ? Infinity : 0
  const lots = before > now ? madeAround(ask, [id]) : []
  const given = (own: number) => sum(shared(lots.map(drawn), (tank) => (tank === id ? own : givenBy(ask, tank))))
  const named = lots.filter(({ blendingRefs }) => blendingRefs!.includes(id)).map(lotCode)
  const what = isTold(was) ? 'mủ còn lại không đủ cho các lô này' : 'ghi đủ xe cho các lô này trong một lần lưu'
  return insist(!lots.length || given(now) >= given(before) - 1, `Đã làm lô ${named.slice(0, 3).join(', ')}: ${what}.`)
}

type Latex = Pick<FinishedLot, 'dailyFills' | 'totalBales' | 'totalWeight' | 'totalKg'>

type Feeder = Partial<Pick<BlendingTank, 'allocations' | 'totalWeight'>> | null
/** Latex that a feeder tank took in, kg. */
const latexIn = (feeder: Feeder) =>
  feeder?.totalWeight ?? sum((feeder?.allocations ?? []).map(({ allocatedKg }) => Number(allocatedKg) || 0))
const drawnFrom = (feeder: string, { dailyFills = [] }: Latex) =>
  sum(dailyFills.map(({ feedingId, kg }) => (feedingId === feeder ? kg : 0)))
const storageKnown = perCommit<FinishedLot[]>()
function storageTanks(ask: Ask): FinishedLot[] {
  const known = storageKnown(ask)
  const read = () => ask.find(FINISHED_LOTS, 'latexStorage', '==', true) as unknown as FinishedLot[]
  if (!known.has(''))
    known.set(
      '',
      read().filter(({ deletedAt }) => !deletedAt),
    )
  return known.get('')!
}

const drawnOf = (ask: Ask, feeder: string) => sum(storageTanks(ask).map((one) => drawnFrom(feeder, one as Latex)))
/** What a tank still gives to lots beside the latex that was drawn from it, which was as rich as the rest, kg. */
function rubberBeside(ask: Ask, tank: Partial<BlendingTank>, latex: number) {
  const gone = latex > 0 ? dryIn(ask, tank) * Math.min(1, latex / latexIn(tank)) : 0
  return Math.max(0, rubberIn(ask, tank) - gone)
}
/** Latex that was pressed into bales is in no storage tank as well. */
function isNotPressed(ask: Ask, feeder: string, was: number, is: number): boolean {
  const lots = madeAround(ask, [feeder])
  const tank = (ask.after(`${BLENDING}/${feeder}`) ?? {}) as Partial<BlendingTank>
  const given = (latex: number) =>
    sum(shared(lots.map(drawn), (one) => (one === feeder ? rubberBeside(ask, tank, latex) : givenBy(ask, one))))
  const words = `${tank.code ?? feeder} đã làm lô ${lots.slice(0, 3).map(lotCode).join(', ')}: không còn đủ mủ cho bồn tồn trữ.`
  return insist(!lots.length || given(is) >= given(was) - 1, words)
}

/** Trucks are weighed anew after their latex was drawn. */
export const WEIGHED_ANEW = 1.1
/** What storage tanks drew from a feeder was in it: its trucks are not poured into another one as well. */
export function feedsStorage(ask: Ask): boolean {
  const { id, doc, next } = ask
  const had = doc?.materialType === 'coagulum' ? 0 : latexIn(doc)
  const has = next?.deletedAt ? 0 : latexIn(next)
  if (has >= had) return true
  const drawn = drawnOf(ask, id)
  return insist(
    drawn <= has * WEIGHED_ANEW,
    `Bồn tồn trữ đã nhận ${showNumber(drawn)} kg từ bồn này: sửa lượng nạp ở bồn tồn trữ trước.`,
  )
}

/** A storage tank holds what was drawn into it, and no feeder gives more than it had. */
export function holdsItsLatex(ask: Ask): boolean {
  const { id, doc, next, after } = ask
  if (!next?.latexStorage || next.deletedAt) return true
  const names = ['totalKg', 'totalBales', 'totalWeight'] as const
  const touched = changed(ask)
  if (![...names, 'dailyFills'].some((name) => touched.includes(name))) return true
  const { dailyFills = [], ...lot } = next as Latex
  const drawn = sum(dailyFills.map(({ kg }) => kg))
  const fits = names.every((name) => !touched.includes(name) || Math.abs((lot[name] ?? 0) - drawn) <= 1)
  if (!touched.includes('dailyFills')) return noted(fits, 'a storage tank holds something else')
  const others = storageTanks(ask).filter((one) => one.id !== id)
  return (
    noted(fits, 'a storage tank holds something else') &&
    dailyFills.every(({ feedingId = '', feedingCode }) => {
      const feeder = feedingId ? after(`${BLENDING}/${feedingId}`) : null
      const kg = drawnFrom(feedingId, next as Latex)
      const before = drawnFrom(feedingId, (doc ?? {}) as Latex)
      if (kg <= before) return true
      const elsewhere = sum(others.map((one) => drawnFrom(feedingId, one)))
      const left = Math.max(0, latexIn(feeder) - elsewhere)
      return (
        insist(kg <= left + 1 && feeder, `Bồn nạp ${feedingCode || feedingId} chỉ còn ${showNumber(left)} kg.`) &&
        isNotPressed(ask, feedingId, elsewhere + before, elsewhere + kg)
      )
    })
  )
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

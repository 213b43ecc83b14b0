// A lot comes from the gardens of its tanks, whoever writes it: buyers and authorities go by what it declares.
import { isDeepStrictEqual } from 'node:util'
import { isCompartment, isTraced } from '#eudr/blending/core/tanks'
import { EudrCompliance } from '#eudr/compliance'
import { latexDeclared } from '#eudr/settled'
import { SMALL_PURCHASES } from '#eudr/trucks/core/truck-days'
import { BLENDING, type BlendingTank, type Tank, type VehicleRef } from '#records/blending'
import type { FinishedLot } from '#records/finished-lots'
import { HARVEST } from '#records/harvest'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { heldBefore } from '#sanxuat/lots/core/top-up'
import { tankCodeOf } from '#sanxuat/material-balance/core/tank-balance'
import { isDocumentId } from '#utils/text'
import { isFactoryAdmin } from '#backend/sanxuat/rules/factory-rights'
import type { Ask } from '#backend/rules/index'
import { madeOfTanks } from '#backend/sanxuat/rules/lot-stock'
import { insist } from '#backend/rules/refusal'
import { isEntrusted } from './traceability-rights'

/** Of centrifuged latex those that it was drawn from. */
export const tanksOf = ({ blendingRefs = [], dailyFills = [] }: Partial<FinishedLot>) => [
  ...new Set([...blendingRefs, ...dailyFills.flatMap(({ feedingId }) => feedingId || [])]),
]
type Told = Pick<BlendingTank, 'noTrace' | 'plotCodes' | 'allocations' | 'fills'>
/** Of its trucks those that come from gardens that nobody knows: latex that was bought, and trucks that were typed in. */
export function strangersIn({ allocations = [], fills = [] }: Told, read: Ask['get']) {
  const trucks: VehicleRef[] = [...allocations, ...fills.flatMap(({ vehicleRefs }) => vehicleRefs ?? [])]
  const strangers = trucks.filter(({ deliveryId = '', manual }) => {
    const truck = isDocumentId(deliveryId) ? read(`${HARVEST}/${deliveryId}`) : null
    return truck ? truck.source === 'WEX_PURCHASE' : !!manual || deliveryId.startsWith(SMALL_PURCHASES)
  })
  const ofPartner = fills.some(({ shipmentRefs }) => shipmentRefs?.length)
  return { strangers, areAll: !!trucks.length && strangers.length === trucks.length && !ofPartner }
}
/** Whatever others poured beside them. */
export const namesItsGardens = (tank: Told | null, read: Ask['get']) =>
  !!tank && isTraced(tank) && !strangersIn(tank, read).strangers.length

/** Of froth that was gathered nobody knows the tanks, nor of a batch that names none. Older ones have only its code. */
function isOfTanks(batch: Partial<ProductionBatch>, tanks: readonly string[], read: Ask['get']): boolean {
  const { sourceTankId, sourceCoagAccumId, sourceTankCode, batchNo } = batch
  if (sourceTankId) return tanks.includes(sourceTankId)
  const code = sourceCoagAccumId ? '' : sourceTankCode || tankCodeOf(batchNo)
  return !!code && tanks.some((id) => isDocumentId(id) && read(`${BLENDING}/${id}`)?.code === code)
}

/** How many of a lot's tanks name their gardens, and how many do not; and bales of tanks that it does not name. */
export function tracingOf(lot: Partial<FinishedLot>, tankOf: (id: string) => Told | null, read: Ask['get']) {
  const tanks = tanksOf(lot)
    .filter(isDocumentId)
    .flatMap((id) => tankOf(id) ?? [])
  const inside = tanks.filter((tank) => namesItsGardens(tank, read)).length
  const strange = Object.entries(lot.hoBanh ?? {}).filter(([counted, bales]) => {
    const batch = wholeNumber(bales) > 0 && isDocumentId(counted) ? read(`${PRODUCTION_BATCHES}/${counted}`) : null
    return !!batch && !isOfTanks(batch, tanksOf(lot), read)
  })
  // What was in the lot before its tanks is known by what it declared then, if it did.
  const silent = (lot.topUps ?? []).filter(({ prev }) => !prev?.declaredSource?.plotCodes?.length)
  return { outside: tanks.length - inside + strange.length + (heldBefore({ topUps: silent }) ? 1 : 0), inside }
}

type Lot = Partial<FinishedLot> | null | undefined
const gardensOf = (lot: Lot) => lot?.declaredSource?.plotCodes ?? []
/** Where a lot declares none, readers go by what older ones have here. */
const namesNoOthers = (was: Lot, is: FinishedLot, known: readonly string[]) =>
  (is.plotCodes ?? []).every(
    (code) => known.includes(code) || was?.plotCodes?.includes(code) || gardensOf(was).includes(code),
  )
const declared = (lot: Lot) => [gardensOf(lot), lot?.coc || null]

/** A top-up keeps what the lot declared before it; undoing the last one gives that back. */
function undoes(was: Lot, is: FinishedLot) {
  const [old = [], now = []] = [was?.topUps, is.topUps]
  const states = [...old.map(({ prev }) => declared(prev)), declared(was)]
  insist(
    now.every(({ prev }, at) => isDeepStrictEqual(declared(prev), states[at])),
    'Lô vừa được máy khác đóng thêm: tải lại trang rồi lưu lại.',
  )
  return now.length < old.length && isDeepStrictEqual(declared(is), states[now.length])
}

/** A storage tank of latex declares the feeder tanks that were drawn into it. */
function declaresItsLatex({ id, get, find }: Ask, was: Lot, is: FinishedLot) {
  const [before, now] = [gardensOf(was), gardensOf(is)]
  const drawn = (lot: Lot) => (lot?.dailyFills ?? []).map(({ feedingId }) => feedingId)
  const named = [was, is].map((lot) => lot?.plotCodes ?? [])
  const owner = is.tollPartnerId || ''
  const isKept = !!was && (was.tollPartnerId || '') === owner
  if (isKept && isDeepStrictEqual([before, drawn(was), named[0]], [now, drawn(is), named[1]])) return true
  const others = drawn(is).find((feeder) => {
    const isNew = !!feeder && !(isKept && drawn(was).includes(feeder))
    const tank = isNew ? get(`${BLENDING}/${feeder}`) : null
    return !!tank && (tank.tollPartnerId || '') !== owner
  })
  insist(
    !others,
    `Bồn nạp ${String(others && get(`${BLENDING}/${others}`)?.code)} là mủ của chủ khác: dùng bồn tồn trữ riêng.`,
  )
  const ofFeeders = (ids: readonly (string | undefined)[]) =>
    ids.flatMap((feeder) => (feeder ? ((get(`${BLENDING}/${feeder}`)?.plotCodes ?? []) as string[]) : []))
  const known = ofFeeders(drawn(is))
  const owed = ofFeeders(drawn(is).filter((feeder) => !drawn(was).includes(feeder)))
  const stays = (code: string) => known.includes(code) || !!latexDeclared({ id }, find)
  return insist(
    now.every((code) => known.includes(code) || before.includes(code)) &&
      namesNoOthers(was, is, known) &&
      owed.every((code) => now.includes(code)) &&
      before.every((code) => now.includes(code) || !stays(code)),
    'Lô vườn khai không khớp hồ nguồn của bồn: tải lại trang rồi lưu lại.',
  )
}

const before = ({ fills = [] }: Tank, { productionDate = '' }: FinishedLot) =>
  fills.filter(({ date }) => date < productionDate)
const named = ['declaredSource', 'plotCodes', 'blendingRefs', 'topUps', 'coc', 'tollPartnerId'] as const

/**
 * No garden is added that no tank has, and none is left out. What older lots say of themselves may stay. Tanks are asked as
 * they stood before the commit: the server looks up what they hold behind each write.
 */
export function declaresItsTanks(ask: Ask): boolean {
  const { doc, next, get } = ask
  const [was, is] = [doc, next] as [FinishedLot | null, FinishedLot | null]
  if (!is) return true // in the bin, too: it comes back as it lies there
  if (is.latexStorage) return declaresItsLatex(ask, was, is)
  const grows = !!was && madeOfTanks(is) > madeOfTanks(was as FinishedLot)
  if ((!grows && named.every((name) => isDeepStrictEqual(was?.[name], is[name]))) || undoes(was, is)) return true
  const tanks = (is.blendingRefs ?? []).flatMap((id) => {
    const tank = id ? (get(`${BLENDING}/${id}`) as Omit<Tank, 'id'> | null) : null
    return tank ? [{ ...tank, id }] : []
  })
  const plotsOf = (some: readonly Pick<Tank, 'plotCodes'>[]) => some.flatMap(({ plotCodes = [] }) => plotCodes)
  const [had, now, known] = [gardensOf(was), gardensOf(is), plotsOf(tanks)].map((codes) => new Set(codes)) as [
    Set<string>,
    Set<string>,
    Set<string>,
  ]
  const joined = tanks.filter(({ id }) => !was?.blendingRefs?.includes(id))
  // A compartment goes on taking in rubber after its first lots; a page may not know yet what came on the same day.
  const brought = tanks.flatMap((tank) => {
    if (!joined.includes(tank)) return []
    return plotsOf(isCompartment(tank) ? before(tank, is) : [tank])
  })
  // Where no tank tells any more, nobody knows of a garden that it was none.
  const owed = [...brought, ...[...had].filter((code) => known.has(code) || !tanks.length)]
  const claim = EudrCompliance.deriveCoc(tanks.map(({ coc }) => coc))
  const claims =
    !is.coc || (is.coc === was?.coc && !joined.length) || (!!claim && (is.coc === 'CS' || claim === 'PEFC'))
  // What was in store before this system names no tanks: who leads the factory answers for its gardens.
  const isOlder = !is.blendingRefs?.length && isFactoryAdmin(ask)
  return (
    insist(
      isOlder ||
        ([...now].every((code) => had.has(code) || known.has(code)) &&
          owed.every((code) => now.has(code)) &&
          namesNoOthers(was, is, [...known]) &&
          claims),
      'Lô vườn hoặc chứng chỉ không khớp hồ / ngăn nguồn: tải lại trang rồi lưu lại.',
    ) && isOfItsOwner(ask, was, is, tanks)
  )
}

/** A partner's rubber stays the partner's, and the company's its own. */
function isOfItsOwner(ask: Ask, was: Lot, is: FinishedLot, tanks: readonly Tank[]) {
  const ownerOf = ({ tollPartnerId }: { tollPartnerId?: string }) => tollPartnerId || ''
  const isKept = !!was && ownerOf(was) === ownerOf(is)
  // Of a lot without tanks nothing tells whose it is but what stands there.
  if (was && !isKept && !tanks.length)
    return insist(isEntrusted(ask), 'Chỉ người được giao quyền truy xuất mới chuyển lô giữa công ty và đối tác.')
  const own = (tank: Tank) => ownerOf(tank) === ownerOf(is)
  // What the factory makes of both is the company's: beside a little of his own a partner would get all of its latex.
  const fits = ownerOf(is)
    ? (isKept ? tanks.filter(({ id }) => !was.blendingRefs?.includes(id)) : tanks).every(own)
    : tanks.every(own) ||
      (isKept &&
        isDeepStrictEqual(was.blendingRefs, is.blendingRefs) &&
        madeOfTanks(is) <= madeOfTanks(was as FinishedLot)) ||
      tanks.some(own)
  return insist(
    fits,
    ownerOf(is)
      ? 'Hồ / ngăn nguồn là mủ của công ty: lô này không phải của đối tác gia công.'
      : 'Ngăn nguồn là mủ của đối tác gia công: chọn nguồn nguyên liệu của đối tác.',
  )
}

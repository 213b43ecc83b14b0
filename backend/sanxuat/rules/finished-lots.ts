// Why a finished lot is refused: the table `keepsLot`, asked from top to bottom. Whatever else is unusual the forms ask about, and the
// factory's log keeps what stood there before. Beside it the labels of its packages.
import { isDeepStrictEqual } from 'node:util'
import { joinPath } from '#backend/documents/values'
import { shippedOf, unitsOf } from '#eudr/containers/core/shipped'
import { lotSettled } from '#eudr/settled'
import { BLENDING } from '#records/blending'
import { CONTAINERS } from '#records/containers'
import { gradeKey } from '#records/factories'
import { FINISHED_LOT_FIELDS, FINISHED_LOTS, type FinishedLot, MOST_LOTS } from '#records/finished-lots'
import type { StorageLot } from '#records/latex-workbook'
import { PACKAGE_FIELDS, PACKAGES } from '#records/packages'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { baleLines } from '#sanxuat/bales/core/tank-lots'
import { firstDay, lotCode, lotGrade, lotYear, storeOf } from '#sanxuat/lots/core/finished-lots'
import { isTwin, sharesNumbers, twinText } from '#sanxuat/lots/core/known-by'
import { lotRange, numbersOf } from '#sanxuat/lots/core/lot-ranges'
import { heldBefore } from '#sanxuat/lots/core/top-up'
import { mirrorOf, originOf } from '#sanxuat/lytam/origin'
import { outByVouchers, shippedWeight, weightOfLot } from '#sanxuat/warehouse/core/stock'
import { showNumber, sum } from '#utils/numbers'
import { keepsSampled } from '#backend/chatluong/rules/sampled-lots'
import { saysAsLaboratory } from '#backend/chatluong/rules/regraded-lots'
import { remembersWhatItDeclared, saysItsOrigin } from '#backend/eudr/rules/lot-gardens'
import { isOwn, sharedWithPartner } from '#backend/eudr/rules/partner-records'
import { isSlip } from '#sanxuat/core/surplus'
import type { Ask, Rules } from '#backend/rules/index'
import { changed } from '#backend/rules/people'
import { findByValues } from '#backend/rules/reader'
import { holdsAll, insist, noteUnless } from '#backend/rules/refusal'
import { keepsSettled } from '#backend/rules/settled'
import { dryIn, normOf } from './balance'
import { isOwnStamp, mayMakeLots, mayWriteLot, namesakes, onlyPacks, tellsContainers } from './factory-goods'
import { isFactoryAdmin } from './factory-rights'
import { staysAsBinned } from './factory-uses'
import { storageOf } from './left-once'

const live = (lot: FinishedLot | null, id: string) => (lot && !lot.deletedAt ? { ...lot, id } : null)
/** The lot before and after; in the bin it holds nothing, and what comes from there is judged like a new one. */
const lotsOf = ({ id, doc, next }: Ask<FinishedLot>) => ({ was: live(doc, id), is: live(next, id) })

/** Purchased and made lots are told apart for good, single ones and runs, block rubber and latex. The server copies the workbook's. */
const kept = ['latexStorage', 'isRange', 'fromBatchNM', 'toBatchNM']
const copied = ['deletedAt', ...Object.keys(mirrorOf({} as StorageLot, originOf({} as StorageLot, {}), ''))]
function staysItsKind(ask: Ask<FinishedLot>) {
  const { id, doc, next } = ask
  const names = changed(ask)
  const isBought = (lot: FinishedLot) => lot?.origin === 'external'
  if (storageOf(id)) return !!doc && !!next && !names.some((name) => copied.includes(name))
  const stays = !doc || !next || (isBought(doc) === isBought(next) && !names.some((name) => kept.includes(name)))
  return insist(stays, 'Lô nhập ngoài hay tự làm, và số Từ/Đến lô, không đổi được: xóa lô này rồi nhập lại.')
}

/** A digit too many beside its bales, or beside the dry rubber of its tanks. */
function hasNoSlip(ask: Ask<FinishedLot>) {
  const { was, is } = lotsOf(ask)
  if (!is || is.latexStorage) return true
  const { count } = lotRange(is)
  insist(count <= MOST_LOTS, `Một lần nhập nhiều nhất ${showNumber(MOST_LOTS)} lô.`)
  const [kg, bales] = [weightOfLot(is), unitsOf(is)]
  if (was && kg === weightOfLot(was) && isDeepStrictEqual(was.blendingRefs, is.blendingRefs)) return true
  insist(!isSlip(kg, [bales * (is.baleWeight ?? 0)]), `${showNumber(kg)} kg không khớp ${bales} bành.`)
  const made = kg - heldBefore(is)
  const dry = (is.blendingRefs ?? []).map((tank) => dryIn(ask.after(`${BLENDING}/${tank}`)))
  const words = `${showNumber(made, 0)} kg thành phẩm từ hồ / ngăn chỉ có ${showNumber(sum(dry), 0)} kg khô: thừa một chữ số?`
  return insist(!isSlip(made, dry), words)
}

/** People, vouchers and the laboratory know a lot by its number. */
function hasOwnNumber(ask: Ask<FinishedLot>) {
  const { was, is } = lotsOf(ask)
  if (!is || is.latexStorage) return true
  // Those of older books may have none.
  if (!is.batchNM) return !!ask.doc || isFactoryAdmin(ask)
  if (!lotCode(is).startsWith(String(is.batchNM))) return false
  const named = (lot: FinishedLot) =>
    [lot.batchNM, lotCode(lot), storeOf(lot.factory), lot.materialSource, lotYear(lot), gradeKey(lotGrade(lot))].join()
  if (was && named(was) === named(is)) return true
  const numbered = [
    ...findByValues<FinishedLot>({ earlier: ask.find }, FINISHED_LOTS, 'batchNM', numbersOf(is)),
    ...ask.find(FINISHED_LOTS, 'isRange', '==', true),
  ]
  const twin = numbered.find((one) => sharesNumbers(one, is) && isTwin(one, is))
  return insist(!twin, twin ? twinText(twin, is) : '')
}

/** Bales of a closed tank are counted for good. Two lots whose tanks were exchanged are corrected one after the other. */
function packsOnce(ask: Ask<FinishedLot>) {
  const { was, is } = lotsOf(ask)
  if (!is || (was && unitsOf(is) <= unitsOf(was))) return true
  return Object.entries(is.hoBanh ?? {}).every(([id, bales]) => {
    const batch = ask.after(`${PRODUCTION_BATCHES}/${id}`)
    if (!batch?.hoChot || wholeNumber(bales) <= wholeNumber(was?.hoBanh?.[id])) return true
    const others = ask.find(FINISHED_LOTS, joinPath(['hoBanh', id]), '>', 0)
    const packed = sum(others.map(({ deletedAt, hoBanh }) => (deletedAt ? 0 : wholeNumber(hoBanh![id]))))
    const given = sum(baleLines(batch).map(({ banh }) => banh))
    const words = `Hồ ${batch.batchNo} chỉ còn ${showNumber(Math.max(0, given - packed))} bành chưa xếp lô: hoàn tác lấp hoặc xóa lô khác trước, hoặc sửa số bành đã đếm của hồ.`
    return insist(packed + wholeNumber(bales) <= given * (1 + normOf(ask)), words)
  })
}

/** So is what storage tanks draw from a feeder. */
function drawsOnce(ask: Ask<FinishedLot>) {
  const { id, doc, next, after, find } = ask
  const drawnFrom = (feeder: string | undefined, lot: Partial<FinishedLot> | null) =>
    sum((lot?.dailyFills ?? []).map(({ feedingId, kg }) => (feedingId === feeder ? kg : 0)))
  return (next?.dailyFills ?? []).every(({ feedingId = '', feedingCode }) => {
    const kg = drawnFrom(feedingId, next)
    const had = feedingId && after(`${BLENDING}/${feedingId}`)?.totalWeight
    if (!had || kg <= drawnFrom(feedingId, doc)) return true
    const others = find(FINISHED_LOTS, 'latexStorage', '==', true).filter((lot) => lot.id !== id && !lot.deletedAt)
    const left = had - sum(others.map((lot) => drawnFrom(feedingId, lot)))
    const words = `Bồn nạp ${feedingCode || feedingId} chỉ còn ${showNumber(Math.max(0, left))} kg.`
    return insist(kg <= left + had * normOf(ask), words)
  })
}

/** Goods in containers are in the lot that they name. Latex is weighed anew. */
function holdsItsContainers(ask: Ask<FinishedLot>) {
  const { was, is } = lotsOf(ask)
  if (!was || (is && (is.latexStorage || unitsOf(is) >= unitsOf(was)))) return true
  const holding = ask.find(CONTAINERS, 'lotIds', 'array-contains', ask.id)
  const fits = is ? shippedOf(is, holding).ct <= unitsOf(is) : !holding.length
  const codes = holding.map(({ containerCode, id }) => containerCode || id).join(', ')
  return insist(fits, `Lô ${lotCode(was)} đang ở container ${codes}: sửa container trước.`)
}

/** What left by a voucher would be there again, under another name or weight. */
function keepsGivenOut(ask: Ask<FinishedLot>) {
  const { was, is } = lotsOf(ask)
  const told = (lot: FinishedLot) => [lotCode(lot), lotGrade(lot), lot.factory, firstDay(lot), weightOfLot(lot)].join()
  if (!was || was.latexStorage || (is && told(was) === told(is))) return true
  const { lots, vouchers } = namesakes(ask, lotCode(was))
  const outOf = (lot: FinishedLot | null) => (lot && vouchers.length ? outByVouchers(lot, vouchers, [...lots, lot]) : 0)
  const [out, weight] = [outOf(was), is ? weightOfLot(is) : 0]
  const isThere = weight >= weightOfLot(was) || weight * (1 + normOf(ask)) >= out + shippedWeight(was)
  const words = `Kho đã xuất ${showNumber(out)} kg của lô ${lotCode(was)} theo phiếu: sửa phiếu kho trước.`
  return insist(out <= 1 || (outOf(is) === out && isThere), words)
}

/** Why a lot is refused. */
const keepsLot = holdsAll<Ask<FinishedLot>>({
  'pages write what they know: in their own name, and what left by the containers': (ask) =>
    isOwnStamp(ask) && staysItsKind(ask) && (tellsContainers(ask) || isFactoryAdmin(ask)),
  'what lies in the bin is brought back before it is changed': staysAsBinned,
  'it has no digit too many': hasNoSlip,
  'no other lot has its number': hasOwnNumber,
  'bales of a closed tank, and latex of a feeder, go into one lot': (ask) => packsOnce(ask) && drawsOnce(ask),
  'what stands in a container is there': holdsItsContainers,
  'what the store gave out by a voucher stays out': keepsGivenOut,
  'what has left, or was declared, stays': (ask) => keepsSettled(ask, lotSettled),
  'what the laboratory has sampled or reported keeps its name': (ask) => keepsSampled(ask) && saysAsLaboratory(ask),
  'its top-ups remember only gardens that it declared': remembersWhatItDeclared,
  'its tanks tell of its gardens': saysItsOrigin,
})

/** A purge from the bin is an administrator's. Latex tanks have no bin. */
const keepsBin = (ask: Ask<FinishedLot>) => !!ask.next || !!ask.doc?.latexStorage || isFactoryAdmin(ask)

/** The lot of a package: labels find it by the id. */
function ofLot(ask: Ask): Ask<FinishedLot> {
  const id = ask.id.slice(0, ask.id.lastIndexOf('-'))
  const lot = ask.after(`${FINISHED_LOTS}/${id}`) ?? ask.get(`${FINISHED_LOTS}/${id}`)
  return { ...ask, id, doc: lot, next: lot }
}
/** Buyers read the label of what has left. */
function keepsLabel(ask: Ask) {
  const lot = ofLot(ask)
  const settled = ask.doc && lot.doc ? lotSettled({ ...lot.doc, id: lot.id }, ask.earlier) : undefined
  const stays = !settled || (ask.next && !changed(ask).includes('trolleyAllocations'))
  return (
    noteUnless(!ask.next || ask.next.lotId === lot.id, 'the label of another lot') &&
    insist(stays, `Kiện phải giữ nguyên: ${settled?.by}.`)
  )
}

export const rules: Rules = {
  // Partners pack what the factory has made for them: number, grade, origin and bales of a lot are not theirs to say.
  [FINISHED_LOTS]: {
    holds: FINISHED_LOT_FIELDS,
    ...sharedWithPartner(
      (ask: Ask<FinishedLot>) => mayWriteLot(ask) && keepsBin(ask) && keepsLot(ask),
      (ask: Ask<FinishedLot>) => onlyPacks(ask) && keepsLot(ask),
    ),
  },
  // They are made anew when their lot changes.
  [PACKAGES]: {
    holds: PACKAGE_FIELDS,
    ...sharedWithPartner(
      (ask) => mayMakeLots(ofLot(ask)) && keepsLabel(ask),
      (ask) => {
        const lot = ofLot(ask).doc
        // Buyers read in which trolleys it was dried: the factory knows that.
        const isToldByFactory = noteUnless(!changed(ask).includes('trolleyAllocations'), 'trolleys told by a partner')
        return (!lot || isOwn(ask, lot)) && isToldByFactory
      },
    ),
  },
}

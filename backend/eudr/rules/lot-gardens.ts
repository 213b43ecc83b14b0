// A lot comes from the gardens of its tanks, whoever writes it: buyers and authorities go by what it declares.
import { isDeepStrictEqual } from 'node:util'
import { isTraced } from '#eudr/blending/core/tanks'
import { latexDeclared } from '#eudr/settled'
import { SMALL_PURCHASES } from '#eudr/trucks/core/truck-days'
import { weighRecord } from '#eudr/trucks/core/typed-slips'
import { BLENDING, type BlendingTank, type VehicleRef } from '#records/blending'
import type { FinishedLot } from '#records/finished-lots'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { lotPlots } from '#sanxuat/lots/core/finished-lots'
import { heldBefore } from '#sanxuat/lots/core/top-up'
import { tankCodeOf } from '#sanxuat/material-balance/core/tank-balance'
import { isDocumentId } from '#utils/text'
import { isFactoryAdmin } from '#backend/sanxuat/rules/factory-rights'
import type { Ask } from '#backend/rules/index'
import { insist } from '#backend/rules/refusal'
import { isEntrusted } from './traceability-rights'

/** Of centrifuged latex those that it was drawn from. What was bought is of none, whatever somebody ticked. */
export const tanksOf = ({ origin, blendingRefs = [], dailyFills = [] }: Partial<FinishedLot>) =>
  origin === 'external'
    ? []
    : [...new Set([...blendingRefs, ...dailyFills.flatMap(({ feedingId }) => feedingId || [])])]
type Told = Pick<BlendingTank, 'noTrace' | 'plotCodes' | 'allocations' | 'fills'>
/** Of its trucks those that come from gardens that nobody knows: latex that was bought, and trucks that were typed in. */
export function strangersIn({ allocations = [], fills = [] }: Told, read: Ask['get']) {
  const trucks: VehicleRef[] = [...allocations, ...fills.flatMap(({ vehicleRefs }) => vehicleRefs ?? [])]
  const strangers = trucks.filter(({ deliveryId = '', manual }) => {
    const truck = weighRecord(read, deliveryId)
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

const beforeTopUps = (lot: FinishedLot | null) => (lot?.topUps ?? []).map(({ prev }) => prev ?? {})
/** Did the lot, now or before a top-up, declare these gardens and this certificate? */
const hasDeclared = (lot: FinishedLot | null, { coc, ...said }: Partial<FinishedLot>) =>
  [lot ?? {}, ...beforeTopUps(lot)].some(
    (one) => (!lotPlots(said).length || isDeepStrictEqual(lotPlots(one), lotPlots(said))) && (!coc || coc === one.coc),
  )
/** A top-up that is undone gives the lot what it remembers. */
export const remembersWhatItDeclared = (ask: Ask<FinishedLot>) =>
  isFactoryAdmin(ask) || beforeTopUps(ask.next).every((one) => hasDeclared(ask.doc, one))

/**
 * The server writes gardens and owner of a lot by its tanks (`jobs/lot-gardens`). What names none, as the store of former years,
 * declares what it did, or nothing: for others the administrator answers. What has left of a tank of latex was declared.
 */
export function saysItsOrigin(ask: Ask<FinishedLot>): boolean {
  const { id, doc, next, find } = ask
  if (!next) return true
  const [had, has] = [doc, next].map((lot) => lotPlots(lot ?? {})) as [string[], string[]]
  const isLess = had.some((code) => !has.includes(code))
  const left = next.latexStorage && isLess ? latexDeclared({ id }, find) : undefined
  insist(!left, `Phải giữ nguyên lô vườn: ${left?.by}.`)
  if (tanksOf(next).length || isFactoryAdmin(ask)) return true
  insist(hasDeclared(doc, next), 'Lô không ghi hồ / ngăn nguồn: nhờ quản trị viên khai lô vườn và chứng chỉ.')
  const isKept = !doc || (doc.tollPartnerId || '') === (next.tollPartnerId || '')
  return insist(
    isKept || isEntrusted(ask),
    'Chỉ người được giao quyền truy xuất mới chuyển lô giữa công ty và đối tác.',
  )
}

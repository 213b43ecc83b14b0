// Finished lots, tanks and compartments are the factory's records, also on the traceability page: its rights count there,
// and what somebody was given in traceability. That everybody may do all on that page while access is not controlled says
// nothing of them.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { SMALL_PURCHASES } from '#eudr/trucks/core/truck-days'
import { byHand, shipmentFields } from '#eudr/containers/core/shipped'
import { BLENDING } from '#records/blending'
import { WORKBOOK_DAYS } from '#records/latex-workbook'
import { CONTAINERS } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { WAREHOUSE_VOUCHERS } from '#records/warehouse-vouchers'
import { isStampedByCaller } from '#backend/rules/authors'
import { withCode } from '#backend/rules/codes'
import { isFactoryAdmin, isPlaced, mayInFactory, mayOnTabs, packsAt } from './factory-rights'
import type { Ask } from '#backend/rules/index'
import { changed } from '#backend/rules/people'
import { noteUnless } from '#backend/rules/refusal'
import { tanksSince } from '#backend/eudr/rules/tank-trucks'
import { actionOf, isGranted, mayTrace } from '#backend/eudr/rules/traceability-rights'

const only = (ask: Ask, fields: string) => {
  const free = new Set([...fields.split(' '), 'updatedAt', 'updatedBy'])
  return !!ask.doc && !!ask.next && changed(ask).every((field) => free.has(field))
}

/** Whoever makes something new also goes on with what is there: bales fill up an older lot. */
const actionsOf = (ask: Ask): ReturnType<typeof actionOf>[] => {
  const action = actionOf(ask)
  return action === 'edit' ? ['edit', 'create'] : [action]
}

/** A tank may be made for another factory, or given to it: the form offers all. */
const atHome = (ask: Ask): Ask => ({ ...ask, next: ask.doc }) as Ask

const stageOf = (tank: Data | null) => (tank?.materialType === 'coagulum' ? 'ngantap' : 'xulymu')

/** Given in traceability itself. */
const isGiven = (ask: Ask, area: string) =>
  isGranted(
    ask,
    actionsOf(ask).map((action) => `${area}:${action}`),
    ask.doc ?? ask.next,
  )

/** In traceability lots and tanks may wait for their factory. */
const isFound = (ask: Ask, area: string) => isFactoryAdmin(ask) || isGiven(ask, area) || isPlaced(ask)

const keepsTank = (ask: Ask) =>
  isGiven(ask, 'blending') ||
  actionsOf(ask).some((action) => mayInFactory(atHome(ask), 'mes', action, stageOf(ask.doc ?? ask.next)))

/** A tank's state follows what is made of it, at whatever stage; its gardens are looked up anew for the lots. */
export const mayWriteTank = (ask: Ask) =>
  (keepsTank(ask) && isFound(ask, 'blending')) ||
  (only(ask, 'status') &&
    (mayOnTabs(atHome(ask), 'edit', 'mes', 'donggoi', 'lytam') ||
      mayOnTabs(atHome(ask), 'create', 'mes', 'donggoi', 'lytam') ||
      isGranted(ask, ['lots:create', 'lots:edit', 'lots:delete'], ask.doc))) ||
  (only(ask, 'allocations fills plotCodes') && isGranted(ask, ['lots:edit'], ask.doc))

/** For trucks that are typed in beside the weighbridge's. */
export const mayFillTanks = (ask: Ask) => keepsTank({ ...ask, doc: null, next: {} } as Ask)

/** Tanks name the small purchases of a day together, by an id that no record has. */
export const isOneTruck = ({ id }: Pick<Ask, 'id'>) =>
  noteUnless(!id.startsWith(SMALL_PURCHASES), 'the small purchases of a day')

/** Did a tank, a compartment or the centrifuge, which takes trucks over on their own day, take anything from this truck? */
export function isInTank({ id, doc, find, get }: Ask): boolean {
  const day = String(doc?.importDate)
  const compartments = find(BLENDING, 'lastInputDate', '>=', day)
  const { xe = {} } = get(`${WORKBOOK_DAYS}/A2_${day}`) ?? {}
  return (
    tanksSince({ find }, day).some(
      (tank) => !tank.deletedAt && tank.allocations?.some(({ deliveryId }) => deliveryId === id),
    ) ||
    compartments.some(({ fills }) => fills?.some((fill) => fill.vehicleRefs?.some((ref) => ref.deliveryId === id))) ||
    Object.values(xe).some(({ wex }) => wex?.id === id)
  )
}

/** For lots and for their running numbers. */
export const mayMakeLots = (ask: Ask) =>
  isGiven(ask, 'lots') ||
  actionsOf(ask).some((action) =>
    (ask.doc ?? ask.next)?.latexStorage
      ? mayOnTabs(ask, action, 'lytam') // latex in storage tanks is the centrifuge's
      : mayInFactory(ask, 'donggoi', action),
  )

/** A lot has the grade that its tank was given; the factory's lots say it twice. */
const takesGrade = (ask: Ask<FinishedLot>) =>
  only(ask, 'product grade') &&
  [ask.doc!.grade, ask.next!.product].includes(ask.next!.grade) &&
  (ask.doc!.blendingRefs ?? []).some((id) => {
    const tank = ask.after(`${BLENDING}/${id}`)
    return !!tank?.grade && tank.grade === ask.next!.product && keepsTank({ ...ask, doc: tank, next: tank } as Ask)
  })

const leftIn = ({ shipments = [] }: Partial<FinishedLot>) =>
  shipments.flatMap(({ src, containerId, bales }) => (src === 'eudr' ? `${containerId} ${bales}` : [])).sort()
const SUMS = ['shippedBales', 'shippedWeight', 'eudrShippedBales', 'eudrShippedWeight'] as const
/** What of a lot has left is what the containers hold, and what older records say of shipments by hand. */
export function tellsContainers(ask: Ask<FinishedLot>) {
  const { doc: was, next: is } = ask
  if (!is || !changed(ask).some((name) => name === 'shipments' || SUMS.includes(name as (typeof SUMS)[number])))
    return true
  const holding = ask.find(CONTAINERS, 'lotIds', 'array-contains', ask.id)
  const told = shipmentFields({ ...was, id: ask.id }, holding)
  return (
    SUMS.every((name) => Math.abs((Number(is[name]) || 0) - told[name]) <= 1) &&
    isDeepStrictEqual([leftIn(told), byHand(was ?? {})], [leftIn(is), byHand(is)])
  )
}
/** Whoever packs a container writes that into its lots. */
export const onlyPacks = (ask: Ask<FinishedLot>) =>
  only(ask, `packVersion shipments ${SUMS.join(' ')}`) && tellsContainers(ask)

/** Lots of this number, and the store's vouchers that name it. */
export const namesakes = (ask: Pick<Ask, 'find'>, number: string) => ({
  lots: withCode(ask, FINISHED_LOTS, 'code', number),
  vouchers: withCode(ask, WAREHOUSE_VOUCHERS, 'batchNo', number),
})

/** Nobody uses up the latex of a factory where he does not pack. */
function takesOwnLatex(ask: Ask<FinishedLot>) {
  const fresh = (ask.next?.blendingRefs ?? []).filter((tank) => !ask.doc?.blendingRefs?.includes(tank))
  return isGiven(ask, 'lots') || fresh.every((tank) => packsAt(ask, ask.after(`${BLENDING}/${tank}`)))
}

export const mayWriteLot = (ask: Ask<FinishedLot>) =>
  (mayMakeLots(ask) && isFound(ask, 'lots') && noteUnless(takesOwnLatex(ask), 'latex of another factory')) ||
  (onlyPacks(ask) && mayTrace(ask, 'containers')) ||
  takesGrade(ask)

/** The migration of older lots keeps their writers. */
export const isOwnStamp = (ask: Ask) =>
  noteUnless(isStampedByCaller(ask) || isFactoryAdmin(ask), 'in the name of somebody else')

// Finished lots, tanks and compartments are the factory's records, also on the traceability page: its rights count there,
// and what somebody was given in traceability. That everybody may do all on that page while access is not controlled says
// nothing of them.
import { isDeepStrictEqual } from 'node:util'
import type { Data } from '#backend/services'
import { byHand, shipmentFields, shippedOf, unitsOf } from '#eudr/containers/core/shipped'
import { hasLeft } from '#eudr/settled'
import { BLENDING, CENTRIFUGE_DAYS, type Tank } from '#records/blending'
import { type ChannelConfig, CHANNELS } from '#records/channels'
import { type Container, CONTAINERS } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot, type Shipment } from '#records/finished-lots'
import { LINE_RECORDS } from '#records/line-records'
import type { WorkbookDay } from '#records/latex-workbook'
import { WAREHOUSE_VOUCHERS, type WarehouseVoucher } from '#records/warehouse-vouchers'
import { wholeNumber } from '#sanxuat/bales/core/bales'
import { counterId, lotNumber } from '#sanxuat/lots/core/finished-lots'
import { shippedWeight, weightOf } from '#sanxuat/warehouse/core/stock'
import { added } from '#backend/rules/added'
import { isStampedByCaller } from '#backend/rules/authors'
import { withCode } from '#backend/rules/codes'
import { isFactoryAdmin, isPlaced, mayInFactory, mayOnTabs, packsAt } from './factory-rights'
import type { Ask } from '#backend/rules/index'
import { changed } from '#backend/rules/people'
import { noted } from '#backend/rules/refusal'
import { type NumberBook, runsOn } from '#backend/rules/running-numbers'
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

/** Did a tank, a compartment or the centrifuge, which takes trucks over on their own day, take anything from this truck? */
export function isInTank({ id, doc, find, get }: Ask): boolean {
  const day = String(doc?.importDate)
  const compartments = find(BLENDING, 'lastInputDate', '>=', day) as unknown as Tank[]
  const { xe = {} } = (get(`${CENTRIFUGE_DAYS}/A2_${day}`) ?? {}) as WorkbookDay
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

/** As pages look for the next number: that of the highest lot of a factory, grade and source, also of a run. */
const seriesOf = (lot: Pick<FinishedLot, 'factory' | 'product' | 'materialSource'>) =>
  counterId({ ...lot, factory: lot.factory ?? '', year: 0 })
const lotBook: NumberBook = {
  name: FINISHED_LOTS,
  ofSeries: (series) => ['factory', '==', series.split('__')[0]],
  placeOf(record) {
    const lot = record as unknown as FinishedLot
    if (lot.latexStorage || lot.deletedAt) return undefined
    return [seriesOf(lot), Math.max(lotNumber(lot), wholeNumber(lot.toBatchNM))]
  },
  // Many a label begins with the year, and no factory makes so many lots.
  skips: 10_000,
  begins: 999_999,
}
/** Bought lots have their makers' numbers. */
const boughtBook: NumberBook = { ...lotBook, skips: 999_999 }
export const isNextLot = (ask: Ask) => runsOn(ask, ask.next?.origin === 'external' ? boughtBook : lotBook)
/** Numbers that are held back for lots to come lead the others as lots do. `counter`: its id, which names the series. */
export const mayHoldNumber = (ask: Ask, counter: string, batchNM: number) => {
  const [factory, product, materialSource] = counter.split('__').slice(0, -1)
  return runsOn({ ...ask, doc: null, next: { factory, product, materialSource, batchNM } }, lotBook)
}

/** A lot has the grade that its tank was given; the factory's lots say it twice. */
const takesGrade = (ask: Ask) =>
  only(ask, 'product grade') &&
  [ask.doc!.grade, ask.next!.product].includes(ask.next!.grade) &&
  ((ask.doc!.blendingRefs ?? []) as string[]).some((id) => {
    const tank = ask.after(`${BLENDING}/${id}`)
    return !!tank?.grade && tank.grade === ask.next!.product && keepsTank({ ...ask, doc: tank, next: tank } as Ask)
  })

/** By these the store's days are reckoned. */
const leftIn = ({ src, containerId, bales, weight, date }: Shipment) =>
  src === 'eudr' ? [containerId, bales, Math.round(weight ?? 0), date ?? ''] : 'by hand'

const SHIPMENTS = 'shipments shippedBales shippedWeight eudrShippedBales eudrShippedWeight'
/** What of a lot has left is what the containers hold, and what older records say of shipments by hand. */
export function tellsContainers(ask: Ask) {
  const { doc, next } = ask
  const names = SHIPMENTS.split(' ')
  if (!next || !changed(ask).some((name) => names.includes(name))) return true
  if (!doc) return names.every((name) => !next[name] || isDeepStrictEqual(next[name], []))
  const holding = ask.find(CONTAINERS, 'lotIds', 'array-contains', ask.id) as unknown as Container[]
  const told = shipmentFields({ ...ask.doc, id: ask.id } as FinishedLot, holding)
  const { shippedBales, eudrShippedBales, shipments } = next as unknown as FinishedLot
  const weighs = (['shippedWeight', 'eudrShippedWeight'] as const).every(
    (name) => Math.abs((Number(next[name]) || 0) - told[name]) <= 1,
  )
  return (
    weighs &&
    isDeepStrictEqual(byHand(doc as unknown as FinishedLot), byHand(next as unknown as FinishedLot)) &&
    told.shippedBales === shippedBales &&
    told.eudrShippedBales === eudrShippedBales &&
    told.shipments.length === shipments?.length &&
    !added(shipments, told.shipments, leftIn).length
  )
}
/** Whoever packs a container writes that into its lots. */
export const onlyPacks = (ask: Ask) => only(ask, `packVersion ${SHIPMENTS}`) && tellsContainers(ask)

/** Lots of this number, and the store's vouchers that name it. */
export const namesakes = (ask: Pick<Ask, 'find'>, number: string) => ({
  lots: withCode(ask, FINISHED_LOTS, 'code', number) as unknown as FinishedLot[],
  vouchers: withCode(ask, WAREHOUSE_VOUCHERS, 'batchNo', number) as unknown as WarehouseVoucher[],
})

/** The store may have vouchers of its own for what leaves in containers. */
const storeFollows = ({ get }: Ask) =>
  (get(CHANNELS) as ChannelConfig | null)?.globals?.containerShipsWarehouse !== false
const holdingOf = ({ find }: Ask, { id }: FinishedLot) =>
  find(CONTAINERS, 'lotIds', 'array-contains', id) as unknown as Container[]

/** Kilograms that are out in containers and by hand. Of the containers in the same commit a lot is told only afterwards. */
export function goneOf(ask: Ask, lot: FinishedLot) {
  const told = shippedWeight(lot)
  if (!storeFollows(ask)) return told
  const { ct, ctKg, tay, tayKg } = shippedOf(lot, holdingOf(ask, lot))
  // Once all bales are out nothing is left, whatever the lot says that one weighs.
  const all = ct > 0 && ct + tay >= unitsOf(lot) ? weightOf(lot) : 0
  return Math.max(told, ctKg + tayKg, all)
}

/** Kilograms of a lot in containers that are still here, and their codes: nothing of that can come back. */
export function stillHere(ask: Ask, lot: FinishedLot) {
  const here = storeFollows(ask) ? holdingOf(ask, lot).filter((one) => !hasLeft(one)) : []
  return { kg: shippedOf(lot, here).ctKg, codes: here.map(({ containerCode }) => containerCode).join(', ') }
}

/** Else the latex and trolleys of another factory would be used up, and its sheets held fast, from outside. */
function takesFromOwnFactory(ask: Ask): boolean {
  const namedBy = (record: Data | null) => {
    const { blendingRefs = [], sourceLineRecordIds = [], packedTrolleys = [] } = (record ?? {}) as Partial<FinishedLot>
    const sheets = [...sourceLineRecordIds, ...packedTrolleys.map(({ recId }) => recId)]
    return new Set([...blendingRefs.map((id) => `${BLENDING}/${id}`), ...sheets.map((id) => `${LINE_RECORDS}/${id}`)])
  }
  const known = namedBy(ask.doc)
  const fresh = [...namedBy(ask.next)].filter((path) => !known.has(path))
  return (
    !fresh.length ||
    isGiven(ask, 'lots') ||
    noted(
      fresh.every((path) => packsAt(ask, ask.after(path))),
      'rubber of another factory',
    )
  )
}

export const mayWriteLot = (ask: Ask) =>
  (mayMakeLots(ask) && isFound(ask, 'lots') && takesFromOwnFactory(ask)) ||
  (onlyPacks(ask) && mayTrace(ask, 'containers')) ||
  takesGrade(ask)

/** The migration of older lots keeps their writers. */
export const isOwnStamp = (ask: Ask) =>
  noted(isStampedByCaller(ask) || isFactoryAdmin(ask), 'in the name of somebody else')

// What has left the company stays as it was declared: which fields of lots, containers, instructions, contracts and tanks,
// and by what they are held. Nothing is read here.
import type { Fill } from '#records/blending'
import { type Container, CONTAINERS, containerStatus } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import type { Instruction, Order } from '#records/orders'
import { type Statement, STATEMENTS } from '#records/statements'
import { keyOfRef } from '#eudr/blending/core/tanks'
import { shippedOf, unitsByHand, unitsOf } from '#eudr/containers/core/shipped'
import type { FindRecords, Settled } from '#utils/documents/settled'

const words = (text: string) => text.split(' ')
const ofLot = words(
  'batchNM fromBatchNM toBatchNM isRange code lotCode year factory product grade productionDate packDate receptionDate ' +
    'materialSource materialSuffix materialType origin tollPartnerId hsCode baleTypeId baleWeight blendingRefs declaredSource ' +
    'coc plotCodes vehicleRefs dailyFills tankNo cycle',
)
/** A statement names the gardens of its lots: without any it says that there are none. */
const declaredOfLot = words('blendingRefs declaredSource plotCodes coc')
/** Labels bear the letter of a package, by which buyers ask. */
const sizeOfLot = words('totalBales soBanh totalWeight weightKg totalKg balesPerPackage packagesPerLot')
const ofContainer = words(
  'containerCode lotEntries lotIds totalBales totalWeight diId orderId orderCode origin tollPartnerId channel',
)
const ofInstruction = words('diCode orderId factory product channel')
const ofOrder = words(
  'orderCode channel buyerName buyerCountry buyerEori product hsCode tons contractDate deliveryDate origin tollPartnerId',
)
const ofTank = words(
  'materialType allocations vehicleRefs plotCodes totalWeight inputDryKg sourceType origin tollPartnerId date code tankNo',
)
const ofCompartment = words('materialType binNumber binCycle binYear')

/** A statement that was refused, or is still a draft, holds nothing but its contract. */
export const isFiled = ({ status }: Pick<Statement, 'status'>) => status === 'submitted' || status === 'approved'

type Stored<Item> = Item & { deletedAt?: unknown }
const live = <Item>(found: readonly object[]) => (found as readonly Stored<Item>[]).filter((one) => !one.deletedAt)
const WAY =
  'Nếu sai thật: xóa DDS nếu có (người lập hoặc người duyệt xóa được), chuyển container về “Đang đóng”, sửa, rồi lập lại DDS.'
const list = (
  holders: readonly string[],
  fields: readonly string[],
  told: readonly string[] = [],
): Settled | undefined =>
  holders.length
    ? { by: [...new Set(holders)].join(', '), fields, told: ['tollPartnerId', 'isRange', ...told], way: WAY }
    : undefined

/**
 * The filed statements about a container, or about a delivery. They keep which containers they were filed with; some older
 * ones are about a whole contract, and say nothing of its later deliveries.
 */
export const filedFor = (
  { id, diId, orderId }: Pick<Container, 'diId' | 'orderId'> & { id?: string },
  find: FindRecords,
): string[] =>
  live<Statement>([
    ...(id ? find(STATEMENTS, 'containerIds', 'array-contains', id) : []),
    ...(diId
      ? find(STATEMENTS, 'diId', '==', diId)
      : orderId
        ? (find(STATEMENTS, 'orderId', '==', orderId) as readonly Statement[]).filter(
            (one) => !one.diId && !one.containerIds,
          )
        : []),
  ])
    .filter(isFiled)
    .map(({ code }) => code || 'DDS')

/** A declared delivery takes no more containers, and gives none back. */
export const deliverySettled = (delivery: Pick<Container, 'diId' | 'orderId'>, find: FindRecords) =>
  list(filedFor(delivery, find), ofContainer)

export const hasLeft = ({ status }: Pick<Container, 'status'>) => status === 'shipped' || status === 'delivered'
const leftAs = ({ containerCode, status = 'packing' }: Container) =>
  `container ${containerCode} (${containerStatus[status].toLowerCase()})`

/**
 * Until it leaves or is declared, it is packed and unpacked freely. Its status, and the numbers on its doors and papers, are
 * corrected whenever somebody finds the slip. An older one without lines holds whole lots.
 */
export const containerSettled = (container: Container, find: FindRecords) =>
  list([...filedFor(container, find), ...(hasLeft(container) ? [leftAs(container)] : [])], ofContainer, ['lotEntries'])

const containersOf = ({ id }: Pick<FinishedLot, 'id'>, find: FindRecords) =>
  find(CONTAINERS, 'lotIds', 'array-contains', id) as Container[]
const heldBy = (holding: readonly Container[], find: FindRecords) =>
  holding.flatMap((one) => (containerSettled(one, find) ? [...filedFor(one, find), leftAs(one)] : []))

/** Of a lot that left in part, the rest may still be counted anew. A tank of latex is filled on while it ships. */
export function lotSettled(lot: FinishedLot, find: FindRecords) {
  const holding = containersOf(lot, find)
  const gone = shippedOf(lot, holding).ct + unitsByHand(lot) >= unitsOf(lot)
  if (lot.latexStorage && !gone) return undefined
  const isDeclared = holding.some((one) => filedFor(one, find).length)
  return list(heldBy(holding, find), gone ? [...ofLot, ...sizeOfLot] : ofLot, isDeclared ? declaredOfLot : [])
}

/** What has left of a tank of latex was declared with these: others may join them, and none goes. */
export const latexDeclared = (lot: Pick<FinishedLot, 'id'>, find: FindRecords) =>
  list(heldBy(containersOf(lot, find), find), words('declaredSource plotCodes vehicleRefs'))

export const instructionSettled = ({ id }: Pick<Instruction, 'id'>, find: FindRecords) =>
  list(
    [
      ...filedFor({ diId: id }, find),
      ...(find(CONTAINERS, 'diId', '==', id) as Container[]).filter(hasLeft).map((one) => leftAs(one)),
    ],
    ofInstruction,
  )

/** From the first draft on. */
export const orderSettled = ({ id }: Pick<Order, 'id'>, find: FindRecords) =>
  list(
    live<Statement>(find(STATEMENTS, 'orderId', '==', id)).map(({ code }) => code || 'DDS'),
    ofOrder,
  )

/** By the lots that were made from it. A compartment keeps its name, and goes on taking in rubber: see `intakesStay`. */
export const tankSettled = ({ id, materialType }: { id: string; materialType?: string }, find: FindRecords) =>
  list(
    live<FinishedLot>(find(FINISHED_LOTS, 'blendingRefs', 'array-contains', id)).flatMap((lot) => {
      const settled = lotSettled(lot, find)
      return settled ? [`lô ${lot.code}`, settled.by] : []
    }),
    materialType === 'coagulum' ? ofCompartment : ofTank,
    ['materialType'],
  )

const before = (fills: readonly Fill[] = [], day: string) => fills.filter(({ date }) => date <= day)
const trucksIn = (fills: readonly Fill[]) =>
  fills.reduce((sum, { vehicleRefs = [], shipmentRefs = [] }) => sum + 1 + vehicleRefs.length + shipmentRefs.length, 0)
/** What names weighed trucks by what they brought of which kind, and partners' vehicles: a ticket that is issued anew has another id. */
const namedIn = (fills: readonly Partial<Fill>[]) =>
  fills.flatMap(({ date, subtype = '', vehicleRefs = [], shipmentRefs = [] }) => [
    ...vehicleRefs.flatMap(({ deliveryId, ngay = date, ...ref }) =>
      deliveryId ? [[`${deliveryId} ${subtype}`, `${keyOfRef({ ...ref, ngay })} ${subtype}`]] : [],
    ),
    ...shipmentRefs.map((vehicle) => [vehicle]),
  ])
/** Has a truck left the compartment? Of those that somebody typed in only the number tells. */
export function lacksTruck(was: readonly Fill[] = [], is: readonly Fill[] = []): boolean {
  const now = new Set(namedIn(is).flat())
  return trucksIn(is) < trucksIn(was) || namedIn(was).some((names) => !names.some((name) => now.has(name)))
}
/** What went into a compartment before a lot that has left was made stays there; kilograms may still be reckoned anew. */
export function intakesStay(
  id: string,
  was: readonly Fill[] = [],
  is: readonly Fill[] = [],
  find: FindRecords,
): string {
  const isLost = (day = '') => lacksTruck(before(was, day), before(is, day))
  if (!was.some(({ date }) => isLost(date))) return ''
  const held = live<FinishedLot>(find(FINISHED_LOTS, 'blendingRefs', 'array-contains', id)).filter(
    (lot) => lotSettled(lot, find) && isLost(lot.productionDate),
  )
  return held.length ? `lô ${held.map(({ code, id }) => code ?? id).join(', ')}` : ''
}

// One step with a stored order, decided on the order as it stands and not on the list that a device has loaded.
import { SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { instantOf } from '#utils/dates'
import {
  collection,
  db,
  doc,
  type DocumentSnapshot,
  runTransaction,
  serverTimestamp,
  type Transaction,
} from '#utils/db'
import { readInPieces, readMany, type Conditions } from '#utils/lists/whole-collection'
import { codeOf } from '#vpp/core/order-code'

export { codeOf }

/** As the page read them last, by id: without a network an order opens as its list shows it. */
export const lastSeen = new Map<string, SupplyOrder>()
function noted(order: SupplyOrder) {
  lastSeen.set(order.id, order)
  return order
}

/** A stored order; some older ones have no list of lines. Nothing when there is none. */
export const orderIn = (found: DocumentSnapshot): SupplyOrder | undefined =>
  found.exists()
    ? noted({
        ...(found.data({ serverTimestamps: 'estimate' }) as SupplyOrder),
        items: found.get('items') ?? [],
        id: found.id,
      })
    : undefined

/** Answers the fields that it writes, or why it cannot be taken any more. */
export type Step = (stored: SupplyOrder) => Record<string, unknown> | string

export interface Taken {
  /** As they were stored before the step. */
  done: SupplyOrder[]
  left: { id: string; maDK?: string; reason: string }[]
}

/** Thrown, so that `runTransaction` can tell whether it is the person's own earlier press that is in the way. */
class NoneTaken extends Error {
  constructor(readonly taken: Taken) {
    super()
  }
}

/**
 * The same step with several orders, written together; `whole`: where one cannot take it any more, none does. `entered`: what
 * the person decided, by which the same is known where the answer got lost.
 */
export function takeSteps(ids: readonly string[], step: Step, whole = false, entered?: object) {
  const take = async (transaction: Transaction): Promise<Taken> => {
    const places = ids.map((id) => doc(db, SUPPLY_ORDERS, id))
    const found = await Promise.all(places.map((place) => transaction.get(place)))
    const taken: Taken = { done: [], left: [] }
    for (const [at, place] of places.entries()) {
      const { id } = place
      const stored = orderIn(found[at]!)
      const change = stored ? step(stored) : 'Không tìm thấy đơn hàng'
      if (typeof change === 'string')
        taken.left.push({ id, ...(stored?.maDK && { maDK: stored.maDK }), reason: change })
      else {
        transaction.update(place, { ...change, updatedAt: serverTimestamp() })
        taken.done.push(stored!)
      }
    }
    if (whole && taken.left.length) throw new Error(leftOut(taken.left))
    if (!taken.done.length) throw new NoneTaken(taken)
    return taken
  }
  return runTransaction(db, take, { entered: entered && { ids, entered } }).catch((error: unknown) => {
    if (error instanceof NoneTaken) return error.taken
    throw error
  })
}

/** With one order; why it cannot take the step is thrown, in the step's words. */
export async function takeStep(id: string, step: Step, entered?: object) {
  const { done, left } = await takeSteps([id], step, false, entered)
  if (left[0]) throw new Error(left[0].reason)
  return done[0]!
}

/** For a warning: which orders were left as they are, and why. */
export const leftOut = (left: Taken['left']) => left.map((one) => `${codeOf(one)}: ${one.reason}`).join('; ')

const time = ({ createdAt }: SupplyOrder) => instantOf(createdAt ?? null)?.getTime() ?? 0
export const newestFirst = (a: SupplyOrder, b: SupplyOrder) => time(b) - time(a)

const listed = ({ id, data }: { id: string; data: SupplyOrder }): SupplyOrder => ({
  ...data,
  items: data.items ?? [],
  id,
})

/**
 * From the server: the device knows only some, as a rule the person's own. Past the SDK, which would halt the page for the
 * orders of ten years.
 */
export const readOrders = async (conditions: Conditions) =>
  (await readMany<SupplyOrder>(collection(db, SUPPLY_ORDERS), conditions)).map((one) => noted(listed(one)))

/** Of a session, or all of them, from the server: the device knows only some, and figures would be too small. */
export async function allOrders(sessionId = '') {
  const orders = collection(db, SUPPLY_ORDERS)
  const found: SupplyOrder[] = []
  await readInPieces<SupplyOrder>(orders, sessionId ? [['sessionId', '==', sessionId]] : [], 1000, (piece) => {
    found.push(...piece.map(listed))
  })
  return found
}

export const countPieces = ({ itemCount, items }: Pick<SupplyOrder, 'itemCount' | 'items'>) =>
  itemCount || items?.length || 0
/** Who gets the goods, or did. */
export const receiverOf = (order: SupplyOrder) =>
  order.deliveryType === 'department'
    ? order.delegateReceiverName || ''
    : order.receiverName || order.requesterName || ''

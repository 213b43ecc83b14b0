// The warehouse's two lists: orders that wait for their goods, and those that have been handed out.
import { whenPageReturns } from '#utils/lists/coming-back'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { instantOf } from '#utils/dates'
import { collection, db, getDocsFromServer, limit, orderBy, query, where } from '#utils/db'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { ISSUED, TT_SAU_KY } from '#vpp/constants'
import { newestFirst, orderIn, readOrders } from '#vpp/orders/steps'
import { refill } from '#vpp/page'

export interface List {
  orders: SupplyOrder[]
  read: boolean
  /** Of the last try; the rows of the one before stay. */
  problem: string
}
const list = (): List => ({ orders: [], read: false, problem: '' })
export const waiting = list()
export const issued = list()

/** What the filters say; the goods of the chosen session can be announced. */
export const chosen = { session: '', department: '', issuedDepartment: '' }

const all = collection(db, SUPPLY_ORDERS)

async function load(into: List, read: Promise<SupplyOrder[]>, order: (a: SupplyOrder, b: SupplyOrder) => number) {
  try {
    const found = await read
    refill(into.orders, found.sort(order))
    Object.assign(into, { read: true, problem: '' })
  } catch (error) {
    console.error('[VPP]', error)
    into.problem = reasonOf(error)
  }
  redraw()
}

/** Sorted here: a sorted query leaves out older orders without a time. */
export const loadWarehouseOrders = () => load(waiting, readOrders([['status', '==', TT_SAU_KY]]), newestFirst)

const changed = ({ updatedAt }: SupplyOrder) => instantOf(updatedAt ?? null)?.getTime() ?? 0
/** As many of those that were handed out as the page reads. */
let most = 100
export const olderIssued = () => issued.orders.length === most
const lastIssued = async () => {
  const newest = query(all, where('status', '==', ISSUED), orderBy('updatedAt', 'desc'), limit(most))
  const { docs } = await getDocsFromServer(newest)
  return docs.flatMap((one) => orderIn(one) ?? [])
}
export const loadIssuedOrders = () =>
  load(
    issued,
    // The hosted store refuses the sorted question without its index.
    lastIssued().catch(() => readOrders([['status', '==', ISSUED]])),
    (a, b) => changed(b) - changed(a),
  )

/** For who looks for an order of last year. */
export function loadOlderIssued() {
  most *= 10
  return loadIssuedOrders()
}

export const reloadWarehouse = () => Promise.all([loadWarehouseOrders(), loadIssuedOrders()])

publish({ loadWarehouseOrders, loadIssuedOrders })
onChanged('warehouseOrders', loadWarehouseOrders)
whenPageReturns(reloadWarehouse)
declare module '#utils/news' {
  interface News {
    /** Orders that the warehouse issues were changed by somebody who approves them. */
    warehouseOrders: void
  }
}

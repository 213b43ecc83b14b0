// The warehouse's two lists: orders that wait for their goods, and those that have been handed out.
import { whenPageReturns } from '#utils/lists/coming-back'
import { reading } from '#components/tables/reading'
import { SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { instantOf } from '#utils/dates'
import { collection, db, getDocsFromServer, limit, orderBy, query, where } from '#utils/db'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { ISSUED, AWAITS_ISSUE } from '#vpp/constants'
import { newestFirst, orderIn, readOrders } from '#vpp/orders/steps'

/** What the filters say; the goods of the chosen session can be announced. */
export const chosen = { session: '', department: '', issuedDepartment: '' }

const all = collection(db, SUPPLY_ORDERS)

/** Sorted here: a sorted query leaves out older orders without a time. */
export const waiting = reading('Lỗi tải', async () =>
  (await readOrders([['status', '==', AWAITS_ISSUE]])).sort(newestFirst),
)
export const loadWarehouseOrders = waiting.load

const changed = ({ updatedAt }: SupplyOrder) => instantOf(updatedAt ?? null)?.getTime() ?? 0
/** As many of those that were handed out as the page reads. */
let most = 100
export const olderIssued = () => issued.data?.length === most
const lastIssued = async () => {
  const newest = query(all, where('status', '==', ISSUED), orderBy('updatedAt', 'desc'), limit(most))
  const { docs } = await getDocsFromServer(newest)
  return docs.flatMap((one) => orderIn(one) ?? [])
}
export const issued = reading('Lỗi tải dữ liệu', async () => {
  // The hosted store refuses the sorted question without its index.
  const found = await lastIssued().catch(() => readOrders([['status', '==', ISSUED]]))
  return found.sort((a, b) => changed(b) - changed(a))
})
export const loadIssuedOrders = issued.load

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

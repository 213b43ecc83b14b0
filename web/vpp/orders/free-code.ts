// The code of a new order. By it the signed letter finds the order: no other may have it.
import { SUPPLY_ORDERS } from '#records/supplies'
import { collection, db, getDocsFromServer, limit, query, where } from '#utils/db'
import { taoMaDK } from '#vpp/core/order-code'

/** `wanted`: the code that a letter already bears. */
export async function freeCode(wanted = '') {
  for (let code = wanted || taoMaDK(); ; code = taoMaDK()) {
    const { empty } = await getDocsFromServer(query(collection(db, SUPPLY_ORDERS), where('maDK', '==', code), limit(1)))
    if (empty) return code
  }
}

// The catalogue: the active products for everybody, the whole list for who keeps it.
import { ask } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { SUPPLY_PRODUCTS, type SupplyProduct } from '#records/supplies'
import {
  answered,
  collection,
  db,
  deleteDoc,
  doc,
  getDocs,
  getDocsFromServer,
  orderBy,
  type Query,
  query,
  where,
} from '#utils/db'
import { publish } from '#utils/modules'
import { byText, unaccented } from '#utils/text'
import { allProducts, refill } from '#vpp/page'

type State = 'loading' | 'failed' | 'ready'
export const productsRead = { state: 'loading' as State }

const products = collection(db, SUPPLY_PRODUCTS)
const byName = byText(({ name }: SupplyProduct) => name)

async function read(from: Query) {
  return answered(await getDocs(from)).docs.map((one) => ({ ...(one.data() as SupplyProduct), id: one.id }))
}

export async function loadProducts() {
  try {
    let found: SupplyProduct[]
    try {
      found = await read(query(products, where('status', '==', 'active'), orderBy('name')))
    } catch {
      // The hosted store refuses it without its index.
      found = (await read(products)).filter(({ status = 'active' }) => status === 'active')
    }
    refill(allProducts, found.sort(byName))
    productsRead.state = 'ready'
  } catch (error) {
    console.error('[VPP]', error)
    // What was read before stays of use.
    if (productsRead.state !== 'ready') productsRead.state = 'failed'
  }
  redraw()
}

/** All products that the term leaves, also the paused ones. */
export const adminProducts: SupplyProduct[] = []
export const adminRead = { state: 'loading' as State, term: '' }
let reading = 0

/** `term` in lower case. */
export async function loadAdminProducts(term = '') {
  const mine = ++reading
  adminRead.term = term
  try {
    const found = await read(query(products, orderBy('name')))
    if (mine !== reading) return
    const holds = (text = '') => unaccented(text).includes(unaccented(term))
    refill(
      adminProducts,
      found.filter(({ name, code, category }) => !term || holds(name) || holds(code) || holds(category)).sort(byName),
    )
    adminRead.state = 'ready'
  } catch (error) {
    if (mine !== reading) return
    console.error('[VPP]', error)
    adminRead.state = 'failed'
  }
  redraw()
}

/** Also those that are paused: no second one gets their names. */
export const everyProduct = async () =>
  (await getDocsFromServer(products)).docs.map((one) => ({ ...(one.data() as SupplyProduct), id: one.id }))

export const reloadProducts = () => Promise.all([loadProducts(), loadAdminProducts(adminRead.term)])

/** Orders keep their own copy of its name and unit. */
export async function deleteProduct(id: string) {
  const name = adminProducts.find((one) => one.id === id)?.name
  if (!(await ask({ title: 'Xóa sản phẩm này?', text: name, yes: 'Xóa sản phẩm', no: 'Giữ lại', danger: true }))) return
  try {
    await deleteDoc(doc(db, SUPPLY_PRODUCTS, id))
  } catch (error) {
    console.error('[VPP]', reasonOf(error))
    return showToast(`Lỗi xóa sản phẩm: ${reasonOf(error)}`, 'error')
  }
  showToast('Đã xóa sản phẩm', 'success')
  await reloadProducts()
}

publish({ loadProducts, loadAdminProducts, deleteProduct })

// The company's product grades.
import { PRODUCTS } from '#records/laboratory'
import type { Product } from '#records/products'
import { publish } from '#utils/modules'
import { labList } from '#chatluong/frame/lists'

export const productList = labList<Product>(PRODUCTS, { order: 'group', ascending: true })

const names = { products: productList.rows, loadProducts: () => productList.load() }
publish(names)
type Names = typeof names
declare module '#utils/modules' {
  interface Modules extends Names {}
}

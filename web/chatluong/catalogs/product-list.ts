// The company's product grades.
import { PRODUCTS } from '#records/laboratory'
import type { Product } from '#records/products'
import { publish } from '#utils/modules'
import { labList } from '#chatluong/frame/lists'

/**
 * Creates the one product list, ordered by group, that the form and the tables share, and
 * publishes its rows and loader.
 */
export const productList = labList<Product>(PRODUCTS, { order: 'group', ascending: true })

publish({ products: productList.rows, loadProducts: () => productList.load() })

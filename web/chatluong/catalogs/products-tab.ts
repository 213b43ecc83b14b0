// Products, and how they are packed.
import { html } from 'lit-html'
import { baleTable, palletTable, wrapTable } from './catalog-packing'
import { productTable } from './catalog-products'
import { catalogTable } from './catalog-table'

/**
 * Loads the product and packing catalogs together and draws them one below the other.
 */
const tables = [productTable, baleTable, wrapTable, palletTable]

/**
 * The loads run side by side; one rejection rejects the whole promise.
 */
export const open = () => Promise.all(tables.map(({ list }) => list.load()))

export const view = () =>
  html`${catalogTable(productTable)} ${catalogTable(baleTable)} ${catalogTable(wrapTable)} ${catalogTable(palletTable)}`

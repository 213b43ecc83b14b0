// Products, and how they are packed.
import { html } from 'lit-html'
import { baleTable, palletTable, wrapTable } from '#src/chatluong/catalogs/catalog-packing'
import { productTable } from '#src/chatluong/catalogs/catalog-products'
import { catalogTable } from '#src/chatluong/catalogs/catalog-table'

/**
 * Only `open` goes through this array; `view` names the tables itself. A further table belongs in
 * both, or it would be drawn without being loaded here.
 */
const tables = [productTable, baleTable, wrapTable, palletTable]

export const open = () => Promise.all(tables.map(({ list }) => list.load()))

export const view = () =>
  html`${catalogTable(productTable)} ${catalogTable(baleTable)} ${catalogTable(wrapTable)} ${catalogTable(palletTable)}`

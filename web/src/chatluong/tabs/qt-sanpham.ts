// Products, and how they are packed.
import { html } from 'lit-html'
import { baleTable, palletTable, wrapTable } from '#src/chatluong/catalogs/packing'
import { productTable } from '#src/chatluong/catalogs/products'
import { catalogTable } from '#src/chatluong/catalogs/table'

const tables = [productTable, baleTable, wrapTable, palletTable]

export const open = () => Promise.all(tables.map(({ list }) => list.load()))

export const view = () =>
  html`${catalogTable(productTable)} ${catalogTable(baleTable)} ${catalogTable(wrapTable)} ${catalogTable(palletTable)}`

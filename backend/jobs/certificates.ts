// An issued quality certificate keeps what its paper says: later readings, numbers and limits leave it as it was.
import { paperOf } from '#backend/rules/issued-certificates'
import { reader } from '#backend/rules/lot-verdicts'
import type { Backend } from '#backend/services'
import {
  CERTIFICATES_LATEX,
  CERTIFICATES_SVR,
  type LatexCertificate,
  SHIPPING_ORDERS,
  type ShippingOrder,
  type SvrCertificate,
} from '#records/quality-shipping'
import { daily, onWrite } from './index'

type Row = Omit<SvrCertificate, 'id'> | Omit<LatexCertificate, 'id'>

function keepPaper({ documents }: Backend, path: string, row: Row) {
  const order = documents.get<ShippingOrder>(`${SHIPPING_ORDERS}/${row.shippingOrderId}`)
  if (order) documents.update(path, { printed: paperOf(reader(documents), row, order) })
}
/** Its order may get other lots afterwards; one that is taken out of the book certifies none. */
function tellOrder({ documents }: Backend, { shippingOrderId, selectedLots }: Row, isThere = true) {
  const path = `${SHIPPING_ORDERS}/${shippingOrderId}`
  const order = documents.get<ShippingOrder>(path)
  if (selectedLots && order && !order.certifiedLots?.length === isThere)
    documents.update(path, { certifiedLots: isThere ? selectedLots : [] })
}

/** Older lines have no lots: those of their order are meant, and would be sold again, or exchanged for others with it. */
function withLots({ documents }: Backend, path: string, row: Row): Row {
  const order = documents.get<ShippingOrder>(`${SHIPPING_ORDERS}/${row.shippingOrderId}`)
  const selectedLots = order?.selectedLots
  if (row.selectedLots || !selectedLots?.length) return row
  // The order has got others since.
  if (row.printed && paperOf(reader(documents), row, order!).names !== row.printed.names) return row
  documents.update(path, { selectedLots })
  return { ...row, selectedLots }
}

const books = [CERTIFICATES_SVR, CERTIFICATES_LATEX]
for (const book of books)
  onWrite(book, ({ backend, path, before, after }) => {
    const row = after as unknown as Row | null
    if (!row) return tellOrder(backend, before as unknown as Row, false)
    if (before) return
    if (!row.printed) keepPaper(backend, path, row)
    tellOrder(backend, row)
  })

/** Those from before they did: from now on. */
daily('printedCertificates', '03:50', async (backend) => {
  for (const book of books)
    for (const { path, data } of backend.documents.list<Row>(book)) {
      const row = withLots(backend, path, data)
      tellOrder(backend, row)
      if (!row.printed) {
        keepPaper(backend, path, row)
        await new Promise(setImmediate) // others get their answers in between
      }
    }
})

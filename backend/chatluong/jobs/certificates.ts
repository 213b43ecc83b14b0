// An issued quality certificate keeps what its paper says: later readings, numbers and limits leave it as it was. Its order says
// where the laboratory has found something else since.
import { isDeepStrictEqual } from 'node:util'
import type { Condition } from '#backend/documents/admin'
import { type Certificate, foundSince, paperOf } from '#backend/chatluong/rules/issued-certificates'
import { readerFor } from '#backend/rules/reader'
import type { Backend } from '#backend/services'
import { Turn } from '#backend/turns'
import { TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import type { TestSheet } from '#records/laboratory-sheets'
import { CERTIFICATES_LATEX, CERTIFICATES_SVR, SHIPPING_ORDERS, type ShippingOrder } from '#records/quality-shipping'
import { daily, gathered, onWrite } from '#backend/jobs/index'

const orderAt = (id: string) => `${SHIPPING_ORDERS}/${id}`
/** The line gets its paper, and the lots that it was issued for; the order hears what the certificate says of it. */
function keepPaper({ documents }: Backend, path: string, row: Certificate) {
  const order = documents.get<ShippingOrder>(orderAt(row.shippingOrderId))
  if (!order) return
  const { selectedLots = order.selectedLots, quantity: certifiedQuantity, customer: certifiedCustomer } = row
  if (!row.printed) documents.update(path, { selectedLots, printed: paperOf(readerFor(documents), row, order) })
  if (!order.certifiedLots?.length)
    documents.update(orderAt(row.shippingOrderId), {
      certifiedLots: selectedLots,
      certifiedQuantity,
      certifiedCustomer,
    })
}

const books = [CERTIFICATES_SVR, CERTIFICATES_LATEX]
/** Of many sheets at once most orders hear after the page. */
const tellFound = gathered(async ({ documents }, ids) => {
  const turn = new Turn()
  for (const id of ids) {
    if (turn.isOver) await turn.next()
    const order = documents.get<ShippingOrder>(orderAt(id))
    const [row] = books.flatMap((book) => documents.list<Certificate>(book, { where: [['shippingOrderId', '==', id]] }))
    if (!order?.selectedLots || (row ? !row.data.printed : order.shippingType !== 'noCert')) continue
    const { correctedLots = [], failedLots = [] } = order
    const found = foundSince(readerFor(documents), order, row?.data)
    if (!isDeepStrictEqual({ correctedLots, failedLots }, found)) documents.update(orderAt(id), found)
  }
})

for (const book of books)
  onWrite(book, ({ backend, path, before, after }) => {
    const row = (after ?? before) as unknown as Certificate
    const order = orderAt(row.shippingOrderId)
    // One that is taken out of the book certifies nothing.
    if (!after && backend.documents.get(order)) backend.documents.update(order, { certifiedLots: [] })
    if (before) return undefined
    keepPaper(backend, path, row)
    return tellFound(backend, [row.shippingOrderId]) // while it lay in the bin its lots may have failed
  })

const chosen = (order: Partial<ShippingOrder> | null) => [order?.shippingType, order?.selectedLots, order?.grade]
onWrite(SHIPPING_ORDERS, ({ backend, id, before, after }) =>
  after && !isDeepStrictEqual(chosen(before), chosen(after)) ? tellFound(backend, [id]) : undefined,
)

/** The lots of a sheet, each with all that stands there of it. */
function linesOf(sheet: Partial<TestSheet> | null) {
  const lines = new Map<string, string>()
  for (const row of sheet?.deletedAt ? [] : (sheet?.rows ?? []))
    lines.set(String(row.lot), `${lines.get(String(row.lot)) ?? ''}${JSON.stringify(row)}`)
  return lines
}
const BATCH_SIZE = 30 // alternatives of one query
/** Lots with other results than before, by all names under which orders may hold them. */
const tellTested = gathered<string[]>(async (backend, tested) => {
  const turn = new Turn()
  const orders = new Set<string>()
  const names = [...new Set(tested.flat())]
  for (let at = 0; at < names.length; at += BATCH_SIZE) {
    if (turn.isOver) await turn.next()
    const where: Condition[] = [['selectedLots', 'array-contains-any', names.slice(at, at + BATCH_SIZE)]]
    for (const book of books)
      for (const { data } of backend.documents.list<Certificate>(book, { where })) orders.add(data.shippingOrderId)
    for (const { id } of backend.documents.list(SHIPPING_ORDERS, { where })) orders.add(id)
  }
  await tellFound(backend, orders)
})
for (const name of [TESTS_SVR, TESTS_LATEX])
  onWrite(name, ({ backend, before, after }) => {
    const [was, is] = [before, after].map(linesOf) as [Map<string, string>, Map<string, string>]
    const year = Number(String((after ?? before)?.testDate).slice(0, 4))
    const lots = [...new Set([...was.keys(), ...is.keys()])].filter((lot) => was.get(lot) !== is.get(lot))
    const names = lots.flatMap((lot) => [lot, `${year}/${lot}`, `${year - 1}/${lot}`])
    return names.length ? tellTested(backend, [names]) : undefined
  })

/** Those from before they did: from now on. */
daily('printedCertificates', '03:50', async (backend) => {
  for (const book of books)
    for (const { path, data } of backend.documents.list<Certificate>(book)) {
      if (data.printed) continue
      keepPaper(backend, path, data)
      await new Promise(setImmediate) // others get their answers in between
    }
})

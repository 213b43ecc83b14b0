// An issued quality certificate keeps what its paper says: later readings, numbers and limits leave it as it was. Its order says
// where the laboratory has found something else since.
import { isDeepStrictEqual } from 'node:util'
import type { Condition } from '#backend/documents/admin'
import { withCode } from '#backend/rules/codes'
import { foundSince, paperOf, sameLatex } from '#backend/chatluong/rules/issued-certificates'
import { reader } from '#backend/rules/reader'
import type { Backend } from '#backend/services'
import { Turn } from '#backend/turns'
import { TESTS_LATEX, TESTS_SVR } from '#records/laboratory'
import type { TestSheet } from '#records/laboratory-sheets'
import {
  CERTIFICATES_LATEX,
  CERTIFICATES_SVR,
  type LatexCertificate,
  SHIPPING_ORDERS,
  type ShippingOrder,
  type SvrCertificate,
} from '#records/quality-shipping'
import { daily, gathered, onWrite } from '#backend/jobs/index'

type Row = Omit<SvrCertificate, 'id'> | Omit<LatexCertificate, 'id'>

function keepPaper({ documents }: Backend, path: string, row: Row) {
  const order = documents.get<ShippingOrder>(`${SHIPPING_ORDERS}/${row.shippingOrderId}`)
  if (order) documents.update(path, { printed: paperOf(reader(documents), row, order) })
}
/** Its order may get other lots afterwards; one that is taken out of the book certifies none. */
function tellOrder({ documents }: Backend, row: Row, isThere = true) {
  const { shippingOrderId, selectedLots, quantity: certifiedQuantity, customer: certifiedCustomer } = row
  const path = `${SHIPPING_ORDERS}/${shippingOrderId}`
  const order = documents.get<ShippingOrder>(path)
  if (selectedLots && order && !order.certifiedLots?.length === isThere)
    documents.update(path, { certifiedLots: isThere ? selectedLots : [], certifiedQuantity, certifiedCustomer })
}

/**
 * A certificate that failed, or that was taken out of the book, has a successor in the next one of its delivery: it is no longer
 * signed, nor brought back beside that, also where enough of a lot is left for both.
 */
function tellReplaced({ documents }: Backend, { shippingOrderId: replacedBy, selectedLots = [] }: Row) {
  const { earlier: find } = reader(documents)
  const orderNo = documents.get<ShippingOrder>(`${SHIPPING_ORDERS}/${replacedBy}`)?.orderNo
  for (const one of withCode({ find }, SHIPPING_ORDERS, 'orderNo', orderNo) as unknown as Partial<ShippingOrder>[]) {
    const isInBook = books.some((book) => find(book, 'shippingOrderId', '==', one.id).length)
    const isOut = !!one.certDate && (!!one.failedLots?.length || !isInBook)
    if (one.id !== replacedBy && isOut && one.selectedLots?.some((lot) => selectedLots.includes(lot)))
      documents.update(`${SHIPPING_ORDERS}/${one.id}`, { replacedBy })
  }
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
/** Of many sheets at once most orders hear after the page. */
const tellFound = gathered(async ({ documents }, ids) => {
  const turn = new Turn()
  for (const id of ids) {
    if (turn.isOver) await turn.next()
    const path = `${SHIPPING_ORDERS}/${id}`
    const order = documents.get<ShippingOrder>(path)
    const [row] = books.flatMap((book) => documents.list<Row>(book, { where: [['shippingOrderId', '==', id]] }))
    if (!order?.selectedLots || (row ? !row.data.printed : order.shippingType !== 'noCert')) continue
    const { correctedLots = [], failedLots = [] } = order
    const found = foundSince(reader(documents), order, row?.data)
    if (!isDeepStrictEqual({ correctedLots, failedLots }, found)) documents.update(path, found)
  }
})

for (const book of books)
  onWrite(book, ({ backend, path, before, after }) => {
    const row = after as unknown as Row | null
    if (!row) return tellOrder(backend, before as unknown as Row, false)
    if (before) return undefined
    if (!row.printed) keepPaper(backend, path, row)
    tellOrder(backend, row)
    tellReplaced(backend, row)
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
const AT_ONCE = 30 // alternatives of one query
/** Lots with other results than before, with the years in which their sheets look for them. */
const tellTested = gathered<{ latex: boolean; lot: string; year: number }>(async (backend, tested) => {
  const { documents } = backend
  const turn = new Turn()
  const [latex, svr] = [new Set<string>(), new Set<string>()]
  for (const { latex: isLatex, lot, year } of tested)
    if (isLatex) latex.add(lot)
    else for (const name of [`${year}/${lot}`, `${year - 1}/${lot}`, lot]) svr.add(name)
  const tanks = new Set<string>()
  for (const lot of latex) {
    if (turn.isOver) await turn.next()
    for (const name of sameLatex(reader(documents), lot)) tanks.add(name)
  }
  const orders = new Set<string>()
  for (const [book, found] of [
    [CERTIFICATES_LATEX, tanks],
    [CERTIFICATES_SVR, svr],
  ] as const) {
    const names = [...found]
    for (let at = 0; at < names.length; at += AT_ONCE) {
      if (turn.isOver) await turn.next()
      const where: Condition[] = [['selectedLots', 'array-contains-any', names.slice(at, at + AT_ONCE)]]
      for (const { data } of documents.list<Row>(book, { where })) orders.add(data.shippingOrderId)
      for (const { id } of documents.list(SHIPPING_ORDERS, { where })) orders.add(id)
    }
  }
  await tellFound(backend, orders)
})
for (const name of [TESTS_SVR, TESTS_LATEX])
  onWrite(name, ({ backend, before, after }) => {
    const [was, is] = [before, after].map(linesOf) as [Map<string, string>, Map<string, string>]
    const year = Number(String((after ?? before)?.testDate).slice(0, 4))
    const lots = [...new Set([...was.keys(), ...is.keys()])].filter((lot) => was.get(lot) !== is.get(lot))
    const tested = lots.map((lot) => ({ latex: name === TESTS_LATEX, lot, year }))
    return tested.length ? tellTested(backend, tested) : undefined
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

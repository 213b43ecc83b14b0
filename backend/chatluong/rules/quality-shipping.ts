// Delivery instructions and the books of quality certificates.
import { isDeepStrictEqual } from 'node:util'
import type { Declaration } from '#records/declaration'
import {
  CERTIFICATES_LATEX,
  CERTIFICATES_SVR,
  LATEX_CERTIFICATE_HELD,
  type LatexCertificate,
  SHIPPING_ORDER_HELD,
  SHIPPING_ORDERS,
  type ShippingOrder,
  SVR_CERTIFICATE_HELD,
} from '#records/quality-shipping'
import { bookLine, nextCertNo, sameCertNos, yearOfCertNo } from '#chatluong/shipping/core/certificate-book'
import { nextStatus, statusOf } from '#chatluong/shipping/core/order-status'
import { namesOf } from '#chatluong/terms/core/lot-identity'
import { instantOf } from '#utils/dates'
import { binned } from '#backend/rules/bin'
import { isRenamed, withCode } from '#backend/rules/codes'
import type { Ask, Rule, Rules } from '#backend/rules/index'
import { issueFault, soldTwice } from './issued-certificates'
import { intoTrash, WITH_LISTS, worksInLab } from './laboratory'
import { isAdmin, staff } from '#backend/rules/people'
import { insist, noted } from '#backend/rules/refusal'

/** Does the record come back from the trash as it went in? */
const comesBack = (name: string, ask: Ask) => binned(ask, name).some((one) => isDeepStrictEqual(one, ask.next))

/** Why it counts no more; '' while no other certificate of its delivery stands in the book in its place. */
function replacedText({ get, find }: Ask, order: Partial<ShippingOrder> | null) {
  const id = order?.replacedBy
  const isThere =
    !!id && [CERTIFICATES_SVR, CERTIFICATES_LATEX].some((name) => find(name, 'shippingOrderId', '==', id).length)
  return isThere
    ? `CTGH này đã có chứng chỉ khác thay thế: ${String(get(`${SHIPPING_ORDERS}/${id}`)?.certNo || '(không số)')}.`
    : ''
}

/** Its lots may have got another certificate while it lay there. */
function stillHolds(name: string, ask: Ask) {
  const replaced = replacedText(ask, ask.after(`${SHIPPING_ORDERS}/${String(ask.next?.shippingOrderId)}`))
  insist(!replaced, `Không khôi phục được chứng chỉ: ${replaced}`)
  const { selectedLots = [], quantity = 0, lotTons, certDate = '' } = ask.next as Partial<LatexCertificate>
  const productType = name === CERTIFICATES_LATEX ? 'Latex' : 'SVR'
  const fault = soldTwice(ask, { productType, quantity, lotTons, certDate }, selectedLots)
  return insist(!fault, `Không khôi phục được chứng chỉ: ${fault}.`)
}

/** The line says what its order says: the lots and the grade that were judged, and nothing that only the server finds. */
function tellsOrder({ next }: Ask, name: string, order: ShippingOrder) {
  const { createdAt: _at, ...line } = next as unknown as LatexCertificate
  const { certNo = '', certDate = '', certRecipient = '' } = order
  const { contractRef, lotNM } = line
  const [book, own] = bookLine(order, line.shippingOrderId, { certNo, certDate, certRecipient, contractRef, lotNM })
  const isSame = Object.keys({ ...own, ...line }).every((field) =>
    isDeepStrictEqual(own[field as keyof typeof own], line[field as keyof typeof line]),
  )
  return noted(book === name && isSame, 'a certificate that says something else than its order')
}

/** A line belongs to the certificate of an order, which is issued with it, and is written once; only administrators take it out. */
const book = (name: string, holds: Declaration): Rule => ({
  holds,
  read: (ask) => !!staff(ask),
  write(ask) {
    if (!worksInLab(ask, WITH_LISTS)) return false
    if (ask.doc || !ask.next) return isAdmin(ask)
    const id = String(ask.next.shippingOrderId)
    const order = ask.after(`${SHIPPING_ORDERS}/${id}`) as Partial<ShippingOrder> | null
    const isIssued =
      !!order?.certDate &&
      order.certDate === ask.next.certDate &&
      !ask.get(`${SHIPPING_ORDERS}/${id}`)?.certDate &&
      !ask.find(name, 'shippingOrderId', '==', id).length
    if (!isIssued) return comesBack(name, ask) && stillHolds(name, ask)
    if (!tellsOrder(ask, name, order as ShippingOrder)) return false
    // Its paper says what the commit leaves.
    const left = { get: ask.after, earlier: ask.find, find: ask.find }
    const fault = issueFault(left, order as ShippingOrder, order.certDate!)
    return insist(!fault, fault)
  },
})

const issued = ({ certNo = '', certDate = '', certRecipient = '' }: Partial<ShippingOrder>) => [
  certNo,
  certDate,
  certRecipient,
]

/** Issued without its line in the book, nobody could ever print it. One from the trash, of another day, says nothing of its lots. */
const hasLine = ({ id, next, stored }: Ask) =>
  [CERTIFICATES_SVR, CERTIFICATES_LATEX].some((name) =>
    stored(name).some(({ shippingOrderId, certDate }) => shippingOrderId === id && certDate === next?.certDate),
  )

/** Step by step; what the certificate says of itself is written when it is issued, and then stays. */
function goesOn(ask: Ask) {
  const next = ask.next as unknown as ShippingOrder
  const doc = ask.doc as unknown as ShippingOrder | null
  if (!doc) return (statusOf(next) === 'pending' && !next.certDate) || comesBack(SHIPPING_ORDERS, ask)
  if (statusOf(doc) === 'pending' && statusOf(next) === 'certified')
    return doc.shippingType !== 'noCert' && !!next.certDate && hasLine(ask)
  return [statusOf(doc), nextStatus(doc)].includes(statusOf(next)) && isDeepStrictEqual(issued(doc), issued(next))
}

/** Nobody signs a paper of which the laboratory knows better by now. */
function isStillSo({ doc, next }: Ask) {
  const { failedLots = [] } = (doc ?? {}) as Partial<ShippingOrder>
  const isSigned = doc?.status === 'certified' && next?.status === 'signed'
  return insist(
    !isSigned || !failedLots.length,
    `Sau khi cấp chứng chỉ, lô ${namesOf(failedLots).join(', ')} không đạt: lập chỉ thị mới cùng số CTGH rồi cấp lại.`,
  )
}

/** Its lots may pass after all, when another certificate of the delivery has taken its place. */
function isNotReplaced(ask: Ask) {
  const { id, doc, next, find } = ask
  if (doc?.status !== 'certified' || next?.status !== 'signed') return true
  const replaced = replacedText(ask, doc)
  insist(!replaced, replaced)
  const own = [CERTIFICATES_SVR, CERTIFICATES_LATEX].flatMap((name) => find(name, 'shippingOrderId', '==', id))[0]
  const { selectedLots, quantity = 0, lotTons, certDate = '', createdAt } = (own ?? {}) as Partial<LatexCertificate>
  if (!selectedLots) return true
  const issuedAt = (at: unknown) => instantOf(at as Partial<LatexCertificate>['createdAt'])?.getTime() ?? 0
  const ofDelivery = withCode(ask, SHIPPING_ORDERS, 'orderNo', doc.orderNo).map((one) => one.id)
  const isLater = (row: Record<string, unknown>) =>
    row.shippingOrderId !== id &&
    ofDelivery.includes(row.shippingOrderId as string) &&
    issuedAt(row.createdAt) > issuedAt(createdAt)
  const later: Ask['find'] = (name, ...query) => {
    const found = find(name, ...query)
    return name === CERTIFICATES_SVR || name === CERTIFICATES_LATEX ? found.filter(isLater) : found
  }
  const productType = doc.productType as ShippingOrder['productType']
  const fault = soldTwice({ ...ask, find: later }, { productType, quantity, lotTons, certDate }, selectedLots)
  return insist(!fault, `Chứng chỉ này đã được thay: ${fault}.`)
}

/** Numbers begin again each year, in each of the two books. */
function hasOwnNumber(ask: Ask) {
  const next = ask.next as Partial<ShippingOrder> | null
  if (!next?.certDate || !isRenamed(ask, 'certNo')) return true
  const bookOf = ({ productType, certNo = '', certDate = '' }: Partial<ShippingOrder>) => [
    productType === 'Latex',
    yearOfCertNo(certNo, certDate),
  ]
  const holding = (number: string) =>
    sameCertNos(number, next.certDate!)
      .flatMap((one) => withCode(ask, SHIPPING_ORDERS, 'certNo', one))
      .find((one) => isDeepStrictEqual(bookOf(one), bookOf(next)))
  const twin = holding(next.certNo!)
  const free = twin && nextCertNo(next.certNo!, next.certDate, (number) => !!holding(number))
  const words = `Số chứng chỉ ${next.certNo} đã cấp cho CTGH ${String(twin?.orderNo)}.`
  return insist(!twin, free ? `${words} Số còn trống: ${free}.` : words)
}

/** Some 2.000 tonnes; each lot is judged when the certificate is issued. */
const MOST_LOTS = 400
/** Whoever chooses lots for another order sees which ones this has: without its list nobody could. */
const holdsFewLots = ({ doc, next }: Ask) =>
  noted(!next || !!next.selectedLots || (!!doc && !doc.selectedLots), 'an order without its lots') &&
  insist(
    !(Number((next as Partial<ShippingOrder> | null)?.selectedLots?.length) > MOST_LOTS),
    `Một chỉ thị tối đa ${MOST_LOTS} lô.`,
  )

export const rules: Rules = {
  [SHIPPING_ORDERS]: intoTrash(SHIPPING_ORDERS, {
    holds: SHIPPING_ORDER_HELD,
    read: (ask) => !!staff(ask),
    write: (ask) =>
      worksInLab(ask) &&
      holdsFewLots(ask) &&
      hasOwnNumber(ask) &&
      isStillSo(ask) &&
      isNotReplaced(ask) &&
      (isAdmin(ask) || (ask.next ? goesOn(ask) : statusOf((ask.doc ?? {}) as Partial<ShippingOrder>) === 'pending')),
  }),
  [CERTIFICATES_SVR]: book(CERTIFICATES_SVR, SVR_CERTIFICATE_HELD),
  [CERTIFICATES_LATEX]: book(CERTIFICATES_LATEX, LATEX_CERTIFICATE_HELD),
}

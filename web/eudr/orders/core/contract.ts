// What the form of a contract stores, and what speaks against it.
import type { ChannelKey } from '#records/channels'
import { type Order, ORDER_FIELDS } from '#records/orders'
import { showDay } from '#utils/dates'
import { codeIn } from '#utils/documents/declared'
import { safeUrl } from '#utils/html'
import { codeKey } from '#utils/text'

export interface OrderForm extends Order {
  /** As the form first showed it. */
  stored?: Order
  channel: ChannelKey
  documents: { type: string; url: string }[]
  /** The last number that was proposed: one that somebody typed is never replaced. */
  proposed: string
}

const declared = [
  'channel',
  'buyerName',
  'buyerCountry',
  'product',
  'hsCode',
  'baleTypeId',
  'baleTypeName',
  'deliveryDate',
  'contractDate',
] as const satisfies readonly (keyof Order)[]

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : value) // older records hold numbers

/** `isDeclared`: a due-diligence statement keeps the rest as it is. */
export function contractFrom(form: OrderForm, isDeclared: boolean): Partial<Order> {
  const { stored, status = 'pending', orderCode = '', buyerEori = '' } = form
  const documents = form.documents.map(({ type, url }) => ({ type, url: url.trim() })).filter(({ url }) => url)
  if (isDeclared) return { status, documents }
  return {
    status,
    documents,
    ...Object.fromEntries(declared.map((name) => [name, trimmed(form[name]) ?? ''])),
    tons: form.tons ?? 0,
    orderCode: codeIn(ORDER_FIELDS, 'orderCode', orderCode, stored?.orderCode),
    buyerEori: codeIn(ORDER_FIELDS, 'buyerEori', buyerEori, stored?.buyerEori),
  }
}

/** Why it cannot be stored; '' when it can. */
export function problemOf(
  { orderCode, documents = [] }: Partial<Order>,
  { id, stored }: OrderForm,
  contracts: readonly Order[],
) {
  const known = new Set(stored?.documents?.map(({ url }) => url))
  const wrong = documents.find(({ url }) => safeUrl(url) === '#' && !known.has(url))
  if (wrong) return `“${wrong.url}” không phải là link: dán cả địa chỉ, từ https://`
  if (orderCode === undefined) return ''
  if (!orderCode.trim()) return 'Chưa nhập số hợp đồng.'
  // Buyers find their goods by this number.
  const code = codeKey(orderCode)
  const twin = contracts.find((one) => one.id !== id && codeKey(one.orderCode) === code)
  if (!twin || code === codeKey(stored?.orderCode)) return ''
  return `Đã có hợp đồng số ${twin.orderCode}${twin.buyerName ? ` (${twin.buyerName})` : ''}.`
}

/** Behind the country's letters, of which Romania's end in one, stand digits nearly everywhere. */
const hasLetterO = (eori: string) => /\dO|O\d/.test(eori.slice(2))

/** What can be, but hardly is: of what was changed. */
export function doubtsOf(changes: Partial<Order>, { contractDate = '', deliveryDate }: Partial<Order>) {
  const { buyerEori = '' } = changes
  const doubts = hasLetterO(buyerEori) ? [`Số EORI ${buyerEori} có chữ O, không phải số 0.`] : []
  const isNews = 'deliveryDate' in changes || 'contractDate' in changes
  if (isNews && deliveryDate && deliveryDate < contractDate)
    doubts.push(`Ngày giao ${showDay(deliveryDate)} trước ngày hợp đồng ${showDay(contractDate)}.`)
  return doubts
}

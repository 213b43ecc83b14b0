// What was typed into the form of a contract is looked through and stored. What a due-diligence statement declares stays.
import { askOnce, type Dialog } from '#components/dialog'
import { passesDeclaration } from '#components/forms/stands'
import { shortNameList } from '#components/print/paper'
import { showToast } from '#components/toast'
import { EudrAccess } from '#eudr/access'
import { EudrChannels } from '#eudr/channels'
import { statementBook } from '#eudr/dds/statement-store'
import { hasLeft } from '#eudr/settled'
import type { ChannelKey } from '#records/channels'
import { type Container, CONTAINERS } from '#records/containers'
import { type Order, ORDER_FIELDS, ORDERS } from '#records/orders'
import { showDay } from '#utils/dates'
import { codeIn } from '#utils/documents/declared'
import { FirestoreService } from '#utils/documents/firestore-service'
import { safeUrl } from '#utils/html'
import { modules } from '#utils/modules'
import { codeKey, unaccentedWords } from '#utils/text'
import { changedFields, mergedRows, tellOfBoth } from '#utils/together/merged-members'
import { ddsOf } from './contract-lock'
import { orderBook, upsertBuyer } from './contract-store'

export interface OrderForm extends Order {
  /** As the form first showed it. */
  stored?: Order
  channel: ChannelKey
  documents: { type: string; url: string }[]
  /** The last number that was proposed: one that somebody typed is never replaced. */
  proposed: string
}

const declared = [
  'orderCode',
  'channel',
  'buyerName',
  'buyerCountry',
  'buyerEori',
  'product',
  'hsCode',
  'baleTypeId',
  'baleTypeName',
  'tons',
  'deliveryDate',
  'contractDate',
] as const satisfies readonly (keyof Order)[]

const keyOf = ({ type, url }: { type: string; url: string }) => `${type} ${url}`

/** What has left is looked up by the code of its container, and by the contract's number on papers that were sent. */
async function lookedUp(stored: Order, { orderCode, buyerName }: Partial<Order>): Promise<string[]> {
  const { orderCode: number = '', buyerName: buyer = '' } = stored
  const isRenamed = !!number && orderCode !== undefined && codeKey(orderCode) !== codeKey(number)
  const isResold = !!buyer && buyerName !== undefined && unaccentedWords(buyerName) !== unaccentedWords(buyer)
  if (!isRenamed && !isResold) return []
  const where = [['orderId', '==', stored.id]] as const
  const packed = (await FirestoreService.getDocs(CONTAINERS, { where, source: 'server' })) as unknown as Container[]
  const left = shortNameList(
    packed.filter(hasLeft).map(({ containerCode }) => containerCode),
    6,
  )
  if (!left) return []
  return [
    isResold ? `${left} đã xuất cho ${buyer}: ai tra mã container sẽ đọc thấy ${buyerName || 'không có khách'}.` : '',
    isRenamed ? `${left} đã xuất theo hợp đồng ${number}: ai tra số này trên giấy tờ đã gửi sẽ không thấy hàng.` : '',
  ].filter(Boolean)
}

/** Behind the country's letters, of which Romania's end in one, stand digits nearly everywhere. */
export const hasLetterO = (eori: string) => /\dO|O\d/.test(eori.slice(2))

/** Answers false where the form stays open. */
export async function saveContract(mine: OrderForm, dialog: Dialog) {
  const { stored } = mine
  const stop = (problem: string) => {
    dialog.problem = `✕ ${problem}`
    return false
  }
  if (!EudrAccess.guard(stored ? 'orders:edit' : 'orders:create')) return false
  const locked = !!ddsOf(stored)
  await orderBook.refresh()
  if (stored) {
    await statementBook.latest()
    if (!locked && ddsOf(stored))
      return stop('Hợp đồng này vừa được lập DDS trên máy khác: không sửa được thông tin khai báo nữa.')
  }
  const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : value)
  const data: Record<string, unknown> = {
    status: mine.status ?? 'pending',
    documents: mine.documents.map(({ type, url }) => ({ type, url: url.trim() })).filter(({ url }) => url),
  }
  const wrong = (data.documents as OrderForm['documents']).find(({ url }) => !safeUrl(url))
  if (wrong) return stop(`Link chứng từ “${wrong.type}” phải bắt đầu bằng https://`)
  if (!locked) {
    if (!mine.orderCode?.trim()) return stop('Chưa nhập số hợp đồng.')
    const code = codeKey(mine.orderCode)
    const twin = orderBook.rows.find((one) => one.id !== mine.id && codeKey(one.orderCode) === code)
    // Buyers find their goods by this number.
    if (twin && code !== codeKey(stored?.orderCode))
      return stop(`Đã có hợp đồng số ${twin.orderCode}${twin.buyerName ? ` (${twin.buyerName})` : ''}.`)
    for (const key of declared) data[key] = trimmed(mine[key]) ?? (key === 'tons' ? 0 : '')
    data.orderCode = codeIn(ORDER_FIELDS, 'orderCode', mine.orderCode, stored?.orderCode)
    const eori = codeIn(ORDER_FIELDS, 'buyerEori', mine.buyerEori ?? '', stored?.buyerEori)
    data.buyerEori = eori
    // The first draft of a statement locks it.
    const hasLetter = eori !== stored?.buyerEori && hasLetterO(eori)
    if (hasLetter && !(await askOnce([`Số EORI ${eori} có chữ O, không phải số 0.`], mine))) return false
    if (EudrChannels.profile(mine.channel).requireEori && !eori)
      showToast('Chưa có số EORI của khách hàng: cần có trước khi lập DDS', 'warning')
  }
  if (stored) {
    const old = stored.documents ?? []
    data.documents = mergedRows(old, data.documents as typeof old, orderBook.byId(stored.id)?.documents ?? old, keyOf)
  } else {
    const toll = modules.eudrIsPartner || modules.getEudrMode?.() === 'toll'
    data.tollPartnerId = modules.eudrIsPartner ? modules.eudrPartnerId : toll ? (modules.getTollPartner?.() ?? '') : ''
    data.origin = data.tollPartnerId ? 'toll' : 'company'
  }
  const fields = changedFields(data, { ...stored })
  const idOf = (name: string) => `order-${name}`
  if (!(await passesDeclaration(dialog, ORDER_FIELDS, fields, idOf, { ...stored, ...data }))) return false
  const { contractDate = '', deliveryDate } = { ...stored, ...data } as Partial<Order>
  const isEarly =
    !!deliveryDate && deliveryDate < contractDate && ('deliveryDate' in fields || 'contractDate' in fields)
  const early = isEarly ? [`Ngày giao ${showDay(deliveryDate)} trước ngày hợp đồng ${showDay(contractDate)}.`] : []
  if (!(await askOnce([...early, ...(stored ? await lookedUp(stored, fields) : [])], mine))) return false
  const { documents: _together, baleTypeName: _follows, ...typed } = fields
  const now = orderBook.byId(stored?.id)
  if (stored) await FirestoreService.updateDoc(ORDERS, stored.id, fields)
  else await FirestoreService.createDoc(ORDERS, fields, mine.id)
  if (stored && now) tellOfBoth({ shown: stored, mine: typed, stored: now })
  showToast('Đã lưu hợp đồng!', 'success')
  // An old contract that is corrected otherwise brings back no name or number that the catalog has corrected since.
  if (['buyerName', 'buyerCountry', 'buyerEori'].some((name) => name in fields))
    void upsertBuyer(String(data.buyerName ?? ''), String(data.buyerCountry ?? ''), String(data.buyerEori ?? ''))
  await orderBook.refresh()
}

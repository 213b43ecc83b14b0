// What was typed into the form of a contract is looked through and stored. What a due-diligence statement declares stays.
import { askOnce, type Dialog } from '#components/dialog'
import { passesDeclaration } from '#components/forms/stands'
import { shortNameList } from '#components/print/paper'
import { showToast } from '#components/toast'
import { EudrAccess } from '#eudr/access'
import { EudrChannels } from '#eudr/channels'
import { statementBook } from '#eudr/dds/statement-store'
import { hasLeft } from '#eudr/settled'
import { type Container, CONTAINERS } from '#records/containers'
import { type Order, ORDER_FIELDS, ORDERS } from '#records/orders'
import { FirestoreService } from '#utils/documents/firestore-service'
import { modules } from '#utils/modules'
import { codeKey, unaccentedWords } from '#utils/text'
import { changedFields, mergedRows, tellOfBoth } from '#utils/together/merged-members'
import { ddsOf } from './contract-lock'
import { orderBook, upsertBuyer } from './contract-store'
import { contractFrom, doubtsOf, type OrderForm, problemOf } from './core/contract'

/**
 * Tells document rows apart when versions of the list are merged: the same type with another link
 * is another row.
 */
const keyOf = ({ type, url }: { type: string; url: string }) => `${type} ${url}`

/** What has left is looked up by the code of its container, and by the contract's number on papers that were sent. */
async function lookedUp(stored: Order, { orderCode, buyerName }: Partial<Order>): Promise<string[]> {
  const { orderCode: number = '', buyerName: buyer = '' } = stored
  // Only changes are passed in, so undefined means the field was left alone. Both sides are
  // normalised before they are compared, and a contract that had no number or buyer yet cannot be
  // renamed or resold.
  const isRenamed = !!number && orderCode !== undefined && codeKey(orderCode) !== codeKey(number)
  const isResold = !!buyer && buyerName !== undefined && unaccentedWords(buyerName) !== unaccentedWords(buyer)
  if (!isRenamed && !isResold) return []
  const where = [['orderId', '==', stored.id]] as const
  // Asked of the server, as a container may have left on another machine since this page last read
  // it.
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

/** Contracts of a partner are its own, also where the company writes them. */
function ownerOfPage(): Pick<Order, 'origin' | 'tollPartnerId'> {
  // On a partner's page its own id counts, otherwise the partner chosen in toll mode. An empty id
  // leaves the contract to the company.
  const chosen = modules.getEudrMode?.() === 'toll' ? modules.getTollPartner?.() : ''
  const tollPartnerId = (modules.eudrIsPartner ? modules.eudrPartnerId : chosen) ?? ''
  return { origin: tollPartnerId ? 'toll' : 'company', tollPartnerId }
}

/** Answers false where the form stays open. */
export async function saveContract(mine: OrderForm, dialog: Dialog) {
  const { stored } = mine
  if (!EudrAccess.guard(stored ? 'orders:edit' : 'orders:create')) return false
  // Taken before the books are read again. If a statement turns up only afterwards, the second
  // ddsOf below disagrees with this one and the save is refused, so declared fields are not
  // changed under it.
  const isDeclared = !!ddsOf(stored)
  await orderBook.refresh()
  if (stored) await statementBook.latest()

  const record = contractFrom(mine, isDeclared)
  const problem =
    !isDeclared && ddsOf(stored)
      ? 'Hợp đồng này vừa được lập DDS trên máy khác: không sửa được thông tin khai báo nữa.'
      : problemOf(record, mine, orderBook.rows)
  if (problem) {
    dialog.problem = `✕ ${problem}`
    return false
  }

  const now = orderBook.byId(stored?.id)
  const { documents: shown = [] } = stored ?? {}
  // Three lists meet here: the rows as the form opened, as they were typed, and as they are stored
  // now. Where the contract is not found any more, the opened rows stand in for the stored ones.
  if (stored) record.documents = mergedRows(shown, record.documents!, now?.documents ?? shown, keyOf)
  else Object.assign(record, ownerOfPage())
  // Compared with the contract as it was opened, not as it is stored now, so what somebody else
  // changed meanwhile does not look like a change made here. A new contract is compared with an
  // empty object.
  const changes = changedFields(record, { ...stored })
  const whole = { ...stored, ...record }
  if (!(await passesDeclaration(dialog, ORDER_FIELDS, changes, (name) => `order-${name}`, whole))) return false
  const left = stored ? await lookedUp(stored, changes) : []
  // Doubts about the values and about goods that have left go into one question. Nothing has been
  // written up to here, so a refusal leaves the contract as it was.
  if (!(await askOnce([...doubtsOf(changes, whole), ...left], dialog))) return false

  // A new contract goes under the id drawn when the form opened, so another try after a failed
  // write uses the same one.
  if (stored) await FirestoreService.updateDoc(ORDERS, stored.id, changes)
  else await FirestoreService.createDoc(ORDERS, changes, mine.id)

  const { documents: _together, baleTypeName: _follows, ...typed } = changes
  if (stored && now) tellOfBoth({ shown: stored, mine: typed, stored: now })
  const needsEori = !isDeclared && EudrChannels.profile(mine.channel).requireEori
  if (needsEori && !record.buyerEori) showToast('Chưa có số EORI của khách hàng: cần có trước khi lập DDS', 'warning')
  showToast('Đã lưu hợp đồng!', 'success')
  // An old contract that is corrected otherwise brings back no name or number that the catalog has corrected since.
  const { buyerName = '', buyerCountry = '', buyerEori = '' } = record
  // Not awaited: upsertBuyer catches its own errors, so a failing catalog does not hold up a
  // contract that is already stored. All three values go along even when only one has changed.
  if ('buyerName' in changes || 'buyerCountry' in changes || 'buyerEori' in changes)
    void upsertBuyer(buyerName, buyerCountry, buyerEori)
  await orderBook.refresh()
}

// Goods leave the warehouse, to one receiver or for several orders at once; what nobody has confirmed can come back.
import { html } from 'lit-html'
import { choices } from '#components/choices'
import { ask, openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { table } from '#components/tables/plain-table'
import { redraw, typed } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { isEmployed, type Personnel, PERSONNEL } from '#records/personnel'
import { type RecallEntry, SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { instantOf, thisMoment } from '#utils/dates'
import { arrayUnion, db, deleteDoc, deleteField, doc, getDocFromServer, serverTimestamp } from '#utils/db'
import { publish } from '#utils/modules'
import { ISSUED, AWAITS_ISSUE } from '#vpp/constants'
import { isOfDepartment } from '#vpp/core/department-scope'
import { hasSameLines } from '#vpp/core/lines'
import { orderIn, receiverOf, codeOf, type Step, takeStep } from '#vpp/orders/steps'
import { allPersonnel, myRecord, unitOf, userPermissions } from '#vpp/page'
import { loadPersonnelData } from '#vpp/people'
import { issued, loadIssuedOrders, reloadWarehouse } from './lists'

/**
 * Moves orders between waiting for issue and issued, and deletes issued ones. Each status change
 * goes through takeStep with a function that looks at the order as stored and returns either the
 * fields to write or a text that says why not. The dialog of issueOrder ends in
 * confirmIssueWarehouse, issueSelected does without a dialog, and both take their fields from
 * handOut; recallIssuedOrder undoes what handOut did. What the page showed may be out of date, so
 * the conditions are checked on the stored order, and the lists are loaded again afterwards.
 */
interface Receiver {
  id: string
  name: string
}

/** Nothing stays of an earlier receiver, from whom the goods were recalled. Without one the requester gets them. */
export function handOut(receiver?: Receiver, notes?: string) {
  const { id: issuedBy, name: issuedByName } = myRecord()
  // Meant for an update: deleteField is allowed there, and the dotted key replaces the warehouse's
  // approval as a whole while the other approvals stay. Notes are left out when undefined, which
  // the store does not take as a value by default, but an empty note is written.
  return {
    status: ISSUED,
    deliveryStatus: 'Chờ xác nhận',
    deliveryType: 'individual',
    receiverId: receiver?.id ?? deleteField(),
    receiverName: receiver?.name ?? deleteField(),
    delegateReceiverId: deleteField(),
    delegateReceiverName: deleteField(),
    'approvals.warehouse': {
      issuedAt: serverTimestamp(),
      issuedBy,
      issuedByName,
      ...(notes !== undefined && { notes }),
    },
  }
}

const GONE = 'Đơn không còn chờ xuất kho, có thể đã được xuất trên máy khác.'

/** Who has left could not confirm that the goods have arrived. */
async function hasLeft(uid: string) {
  // Asked of the server, so that a cached record does not hide a recent departure. Somebody
  // without a record counts as having left.
  const person = (await getDocFromServer(doc(db, PERSONNEL, uid))).data() as Personnel | undefined
  return !person || !isEmployed(person)
}

/**
 * The result serves twice: value and label fill the select, while confirmIssueWarehouse takes the
 * plain name for the order, without the position or the sign in the label. The personnel must be
 * loaded before this is called.
 */
async function receivers(order: SupplyOrder) {
  const { requesterId, requesterName } = order
  // The requester is taken out here because they get an entry of their own at the top. One who has
  // left thus appears nowhere in the list.
  const colleagues = allPersonnel.filter(
    (one) => isOfDepartment(order, unitOf(one)) && one.status !== 'inactive' && one.id !== requesterId,
  )
  const requester =
    requesterId && !(await hasLeft(requesterId))
      ? [{ value: requesterId, label: `👤 ${requesterName} (Người đăng ký)`, name: requesterName }]
      : []
  return [
    ...requester,
    ...colleagues.map(({ id, name, position }) => ({
      value: id,
      label: `${name} - ${position || 'Nhân viên'}`,
      name,
    })),
  ]
}

export async function issueOrder(id: string) {
  let order: SupplyOrder
  let people: Awaited<ReturnType<typeof receivers>>
  try {
    // Both are needed before the dialog can be drawn. If either fails, the error is shown and no
    // dialog opens.
    const [found] = await Promise.all([getDocFromServer(doc(db, SUPPLY_ORDERS, id)), loadPersonnelData()])
    const stored = orderIn(found)
    if (!stored) return showToast('Không tìm thấy đơn hàng', 'error')
    order = stored
    people = await receivers(order)
  } catch (error) {
    console.error('[VPP]', error)
    return showToast(`Lỗi tải thông tin đơn hàng: ${reasonOf(error)}`, 'error')
  }
  const { items, department, requesterName, requesterId } = order
  openDialog({
    id: 'issueModal',
    title: '📤 Xuất kho',
    size: 'lg',
    body: () =>
      html`<dl class="k-facts">
          <dt>Mã đơn:</dt>
          <dd>${codeOf(order)}</dd>
          <dt>Đơn vị</dt>
          <dd>${department || 'N/A'}</dd>
          <dt>Người đăng ký</dt>
          <dd>${requesterName || 'N/A'}</dd>
          <dt>Số mặt hàng</dt>
          <dd>${items.length}</dd>
        </dl>
        ${selectField('issueReceiver', 'Người nhận', choices(people, undefined, '-- Chọn người nhận --'), undefined, {
          look: 'mt-2',
          required: true,
        })}
        <label class="form-label mt-2" for="issueNotes">Ghi chú</label>
        <input class="form-control" id="issueNotes" maxlength="500" />
        <div class="mt-3">
          ${table({
            columns: [
              { label: 'Sản phẩm', show: ({ name, productName }) => name || productName, breaks: true },
              { label: 'ĐVT', show: ({ unit }) => unit || 'Cái' },
              { label: 'SL', show: ({ quantity }) => quantity, number: true },
            ],
            rows: items,
          })}
        </div>`,
    save: { label: '📤 Xuất kho', busy: 'Đang xuất…', run: () => confirmIssueWarehouse(order, people) },
  })
  // The requester is only a suggestion. Where they have left, no option has their id, the select
  // stays without a choice and a receiver must be picked by hand.
  const select = document.getElementById('issueReceiver') as HTMLSelectElement | null
  if (select) select.value = requesterId || ''
}

/** False: the dialog stays open with what was chosen. */
async function confirmIssueWarehouse(order: SupplyOrder | undefined, people: Awaited<ReturnType<typeof receivers>>) {
  if (!order) {
    showToast('Không có thông tin đơn hàng', 'error')
    return false
  }
  // Looked up in the same list that filled the select, so an id from elsewhere or no choice at all
  // ends in the request to choose somebody.
  const receiver = people.find(({ value }) => value === typed('issueReceiver'))
  if (!receiver) {
    showToast('Vui lòng chọn người nhận', 'error')
    return false
  }
  const { value: id, name } = receiver
  const notes = typed('issueNotes')
  try {
    // Here order is what the dialog showed and stored is what the database holds now. The status
    // comes first, since an order already issued needs no comparison of its goods; then the lines
    // must be equal, so that nobody issues quantities they have not seen.
    const step: Step = (stored) => {
      if (stored.status !== AWAITS_ISSUE) return GONE
      if (!hasSameLines(order, stored)) return 'Đơn vừa được sửa trên máy khác. Đóng và mở lại để xem số lượng mới.'
      return handOut({ id, name }, notes)
    }
    await takeStep(order.id, step, { id, notes })
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Lỗi xuất kho: ${reasonOf(error)}`, 'error')
    // A refusal often means that the list is out of date. Nobody waits for the reload, so the
    // dialog can react at once.
    void reloadWarehouse()
    return false
  }
  showToast(`Đã xuất kho cho ${name}`, 'success')
  void reloadWarehouse()
  return true
}

/** True once all of them are issued; those that a colleague issued meanwhile are left as they are. */
export async function issueSelected(orders: readonly SupplyOrder[]) {
  if (!orders.length) return showToast('Chọn ít nhất 1 đơn', 'warning')
  if (!(await ask({ title: `Xuất kho ${orders.length} đơn đã chọn?`, yes: 'Xuất kho' }))) return
  let done = 0
  const left: string[] = []
  try {
    // One after the other, and a refused order does not stop the rest: of three orders whose
    // second was issued elsewhere, two are counted in done and one is named in left.
    for (const order of orders) {
      const { id, maDK } = order
      // Tells a refusal from a failure. The step fills it when it declines; if it is still empty
      // when takeStep rejects, something else went wrong and the loop ends there.
      let reason = ''
      // Found out beforehand, because the step itself answers at once and cannot wait for another
      // read.
      const isAway = !!order.requesterId && (await hasLeft(order.requesterId))
      await takeStep(id, (stored) => {
        // Every branch sets the reason anew, so a step that is run again does not keep the refusal
        // of its first run.
        if (stored.status !== AWAITS_ISSUE) reason = 'không còn chờ xuất kho'
        else if (!stored.requesterId) reason = 'chưa có người nhận, hãy xuất riêng'
        else if (isAway) reason = 'người đăng ký đã nghỉ việc, hãy xuất riêng'
        else reason = hasSameLines(order, stored) ? '' : 'vừa được sửa, xem lại rồi xuất'
        return reason || handOut()
      }).then(
        () => done++,
        (error: unknown) => {
          if (!reason) throw error
          left.push(`${codeOf({ id, maDK })}: ${reasonOf(error)}`)
        },
      )
    }
    if (done) showToast(`Đã xuất kho ${done} đơn`, 'success')
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Lỗi xuất kho hàng loạt: ${reasonOf(error)}`, 'error')
  }
  if (left.length) showToast(`Không xuất: ${left.join('; ')}`, 'warning')
  await reloadWarehouse()
  return true
}

const RECEIVED = 'Đơn đã được xác nhận nhận — không thể thu hồi tự động'
/**
 * Serves to tell one issue of an order from the next. Two orders without a time count as equal.
 */
const issueTime = ({ approvals }: SupplyOrder) => instantOf(approvals?.warehouse?.issuedAt ?? null)?.getTime()

export async function recallIssuedOrder(id: string) {
  if (!userPermissions.isWarehouse && !userPermissions.isAdmin)
    return showToast('Bạn không có quyền thu hồi đơn', 'error')
  const order = issued.data?.find((one) => one.id === id)
  if (!order) return showToast('Không tìm thấy đơn', 'error')
  // Spares the question when the answer is already known. The step asks again, as the receiver may
  // confirm while the question is open.
  if (order.deliveryStatus === 'Đã nhận') return showToast(RECEIVED, 'warning')
  const code = codeOf(order)
  const receiver = receiverOf(order) || (order.deliveryType === 'department' ? order.department : '')
  const title = `Thu hồi đơn ${code} (${receiver})?`
  const text = 'Đơn sẽ về trạng thái "Chờ Xuất Kho" để xuất lại đúng người. Hành động này được ghi log.'
  if (!(await ask({ title, text, yes: 'Thu hồi', no: 'Giữ lại' }))) return
  try {
    await takeStep(id, (stored) => {
      if (stored.deliveryStatus === 'Đã nhận') return RECEIVED
      if (stored.status !== ISSUED) return 'Đơn đã được thu hồi trước đó.'
      // The status alone is not enough: issued at 9:00, recalled and issued again at 9:05, the
      // order is still issued, but a recall would now hit the second receiver.
      if (issueTime(stored) !== issueTime(order)) return 'Đơn vừa được thu hồi và xuất lại trên máy khác.'
      const { id: recalledBy, name: recalledByName } = myRecord()
      const { issuedAt, issuedByName } = stored.approvals?.warehouse ?? {}
      // Taken from the stored order before its approval is removed below. The time is made here
      // because a server timestamp cannot stand inside arrayUnion. An issue time that cannot be
      // read as an instant is kept as JSON rather than lost.
      const entry: RecallEntry = {
        recalledAt: thisMoment().toISOString(),
        recalledBy: recalledBy || null,
        recalledByName,
        previousIssuedAt: issuedAt ? (instantOf(issuedAt)?.toISOString() ?? JSON.stringify(issuedAt)) : null,
        previousIssuedByName: issuedByName ?? null,
        previousReceiverName: receiverOf(stored),
      }
      // The receiver's fields stay on the order for now; the next handOut overwrites or removes
      // them.
      return {
        status: AWAITS_ISSUE,
        deliveryStatus: deleteField(),
        'approvals.warehouse': deleteField(),
        recallHistory: arrayUnion(entry),
      }
    })
    showToast(`Đã thu hồi đơn ${code} về Chờ Xuất Kho`, 'success')
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Lỗi thu hồi: ${reasonOf(error)}`, 'error')
  }
  await reloadWarehouse()
}

export async function deleteIssuedOrder(id: string) {
  if (!userPermissions.isAdmin) return
  const title = 'Xóa vĩnh viễn đơn hàng này?'
  if (!(await ask({ title, yes: 'Xóa đơn', no: 'Giữ lại', danger: true }))) return
  try {
    await deleteDoc(doc(db, SUPPLY_ORDERS, id))
    showToast('Đã xóa đơn hàng', 'success')
  } catch (error) {
    console.error('[VPP]', error)
    return showToast(`Lỗi xóa: ${reasonOf(error)}`, 'error')
  }
  await loadIssuedOrders()
  redraw()
}

publish({ issueOrder, recallIssuedOrder, deleteIssuedOrder })

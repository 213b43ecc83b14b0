// What has been handed out to the person, or to the department for which he signs: to confirm.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { ask } from '#components/dialog'
import { whenPageReturns } from '#utils/lists/coming-back'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { showToast, takeBackMessages } from '#components/toast'
import { unroll } from '#components/tables/unroll'
import type { SupplyOrder } from '#records/supplies'
import { showDay } from '#utils/dates'
import { serverTimestamp } from '#utils/db'
import { publish } from '#utils/modules'
import { ISSUED } from '#vpp/constants'
import { hasSameLines } from '#vpp/core/lines'
import { downloadOrderButton } from '#vpp/orders/download'
import { viewOrder } from '#vpp/orders/order-view'
import { newestFirst, countPieces, readOrders, codeOf, takeStep } from '#vpp/orders/steps'
import { allPersonnel, myRecord, refill } from '#vpp/page'
import { loadPersonnelData } from '#vpp/people'

/**
 * The orders that wait for this person's confirmation. It is refilled in place by
 * loadReceiveOrders, and confirmReceive takes from it what the person has seen.
 */
const forMe: SupplyOrder[] = []
/**
 * `done` turns true with the first successful reading and stays so; `problem` holds the reason of
 * the latest failure and is emptied by the next success.
 */
const reading = { done: false, problem: '', received: 0 }

/**
 * An order without a deliveryType counts as one for a person.
 */
const isForDepartment = ({ deliveryType }: SupplyOrder) => deliveryType === 'department'
/** Where the department's representative has no account, those confirm who asked for the goods. */
const mayConfirm = (order: SupplyOrder) => {
  // A personal order may be confirmed by its receiver or its requester. One for a department
  // belongs to its delegate, and to the requester only if no entry of allPersonnel has the
  // delegate's id and can act. With a delegate marked cannotAct, isRepresented is false and the
  // requester may confirm.
  const { id } = myRecord()
  if (!isForDepartment(order)) return order.receiverId === id || order.requesterId === id
  const isRepresented = allPersonnel.some((one) => one.id === order.delegateReceiverId && !one.cannotAct)
  return order.delegateReceiverId === id || (order.requesterId === id && !isRepresented)
}

/**
 * One text for showing the message and for taking it back, so the two cannot drift apart.
 */
const UNREAD = 'Lỗi tải đơn chờ nhận'
export async function loadReceiveOrders() {
  const { id } = myRecord()
  try {
    // mayConfirm looks up the delegates in allPersonnel. Were the list still empty, each
    // department order would seem to have no representative and be offered to its requester.
    await loadPersonnelData()
    // By person: all issued orders of all years would be a long list.
    const found = await Promise.all(
      ['receiverId', 'requesterId', 'delegateReceiverId'].map((field) =>
        readOrders([
          [field, '==', id],
          ['status', '==', ISSUED],
        ]),
      ),
    )
    // Someone who ordered for himself is found as receiver and as requester. The Map keeps one
    // entry per id, so the order is neither listed nor counted twice.
    const mine = [...new Map(found.flat().map((order) => [order.id, order])).values()]
    const waiting = mine.filter((order) => order.deliveryStatus === 'Chờ xác nhận' && mayConfirm(order))
    // The booleans become 0 and 1, so a personal order against a department's gives 0 - 1 = -1 and
    // comes first. Two of the same kind give 0, and newestFirst decides.
    waiting.sort((a, b) => +isForDepartment(a) - +isForDepartment(b) || newestFirst(a, b))
    refill(forMe, waiting)
    // Counted over all orders found, without mayConfirm, so it includes those that a delegate
    // confirmed for the requester.
    const received = mine.filter(({ deliveryStatus }) => deliveryStatus === 'Đã nhận').length
    Object.assign(reading, { done: true, problem: '', received })
    takeBackMessages(UNREAD)
  } catch (error) {
    console.error('[VPP]', error)
    // `done` and forMe stay as they were: after an earlier success the view shows the failure
    // above the old list.
    reading.problem = reasonOf(error)
    showToast(UNREAD, 'error')
  }
  redraw()
}
export const open = loadReceiveOrders

export async function confirmReceive(id: string, type: SupplyOrder['deliveryType'] = 'individual') {
  const shown = forMe.find((one) => one.id === id) // the list may be read anew behind the question
  const whole = type === 'department' ? ' cho toàn bộ đơn vị' : ''
  if (!(await ask({ title: `Xác nhận đã nhận văn phòng phẩm${whole}?`, yes: 'Đã nhận đủ', no: 'Chưa nhận' }))) return
  const { id: receivedBy, name: receivedByName } = myRecord()
  try {
    // The checks run on the stored order, as it may have changed while the question stood open. A
    // returned text is the reason for refusing, a returned object the fields to write.
    await takeStep(id, (stored) => {
      if (stored.status !== ISSUED) return 'Thủ kho đã thu hồi đơn này.'
      if (stored.deliveryStatus === 'Đã nhận') return 'Đơn đã được xác nhận trước đó.'
      if (!mayConfirm(stored)) return 'Đơn đã được giao cho người khác.'
      // Compares with what the person saw before the question, so he does not confirm quantities
      // he has not read. An order that was not in the list has nothing to compare with and passes.
      if (shown && !hasSameLines(shown, stored)) return 'Đơn vừa được xuất lại với số lượng khác. Xem lại rồi xác nhận.'
      // The dotted key names the one entry `received` within approvals, apart from the `warehouse`
      // entry that the card reads.
      return {
        deliveryStatus: 'Đã nhận',
        'approvals.received': { receivedAt: serverTimestamp(), receivedBy, receivedByName },
      }
    })
    showToast('Đã xác nhận nhận VPP', 'success')
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Lỗi xác nhận: ${reasonOf(error)}`, 'error')
  }
  // Also after a refusal, so an order that was recalled or already confirmed leaves the list.
  await loadReceiveOrders()
}

const card = (order: SupplyOrder) => {
  const { id, department, sessionName, approvals, deliveryType } = order
  const whole = isForDepartment(order)
  return html`<article class="card p-3 d-flex flex-column gap-2" data-order=${id}>
    <div class="k-bar align-items-center">
      <strong>${codeOf(order)}</strong> <span class="k-st">${whole ? '🏢 Đơn vị' : '👤 Cá nhân'}</span>
      <span class="text-secondary k-push">${showDay(approvals?.warehouse?.issuedAt)}</span>
    </div>
    <div>${whole ? department : sessionName || '-'} · ${countPieces(order)} SP</div>
    <div class="k-bar mt-auto">
      ${button('👁 Chi tiết', () => viewOrder(id))} ${downloadOrderButton(order)}
      ${
        me.writes
          ? button('✓ Xác nhận', () => confirmReceive(id, deliveryType), { look: 'btn btn-primary k-push' })
          : nothing
      }
    </div>
  </article>`
}

const more = unroll()

const renderReceiveOrdersTable = () =>
  forMe.length
    ? html`<div class="d-grid gap-2" style="grid-template-columns:repeat(auto-fill,minmax(min(100%,22rem),1fr))">
        ${more(forMe, 0, card, 'đơn')}
      </div>`
    : html`<div class="card">${empty('Không có đơn chờ xác nhận nhận hàng')}</div>`

export function view() {
  const problem = reading.problem
    ? failure('Lỗi tải đơn chờ nhận', reading.problem, () => void loadReceiveOrders())
    : nothing
  // Before the first success there are no figures to show, so the failure or the skeleton stands
  // alone.
  if (!reading.done) return reading.problem ? problem : skeleton()
  return html`${problem}
  ${tiles([
    { label: '⏳ Chờ xác nhận', value: forMe.length, decimals: 0 },
    { label: '✅ Đã nhận', value: reading.received, decimals: 0 },
  ])}
  ${renderReceiveOrdersTable()}`
}

publish({ loadReceiveOrders, confirmReceive })
// Other people issue, recall and confirm orders meanwhile, so the list is read again.
whenPageReturns(loadReceiveOrders)

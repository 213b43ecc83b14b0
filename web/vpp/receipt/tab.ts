// What has been handed out to the person, or to the department for which he signs: to confirm.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { ask, reasonOf } from '#components/dialog'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { tiles } from '#components/tiles'
import { SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { showDay } from '#utils/dates'
import { collection, db, query, serverTimestamp, where } from '#utils/db'
import { publish } from '#utils/modules'
import { ISSUED } from '#vpp/constants'
import { _nutTaiDon } from '#vpp/orders/download'
import { viewOrder } from '#vpp/orders/order-view'
import { newestFirst, pieces, readOrders, shortId, takeStep } from '#vpp/orders/steps'
import { mayWrite, me, refill, showToast } from '#vpp/page'

const forMe: SupplyOrder[] = []
const reading = { done: false, problem: '', received: 0 }

const isForDepartment = ({ deliveryType }: SupplyOrder) => deliveryType === 'department'
const mayConfirm = (order: SupplyOrder) => {
  const { id } = me()
  return isForDepartment(order) ? order.delegateReceiverId === id : order.receiverId === id || order.requesterId === id
}

export async function loadReceiveOrders() {
  const { id } = me()
  try {
    // By person: all issued orders of all years would be a long list.
    const found = await Promise.all(
      ['receiverId', 'requesterId', 'delegateReceiverId'].map((field) =>
        readOrders(query(collection(db, SUPPLY_ORDERS), where(field, '==', id), where('status', '==', ISSUED))),
      ),
    )
    const mine = [...new Map(found.flat().map((order) => [order.id, order])).values()]
    const waiting = mine.filter((order) => order.deliveryStatus === 'Chờ xác nhận' && mayConfirm(order))
    waiting.sort((a, b) => +isForDepartment(a) - +isForDepartment(b) || newestFirst(a, b))
    refill(forMe, waiting)
    const received = mine.filter(({ deliveryStatus }) => deliveryStatus === 'Đã nhận').length
    Object.assign(reading, { done: true, problem: '', received })
  } catch (error) {
    console.error('[VPP]', error)
    reading.problem = reasonOf(error)
    showToast('error', 'Lỗi tải đơn chờ nhận')
  }
  redraw()
}
export const open = loadReceiveOrders

export async function confirmReceive(id: string, type: SupplyOrder['deliveryType'] = 'individual') {
  const whole = type === 'department' ? ' cho toàn bộ đơn vị' : ''
  if (!(await ask({ title: `Xác nhận đã nhận văn phòng phẩm${whole}?`, yes: 'Đã nhận đủ', no: 'Chưa nhận' }))) return
  const { id: receivedBy, name: receivedByName } = me()
  try {
    await takeStep(id, (stored) => {
      if (stored.status !== ISSUED) return 'Thủ kho đã thu hồi đơn này.'
      if (stored.deliveryStatus === 'Đã nhận') return 'Đơn đã được xác nhận trước đó.'
      if (!mayConfirm(stored)) return 'Đơn đã được giao cho người khác.'
      return {
        deliveryStatus: 'Đã nhận',
        'approvals.received': { receivedAt: serverTimestamp(), receivedBy, receivedByName },
      }
    })
    showToast('success', 'Đã xác nhận nhận VPP')
  } catch (error) {
    console.error('[VPP]', error)
    showToast('error', `Lỗi xác nhận: ${reasonOf(error)}`)
  }
  await loadReceiveOrders()
}

const row = (order: SupplyOrder) => {
  const { id, department, sessionName, approvals, deliveryType } = order
  const whole = isForDepartment(order)
  return html`<tr>
    <td>${shortId(order)} <span class="k-st">${whole ? '🏢 Đơn vị' : '👤 Cá nhân'}</span></td>
    <td class="k-wrap">${whole ? department : sessionName || '-'}</td>
    <td class="k-num">${pieces(order)}</td>
    <td>${showDay(approvals?.warehouse?.issuedAt)}</td>
    <td class="text-end text-nowrap">
      <button
        type="button"
        class="btn btn-link"
        title="Xem chi tiết"
        aria-label="Xem chi tiết"
        @click=${() => viewOrder(id)}
      >
        👁
      </button>
      ${_nutTaiDon(order)}
      ${
        mayWrite()
          ? html`<button type="button" class="btn btn-primary btn-sm" @click=${() => confirmReceive(id, deliveryType)}>
              ✓ Xác nhận
            </button>`
          : nothing
      }
    </td>
  </tr>`
}

export const renderReceiveOrdersTable = () =>
  forMe.length
    ? html`<div class="k-scroll">
        <table class="table table-hover k-table">
          <thead>
            <tr>
              <th>Mã đơn</th>
              <th>Đợt / Đơn vị</th>
              <th class="k-num">Số SP</th>
              <th>Ngày xuất</th>
              <th class="text-end">Thao tác</th>
            </tr>
          </thead>
          <tbody>
            ${repeat(forMe, ({ id }) => id, row)}
          </tbody>
        </table>
      </div>`
    : empty('Không có đơn chờ xác nhận nhận hàng')

export function view() {
  const problem = reading.problem
    ? failure('Lỗi tải đơn chờ nhận', reading.problem, () => void loadReceiveOrders())
    : nothing
  if (!reading.done) return reading.problem ? problem : skeleton()
  return html`${problem}
    ${tiles([
      { label: '⏳ Chờ xác nhận', value: forMe.length, decimals: 0 },
      { label: '✅ Đã nhận', value: reading.received, decimals: 0 },
    ])}
    <div class="card">${renderReceiveOrdersTable()}</div>`
}

publish({ loadReceiveOrders, confirmReceive })

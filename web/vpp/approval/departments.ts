// The waiting orders of a level by department: all orders of a department are approved, refused or sent back together.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { busyButton } from '#components/busy-button'
import { ask, openDialog } from '#components/dialog'
import { empty, redraw, typed } from '#components/screens'
import { showToast } from '#components/toast'
import type { StageEntry, SupplyOrder } from '#records/supplies'
import { serverTimestamp } from '#utils/db'
import { me } from '#utils/me'
import { type DepartmentGroup, groupByDepartment } from '#vpp/core/by-department'
import { hasSameLines } from '#vpp/core/lines'
import { viewOrder } from '#vpp/orders/order-view'
import { countPieces, codeOf } from '#vpp/orders/steps'
import { myRecord } from '#vpp/page'
import { codeOfUnit } from '#vpp/people'
import { decideTogether, type DecisionWrite, entry, ofOthers, tell } from './decide'
import { action, type Desk } from './desk'
import type { Level } from '#vpp/core/approval-levels'

export const departmentSwitch = (desk: Desk) =>
  html`<label class="form-check form-switch m-0">
    <input
      type="checkbox"
      role="switch"
      class="form-check-input"
      .checked=${desk.byDepartment}
      @change=${({ target }: Event) => {
        desk.byDepartment = (target as HTMLInputElement).checked
        redraw()
        if (desk.byDepartment) void desk.list.load()
      }}
    />
    Theo đơn vị
  </label>`

const groupsOf = (orders: readonly SupplyOrder[] = []) => groupByDepartment(orders, codeOfUnit)

const expanded = new Set<string>()
const cardKey = ({ key }: Desk, department: string) => `${key} ${department}`
function toggle(key: string) {
  if (!expanded.delete(key)) expanded.add(key)
  redraw()
}

function decision({ label, together }: Level, what: StageEntry['action'], reason?: string) {
  const { id: userId, name: userName } = myRecord()
  const timestamp = serverTimestamp() as unknown as Date
  const value: StageEntry = { role: label, userId, userName, action: what, timestamp }
  return entry(together, reason === undefined ? value : { ...value, reason })
}

/** All that the department has waiting now; what came or was changed since the list was read is shown first. */
async function decideAll({ list, level }: Desk, department: string, write: Pick<DecisionWrite, 'to' | 'fields'>) {
  const waiting = () => groupsOf(list.data).find((one) => one.department === department)?.orders ?? []
  const shown = waiting()
  await list.load()
  if (list.problem) throw new Error(list.problem)
  const isRead = (order: SupplyOrder) => shown.some((one) => one.id === order.id && hasSameLines(one, order))
  const unread = waiting().filter((order) => !isRead(order))
  if (unread.length)
    throw new Error(`đơn ${unread.map(codeOf).join(', ')} vừa có hoặc vừa được sửa. Xem lại rồi bấm lần nữa.`)
  const ids = ofOthers(waiting())
  return ids.length ? decideTogether(ids, { level, ...write }) : { done: [], left: [] }
}

async function approveDeptOrders(desk: Desk, department: string) {
  const title = `Bạn có chắc muốn DUYỆT TẤT CẢ đơn của đơn vị "${department}"?`
  if (!(await ask({ title, yes: 'Duyệt tất cả' }))) return
  const { level, list } = desk
  await tell(decideAll(desk, department, { to: level.approved, fields: decision(level, 'approved') }), {
    done: (count) => `✅ Đã duyệt ${count} đơn của đơn vị "${department}"`,
    failed: '❌ Lỗi khi duyệt đơn',
    reload: list.load,
  })
}

const reasons = [
  'Số lượng quá cao so với nhu cầu',
  'Sản phẩm không phù hợp với công việc',
  'Đã đăng ký ở đợt trước chưa sử dụng hết',
  'Cần giảm số lượng một số sản phẩm',
]
const OTHER = 'other'

interface Refusal {
  to: 'Cần Chỉnh Sửa' | 'Đã Từ Chối'
  fields: Record<string, unknown>
}

/** `run` gets what to write; false from it leaves the dialog open. */
function openRefusal(title: string, level: Level, run: (refusal: Refusal, back: boolean) => Promise<boolean>) {
  let chosen = ''
  let back = false
  const radio = (value: string, label: string) =>
    html`<label class="form-check">
      <input
        type="radio"
        class="form-check-input"
        name="rejectReason"
        value=${value}
        @change=${() => {
          chosen = value
          redraw()
        }}
      />
      ${label}
    </label>`
  openDialog({
    id: 'rejectDeptModal',
    title,
    body: () =>
      html`<fieldset>
          <legend class="h6">Chọn lý do từ chối:</legend>
          ${reasons.map((reason) => radio(reason, reason))} ${radio(OTHER, 'Lý do khác')}
        </fieldset>
        ${
          chosen === OTHER
            ? html`<label class="form-label mt-2" for="rejectOther">Nhập lý do:</label>
                <textarea
                  class="form-control"
                  id="rejectOther"
                  rows="3"
                  placeholder="Nhập lý do từ chối..."
                ></textarea>`
            : nothing
        }
        <label class="form-check mt-3">
          <input
            type="checkbox"
            class="form-check-input"
            @change=${({ target }: Event) => (back = (target as HTMLInputElement).checked)}
          />
          Yêu cầu chỉnh sửa (thay vì từ chối hẳn)
        </label>`,
    save: {
      label: 'Xác Nhận Từ Chối',
      danger: true,
      busy: 'Đang xử lý...',
      async run() {
        const reason = chosen === OTHER ? typed('rejectOther') : chosen
        if (!reason) {
          showToast(chosen ? 'Vui lòng nhập lý do từ chối' : 'Vui lòng chọn lý do từ chối', 'error')
          return false
        }
        const fields = { ...decision(level, back ? 'requestEdit' : 'rejected', reason), rejectionReason: reason }
        return run({ to: back ? 'Cần Chỉnh Sửa' : 'Đã Từ Chối', fields }, back)
      },
    },
  })
}

export function showRejectDeptModal(desk: Desk, department: string) {
  const { level, list } = desk
  openRefusal(`❌ Từ Chối Đơn Của Đơn Vị: ${department}`, level, (refusal, back) =>
    tell(decideAll(desk, department, refusal), {
      done: (count) =>
        back
          ? `📝 Đã yêu cầu chỉnh sửa ${count} đơn của đơn vị "${department}"`
          : `❌ Đã từ chối ${count} đơn của đơn vị "${department}"`,
      failed: '❌ Lỗi khi từ chối đơn',
      reload: list.load,
      type: back ? 'info' : 'warning',
    }),
  )
}

function showRejectOrderModal({ level, list }: Desk, order: SupplyOrder) {
  openRefusal(`❌ Từ Chối Đơn ${codeOf(order)}`, level, (refusal, back) =>
    tell(decideTogether([order.id], { level, ...refusal }), {
      done: () => (back ? '📝 Đã yêu cầu người đăng ký chỉnh sửa đơn' : '❌ Đã từ chối đơn hàng'),
      failed: '❌ Lỗi khi từ chối đơn',
      reload: list.load,
      type: back ? 'info' : 'warning',
    }),
  )
}

const orderRow = (desk: Desk, order: SupplyOrder) =>
  html`<tr>
    <td>${codeOf(order)}</td>
    <td>${order.requesterName}</td>
    <td class="k-wrap">
      ${order.items.map(({ name, productName, quantity }) => `${name || productName} x${quantity}`).join(', ')}
    </td>
    <td class="k-num">${countPieces(order)}</td>
    <td class="text-end text-nowrap">
      ${action('👁', 'Xem chi tiết', () => viewOrder(order.id))}
      ${me.writes ? action('✗', 'Từ chối đơn', () => showRejectOrderModal(desk, order)) : nothing}
    </td>
  </tr>`

function card(desk: Desk, { department, orders, totalItems, totalQuantity }: DepartmentGroup) {
  const key = cardKey(desk, department)
  const isOpen = expanded.has(key)
  return html`<section class="card p-3 mb-2" aria-label=${department}>
    <div class="k-bar align-items-center">
      <button type="button" class="btn btn-link p-0 text-start" aria-expanded=${isOpen} @click=${() => toggle(key)}>
        ${isOpen ? '▾' : '▸'} 🏢 <strong>${department}</strong>
      </button>
      <span class="text-secondary">${orders.length} đơn | ${totalItems} SP | ${totalQuantity} items</span>
      ${
        me.writes
          ? html`${button('✗ Từ chối tất cả', () => showRejectDeptModal(desk, department), {
              look: 'btn btn-outline-danger k-push',
            })}
            ${busyButton('✓ Duyệt tất cả', () => approveDeptOrders(desk, department), { busy: 'Đang duyệt...' })}`
          : nothing
      }
    </div>
    ${
      isOpen
        ? html`<div class="k-scroll mt-2">
            <table class="table k-table">
              <thead>
                <tr>
                  <th>Mã đơn</th>
                  <th>Người đăng ký</th>
                  <th>Sản phẩm</th>
                  <th class="k-num">Số SP</th>
                  <th class="text-end">Thao tác</th>
                </tr>
              </thead>
              <tbody>
                ${orders.map((order) => orderRow(desk, order))}
              </tbody>
            </table>
          </div>`
        : nothing
    }
  </section>`
}

export function departmentsView(desk: Desk) {
  const groups = groupsOf(desk.list.data)
  return groups.length
    ? repeat(
        groups,
        ({ department }) => department,
        (group) => card(desk, group),
      )
    : empty('Không có đơn cần duyệt')
}

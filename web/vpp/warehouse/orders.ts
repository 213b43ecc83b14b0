// The warehouse's orders: what waits for issue above, what has been issued below.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { empty, redraw, typed } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { unroll } from '#components/tables/unroll'
import type { SupplyOrder } from '#records/supplies'
import { showDay } from '#utils/dates'
import { me } from '#utils/me'
import { compareText, unaccented } from '#utils/text'
import { notifyGoodsArrived } from '#vpp/notices/queue'
import { downloadOrderButton } from '#vpp/orders/download'
import { editOrderAsApprover } from '#vpp/orders/editor'
import { viewOrder } from '#vpp/orders/order-view'
import { countPieces, receiverOf, codeOf } from '#vpp/orders/steps'
import { userPermissions } from '#vpp/page'
import { loadSessions, sessionChoices, sessionsRead } from '#vpp/sessions/sessions'
import { printDelivery } from './delivery-note'
import { deleteIssuedOrder, issueOrder, issueSelected, recallIssuedOrder } from './issue'
import { chosen, issued, loadOlderIssued, olderIssued, reloadWarehouse, waiting } from './lists'

/**
 * Draws the two tables of the warehouse and passes what is pressed on to the functions that issue,
 * recall or delete. Opening loads both lists, and the sessions if they have not been read yet. The
 * view works everything out again from the loaded lists, the chosen filters, the ticks and the
 * search field, so a handler here changes that state and then asks for a redraw. Buttons that
 * change an order appear only for those who may write, some only with further permissions.
 */
export const open = () => Promise.all([reloadWarehouse(), sessionsRead.done || loadSessions()])

/**
 * Ids, not orders, so a tick outlasts a reload that brings new objects. An id may stay here after
 * its order has gone from the list; view counts only those that are still shown.
 */
const ticked = new Set<string>()
/**
 * Made once, outside the view, one for each table, so that what they keep is not lost with a
 * redraw.
 */
const [moreWaiting, moreIssued] = [unroll(), unroll()]

/**
 * Each department once, without the empty ones, in the order of compareText.
 */
const departmentsOf = (orders: readonly SupplyOrder[]) =>
  [...new Set(orders.map(({ department }) => department).filter(Boolean))].sort(compareText)

/**
 * The sign alone says nothing to a screen reader, so the title serves as its label too.
 */
const action = (sign: string, title: string, press: () => unknown) =>
  html`<button type="button" class="btn btn-link" title=${title} aria-label=${title} @click=${press}>${sign}</button>`

const filter = (id: string, label: string, field: keyof typeof chosen, options: unknown) =>
  filterSelect(id, label, options, (value) => (chosen[field] = value))

/**
 * The choices come from the loaded orders, so a department disappears with its last order. The
 * choice then falls back to all departments; otherwise the table would stay filtered by a name
 * that the select no longer offers. The same happens while no orders are loaded. As this changes
 * the filter during drawing, it has to run before the table below it is drawn.
 */
function departmentFilter(id: string, field: 'department' | 'issuedDepartment', orders: readonly SupplyOrder[] = []) {
  const names = departmentsOf(orders)
  if (!names.includes(chosen[field])) chosen[field] = ''
  return filter(id, 'Đơn vị', field, choices(names, chosen[field], '-- Tất cả đơn vị --'))
}

/**
 * An empty filter lets every order through; with both set, an order must match both.
 */
const shownWaiting = () =>
  (waiting.data ?? []).filter(
    ({ sessionId, department }) =>
      (!chosen.session || sessionId === chosen.session) && (!chosen.department || department === chosen.department),
  )

const waitingRow = (order: SupplyOrder) => {
  const { id, requesterName, department, approvals } = order
  // Without a date the cell gets no label either, so that a card on a phone does not show a label
  // with nothing behind it.
  const reviewed = showDay(approvals?.cvp?.approvedAt)
  // The box is bound as a property: the attribute would set only its initial state, and ticks made
  // or cleared elsewhere would not show.
  return html`<tr>
    <td style="flex:none">
      ${
        me.writes
          ? html`<input
              type="checkbox"
              class="form-check-input"
              aria-label="Chọn đơn ${codeOf(order)}"
              .checked=${ticked.has(id)}
              @change=${({ target }: Event) => {
                if ((target as HTMLInputElement).checked) ticked.add(id)
                else ticked.delete(id)
                redraw()
              }}
            />`
          : nothing
      }
    </td>
    <td>${codeOf(order)}</td>
    <td>${requesterName}</td>
    <td class="text-wrap">${department}</td>
    <td class="k-num" data-label="Số SP">${countPieces(order)}</td>
    <td data-label=${reviewed ? 'CVP duyệt' : nothing}>${reviewed}</td>
    <td class="text-end text-nowrap">
      ${action('👁', 'Xem chi tiết', () => viewOrder(id))}
      ${userPermissions.isAdmin && me.writes ? action('✏️', 'Chỉnh sửa đơn', () => editOrderAsApprover(id)) : nothing}
      ${me.writes ? action('📤', 'Xuất kho', () => issueOrder(id)) : nothing} ${downloadOrderButton(order)}
    </td>
  </tr>`
}

function renderWarehouseOrdersTable() {
  const rows = shownWaiting()
  // The length is checked because every is true for an empty list, and the box would be ticked
  // above no rows.
  const all = rows.length > 0 && rows.every(({ id }) => ticked.has(id))
  // Acts on all rows that pass the filters, also those not unrolled yet. With three of five
  // ticked, all is false and a press ticks the five; the next press unticks them. Orders hidden by
  // a filter keep their ticks.
  const tickAll = () => {
    for (const { id } of rows)
      if (all) ticked.delete(id)
      else ticked.add(id)
    redraw()
  }
  // Used twice below, in the table's head and in the label for phones; both show the same state.
  const everyOne = me.writes
    ? html`<input
        type="checkbox"
        class="form-check-input"
        aria-label="Chọn tất cả"
        .checked=${all}
        @change=${tickAll}
      />`
    : nothing
  // On phones rows are cards, without the table's head.
  const table = html`${me.writes ? html`<label class="d-lg-none no-print px-3 py-2">${everyOne} Chọn tất cả</label>` : nothing}
    <div class="k-scroll">
      <table class="table table-hover k-table k-stack">
        <thead>
          <tr>
            <th>${everyOne}</th>
            <th>Mã đơn</th>
            <th>Người đăng ký</th>
            <th>Đơn vị</th>
            <th class="k-num">Số SP</th>
            <th>CVP duyệt</th>
            <th class="text-end">Thao tác</th>
          </tr>
        </thead>
        <tbody>
          ${moreWaiting(rows, 7, waitingRow, 'đơn')}
        </tbody>
      </table>
    </div>`
  // The message also appears when orders are waiting but the filters hide them.
  return waiting.view(() => (rows.length ? table : empty('Không có đơn cần xuất kho')))
}

const issuedRow = (order: SupplyOrder) => {
  const { id, department, deliveryType, deliveryStatus, approvals, items } = order
  // Whatever is not exactly this status, a missing one included, is shown as waiting for
  // confirmation and can be recalled.
  const received = deliveryStatus === 'Đã nhận'
  // The conditions for recall and deletion repeat those in the functions they call, so that nobody
  // gets a button that would only refuse them.
  return html`<tr>
    <td>${codeOf(order)}</td>
    <td class="text-wrap">${department}</td>
    <td data-label="Người nhận">
      ${receiverOf(order) || '-'}
      ${deliveryType === 'department' ? html`<div class="text-secondary">🏢 Đại diện đơn vị</div>` : nothing}
    </td>
    <td data-label="Ngày xuất">${showDay(approvals?.warehouse?.issuedAt)}</td>
    <td class="k-num" data-label="Mặt hàng">${items?.length ?? 0}</td>
    <td>
      ${received ? html`<span class="k-st ok">Đã nhận</span>` : html`<span class="k-st warn">Chờ xác nhận</span>`}
    </td>
    <td class="text-end text-nowrap">
      ${action('👁', 'Xem chi tiết', () => viewOrder(id))} ${action('🖨', 'In phiếu', () => printDelivery(id))}
      ${downloadOrderButton(order)}
      ${
        me.writes && !received && (userPermissions.isWarehouse || userPermissions.isAdmin)
          ? action('🔄', 'Thu hồi về Chờ Xuất Kho', () => recallIssuedOrder(id))
          : nothing
      }
      ${me.writes && userPermissions.isAdmin ? action('🗑', 'Xóa đơn', () => deleteIssuedOrder(id)) : nothing}
    </td>
  </tr>`
}

function renderIssuedOrdersTable() {
  // Read from the field at each redraw, which every keystroke in it asks for. Accents are taken
  // off both sides, so "phong" finds "phòng", and an empty term is contained in every text, so it
  // filters nothing. Only loaded orders are searched; older ones must be fetched first.
  const term = unaccented(typed('issuedSearch'))
  const rows = (issued.data ?? []).filter(
    ({ id, maDK, department, receiverName, requesterName }) =>
      (!chosen.issuedDepartment || department === chosen.issuedDepartment) &&
      [department, receiverName, requesterName, id, maDK].some((text) => unaccented(text).includes(term)),
  )
  const table = html`<div class="k-scroll">
    <table class="table table-hover k-table k-stack">
      <thead>
        <tr>
          <th>Mã đơn</th>
          <th>Đơn vị</th>
          <th>Người nhận</th>
          <th>Ngày xuất</th>
          <th class="k-num">Mặt hàng</th>
          <th>Giao nhận</th>
          <th class="text-end">Thao tác</th>
        </tr>
      </thead>
      <tbody>
        ${moreIssued(rows, 7, issuedRow, 'đơn')}
      </tbody>
    </table>
  </div>`
  return issued.view(() => (rows.length ? table : empty('Không có đơn đã xuất kho')))
}

export function view() {
  // Only ticked orders that the filters show are issued: with five ticked and two of them visible,
  // the button says two and issues two. The order objects are handed over as they were shown,
  // since issueSelected compares their lines with the stored ones.
  const picked = shownWaiting().filter(({ id }) => ticked.has(id))
  // The number in the heading counts all waiting orders, whatever the filters say. Ticks are
  // cleared, hidden ones too, only when issueSelected returns true; a declined question leaves
  // them. The button for older orders shows while the issued list is exactly as long as its limit:
  // with 100 loaded there may be more, with 80 there are not.
  return html`<section aria-label="Đơn chờ xuất kho" class="mb-4">
      <h2 class="h5">📦 Chờ xuất kho${waiting.data ? ` (${waiting.data.length})` : ''}</h2>
      <div class="k-bar mb-2">
        ${filter(
          'warehouseSessionFilter',
          'Đợt đăng ký',
          'session',
          choices(sessionChoices(), chosen.session, '-- Tất cả đợt --'),
        )}
        ${departmentFilter('warehouseDeptFilter', 'department', waiting.data)}
        ${
          me.writes
            ? html`${busyButton('📢 Báo hàng đã về', notifyGoodsArrived, { look: 'btn btn-outline-secondary k-push', busy: 'Đang gửi…' })}
              ${busyButton(
                picked.length ? `📤 Xuất ${picked.length} đơn đã chọn` : '📤 Xuất các đơn đã chọn',
                async () => {
                  if (await issueSelected(picked)) ticked.clear()
                },
                { busy: 'Đang xuất…' },
              )}`
            : nothing
        }
      </div>
      <div class="card">${renderWarehouseOrdersTable()}</div>
    </section>
    <section aria-label="Đơn đã xuất kho" class="mb-5">
      <h2 class="h5">✅ Đã xuất kho</h2>
      <div class="k-bar mb-2">
        ${departmentFilter('issuedDeptFilter', 'issuedDepartment', issued.data)}
        <input
          type="search"
          class="form-control"
          style="max-width:20rem"
          id="issuedSearch"
          placeholder="🔍 Đơn vị, người nhận, mã…"
          aria-label="Tìm đơn đã xuất"
          @input=${redraw}
        />
      </div>
      <div class="card">${renderIssuedOrdersTable()}</div>
      ${
        olderIssued()
          ? busyButton('Xem đơn cũ hơn', loadOlderIssued, { look: 'btn btn-outline-secondary mt-2', busy: 'Đang tải…' })
          : nothing
      }
    </section>`
}

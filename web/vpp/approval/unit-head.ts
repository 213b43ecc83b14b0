// The first level of the older approval: unit heads decide on the orders of their departments.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask, askReason, type Dialog, openDialog } from '#components/dialog'
import { typed } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import type { SupplyOrder } from '#records/supplies'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import type { Anomaly } from '#vpp/core/baselines'
import { statusBadge } from '#vpp/orders/my-orders'
import { countPieces, codeOf } from '#vpp/orders/steps'
import { loadSessions, sessionChoices, sessionsRead } from '#vpp/sessions/sessions'
import { calculateProductBaselines, detectAnomalies } from './baselines'
import { approval, decideEach, type DecisionWrite, entry, refusal, tell } from './decide'
import { departmentsView, departmentSwitch } from './departments'
import { action, departmentFilter, hasTicks, makeDesk, ordersTable, tickedIn } from './desk'
import { getLDDVDepartments } from './scope'

/**
 * One desk object goes to the table, the filters, the ticks and the departments view, so all of
 * them work on the same list and the same chosen filters.
 */
export const unitDesk = makeDesk('unitLeader', 'Lỗi tải', getLDDVDepartments)
/**
 * Taken out once, when the module loads. The filters therefore write into `chosen`, as in
 * `chosen.session = value`; a new object put in its place on the desk would not be seen by
 * `shown`.
 */
const { level, list, chosen } = unitDesk
export const loadPendingOrders = list.load

/**
 * The returned promise covers the orders and the sessions, not the baselines, which are started
 * and left to run. Hints drawn before they are ready rest on whatever `detectAnomalies` has at
 * that moment. Sessions that were read before are not loaded again.
 */
export function open() {
  void calculateProductBaselines()
  return Promise.all([loadPendingOrders(), sessionsRead.done || loadSessions()])
}

// ---- hints

function getApprovalSuggestion(order: SupplyOrder | undefined, anomalies: readonly Anomaly[]) {
  // Anomalies outrank size: an order of three lines with one anomaly gets 'review', not 'approve'.
  if (anomalies.length) return { type: 'review', text: '⚠ Cần xem xét', icon: '⚠️' }
  // Counts lines, not pieces: ten lines of 50 pieces each still get 'approve', eleven lines of one
  // piece get 'normal'. An order without `items` counts as 0 lines, and a missing order falls to
  // 'normal'.
  return order && (order.items?.length ?? 0) <= 10
    ? { type: 'approve', text: '✓ Nên duyệt', icon: '✅' }
    : { type: 'normal', text: 'Bình thường', icon: '➖' }
}
/**
 * Needs a key for each `type` that `getApprovalSuggestion` returns, because `hint` reads it with
 * `!` and a new type without an entry would lose its class.
 */
const looks: Record<string, string> = {
  approve: 'text-success',
  review: 'text-warning-emphasis',
  normal: 'text-secondary',
}

const renderAnomalyBadges = (anomalies: readonly Anomaly[]) =>
  anomalies.map(
    ({ productName, percent, quantity, source, avgQuantity, level: how }) =>
      html`<span
        class=${how === 'danger' ? 'text-danger' : 'text-warning-emphasis'}
        title="${productName}: ${quantity} (TB ${source}: ${avgQuantity})"
        >⚠️ ${productName} +${percent}%</span
      >`,
  )

function hint(order: SupplyOrder) {
  const { type, text } = getApprovalSuggestion(order, detectAnomalies(order))
  return html`<span class=${looks[type]!}>${text}</span>`
}

// ---- decisions

const approved = (notes?: string): DecisionWrite => ({
  level,
  to: level.approved,
  fields: entry('unitLeader', approval(notes)),
  history: { action: 'approved', notes },
  notice: { action: 'approved', notes },
})
/**
 * The reason goes to three places: the decision's own fields, the history and the notice. The new
 * status comes from `level`, so this object names no status itself.
 */
const refused = (reason: string): DecisionWrite => ({
  level,
  to: level.refused,
  fields: entry('unitLeader', refusal(reason)),
  history: { action: 'rejected', notes: reason },
  notice: { action: 'rejected', notes: reason },
})

/**
 * Searches the whole loaded list, not just the filtered rows. An id that a reload has taken out of
 * the list opens nothing.
 */
function openApproveModal(id: string) {
  const order = list.data?.find((one) => one.id === id)
  if (!order) return
  openDialog({
    id: 'approveModal',
    title: `✅ Duyệt đơn ${codeOf(order)}`,
    // One textarea serves both decisions: `approveOrder` takes it as an optional note,
    // `rejectOrder` insists on it as the reason.
    body: () =>
      html`<dl class="k-facts">
          <dt>Người YC:</dt>
          <dd>${order.requesterName}</dd>
          <dt>Đơn vị:</dt>
          <dd>${order.department}</dd>
          <dt>Số SP:</dt>
          <dd>${countPieces(order)}</dd>
          <dt>Trạng thái:</dt>
          <dd>${order.status}</dd>
        </dl>
        <label class="form-label mt-2" for="approveNotes">Ghi chú / lý do từ chối</label>
        <textarea class="form-control" id="approveNotes" rows="3"></textarea>`,
    // This button stands beside the dialog's own save button, so it gets the dialog handed over
    // and `rejectOrder` has to close it.
    buttons: (dialog) =>
      busyButton('✗ Từ chối đơn', () => rejectOrder(id, dialog), { look: 'btn btn-outline-danger', busy: 'Đang lưu…' }),
    save: { label: '✓ Duyệt đơn', run: () => approveOrder(id) },
  })
}

/** False: the dialog stays open. */
const approveOrder = (id: string) =>
  tell(decideEach([id], approved(typed('approveNotes'))), {
    done: () => 'Đã duyệt đơn - Chuyển CVP rà soát',
    failed: 'Lỗi duyệt đơn',
    reload: loadPendingOrders,
  })

/**
 * Closes the dialog only when `tell` reports success. With no reason typed, or after a failure, it
 * stays open and the text can be corrected or sent again.
 */
async function rejectOrder(id: string, dialog: Dialog) {
  const reason = typed('approveNotes')
  if (!reason) return showToast('Vui lòng nhập lý do từ chối', 'warning')
  const said = { done: () => 'Đã từ chối đơn', failed: 'Lỗi từ chối đơn', reload: loadPendingOrders }
  if (await tell(decideEach([id], refused(reason)), said)) dialog.close()
}

/**
 * Worked out anew at each call from the list and the chosen filters. An empty filter lets
 * everything through: a session with no department keeps that session's orders from all
 * departments. Before the first load the result is an empty array.
 */
const shown = () =>
  (list.data ?? []).filter(
    ({ sessionId, department }) =>
      (!chosen.session || sessionId === chosen.session) && (!chosen.department || department === chosen.department),
  )

export async function approveSelected() {
  // The ids are fixed before the question is asked, so the number in its title is the number of
  // orders sent to `decideEach`, even if the list or the ticks change while it is open.
  const ids = tickedIn(unitDesk, shown())
  if (!ids.length || !(await ask({ title: `Duyệt ${ids.length} đơn đã chọn?`, yes: 'Duyệt' }))) return
  await tell(decideEach(ids, approved()), {
    done: (count) => `Đã duyệt ${count} đơn - Chuyển CVP rà soát`,
    failed: 'Lỗi duyệt hàng loạt',
    reload: loadPendingOrders,
  })
}

async function rejectSelected() {
  const ids = tickedIn(unitDesk, shown())
  // With nothing ticked, `ids.length` is 0 and `&&` stops there, so no question appears. That 0
  // and an empty answer both end at the next check.
  const reason = ids.length && (await askReason('Nhập lý do từ chối:', { yes: 'Từ chối', danger: true }))
  if (!reason) return
  await tell(decideEach(ids, refused(reason)), {
    done: (count) => `Đã từ chối ${count} đơn`,
    failed: 'Lỗi từ chối hàng loạt',
    reload: loadPendingOrders,
  })
}

const renderPendingOrdersTable = () =>
  ordersTable(unitDesk, shown(), {
    none: 'Không có đơn cần duyệt',
    about: (order) => html`${hint(order)} ${statusBadge(order.status)}`,
    date: {
      heading: 'Ngày tạo',
      // Shows two badges at most to keep the row short; `hint` still looks at the full list of
      // anomalies.
      show: (order) => html`${showDay(order.createdAt)} ${renderAnomalyBadges(detectAnomalies(order).slice(0, 2))}`,
    },
    editTitle: 'Chỉnh sửa đơn',
    // Passes the id and not the order, so the dialog shows the order as the list has it when the
    // button is pressed.
    actions: ({ id }) => action('✓', 'Duyệt đơn', () => openApproveModal(id)),
  })

/**
 * Both tables are built inside the function given to `list.view`, so neither is built unless that
 * calls it. The two buttons for many orders exist only while something is ticked.
 */
export const view = () =>
  html`<div class="k-bar align-items-center mb-2">
      ${filterSelect(
        'approveSessionFilter',
        'Đợt đăng ký',
        choices(sessionChoices(), chosen.session, '-- Tất cả đợt --'),
        (value) => (chosen.session = value),
      )}
      ${departmentFilter(unitDesk, 'approveDeptFilter')} ${departmentSwitch(unitDesk)}
      ${
        hasTicks(unitDesk)
          ? html`${busyButton('✗ Từ chối đơn đã chọn', rejectSelected, { look: 'btn btn-outline-danger k-push' })}
            ${busyButton('✓ Duyệt đơn đã chọn', approveSelected)}`
          : nothing
      }
    </div>
    ${list.view(() => (unitDesk.byDepartment ? departmentsView(unitDesk) : renderPendingOrdersTable()))}`

publish({ loadPendingOrders, openApproveModal, approveSelected, rejectSelected })

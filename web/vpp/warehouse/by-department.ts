// The warehouse hands all orders of a department to one representative, in one step.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { table } from '#components/tables/plain-table'
import { printInFrame } from '#components/print/print-frame'
import { empty, redraw, typed } from '#components/screens'
import { filterSelect, selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { reading } from '#components/tables/reading'
import type { SupplyOrder } from '#records/supplies'
import { thisMoment } from '#utils/dates'
import { publish } from '#utils/modules'
import { READY } from '#vpp/constants'
import { type DepartmentGroup, groupByDepartment } from '#vpp/core/by-department'
import { isOfDepartment } from '#vpp/core/department-scope'
import { getAggregatedItemsForDept, hasSameLines } from '#vpp/core/lines'
import { leftOut, readOrders, takeSteps, type Taken } from '#vpp/orders/steps'
import { allPersonnel, unitOf } from '#vpp/page'
import { codeOfUnit, loadPersonnelData } from '#vpp/people'
import { loadSessions, sessionChoices, sessionsRead } from '#vpp/sessions/sessions'
import { departmentNote } from './delivery-note'
import { handOut } from './issue'
import { reloadWarehouse } from './lists'

/**
 * Id of the session whose departments are shown; '' means none is picked, and then nothing is
 * read.
 */
let chosen = ''
/**
 * Departments whose details are unfolded, kept by name and not by group object, because a reload
 * replaces the groups and would fold them all.
 */
const expanded = new Set<string>()

/**
 * The filter needs the sessions. They are read here just if no other tab has done so yet.
 */
export const open = () => (sessionsRead.done ? undefined : loadSessions())

/**
 * `chosen` is looked up when the load runs, so it must be set before groups.load(). Orders and
 * personnel are fetched side by side, and the grouping waits for both.
 */
const groups = reading('Lỗi tải dữ liệu', async () => {
  const [orders] = await Promise.all([
    readOrders([
      ['sessionId', '==', chosen],
      ['status', 'in', READY],
    ]),
    loadPersonnelData(),
  ])
  return groupByDepartment(orders, codeOfUnit)
})

/**
 * Without an argument it reloads the present session. The empty choice of the filter arrives as
 * '', which does not trigger the default, and so clears the choice.
 */
export async function loadIssueByDept(sessionId = chosen) {
  // On a change of session the old groups go at once, so they cannot be printed or issued under
  // the new one. A plain reload keeps them until the new ones arrive.
  if (chosen !== sessionId) groups.data = undefined
  chosen = sessionId
  if (chosen) await groups.load()
  else redraw()
}

const groupOf = (department: string) => groups.data?.find((one) => one.department === department)

function toggleDeptDetails(department: string) {
  // Set.delete tells whether the name was there, so one call both tests and folds: the first click
  // adds the department, the second removes it.
  if (!expanded.delete(department)) expanded.add(department)
  redraw()
}

/** Before the goods are handed out, with the orders as they stand now. */
async function printDeptSlip(department: string) {
  await loadIssueByDept()
  // Looked up after the reload, which may have replaced the group or dropped it.
  const group = groupOf(department)
  // The read error comes first: otherwise a failed load could be reported as a department with no
  // orders left.
  if (groups.problem) showToast(`Không in được phiếu: ${groups.problem}`, 'error')
  else if (!group) showToast(`${department} không còn đơn chờ phát`, 'warning')
  else printInFrame('deliveryNote', departmentNote(group))
}

/** First those who can confirm on the page that the goods have arrived. */
const representatives = ({ orders }: DepartmentGroup) =>
  allPersonnel
    .filter((one) => orders.every((order) => isOfDepartment(order, unitOf(one))))
    .sort((a, b) => +!!a.cannotAct - +!!b.cannotAct)
    .map(({ id, name, position, cannotAct }) => ({
      value: id,
      name,
      label: [name, position, cannotAct && 'không có tài khoản, người đăng ký xác nhận'].filter(Boolean).join(' - '),
    }))

/**
 * Opens the dialog on the group as it is at the click. That same object goes to the body and to
 * both buttons, so a reload behind the dialog does not change what is being confirmed, and
 * confirmIssueDept can compare it with the stored orders.
 */
export async function issueToDept(department: string) {
  const group = groupOf(department)
  if (!group || !(await loadPersonnelData())) return
  const people = representatives(group)
  const none = people.length ? '-- Chọn người đại diện --' : '-- Không tìm thấy nhân sự của đơn vị --'
  openDialog({
    id: 'issueDeptModal',
    title: '📤 Phát cho đơn vị',
    // The two inputs are read back by id through typed(), so their ids must match those in
    // confirmIssueDept.
    body: () =>
      html`<dl class="k-facts">
          <dt>Đơn vị:</dt>
          <dd>${department}</dd>
          <dt>Số đơn:</dt>
          <dd>${group.orders.length} đơn</dd>
          <dt>Tổng số SP:</dt>
          <dd>${group.totalItems} sản phẩm</dd>
        </dl>
        ${selectField('issueDeptDelegate', 'Người đại diện nhận hàng', choices(people, undefined, none), undefined, {
          look: 'mt-2',
          required: true,
        })}
        <label class="form-label mt-2" for="issueDeptNotes">Ghi chú</label>
        <input class="form-control" id="issueDeptNotes" maxlength="500" />`,
    // Same handing out as the save button, with the slip printed as well. It stands outside the
    // dialog's own save, so it gets the dialog to close it itself.
    buttons: (dialog) =>
      busyButton('🖨 Phát và in phiếu', () => confirmIssueDeptAndPrint(group, dialog), {
        look: 'btn btn-outline-secondary',
        busy: 'Đang xử lý...',
      }),
    save: { label: '📤 Xác nhận phát', busy: 'Đang xử lý...', run: () => confirmIssueDept(group) },
  })
}

/** False: nothing was handed out, and the dialog stays as it is. */
async function confirmIssueDept(group?: DepartmentGroup, print = false) {
  if (!group) {
    showToast('Không có thông tin đơn vị', 'error')
    return false
  }
  const { department, orders } = group
  // Found again by id among those allowed to stand for all orders of the group; the empty choice
  // matches nobody and is refused.
  const receiver = representatives(group).find(({ value }) => value === typed('issueDeptDelegate'))
  if (!receiver) {
    showToast('Vui lòng chọn người đại diện nhận hàng', 'error')
    return false
  }
  const notes = typed('issueDeptNotes')
  // For the printed slip alone; the stored orders get their fields from handOut.
  const issuedAt = thisMoment()
  // The orders as the dialog showed them, by id: the keys say what to take, the values are what
  // the stored orders are measured against.
  const loaded = new Map(orders.map((order) => [order.id, order]))
  let taken: Taken
  try {
    // For each stored order the callback gives either the fields to write or a text saying why it
    // is left out. Of three orders, one issued meanwhile by a colleague and one changed from 2 to
    // 50 pieces, one is handed out and two end up in `left` with their reasons.
    taken = await takeSteps([...loaded.keys()], (stored) => {
      if (!READY.includes(stored.status)) return 'không còn chờ xuất kho'
      if (!hasSameLines(loaded.get(stored.id)!, stored)) return 'vừa được sửa trên máy khác'
      // The keys after the spread win over the same keys from handOut. No single receiver is
      // passed, because the representative is kept in fields of his own.
      return {
        ...handOut(undefined, notes),
        deliveryType: 'department',
        delegateReceiverId: receiver.value,
        delegateReceiverName: receiver.name,
      }
    })
  } catch (error) {
    console.error('[VPP]', error)
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
    return false
  }
  const { done, left } = taken
  // Both messages can appear, since part of the orders may go through. If none did, there is the
  // warning and no slip.
  if (left.length) showToast(`Không phát: ${leftOut(left)}`, 'warning')
  if (done.length) {
    // Prints `done` and not `orders`, so nobody signs for goods that were left out.
    if (print) printDeptIssueSlipWithDelegate(department, done, receiver.name, notes, issuedAt)
    showToast(`Đã phát VPP cho ${department} (${done.length} đơn)\nNgười nhận: ${receiver.name}`, 'success')
  }
  // The departments are read first, then the lists of the warehouse; the dialog waits for neither.
  // The result is true even if all orders were left out, as the group in the dialog is then out of
  // date.
  void loadIssueByDept().then(reloadWarehouse)
  return true
}

async function confirmIssueDeptAndPrint(group?: DepartmentGroup, dialog?: Dialog) {
  if (await confirmIssueDept(group, true)) dialog?.close()
}

function printDeptIssueSlipWithDelegate(
  department: string,
  orders: SupplyOrder[],
  receiver: string,
  notes: string,
  issuedAt: Date,
) {
  // Shaped like the warehouse entry of an order, so the note takes its day, issuer and notes from
  // here without reading the orders again.
  const issued = { issuedAt, issuedByName: me.name, notes }
  printInFrame('deliveryNote', departmentNote({ department, orders }, receiver, issued))
}

/**
 * Called by card() for unfolded departments, so the lines are added up just when they are to be
 * seen.
 */
const details = ({ orders, users }: DepartmentGroup) =>
  html`<div class="border-top pt-2 mt-2">
    <h3 class="h6">📋 Danh sách sản phẩm gộp:</h3>
    ${table({
      columns: [
        { label: 'Sản Phẩm', show: ({ productName }) => productName, breaks: true },
        { label: 'Tổng SL', show: ({ totalQuantity }) => totalQuantity, number: true },
        { label: 'ĐVT', show: ({ unit }) => unit },
      ],
      rows: getAggregatedItemsForDept(orders),
    })}
    <h3 class="h6 mt-2">👥 Danh sách người nhận:</h3>
    <div class="d-flex flex-wrap gap-1">${users.map((name) => html`<span class="k-st">${name}</span>`)}</div>
  </div>`

const card = (group: DepartmentGroup) => {
  const { department, orders, totalItems, totalQuantity, users } = group
  const isOpen = expanded.has(department)
  return html`<section class="card p-3" aria-label=${department}>
    <h2 class="h6 mb-1">🏢 ${department}</h2>
    <p class="text-secondary mb-2">
      ${orders.length} đơn | ${totalItems} SP | ${totalQuantity} items | ${users.length} người
    </p>
    <div class="d-flex flex-wrap gap-2">
      <button
        type="button"
        class="btn btn-outline-secondary"
        aria-expanded=${isOpen}
        @click=${() => toggleDeptDetails(department)}
      >
        👁 Chi tiết
      </button>
      ${busyButton('🖨 In phiếu', () => printDeptSlip(department), { look: 'btn btn-outline-secondary', busy: 'Đang in…' })}
      ${me.writes ? button('📤 Phát cho ĐV', () => issueToDept(department), { look: 'btn btn-primary' }) : nothing}
    </div>
    ${isOpen ? details(group) : nothing}
  </section>`
}

/**
 * Three cases: no session picked, a reading in progress or failed (left to groups.view), and a
 * finished one, which may hold no department. The cards are keyed by department name, so a reload
 * keeps each card's elements with its department.
 */
function body() {
  if (!chosen) return empty('Chọn đợt đăng ký để xem danh sách đơn vị')
  return groups.view((all) =>
    all.length
      ? html`<div
          class="d-grid gap-2 align-items-start"
          style="grid-template-columns:repeat(auto-fill,minmax(min(100%,26rem),1fr))"
        >
          ${repeat(all, ({ department }) => department, card)}
        </div>`
      : empty('Không có đơn vị nào có đơn chờ phát'),
  )
}

export const view = () =>
  html`<div class="k-bar mb-2">
      ${filterSelect('', 'Đợt đăng ký', choices(sessionChoices(), chosen, '-- Chọn đợt đăng ký --'), loadIssueByDept)}
      ${chosen ? busyButton('↻ Tải lại', () => loadIssueByDept(), { look: 'btn btn-outline-secondary k-push', busy: 'Đang tải…' }) : nothing}
    </div>
    ${body()}`

publish({ loadIssueByDept, toggleDeptDetails, printDeptSlip, issueToDept })

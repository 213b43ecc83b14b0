// The last level of the older approval: executives decide on a department's orders at once, or on single ones.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { ask, askReason } from '#components/dialog'
import { table } from '#components/tables/plain-table'
import { empty } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import type { SupplyOrder } from '#records/supplies'
import { instantOf, showDay } from '#utils/dates'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { groupByDepartment, NO_DEPARTMENT } from '#vpp/core/by-department'
import { sumProducts } from '#vpp/core/lines'
import { readOrders } from '#vpp/orders/steps'
import { userPermissions } from '#vpp/page'
import { codeOfUnit } from '#vpp/people'
import { reading } from '#components/tables/reading'
import { approval, decideEach, decideTogether, type DecisionWrite, entry, ofOthers, refusal, tell } from './decide'
import { departmentsView, departmentSwitch } from './departments'
import { action, hasTicks, makeDesk, ordersTable, tickedIn } from './desk'
import { getLDKhoiDepartments } from './scope'

/**
 * The scope is handed over as a function: at this point the departments need not be loaded yet.
 */
export const executiveDesk = makeDesk('director', 'Lỗi tải đơn chờ phê duyệt', getLDKhoiDepartments)
const { level, list } = executiveDesk

/**
 * A reading of its own beside the list: if it fails, the view gives its tile null as the value and
 * still shows the waiting orders.
 */
const approvedCount = reading('Lỗi tải đơn đã phê duyệt', async () => {
  const found = await readOrders([['status', '==', level.approved]])
  return found.length
})
/**
 * Reloads both, because an approval takes an order out of the list and adds it to the count. The
 * decisions below pass it on as their `reload`.
 */
export const loadExecOrders = () => Promise.all([list.load(), approvedCount.load()])
export const open = loadExecOrders

// ---- departments

interface Group {
  /**
   * The heading for the row, which may be the text for an unknown department and so is no key to
   * look a department up by.
   */
  department: string
  orders: SupplyOrder[]
  routedByName: string
  routedAt: Date | undefined
}

/**
 * Reads who handed the order up and when, with `userName` and `timestamp` standing in where the
 * routed fields are empty. An order without a `cvp` entry gives an empty name, and null goes to
 * `instantOf`.
 */
function routingOf({ approvals }: SupplyOrder) {
  const { routedByName, userName, routedAt, timestamp } = approvals?.cvp ?? {}
  return { routedByName: routedByName || userName || '', routedAt: instantOf(routedAt || timestamp || null) }
}

/** In the order in which the departments occur; each with its latest routing. */
function routedGroups(orders: readonly SupplyOrder[]): Group[] {
  // The place of a group's first order in the full list, found by identity. It relies on the
  // grouping to hand back the same order objects and to make no empty group.
  const first = ({ orders: [one] }: { orders: SupplyOrder[] }) => orders.indexOf(one!)
  // Sorted back into list order: for orders of departments B, A, B the group B has place 0 and A
  // has place 1, so B comes first.
  return groupByDepartment(orders, codeOfUnit)
    .sort((a, b) => first(a) - first(b))
    .map(({ department, orders: own }) => {
      // A routing without a time counts as 0 and so loses to one with a present-day date.
      const time = ({ routedAt }: ReturnType<typeof routingOf>) => routedAt?.getTime() ?? 0
      // Only a strictly later time replaces the one held: with times 0, 5 and 5 the second order's
      // routing is kept. Without a start value `reduce` throws on an empty group.
      const latest = own.map(routingOf).reduce((a, b) => (time(b) > time(a) ? b : a))
      // Name and time are spread in together, so they come from the same order and not from two
      // different ones.
      return { department: department === NO_DEPARTMENT ? 'Chưa xác định' : department, orders: own, ...latest }
    })
}

/**
 * The two department buttons work on these ids, so the number in their question is the length of
 * this answer and not the number of orders shown in the row.
 */
const idsOf = ({ orders }: Group) => ofOthers(orders)
/**
 * Shared by the approvals of several orders; those for ticked orders and batches spread it and
 * replace only the text for a failure.
 */
const saidApproved = {
  done: (count: number) => `Đã phê duyệt ${count} đơn`,
  failed: 'Lỗi phê duyệt đơn',
  reload: loadExecOrders,
}
/**
 * The counterpart for refusals, spread in the same way by execRejectSelected and rejectExecBatch.
 */
const saidRefused = {
  done: (count: number) => `Đã từ chối ${count} đơn`,
  failed: 'Lỗi từ chối đơn',
  reload: loadExecOrders,
}

/**
 * Decides on a department's orders through one decideTogether call, whereas ticked orders go
 * through decideEach. The write is entered under 'ld' and carries a notice but no history;
 * approved() below uses 'executive' and has both.
 */
export async function approveExecDept(ids: readonly string[]) {
  if (!(await ask({ title: `Phê duyệt ${ids.length} đơn của đơn vị này?`, yes: 'Phê duyệt' }))) return
  // Built after the question has been answered, so the approval is made at the moment of the yes.
  // `as const` keeps 'approved' a literal type, which a plain object would widen to string.
  const write = { level, to: level.approved, fields: entry('ld', approval()), notice: { action: 'approved' } } as const
  await tell(decideTogether(ids, write), saidApproved)
}

async function rejectExecDept(ids: readonly string[]) {
  const reason = await askReason(`Lý do từ chối ${ids.length} đơn của đơn vị này:`, { yes: 'Từ chối', danger: true })
  // A closed dialog and an empty reason both end here with nothing written.
  if (!reason) return
  const notice = { action: 'rejected', notes: reason } as const
  const write: DecisionWrite = { level, to: 'Từ Chối', fields: entry('ld', refusal(reason)), notice }
  await tell(decideTogether(ids, write), saidRefused)
}

// ---- single orders

const approved = (): DecisionWrite => ({
  level,
  to: level.approved,
  fields: entry('executive', approval()),
  history: { action: 'approved' },
  notice: { action: 'approved' },
})

/**
 * The reason goes to three places: the entry on the order, its history and the notice. It is a
 * function, as each refusal has its own reason.
 */
const refused = (reason: string): DecisionWrite => ({
  level,
  to: level.refused,
  fields: entry('executive', refusal(reason)),
  history: { action: 'rejected', notes: reason },
  notice: { action: 'rejected', notes: reason },
})

/**
 * Runs through the same write as the ticked orders, as a list of one, so a single approval and a
 * joint one leave the same entry and history.
 */
async function execApproveSingle(id: string) {
  if (!(await ask({ title: 'Phê duyệt đơn này?', yes: 'Phê duyệt' }))) return
  const said = { done: () => 'Đã phê duyệt đơn', failed: 'Lỗi phê duyệt', reload: loadExecOrders }
  await tell(decideEach([id], approved()), said)
}

async function execApproveSelected() {
  // The table on this screen is drawn from the same unfiltered list, so each ticked order is also
  // one that can be seen.
  const ids = tickedIn(executiveDesk, list.data ?? [])
  // With no ids the question is skipped; tickedIn has already shown its warning.
  if (!ids.length || !(await ask({ title: `Phê duyệt ${ids.length} đơn đã chọn?`, yes: 'Phê duyệt' }))) return
  await tell(decideEach(ids, approved()), { ...saidApproved, failed: 'Lỗi phê duyệt' })
}

export async function execRejectSelected() {
  const ids = tickedIn(executiveDesk, list.data ?? [])
  // Without ids this is 0 and no dialog opens. The single test below then covers nothing ticked, a
  // closed dialog and an empty reason.
  const reason = ids.length && (await askReason('Nhập lý do từ chối:', { yes: 'Từ chối', danger: true }))
  if (!reason) return
  await tell(decideEach(ids, refused(reason)), { ...saidRefused, failed: 'Lỗi từ chối' })
}

// ---- what the chief of the office handed up in one step; "single": orders that came alone

const routedTogether = (batchId: string) =>
  (list.data ?? []).flatMap(({ id, approvals }) => ((approvals?.cvp?.batchId || 'single') === batchId ? id : []))

/**
 * Finds the orders by the batch id stored when they were handed up. The id 'single' gathers those
 * that have none. An unknown batch gives no ids and ends without a question.
 */
async function approveExecBatch(batchId: string) {
  const ids = routedTogether(batchId)
  if (!ids.length || !(await ask({ title: `Phê duyệt ${ids.length} đơn trong đợt này?`, yes: 'Phê duyệt' }))) return
  // approved() is spread first, so the fields and history below replace its own while level,
  // status and notice stay. The note keeps the last eight characters: 'BATCH_1700000000123'
  // becomes '00000123', and 'single' stays whole, being shorter.
  const write: DecisionWrite = {
    ...approved(),
    fields: entry('executive', { ...approval(), batchApproved: true }),
    history: { action: 'approved', notes: `Duyệt theo đợt ${batchId.slice(-8)}` },
  }
  await tell(decideEach(ids, write), { ...saidApproved, failed: 'Lỗi phê duyệt đợt' })
}

/**
 * Refuses with the ordinary refused() write, so unlike the batch approval it leaves no mark of the
 * batch on the orders.
 */
async function rejectExecBatch(batchId: string) {
  const ids = routedTogether(batchId)
  const reason = ids.length && (await askReason('Nhập lý do từ chối:', { yes: 'Từ chối', danger: true }))
  if (reason) await tell(decideEach(ids, refused(reason)), { ...saidRefused, failed: 'Lỗi từ chối đợt' })
}

// ---- the screen

const products = (orders: readonly SupplyOrder[]) => {
  // Adds up the products over one department's orders, so the executive sees under each row what
  // the approval would cover.
  const sums = sumProducts(orders)
  return html`<strong>📦 Chi tiết VPP tổng hợp:</strong> ${table({
      columns: [
        { label: 'STT', show: (_, at) => at + 1, number: true },
        { label: 'Tên sản phẩm', show: ({ productName }) => productName, breaks: true },
        { label: 'Đơn vị', show: ({ unit }) => unit || '-' },
        { label: 'Tổng SL', show: ({ totalQuantity }) => totalQuantity, number: true },
      ],
      rows: sums,
      none: html`<div>Không có sản phẩm</div>`,
    })}`
}

const renderExecBatchTable = (groups: readonly Group[]) =>
  groups.length
    ? html`<div class="k-scroll">
        <table class="table k-table k-stack">
          <thead>
            <tr>
              <th>Đơn vị</th>
              <th class="k-num">Số đơn</th>
              <th>Người trình</th>
              <th>Ngày trình</th>
              <th class="text-end">Thao tác</th>
            </tr>
          </thead>
          <tbody>
            ${groups.map(
              (group) =>
                html`<tr>
                    <td><strong>${group.department}</strong></td>
                    <td class="k-num" data-label="Số đơn">${group.orders.length}</td>
                    <td data-label="Người trình">${group.routedByName || '-'}</td>
                    <td data-label="Ngày trình">${showDay(group.routedAt)}</td>
                    <td class="text-end text-nowrap">
                      ${
                        me.writes
                          ? html`${busyButton('✓ Duyệt', () => approveExecDept(idsOf(group)), { look: 'btn btn-sm btn-primary', title: `Duyệt tất cả đơn của ${group.department}` })}
                            ${busyButton('✗ Từ chối', () => rejectExecDept(idsOf(group)), { look: 'btn btn-sm btn-outline-danger', title: `Từ chối tất cả đơn của ${group.department}` })}`
                          : nothing
                      }
                    </td>
                  </tr>
                  <tr>
                    <td colspan="5">${products(group.orders)}</td>
                  </tr>`,
            )}
          </tbody>
        </table>
      </div>`
    : empty('Không có đợt nào')

function renderExecOrdersTable() {
  // Read at each drawing and not at import, so the rights are those known when the table is shown.
  const { isLD, isLDKhoi, isCVP, isAdmin } = userPermissions
  return ordersTable(executiveDesk, list.data ?? [], {
    none: 'Không có đơn chờ phê duyệt',
    date: { heading: 'Ngày trình', show: (order) => showDay(order.approvals?.cvp?.routedAt) },
    editTitle: 'Chỉnh sửa số lượng',
    mayEdit: isLD || isLDKhoi || isCVP || isAdmin,
    // Needs no test for the right to write, because ordersTable draws the actions only for those
    // who have it.
    actions: ({ id }) => action('✓', 'Phê duyệt', () => execApproveSingle(id)),
  })
}

/**
 * `list.view` calls this function with the loaded orders. The batch table, the orders table and
 * the tiles are all drawn from that one list, so their figures agree.
 */
export const view = () =>
  list.view((orders) => {
    // A total that is missing or no number counts as 0, and one stored as text is converted:
    // 100000, '50000' and undefined make 150000. Without this one bad order would turn the sum
    // into NaN.
    const money = orders.reduce((sum, { total }) => sum + (Number(total) || 0), 0)
    return html`${tiles([
        { label: '⏳ Chờ phê duyệt', value: orders.length, decimals: 0 },
        { label: '💰 Giá trị', value: money, decimals: 0, unit: 'đ' },
        { label: '✅ Đã phê duyệt', value: approvedCount.problem ? null : approvedCount.data, decimals: 0 },
      ])}
      <div class="k-bar align-items-center my-2">
        ${departmentSwitch(executiveDesk)}
        ${
          hasTicks(executiveDesk)
            ? html`${busyButton('✗ Từ chối đơn đã chọn', execRejectSelected, { look: 'btn btn-outline-danger k-push' })}
              ${busyButton('✓ Phê duyệt đơn đã chọn', execApproveSelected)}`
            : nothing
        }
      </div>
      ${
        executiveDesk.byDepartment
          ? departmentsView(executiveDesk)
          : html`<div class="card mb-3">${renderExecBatchTable(routedGroups(orders))}</div>
              ${renderExecOrdersTable()}`
      }`
  })

// approveExecBatch and rejectExecBatch are neither exported nor bound to a button in the view
// above; they are handed out here under these names, so renaming them changes what callers must
// ask for.
publish({
  loadExecOrders,
  execApproveSingle,
  execApproveSelected,
  execRejectSelected,
  approveExecBatch,
  rejectExecBatch,
})

// The second level of the older approval: the chief of the office reviews all demand, and hands it up or back.
import { html, nothing } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { ask, askReason } from '#components/dialog'
import { table } from '#components/tables/plain-table'
import { empty, redraw, typed } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import type { SupplyOrder } from '#records/supplies'
import { showDay } from '#utils/dates'
import { serverTimestamp } from '#utils/db'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { countOf } from '#vpp/core/lines'
import { readOrders } from '#vpp/orders/steps'
import { myRecord } from '#vpp/page'
import { reading } from '#components/tables/reading'
import { showToast } from '#components/toast'
import { decideEach, type DecisionWrite, entry, refusal, tell } from './decide'
import { departmentsView, departmentSwitch } from './departments'
import { action, departmentFilter, hasTicks, makeDesk, ordersTable, tickedIn } from './desk'
import { exportWaitingOrders, demandOf, filterOrders } from './waiting-report'

/**
 * The scope is undefined, which stands for all departments: the chief sees the orders of the whole
 * office.
 */
export const chiefDesk = makeDesk('cvp', 'Lỗi tải đơn chờ rà soát', () => undefined)
/**
 * `chosen` is the desk's own object. departmentFilter writes into it and shown() reads it here, so
 * it must be changed and not replaced by a new one.
 */
const { level, list, chosen } = chiefDesk

/**
 * Counts the orders in the status that routing() gives them. It is a separate reading, so a
 * failure costs the tile its number and not the screen its list.
 */
const routed = reading('Lỗi tải đơn đã trình', async () => {
  const found = await readOrders([['status', '==', level.approved]])
  return found.length
})

/**
 * Handing up moves orders from the list to the count, so both are read again after a decision.
 */
export const loadCvpOrders = () => Promise.all([list.load(), routed.load()])
export const open = loadCvpOrders

// ---- decisions

const LATE = 'Lỗi trình Lãnh đạo'
const NOTE = 'Trình lên Lãnh đạo phê duyệt'
/**
 * The write that hands orders up. With a batch id the executive can later decide on the orders
 * together; without one they count as 'single' there.
 */
function routing(batchId?: string): DecisionWrite {
  const { id: routedBy, name: routedByName } = myRecord()
  // The time is left to the server and not taken from this device's clock. The cast only meets the
  // type of the entry: the value is no real Date here, so use no Date methods on it.
  const routedAt = serverTimestamp() as unknown as Date
  // Without a batch id the spread adds no `batchId` key at all, rather than one holding undefined.
  return {
    level,
    to: level.approved,
    fields: entry('cvp', { routedAt, routedBy, routedByName, ...(batchId && { batchId }) }),
    history: { action: 'routed', notes: NOTE },
    notice: { action: 'routed_to_ld' },
  }
}

/**
 * routing() is called once for the whole list, so the orders share one batch id, made from the
 * current milliseconds, such as 'BATCH_1700000000123'.
 */
const route = (ids: string[]) =>
  tell(decideEach(ids, routing(`BATCH_${Date.now()}`)), {
    done: (count) => `Đã trình ${count} đơn lên Lãnh đạo`,
    failed: LATE,
    reload: loadCvpOrders,
  })

/** All that wait, whatever the filters show. */
export async function routeToExecutive() {
  const ids = (list.data ?? []).map(({ id }) => id)
  // Tested before the question, so nobody is asked to hand up 0 orders.
  if (!ids.length) return showToast('Không có đơn để trình', 'error')
  if (await ask({ title: `Trình ${ids.length} đơn lên Lãnh đạo phê duyệt?`, yes: 'Trình' })) await route(ids)
}

async function routeSelectedToExec() {
  // Limited to the rows that the filters show: a ticked order hidden by the search is not handed
  // up, and its tick remains.
  const ids = tickedIn(chiefDesk, shown())
  if (ids.length && (await ask({ title: `Trình ${ids.length} đơn lên Lãnh đạo?`, yes: 'Trình' }))) await route(ids)
}

/**
 * Calls routing() without a batch id, since an order sent alone belongs to no batch.
 */
async function routeSingleToExec(id: string) {
  if (!(await ask({ title: 'Trình đơn này lên Lãnh đạo?', yes: 'Trình' }))) return
  const said = { done: () => 'Đã trình đơn lên Lãnh đạo', failed: LATE, reload: loadCvpOrders }
  await tell(decideEach([id], routing()), said)
}

async function rejectSelectedCvp() {
  const ids = tickedIn(chiefDesk, shown())
  // Gives 0 when nothing is ticked, so the dialog opens only if there is something to refuse, and
  // one test below stops each of the empty cases.
  const reason = ids.length && (await askReason('Nhập lý do từ chối:', { yes: 'Từ chối', danger: true }))
  if (!reason) return
  // Fixed as a constant on its own, because `write` below has no declared type that would keep
  // 'rejected' from widening to string.
  const notice = { action: 'rejected', notes: reason } as const
  const write = { level, to: level.refused, fields: entry('cvp', refusal(reason)), notice }
  await tell(decideEach(ids, write), {
    done: (count) => `Đã từ chối ${count} đơn`,
    failed: 'Lỗi từ chối đơn',
    reload: loadCvpOrders,
  })
}

/**
 * Sends the ticked orders one level back instead of ending them. The reason is required here too:
 * it goes to the order, the history and the notice.
 */
export async function returnSelectedToLddv() {
  const ids = tickedIn(chiefDesk, shown())
  const reason = ids.length && (await askReason('Nhập lý do trả lại cho LĐĐV:', { yes: 'Trả lại' }))
  if (!reason) return
  const { id: by, name: byName } = myRecord()
  // Who returned the order, when and why is kept in a field of its own, because the chief's entry
  // is set to null in the same write.
  const returnedByCvp = { at: serverTimestamp(), by, byName, reason }
  // Null is passed for the chief's and the unit head's entries, so the earlier approval does not
  // stand while the order waits again. The results are spread into one object, so `entry` must
  // give them different keys; under a shared key the second would replace the first.
  const write: DecisionWrite = {
    level,
    to: 'Chờ LĐĐV',
    fields: { ...entry('cvp', null), ...entry('unitLeader', null), returnedByCvp },
    history: { action: 'returned', notes: `Trả lại LĐĐV: ${reason}` },
    notice: { action: 'returned', notes: reason },
  }
  await tell(decideEach(ids, write), {
    done: (count) => `Đã trả lại ${count} đơn cho LĐĐV`,
    failed: 'Lỗi trả lại đơn',
    reload: loadCvpOrders,
  })
}

// ---- the screen

const search = () => typed('cvpSearch')
/**
 * Worked out anew at each call from the search box and the chosen department. The table and the
 * handlers for ticked orders both use it, so a decision covers the rows that the same filters
 * show.
 */
const shown = () => filterOrders(list.data ?? [], { department: chosen.department, search: search() }).orders

function exportCvpExcel() {
  // The same filters as in shown(), but the export also needs `scope`, which it passes on to the
  // report.
  const { orders, scope } = filterOrders(list.data ?? [], { department: chosen.department, search: search() })
  return exportWaitingOrders(orders, 'VPP_ChoRaSoat', 'CHỜ RÀ SOÁT', scope)
}

function renderCvpDemandSummary(orders: readonly SupplyOrder[]) {
  // The view passes the whole waiting list, so the summary does not shrink with the search or the
  // department filter.
  const demand = demandOf(orders)
  return html`<details class="card p-3 my-3" open>
    <summary><strong>📊 Tổng hợp nhu cầu</strong>${demand.length ? ` (${orders.length} đơn)` : ''}</summary>
    ${
      demand.length
        ? html`<div class="mt-2">
            ${table({
              columns: [
                { label: 'Sản phẩm', show: ({ name }) => name, breaks: true },
                { label: 'Số lượng', show: ({ quantity }) => quantity, number: true },
                { label: 'ĐVT', show: ({ unit }) => unit },
                { label: 'Số đơn', show: ({ lines }) => lines, number: true },
              ],
              rows: demand,
              height: '18rem',
            })}
          </div>`
        : empty('Không có dữ liệu')
    }
  </details>`
}

const renderCvpOrdersTable = () =>
  ordersTable(chiefDesk, shown(), {
    none: 'Không có đơn chờ rà soát',
    date: { heading: 'Ngày tạo', show: ({ createdAt }) => showDay(createdAt) },
    editTitle: 'Chỉnh sửa',
    // Hands up this one order whatever is ticked; the ticks play no part in it.
    actions: ({ id }) => action('📤', 'Trình LĐ', () => routeSingleToExec(id)),
  })

export const view = () =>
  list.view((orders) => {
    // Adds up the counts of the items over the orders, starting from 0 so that an empty list gives
    // 0.
    const quantity = orders.reduce((sum, { items }) => sum + countOf(items), 0)
    // The parts are evaluated from top to bottom, and the department filter must stay above the
    // table: it clears a choice that no longer occurs, and shown() reads the choice afterwards.
    // The button for handing up all needs no ticks, so it is also there on phones, where the other
    // three are left out.
    return html`${tiles([
        { label: '⏳ Chờ rà soát', value: orders.length, decimals: 0 },
        { label: '📤 Đã trình Lãnh đạo', value: routed.problem ? null : routed.data, decimals: 0 },
        { label: '📦 Tổng số lượng', value: quantity, decimals: 0 },
        { label: '🏢 Số đơn vị', value: new Set(orders.map(({ department }) => department)).size, decimals: 0 },
      ])}
      ${renderCvpDemandSummary(orders)}
      <div class="k-bar align-items-center mb-2">
        <input
          type="search"
          class="form-control"
          style="max-width:16rem"
          id="cvpSearch"
          placeholder="🔍 Mã đơn, người đăng ký…"
          aria-label="Tìm đơn"
          @input=${redraw}
        />
        ${departmentFilter(chiefDesk, 'cvpDeptFilter')} ${departmentSwitch(chiefDesk)}
        ${busyButton('⬇️ Xuất Excel', exportCvpExcel, { look: 'btn btn-outline-secondary k-push', busy: 'Đang xuất…' })}
      </div>
      ${
        me.writes && !chiefDesk.byDepartment
          ? html`<div class="k-bar mb-2">
              ${
                hasTicks(chiefDesk)
                  ? html`${busyButton('✗ Từ chối đơn đã chọn', rejectSelectedCvp, { look: 'btn btn-outline-danger' })}
                    ${busyButton('↩ Trả lại LĐĐV', returnSelectedToLddv, { look: 'btn btn-outline-secondary' })}
                    ${busyButton('📤 Trình đơn đã chọn', routeSelectedToExec, { look: 'btn btn-outline-secondary k-push' })}`
                  : nothing
              }
              ${busyButton('📤 Trình tất cả', routeToExecutive)}
            </div>`
          : nothing
      }
      ${chiefDesk.byDepartment ? departmentsView(chiefDesk) : renderCvpOrdersTable()}`
  })

// These names are what other code asks for, so they have to stay when the functions change.
publish({ loadCvpOrders, exportCvpExcel, routeToExecutive, routeSelectedToExec, routeSingleToExec })

// All orders, for the suite's administrators: to look up, and to delete for good.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { unroll } from '#components/tables/unroll'
import { SUPPLY_ORDERS, type SupplyOrder } from '#records/supplies'
import { showDay } from '#utils/dates'
import { collection, db, doc, getDocsFromServer, query, where, writeBatch } from '#utils/db'
import { publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { downloadOrderButton } from '#vpp/orders/download'
import { statusBadge } from '#vpp/orders/my-orders'
import { viewOrder } from '#vpp/orders/order-view'
import { allOrders, newestFirst } from '#vpp/orders/steps'
import { allSessions } from '#vpp/page'
import { reading } from '#components/tables/reading'
import { filterSelect } from '#components/fields/select-field'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { showToast } from '#components/toast'
import { recentSessions, sessionChoices } from '#vpp/sessions/sessions'

/**
 * The id of the session in the filter, '' for all sessions. The list and the deletion of all
 * orders both go by it, so it must be set before the list is loaded.
 */
let chosen = ''
const more = unroll()
/**
 * Ids and not orders, kept here so that the ticks survive a redraw.
 */
const ticked = new Set<string>()
const all = collection(db, SUPPLY_ORDERS)
/**
 * The orders that “delete all” works on: the whole collection when no session is chosen.
 */
const chosenOrders = () => (chosen ? query(all, where('sessionId', '==', chosen)) : all)

/**
 * The ticks are cleared only once the new orders are there. So no tick stays for an order that has
 * left the list, and a failed reading leaves the ticks as they were.
 */
const list = reading('Lỗi tải dữ liệu', async () => {
  await recentSessions()
  const orders = (await allOrders(chosen)).sort(newestFirst)
  ticked.clear()
  return orders
})
/**
 * The view refuses others by the same condition, so nothing is read that would not be shown.
 */
async function loadAdminOrders() {
  if (Permissions.isGlobalAdmin()) await list.load()
}
export const open = loadAdminOrders

/**
 * Decides whether the delete buttons are drawn, and is asked again at the start of each of the
 * three deletions.
 */
const mayDelete = () => me.isAdmin

/** The most that the store takes in one write. */
const BATCH_SIZE = 500

/** `gone` hears how many are deleted so far. */
export async function deleteOrders(ids: readonly string[], gone: (count: number) => void) {
  // 1200 ids go in batches of 500, 500 and 200, and `gone` hears 500, 1000 and 1200. A batch is
  // written whole or not at all, but the batches do not hang together: if the third fails, 1000
  // orders are already deleted. With no ids nothing is written and `gone` is not called.
  for (let from = 0; from < ids.length; from += BATCH_SIZE) {
    const batch = writeBatch(db)
    for (const id of ids.slice(from, from + BATCH_SIZE)) batch.delete(doc(db, SUPPLY_ORDERS, id))
    // Awaited one after the other, so that the number told to `gone` counts only batches that are
    // through.
    await batch.commit()
    gone(Math.min(ids.length, from + BATCH_SIZE))
  }
}

/**
 * `count` keeps the last number heard, so a failure halfway can tell how many orders went before
 * it.
 */
async function remove(ids: readonly string[], said: string) {
  let count = 0
  try {
    await deleteOrders(ids, (gone) => (count = gone))
    showToast(said, 'success')
  } catch (error) {
    console.error('[VPP]', error)
    const part = count ? ` (đã xóa ${count} đơn trước đó)` : ''
    showToast(`Lỗi xóa đơn hàng: ${reasonOf(error)}${part}`, 'error')
    // Nothing was deleted, so the list still holds and the ticks remain for another try. After a
    // partial deletion it is read again.
    if (!count) return
  }
  await loadAdminOrders()
}

const NO_WAY_BACK = 'Hành động này không thể hoàn tác!'
const sure = (title: string) => ask({ title, text: NO_WAY_BACK, yes: 'Xóa vĩnh viễn', no: 'Giữ lại', danger: true })

async function deleteOrderAdmin(id: string) {
  if (!mayDelete() || !(await sure('Bạn có chắc muốn XÓA VĨNH VIỄN đơn hàng này?'))) return
  await remove([id], 'Đã xóa đơn hàng')
}

async function deleteSelectedOrdersAdmin() {
  if (!mayDelete()) return
  // Copied before the question, as a new reading or another tick may change the set behind it. The
  // number asked about is then the number deleted.
  const ids = [...ticked]
  if (!ids.length) return showToast('Vui lòng chọn đơn hàng cần xóa', 'warning')
  if (!(await sure(`Bạn có chắc muốn XÓA VĨNH VIỄN ${ids.length} đơn hàng đã chọn?`))) return
  await remove(ids, `Đã xóa ${ids.length} đơn hàng`)
}

const WORDS = 'XOA TAT CA'

/** The very words: no other case, no blank around them. */
function askForWords() {
  // The promise is settled when the dialog closes, whatever closed it, so a dismissed dialog
  // answers false. `agreed` can become true only through the red button.
  return new Promise<boolean>((answer) => {
    let agreed = false
    openDialog({
      title: `Nhập "${WORDS}" để xác nhận xóa:`,
      guard: false,
      body: ({ element }) =>
        html`<input class="form-control" id="${element.id}-words" autocomplete="off" aria-label="Xác nhận xóa" />`,
      save: {
        label: 'Xóa tất cả',
        danger: true,
        // The comparison is stored, and void keeps its result from the dialog: with wrong words
        // `run` gives undefined and not false. The caller learns the outcome through `closed`
        // alone.
        run: ({ element }) => void (agreed = element.querySelector('input')!.value === WORDS),
      },
      closed: () => answer(agreed),
    })
  })
}

async function deleteAllOrdersAdmin() {
  if (!mayDelete()) return
  // Fixed before the two questions, together with the name put into the first, so a change of the
  // filter meanwhile cannot turn the deletion to another session.
  const from = chosenOrders()
  const session = allSessions.find(({ id }) => id === chosen)
  const of = chosen ? ` của đợt "${session?.name || 'Không tên'}"` : ''
  if (!(await sure(`Bạn có chắc muốn XÓA VĨNH VIỄN TẤT CẢ đơn hàng${of}?`))) return
  if (!(await askForWords())) return showToast('Đã hủy thao tác xóa', 'info')
  try {
    // Asked of the server after both confirmations, not taken from the drawn list. Orders that
    // came in since the list was read are therefore deleted too.
    const ids = (await getDocsFromServer(from)).docs.map(({ id }) => id)
    if (!ids.length) return showToast('Không có đơn hàng nào để xóa', 'info')
    await remove(ids, `Đã xóa ${ids.length} đơn hàng`)
  } catch (error) {
    // Reports a failed reading of the ids. Failed deletions are caught and reported inside
    // `remove`.
    console.error('[VPP]', error)
    showToast(`Lỗi xóa đơn hàng: ${reasonOf(error)}`, 'error')
  }
}

/**
 * Keeps two cases apart: a session that exists without a name is “Không tên”, one that is not
 * found in allSessions is “N/A”.
 */
function sessionOf({ sessionId }: SupplyOrder) {
  const session = allSessions.find(({ id }) => id === sessionId)
  return session ? session.name || 'Không tên' : 'N/A'
}

const tick = (id: string, on: boolean) => (on ? ticked.add(id) : ticked.delete(id))
const isTicked = ({ target }: Event) => (target as HTMLInputElement).checked

/**
 * Takes the orders because the box in the heading works on all of them: it is checked while each
 * one is ticked, and a change ticks or clears them all. Each change redraws, since the number on
 * the delete button comes from the same set.
 */
const columns = (orders: readonly SupplyOrder[]): PlainColumn<SupplyOrder>[] => [
  {
    label: html`<input
      type="checkbox"
      class="form-check-input"
      id="adminSelectAll"
      aria-label="Chọn tất cả"
      .checked=${orders.every(({ id }) => ticked.has(id))}
      @change=${(event: Event) => {
        for (const { id } of orders) tick(id, isTicked(event))
        redraw()
      }}
    />`,
    phone: 'tick',
    show: ({ id, requesterName }) =>
      html`<input
        type="checkbox"
        class="form-check-input admin-order-checkbox"
        aria-label="Chọn đơn của ${requesterName}"
        value=${id}
        .checked=${ticked.has(id)}
        @change=${(event: Event) => {
          tick(id, isTicked(event))
          redraw()
        }}
      />`,
  },
  { label: 'Người đặt', phone: 'name', show: ({ requesterName }) => requesterName || 'N/A' },
  { label: 'Đơn vị', phone: 'bare', show: ({ department }) => department || 'N/A' },
  { label: 'Đợt đăng ký', phone: 'bare', show: sessionOf },
  { label: 'Mặt hàng', number: true, show: ({ items }) => items?.length ?? 0 },
  { label: 'Trạng thái', phone: 'first', show: ({ status }) => statusBadge(status) },
  { label: 'Ngày tạo', phone: 'bare', show: ({ createdAt }) => showDay(createdAt) || 'N/A' },
  {
    label: 'Thao tác',
    end: true,
    show: (order) => [
      button('👁️', 'Xem', () => viewOrder(order.id)),
      downloadOrderButton(order),
      mayDelete() ? button('🗑️', 'Xóa', () => deleteOrderAdmin(order.id)) : nothing,
    ],
  },
]

/**
 * Stands below `columns`, which uses it, and that works because the columns are built only when
 * the view is drawn, after this constant has its value.
 */
const button = (icon: string, title: string, run: () => unknown) =>
  html`<button type="button" class="btn btn-link" title=${title} aria-label="${title} đơn" @click=${run}>
    ${icon}
  </button>`

/**
 * “Chờ” may stand anywhere in the status but only in this spelling, while “cần chỉnh sửa” must be
 * the whole status in any case. “Chờ xác nhận” counts, “chờ xác nhận” does not, and neither does
 * an order without a status.
 */
const isWaiting = ({ status = '' }: { status?: string }) =>
  status.includes('Chờ') || status.toLowerCase() === 'cần chỉnh sửa'

/**
 * The three figures are worked out from the orders of the chosen session. An order whose status is
 * neither waiting nor completed stands in the total only, so the other two need not add up to it.
 */
export function view() {
  if (!Permissions.isGlobalAdmin())
    return html`<div class="alert alert-danger" role="alert">Bạn không có quyền truy cập trang này</div>`
  return html`<div class="k-bar mb-2">
      ${filterSelect(
        'adminOrderSessionFilter',
        'Đợt đăng ký',
        choices(sessionChoices(), chosen, '-- Tất cả đợt --'),
        (value) => {
          chosen = value
          void loadAdminOrders()
        },
      )}
      ${
        mayDelete()
          ? html`${busyButton(`🗑️ Xóa đơn đã chọn (${ticked.size})`, deleteSelectedOrdersAdmin, { look: 'btn btn-outline-danger k-push', busy: 'Đang xóa…' })}
            ${busyButton('🗑️ Xóa tất cả', deleteAllOrdersAdmin, { look: 'btn btn-outline-danger', busy: 'Đang xóa…' })}`
          : nothing
      }
    </div>
    ${list.view((orders) => {
      const completed = orders.filter(({ status }) => status === 'Đã nhận' || status === 'Hoàn thành').length
      return html`${tiles([
          { label: '📋 Tổng số đơn', value: orders.length, decimals: 0, id: 'adminTotalOrders' },
          { label: '⏳ Đang chờ', value: orders.filter(isWaiting).length, decimals: 0, id: 'adminPendingOrders' },
          { label: '✅ Hoàn thành', value: completed, decimals: 0, id: 'adminCompletedOrders' },
        ])}
        <div class="card mt-3">
          ${table({
            columns: columns(orders),
            rows: orders,
            more,
            rest: 'đơn',
            none: 'Không có đơn hàng nào',
            bodyId: 'adminOrdersTable',
          })}
        </div>`
    })}`
}

publish({ loadAdminOrders, deleteOrderAdmin, deleteSelectedOrdersAdmin, deleteAllOrdersAdmin })

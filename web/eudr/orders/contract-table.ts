// The contracts and, beside them, the catalog of buyers.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { rowButton } from '#eudr/row-button'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { showConfirm } from '#components/dialog'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { shortNameList } from '#components/print/paper'
import { showToast } from '#components/toast'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import { CONTAINERS } from '#records/containers'
import { INSTRUCTIONS, type Order, ORDERS, orderStatus } from '#records/orders'
import { EudrChannels } from '#eudr/channels'
import { EudrToll } from '#eudr/toll/toll'
import { EudrAccess } from '#eudr/access'
import { containerBook } from '#eudr/containers/container-store'
import { statementBook } from '#eudr/dds/statement-store'
import { lotBook, lotStore } from '#eudr/lots/lot-store'
import { EudrPlots } from '#eudr/plots/plots'
import { showDay, thisMonth } from '#utils/dates'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { buyerCatalog, buyersView, mayKeepBuyers } from './buyers'
import { ddsOf, statementLabel, type StatementOfOrder, statementsOf } from './contract-lock'
import { orderBook, loadBuyers } from './contract-store'
import { orderForm } from './contract-form'

/**
 * Empty means every month. Otherwise it is compared as the beginning of contractDate: '2026-12'
 * keeps '2026-12-11', and a contract without a date drops out. Like panel it lives outside the
 * view, so it survives redraws and a visit to the buyers.
 */
let month = ''
let panel: 'orders' | 'buyers' = 'orders'

export async function initOrders() {
  // The lists load side by side. A failed book is only warned about, so the others still arrive
  // and the redraw below shows what there is; orders() reports a failure of the contracts
  // themselves.
  await Promise.all([
    orderBook.ensureLoaded().catch(console.warn),
    containerBook.ensureLoaded().catch(console.warn),
    loadBuyers().catch(console.warn),
    EudrPlots.ensureLoaded().catch(console.warn),
    lotBook.ensureLoaded().catch(console.warn),
    lotStore.loadBaleTypes(),
    statementBook.ensureLoaded().catch(console.warn),
  ])
  redraw()
}

/**
 * Decides only which buttons are drawn. openModal and removeOrder ask EudrAccess.guard again when
 * they run.
 */
const may = (action: string) => me.writes && EudrAccess.canAt(`orders:${action}`)

/**
 * The badge takes the partner's stored name first, then the name looked up by id, then 'GC'. An
 * origin other than 'toll', also a missing one, shows the company.
 */
interface Origin {
  origin?: string
  tollPartnerId?: string
  tollPartnerName?: string
}

/** "🤝 partner" or the company; containers and statements carry the same. */
export const originBadge = ({ origin, tollPartnerId = '', tollPartnerName }: Origin) =>
  html`<span class="badge bg-secondary-subtle text-secondary-emphasis"
    >${origin === 'toll' ? `🤝 ${tollPartnerName || EudrToll.nameOf(tollPartnerId) || 'GC'}` : '🏭 Cty'}</span
  >`

/** Deliveries and packed goods would go on without a buyer, and nobody could declare them. */
export async function servedBy(id: string): Promise<string> {
  // Reads from the server, so deliveries and containers added on another machine count too.
  const of = (name: string) => FirestoreService.getDocs(name, { where: [['orderId', '==', id]], source: 'server' })
  const [deliveries, packed] = await Promise.all([of(INSTRUCTIONS), of(CONTAINERS)])
  // Deliveries are named before containers. With nothing found the answer is '', which removeOrder
  // filters out of its question.
  const codes = [
    ...deliveries.map(({ diCode }) => `chỉ thị ${String(diCode)}`),
    ...packed.map(({ containerCode }) => `container ${String(containerCode)}`),
  ]
  return codes.length
    ? `Còn thuộc hợp đồng này: ${shortNameList(codes, 6)}. Hàng sẽ không có người mua và không khai DDS được.`
    : ''
}

/**
 * A statement blocks the deletion, while deliveries and containers only add a warning to the
 * question. The contract is deleted after the confirmation, and an error in any of these steps
 * ends in a toast.
 */
export async function removeOrder(id: string) {
  const order = orderBook.byId(id)
  if (!order || !EudrAccess.guard('orders:delete')) return
  try {
    // Asked anew: a statement may have been made on another machine.
    const found = await FirestoreService.getDocs('eudrDDS', { where: [['orderId', '==', id]], source: 'server' })
    // Statements marked with deletedAt do not count. When the server names no other, the page's
    // own book and the contract's ddsId are still consulted through ddsOf, so either source is
    // enough to block.
    const statement = (found.find(({ deletedAt }) => !deletedAt) as StatementOfOrder | undefined) ?? ddsOf(order)
    if (statement)
      return showToast(`Không xóa được: hợp đồng đã lập ${statementLabel(statement)}. Xóa DDS trước.`, 'error')
    // servedBy is awaited before the dialog opens, so its warning stands in the same question, a
    // blank line below. Without a warning the question is a single line.
    if (!(await showConfirm(['Xóa đơn hàng này?', await servedBy(id)].filter(Boolean).join('\n\n')))) return
    await FirestoreService.deleteDoc(ORDERS, id)
    showToast('Đã xóa!', 'success')
    await orderBook.refresh()
  } catch (error) {
    showToast(`Lỗi xóa: ${(error as Error).message}`, 'error')
  }
}

function nameCell(order: Order) {
  const { containerIds = [], compliance } = order
  // Holds the compliance record itself when all conditions are met, and otherwise a falsy value
  // such as false or 0. A contract with no containers therefore gets neither tick nor warning,
  // even if a compliance record is stored.
  const judged = EudrChannels.isEudr(EudrChannels.channelOf(order)) && containerIds.length && compliance
  return html`<strong>${order.orderCode}</strong> ${EudrChannels.chipOf(order)} ${originBadge(order)}
    ${
      judged
        ? compliance.ok
          ? html`<span class="text-success">✓ EUDR</span>`
          : html`<span class="text-danger" title="${compliance.badCount} lô chưa đủ điều kiện">⚠</span>`
        : nothing
    }`
}

function statementCell(order: Order) {
  if (!EudrChannels.isEudr(EudrChannels.channelOf(order)))
    return html`<span class="text-secondary" title="Kênh Thường — không cần hồ sơ giải trình EUDR">không áp dụng</span>`
  // A contract with several statements gets a line for each. With one or none in the book,
  // statementsOf falls back on ddsOf, so a statement known only from the contract itself can still
  // show before the book has loaded.
  const statements = statementsOf(order)
  if (!statements.length) return '—'
  return statements.map((one) => html`<div class="text-success">✓ ${statementLabel(one)}</div>`)
}

const below = (text: unknown) => (text ? html`<div class="text-secondary">${text}</div>` : nothing)

const columns: PlainColumn<Order>[] = [
  { label: 'Hợp đồng', long: true, show: nameCell },
  {
    label: 'Khách hàng',
    long: true,
    phone: 'bare',
    show: ({ buyerName, buyerEori }) => html`${buyerName} ${below(buyerEori && `EORI: ${buyerEori}`)}`,
  },
  { label: 'Quốc gia', phone: 'bare', show: ({ buyerCountry }) => buyerCountry },
  {
    label: 'Cấp hạng',
    phone: 'bare',
    show: ({ product, baleTypeName }) => html`${product || '—'} ${below(baleTypeName)}`,
  },
  { label: 'Số cont', number: true, show: ({ containerIds = [] }) => containerIds.length || '' },
  { label: 'Ngày HĐ', phone: 'bare', show: ({ contractDate }) => showDay(contractDate) },
  { label: 'DDS', show: statementCell },
  {
    label: 'Trạng thái',
    phone: 'first',
    // A missing status is read as pending, and one that orderStatus does not know is drawn as
    // pending too, so the cell has a label either way.
    show({ status = 'pending' }) {
      const { label, look } = orderStatus[status] ?? orderStatus.pending
      return html`<span class=${look}>${label}</span>`
    },
  },
  {
    label: '',
    end: true,
    // Permissions are asked while the row is drawn, so a change of rights shows at the next
    // redraw. The contract's code is passed along to tell the buttons of different rows apart.
    show: ({ id, orderCode }) => [
      may('edit') ? rowButton('✏️', 'Sửa', orderCode, () => orderForm.openModal(id)) : nothing,
      may('delete') ? rowButton('🗑', 'Xóa', orderCode, () => removeOrder(id)) : nothing,
    ],
  },
]
/**
 * Made once for the module and not inside orders(), which runs at each drawing and would start it
 * afresh.
 */
const more = unroll()

function orders() {
  // The failure is looked at before the skeleton, so a first load that failed offers a retry
  // instead of a placeholder. Rows that are already there stay on screen even when a later read
  // fails.
  if (orderBook.problem && !orderBook.rows.length)
    return failure('Không tải được hợp đồng.', 'Kiểm tra mạng rồi thử lại.', () => void initOrders())
  if (!orderBook.loadedAt()) return html`<div class="card">${skeleton()}</div>`
  // Both filters must agree: the month chosen here and the channel chosen in EudrChannels.
  const found = orderBook.rows.filter(
    (order) => (!month || order.contractDate?.startsWith(month)) && EudrChannels.match(order),
  )
  const channel = EudrChannels.get()
  // The sentence is put together from the filters in force. With all channels and no month it
  // reads 'Không có hợp đồng. Bấm "+ Thêm hợp đồng".', while a chosen month points to the 'Tất cả'
  // button instead, as contracts may exist in other months.
  if (!found.length)
    return html`<div class="card">
      ${empty(
        `Không có hợp đồng${channel === 'all' ? '' : ` ở kênh ${EudrChannels.profile(channel).label}`}${
          month ? ' trong tháng đã chọn (bấm "Tất cả" để xem hết)' : '. Bấm "+ Thêm hợp đồng"'
        }.`,
      )}
    </div>`
  return html`<div class="card">${table({ columns, rows: found, more, rest: 'hợp đồng', bodyId: 'ordersBody' })}</div>`
}

/**
 * The date field and both month buttons go through here, because assigning month alone would leave
 * the table as it was.
 */
const setMonth = (value: string) => {
  month = value
  redraw()
}

export function ordersView() {
  // Switching changes only the module's panel and redraws; nothing is loaded again. aria-pressed
  // tells screen readers what the active class shows by sight.
  const pick = (value: typeof panel, label: string) =>
    html`<button
      type="button"
      class=${panel === value ? 'btn btn-outline-secondary active' : 'btn btn-outline-secondary'}
      aria-pressed=${panel === value}
      @click=${() => {
        panel = value
        redraw()
      }}
    >
      ${label}
    </button>`
  // The month filter belongs to the contracts and is hidden beside the buyers. The button for
  // adding follows the panel as well, each with its own permission: may('create') for contracts,
  // mayKeepBuyers() for buyers. Opening a contract has to wait for its data, so that button can
  // show it is busy.
  return html`<div class="k-bar align-items-center mb-2">
      <div class="btn-group" role="group" aria-label="Danh sách">
        ${pick('orders', '📝 Hợp đồng')} ${pick('buyers', '👥 Khách hàng')}
      </div>
      ${
        panel === 'orders'
          ? html`${dateField({ month: true, label: 'Tháng hợp đồng', value: month, change: setMonth })}
            ${button('Tháng này', () => setMonth(thisMonth()))} ${button('Tất cả', () => setMonth(''))}`
          : nothing
      }
      <span class="k-push">
        ${
          panel === 'orders' && may('create')
            ? busyButton('+ Thêm hợp đồng', () => orderForm.openModal(), { busy: 'Đang mở…' })
            : panel === 'buyers' && mayKeepBuyers()
              ? button('+ Thêm khách hàng', () => buyerCatalog.openBuyerModal(), { look: 'btn btn-primary' })
              : nothing
        }
      </span>
    </div>
    ${panel === 'orders' ? orders() : buyersView()}`
}

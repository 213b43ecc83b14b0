// The delivery instructions of a factory and month.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { rowButton } from '#eudr/row-button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { showConfirm } from '#components/dialog'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import { type Instruction, INSTRUCTIONS, instructionStatus } from '#records/orders'
import { EudrChannels } from '#eudr/channels'
import { EudrFactories, factoryNow } from '#eudr/factories'
import { inScope } from '#eudr/scope'
import { instructionSettled } from '#eudr/settled'
import { EudrAccess } from '#eudr/access'
import { containerBook } from '#eudr/containers/container-store'
import { lotBook } from '#eudr/lots/lot-store'
import { orderBook } from '#eudr/orders/contract-store'
import { followCurrent, showDay, thisMonth } from '#utils/dates'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { showNumber } from '#utils/numbers'
import { settledNow } from '#utils/documents/settled-now'
import { instructionBook, channelOf, factoryOf } from './instruction-store'
import { deliveryForm } from './instruction-form'
import { justSaved, stillPacked } from './instruction-save'

let factory = ''
let month = thisMonth()
const follow = followCurrent(thisMonth)
let headerFactory: string | undefined

export async function initDelivery() {
  month = follow(month)
  const now = factoryNow()
  if (now !== headerFactory) factory = headerFactory = now
  await Promise.all([
    instructionBook.ensureLoaded().catch(console.warn),
    orderBook.ensureLoaded().catch(console.warn),
    lotBook.ensureLoaded().catch(console.warn),
    containerBook.ensureLoaded().catch(console.warn),
  ])
  redraw()
}

const may = (action: string) => me.writes && EudrAccess.canAt(`delivery:${action}`)

export async function removeDelivery(id: string) {
  const instruction = instructionBook.byId(id)
  if (!instruction || !EudrAccess.guard('delivery:delete', instruction.factory)) return
  try {
    const settled = await settledNow(instructionSettled, instruction)
    if (settled) return showToast(`Không xóa được: ${settled.by}. ${settled.way}`, 'warning')
    await containerBook.refresh()
    if (!(await showConfirm(['Xóa chỉ thị giao hàng này?', ...stillPacked(id)].join('\n\n')))) return
    await FirestoreService.deleteDoc(INSTRUCTIONS, id)
    showToast('Đã xóa!', 'success')
    await instructionBook.refresh()
  } catch (error) {
    showToast(`Lỗi: ${(error as Error).message}`, 'error')
  }
}

const columns: PlainColumn<Instruction>[] = [
  { label: 'Chỉ thị', show: (one) => html`<strong>${one.diCode}</strong> ${EudrChannels.chip(channelOf(one))}` },
  {
    label: 'Hợp đồng',
    long: true,
    phone: 'bare',
    show(one) {
      const order = orderBook.byId(one.orderId)
      return html`${order?.orderCode || one.orderCode || '—'}
        <div class="text-secondary">${order?.buyerName ?? one.buyerName}</div>`
    },
  },
  { label: 'Nhà máy', show: (one) => EudrFactories.shortName(factoryOf(one)) || '—' },
  { label: 'Ngày giao', phone: 'bare', show: ({ deliveryDate }) => showDay(deliveryDate) },
  {
    label: 'Cấp hạng',
    phone: 'bare',
    show: ({ product, baleWeight = 0 }) =>
      `${product ?? ''}${baleWeight && baleWeight !== 1 ? ` · ${String(baleWeight).replace('.', ',')} kg/bành` : ''}`,
  },
  {
    label: 'Khối lượng',
    number: true,
    phone: 'first',
    show: ({ tons, bales = 0, ...one }) => [
      tons ? html`<strong>${showNumber(tons)} tấn</strong>` : nothing,
      bales
        ? html`<div class="text-secondary">
            ~${showNumber(bales)} ${EudrFactories.isLatexLine(factoryOf(one)) ? 'kg' : 'bành'}
          </div>`
        : nothing,
    ],
  },
  {
    label: 'Tàu · cảng',
    long: true,
    phone: 'bare',
    show: ({ vessel, port }) => [vessel, port].filter(Boolean).join(' · '),
  },
  {
    label: 'Trạng thái',
    phone: 'bare',
    show({ status = 'new' }) {
      const { label, look } = instructionStatus[status] ?? instructionStatus.new
      return html`<span class=${look}>${label}</span>`
    },
  },
  {
    label: '',
    end: true,
    show: ({ id, diCode }) => [
      may('edit') ? rowButton('✏️', 'Sửa', diCode, () => deliveryForm.openModal(id)) : nothing,
      may('delete') ? rowButton('🗑', 'Xóa', diCode, () => removeDelivery(id)) : nothing,
    ],
  },
]
const more = unroll()

/** What still waits stands in the present month, whenever it is due: at the turn of a month all work is of another one. */
const isOfMonth = ({ deliveryDate, contractDate, status = 'new' }: Instruction) =>
  !month ||
  (deliveryDate || contractDate || '').startsWith(month) ||
  (month === thisMonth() && ['new', 'packing'].includes(status))

function instructions() {
  if (instructionBook.problem && !instructionBook.rows.length)
    return failure('Không tải được chỉ thị giao hàng.', 'Kiểm tra mạng rồi thử lại.', () => void initDelivery())
  if (!instructionBook.loadedAt()) return html`<div class="card">${skeleton()}</div>`
  const found = instructionBook.rows.filter(
    (one) =>
      inScope(one) &&
      (one.id === justSaved.id ||
        ((!factory || factoryOf(one) === factory) &&
          isOfMonth(one) &&
          EudrChannels.match({ channel: channelOf(one) }))),
  )
  if (!found.length)
    return html`<div class="card">
      ${empty(
        factory || month
          ? 'Không có chỉ thị khớp bộ lọc (bấm "Tất cả" để xem hết).'
          : 'Không có chỉ thị. Bấm "+ Thêm chỉ thị".',
      )}
    </div>`
  return html`<div class="card">${table({ columns, rows: found, more, rest: 'chỉ thị', bodyId: 'deliveryBody' })}</div>`
}

const choose = (next: { factory?: string; month?: string }) => {
  factory = next.factory ?? factory
  month = next.month ?? month
  justSaved.id = ''
  redraw()
}

export const deliveryView = () =>
  html`<div class="k-bar align-items-center mb-2">
      ${filterSelect(
        '',
        'Nhà máy giao hàng',
        choices(
          EudrFactories.all().map((value) => ({ value, label: EudrFactories.shortName(value) })),
          factory,
          '— Tất cả NM —',
        ),
        (value) => choose({ factory: value }),
      )}
      ${dateField({ month: true, label: 'Tháng giao hàng', value: month, change: (value) => choose({ month: value }) })}
      ${button('Tất cả', () => choose({ factory: '', month: '' }))}
      <span class="k-push">
        ${
          may('create')
            ? button('+ Thêm chỉ thị', () => deliveryForm.openModal(), { look: 'btn btn-primary' })
            : nothing
        }
      </span>
    </div>
    ${instructions()}`

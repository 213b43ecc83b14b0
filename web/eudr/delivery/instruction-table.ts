// The delivery instructions of a factory and month.
import { html, nothing } from 'lit-html'
import { rowButton } from '#eudr/row-button'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dateField } from '#components/date-field'
import { showConfirm } from '#components/dialog'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { filterSelect } from '#components/select-field'
import { showToast } from '#components/toast'
import { type Instruction, INSTRUCTIONS, instructionStatus } from '#records/orders'
import { EudrChannels } from '#eudr/channels'
import { EudrFactories } from '#eudr/factories'
import { inScope } from '#eudr/scope'
import { instructionSettled } from '#eudr/settled'
import { EudrAccess } from '#eudr/access'
import { book as containerBook } from '#eudr/containers/container-store'
import { book as lotBook } from '#eudr/lots/lot-store'
import { book as orderBook } from '#eudr/orders/contract-store'
import { following, showDay, thisMonth } from '#utils/dates'
import { FirestoreService } from '#utils/firestore-service'
import { modules } from '#utils/modules'
import { showNumber } from '#utils/numbers'
import { settledNow } from '#utils/settled-now'
import { whenSaved } from '#utils/when-saved'
import { book, channelOf, factoryOf } from './instruction-store'
import { deliveryForm } from './instruction-form'

let factory = ''
let month = thisMonth()
const follow = following(thisMonth)
let headerFactory: string | undefined

export async function initDelivery() {
  month = follow(month)
  const now = modules.getEudrFactory?.() ?? ''
  if (now !== headerFactory) factory = headerFactory = now
  await Promise.all([
    book.ensureLoaded().catch(console.warn),
    orderBook.ensureLoaded().catch(console.warn),
    lotBook.ensureLoaded().catch(console.warn),
    containerBook.ensureLoaded().catch(console.warn),
  ])
  redraw()
}

const may = (action: string) => !modules.__RO_ACTIVE__ && EudrAccess.canAt(`delivery:${action}`)

export async function removeDelivery(id: string) {
  const instruction = book.byId(id)
  if (!instruction || !EudrAccess.guard('delivery:delete', instruction.factory)) return
  try {
    const settled = await settledNow(instructionSettled, instruction)
    if (settled) return showToast(`Không xóa được: ${settled.by}.`, 'warning')
    if (!(await showConfirm('Xóa chỉ thị giao hàng này?'))) return
    const sent = await whenSaved(FirestoreService.deleteDoc(INSTRUCTIONS, id))
    showToast(sent ? 'Đã xóa!' : 'Sẽ xóa khi có mạng', sent ? 'success' : 'info')
    if (sent) await book.refresh()
  } catch (error) {
    showToast(`Lỗi: ${(error as Error).message}`, 'error')
  }
}

const row = (one: Instruction) => {
  const order = orderBook.byId(one.orderId)
  const home = factoryOf(one)
  const { label, look } = instructionStatus[one.status ?? 'new'] ?? instructionStatus.new
  const { baleWeight = 0, tons, bales = 0 } = one
  return html`<tr>
    <td><strong>${one.diCode}</strong> ${EudrChannels.chip(channelOf(one))}</td>
    <td class="k-wrap">
      ${order?.orderCode || one.orderCode || '—'}
      <div class="text-secondary">${order?.buyerName ?? one.buyerName}</div>
    </td>
    <td>${home ? EudrFactories.shortName(home) : '—'}</td>
    <td>${showDay(one.deliveryDate)}</td>
    <td>${one.product}${baleWeight && baleWeight !== 1 ? ` · ${String(baleWeight).replace('.', ',')} kg/bành` : ''}</td>
    <td class="k-num">
      ${tons ? html`<strong>${showNumber(tons)} tấn</strong>` : nothing}
      ${
        bales
          ? html`<div class="text-secondary">
              ~${showNumber(bales)} ${EudrFactories.isLatexLine(home) ? 'kg' : 'bành'}
            </div>`
          : nothing
      }
    </td>
    <td class="k-wrap">${[one.vessel, one.port].filter(Boolean).join(' · ')}</td>
    <td><span class=${look}>${label}</span></td>
    <td>
      ${may('edit') ? rowButton('✏️', 'Sửa', one.diCode, () => deliveryForm.openModal(one.id)) : nothing}${
        may('delete') ? rowButton('🗑', 'Xóa', one.diCode, () => removeDelivery(one.id)) : nothing
      }
    </td>
  </tr>`
}

function table() {
  if (book.problem && !book.rows.length)
    return failure('Không tải được chỉ thị giao hàng.', 'Kiểm tra mạng rồi thử lại.', () => void initDelivery())
  if (!book.loadedAt()) return html`<div class="card">${skeleton()}</div>`
  const found = book.rows.filter(
    (one) =>
      inScope(one) &&
      (!factory || factoryOf(one) === factory) &&
      (!month || (one.deliveryDate || one.contractDate || '').startsWith(month)) &&
      EudrChannels.match({ channel: channelOf(one) }),
  )
  if (!found.length)
    return html`<div class="card">
      ${empty(
        factory || month
          ? 'Không có chỉ thị khớp bộ lọc (bấm "Tất cả" để xem hết).'
          : 'Không có chỉ thị. Bấm "+ Thêm chỉ thị".',
      )}
    </div>`
  const heads = [
    'Chỉ thị',
    'Hợp đồng',
    'Nhà máy',
    'Ngày giao',
    'Cấp hạng',
    'Khối lượng',
    'Tàu · cảng',
    'Trạng thái',
    '',
  ]
  return html`<div class="card k-scroll">
    <table class="table table-hover k-table">
      <thead>
        <tr>
          ${heads.map((head) => html`<th class=${head === 'Khối lượng' ? 'k-num' : ''}>${head}</th>`)}
        </tr>
      </thead>
      <tbody id="deliveryBody">
        ${repeat(found, ({ id }) => id, row)}
      </tbody>
    </table>
  </div>`
}

const choose = (next: { factory?: string; month?: string }) => {
  factory = next.factory ?? factory
  month = next.month ?? month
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
      <button type="button" class="btn btn-outline-secondary" @click=${() => choose({ factory: '', month: '' })}>
        Tất cả
      </button>
      <span class="k-push">
        ${
          may('create')
            ? html`<button type="button" class="btn btn-primary" @click=${() => deliveryForm.openModal()}>
                + Thêm chỉ thị
              </button>`
            : nothing
        }
      </span>
    </div>
    ${table()}`

// The list of delivery instructions.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { ask, askOnce, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { failure, valueOf } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { SHIPPING_ORDER_FIELDS, type ShippingOrder } from '#records/quality-shipping'
import { lotNames } from '#chatluong/terms/core/lot-identity'
import { showDay, today } from '#utils/dates'
import { showNumber } from '#utils/numbers'
import { openShippingOrderModal } from './shipping-order-form'
import { sameNumber } from '#chatluong/shipping/core/certificate-book'
import { hasFailedLots, nextStatus, offCertificate, statusOf, wayOut } from '#chatluong/shipping/core/order-status'
import { packedOtherwise } from './shipping-lots'
import { issueCertificate, moveOrderOn, orders, removeOrder, orderStatuses } from './shipping-store'

/**
 * Lives outside the view, so search text and status outlast each redraw of the list.
 */
const filter = { text: '', status: '' }

/**
 * The text may occur in the number or the customer, in upper or lower case; an empty text matches
 * every order. Status is compared through statusOf, the same value that the row shows, not the raw
 * field.
 */
const matches = (one: ShippingOrder) => {
  const text = filter.text.toLowerCase()
  const found = [one.orderNo, one.customer].some((value) => (value ?? '').toLowerCase().includes(text))
  return found && (!filter.status || statusOf(one) === filter.status)
}

/**
 * Draws the filters and the table from the orders in the store. When no row is left to show, the
 * table's message depends on whether the orders were read, failed to load or are still on their
 * way.
 */
export function ordersView() {
  const may = me.writes
  // Rows are numbered after filtering, so STT is the place in the shown list and not a lasting
  // number of the order.
  const shown = orders.rows.filter(matches)
  return html`<div class="k-bar align-items-center mb-2">
      ${filterSearch('', 'Tìm', 'Số CTGH, khách hàng', undefined, (value) => (filter.text = value))}
      ${filterSelect(
        '',
        'Trạng thái',
        choices(
          Object.entries(orderStatuses).map(([key, { label }]) => ({ value: key, label })),
          filter.status,
          'Mọi trạng thái',
        ),
        (value) => (filter.status = value),
      )}
      ${
        may
          ? button('+ Chỉ thị giao hàng', () => openShippingOrderModal(), { look: 'btn btn-primary k-push' })
          : nothing
      }
    </div>
    ${
      orders.problem
        ? failure('Lỗi tải dữ liệu xuất hàng.', 'Kiểm tra mạng rồi thử lại.', () => void orders.load())
        : nothing
    }
    <div class="card k-scroll">
      <table class="table table-hover k-table k-stack mb-0">
        <thead>
          <tr>
            <th class="k-num">STT</th>
            <th>Số CTGH</th>
            <th>Ngày</th>
            <th>Khách hàng</th>
            <th>Sản phẩm</th>
            <th>Hạng</th>
            <th class="k-num">Số lượng (tấn)</th>
            <th>Loại</th>
            <th>Trạng thái</th>
            <th></th>
          </tr>
        </thead>
        <tbody>
          ${
            shown.length
              ? shown.map((one, at) => row(one, at, may))
              : html`<tr>
                  <td colspan="10" class="text-center text-secondary">
                    ${orders.fresh ? 'Chưa có chỉ thị giao hàng' : orders.problem ? 'Chưa đọc được' : 'Đang tải…'}
                  </td>
                </tr>`
          }
        </tbody>
      </table>
    </div>`
}

/**
 * One order with the actions that its status allows. A certificate can be issued only while the
 * order is pending and wants one, and an order with failed lots gets no button to move on.
 */
function row(one: ShippingOrder, at: number, may: boolean) {
  const status = statusOf(one)
  const next = nextStatus(one)
  // The button shows only a sign, so its name goes into the title, and the order number joins it
  // in the label for screen readers to tell the rows apart.
  const action = (sign: string, name: string, run: () => unknown, look = '') =>
    html`<button
      type="button"
      class="btn btn-link p-1 ${look}"
      title=${name}
      aria-label="${name} ${one.orderNo}"
      @click=${run}
    >
      ${sign}
    </button>`
  // A quantity of 0 stays blank, and an unknown shippingType is shown as stored. Whoever may write
  // can delete a pending order; after that the button is left to admins.
  return html`<tr>
    <td class="k-num k-off">${at + 1}</td>
    <td style="flex-basis:100%"><b>${one.orderNo}</b></td>
    <td>${showDay(one.orderDate)}</td>
    <td class="k-wrap">${one.customer}</td>
    <td>${one.productType}</td>
    <td>${one.grade}</td>
    <td class="k-num" data-label="Tấn">${one.quantity ? showNumber(one.quantity) : ''}</td>
    <td>${{ withCert: 'Có CC', noCert: 'Không CC' }[one.shippingType] ?? one.shippingType}</td>
    <td class="k-wrap">
      <span class=${orderStatuses[status].look}>${orderStatuses[status].label}</span>
      ${offCertificate(one).map((text) => html`<small class="d-block text-danger">⚠ ${text}</small>`)}
      ${wayOut(one) && html`<small class="d-block">${wayOut(one)}</small>`}
    </td>
    <td class="text-nowrap k-acts">
      ${
        may
          ? html`${action('✏️', 'Sửa', () => openShippingOrderModal(one.id))}
            ${
              status === 'pending' && one.shippingType === 'withCert'
                ? action('📄', 'Cấp CC', () => openIssueCertModal(one))
                : nothing
            }
            ${
              status === 'pending'
                ? action('🗑️', 'Xóa', () => remove(one))
                : me.isAdmin
                  ? action('🗑️', 'Xóa (Admin - bỏ qua trạng thái)', () => remove(one), 'text-danger')
                  : nothing
            }
            ${next && !hasFailedLots(one) ? action('▶', 'Chuyển trạng thái', () => advance(one, next)) : nothing}`
          : nothing
      }
    </td>
  </tr>`
}

/**
 * Moves an order to its next status after one question that lists what does not agree. The faults
 * inform but do not block: the user may still confirm.
 */
async function advance(one: ShippingOrder, next: NonNullable<ReturnType<typeof nextStatus>>) {
  // Copied before the first await, so moveOrderOn gets the order as it was at the click, even if
  // the row changes while the question is open.
  const shown = { ...one }
  const title = `Chuyển trạng thái sang "${orderStatuses[next].done}"?`
  // The comparison with the containers lies inside the try too: if it cannot be read, the order is
  // not moved and the error is shown.
  try {
    const packed = await packedOtherwise(one)
    // Texts of offCertificate get their full stop here, while those of packedOtherwise already end
    // with one.
    const faults = [...offCertificate(one).map((fault) => `${fault}.`), ...packed].map((fault) => `⚠️ ${fault}`)
    // Drops wayOut when it has nothing to say, so that no blank line appears in the question.
    const text = [`CTGH ${one.orderNo} — ${one.customer}`, ...faults, wayOut(one)].filter(Boolean)
    if (!(await ask({ title, text: text.join('\n'), yes: 'Chuyển' }))) return
    await moveOrderOn(one.id, next, shown)
    showToast('Đã cập nhật trạng thái', 'success')
  } catch (error) {
    showToast(`Lỗi cập nhật: ${reasonOf(error)}`, 'error')
  }
}

/**
 * A pending order takes one confirmation; any other takes an admin and two, because its
 * certificates go with it.
 */
async function remove(one: ShippingOrder) {
  const status = statusOf(one)
  // Shared by all three questions, so that each has the same wording for keeping the order and the
  // same danger look.
  const danger = { no: 'Giữ lại', danger: true }
  if (status === 'pending') {
    if (!(await ask({ title: 'Xác nhận xóa chỉ thị giao hàng này?', text: one.orderNo, yes: 'Xóa', ...danger }))) return
  } else {
    // The row offers this button to others only for pending orders; this check goes by the status
    // at the click and holds however the function is called.
    if (!me.isAdmin) return showToast('Chỉ admin mới được xóa', 'error')
    const text = 'CTGH này đã qua trạng thái pending (có thể đã cấp CC/ký/giao). Xóa sẽ ảnh hưởng dữ liệu liên quan.'
    if (!(await ask({ title: `⚠️ Xóa CTGH ${one.orderNo} (${status})?`, text, yes: 'Tiếp tục', ...danger }))) return
    const again = `Xác nhận lần 2: Bạn thực sự muốn xóa CTGH ${one.orderNo} + các chứng chỉ liên quan?`
    if (!(await ask({ title: again, yes: 'Xóa', ...danger }))) return
  }
  try {
    // The number of certificates removed along with the order; the message mentions them only if
    // it is not 0.
    const count = await removeOrder(one)
    showToast(
      `Đã xóa CTGH${status === 'pending' ? '' : ' (admin)'}${count ? ` + ${count} chứng chỉ` : ''}. Khôi phục ở Thùng rác.`,
      'info',
    )
  } catch (error) {
    showToast(`Lỗi xóa: ${reasonOf(error)}`, 'error')
  }
}

/**
 * Asks for the certificate's data and issues it. The entries gather in typed, and the order itself
 * is not changed here.
 */
function openIssueCertModal(one: ShippingOrder) {
  // The facts, the date check, the container check and issueCertificate all use this one copy, so
  // what is checked is what the user was shown.
  const order = { ...one }
  // The contract of the order is the first value of contractRef. That field and lotNM are shown
  // only for latex, but typed is passed on whole for other goods too.
  const typed = { certNo: '', certDate: today(), certRecipient: '', contractRef: order.contract || '', lotNM: '' }
  const latex = order.productType === 'Latex'
  // Only the starting value is bound, and the trimmed text goes to typed. Binding the trimmed
  // value itself could take away a space while the user is still typing the next word.
  const text = (field: keyof typeof typed, label: string) =>
    html`<div class="col-sm-6">
      <label class="form-label" for="cc-${field}">${label}</label>
      <input
        class="form-control"
        id="cc-${field}"
        .defaultValue=${typed[field]}
        @input=${(event: Event) => (typed[field] = valueOf(event).trim())}
      />
    </div>`
  // An order without a grade shows its product instead, and a missing quantity shows as 0.
  const facts = () => [
    ['Số CTGH', order.orderNo],
    ['Khách hàng', order.customer],
    ['Sản phẩm', `${order.grade || order.productType} - ${showNumber(order.quantity || 0)} tấn`],
    ['Lô hàng', lotNames(order.selectedLots).join(', ')],
  ]
  openDialog({
    id: 'issueCertModal',
    title: 'Cấp chứng chỉ chất lượng',
    body: () =>
      html`<dl class="k-facts mb-3">
          ${facts().map(
            ([name, shown]) =>
              html`<dt>${name}:</dt>
                <dd>${shown}</dd>`,
          )}
        </dl>
        <div class="row g-3">
          ${text('certNo', 'Số chứng chỉ')}
          <div class="col-sm-6">
            <label class="form-label k-req" for="cc-certDate">Ngày cấp</label>
            ${dateField({ id: 'cc-certDate', value: typed.certDate, change: (day) => (typed.certDate = day), ...bounds(SHIPPING_ORDER_FIELDS, 'certDate') })}
          </div>
          ${text('certRecipient', 'Người nhận chứng chỉ')}
          ${latex ? html`${text('contractRef', 'Chứng từ CTGH-HĐ')} ${text('lotNM', 'Số lô nhà máy')}` : nothing}
        </div>`,
    save: {
      label: '📄 Cấp chứng chỉ',
      async run(dialog) {
        // The date is the only entry that is required; an empty certificate number does not stop
        // the issue here.
        if (!typed.certDate) {
          showToast('Vui lòng chọn ngày cấp', 'warning')
          return false
        }
        const { certDate } = typed
        // Days are compared as text, which is right only while both are written year first with
        // padded month and day.
        const early = certDate < order.orderDate && `trước ngày chỉ thị (${showDay(order.orderDate)})`
        // One reason at most: if the order itself is dated ahead, a day before it and after today
        // is reported as before the order.
        const when = early || (certDate > today() && 'sau hôm nay')
        // Collects the date, a number that is already in use and differences from the containers
        // or export slips, so that the user answers them together. sameNumber may find nothing,
        // hence the filter.
        const doubts = [
          ...(when ? [`Ngày cấp ${showDay(certDate)} là ${when}.`] : []),
          ...[sameNumber(orders.rows, order.productType, typed.certNo, certDate)].filter(Boolean),
          ...(await packedOtherwise(order)),
        ]
        // Declining ends here with false, before anything has been issued.
        if (!(await askOnce(doubts, dialog))) return false
        // The error is thrown again with its reason, so the success message below appears only
        // after the certificate was issued.
        await issueCertificate(order.id, typed, order).catch((error: unknown) => {
          throw new Error(`Lỗi cấp chứng chỉ: ${reasonOf(error)}`)
        })
        showToast('Đã cấp chứng chỉ thành công', 'success')
      },
    },
  })
}

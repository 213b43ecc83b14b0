// The catalog of buyers.
import { html, nothing } from 'lit-html'
import { showConfirm } from '#components/dialog'
import { ModalForm } from '#components/forms/modal-form'
import { empty, failure } from '#components/screens'
import { showToast } from '#components/toast'
import { type Buyer, BUYERS } from '#records/orders'
import { EudrAccess } from '#eudr/access'
import { FirestoreService } from '#utils/documents/firestore-service'
import { me } from '#utils/me'
import { modules } from '#utils/modules'
import { areBuyersRead, buyers, loadBuyers } from './contract-store'

/**
 * Both are needed: the general right to write and the right to edit orders. It decides whether the
 * table shows its buttons and whether a removal may go ahead.
 */
export const mayKeepBuyers = () => me.writes && EudrAccess.canAt('orders:edit')

/**
 * The name 'buyer' is also what `saveBuyer` relies on when it looks for `#buyer_overlay`; change
 * them together.
 */
const form = ModalForm.create<Buyer>('buyer', {
  titleConfig: { create: 'Thêm khách hàng', edit: 'Sửa khách hàng' },
  fields: [
    { key: 'name', label: 'Tên khách hàng', required: true, full: true },
    { key: 'country', label: 'Quốc gia' },
    { key: 'eori', label: 'Số EORI' },
    { key: 'address', label: 'Địa chỉ', full: true },
    { key: 'port', label: 'Cảng đến' },
  ],
  missing: 'Nhập tên khách hàng',
  // Without an `id` a new buyer is created, with one the existing buyer is updated. A failed write
  // leaves this method as a rejection, before the success message and the reload.
  async onSave(typed, id, shown) {
    // Every field becomes trimmed text, and null or undefined becomes an empty string.
    const data: Record<string, unknown> = Object.fromEntries(
      Object.entries(typed).map(([key, value]) => [key, String(value ?? '').trim()]),
    )
    // A partner's buyers carry its id, on new and on edited ones alike. Others write an empty id
    // on a new buyer only; on an edit the field is left out, so that the change does not name a
    // different owner.
    if (modules.eudrIsPartner) data.tollPartnerId = modules.eudrPartnerId
    else if (!id) data.tollPartnerId = ''
    if (id) await FirestoreService.updateDoc(BUYERS, id, data, { ...shown })
    else await FirestoreService.createDoc(BUYERS, data)
    showToast('Đã lưu khách hàng!', 'success')
    // The buyer is already stored here, so a failed reload is only logged and does not make the
    // save look failed.
    await loadBuyers(true).catch(console.warn)
  },
})

async function removeBuyer(id: string) {
  // The right is checked first, so that nobody is asked to confirm what they may not do.
  if (!mayKeepBuyers() || !(await showConfirm('Xóa khách hàng này khỏi danh mục?'))) return
  try {
    await FirestoreService.deleteDoc(BUYERS, id)
    showToast('Đã xóa!', 'success')
    await loadBuyers(true)
  } catch (error) {
    showToast(`Lỗi xóa: ${(error as Error).message}`, 'error')
  }
}

export const buyerCatalog = {
  // Without an id, or with one that is not in the list, `find` gives undefined and the form opens
  // without a buyer.
  openBuyerModal: (id?: string) => form.open(buyers.find((buyer) => buyer.id === id)),
  // `requestSubmit` runs the form's validation and submit handler, which a plain `submit()` would
  // bypass. Nothing happens while the form is closed.
  saveBuyer: () => document.querySelector<HTMLFormElement>('#buyer_overlay form')?.requestSubmit(),
  removeBuyer,
}

/**
 * An empty list has two meanings, told apart by `areBuyersRead`: the catalog was read and holds
 * nobody, or it could not be read, and then a retry is offered. Rows that are there are shown in
 * either case. A buyer without EORI gets no `data-label`, because `nothing` makes lit-html drop
 * the attribute.
 */
export const buyersView = () =>
  html`<div class="card">
    ${
      buyers.length
        ? html`<div class="k-scroll">
            <table class="table table-hover k-table k-stack k-led">
              <thead>
                <tr>
                  ${['Khách hàng', 'Quốc gia', 'EORI', 'Địa chỉ · cảng', ''].map((head) => html`<th>${head}</th>`)}
                </tr>
              </thead>
              <tbody id="buyersBody">
                ${buyers.map(
                  ({ id, name, country, eori, address, port }) =>
                    html`<tr>
                      <td><strong>${name}</strong></td>
                      <td class="k-lead">${country}</td>
                      <td data-label=${eori ? 'EORI' : nothing}>${eori}</td>
                      <td class="k-wrap">${[address, port].filter(Boolean).join(' · ')}</td>
                      <td class="text-end no-print">
                        ${
                          mayKeepBuyers()
                            ? html`<button
                                  type="button"
                                  class="btn btn-link"
                                  title="Sửa"
                                  aria-label="Sửa ${name}"
                                  @click=${() => buyerCatalog.openBuyerModal(id)}
                                >
                                  ✏️
                                </button>
                                <button
                                  type="button"
                                  class="btn btn-link"
                                  title="Xóa"
                                  aria-label="Xóa ${name}"
                                  @click=${() => removeBuyer(id)}
                                >
                                  🗑
                                </button>`
                            : nothing
                        }
                      </td>
                    </tr>`,
                )}
              </tbody>
            </table>
          </div>`
        : areBuyersRead()
          ? empty('Chưa có khách hàng. Bấm "+ Thêm khách hàng".')
          : failure('Chưa tải được danh mục khách hàng.', 'Kiểm tra mạng rồi thử lại.', () => {
              loadBuyers(true).catch(console.warn)
            })
    }
  </div>`

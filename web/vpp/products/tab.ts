// The tab of the catalogue, for who keeps it.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { lbOpen } from '#components/pictures/lightbox'
import { table } from '#components/tables/plain-table'
import { empty, failure, skeleton } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { unroll } from '#components/tables/unroll'
import { safeUrl } from '#utils/html'
import { me } from '#utils/me'
import { openImportExcelModal } from './import'
import { openProductModal } from './product-form'
import { adminProducts, adminRead, deleteProduct, loadAdminProducts } from './products'

/**
 * Reads with the last term, so coming back to the tab, or trying again after a failure, keeps the
 * search.
 */
export const open = () => loadAdminProducts(adminRead.term)

const more = unroll()
let waiting: ReturnType<typeof setTimeout> | undefined
/**
 * Waits until 250 ms have passed without a further change, since loadAdminProducts fetches the
 * whole collection and filters it afterwards. “b”, “bú”, “bút” typed quickly cost one reading. The
 * term is put in lower case here because the loader expects it so.
 */
function search(value: string) {
  clearTimeout(waiting)
  const term = value.trim().toLowerCase()
  waiting = setTimeout(() => void loadAdminProducts(term), 250)
}

/**
 * The button carries the product's name as its label, so the small picture inside has an empty alt
 * and is not read out twice.
 */
const picture = (name: string, imageUrl?: string) =>
  imageUrl
    ? html`<button
        type="button"
        class="btn btn-link p-0"
        aria-label="Xem ảnh ${name}"
        @click=${() => lbOpen(safeUrl(imageUrl), name)}
      >
        <img src=${safeUrl(imageUrl)} alt="" width="40" height="40" loading="lazy" style="object-fit:cover" />
      </button>`
    : html`<span class="fs-4" aria-hidden="true">📦</span>`

/**
 * “loading” is the state before the first reading only: the loader later sets “ready” or “failed”,
 * so during a new search the former rows stay. After a failure the message takes the place of the
 * rows, though adminProducts still holds them.
 */
const list = () => {
  if (adminRead.state === 'loading') return skeleton()
  if (adminRead.state === 'failed')
    return html`<div class="card-body">
      ${failure('Lỗi tải dữ liệu', 'Kiểm tra mạng rồi thử lại.', () => void open())}
    </div>`
  // Reached also when the search term leaves no product.
  if (!adminProducts.length) return empty('Chưa có sản phẩm nào', nothing, '📦')
  return table({
    columns: [
      {
        label: 'Tên sản phẩm',
        show: ({ name, imageUrl }) =>
          html`<span class="d-inline-flex align-items-center gap-2 text-wrap"
            >${picture(name, imageUrl)}<strong>${name}</strong></span
          >`,
      },
      { label: 'Đơn vị', show: ({ unit }) => unit || '-' },
      { label: 'Nhóm', show: ({ category }) => category || '-' },
      { label: 'Trạng thái', show: ({ status }) => (status === 'active' ? '✅ Hoạt động' : '⏸️ Tạm ngưng') },
      {
        label: 'Thao tác',
        // The id comes from a row of adminProducts, the same array in which openProductModal and
        // deleteProduct look it up.
        show: ({ id, name }) =>
          me.writes
            ? html`<button
                  type="button"
                  class="btn btn-link"
                  title="Sửa sản phẩm"
                  aria-label="Sửa ${name}"
                  @click=${() => openProductModal(id)}
                >
                  ✏️
                </button>
                <button
                  type="button"
                  class="btn btn-link"
                  title="Xóa sản phẩm"
                  aria-label="Xóa ${name}"
                  @click=${() => deleteProduct(id)}
                >
                  🗑
                </button>`
            : nothing,
        end: true,
      },
    ],
    rows: adminProducts,
    more,
    rest: 'sản phẩm',
    stack: true,
  })
}

/**
 * The add button calls openProductModal through a function without arguments: a click event passed
 * on would be taken for an id, and nothing would open.
 */
export const view = () =>
  html`<div class="k-bar mb-2">
      ${filterSearch('adminProductSearch', 'Tìm sản phẩm', 'Tìm tên, mã, nhóm…', undefined, search)}
      ${
        me.writes
          ? html`${button('📥 Nhập từ Excel', openImportExcelModal, { look: 'btn btn-outline-secondary k-push' })}
            ${button('+ Thêm sản phẩm', () => openProductModal(), { look: 'btn btn-primary' })}`
          : nothing
      }
    </div>
    <div class="card">${list()}</div>`

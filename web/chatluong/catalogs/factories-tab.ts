// The factories, as the organisation catalogs have them.
import { html } from 'lit-html'
import { table } from '#components/tables/plain-table'
import { failure, skeleton } from '#components/screens'
import { factories } from '#chatluong/frame/page'
import { loadFactories, stateOf } from '#chatluong/frame/organisation'

/**
 * Shows the factories in a table that can't be edited here, with a text for the empty table that
 * depends on how loading went. stateOf picks one of these three functions, and it runs only when
 * the table is drawn; after a failure the retry button loads again.
 */
const none = {
  awaited: () => skeleton(),
  failed: () => failure('Không tải được danh mục nhà máy.', 'Kiểm tra mạng rồi thử lại.', () => void loadFactories()),
  read: () => 'Chưa có nhà máy nào. Thêm nhà máy trong App Nhân Sự (categoryDepartments) với mã bắt đầu NM.',
}

/**
 * Reads the shared factories array and loads nothing itself. Only an explicit false in active
 * counts as stopped, so a factory without that field shows as working.
 */
export const view = () =>
  html`<div class="card">
    ${table({
      columns: [
        { label: 'Mã', show: ({ code }) => html`<b>${code}</b>` },
        { label: 'Tên nhà máy', show: ({ name }) => name, phone: 'bare' },
        { label: 'Mô tả', show: ({ description }) => description, long: true, phone: 'bare' },
        { label: 'Phụ trách', show: ({ manager }) => manager },
        { label: 'Điện thoại', show: ({ phone }) => phone },
        {
          label: 'Trạng thái',
          phone: 'first',
          show: ({ active }) =>
            active === false ? html`<span class="k-st">Ngừng</span>` : html`<span class="k-st ok">Hoạt động</span>`,
        },
      ],
      rows: factories,
      none: none[stateOf(factories)](),
    })}
  </div>`
/**
 * Fills the array that view draws from.
 */
export const open = loadFactories

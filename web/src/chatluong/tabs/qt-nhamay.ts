// The factories, as the organisation catalogs have them.
import { html } from 'lit-html'
import { failure } from '#components/screens'
import { factories } from '#src/chatluong/frame/page'
import { areFactoriesUnread, loadFactories } from '#src/chatluong/frame/organisation'

/**
 * Stands for an empty catalog only. When `areFactoriesUnread` says that the list could not be
 * read, `unread` takes its place, so that nobody is told to add factories that merely failed to
 * load.
 */
const none = 'Chưa có nhà máy nào. Thêm nhà máy trong App Nhân Sự (categoryDepartments) với mã bắt đầu NM.'
/**
 * The retry is the same `loadFactories` that `open` runs; its promise is dropped, as nothing here
 * waits for it.
 */
const unread = () =>
  failure('Không tải được danh mục nhà máy.', 'Kiểm tra mạng rồi thử lại.', () => void loadFactories())

/**
 * Reads the shared `factories` at each draw and keeps no copy. Only an `active` of exactly false
 * shows as stopped: a record without that field counts as working. The row for an empty list spans
 * six columns, as many as there are headings.
 */
export const view = () =>
  html`<div class="card">
    <div class="k-scroll">
      <table class="table table-hover k-table">
        <thead>
          <tr>
            <th>Mã</th>
            <th>Tên nhà máy</th>
            <th>Mô tả</th>
            <th>Phụ trách</th>
            <th>Điện thoại</th>
            <th>Trạng thái</th>
          </tr>
        </thead>
        <tbody>
          ${
            factories.length
              ? factories.map(
                  ({ code, name, description, manager, phone, active }) =>
                    html`<tr>
                      <td><b>${code}</b></td>
                      <td>${name}</td>
                      <td class="k-wrap">${description}</td>
                      <td>${manager}</td>
                      <td>${phone}</td>
                      <td>
                        ${
                          active === false
                            ? html`<span class="k-st">Ngừng</span>`
                            : html`<span class="k-st ok">Hoạt động</span>`
                        }
                      </td>
                    </tr>`,
                )
              : html`<tr>
                  <td colspan="6" class="text-wrap">${areFactoriesUnread() ? unread() : none}</td>
                </tr>`
          }
        </tbody>
      </table>
    </div>
  </div>`
export const open = loadFactories

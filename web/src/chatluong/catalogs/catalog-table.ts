// A catalog of the laboratory as its administrators see it: a table with a form behind it.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { showConfirm } from '#components/dialog'
import { showToast } from '#components/toast'
import type { LabList, LabRow } from '#src/chatluong/frame/lists'
import { _isAdminUser } from '#src/chatluong/frame/rights'
import { modules } from '#utils/modules'

/**
 * What a catalog supplies to be shown and edited. `catalogTable` reads the rows at each drawing
 * and hands the clicked one back to `open` or to the list's `remove`.
 */
export interface CatalogTable<Row extends LabRow> {
  title: string
  list: LabList<Row>
  /** `long`: texts that run over several lines. */
  columns: readonly { label: string; show: (row: Row) => unknown; number?: boolean; long?: boolean }[]
  /** "Thêm loại bành". */
  add: string
  /**
   * Called without a row by the add button and with the row by the pencil, so the form can tell a
   * new entry from an existing one.
   */
  open: (row?: Row) => unknown
  /** "Xóa loại bành này?" */
  removing: string
  /**
   * Stands in the table when there are no rows, unless the list has a problem and is not fresh:
   * then the table says that loading failed.
   */
  empty: string
  /**
   * Names the row in the labels of its buttons and goes with the id to `list.remove`.
   */
  nameOf: (row: Row) => string | undefined
}

/**
 * A function and not a constant, because read-only mode can change while the page is open; that
 * mode outweighs being an administrator.
 */
export const mayKeep = () => _isAdminUser() && !modules.__RO_ACTIVE__

/** Settings that are edited where they stand: an auditor reads them, without the controls that write. */
export const inPlace = (view: unknown) =>
  modules.__RO_ACTIVE__ ? html`<fieldset class="k-look" disabled>${view}</fieldset>` : view

/**
 * Asks first and then leaves the deletion to the list; the table itself is not touched here. A
 * failure is caught and shown, so the click leaves no unhandled rejection.
 */
async function remove<Row extends LabRow>({ list, removing, nameOf }: CatalogTable<Row>, row: Row) {
  if (!(await showConfirm(removing))) return
  await list.remove(row.id, nameOf(row)).catch((error: Error) => showToast(`Chưa xóa được: ${error.message}`, 'error'))
}

/**
 * Anything but `inactive` counts as in use, a missing status too.
 */
export const statusText = (status: string | undefined) =>
  status === 'inactive' ? html`<span class="k-st">Ngừng</span>` : html`<span class="k-st ok">Sử dụng</span>`

/**
 * Rows are keyed by `id`, so their elements stay with their records when others are added, removed
 * or reordered. The last column exists even for readers without buttons, hence the `columns.length
 * + 1` of the empty row: 5 for four columns. `number` outweighs `long` when a column has both.
 */
export function catalogTable<Row extends LabRow>(catalog: CatalogTable<Row>) {
  const { title, list, columns, add, open, empty, nameOf } = catalog
  const may = mayKeep()
  return html`<section class="card mb-3">
    <div class="k-bar align-items-center p-2">
      <h2 class="h6 m-0">${title}</h2>
      ${
        may
          ? html`<button type="button" class="btn btn-primary k-push" @click=${() => open()}>+ ${add}</button>`
          : nothing
      }
    </div>
    <div class="k-scroll">
      <table class="table table-hover k-table mb-0">
        <thead>
          <tr>
            ${columns.map(({ label, number }) => html`<th class=${number ? 'k-num' : ''}>${label}</th>`)}
            <th></th>
          </tr>
        </thead>
        <tbody>
          ${
            list.rows.length
              ? repeat(
                  list.rows,
                  ({ id }) => id,
                  (row) =>
                    html`<tr>
                      ${columns.map(
                        ({ show, number, long }) =>
                          html`<td class=${number ? 'k-num' : long ? 'k-wrap' : ''}>${show(row)}</td>`,
                      )}
                      <td class="text-nowrap">
                        ${
                          may
                            ? html`<button
                                  type="button"
                                  class="btn btn-link"
                                  title="Sửa"
                                  aria-label="Sửa ${nameOf(row)}"
                                  @click=${() => open(row)}
                                >
                                  ✏️
                                </button>
                                <button
                                  type="button"
                                  class="btn btn-link"
                                  title="Xóa"
                                  aria-label="Xóa ${nameOf(row)}"
                                  @click=${() => remove(catalog, row)}
                                >
                                  🗑
                                </button>`
                            : nothing
                        }
                      </td>
                    </tr>`,
                )
              : html`<tr>
                  <td colspan=${columns.length + 1}>
                    ${list.problem && !list.fresh ? 'Chưa tải được danh sách. Kiểm tra mạng.' : empty}
                  </td>
                </tr>`
          }
        </tbody>
      </table>
    </div>
  </section>`
}

// A catalog of the laboratory as its administrators see it: a table with a form behind it.
import { html, nothing } from 'lit-html'
import { showConfirm } from '#components/dialog'
import { showToast } from '#components/toast'
import { type PlainColumn, table } from '#components/tables/plain-table'
import type { LabList, LabRow } from '#chatluong/frame/lists'
import { me } from '#utils/me'

/**
 * Draws any catalog as a card with a table, from a description that holds its list, columns, texts
 * and form opener. Administrators also get a button to add and, on each row, buttons to edit and
 * remove; everybody else sees the table alone. Removal asks first and then goes through the same
 * list that supplies the rows.
 */
export interface CatalogTable<Row extends LabRow> {
  title: string
  list: LabList<Row>
  columns: readonly PlainColumn<Row>[]
  /** "Thêm loại bành". */
  add: string
  /**
   * Called without a row to add an entry, and with one to edit it.
   */
  open: (row?: Row) => unknown
  /** "Xóa loại bành này?" */
  removing: string
  empty: string
  /**
   * Names the row in its button titles and for the list when it is removed.
   */
  nameOf: (row: Row) => string | undefined
}

/** Settings that are edited where they stand: an auditor reads them, without the controls that write. */
export const inPlace = (view: unknown) =>
  me.writes ? view : html`<fieldset class="k-look" disabled>${view}</fieldset>`

async function remove<Row extends LabRow>({ list, removing, nameOf }: CatalogTable<Row>, row: Row) {
  if (!(await showConfirm(removing))) return
  // A failed removal ends here as a message, so the click leaves no unhandled rejection.
  await list.remove(row.id, nameOf(row)).catch((error: Error) => showToast(`Chưa xóa được: ${error.message}`, 'error'))
}

/**
 * Only 'inactive' counts as stopped; a missing status shows as in use.
 */
export const statusText = (status: string | undefined) =>
  status === 'inactive' ? html`<span class="k-st">Ngừng</span>` : html`<span class="k-st ok">Sử dụng</span>`

/**
 * An empty table tells a failed load from an empty catalog: the network message needs a problem
 * and a list that isn't fresh.
 */
export function catalogTable<Row extends LabRow>(catalog: CatalogTable<Row>) {
  const { title, list, columns, add, open, empty, nameOf } = catalog
  const may = me.isAdmin
  return html`<section class="card mb-3">
    <div class="k-bar align-items-center p-2">
      <h2 class="h6 m-0">${title}</h2>
      ${
        may
          ? html`<button type="button" class="btn btn-primary k-push" @click=${() => open()}>+ ${add}</button>`
          : nothing
      }
    </div>
    ${table({
      columns: [
        ...columns,
        may && {
          label: '',
          end: true,
          show: (row) => [
            button('✏️', `Sửa ${nameOf(row)}`, () => open(row)),
            button('🗑', `Xóa ${nameOf(row)}`, () => remove(catalog, row)),
          ],
        },
      ],
      rows: list.rows,
      key: ({ id }) => id,
      stack: true,
      none: list.problem && !list.fresh ? 'Chưa tải được danh sách. Kiểm tra mạng.' : empty,
    })}
  </section>`
}

/**
 * An icon alone tells a screen reader little, so the title is its label too.
 */
const button = (icon: string, title: string, run: () => unknown) =>
  html`<button type="button" class="btn btn-link" title=${title} aria-label=${title} @click=${run}>${icon}</button>`

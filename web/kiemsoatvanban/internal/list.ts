// The company's own documents, which others are checked against besides the laws.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { dataTable } from '#components/tables/data-table'
import { empty, failure, skeleton } from '#components/screens'
import { formatDateVN } from '#kiemsoatvanban/core/format'
import { typeChoices, typeLabel } from '#kiemsoatvanban/document-types/labels'
import { type InternalEntry, page } from '#kiemsoatvanban/page'
import { addSamples } from '#kiemsoatvanban/samples'
import { INTERNAL_DOCUMENTS } from '#records/internal-documents'
import { me } from '#utils/me'
import { showInternalDetail } from './detail'
import { loadInternalDocs, loading, stateOf } from './documents'
import { editInternalDoc, openInternalDocModal } from './editor'

export const open = () => void loadInternalDocs()

/**
 * Sorting, searching and filtering work on the fields named by `key`, while `format` only decides
 * what a cell shows.
 */
const table = dataTable<InternalEntry>({
  stack: true,
  columns: [
    { key: 'number', header: 'Số hiệu', sortable: true, searchable: true, bold: true },
    {
      key: 'title',
      header: 'Tên văn bản',
      sortable: true,
      searchable: true,
      format: (title: string, { hasFullText }) =>
        html`<span class="k-wrap">${title}</span>
          ${hasFullText ? nothing : html`<span class="k-st">Chưa có nội dung</span>`}`,
    },
    { key: 'type', header: 'Loại', format: (type?: string) => typeLabel('internal', type || 'quydinh') },
    { key: 'department', header: 'Đơn vị', sortable: true, searchable: true },
    {
      key: 'effectiveDate',
      header: 'Hiệu lực',
      sortable: true,
      format: (day?: string) => (day ? formatDateVN(day) : nothing),
    },
    {
      key: 'status',
      header: 'Tình trạng',
      // Ignores the stored value and asks stateOf(), so a document marked 'active' whose last day
      // has come is shown as expired.
      format(_, document) {
        const { look, label } = stateOf(document)
        return html`<span class=${look}>${label}</span>`
      },
    },
    {
      key: 'actions',
      type: 'actions',
      actions: [{ icon: '✏️ Sửa', cls: 'edit', onClick: ({ id }) => editInternalDoc(id) }],
    },
  ],
  filters: [
    {
      key: 'type',
      label: 'Loại văn bản',
      options: () => [{ value: '', label: 'Tất cả loại' }, ...typeChoices('internal')],
      // A record without a type counts as 'quydinh', as it does in the column above; otherwise it
      // would be labelled so and yet be missing from that choice.
      filterFn: ({ type }, chosen) => (type || 'quydinh') === chosen,
    },
  ],
  searchPlaceholder: 'Số hiệu, tên văn bản, đơn vị',
  toolbar: { createLabel: '➕ Thêm văn bản', onCreate: () => openInternalDocModal() },
  emptyText: 'Không có văn bản nào khớp.',
  onRowClick: ({ id }) => showInternalDetail(id),
})

/**
 * The array that the table was last given, kept only to notice by identity that the cache has been
 * replaced.
 */
let listed: readonly InternalEntry[] | undefined

export function filterInternalDocs() {
  listed = page.internalDocsCache
  table.setData(listed)
}

/**
 * The cases are tried in order. Documents that are there are shown even when a later reading
 * failed, with the failure above them. With none, an incomplete reading gives the failure or a
 * skeleton, and only a complete one may say that there are no documents.
 */
export function view() {
  const trouble = loading.failed
    ? failure('Lỗi tải VB nội bộ.', 'Kiểm tra mạng rồi thử lại.', () => void loadInternalDocs(true))
    : nothing
  const { internalDocsCache: documents, internalDocsCacheReady: ready } = page
  // Hands over the data only when the cache is another array, not at every redraw. Changing the
  // cached array in place would go unnoticed here; a reload assigns a new one.
  if (documents !== listed) filterInternalDocs()
  if (documents.length) return html`<div class="mt-2" id="internalDocsList">${trouble} ${table.view()}</div>`
  if (!ready) return loading.failed ? html`<div class="mt-2">${trouble}</div>` : skeleton()
  return html`<div class="d-grid gap-2 mt-2">
    ${trouble}
    <div class="card">
      ${empty(
        'Chưa có văn bản nội bộ',
        me.writes
          ? html`<div class="k-bar justify-content-center mt-2">
              ${button('➕ Thêm văn bản', () => openInternalDocModal(), { look: 'btn btn-primary' })}
              ${button('📥 Thêm dữ liệu mẫu', seedInternalDocs)}
            </div>`
          : nothing,
        '🏢',
      )}
    </div>
  </div>`
}

/**
 * The samples are imported inside the callback, so their module is loaded only when it is asked
 * for. The list is read again only if something was added.
 */
export async function seedInternalDocs() {
  const added = await addSamples(INTERNAL_DOCUMENTS, async () => (await import('./sample-documents')).SAMPLE_DOCUMENTS)
  if (added) void loadInternalDocs(true)
}

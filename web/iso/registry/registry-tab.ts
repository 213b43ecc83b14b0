// The documents in force, as everybody looks them up: a table by groups, or a tree with the departments' folders.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { drawLater } from '#components/tables/behind'
import { choices } from '#components/choices'
import { openMenu } from '#components/page/menu'
import { empty, redraw, skeleton, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { viewSwitch } from '#components/tables/view-switch'
import { openExternalStandards } from '#iso/operations'
import { missingDocs, noDocs, unknownDocs } from '#iso/unknown'
import { LEVEL_LABELS, STANDARD_LABELS, STANDARDS } from '#iso/constants'
import { openCreateDocModal, openEditDoc } from '#iso/editor/editor'
import { getActiveDocs } from '#iso/names'
import { allDocs, loaded, isIsoAdmin } from '#iso/page'
import { departmentItems } from '#iso/pickers/people'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { whenIdle } from '#utils/page/idle'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { exportActiveListExcel, exportAllRegistry } from './exports'
import { chosen, docTexts, getFilteredActiveDocs, isSearching } from './filters'
import { downloadImportTemplate, openImportExcelModal } from './import-dialog'
import { tableView } from './table'
import { expandAllTree, treeView } from './tree'

const KEY = 'iso_registry_view'
/**
 * Any remembered text other than 'tree', or none, gives the table.
 */
let currentViewMode = deviceText(KEY) === 'tree' ? 'tree' : 'table'

function turnTo(mode: string) {
  currentViewMode = mode
  keepOnDevice(KEY, mode)
  redraw()
}

/**
 * The rights are asked when the menu is opened, not when the bar is drawn. For others than
 * administrators the last two entries are false instead of an object.
 */
const files = (event: Event) =>
  openMenu(event, [
    { label: '📥 Xuất tài liệu hiệu lực', run: exportActiveListExcel },
    { label: '📥 Xuất toàn bộ danh mục', run: exportAllRegistry },
    isIsoAdmin() && { label: '📤 Nhập tài liệu từ Excel', run: openImportExcelModal, apart: true },
    isIsoAdmin() && { label: '📄 Tải file mẫu để nhập', run: downloadImportTemplate },
  ])

const views: readonly (readonly [string, string])[] = [
  ['table', '☰ Bảng'],
  ['tree', '🌳 Cây thư mục'],
]

/**
 * Drawn anew each time, so the button that opens everything comes and goes with the view. The id
 * 'searchActive' is also what list asks for the typed text; the two must stay the same.
 */
const bar = () =>
  html`<div class="k-bar align-items-center" role="search">
    ${filterSearch('searchActive', 'Tìm tài liệu hiệu lực', '🔍 Tìm mã, tên, phụ lục…')}
    ${filterSelect(
      'filterStdScope',
      'Tiêu chuẩn',
      choices(
        [
          { value: 'ims', label: 'Toàn hệ thống (IMS)' },
          ...STANDARDS.map((value) => ({ value, label: STANDARD_LABELS[value]! })),
        ],
        undefined,
        'Mọi tiêu chuẩn',
      ),
    )}
    ${filterSelect(
      'filterDept',
      'Phòng ban',
      choices(
        departmentItems().map(({ value, text }) => ({ value, label: text })),
        undefined,
        'Tất cả phòng ban',
      ),
    )}
    ${filterSelect(
      'filterLevel',
      'Cấp',
      choices(
        Object.keys(LEVEL_LABELS).map((value) => ({ value, label: `Cấp ${value}` })),
        undefined,
        'Mọi cấp',
      ),
    )}
    ${viewSwitch('Cách xem', views, currentViewMode, turnTo)}
    ${currentViewMode === 'tree' ? button('Mở tất cả', expandAllTree) : nothing}
    <div class="k-push d-flex flex-wrap gap-2">
      ${button('📖 Tiêu chuẩn ngoài', () => openExternalStandards())}
      <button type="button" class="btn btn-outline-secondary" aria-haspopup="menu" @click=${files}>Excel ▾</button>
      ${me.writes ? button('+ Tạo tài liệu', () => openCreateDocModal(), { look: 'btn btn-primary' }) : nothing}
    </div>
  </div>`

/** Entered from a spreadsheet: neither in force nor on their way, so this is the only place that shows them. */
function withoutFiles() {
  // Others than administrators get an empty list here, and so no card at all.
  const docs = isIsoAdmin() ? allDocs.filter(({ status }) => status === 'pending_upload') : []
  if (!docs.length) return nothing
  return html`<details class="card mb-3">
    <summary class="card-header">📤 ${docs.length} tài liệu nhập từ Excel chờ upload file</summary>
    <ul class="list-group list-group-flush overflow-auto" style="max-height:40vh">
      ${docs.map(
        ({ id, docCode, title }) =>
          html`<li class="list-group-item py-1">
            <button type="button" class="btn btn-link text-start text-wrap" @click=${() => openEditDoc(id)}>
              ✏️ <b>${docCode}</b> — ${title}
            </button>
          </li>`,
      )}
    </ul>
  </details>`
}

/**
 * Stays true as long as the page lives, because list runs at each redraw and would otherwise queue
 * the preparation again and again.
 */
let isReady = false
function list() {
  // Waits for the documents, since texts prepared from an empty list would be of no use to the
  // first search.
  if (loaded.has('docs') && !isReady) {
    isReady = true
    void whenIdle(1000).then(() => docTexts.ready(getActiveDocs(), redraw)) // before the first letter needs them
  }
  // Only a search needs the prepared texts; without typed words the list is shown at once. When
  // they are not ready, redraw is handed over so that the placeholder gives way to the results
  // later.
  if (typed('searchActive') && !docTexts.ready(getActiveDocs(), redraw))
    return html`<div class="card">${skeleton('Đang tìm…')}</div>`
  const docs = getFilteredActiveDocs()
  // No list at all means it is not known yet, which is not the same as an empty one: that goes on
  // to the messages below.
  if (!docs) return html`<div class="card">${skeleton()}</div>`
  // Without a search the tree is drawn even for no documents, because it also shows folders that
  // are still empty. A search without results falls through to the message instead.
  if (currentViewMode === 'tree' && (docs.length || !isSearching()))
    return html`<div class="card p-2">${treeView(docs)}</div>`
  // The second argument is true only while no level is chosen in the filter.
  if (docs.length) return html`<div class="card">${tableView(docs, !chosen().level)}</div>`
  // Tells apart a filter that matches nothing and a registry that has nothing in force, since only
  // in the first case does changing the filter help.
  const what = getActiveDocs().length ? 'Không có tài liệu nào khớp bộ lọc' : 'Chưa có tài liệu nào đang hiệu lực'
  return html`<div class="card">${noDocs(empty(what, nothing, '📗'))}</div>`
}

/** Without the list nothing can be found, nor a code proposed for a new document. */
export const view = () => unknownDocs() ?? [missingDocs(), bar(), withoutFiles(), drawLater(list)]

// renderActiveTree does more than draw: it switches to the tree and stores that choice on the
// device.
publish({ renderActiveList: redraw, renderActiveTree: () => turnTo('tree') })

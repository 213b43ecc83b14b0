// The records that the person may read: which periods lack one, the filters, and the list as a table or a tree.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { drawLater } from '#components/tables/behind'
import { openMenu } from '#components/page/menu'
import { empty, failure, redraw, skeleton, typed } from '#components/screens'
import { viewSwitch } from '#components/tables/view-switch'
import { subscribeRecords } from '#iso/mirrors'
import { openRecordModal, openTemplateManager } from '#iso/operations'
import { allRecords, failed, loaded, isIsoAdmin } from '#iso/page'
import type { IsoRecord } from '#records/iso-records'
import { instantOf } from '#utils/dates'
import { whenIdle } from '#utils/page/idle'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { cachedResultInTurns } from '#utils/lists/reckoned'
import { sortInTurns } from '#utils/page/slices'
import { recordTexts } from './core/filter'
import { cyclePanel } from './list/cycle-panel'
import { bulkExportSelected, exportRecordsExcel } from './list/exports'
import { shownRecords, mainFilters, moreFilters } from './list/filters'
import { bulkRequestDisposition, clearRecordsSelection, selectedRecordIds } from './list/selection'
import { recordsTable } from './list/table'
import { recordsTree, recordsTreeCollapseAll, recordsTreeExpandAll } from './list/tree'

/**
 * Lasts as long as the page is loaded. Of the values in `views` only 'tree' is tested for; any
 * other shows the table.
 */
let currentRecordsViewMode = 'table'
function setRecordsViewMode(mode: string) {
  currentRecordsViewMode = mode
  redraw()
}

const views: readonly (readonly [string, string])[] = [
  ['table', '☰ Bảng'],
  ['tree', '🌳 Cây'],
]
const howShown = () =>
  html`${viewSwitch('Cách xem', views, currentRecordsViewMode, setRecordsViewMode)}
  ${
    currentRecordsViewMode === 'tree'
      ? [button('Mở tất cả', recordsTreeExpandAll), button('Thu gọn', recordsTreeCollapseAll)]
      : nothing
  }`

/**
 * The export goes by the filters and ignores the selection, which has its own button in the bulk
 * bar. For those who are not administrators the second entry is `false`.
 */
const more = (event: Event) =>
  openMenu(event, [
    { label: '📥 Xuất Excel theo bộ lọc', run: exportRecordsExcel },
    isIsoAdmin() && { label: '📐 Mẫu form', run: () => openTemplateManager(), apart: true },
  ])

const bar = () =>
  html`<div class="k-bar align-items-center" role="search">
      ${mainFilters()} ${howShown()}
      <div class="k-push d-flex gap-2">
        <button type="button" class="btn btn-outline-secondary" aria-haspopup="menu" @click=${more}>Việc khác ▾</button>
        ${me.writes ? button('+ Tạo hồ sơ mới', () => openRecordModal(), { look: 'btn btn-primary' }) : nothing}
      </div>
    </div>
    ${moreFilters()}`

/**
 * Goes by the whole selection, so it stays and counts on when the filters hide selected records.
 * Exporting and clearing are open to readers; a proposal needs the right to write.
 */
const bulkBar = () =>
  selectedRecordIds.size
    ? html`<div class="k-bar align-items-center alert alert-success py-2">
        <b>${selectedRecordIds.size} hồ sơ đã chọn</b>
        ${me.writes ? button('📋 Đề xuất thanh lý', bulkRequestDisposition) : nothing}
        ${button('📥 Xuất Excel', bulkExportSelected)} ${button('Bỏ chọn', clearRecordsSelection)}
      </div>`
    : nothing

/** One that the server has not dated goes last. */
const madeAt = ({ createdAt }: IsoRecord) =>
  typeof createdAt === 'string' ? 0 : (instantOf(createdAt)?.getTime() ?? 0)
const newestFirst = cachedResultInTurns(
  [allRecords],
  () => [],
  function* () {
    const all = [...allRecords] // it may change between two turns
    // Each date is worked out once before sorting, not anew at each comparison.
    const made = new Map<IsoRecord, number>()
    for (const record of all) {
      made.set(record, madeAt(record))
      yield
    }
    // Later times come first: 300, 0 and 200 end as 300, 200, 0.
    return (yield* sortInTurns([...made], ([, a], [, b]) => b - a)).map(([record]) => record)
  },
  redraw,
)

/**
 * Lets the preparation for searching be started from here only once, however often the list is
 * drawn.
 */
let isReady = false
/** The list stays as it was, or unknown. */
const lost = () =>
  failed.has('records')
    ? html`<div class="mb-3">
        ${failure('Không tải được danh sách hồ sơ.', 'Kiểm tra mạng rồi thử lại.', subscribeRecords)}
      </div>`
    : nothing

function list() {
  // Nothing to add: lost() already shows the failure with a way to try again. If records from
  // before are there, they go on being shown below that message.
  if (failed.has('records') && !allRecords.length) return nothing
  if (!loaded.has('records') && !allRecords.length) return html`<div class="card">${skeleton()}</div>`
  if (loaded.has('records') && !isReady) {
    // Set before the wait, since further drawings may come before the page is idle. Preparing the
    // texts ahead spares the first search a delay.
    isReady = true
    void whenIdle(1000).then(() => recordTexts.ready(allRecords, redraw))
  }
  // Filtering by text has to wait until the texts are ready, or records would seem not to match.
  // Without a search the list does not depend on them.
  if (typed('searchRecords') && !recordTexts.ready(allRecords, redraw))
    return html`<div class="card">${skeleton('Đang tìm…')}</div>`
  const inOrder = newestFirst()
  // Until the first sorting is finished there is no order to show, so the skeleton stands in.
  if (!inOrder) return html`<div class="card">${skeleton()}</div>`
  // The filter keeps the order it is given, so sorting beforehand is enough and a change of filter
  // needs no new sorting.
  const records = shownRecords(inOrder)
  // An empty result has two meanings with different ways out: with records at hand the filters are
  // too narrow, without any there is nothing entered yet.
  if (!records.length)
    return html`<div class="card">
      ${
        allRecords.length
          ? empty(
              'Không có hồ sơ khớp bộ lọc',
              `Có ${allRecords.length} hồ sơ trong app — bỏ bớt điều kiện lọc để xem.`,
              '🔍',
            )
          : empty(
              '⚠ Chưa có hồ sơ nào trong app',
              'Hồ sơ lập theo biểu mẫu của tài liệu chưa được nhập lên. Bấm "+ Tạo hồ sơ mới" và chọn biểu mẫu; biểu mẫu nhập ở app khác (↗) thì hồ sơ nằm ở app đó.',
              '📚',
            )
      }
    </div>`
  // The first number is what the filters leave, the second all records at hand.
  return html`<p class="mb-2">Tổng: <b>${records.length}</b> hồ sơ / ${allRecords.length} (đã lọc)</p>
    ${bulkBar()}
    <div class="card">
      ${currentRecordsViewMode === 'tree' ? html`<div class="p-2">${recordsTree(records)}</div>` : recordsTable(records)}
    </div>`
}

/**
 * The failure stands above the list, not in its place. The list is passed as a function, so the
 * panel and the filter bar need not wait for it.
 */
export const view = () => [cyclePanel(), bar(), lost(), drawLater(list)]

publish({ renderRecordsList: redraw })

// "Danh sách công nhân" of the workforce mode: the tree of units, and the workers of the chosen one.
import { selectField } from '#components/fields/select-field'
import { searchField } from '#components/fields/search-field'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { choiceGroup, choices } from '#components/choices'
import { openMenu } from '#components/page/menu'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { tree, type TreeNode } from '#components/tables/tree'
import { type PlainColumn, table } from '#components/tables/plain-table'
import { unroll } from '#components/tables/unroll'
import type { Worker } from '#records/workers'
import { teamName, pointName } from '#sanluong/core/names'
import { type WithId, unreadCatalogs } from '#sanluong/page'
import { showDay } from '#utils/dates'
import { me } from '#utils/me'
import { showNumber } from '#utils/numbers'
import { pointLabel } from '#utils/map/reception-points'
import { addWorkerAt, addWorkerToDepartment, openAddWorker } from './add-worker'
import { deleteWorker, purgeWorker, restoreWorker } from './archive-worker'
import { workerKindName } from './core/worker-codes'
import { NO_POINT, NO_UNIT, UNASSIGNED, type UnitNode } from './core/unit-tree'
import { mayEditWorkersOf, mayEditWorkers, maySeePersonalData, hasHrGrant } from './hr-access'
import { canUndoImport, openImportWorkers, undoLastImport } from './import-workers'
import { openWorkerForm } from './move-worker'
import { maySeeFile } from './personnel-file'
import { openPersonnelFile } from './personnel-file-dialog'
import {
  unitChoices,
  ensureRoster,
  filteredWorkers,
  workerSection,
  workerDepartment,
  choosePlace,
  codeStartChoices,
  openRegister,
  pointChoices,
  register,
  rosterMissing,
  registerNodes,
  wkTreeClick,
} from './register'
import { exporting, exportWorkersHR, exportWorkersPII } from './worker-exports'
import { mergeWorkerStart, openRecodeWorker } from './worker-history'

/**
 * Made once for the module, because `list` runs at each drawing and a value made there would be a
 * new one every time.
 */
const more = unroll()

// ---- the tree

/** Adds a worker at the chosen node, where there can be one. */
function addHere({ doi, to, department, section, label }: UnitNode) {
  // A node with a team asks for the right to that very team. One without a team needs a department
  // and the general right to edit workers. A node with neither names no place for a new worker, so
  // it gets no button.
  if (doi ? !mayEditWorkersOf(doi) : !department || !mayEditWorkers()) return nothing
  // The assertion on `department` holds because the guard above has returned for a node that has
  // neither team nor department.
  const add = () => (doi ? addWorkerAt(doi, to) : addWorkerToDepartment(department!, section))
  return html`<button
    type="button"
    class="btn btn-link btn-sm"
    title="Thêm công nhân vào đây"
    aria-label="Thêm công nhân vào ${label}"
    @click=${add}
  >
    ➕
  </button>`
}

function treePane() {
  const nodes = registerNodes()
  // The tree hands back only an id, while `wkTreeClick` needs the whole node. The map covers top
  // nodes and their children; a deeper level would have to be added here, since `pick` relies on
  // finding each drawn id.
  const byId = new Map(nodes.flatMap((node) => [node, ...(node.children ?? [])]).map((node) => [node.id, node]))
  // Calls itself for the children. The add button goes to the chosen node alone, so it moves with
  // the choice at the next drawing.
  const drawn = (node: UnitNode): TreeNode => ({
    id: node.id,
    label: html`<span title="${node.label} (${node.count})"
      ><span aria-hidden="true">${node.icon}</span> ${node.label}
      <span class="text-secondary">${showNumber(node.count)}</span></span
    >`,
    extra: node.id === register.chosen ? addHere(node) : nothing,
    children: node.children?.map(drawn),
  })
  // If the personnel files could not be read, the tree is still drawn from the catalogs, and the
  // message under it offers another try. `ensureRoster` redraws when it ends, which removes the
  // message after a success.
  return html`<div class="card p-2" id="wkTree">
    ${tree({
      nodes: nodes.map(drawn),
      open: register.open,
      chosen: register.chosen,
      pick: (id) => wkTreeClick(byId.get(id)!),
      label: 'Đơn vị',
    })}
    ${
      rosterMissing
        ? failure('Chưa đọc được hồ sơ nhân sự.', 'Phòng ban theo hồ sơ chưa hiện.', () => void ensureRoster())
        : nothing
    }
  </div>`
}

// ---- the filters

const option = (label: string, key: 'hideNghi' | 'trash', id: string) =>
  html`<label class="form-check pb-2">
    <input
      class="form-check-input"
      type="checkbox"
      id=${id}
      .checked=${live(register.filter[key])}
      @change=${({ target }: Event) => {
        register.filter[key] = (target as HTMLInputElement).checked
        redraw()
      }}
    />
    <span class="form-check-label">${label}</span>
  </label>`

function filters() {
  const { filter } = register
  const units = unitChoices()
  // This call can change the filter: a chosen beginning that no listed worker has any more is
  // reset to ''. It therefore has to come before `filter.head` is used for the select below.
  const heads = codeStartChoices()
  // UNASSIGNED is a choice of the select and no unit of the catalog. Passed on as it is, it would
  // match no point, so '' is passed instead, which gives the points of all units.
  const points = [...pointChoices(filter.doi === UNASSIGNED ? '' : filter.doi), { value: UNASSIGNED, label: NO_POINT }]
  // Choosing a unit clears the point, as a point belongs to one unit and would otherwise leave an
  // empty list. Choosing a point keeps the unit. Both go through `choosePlace`, so that the chosen
  // node of the tree and the crumb follow the selects.
  return html`<div class="k-bar">
    ${searchField('wkSearch', '🔍 Tên hoặc mã công nhân', filter.search, (text) => (filter.search = text))}
    ${selectField(
      'wkFilterDoi',
      'Đơn vị',
      html`<option value="" .selected=${live(!filter.doi)}>Mọi đơn vị</option>
        ${units.map(({ group, items }) => choiceGroup(group, items, filter.doi))}
        <option value=${UNASSIGNED} .selected=${live(filter.doi === UNASSIGNED)}>${NO_UNIT}</option>`,
      (team) => choosePlace(team, ''),
    )}
    ${selectField('wkFilterTo', 'Điểm tiếp nhận', choices(points, filter.to, 'Mọi điểm tiếp nhận'), (to) =>
      choosePlace(filter.doi, to),
    )}
    ${selectField(
      'wkFilterPrefix',
      'Đầu mã',
      choices(heads.choices, filter.head, `Mọi đầu mã (${heads.all})`),
      (head) => {
        filter.head = head
        redraw()
      },
    )}
    ${option('Ẩn người đã nghỉ việc', 'hideNghi', 'wkHideNghi')} ${option('🗄 Thùng rác', 'trash', 'wkTrash')}
    ${buttons()}
  </div>`
}

// ---- the list

const action = (label: unknown, title: string, worker: Worker, run: (event: Event) => unknown) =>
  html`<button
    type="button"
    class="btn btn-link"
    title=${title}
    aria-label="${title}: ${worker.ten_nhanvien}"
    @click=${run}
  >
    ${label}
  </button>`

function actions(worker: WithId<Worker>) {
  const { id } = worker
  const mayEdit = me.may('garden.edit')
  // An archived worker can only be restored or removed for good, and the two need different
  // rights. The return keeps the other actions away from such a row.
  if (worker.la_archived)
    return html`${mayEdit ? action('↩', 'Khôi phục', worker, () => restoreWorker(id)) : nothing}${
      me.may('garden') ? action('✕', 'Xóa vĩnh viễn', worker, () => purgeWorker(id)) : nothing
    }`
  // Holds either the button or lit's `nothing`; the code below compares with `nothing` to learn
  // whether the person may see the file.
  const file = maySeeFile(worker) ? action('📁', 'Hồ sơ nhân sự', worker, () => openPersonnelFile(id)) : nothing
  // Seeing a file and editing a worker are separate rights: a person without the second one still
  // gets the file button.
  if (!mayEditWorkersOf(worker.idphongban)) return file
  // Hides the module's `more` within this function. Entries whose condition fails reach the menu
  // as false. Changing the code needs only the right to the worker's team, while merging and
  // archiving also need 'garden.edit'.
  const more = (event: Event) =>
    openMenu(event, [
      file !== nothing && { label: '✎ Chuyển đơn vị, điểm tiếp nhận', run: () => openWorkerForm(id) },
      { label: '🔄 Đổi mã', run: () => openRecodeWorker(id) },
      mayEdit && { label: '🔗 Gộp với người trùng tên', run: () => mergeWorkerStart(id) },
      mayEdit && { label: '🗄 Lưu trữ', run: () => deleteWorker(id), danger: true, apart: true },
    ])
  // The first button is the file if it may be seen, otherwise the move to another unit. The menu
  // offers the move only in the first case, so it is found in exactly one of the two places.
  return html`${file === nothing ? action('✎', 'Chuyển đơn vị, điểm tiếp nhận', worker, () => openWorkerForm(id)) : file}${action('⋯', 'Việc khác', worker, more)}`
}

/**
 * The label also carries the state: a text in `exporting` that begins with ⏳ locks the button. A
 * progress text without that sign would leave it open to a second click.
 */
const exportButton = (id: string, label: string, run: () => unknown) =>
  button(label, run, { id, disabled: label.startsWith('⏳') })

/**
 * Each button depends on its own right. An empty text in `exporting` falls back to the usual
 * label. The undo button is drawn for whoever may import and merely hidden while there is nothing
 * to undo.
 */
const buttons = () =>
  html`<span class="k-push d-flex flex-wrap gap-2">
    ${
      mayEditWorkers()
        ? button('➕ Thêm công nhân', () => openAddWorker(), { look: 'btn btn-primary', id: 'wkAddBtn' })
        : nothing
    }
    ${
      me.may('garden.edit')
        ? html`${button('📥 Nhập Excel', openImportWorkers, { id: 'wkImportBtn' })}
            <button
              type="button"
              class="btn btn-outline-secondary"
              id="wkUndoBtn"
              ?hidden=${!canUndoImport()}
              @click=${undoLastImport}
            >
              ↩ Hoàn tác nhập
            </button>`
        : nothing
    }
    ${hasHrGrant() ? exportButton('wkExportBtn', exporting.files || '📤 Xuất nhân sự', exportWorkersHR) : nothing}
    ${maySeePersonalData() ? exportButton('wkExportPiiBtn', exporting.personal || '🔒 Xuất PII', exportWorkersPII) : nothing}
  </span>`

const columns: PlainColumn<WithId<Worker>>[] = [
  { label: '', end: true, show: actions },
  { label: 'Mã NV', phone: 'first', show: ({ idnhanvien }) => html`<b>${idnhanvien}</b>` },
  {
    label: 'Họ tên',
    phone: 'name',
    show: ({ ten_nhanvien, la_daidien }) =>
      html`${ten_nhanvien}${la_daidien ? html` <span class="k-st info">Đại diện</span>` : nothing}`,
  },
  {
    label: 'Đơn vị',
    phone: 'bare',
    // The unit of the catalog comes first; the department from the personnel file stands in only
    // for a worker without one.
    show: (worker) => (worker.idphongban ? teamName(worker.idphongban) : workerDepartment(worker)),
  },
  {
    label: 'Điểm tiếp nhận',
    phone: 'bare',
    // Decided apart from the unit: a worker of team S without a point, whose file says 'Tổ 9',
    // shows the team from the catalog and the section from the file.
    show: (worker) => (worker.idbophan ? pointName(worker.idbophan) : pointLabel(workerSection(worker))),
  },
  { label: 'Loại', phone: 'bare', show: workerKindName },
  { label: 'Vào làm', show: ({ ngay_vao_lam }) => showDay(ngay_vao_lam) },
  {
    label: 'Nghỉ việc',
    // Somebody still at work has no such day and gets an empty cell.
    show: ({ ngay_nghi_viec: day }) => (day ? html`<span class="text-danger">${showDay(day)}</span>` : ''),
  },
]
/**
 * Kept out of `columns`, since `list` appends it only while the trash is shown.
 */
const reason: PlainColumn<WithId<Worker>> = {
  label: 'Lý do lưu trữ',
  long: true,
  show: ({ archiveReason }) => archiveReason,
}

function list() {
  const workers = filteredWorkers()
  // An empty result has three readings: the catalog of workers is still unread, the trash is
  // empty, or no worker fits the filters. The unread catalog is asked first, or the tab would
  // claim that there is nobody while it loads.
  if (!workers.length)
    return unreadCatalogs.has('workers')
      ? skeleton('Đang tải danh sách công nhân…')
      : empty(register.filter.trash ? 'Thùng rác trống.' : 'Không có công nhân khớp lọc.')
  return table({
    columns: register.filter.trash ? [...columns, reason] : columns,
    rows: workers,
    more,
    rest: 'người',
    bodyId: 'wkRows',
  })
}

/**
 * `filters()` has to stay the first expression. It may reset the chosen beginning of codes, and
 * tree, count and list, evaluated after it, must all work with the corrected filter. The count
 * comes from the filter and not from the rows drawn.
 */
export const view = () =>
  html`${filters()}
    <div class="k-split">
      ${treePane()}
      <section class="card" aria-label="Công nhân">
        <div class="card-header d-flex justify-content-between gap-2">
          <span id="wkCrumb">${register.crumb}</span>
          <span id="wkCount" role="status">${showNumber(filteredWorkers().length)} công nhân</span>
        </div>
        ${list()}
      </section>
    </div>`

/**
 * Opening is what starts the reading of the personnel files; drawing alone does so only through
 * the retry button.
 */
export const open = openRegister

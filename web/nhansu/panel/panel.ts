// `NhansuPanel`: what the chosen unit holds, as a list of people or in figures, and the ways into all dialogs.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { type MenuItem, openMenu } from '#components/page/menu'
import { failure, redraw, skeleton } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { WHOLE } from '#nhansu/core/units'
import { NhansuModals, NhansuTaiXe } from '#nhansu/modals/modals'
import { isUnread, loading, NhansuMain } from '#nhansu/page'
import { NhansuPerms } from '#nhansu/permissions'
import { NhansuState } from '#nhansu/state'
import { NhansuTree } from '#nhansu/tree'
import { publish } from '#utils/modules'
import { cards } from './cards'
import { statistics } from './statistics'

type View = 'list' | 'stats'
/**
 * Kept outside the drawing functions, so the chosen view survives every redraw and the change to
 * another unit.
 */
let view: View = 'list'

/** The dialogs that each action opens. */
const dialogs = {
  'add-employee': () => NhansuModals.openEmployeeForm(),
  'edit-emp': (id) => NhansuModals.openEmployeeForm(id),
  'detail-emp': (id) => NhansuModals.openEmployeeDetail(id!),
  'add-dept': () => NhansuModals.openDeptForm(),
  'edit-dept': (id) => NhansuModals.openDeptForm(id),
  'add-factory': () => NhansuModals.openFactoryForm(),
  'edit-factory': (id) => NhansuModals.openFactoryForm(id),
  'add-team': (id) => NhansuModals.openTeamForm(null, id ?? NhansuState.selection.id),
  'edit-team': (id) => NhansuModals.openTeamForm(id),
  'assign-manager': (id) => NhansuModals.openAssignManager(id!),
  'manage-positions': () => NhansuModals.openPositionsList(),
  import: () => NhansuModals.openImport(),
} satisfies Record<string, (id?: string) => unknown>

/**
 * The menu, the cards and the add button all come through here, which gives them the same check
 * for unread people and the same report of errors. An action that neither the two special cases
 * nor the table know does nothing.
 */
async function handleAction(action: string, id?: string) {
  // A workbook would be empty, and a new person could be chosen no department and found no twin.
  if (isUnread()) return showToast('Danh sách nhân sự chưa tải xong. Hãy thử lại sau ít giây.', 'warning')
  // The calls are awaited inside the `try`, so a rejected promise, such as that of a failed
  // export, also ends in the toast.
  try {
    if (action === 'taixe-accounts') await NhansuTaiXe.mo()
    else if (action === 'export') await NhansuMain.exportExcel()
    else if (Object.hasOwn(dialogs, action)) await (dialogs as Record<string, (id?: string) => unknown>)[action]!(id)
  } catch (error) {
    console.error(`[${action}]`, error)
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

const NhansuPanel = {
  render: redraw,
  // The view must be set before the redraw, because `panelView` and `body` read it while drawing.
  setView(wanted: View) {
    view = wanted
    redraw()
  },
  handleAction,
}

/**
 * Builds the way from the whole company down to the chosen unit. For a team in a known factory and
 * department that is company, factory, department, team; the last step is plain text, and the
 * earlier ones are buttons that select their unit.
 */
function crumbs() {
  const { selection } = NhansuState
  const { type, id, label, deptId, factoryId } = selection
  const path = [{ id: WHOLE.id, label: WHOLE.label }]
  // A factory that is not in the list is left out of the path instead of showing a bare id.
  const factory = factoryId && NhansuState.getFactories().find((one) => one.id === factoryId)
  if (factory) path.push({ id: factory.id, label: factory.name || factory.id })
  // Only the units below a department need this step; a chosen department adds itself further
  // down.
  if ((type === 'team' || type === 'unteamed') && NhansuState.dept(deptId))
    path.push({ id: deptId!, label: NhansuState.deptName(deptId) })
  // The whole company already stands first, so it is not added twice.
  if (type !== 'root') path.push({ id, label })
  return html`<nav class="k-bar align-items-center gap-1" aria-label="Vị trí">
    ${path.map((step, at) =>
      at === path.length - 1
        ? html`<strong aria-current="page">${step.label}</strong>`
        : html`<button type="button" class="btn btn-link p-0" @click=${() => NhansuTree.select(step.id)}>
              ${step.label}</button
            ><span aria-hidden="true">›</span>`,
    )}
  </nav>`
}

/** What can be done with the chosen unit, and with the catalogs. */
function menu(event: Event) {
  const { currentUser, selection } = NhansuState
  const { type, id } = selection
  const organises = !!currentUser && NhansuPerms.canManageDepartments(currentUser)
  // The department that the chosen unit belongs to: a team's is looked up, a department is its
  // own, and the other units have none.
  const department = type === 'team' ? NhansuState.team(id)?.department : type === 'department' ? id : undefined
  // The same question as `organises`, but for one department, so somebody may have rights here
  // without organising the whole. Where `department` is undefined the two answers are equal.
  const here = !!currentUser && NhansuPerms.canManageDepartments(currentUser, department)
  const admin = me.isAdmin
  // Items made here run through `handleAction`. The entry for one's own rights calls its dialog
  // directly and therefore opens even while the people are still unread.
  const item = (label: string, action: string, of?: string, apart = false): MenuItem => ({
    label,
    run: () => handleAction(action, of),
    apart,
  })
  // A condition that does not hold leaves a false value in the array in place of an item. Editing
  // and choosing a leader depend on the type of the chosen unit; the export and one's own rights
  // are there for everybody.
  openMenu(event, [
    here && type === 'department' && item('✏️ Sửa phòng ban này', 'edit-dept', id),
    organises && type === 'factory' && item('✏️ Sửa nhà máy này', 'edit-factory', id),
    here && type === 'team' && item('✏️ Sửa tổ này', 'edit-team', id),
    here && type === 'team' && item('👤 Chọn tổ trưởng', 'assign-manager', id),
    organises && item('🏢 Thêm phòng ban', 'add-dept', undefined, type !== 'root' && type !== 'unteamed'),
    organises && item('🏭 Thêm nhà máy', 'add-factory'),
    (organises || here) && item('👥 Thêm tổ', 'add-team', type === 'department' ? id : undefined),
    organises && item('💼 Danh mục chức vụ', 'manage-positions'),
    admin && item('📥 Import CCCD/Email', 'import', undefined, true),
    admin && item('🚚 Tài khoản tài xế', 'taixe-accounts'),
    item('📤 Xuất Excel', 'export', undefined, organises),
    { label: '🔐 Quyền của tôi', run: () => NhansuModals.openMyPerms() },
  ])
}

/**
 * The failure and the skeleton appear only while no people are held. Once some are loaded, they
 * stay on screen during a later reading and even after it has failed.
 */
function body() {
  const { allPersonnel } = NhansuState
  if (loading.state === 'failed' && !allPersonnel.length)
    return failure('Không tải được nhân sự.', 'Kiểm tra mạng rồi thử lại.', () => {
      // `loadAll` throws again after it has marked the failure and redrawn, so the rejection has
      // to be caught here; the message on the panel is already up to date.
      NhansuMain.loadAll().catch(console.error)
    })
  if (loading.state === 'loading' && !allPersonnel.length) return skeleton()
  // A finished reading that found nobody also arrives here, and the list then says that it is
  // empty.
  return view === 'stats' ? statistics() : cards(handleAction)
}

/**
 * The keys are the values of `statusFilter`, and their order is that of the choices.
 */
const statuses = { active: 'Đang làm', inactive: 'Nghỉ việc', all: 'Tất cả' }

/**
 * Draws everything from the current state. The choice of status belongs to the list alone and
 * marks what `statusFilter` holds, so it also follows the button in the empty list that switches
 * to 'all'.
 */
export function panelView() {
  const mayAdd = NhansuPerms.canAddEmployee()
  const tab = (key: View, label: string) =>
    html`<button
      type="button"
      class=${view === key ? 'btn btn-primary' : 'btn btn-outline-secondary'}
      aria-pressed=${view === key}
      @click=${() => NhansuPanel.setView(key)}
    >
      ${label}
    </button>`
  const choose = (value: string) => {
    NhansuState.statusFilter = value
  }
  return html`${crumbs()}
    <div class="k-bar my-2">
      <div class="btn-group" role="group" aria-label="Cách xem">
        ${tab('list', '📋 Danh sách')} ${tab('stats', '📊 Thống kê')}
      </div>
      ${
        view === 'list'
          ? filterSelect(
              '',
              'Trạng thái',
              Object.entries(statuses).map(
                ([value, label]) =>
                  html`<option value=${value} ?selected=${value === NhansuState.statusFilter}>${label}</option>`,
              ),
              choose,
            )
          : nothing
      }
      <div class="k-push d-flex gap-2">
        ${mayAdd ? button('➕ Thêm nhân sự', () => handleAction('add-employee'), { look: 'btn btn-primary' }) : nothing}
        <button
          type="button"
          class="btn btn-outline-secondary"
          aria-haspopup="menu"
          aria-label="Việc khác"
          @click=${menu}
        >
          ⋯
        </button>
      </div>
    </div>
    ${body()}`
}

publish({ NhansuPanel })

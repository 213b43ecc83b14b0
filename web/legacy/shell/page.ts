// The markup of the page: the modules find their elements by id.
import { html, nothing, type TemplateResult } from 'lit-html'
import { Attendance } from '#legacy/attendance/attendance'
import { BACKDROP, PANEL, UI } from '#legacy/kit/ui'
import { Personnel } from '#legacy/personnel/personnel'
import { settings } from '#utils/settings'
import { App } from './app'

/**
 * `work` is called as a plain function without arguments: the click event never reaches it, and a
 * method handed over by reference must not rely on `this`. A promise that it returns is dropped,
 * so nothing here catches a rejection.
 */
const run = (work: () => unknown) => () => void work()
/**
 * `type="button"` keeps a click from submitting a form around it. An empty `id` becomes `nothing`,
 * for which lit-html leaves the attribute out instead of writing an empty one.
 */
const button = (label: string, work: () => unknown, { id = '', main = false } = {}) =>
  html`<button
    type="button"
    id=${id || nothing}
    class=${main ? 'btn btn-primary' : 'btn btn-outline-secondary'}
    @click=${run(work)}
  >
    ${label}
  </button>`

/**
 * The dash stands until a module writes the number into the `<b>`. The label is outside that
 * element, so replacing its text leaves the label alone.
 */
const figure = (id: string, label: string) => html`<div class="k-kpi">${label}<b id=${id}>–</b></div>`

/**
 * `id` also serves as the input's name and as the label's target, so it must be unique in the
 * whole page, not just in its dialog. `required` only changes the class of the label: the input
 * gets no such attribute and the form is `novalidate`, so the browser lets empty values through to
 * `save`. `new-password` asks the browser not to fill in a stored password.
 */
const field = (id: string, label: string, { type = 'text', required = false, hint = '' } = {}) =>
  html`<div>
    <label class=${required ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>
    <input
      class="form-control"
      id=${id}
      name=${id}
      type=${type}
      autocomplete=${type === 'password' ? 'new-password' : 'off'}
    />
    ${hint ? html`<div class="form-text">${hint}</div>` : nothing}
  </div>`
/**
 * The list starts without options, and its value is an empty string until a module has filled it.
 * As in `field`, `required` marks the label and checks nothing.
 */
const choice = (id: string, label: string, required = false) =>
  html`<div>
    <label class=${required ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>
    <select class="form-select" id=${id} name=${id}></select>
  </div>`

/**
 * What `dialog` needs to build one form in a backdrop. It keeps no state and hides nothing itself:
 * whether the dialog stays open is up to `close` and `save`.
 */
interface Declared {
  /**
   * Goes on the backdrop, the element that is shown and hidden. The heading's id is derived from
   * it for `aria-labelledby`: `addEmployeeModal` gives `addEmployeeModalTitle`.
   */
  id: string
  title: TemplateResult | string
  /**
   * Id of the `<form>` element, which must differ from that of the dialog.
   */
  form: string
  /**
   * Rendered inside the form, so Enter in one of its inputs submits and reaches `save`.
   */
  body: unknown
  /**
   * Runs for × and for the cancel button. Escape and the browser's Back come here too, since
   * `closeDialog` in the shell clicks the × button.
   */
  close: () => unknown
  /**
   * Called on submit, after the browser's own sending is stopped. Its result is not awaited, and
   * the dialog does not close by itself afterwards.
   */
  save: () => unknown
}
/** A dialog that stands in the page from the start, hidden. Enter saves. */
const dialog = ({ id, title, form, body, close, save }: Declared) =>
  html`<div id=${id} class="modal-backdrop hidden" style="${BACKDROP};display:none">
    <div
      class="modal-content"
      role="dialog"
      aria-modal="true"
      aria-labelledby="${id}Title"
      style="${PANEL};max-width:640px"
    >
      <div class="modal-header">
        <h2 class="modal-title h5" id="${id}Title">${title}</h2>
        <button
          type="button"
          class="modal-close-btn btn btn-link fs-4 lh-1 p-1 ms-auto text-decoration-none"
          aria-label="Đóng"
          @click=${run(close)}
        >
          ×
        </button>
      </div>
      <form
        id=${form}
        novalidate
        class="d-flex flex-column"
        style="min-height:0"
        @submit=${(event: Event) => {
          event.preventDefault()
          void save()
        }}
      >
        <div class="modal-body" style="overflow-y:auto">${body}</div>
        <div class="modal-footer">
          <button type="button" class="btn btn-outline-secondary cancel-btn" @click=${run(close)}>Hủy</button>
          <button class="btn btn-primary save-btn">Lưu</button>
        </div>
      </form>
    </div>
  </div>`

/**
 * Never more than two columns in a dialog of at most 640px. With a root font of 16px a column
 * needs 224px and a gap takes 12px: two need 460px, three would need 696px. On a narrow phone it
 * falls to one.
 */
const twoColumns = 'display:grid;gap:.75rem;grid-template-columns:repeat(auto-fit,minmax(14rem,1fr))'

/**
 * Hidden twice, by class and by inline style, because `display` in the shell switches both;
 * removing one alone would not show it. Without `preventDefault` the submit would reload the page.
 * Enter in the password field is caught earlier by a key handler, so it does not arrive here as
 * well.
 */
const signIn = html`<section id="loginScreen" class="hidden" style="display:none">
  <form
    class="card mx-auto my-5 p-4 d-grid gap-3"
    style="max-width:24rem"
    @submit=${(event: Event) => {
      event.preventDefault()
      void App.login()
    }}
  >
    <h2 class="h4 m-0">Đăng nhập</h2>
    <div>
      <label class="form-label" for="loginUsername">Tên đăng nhập</label>
      <input class="form-control" id="loginUsername" autocomplete="username" autocapitalize="none" spellcheck="false" />
    </div>
    <div>
      <label class="form-label" for="loginPassword">Mật khẩu</label>
      <input class="form-control" id="loginPassword" type="password" autocomplete="current-password" />
    </div>
    <button class="btn btn-primary" id="loginBtn">Đăng nhập</button>
  </form>
</section>`

/**
 * The button takes the same way as the phone's Back: `backToAppSelector` closes the panel, shows
 * the menu and then steps back in the history. The `popstate` that follows finds no open
 * application and only clears the mark.
 */
const heading = (title: string) =>
  html`<div class="k-bar align-items-center mb-2">
    ${button('← Ứng dụng', App.backToAppSelector)}
    <h2 class="h5 m-0">${title}</h2>
  </div>`

/**
 * The section's id must match `element` of `diemDanh` in `APPS`, or the tile opens nothing. The
 * template is built once, when this module loads, so `Attendance` must be ready by then.
 */
const attendance = html`<section id="attendancePanel" class="hidden" style="display:none">
  ${heading('Điểm danh')}
  <div class="k-bar align-items-center mb-2">
    ${button('◀ Ngày trước', Attendance.previousDay)}
    <b id="attendanceCurrentDate"></b>
    ${button('Ngày sau ▶', Attendance.nextDay)} ${button('Hôm nay', Attendance.goToToday)}
    <span class="k-push"></span>
    ${button('📷 Face ID', Attendance.openFaceIdCamera)}
    ${button('➕ Thêm nhân viên', () => Attendance.openAddEmployeeModal())}
    ${button('📥 Xuất Excel', Attendance.exportReport)}
  </div>
  <div class="k-kpis mb-2">
    ${figure('attendanceStatTotal', 'Tổng số')} ${figure('attendanceStatPresent', 'Có mặt')}
    ${figure('attendanceStatAbsent', 'Vắng')} ${figure('attendanceStatLate', 'Đi trễ')}
  </div>
  <div class="card" id="attendanceListContainer" style="min-height:8rem"></div>
</section>`

/**
 * Two applications, `nhansu` and `nhanSuPhongBan`, open this one panel, so a change here shows in
 * both. The role filter takes its options from `Personnel.ROLES` at load, while the department
 * filter starts empty. An empty value stands for no filtering by role or status.
 */
const personnel = html`<section id="personnelPanel" class="hidden" style="display:none">
  ${heading('Nhân sự')}
  <div class="k-kpis mb-2">
    ${figure('personnelStatTotal', 'Tổng số')} ${figure('personnelStatActive', 'Đang hoạt động')}
    ${figure('personnelStatAdmin', 'Quản trị viên')}
  </div>
  <div class="k-bar align-items-center mb-2">
    <input
      class="form-control"
      style="max-width:18rem"
      type="search"
      id="personnelSearch"
      placeholder="Tên, username, số điện thoại"
      aria-label="Tìm nhân sự"
    />
    <select class="form-select w-auto" id="personnelDeptFilter" aria-label="Phòng ban"></select>
    <select class="form-select w-auto" id="personnelRoleFilter" aria-label="Vai trò">
      <option value="">Tất cả vai trò</option>
      ${Object.entries(Personnel.ROLES).map(([role, { label }]) => html`<option value=${role}>${label}</option>`)}
    </select>
    <select class="form-select w-auto" id="personnelStatusFilter" aria-label="Trạng thái">
      <option value="">Tất cả trạng thái</option>
      <option value="active">Hoạt động</option>
      <option value="inactive">Vô hiệu</option>
    </select>
    <span class="k-push"></span>
    ${button('📥 Xuất Excel', Personnel.exportExcel)}
    ${button('➕ Thêm nhân sự', Personnel.openAddModal, { id: 'personnelAddBtn', main: true })}
  </div>
  <div class="card" id="personnelTableContainer" style="min-height:8rem"></div>
</section>`

/**
 * Must be rendered before `App.init`, which attaches its key handler to `loginPassword` and
 * silently skips it if absent. It belongs inside the element `#page`: on sign-out the shell hides
 * open dialogs found there but removes others from the document, and these two are needed again.
 * The screens start hidden until the shell knows whether somebody is signed in.
 */
export const page = () =>
  html`<header class="k-top">
      <a class="btn btn-sm" href="/" aria-label="Trang chủ">← <span class="d-none d-md-inline">Trang chủ</span></a>
      <h1 class="k-title">Trang cũ<small>${settings.companyName}</small></h1>
      <div id="appHeader" class="hidden" style="display:none">
        <div class="d-flex align-items-center gap-2">
          <span class="k-avatar" id="userAvatar" aria-hidden="true"></span>
          <span class="lh-sm d-none d-md-inline"
            ><b id="loggedInName"></b><small class="d-block" id="loggedInRole"></small
          ></span>
          <button type="button" class="btn btn-sm" @click=${run(App.logout)}>Đăng xuất</button>
        </div>
      </div>
    </header>
    <main class="k-main">
      ${signIn}
      <section id="appSelector" class="hidden" style="display:none">
        <p>Xin chào <b id="userDisplayName"></b></p>
        <nav class="k-apps" id="appList" aria-label="Ứng dụng"></nav>
      </section>
      ${attendance} ${personnel}
    </main>
    ${dialog({
      id: 'addEmployeeModal',
      title: 'Thêm nhân viên',
      form: 'addEmployeeForm',
      close: () => UI.hideModal('addEmployeeModal'),
      save: Attendance.saveEmployee,
      body: html`<div style=${twoColumns}>
        ${field('empName', 'Họ tên', { required: true })} ${field('empDepartment', 'Phòng ban')}
        ${field('empPosition', 'Chức vụ')} ${field('empPhone', 'Số điện thoại', { type: 'tel' })}
      </div>`,
    })}
    ${dialog({
      id: 'personnelModal',
      title: html`<span id="personnelModalTitle"></span>`,
      form: 'personnelForm',
      close: Personnel.closeModal,
      save: Personnel.save,
      body: html`<div style=${twoColumns}>
        ${field('personnelUsername', 'Tên đăng nhập', { required: true })}
        <div id="personnelPasswordGroup">
          ${field('personnelPassword', 'Mật khẩu', { type: 'password', required: true })}
        </div>
        ${field('personnelHoTen', 'Họ tên', { required: true })}
        ${field('personnelPhone', 'Số điện thoại', { type: 'tel' })} ${choice('personnelRole', 'Vai trò', true)}
        ${choice('personnelDept', 'Phòng ban')} ${choice('personnelPosition', 'Chức vụ')}
        ${choice('personnelTeam', 'Tổ')} ${choice('personnelFactory', 'Nhà máy')}
      </div>`,
    })}`

// What can be done with all computers together. Each part is loaded when it is first asked for.
import { html } from 'lit-html'
import { busyButton } from '#components/dialog'
import { openMenu } from '#components/menu'
import { exportExcel } from '#itam/devices/list'
import { page } from '#itam/page'
import { later, modules, publish } from '#utils/modules'

const detail = () => import('#itam/detail/detail')
const edit = () => import('#itam/detail/edit')
const executive = () => import('#itam/devices/executive')
const linux = () => import('#itam/fleet/linux')
const software = () => import('#itam/fleet/software')
const report = () => import('#itam/reports/report')
const settings = () => import('#itam/settings/settings')

publish({
  ...later(detail, 'openDetail'),
  ...later(edit, 'openEdit', 'matchDepartments', 'delDevice'),
  ...later(executive, 'toggleExec', 'setAgeFilter', 'setCfgFilter', 'execJump'),
  ...later(linux, 'toggleLinux'),
  ...later(software, 'openSoftwareInventory'),
  ...later(report, 'generatePdfReport', 'generateWordReport'),
  ...later(settings, 'openSettings', 'loadCfgState'),
})
declare module '#utils/modules' {
  interface Modules {
    matchDepartments: () => Promise<unknown>
    toggleExec: () => Promise<unknown>
    toggleLinux: () => Promise<unknown>
    openSoftwareInventory: () => Promise<unknown>
    generatePdfReport: () => Promise<unknown>
    generateWordReport: () => Promise<unknown>
    openSettings: () => Promise<unknown>
    loadCfgState: () => Promise<unknown>
  }
}

function toggleActionsMenu(event: Event) {
  openMenu(event, [
    { label: '📄 Báo cáo tháng (PDF)', run: () => modules.generatePdfReport?.() },
    { label: '📝 Báo cáo tháng (Word)', run: () => modules.generateWordReport?.() },
    { label: '📥 Danh sách đang xem (Excel)', run: exportExcel },
  ])
}

const look = 'btn btn-outline-secondary'
const open = 'btn btn-outline-secondary active'

/** Hidden until the rights are known. */
export const toolbar = () =>
  html`<div class="k-bar" role="toolbar" aria-label="Công cụ">
    <span data-itam-perm="dashboard:view" hidden>
      ${busyButton('📊 Điều hành', () => modules.toggleExec?.(), { look: page.panel === 'exec' ? open : look, busy: 'Đang mở…' })}
    </span>
    <span data-itam-perm="dashboard:view" hidden>
      ${busyButton('🐧 Chuyển Linux', () => modules.toggleLinux?.(), { look: page.panel === 'linux' ? open : look, busy: 'Đang mở…' })}
    </span>
    <span data-itam-perm="device:view" hidden>
      ${busyButton('💿 Phần mềm', () => modules.openSoftwareInventory?.(), { look, busy: 'Đang mở…' })}
    </span>
    <button
      type="button"
      class=${look}
      data-itam-perm="report:export"
      hidden
      aria-haspopup="menu"
      @click=${toggleActionsMenu}
    >
      📤 Báo cáo ▾
    </button>
    <span data-itam-perm="device:assign" hidden>
      ${busyButton('🔗 Khớp đơn vị', () => modules.matchDepartments?.(), { look, busy: 'Đang khớp…' })}
    </span>
    <span data-itam-perm="settings:manage" hidden>
      ${busyButton('⚙️ Cấu hình', () => modules.openSettings?.(), { look, busy: 'Đang mở…' })}
    </span>
  </div>`

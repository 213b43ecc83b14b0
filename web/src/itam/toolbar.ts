// What can be done with all computers together. Each part is loaded when it is first asked for.
import { html } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { openMenu } from '#components/page/menu'
import { showToast } from '#components/toast'
import { exportExcel } from '#itam/devices/list'
import { isListed, page } from '#itam/page'
import { later, publish } from '#utils/modules'

/**
 * Each of these functions imports one module when it is called. Naming them once lets the table of
 * parts below list what is taken from each, while the toolbar itself loads none of them.
 */
const detail = () => import('#itam/detail/detail')
const edit = () => import('#itam/detail/edit')
const executive = () => import('#itam/devices/executive')
const linux = () => import('#itam/fleet/linux')
const software = () => import('#itam/fleet/software')
const report = () => import('#itam/reports/report')
const settings = () => import('#itam/settings/settings')

/**
 * One object serves two sides: it is published for the whole page, and the toolbar's buttons call
 * the same functions from it. Each string must be the name of an export of the module beside it.
 */
const parts = {
  ...later(detail, 'openDetail'),
  ...later(edit, 'openEdit', 'matchDepartments', 'delDevice'),
  ...later(executive, 'toggleExec', 'setAgeFilter', 'setCfgFilter', 'execJump'),
  ...later(linux, 'toggleLinux'),
  ...later(software, 'openSoftwareInventory'),
  ...later(report, 'generatePdfReport', 'generateWordReport'),
  ...later(settings, 'openSettings', 'loadCfgState'),
}
publish(parts)
/**
 * The page's `main.ts` calls this at its start for those who may manage the settings; taken from
 * here, it does not pull the settings module into the first scripts.
 */
export const { loadCfgState } = parts

/** For what speaks of all computers. */
const withList = (work: () => unknown) => () =>
  isListed() ? work() : showToast('Danh sách máy chưa tải xong — thử lại sau giây lát.', 'warning')

/**
 * `withList` returns a function, so whether the devices are listed is asked when an item is
 * chosen, not when the menu opens. A list that arrives in between is therefore enough, and before
 * that the choice gives only a warning.
 */
function toggleActionsMenu(event: Event) {
  openMenu(event, [
    { label: '📄 Báo cáo tháng (PDF)', run: withList(parts.generatePdfReport) },
    { label: '📝 Báo cáo tháng (Word)', run: withList(parts.generateWordReport) },
    { label: '📥 Danh sách đang xem (Excel)', run: withList(exportExcel) },
  ])
}

/**
 * The usual look of a button. The one below adds `active`, for the button whose panel is open:
 * with `page.panel` at `linux`, only the Linux button gets it.
 */
const look = 'btn btn-outline-secondary'
const open = 'btn btn-outline-secondary active'

/** Hidden until the rights are known. */
export const toolbar = () =>
  html`<div class="k-bar" role="toolbar" aria-label="Công cụ">
    <span data-itam-perm="dashboard:view" hidden>
      ${busyButton('📊 Điều hành', withList(parts.toggleExec), { look: page.panel === 'exec' ? open : look, busy: 'Đang mở…' })}
    </span>
    <span data-itam-perm="dashboard:view" hidden>
      ${busyButton('🐧 Chuyển Linux', withList(parts.toggleLinux), { look: page.panel === 'linux' ? open : look, busy: 'Đang mở…' })}
    </span>
    <span data-itam-perm="device:view" hidden>
      ${busyButton('💿 Phần mềm', () => parts.openSoftwareInventory(), { look, busy: 'Đang mở…' })}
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
      ${busyButton('🔗 Khớp đơn vị', withList(parts.matchDepartments), { look, busy: 'Đang khớp…' })}
    </span>
    <span data-itam-perm="settings:manage" hidden>
      ${busyButton('⚙️ Cấu hình', () => parts.openSettings(), { look, busy: 'Đang mở…' })}
    </span>
  </div>`

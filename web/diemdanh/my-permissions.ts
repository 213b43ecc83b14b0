// "Quyền của tôi": what the person may do in this application.
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { publish } from '#utils/modules'
import { Permissions } from '#utils/account/permissions'
import { PERMISSIONS } from './constants'
import { isAuditor, APP } from './page'

/** Icon, label and colour of a permission; one without an entry is shown by its own text. */
const getDiemdanhPermLabel = (permission: string) => PERMISSIONS[permission] ?? ['🔹', permission, 'var(--k-ink)']

/**
 * Chooses one of three views, and the order matters: an auditor sees only the read-only notice,
 * whatever roles he has, and whoever is neither global admin nor holder of a role is sent to the
 * administrator.
 */
function content() {
  if (isAuditor())
    return html`<div class="k-state">
      <span class="k-icon" aria-hidden="true">🔒</span>
      <b>Chỉ xem (không chỉnh sửa)</b>
    </div>`
  const admin = Permissions.isGlobalAdmin()
  const roles = Permissions.getAppRoles(APP)
  const named = Permissions.getRoleDefinitions(APP)
  const effective = Permissions.getEffectivePermissions(APP)
  // A global admin without a role passes on and sees just his banner, since the list of
  // permissions is drawn only inside the part for roles.
  if (!admin && !roles.length)
    return html`<div class="k-state">
      <span class="k-icon" aria-hidden="true">🔒</span>
      <b>Bạn chưa được phân quyền cho app này</b>
      <span>Liên hệ quản trị viên để được cấp quyền</span>
    </div>`
  // The two parts are independent, so an admin who also has roles sees both. A role without a
  // definition, or with an empty name, appears by its id, so that no badge is blank; with no
  // effective permissions their heading is left out as well.
  return html`${
    admin
      ? html`<div class="alert alert-danger">
          <b>👑 Global Admin</b>
          <div>Bạn có toàn quyền trên tất cả ứng dụng</div>
        </div>`
      : nothing
  }
  ${
    roles.length
      ? html`<h3 class="h6">📋 Vai trò trong app Điểm danh:</h3>
          <p class="d-flex flex-wrap gap-2">
            ${roles.map(
              (id) =>
                html`<span class="badge text-bg-light"
                  >${named.find(({ roleId }) => roleId === id)?.roleName || id}</span
                >`,
            )}
          </p>
          ${
            effective.length
              ? html`<h3 class="h6">🔐 Quyền chi tiết (${effective.length} quyền):</h3>
                  <p class="d-flex flex-wrap gap-2">
                    ${effective.map((one) => {
                      const [icon, label, colour] = getDiemdanhPermLabel(one)
                      return html`<span class="badge text-bg-light"
                        >${icon} <span style="color:${colour}">${label}</span></span
                      >`
                    })}
                  </p>`
              : nothing
          }`
      : nothing
  }`
}

/**
 * The dialog opened last, kept so that closeMyPermsModal can reach it from outside; each opening
 * replaces it.
 */
let dialog: ReturnType<typeof openDialog> | undefined
export function showMyPermissions() {
  dialog = openDialog({
    id: 'myPermsModal',
    title: '🔐 Quyền của tôi trong app Điểm danh',
    // A function, so the roles and permissions are read when the body is drawn, not when this
    // object is built.
    body: () => html`<div id="myPermsContent">${content()}</div>`,
  })
}
/**
 * Before the first opening there is no dialog, and the call does nothing.
 */
const closeMyPermsModal = () => dialog?.close()

publish({ showMyPermissions, closeMyPermsModal, getDiemdanhPermLabel })

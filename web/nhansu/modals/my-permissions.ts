// What the signed-in person may do on the personnel page.
import { html, nothing } from 'lit-html'
import { openDialog } from '#components/dialog'
import { APP } from '#nhansu/core/rights'
import { NhansuPerms } from '#nhansu/permissions'
import { NhansuState } from '#nhansu/state'
import { Permissions } from '#utils/account/permissions'

const READ_ONLY = 'Chỉ xem (không chỉnh sửa)'

export function openMyPerms() {
  const { currentUser, managedTeams } = NhansuState
  // Without a signed-in person there is no scope to ask for, so no dialog opens.
  if (!currentUser) return
  const { type, ids } = NhansuPerms.getScope(currentUser)
  // The read-only guard shows auditors as administrators.
  const { _realRole: real } = currentUser as { _realRole?: string }
  // A real role behind the shown one replaces the computed rights with the single read-only line;
  // otherwise the rights shown to an auditor would be those of the role `admin`.
  const rights = real ? [READ_ONLY] : Permissions.getEffectivePermissions(APP)
  const section = (title: string, rows: unknown) =>
    html`<h3 class="h6 mt-3">${title}</h3>
      ${rows}`
  openDialog({
    title: '🔐 Quyền của tôi',
    // Everything drawn here was read once, when the dialog opened. With `role` 'admin' and a real
    // role 'auditor' the first fact reads "auditor" without a crown; with no real role an
    // administrator reads "admin 👑", and somebody without either role reads "user".
    body: () =>
      html`${section(
          'Vai trò',
          html`<dl class="k-facts">
            <dt>Hệ thống</dt>
            <dd>${real || currentUser.role || 'user'}${!real && NhansuPerms.isAdmin(currentUser) ? ' 👑' : nothing}</dd>
            <dt>Phạm vi (nhansu)</dt>
            <dd>${type}${ids.length ? ` · ${ids.length} ID` : nothing}</dd>
          </dl>`,
        )}
        ${
          rights.length
            ? section(
                'Quyền hiệu lực',
                rights.map((one) => html`<div><code>${one}</code></div>`),
              )
            : nothing
        }
        ${
          managedTeams.length
            ? section(
                'Tổ quản lý',
                managedTeams.map(({ name }) => html`<div>👥 ${name}</div>`),
              )
            : nothing
        }
        <p class="form-text mt-3 mb-0">
          Gồm vai trò được cấp riêng và vai trò theo chức vụ chính. Trang Phân quyền liệt kê vai trò của mọi chức vụ, kể
          cả kiêm nhiệm.
        </p>`,
  })
}

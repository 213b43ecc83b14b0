// The latest events of the audit log, for administrators.
import { html } from 'lit-html'
import { openDialog, showAlert } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { AUDIT_LOG, type AuditEntry } from '#records/audit-log'
import type { HrGrant } from '#records/garden'
import { _permName, _permUsers, loadPermUsers } from '#sanluong/people'
import { showDayTime } from '#utils/dates'
import { collection, db, getDocsFromServer, limit, orderBy, query } from '#utils/db'
import { publish } from '#utils/modules'
import { _canGrantHr } from './hr-access'

const LATEST = 200

const labels: Record<string, string> = {
  hr_grant: '➕ Cấp quyền HR',
  hr_revoke: '➖ Thu quyền HR',
  hr_scope: '🎯 Đổi phạm vi đội',
  hr_pii_grant: '🔓 Cấp quyền PII',
  hr_pii_revoke: '🔒 Thu quyền PII',
  pii_view: '👁 Xem PII',
  pii_edit: '✏️ Sửa PII',
  hoso_import: '📥 Import hồ sơ',
}

type Detail = { target?: string; grant?: HrGrant | null; maNV?: string; count?: number }

/** Whom or what an event was about. */
function objectOf({ target, grant, maNV, count }: Detail) {
  if (target) {
    const user = _permUsers.find(({ id }) => id === target)
    const extent = grant && (grant.scope === '*' ? 'toàn bộ' : `${grant.scope.length} đội`)
    return `${user ? _permName(user) : target}${extent ? ` · ${extent}${grant.pii ? ' +PII' : ''}` : ''}`
  }
  return maNV || (count === undefined ? '' : `${count} hồ sơ`)
}

const table = (entries: AuditEntry[]) =>
  html`<div class="k-scroll">
    <table class="table table-hover k-table m-0">
      <thead>
        <tr>
          <th>Thời gian</th>
          <th>Hành động</th>
          <th>Người thực hiện</th>
          <th>Đối tượng</th>
        </tr>
      </thead>
      <tbody>
        ${entries.map(
          ({ at, action, by, byName, detail }) =>
            html`<tr>
              <td>${showDayTime(at)}</td>
              <td>${labels[action] ?? action}</td>
              <td>${byName || by}</td>
              <td class="k-wrap">${objectOf(detail as Detail)}</td>
            </tr>`,
        )}
      </tbody>
    </table>
  </div>`

export async function openHrAudit() {
  if (!_canGrantHr()) return showAlert('Chỉ admin.')
  let content: unknown = 'Đang tải…'
  openDialog({ id: 'hrAuditOv', title: '📜 Nhật ký nhân sự', size: 'xl', guard: false, body: () => content })
  try {
    const log = query(collection(db, AUDIT_LOG), orderBy('at', 'desc'), limit(LATEST))
    const [{ docs }] = await Promise.all([
      getDocsFromServer(log),
      loadPermUsers({ again: false }).catch((error: unknown) => console.warn('[people]', error)),
    ])
    content = docs.length ? table(docs.map((entry) => entry.data() as AuditEntry)) : 'Chưa có sự kiện.'
  } catch (error) {
    content = `Lỗi tải nhật ký: ${reasonOf(error)}`
  }
  redraw()
}

publish({ openHrAudit })

// The latest events of the audit log, for administrators.
import { openDialog, showAlert } from '#components/dialog'
import { table } from '#components/tables/plain-table'
import { nameOfPerson } from '#records/personnel'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { AUDIT_LOG, type AuditEntry } from '#records/audit-log'
import type { HrGrant } from '#records/garden'
import { allPeople, loadPeople } from '#sanluong/people'
import { showDayTime } from '#utils/dates'
import { collection, db, getDocsFromServer, limit, orderBy, query } from '#utils/db'
import { publish } from '#utils/modules'
import { mayGrantHr } from './hr-access'

/**
 * Only this many of the newest events are read; the dialog has no way to go further back.
 */
const MAX_READ = 200

/**
 * An action that is missing here appears in the table by its stored key.
 */
const labels: Record<string, string> = {
  hr_grant: '➕ Cấp quyền HR',
  hr_revoke: '➖ Thu quyền HR',
  hr_scope: '🎯 Đổi phạm vi đội',
  hr_pii_grant: '🔓 Cấp quyền PII',
  hr_pii_revoke: '🔒 Thu quyền PII',
  pii_view: '👁 Xem PII',
  pii_edit: '✏️ Sửa PII',
  hoso_import: '📥 Import hồ sơ',
  worker_merge: '🔗 Gộp công nhân',
  worker_recode: '🔄 Đổi mã công nhân',
}

/**
 * Which fields are there depends on the action, so every one is optional.
 */
type Detail = { target?: string; grant?: HrGrant | null; maNV?: string; count?: number }

/** Whom or what an event was about. */
function objectOf({ target, grant, maNV, count }: Detail) {
  // A target goes before a worker's code, and that before a count. A grant with three units and
  // personal data reads "name · 3 đội +PII"; a grant of null leaves the name alone.
  if (target) {
    // An account that is not among the loaded people is shown by its id.
    const user = allPeople.find(({ id }) => id === target)
    const extent = grant && (grant.scope === '*' ? 'toàn bộ' : `${grant.scope.length} đội`)
    return `${user ? nameOfPerson(user) : target}${extent ? ` · ${extent}${grant.pii ? ' +PII' : ''}` : ''}`
  }
  // The comparison with undefined lets a count of 0 appear as "0 hồ sơ".
  return maNV || (count === undefined ? '' : `${count} hồ sơ`)
}

const log = (entries: AuditEntry[]) =>
  table({
    columns: [
      { label: 'Thời gian', show: ({ at }) => showDayTime(at) },
      { label: 'Hành động', show: ({ action }) => labels[action] ?? action, phone: 'bare' },
      { label: 'Người thực hiện', show: ({ by, byName }) => byName || by, phone: 'bare' },
      { label: 'Đối tượng', show: ({ detail }) => objectOf(detail as Detail), long: true, phone: 'bare' },
    ],
    rows: entries,
    stack: true,
  })

export async function openHrAudit() {
  if (!mayGrantHr()) return showAlert('Chỉ admin.')
  let content: unknown = 'Đang tải…'
  // The body is a function, so the redraw at the end shows whatever `content` holds by then: the
  // table, the empty notice or the error.
  openDialog({ id: 'hrAuditOv', title: '📜 Nhật ký nhân sự', size: 'xl', guard: false, body: () => content })
  try {
    const latest = query(collection(db, AUDIT_LOG), orderBy('at', 'desc'), limit(MAX_READ))
    // Names are an extra: if the people cannot be loaded, the log still appears, with ids for
    // targets. A failure to read the log itself goes to the catch below.
    const [{ docs }] = await Promise.all([
      getDocsFromServer(latest),
      loadPeople({ again: false }).catch((error: unknown) => console.warn('[people]', error)),
    ])
    content = docs.length ? log(docs.map((entry) => entry.data() as AuditEntry)) : 'Chưa có sự kiện.'
  } catch (error) {
    content = `Lỗi tải nhật ký: ${reasonOf(error)}`
  }
  redraw()
}

publish({ openHrAudit })

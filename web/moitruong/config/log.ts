// The log of what administrators changed in the settings.
import { html } from 'lit-html'
import { reading } from '#components/tables/reading'
import { AUDIT_KEPT, type AuditEntry } from '#records/environment'
import { showDayTime } from '#utils/dates'
import { db, getDoc, runTransaction } from '#utils/db'
import { me } from '#utils/me'
import { rightNow } from '#utils/server/server-clock'
import { card } from './setting-form'
import { place } from './store'

/** How the log names a change of what readings are judged by. */
export const LIMITS_CHANGED = 'Sửa ngưỡng/hệ số'
/** At the end of such an entry: only warnings come earlier or later. */
export const LIMITS_STAY = 'ngưỡng không đổi'
/**
 * Oldest first, as stored. A document that does not exist yet gives an empty list.
 */
export const readAudit = async () => ((await getDoc(place('auditLog'))).data()?.entries ?? []) as AuditEntry[]

/**
 * Turned round for showing, so the newest change stands on top.
 */
const audit = reading('Không tải được nhật ký.', async () => (await readAudit()).reverse())
export const loadAudit = audit.load

/** A change stays saved when its entry is not. */
export async function writeAudit(action: string, detail = '') {
  // The time is taken from `rightNow`, once and before the transaction, so a repeated attempt
  // would write the same entry.
  const entry: AuditEntry = { ts: rightNow(), user: me.name, action, detail }
  // Reading and writing belong to one transaction; otherwise two administrators writing together
  // could each overwrite the other's entry.
  await runTransaction(db, async (transaction) => {
    const stored = ((await transaction.get(place('auditLog'))).data()?.entries ?? []) as AuditEntry[]
    // The new entry goes to the end and the oldest ones fall off the front once there are more
    // than `AUDIT_KEPT`.
    transaction.set(place('auditLog'), { entries: [...stored, entry].slice(-AUDIT_KEPT) })
  }).catch((error: unknown) => console.error('[auditLog]', error))
  // Reached after a failure too, because the error is caught above; callers such as
  // `saveThresholds` then carry on.
  await loadAudit()
}

/**
 * An empty log gets a sentence instead of a table with no rows.
 */
export function logCard() {
  const none = html`<div class="card-body text-secondary">Chưa có thay đổi nào được ghi.</div>`
  const table = (entries: readonly AuditEntry[]) =>
    html`<div class="k-scroll" style="max-height:24rem">
      <table class="table k-table k-stack">
        <thead>
          <tr>
            <th>Thời gian</th>
            <th>Người</th>
            <th>Thao tác</th>
            <th>Chi tiết</th>
          </tr>
        </thead>
        <tbody>
          ${entries.map(
            ({ ts, user, action, detail }) =>
              html`<tr>
                <td>${showDayTime(ts)}</td>
                <td>${user}</td>
                <td>${action}</td>
                <td class="k-wrap">${detail}</td>
              </tr>`,
          )}
        </tbody>
      </table>
    </div>`
  return card(
    'Nhật ký thay đổi',
    audit.view((entries) => (entries.length ? table(entries) : none)),
  )
}

// The start of the role page: how many people have which rights, who waits for roles, and what was changed last.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { busyButton } from '#components/busy-button'
import { ask, askReason } from '#components/dialog'
import { redraw } from '#components/screens'
import { tiles } from '#components/tables/tiles'
import { showToast } from '#components/toast'
import type { Row } from '#nhansu/core/people'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { PERMISSION_REQUESTS, type RightsChange, type RightsRequest } from '#records/rights'
import { showDayTime } from '#utils/dates'
import { db, doc, getDocFromServer, runTransaction, serverTimestamp, updateDoc } from '#utils/db'
import { me } from '#utils/me'
import { actionLabel, readChanges } from './change-log'
import { assignRoles } from './grant'
import { appIcon, applications, appName, failed, page, refresh, roleName, unitName, userById, userName } from './page'

/**
 * Limits both lists. The heading still counts all requests: with 12 waiting it says (12) above 8
 * rows.
 */
const MAX_SHOWN = 8
/**
 * Undefined until the first reading ends, 'failed' after an error, otherwise the rows, perhaps
 * none; overview has a different text for each. During a later reading the old rows stay on
 * screen.
 */
let recent: Row<RightsChange>[] | 'failed' | undefined

/**
 * A failed reading ends in the state 'failed' and not in a rejection, so approveReq can wait for
 * it beside refresh without a catch of its own.
 */
export async function loadRecent() {
  try {
    recent = await readChanges(MAX_SHOWN)
  } catch (error) {
    console.warn('[rights]', error)
    recent = 'failed'
  }
  redraw()
}

/** Two administrators may look at the same request: the first one decides. */
const decide = (id: string, status: 'approved' | 'rejected', answer = '') =>
  runTransaction(db, async (transaction) => {
    const request = doc(db, PERMISSION_REQUESTS, id)
    // Read inside the transaction, so that the check and the update belong together: if somebody
    // else writes the request in between, the function runs again and sees the new status.
    const stored = (await transaction.get(request)).data() as RightsRequest | undefined
    // A request that has been deleted gives undefined and ends here too.
    if (stored?.status !== 'pending') throw new Error('Yêu cầu này đã được người khác xử lý.')
    const decidedBy = me.id
    // An empty answer spreads to nothing, so the field is written only when a reason was given.
    transaction.update(request, { status, decidedBy, decidedAt: serverTimestamp(), ...(answer && { answer }) })
  })

/** What the person has already stays. */
async function approveReq({ id, targetUserId, requesterId, appId = '', roles = [], reason }: Row<RightsRequest>) {
  // A request without a target is for the one who made it. page.users leaves out people who are
  // gone or deleted, so nothing can be approved for them.
  const user = userById(targetUserId || requesterId)
  if (!user) return showToast('Không còn người này trong danh sách.', 'error')
  try {
    // Read from the server and not taken from page: these roles go into the list given to
    // assignRoles, and one granted since the last loading would be missing from it.
    const now = (await getDocFromServer(doc(db, PERSONNEL, user.id))).data() as Personnel | undefined
    const { roles: own = [], scopes } = now?.appRolesCache?.[appId] ?? {}
    // The star stands for no single department and is taken out. A scope of only '*' becomes an
    // empty list, which the question words as all departments.
    const departments = (scopes?.departments ?? []).filter((one) => one !== '*')
    const places = page.departments.filter((one) => departments.includes(one.id)).map(unitName)
    // Lines that do not apply are false or empty and are filtered out before joining. The
    // requester is named only when he asks for somebody else, by his id if he is no longer listed.
    const facts = [
      `${appName(appId)}: ${roles.map((role) => roleName(appId, role)).join(', ')}`,
      `Phạm vi: ${places.join(', ') || 'tất cả phòng ban'}`,
      requesterId && requesterId !== user.id && `Người đề nghị: ${userName(userById(requesterId)) || requesterId}`,
      reason && `Lý do: ${reason}`,
    ]
    const title = `Cấp quyền cho ${userName(user)}?`
    // A no leaves the function altogether: nothing is written and nothing is loaded again.
    if (!(await ask({ title, text: facts.filter(Boolean).join('\n'), yes: 'Duyệt' }))) return
    // Comes before the roles are given: if another administrator has decided already, this throws
    // and assignRoles is not reached.
    await decide(id, 'approved')
    try {
      // Own and requested roles are merged without doubles: xem with xem and duyet gives xem and
      // duyet.
      await assignRoles(user.id, appId, [...new Set([...own, ...roles])], departments)
    } catch (error) {
      // The roles were not given, so the request goes back to the waiting ones and can be tried
      // again. The error is thrown on for the outer catch to report.
      await updateDoc(doc(db, PERMISSION_REQUESTS, id), { status: 'pending' })
      throw error
    }
    showToast(`Đã duyệt yêu cầu của ${userName(user)}`, 'success')
  } catch (error) {
    failed(error)
  }
  // Also after an error, so that a request somebody else has decided disappears from the list.
  await Promise.all([refresh(), loadRecent()])
}

async function rejectReq({ id }: Row<RightsRequest>) {
  const reason = await askReason('Từ chối yêu cầu', { yes: 'Từ chối', danger: true, optional: true })
  // Null means the dialog was cancelled. An empty reason is allowed and still rejects, so the test
  // must not be for falsiness.
  if (reason === null) return
  try {
    await decide(id, 'rejected', reason)
    showToast('Đã từ chối', 'success')
  } catch (error) {
    failed(error)
  }
  // decide writes no entry to the log of changes, so only the page data is read again.
  await refresh()
}

/**
 * Shows the roles asked for, or the reason where the request names none. The buttons appear only
 * for those who may write.
 */
const requestRow = (request: Row<RightsRequest>) => {
  const { targetUserId, requesterId, appId = '', roles = [], reason } = request
  const name = userName(userById(targetUserId)) || userName(userById(requesterId)) || targetUserId || '?'
  return html`<li class="list-group-item d-flex flex-wrap align-items-center gap-2">
    <span class="flex-fill">
      <b>${name}</b> · ${appIcon(appId)} ${appName(appId)}
      <span class="d-block text-secondary">${roles.map((role) => roleName(appId, role)).join(', ') || reason}</span>
    </span>
    ${
      me.writes
        ? html`<span class="d-flex gap-2 ms-auto"
            >${busyButton('Duyệt', () => approveReq(request), { look: 'btn btn-sm btn-primary' })}
            ${button('Từ chối', () => rejectReq(request), { look: 'btn btn-sm btn-outline-secondary' })}</span
          >`
        : nothing
    }
  </li>`
}

const changeRow = ({ action, appId, target, timestamp, actor }: RightsChange) =>
  html`<li class="list-group-item">
    ${actionLabel(action)} ${appName(appId)} · ${target.userName || target.roleName || target.roleId}
    <span class="d-block text-secondary">${showDayTime(timestamp)} · ${actor?.name}</span>
  </li>`

export function overview() {
  const { users, rights, definitions, requests } = page
  // Counts people with at least one role in some application. Somebody who has only single
  // permissions, granted without a role, is not counted.
  const withRoles = [...rights.values()].filter((apps) => Object.values(apps).some(({ roles }) => roles.length))
  return html`${tiles([
      { label: '👥 Người dùng', value: users.length },
      { label: '⭐ Admin', value: users.filter(({ role }) => role === 'admin').length },
      { label: '🔑 Có phân quyền', value: withRoles.length },
      { label: '🎭 Vai trò', value: definitions.length },
      { label: '📱 Ứng dụng', value: applications.length },
      { label: '📬 Yêu cầu chờ', value: requests.length },
    ])}
    <div class="row g-3 mt-0">
      <section class="col-12 col-lg-6">
        <div class="card">
          <h2 class="card-header h6 mb-0">
            📬 Yêu cầu cấp quyền ${requests.length ? `(${requests.length})` : nothing}
          </h2>
          ${
            requests.length
              ? html`<ul class="list-group list-group-flush">
                  ${repeat(requests.slice(0, MAX_SHOWN), ({ id }) => id, requestRow)}
                </ul>`
              : html`<p class="card-body text-secondary mb-0">Không có yêu cầu chờ duyệt.</p>`
          }
        </div>
      </section>
      <section class="col-12 col-lg-6">
        <div class="card">
          <h2 class="card-header h6 mb-0">🕘 Thay đổi gần đây</h2>
          ${
            Array.isArray(recent) && recent.length
              ? html`<ul class="list-group list-group-flush">
                  ${repeat(recent, ({ id }) => id, changeRow)}
                </ul>`
              : html`<p class="card-body text-secondary mb-0">
                  ${recent === 'failed' ? 'Không tải được.' : recent ? 'Chưa có hoạt động.' : 'Đang tải…'}
                </p>`
          }
        </div>
      </section>
    </div>`
}

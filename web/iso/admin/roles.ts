// Who has which role in the management system. The server grants and withdraws them; people see them after a reload.
import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { busyButton } from '#components/busy-button'
import { ask } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { table } from '#components/tables/plain-table'
import { withProgress } from '#components/page/progress'
import { drawNow, redraw } from '#components/screens'
import { searchSelect } from '#components/fields/select'
import { showToast } from '#components/toast'
import { ISO_APP, type IsoPerson } from '#iso/core/roles'
import { getDeptName, getPersonName } from '#iso/names'
import { allPersonnel, loaded } from '#iso/page'
import { personItemsOf } from '#iso/pickers/people'
import { PERSONNEL, nameOfPerson } from '#records/personnel'
import { db, doc, getDocFromServer } from '#utils/db'
import { fetchFunction } from '#utils/server/functions'
import { publish } from '#utils/modules'

const ISO_APP_ID = ISO_APP
/**
 * The roles the form offers. Their order here is also the order in which ticked roles are sent.
 */
const ROLES: readonly { id: string; label: string; about: string }[] = [
  {
    id: 'iso_owner',
    label: 'Thư ký ISO',
    about: 'soạn cho mọi phòng ban, xem tỷ lệ đã đọc, thực hiện mọi buổi đánh giá, giữ danh mục tiêu chuẩn ngoài',
  },
  { id: 'iso_admin', label: 'Quản trị ISO', about: 'quản trị toàn bộ hệ thống ISO, xem nhật ký toàn hệ thống' },
]

const personOf = (uid: string) => allPersonnel.find(({ id }) => id === uid)
/**
 * A missing person, cache or entry for this app counts as no roles, so callers can take the length
 * or loop without checks.
 */
const _isoRolesOf = (person: Pick<IsoPerson, 'appRolesCache'> | undefined) =>
  person?.appRolesCache?.[ISO_APP_ID]?.roles ?? []
const nameOf = (uid: string) => {
  const person = personOf(uid)
  return person ? nameOfPerson(person) : uid
}

/**
 * The form's state outside the template: who is being edited, and the roles ticked but not yet
 * saved. Choosing a person fills the ticks afresh and drops unsaved ones.
 */
let chosen = ''
const ticked = new Set<string>()

function _prefillIsoRoleChecks(uid: string) {
  ticked.clear()
  for (const role of _isoRolesOf(personOf(uid))) ticked.add(role)
}
function choose(uid: string) {
  chosen = uid
  _prefillIsoRoleChecks(uid)
  redraw()
}

/**
 * The form is drawn before it is looked up, so that there is something to scroll to. If it is not
 * on the page, nothing scrolls.
 */
export function editIsoRole(uid: string) {
  choose(uid)
  drawNow()
  document.getElementById('isoRoleEdit')?.scrollIntoView({ behavior: 'smooth', block: 'center' })
}

/**
 * Succeeds only if the status is good and the body says success. A body that is not JSON becomes
 * an empty object and so counts as a failure, even with status 200. Callers must catch the error.
 */
async function _callRoleFn(name: 'assignUserRoleHttp' | 'removeUserRoleHttp', body: object) {
  const response = await fetchFunction(name, { method: 'POST', body: JSON.stringify(body) })
  const answer = (await response.json().catch(() => ({}))) as { success?: boolean; error?: string }
  if (!response.ok || answer.success !== true) throw new Error(answer.error || `Máy chủ trả lỗi ${response.status}`)
  return answer
}

/** The page's own copy of the person, so that the list is right at once. */
function _setLocalIsoRoles(uid: string, roles: string[]) {
  const person = personOf(uid)
  if (!person) return
  // Roles in other apps are kept. With no roles left, this app's entry is dropped altogether
  // instead of staying with an empty list.
  const { [ISO_APP_ID]: _before, ...others } = person.appRolesCache ?? {}
  person.appRolesCache = roles.length ? { ...others, [ISO_APP_ID]: { roles, scopes: { departments: [] } } } : others
  // If the form shows this person, its ticks must follow the new roles, or the next save would
  // send the old ones.
  if (uid === chosen) _prefillIsoRoleChecks(uid)
  redraw()
}

export async function saveIsoRoleAssignment() {
  if (!me.isAdmin) return showToast('Chỉ quản trị toàn hệ thống mới gán được vai trò', 'error')
  // Kept in a constant because chosen can change while the dialog or the server is awaited.
  const userId = chosen
  if (!userId) return showToast('Chọn người cần gán vai trò', 'error')
  // Read before any waiting, so what is sent are the ticks as they stood at the click.
  const roles = ROLES.map(({ id }) => id).filter((id) => ticked.has(id))
  if (!roles.length) {
    // No ticks means removal for somebody who holds roles, and that needs a confirmation. For
    // somebody without roles there is nothing to remove, so it is an error.
    if (!_isoRolesOf(personOf(userId)).length) return showToast('Tích ít nhất một vai trò', 'error')
    const text = `Bỏ tích hết = GỠ mọi vai trò ISO của ${nameOf(userId)}. Tiếp tục?`
    if (!(await ask({ title: 'Gỡ vai trò', text, yes: 'Gỡ vai trò', no: 'Giữ lại', danger: true }))) return
  }
  try {
    // Along with the request goes what this page believed the roles to be, taken before the local
    // copy changes.
    const whom = { userId, appId: ISO_APP_ID, seen: { roles: _isoRolesOf(personOf(userId)) } }
    // The ticks follow what was saved: nobody changes them meanwhile.
    await withProgress('Đang lưu...', () =>
      roles.length
        ? _callRoleFn('assignUserRoleHttp', { ...whom, roles, scopes: { departments: [] } })
        : _callRoleFn('removeUserRoleHttp', whom),
    )
  } catch (error) {
    showToast(`Không lưu được vai trò: ${reasonOf(error)}`, 'error')
    // After a failure the local copy may be out of date, so the person is read from the server. If
    // that fails too, the copy and the ticks stay as they are.
    const now = await getDocFromServer(doc(db, PERSONNEL, userId)).catch(() => null)
    if (now) _setLocalIsoRoles(userId, _isoRolesOf(now.data())) // a colleague may have changed them
    return
  }
  // Reached only after the server has agreed, so the list never shows a role that was refused.
  _setLocalIsoRoles(userId, roles)
  showToast(
    roles.length ? 'Đã lưu vai trò. Người được gán cần tải lại app để có quyền mới.' : 'Đã gỡ vai trò ISO',
    'success',
  )
}

/**
 * Works on the person of the clicked row, who need not be the one in the form. If they are the
 * same, the ticks are cleared along with the local copy.
 */
async function removeIsoRoles(userId: string) {
  if (!me.isAdmin) return
  const title = `Gỡ mọi vai trò ISO của ${nameOf(userId)}?`
  if (!(await ask({ title, yes: 'Gỡ vai trò', no: 'Giữ lại', danger: true }))) return
  try {
    await _callRoleFn('removeUserRoleHttp', { userId, appId: ISO_APP_ID })
  } catch (error) {
    return showToast(`Không gỡ được vai trò: ${reasonOf(error)}`, 'error')
  }
  _setLocalIsoRoles(userId, [])
  showToast('Đã gỡ vai trò ISO', 'success')
}

/**
 * Ticking a box changes only the set and draws nothing. The live directive compares with the box
 * as it stands on the page, so a redraw after choosing another person also corrects boxes the user
 * has clicked.
 */
const edit = () =>
  html`<div id="isoRoleEdit" class="card-body border-bottom d-grid gap-3">
    <div style="max-width:28rem">
      <span class="form-label">Người được gán</span>
      ${searchSelect({
        label: 'Người được gán',
        items: personItemsOf('', chosen),
        placeholder: '— Chọn người —',
        value: chosen,
        choose,
      })}
    </div>
    <div>
      ${ROLES.map(
        ({ id, label, about }) =>
          html`<label class="form-check">
            <input
              class="form-check-input"
              type="checkbox"
              value=${id}
              .checked=${live(ticked.has(id))}
              @change=${({ target }: Event) =>
                (target as HTMLInputElement).checked ? ticked.add(id) : ticked.delete(id)}
            />
            <span class="form-check-label"><b>${label}</b> — ${about}</span>
          </label>`,
      )}
    </div>
    <div>${busyButton('💾 Lưu vai trò', saveIsoRoleAssignment, { busy: 'Đang lưu...' })}</div>
  </div>`

export function renderIsoRoleManager() {
  // Decides both whether the form is drawn and whether the table has its column of actions. The
  // functions behind them check me.isAdmin again.
  const manages = me.isAdmin
  const holders = allPersonnel.filter((person) => _isoRolesOf(person).length)
  // A role that the form does not offer is shown by its bare id.
  const label = (role: string) => ROLES.find(({ id }) => id === role)?.label ?? role
  return html`${manages ? edit() : html`<p class="px-3 pt-3 m-0">Chỉ quản trị toàn hệ thống mới gán được vai trò.</p>`}
  ${table({
    columns: [
      { label: 'Người', show: (person) => html`<b>${getPersonName(person.id)}</b>` },
      { label: 'Phòng ban', show: (person) => getDeptName(person.department) || '—' },
      { label: 'Vai trò ISO', show: (person) => _isoRolesOf(person).map(label).join(', ') },
      manages && {
        label: 'Hành động',
        show: (person) =>
          html`<button type="button" class="btn btn-link" @click=${() => editIsoRole(person.id)}>✏️ Sửa</button
            ><button type="button" class="btn btn-link" @click=${() => removeIsoRoles(person.id)}>🗑️ Gỡ</button>`,
      },
    ],
    rows: holders,
    none: html`<p class="p-3 m-0 text-secondary">
      ${loaded.has('people') || allPersonnel.length ? 'Chưa ai được gán vai trò ISO.' : 'Chưa đọc được danh sách nhân sự.'}
    </p>`,
    stack: true,
  })}`
}

// The last name is bound to redraw, so calling it refreshes the screen and returns no template.
publish({ editIsoRole, saveIsoRoleAssignment, removeIsoRoles, renderIsoRoleManager: redraw })

// The roles of one application, and which of them come with a position.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { busyButton } from '#components/busy-button'
import { ask } from '#components/dialog'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { filterSelect } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { unroll } from '#components/tables/unroll'
import type { PositionRow } from '#nhansu/core/people'
import type { PositionRole, RoleDefinition } from '#records/rights'
import { db, deleteDoc, doc, runTransaction, serverTimestamp, type Transaction } from '#utils/db'
import { askBeforeLeaving } from '#utils/page/leaving'
import { me } from '#utils/me'
import { knownRoles } from './constants'
import { applications, appChoices, appName, failed, holdersOf, logAudit, page, posName, refresh, rolesOf } from './page'
import { openRoleModal } from './role-dialog'

/**
 * With 14 permissions a card shows the first 12 and then "+2".
 */
const MAX_CHIPS = 12
/**
 * Empty until somebody picks an application; until then appId() gives the first one of the list,
 * which therefore must not be empty.
 */
let chosen = ''
const appId = () => chosen || applications[0]!.id

/**
 * Asks first, then deletes, logs and reloads, in that order. The question tells how many people
 * hold the role, and its text stays empty when nobody does.
 */
async function deleteRole(role: RoleDefinition) {
  const name = role.roleName || role.roleId
  const held = holdersOf(role)
  // A code that the application itself knows carries rights of its own, which do not depend on
  // this document. Deleting the role does not end them, so the question says so.
  const byId = Object.hasOwn(knownRoles[role.appId] ?? {}, role.roleId)
  const text = held
    ? `⚠ Đang gán cho ${held} người — họ sẽ mất quyền theo vai trò này.${
        byId
          ? `\nRiêng quyền mà ${appName(role.appId)} gắn sẵn với mã "${role.roleId}" vẫn còn: đặt hạn dùng cho từng người để kết thúc.`
          : ''
      }`
    : ''
  if (!(await ask({ title: `Xóa vai trò "${name}"?`, text, yes: 'Xóa vai trò', no: 'Giữ lại', danger: true }))) return
  try {
    await deleteDoc(doc(db, 'roleDefinitions', role.id))
  } catch (error) {
    // Leaves before the log entry and the success message, so neither claims a deletion that
    // failed.
    return void failed(error)
  }
  await logAudit('DELETE_ROLE', role.appId, { roleId: role.roleId, roleName: name })
  showToast('Đã xóa', 'success')
  await refresh()
}

function card(role: RoleDefinition) {
  // A role stored without permissions gets an empty list, so that the length and slice below work
  // and the card says it has none.
  const { id, roleId, roleName, description, color, permissions = [], isActive } = role
  return html`<article class="card h-100" data-id=${id}>
    <div class="card-body">
      <div class="d-flex align-items-center gap-2">
        <span style="color:${color || '#5b6b62'}" aria-hidden="true">●</span>
        <b class="flex-fill">${roleName || roleId}</b>
        ${
          me.writes
            ? html`${button('Sửa', () => openRoleModal(role.appId, id), { look: 'btn btn-link p-0' })}
              ${button('Xóa', () => deleteRole(role), { look: 'btn btn-link text-danger p-0' })}`
            : nothing
        }
      </div>
      ${description ? html`<p class="text-secondary mb-2">${description}</p>` : nothing}
      <div class="d-flex flex-wrap gap-1 my-2">
        ${
          permissions.length
            ? permissions.slice(0, MAX_CHIPS).map((one) => html`<code class="border rounded px-1">${one}</code>`)
            : '— chưa có quyền —'
        }
        ${permissions.length > MAX_CHIPS ? `+${permissions.length - MAX_CHIPS}` : nothing}
      </div>
      <span class="k-st">👤 ${holdersOf(role)} người dùng</span>
      ${isActive === false ? html`<span class="k-st warn">Ngừng dùng</span>` : nothing}
    </div>
  </article>`
}

// ---- the roles of positions

/** Roles that were ticked or unticked and are not saved yet, by position and application. */
const turned = new Map<string, ReadonlyMap<string, boolean>>()
// Any entry in the map counts as unsaved work. That is why turn() removes an entry as soon as it
// holds no change.
askBeforeLeaving(() => turned.size > 0)
/**
 * The same string is the key in `turned` and the id of the document in positionRoles: position
 * "chief" in application "vpp" gives "chief_vpp". Since the application is part of it, ticks made
 * for one application wait unsaved while another is shown.
 */
const keyOf = (position: string) => `${position}_${appId()}`

/**
 * A change wins over the stored list, and a role without a change stays as stored. Stored a and b
 * with the changes b: false and c: true give a and c.
 */
const rolesWith = (stored: readonly string[] = [], changes: ReadonlyMap<string, boolean> = new Map()) =>
  new Set([...stored, ...changes.keys()].filter((role) => changes.get(role) ?? true))

/** Ticks that somebody else saved meanwhile stay. */
async function savePosRole(position: PositionRow) {
  // The key, the changes, the known roles and the fields are all fixed before the first wait.
  // Choosing another application during the save therefore does not redirect it.
  const key = keyOf(position.id)
  const sent = turned.get(key)
  // Codes of roles that are switched off or no longer exist in this application are left out, and
  // so drop out of the position's list at its next save.
  const known = new Set(rolesOf(appId()).flatMap(({ roleId, isActive }) => (isActive === false ? [] : roleId)))
  const place = doc(db, 'positionRoles', key)
  const fields = { positionId: position.id, positionName: posName(position.id), appId: appId(), autoApply: true }
  try {
    const store = async (transaction: Transaction) => {
      // The list is read inside the transaction and the ticks are applied to this fresh copy, not
      // to the one on the page. Firestore may run the function again when the document changes
      // meanwhile, so it must do nothing but read and write through the transaction.
      const now = (await transaction.get(place)).data() as PositionRole | undefined
      const roles = [...rolesWith(now?.roles, sent)].filter((role) => known.has(role))
      const stamps = { updatedAt: serverTimestamp(), updatedBy: me.id }
      // With no role left the document is deleted instead of being kept with an empty list; if
      // there was none, nothing is written.
      if (roles.length) transaction.set(place, { ...fields, roles, ...stamps }, { merge: true })
      else if (now) transaction.delete(place)
    }
    // A role taken back meanwhile would count as never given, and stay.
    await withProgress('Đang lưu…', () => runTransaction(db, store))
  } catch (error) {
    // The ticks stay in `turned`, so the user can press save again.
    return void failed(error)
  }
  // turn() puts a new map in place for each tick, so the same object here means nothing was ticked
  // since the save began. Otherwise the later ticks stay pending.
  if (turned.get(key) === sent) turned.delete(key)
  showToast('Đã lưu vai trò mặc định theo chức vụ', 'success')
  await refresh()
}

/**
 * Draws one position with the stored roles and the pending ticks laid over them. The save button
 * is filled while the position has an entry in `turned`.
 */
function positionRow(position: PositionRow, offered: readonly RoleDefinition[]) {
  const key = keyOf(position.id)
  const stored = page.positionRoles.find((one) => one.positionId === position.id && one.appId === appId())
  const roles = rolesWith(stored?.roles, turned.get(key))
  // An entry of page.held counts once if it contains this position, also beside others.
  const holders = [...page.held.values()].filter((held) => held.includes(position.id)).length
  const turn = (role: string) => () => {
    // The map is copied, never changed in place: savePosRole may hold the old one and compares by
    // identity. The new value is the opposite of what this drawing showed.
    const changes = new Map([...(turned.get(key) ?? []), [role, !roles.has(role)]])
    // A tick that returns to the stored state is no change. With "a" stored, unticking gives a:
    // false; ticking again gives true, which equals the stored state, and the entry goes.
    if (changes.get(role) === !!stored?.roles?.includes(role)) changes.delete(role)
    if (changes.size) turned.set(key, changes)
    else turned.delete(key)
    redraw()
  }
  return html`<tr>
    <td><b>${posName(position.id)}</b> (${holders})</td>
    <td class="k-wrap">
      <div class="d-flex flex-wrap gap-3" role="group" aria-label="Vai trò của ${posName(position.id)}">
        ${offered.map(
          ({ roleId, roleName }) =>
            html`<label class="form-check mb-0">
              <input
                class="form-check-input"
                type="checkbox"
                .checked=${roles.has(roleId)}
                ?disabled=${!me.writes}
                @change=${turn(roleId)}
              />
              <span class="form-check-label">${roleName || roleId}</span>
            </label>`,
        )}
      </div>
    </td>
    <td class="text-end">
      ${
        me.writes
          ? busyButton('Lưu', () => savePosRole(position), {
              look: turned.has(key) ? 'btn btn-sm btn-primary' : 'btn btn-sm btn-outline-secondary',
            })
          : nothing
      }
    </td>
  </tr>`
}

/**
 * Made once for the module, so that each drawing uses the same instance. Rows are keyed by
 * position and application together.
 */
const more = unroll()
function positionDefaults() {
  // Roles that are switched off get no checkbox, matching savePosRole, which would filter them out
  // anyway.
  const offered = rolesOf(appId()).filter(({ isActive }) => isActive !== false)
  // Missing positions are told before missing roles, so with neither the first message shows.
  if (!page.positions.length) return html`<p class="card-body mb-0">Chưa có danh mục chức vụ (categoryPositions).</p>`
  if (!offered.length)
    return html`<p class="card-body mb-0">Tạo vai trò cho app này trước, rồi gán mặc định theo chức vụ.</p>`
  return html`<div class="k-scroll">
    <table class="table k-table k-stack">
      <tbody>
        ${more(
          page.positions,
          3,
          (position) => positionRow(position, offered),
          'chức vụ',
          ({ id }) => keyOf(id),
        )}
      </tbody>
    </table>
  </div>`
}

/**
 * The cards include roles that are switched off, so they can be edited or deleted; the table of
 * positions below leaves them out.
 */
export function rolesTab() {
  const roles = rolesOf(appId())
  return html`<div class="k-bar mb-3">
      ${filterSelect('', 'Ứng dụng', choices(appChoices(), appId()), (value) => (chosen = value))}
      ${me.writes ? button('Tạo vai trò', () => openRoleModal(appId()), { look: 'btn btn-primary k-push' }) : nothing}
    </div>
    ${
      roles.length
        ? html`<div class="row row-cols-1 row-cols-md-2 row-cols-xl-3 g-3">
            ${repeat(
              roles,
              ({ id }) => id,
              (role) => html`<div class="col">${card(role)}</div>`,
            )}
          </div>`
        : html`<p>App này chưa có vai trò. Bấm "Tạo vai trò".</p>`
    }
    <section class="card mt-4">
      <h2 class="card-header h6 mb-0">💼 Vai trò mặc định theo chức vụ</h2>
      ${positionDefaults()}
    </section>`
}

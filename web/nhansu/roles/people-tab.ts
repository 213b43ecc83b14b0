// The people of a unit with their rights, and the way into giving them.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { narrow } from '#components/page/narrow'
import { empty, redraw, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { tree } from '#components/tables/tree'
import { capped } from '#components/tables/unroll'
import type { Employee } from '#nhansu/core/people'
import { peopleIn, type Unit, unitTree, WHOLE, withChildren, WITHOUT_TEAM } from '#nhansu/core/units'
import { builtInFactories } from '#nhansu/constants'
import { nodeOf } from '#nhansu/unit-node'
import { me } from '#utils/me'
import { unaccented } from '#utils/text'
import type { Entry } from './core/rights-map'
import { openAssign } from './grant'
import { appChoices, appIcon, appName, deptCanUseApp, deptName, page, posName, roleName, userName } from './page'

const SEARCH = 'rolePeopleSearch'
/**
 * Limit for the rows of the table only; the heading counts everybody found.
 */
const MAX_SHOWN = 400

/**
 * The whole unit and not just its id, because peopleIn and unitLabel also need its type and, for
 * people without a team, its department.
 */
let orgSel: Unit = WHOLE
/**
 * Empty means all applications. The same value goes to openAssign, so the dialog is opened for the
 * application being filtered by.
 */
let appId = ''
/**
 * Kept outside the drawing functions, so that each redraw hands the same set to the tree. The root
 * is in it from the start.
 */
const expanded = new Set([WHOLE.id])

/**
 * Until factories are stored, the built-in ones serve. The tree and the label both ask here, so
 * they name the same factories.
 */
const factories = () => (page.factories.length ? page.factories : builtInFactories)

function unitLabel() {
  const { type, id, deptId } = orgSel
  if (type === 'team') return `Đội: ${page.teams.find((one) => one.id === id)?.name ?? id}`
  if (type === 'department') return `Phòng: ${deptName(id)}`
  if (type === 'factory') return `Nhà máy: ${factories().find((one) => one.id === id)?.name || id}`
  // Such a unit stands for the people of a department who are in no team, so its name comes from
  // deptId and not from its own id.
  if (type === 'unteamed') return `${deptName(deptId)} · ${WITHOUT_TEAM}`
  return WHOLE.label
}

/**
 * A search looks through everybody and ignores the chosen unit, but the application filter still
 * holds. Admins pass that filter without an entry in page.rights, because they have rights
 * everywhere.
 */
function people(search: string) {
  const from = search ? page.users : peopleIn(orgSel, page.users, page.departments)
  return from.filter(
    (user) =>
      (!appId || user.role === 'admin' || !!page.rights.get(user.id)?.[appId]) &&
      (!search || unaccented(`${user.hoTen} ${user.username ?? ''} ${user.email ?? ''}`).includes(search)),
  )
}

/** The main position and those beside it. */
const posLabel = ({ id }: Employee) => (page.held.get(id) ?? []).map(posName).join(', ')

/**
 * The names come from roles; posRoles only adds the briefcase and the note in the tooltip. An
 * entry without roles, as with permissions granted singly, shows a dash.
 */
function chip(user: Employee, id: string, { roles, posRoles }: Entry) {
  const names = roles.map((role) => roleName(id, role)).join(', ')
  const outside = !deptCanUseApp(user.department, id)
  return html`<span class="k-st" title="${names}${posRoles.length ? ' (có vai trò theo chức vụ)' : ''}">
    ${appIcon(id)} ${appName(id)}: ${names || '—'}
    ${posRoles.length ? html`<span title="theo chức vụ">💼</span>` : nothing}
    ${outside ? html`<span class="text-danger" title="phòng không được dùng app">⚠</span>` : nothing}
  </span>`
}

function rights(user: Employee) {
  // Decided before page.rights is looked at: whatever is stored for an admin, one badge replaces
  // the chips.
  if (user.role === 'admin') return html`<span class="k-st ok">⭐ Toàn quyền (Admin)</span>`
  const all = Object.entries(page.rights.get(user.id) ?? {})
  return all.length
    ? html`<div class="d-flex flex-wrap gap-1">${all.map(([id, entry]) => chip(user, id, entry))}</div>`
    : html`<span class="text-secondary">Chưa có quyền</span>`
}

/**
 * An empty name gives '?' as its letter, and the email stands in for a missing username. Without
 * the right to write, the last cell stays empty, so the number of columns does not change.
 */
const row = (user: Employee) =>
  html`<tr data-id=${user.id}>
    <td>
      <div class="d-flex align-items-center gap-2">
        <span class="k-avatar bg-secondary-subtle text-body" aria-hidden="true"
          >${(user.hoTen[0] ?? '?').toUpperCase()}</span
        >
        <span class="lh-sm"><b>${userName(user)}</b><br /><small>${user.username || user.email}</small></span>
      </div>
    </td>
    <td class="k-wrap">${posLabel(user)}</td>
    <td class="k-wrap">${rights(user)}</td>
    <td class="text-end">
      ${me.writes ? button('Cấp/Sửa', () => openAssign(user.id, appId), { look: 'btn btn-link' }) : nothing}
    </td>
  </tr>`

function organisation() {
  // Built anew at each drawing from page, so it follows every reload.
  const root = unitTree(page.users, { departments: page.departments, teams: page.teams, factories: factories() })
  // The tree reports only an id, and the unit itself is looked up among all nodes. An id that is
  // not found leaves the selection as it was.
  const pick = (id: string) => {
    const found = withChildren(root).find((one) => one.id === id)
    if (found) orgSel = found
    redraw()
  }
  const units = html`<div class="card p-2 overflow-auto" style="max-height:75vh">
    ${tree({ nodes: [nodeOf(root)], open: expanded, chosen: orgSel.id, pick, label: 'Cơ cấu tổ chức', steady: true })}
  </div>`
  // On a narrow screen the tree is folded away, or it would push the table far down.
  return narrow.matches
    ? html`<details>
        <summary class="btn btn-outline-secondary mb-2">☰ Đơn vị</summary>
        ${units}
      </details>`
    : units
}

export function peopleTab() {
  // Used both for finding people and for the heading, so the heading says the whole list was
  // searched exactly when people() has ignored the unit.
  const search = unaccented(typed(SEARCH))
  const found = people(search)
  return html`<div class="row g-3">
    <aside class="col-12 col-lg-3">${organisation()}</aside>
    <section class="col-12 col-lg-9">
      <div class="k-bar mb-2">
        ${filterSearch(SEARCH, 'Tìm người dùng', '🔍 Tìm tên, tài khoản, email…', undefined, undefined, 'flex-fill')}
        ${filterSelect('', 'Ứng dụng', choices(appChoices(), appId, 'Tất cả app'), (value) => (appId = value))}
        ${me.writes ? button('➕ Cấp quyền', () => openAssign(undefined, appId), { look: 'btn btn-primary' }) : nothing}
      </div>
      <h2 class="h6">${search ? `🔍 Tìm toàn bộ: ${found.length} người` : `${unitLabel()} · ${found.length} người`}</h2>
      <div class="card">
        ${
          found.length
            ? html`<div class="k-scroll" style="max-height:70vh">
                <table class="table table-hover k-table k-stack">
                  <thead>
                    <tr>
                      <th>Người dùng</th>
                      <th>Chức vụ</th>
                      <th>Quyền</th>
                      <th></th>
                    </tr>
                  </thead>
                  <tbody>
                    ${capped(found, MAX_SHOWN, 4, row, 'người', ({ id }) => id)}
                  </tbody>
                </table>
              </div>`
            : empty('Không có người dùng.')
        }
      </div>
    </section>
  </div>`
}

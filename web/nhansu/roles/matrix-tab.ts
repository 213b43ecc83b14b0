// Who may do what in one application, people against permissions; two people side by side; the log of changes.
import { html, nothing } from 'lit-html'
import { choices } from '#components/choices'
import { tabBar } from '#components/page/frame'
import { partInAddress } from '#components/page/place'
import { empty, redraw, typed } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { capped } from '#components/tables/unroll'
import { unaccented } from '#utils/text'
import { changeLog, loadChangeLog } from './change-log'
import { permissionName } from './constants'
import { type Status, statusOf } from './core/rights-map'
import {
  appChoices,
  applications,
  appName,
  deptCanUseApp,
  deptName,
  page,
  roleName,
  rolesOf,
  userById,
  userName,
} from './page'

/**
 * Key under which the search box keeps its text: matrixTab gives it to filterSearch, and
 * renderMatrix reads it back through typed, so both must use the same one.
 */
const SEARCH = 'matrixSearch'
const MAX_SHOWN = 250

/**
 * Typed by Status, so a new status does not compile until it has a look here. The legend in
 * renderMatrix spells the symbols out by hand and has to be changed along with them.
 */
const looks: Record<Status, { symbol: string; title: string; colour: string }> = {
  admin: { symbol: '★', title: 'Admin', colour: '#8a5a00' },
  denied: { symbol: '✕', title: 'Bị cấm', colour: 'var(--k-bad)' },
  granted: { symbol: '+', title: 'Cấp riêng', colour: 'var(--k-info)' },
  role: { symbol: '✓', title: 'Theo vai trò', colour: 'var(--k-ok)' },
  none: { symbol: '·', title: '', colour: '#8b9790' },
}

type Sub = 'grid' | 'compare' | 'audit'
/**
 * The address decides the first view, and the grid stands in where it names none. read has to stay
 * a function: sub has no value yet while partInAddress runs, and reading it at that moment would
 * throw.
 */
let sub: Sub =
  partInAddress({ of: 'matrix', keys: ['grid', 'compare', 'audit'], read: () => sub, open: showSub }) ?? 'grid'
/**
 * The application picked in the filter. The empty string means nobody has picked one, and appId
 * then falls through to its own choice.
 */
let chosen = ''
/**
 * User ids of the left and the right person, '' where none is picked. They are ids and not rows
 * because loadAll replaces page.users; compare looks the people up again at each drawing.
 */
let pair = ['', '']
/** Until somebody chooses: the first in which there is something to see. */
const appId = () => chosen || (applications.find(({ id }) => appPerms(id).length) ?? applications[0]!).id

function showSub(wanted: Sub) {
  sub = wanted
  // Not awaited: the view changes at once, and the log comes when it has been read.
  if (sub === 'audit') void loadChangeLog()
  redraw()
}

/** Those of the application's roles, and what single people were granted or denied. */
function appPerms(id: string) {
  // Without these, a permission that no role lists would have no column, although somebody was
  // granted or denied it. With roles listing xem and sua, and one person denied xoa, the result is
  // sua, xem, xoa.
  const own = [...page.rights.values()].flatMap((apps) => [...(apps[id]?.granted ?? []), ...(apps[id]?.denied ?? [])])
  return [...new Set([...rolesOf(id).flatMap(({ permissions = [] }) => permissions), ...own])].sort()
}

/**
 * The grid and the comparison both get their status here, so that they cannot disagree about the
 * same person and permission.
 */
const permStatus = (user: (typeof page.users)[number], id: string, permission: string) =>
  statusOf(user, id, permission, page.rights, page.definitions)

/**
 * The status none has an empty title; it is turned into nothing, so such a cell gets no tooltip.
 */
const cell = (status: Status) => {
  const { symbol, title, colour } = looks[status]
  return html`<td class="text-center fw-bold" style="color:${colour}" title=${title || nothing}>${symbol}</td>`
}

/**
 * Permission codes are long and their cells hold one symbol, so the headings stand upright to keep
 * the columns narrow. The half turn makes them read from bottom to top.
 */
const upright = 'writing-mode:vertical-rl;transform:rotate(180deg);height:10rem'

function renderMatrix() {
  const id = appId()
  const permissions = appPerms(id)
  const legend = html`<p class="my-2">
    ★ Admin · ✓ Vai trò · + Cấp riêng · ✕ Cấm · · Không · <span class="text-danger">⚠</span> phòng không được dùng app
  </p>`
  // Leaves before people are filtered: without permissions there are no columns, and the text says
  // where to define some.
  if (!permissions.length)
    return html`${legend}
      <p>App này chưa có quyền nào (định nghĩa ở tab Vai trò).</p>`
  const search = unaccented(typed(SEARCH))
  // Admins are listed even without an entry in page.rights; others need one for this application,
  // or the grid would fill with rows of dots. Both the typed text and the names go through
  // unaccented, so a name typed without its marks is still found.
  const users = page.users.filter(
    (user) =>
      (user.role === 'admin' || !!page.rights.get(user.id)?.[id]) &&
      (!search || unaccented(`${userName(user)} ${user.username ?? ''}`).includes(search)),
  )
  if (!users.length) return html`${legend} ${empty('Không có người dùng nào có quyền ở app này.')}`
  // The third argument of capped is the number of columns, the name included: 3 permissions make
  // 4. The ⚠ beside a name concerns the department alone; the cells still show what permStatus
  // returns, and admins get no such sign.
  return html`${legend}
    <div class="card">
      <div class="k-scroll" style="max-height:70vh">
        <table class="table table-hover k-table w-auto">
          <thead>
            <tr>
              <th class="k-name">Người dùng</th>
              ${permissions.map((one) => html`<th class="align-bottom" title=${permissionName(id, one)}><span style=${upright}>${one}</span></th>`)}
            </tr>
          </thead>
          <tbody>
            ${capped(
              users,
              MAX_SHOWN,
              permissions.length + 1,
              (user) =>
                html`<tr>
                  <td class="k-name bg-white lh-sm">
                    <b>${userName(user)}</b>
                    ${
                      user.role !== 'admin' && !deptCanUseApp(user.department, id)
                        ? html`<span class="text-danger" title="Phòng không được dùng app">⚠</span>`
                        : nothing
                    }
                    <br /><small class="text-secondary">${deptName(user.department)}</small>
                  </td>
                  ${permissions.map((one) => cell(permStatus(user, id, one)))}
                </tr>`,
              'người',
              (user) => user.id,
            )}
          </tbody>
        </table>
      </div>
    </div>`
}

// ---- two people

function compare() {
  // Admins cannot be picked. Somebody who becomes one after being picked stays in pair, though,
  // and is still compared, because userById looks through all of page.users.
  const people = page.users
    .filter(({ role }) => role !== 'admin')
    .map((user) => ({ value: user.id, label: `${userName(user)} · ${deptName(user.department)}` }))
  // Replaces one place of pair and keeps the other: from a and b, choosing c in the second box
  // gives a and c. Nothing prevents picking the same person twice; the table then has no
  // highlighted row.
  const select = (at: 0 | 1) =>
    html`<select
      class="form-select"
      aria-label="Người ${at + 1}"
      @change=${({ target }: Event) => {
        pair = pair.map((one, place) => (place === at ? (target as HTMLSelectElement).value : one))
        redraw()
      }}
    >
      ${choices(people, pair[at], '— Chọn —')}
    </select>`
  // An id that is empty, or whose person has left page.users after a reload, gives undefined, and
  // the hint appears instead of the table.
  const [one, other] = pair.map(userById)
  return html`<div class="row g-2 my-2">
      <div class="col-12 col-md-6">${select(0)}</div>
      <div class="col-12 col-md-6">${select(1)}</div>
    </div>
    ${one && other ? difference(one, other) : html`<p class="text-secondary">Chọn hai người để so sánh quyền.</p>`}`
}

function difference(one: (typeof page.users)[number], other: (typeof page.users)[number]) {
  // Goes through all applications, whatever is chosen in the grid. A permission that neither
  // person has is dropped, but one that is denied to either stays visible.
  const rows = applications.flatMap(({ id }) =>
    appPerms(id)
      .map(
        (permission) => [id, permission, permStatus(one, id, permission), permStatus(other, id, permission)] as const,
      )
      .filter(([, , a, b]) => a !== 'none' || b !== 'none'),
  )
  // Rows are highlighted by the outcome, not by its origin: role against granted is no difference,
  // nor is denied against none, while granted against denied is one.
  const may = (status: Status) => status !== 'none' && status !== 'denied'
  // Some applications go by the role itself: it allows much without a single permission.
  const rolesIn = (user: typeof one, id: string) =>
    (page.rights.get(user.id)?.[id]?.roles ?? [])
      .map((role) => roleName(id, role))
      .sort()
      .join(', ')
  // rolesIn sorts the names before joining them, so two people with the same roles stored in
  // different order give equal strings and no highlight. Applications where neither holds a role
  // are left out.
  const roles = applications
    .map(({ id }) => [id, rolesIn(one, id), rolesIn(other, id)] as const)
    .filter(([, a, b]) => a || b)
  // Roles alone are enough for a table, as somebody may hold a role that brings no permission.
  return rows.length || roles.length
    ? html`<div class="card k-scroll">
        <table class="table k-table">
          <thead>
            <tr>
              <th>Ứng dụng</th>
              <th>Quyền</th>
              <th class="text-center">${userName(one)}</th>
              <th class="text-center">${userName(other)}</th>
            </tr>
          </thead>
          <tbody>
            ${roles.map(
              ([id, a, b]) =>
                html`<tr class=${a === b ? '' : 'table-warning'}>
                  <td>${appName(id)}</td>
                  <td>Vai trò</td>
                  <td class="text-center k-wrap">${a || '·'}</td>
                  <td class="text-center k-wrap">${b || '·'}</td>
                </tr>`,
            )}
            ${rows.map(
              ([id, permission, a, b]) =>
                html`<tr class=${may(a) === may(b) ? '' : 'table-warning'}>
                  <td>${appName(id)}</td>
                  <td title=${permissionName(id, permission)}><code>${permission}</code></td>
                  ${cell(a)} ${cell(b)}
                </tr>`,
            )}
          </tbody>
        </table>
      </div>`
    : html`<p>Hai người này chưa có quyền nào.</p>`
}

/**
 * The keys must be those of Sub and of the list given to partInAddress: matrixTab casts the key,
 * so the compiler does not notice a wrong one.
 */
const subs = [
  { key: 'grid', label: 'Bảng quyền' },
  { key: 'compare', label: 'So sánh' },
  { key: 'audit', label: 'Nhật ký' },
]

/**
 * The filters belong to the grid only. The select gets appId() and not chosen, so it also shows
 * the application that was taken by default. Whatever is neither grid nor compare falls through to
 * the log.
 */
export function matrixTab() {
  return html`${tabBar(subs, sub, (key) => showSub(key as Sub), 'Cách xem')}
  ${
    sub === 'grid'
      ? html`<div class="k-bar mt-2">
            ${filterSelect('', 'Ứng dụng', choices(appChoices(), appId()), (value) => (chosen = value))}
            ${filterSearch(SEARCH, 'Tìm người', '🔍 Tìm người…', undefined, undefined, 'flex-fill')}
          </div>
          ${renderMatrix()}`
      : sub === 'compare'
        ? compare()
        : changeLog()
  }`
}

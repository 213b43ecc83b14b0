// Giving roles of one application to one person or to several at once.
import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { ask, openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { showDay, today } from '#utils/dates'
import { postFunction } from '#utils/server/functions'
import { matchesQuery } from '#utils/text'
import {
  appChoices,
  appName,
  deptCanUseApp,
  logAudit,
  page,
  refresh,
  roleName,
  rolesOf,
  unitName,
  userById,
  userName,
} from './page'

/** People offered at once; a search brings the others. */
const MAX_OFFERED = 60

/** What somebody has in an application, as the form shows it. */
interface Seen {
  roles: string[]
  departments: string[]
  teams: string[]
  expiryDate: string
}

/**
 * `expiryDate`: its last day, '' for none; left out, an earlier one stays. No departments: all of them. `teams`: what is left
 * of those that he had been given; left out, they stay. `seen`: the server refuses when he has something else by now.
 */
export async function assignRoles(
  userId: string,
  appId: string,
  roles: readonly string[],
  departments: readonly string[],
  expiryDate?: string,
  teams?: readonly string[],
  seen?: Seen,
) {
  // Tests for undefined and not for emptiness: '' must be sent, since it removes the last day. An
  // empty `teams` array is truthy and so is sent too, which withdraws all of them.
  const answer = await postFunction<{ success?: boolean; oldRoles?: string[]; error?: string }>('assignUserRoleHttp', {
    userId,
    appId,
    roles,
    scopes: { departments, ...(teams && { teams }) },
    ...(expiryDate !== undefined && { expiryDate }),
    seen,
  })
  // Anything but a plain true counts as refused. Throwing here keeps a refused change out of the
  // log.
  if (answer.success !== true) throw new Error(answer.error || 'assign failed')
  const target = { userId, userName: userName(userById(userId)) }
  // The earlier roles come from the server's answer and not from the form, which may have been out
  // of date.
  await logAudit('GRANT_ROLE', appId, target, { before: answer.oldRoles ?? [], after: [...roles] })
}

/**
 * A team is known by `idphongban` if it has one, otherwise by its id. One that is not found shows
 * its id.
 */
const teamName = (id: string) =>
  id === '*' ? 'Tất cả các đội' : page.units.find((one) => (one.idphongban || one.id) === id)?.ten_doi || id

export function openAssign(userId?: string, appOf = '') {
  const chosen = new Set(userId ? [userId] : [])
  const only = userId ? userById(userId) : undefined
  // Without a given application the first choice is taken, so there must be at least one.
  const state = { appId: appOf || appChoices()[0]!.value, search: '', day: '', typedDay: false }
  let roles = new Set<string>()
  let departments = new Set<string>()
  /** Given in former days: who changes his team must not keep the old one. */
  let teams = new Set<string>()
  /** As they were stored: all that a tick can bring back. */
  let stored: Seen
  let lasting: string[] = []

  /** Of a single person the form shows what he has. */
  function take(appId: string) {
    // Runs at the opening and at each change of application, and replaces all ticks: those made
    // for the former application are lost. Opened without a person, it finds nothing and the form
    // starts empty.
    state.appId = appId
    const { roles: held = [], scopes } = userById(userId)?.appRolesCache?.[appId] ?? {}
    const { departments: within = [], teams: given = [] } = scopes ?? {}
    // Roles and scope come from the person's record, while the last day and the lasting roles
    // stand in the grant.
    const { expiryDate = '', lasting: before } = page.grants.find(({ id }) => id === userId)?.appRoles?.[appId] ?? {}
    // '*' is left out because no ticks already mean all departments. `stored` keeps the plain
    // lists and goes to the server as `seen`; the sets beside it change with the ticks.
    stored = { roles: held, departments: within.filter((one) => one !== '*'), teams: given, expiryDate }
    roles = new Set(held)
    departments = new Set(stored.departments)
    teams = new Set(given)
    lasting = before?.roles ?? []
    state.day = expiryDate
    redraw()
  }
  // Must come before the dialog opens, since its body reads `stored`, which has no value until
  // then.
  take(state.appId)

  // `delete` returns false when the value was not in the set, and then it is added; so one handler
  // serves both ways.
  const turn = (set: Set<string>, value: string) => () => {
    if (!set.delete(value)) set.add(value)
    redraw()
  }
  // `.checked` sets the property and not the attribute, so a redraw follows the set even after the
  // user has clicked the box. The handler holds the set it was drawn with; as `take` puts new sets
  // in place, it must redraw.
  const tick = (set: Set<string>, value: string, label: unknown, name: string) =>
    html`<label class="form-check">
      <input
        class="form-check-input"
        type="checkbox"
        name=${name}
        value=${value}
        .checked=${set.has(value)}
        @change=${turn(set, value)}
      />
      <span class="form-check-label">${label}</span>
    </label>`

  const people = () => {
    // Without a search the list shows those chosen. During one it shows the matches, and chosen
    // people who do not match stay chosen, are counted in the heading and are saved too. With 75
    // matches, 60 are drawn and the line below names the other 15.
    const found = page.users.filter((user) =>
      state.search
        ? matchesQuery(state.search, user.hoTen, user.employeeCode, user.username, user.email)
        : chosen.has(user.id),
    )
    return html`<fieldset>
      <legend class="h6">1. Người dùng <span class="k-st info">${chosen.size}</span></legend>
      <input
        class="form-control"
        type="search"
        placeholder="Tìm để thêm…"
        aria-label="Tìm để thêm…"
        @input=${({ target }: Event) => {
          state.search = (target as HTMLInputElement).value.trim()
          redraw()
        }}
      />
      <div class="overflow-auto mt-2" style="max-height:11rem">
        ${repeat(
          found.slice(0, MAX_OFFERED),
          ({ id }) => id,
          (user) => tick(chosen, user.id, userName(user) || user.id, 'asguser'),
        )}
        ${found.length > MAX_OFFERED ? html`<p class="text-secondary">… và ${found.length - MAX_OFFERED} người nữa</p>` : nothing}
      </div>
    </fieldset>`
  }

  const warning = () => {
    // Warns without blocking the save. Admins are passed over, and so are ids that no longer lead
    // to a person.
    const outside = [...chosen]
      .map(userById)
      .filter((user) => user && user.role !== 'admin' && !deptCanUseApp(user.department, state.appId))
    return outside.length
      ? html`<p class="alert alert-warning py-2 mt-2 mb-0">
          ⚠ Phòng của ${outside.map(userName).join(', ')} không được dùng ${appName(state.appId)}. Vẫn cấp được quyền.
        </p>`
      : nothing
  }

  /** Of several people the form shows no ticks of their own, and each gets exactly the roles that are ticked. */
  const losses = () => {
    // The person for whom the form was opened is left out: his ticks began as his own roles, so
    // what is missing was unticked on purpose. For another who holds a and b while b and c are
    // ticked, a is named as lost.
    const lost = [...chosen].flatMap((id) => {
      const held = id === userId ? [] : (userById(id)?.appRolesCache?.[state.appId]?.roles ?? [])
      const gone = held.filter((role) => !roles.has(role)).map((role) => roleName(state.appId, role))
      return gone.length ? `${userName(userById(id))} (${gone.join(', ')})` : []
    })
    return lost.length
      ? html`<p class="alert alert-warning py-2 mt-2 mb-0">⚠ Sẽ mất vai trò đang có: ${lost.join('; ')}.</p>`
      : nothing
  }

  /** One that is gone still limits him: without its line he would seem to reach all of them. */
  const departmentList = () => {
    const gone = stored.departments.filter((id) => !page.departments.some((one) => one.id === id))
    // Deleted departments come from `stored` and not from the ticks, so their line stays after
    // unticking and can be ticked again.
    return [
      ...gone.map((id) => tick(departments, id, `${id} (đã xóa)`, 'asgdept')),
      ...page.departments.map((one) => tick(departments, one.id, unitName(one), 'asgdept')),
    ]
  }

  // Drawn from the stored teams, so they can be withdrawn or ticked back here, but no new ones
  // added.
  const teamList = () =>
    stored.teams.length
      ? html`<fieldset class="mt-3">
          <legend class="h6">Đội đã giao <small class="text-secondary">(bỏ chọn để thu hồi)</small></legend>
          ${stored.teams.map((id) => tick(teams, id, teamName(id), 'asgteam'))}
        </fieldset>`
      : nothing

  const roleList = () => {
    const offered = rolesOf(state.appId)
    return html`<fieldset class="mt-3">
      <legend class="h6">3. Vai trò</legend>
      ${
        offered.length
          ? repeat(
              offered,
              ({ id }) => id,
              ({ roleId, roleName, description }) =>
                tick(
                  roles,
                  roleId,
                  html`${roleName || roleId}${
                    description ? html`<small class="d-block text-secondary">${description}</small>` : nothing
                  }`,
                  'asgrole',
                ),
            )
          : html`<p class="text-secondary">App này chưa có vai trò. Tạo ở tab Vai trò.</p>`
      }
    </fieldset>`
  }

  /** What he had without a last day before something was lent to him stays. */
  const ending = () => {
    // With a last day already stored, the lasting roles are those of the grant. Without one, the
    // present roles become lasting as soon as another is ticked. Somebody who has a without an end
    // and gets b until Friday keeps a afterwards; if nothing is added, the day applies to a itself
    // and nothing is left.
    const isMore = [...roles].some((role) => !stored.roles.includes(role))
    const before = stored.expiryDate ? lasting : isMore ? stored.roles : []
    const left = before.filter((role) => roles.has(role)).map((role) => roleName(state.appId, role))
    // Days are compared as text. An empty day sorts before today and so gives the general hint.
    return left.length && state.day >= today()
      ? `Sau ngày này còn lại ${left.join(', ')} (có từ trước, không thời hạn). Chọn một ngày đã qua để thu hồi tất cả ngay.`
      : 'Vai trò tự hết hiệu lực sau ngày này. Chọn một ngày đã qua để thu hồi ngay.'
  }

  async function submit() {
    // Copies, because the sets can change during the waits below. Ticked roles that the
    // application no longer offers are dropped, so somebody with just such roles is stopped by the
    // check below.
    const [users, given] = [
      [...chosen],
      rolesOf(state.appId).flatMap(({ roleId }) => (roles.has(roleId) ? roleId : [])),
    ]
    // Another application may be looked at while people get theirs, one after the other.
    const [{ appId }, within, seen] = [state, [...departments], stored]
    if (!users.length) throw new Error('Chọn ít nhất 1 người')
    if (!given.length) throw new Error('Chọn ít nhất 1 vai trò')
    // In a form opened for one person with just one ticked, an empty day is sent as '' and removes
    // the last day. Otherwise it becomes undefined, and each person keeps the last day he had.
    const until = only && users.length === 1 ? state.day : state.day || undefined
    // The last day itself still counts: today is not over, yesterday is. A past day withdraws the
    // roles, so it has to be confirmed before anything is sent.
    const over = !!until && until < today()
    const ends = `Hạn dùng ${showDay(until)} đã qua.`
    if (over && !(await ask({ title: ends, text: 'Thu hồi vai trò này ngay bây giờ?', yes: 'Thu hồi', danger: true })))
      return false
    // Ticks can only take away from the stored teams, so a smaller set means that some were
    // withdrawn: of 3 stored with 2 ticked, the 2 are sent. If all remain, undefined leaves them
    // to the server.
    const left = teams.size < stored.teams.length ? [...teams] : undefined
    let wrong = 0
    // One after the other, and a failure does not keep the rest from getting theirs.
    for (const id of users)
      try {
        // Teams and `seen` describe the person whom the form was opened for. Sent for anybody
        // else, they would compare and change the wrong state.
        if (id === userId) await assignRoles(id, appId, given, within, until, left, seen)
        else await assignRoles(id, appId, given, within, until)
      } catch (error) {
        console.error('[rights]', id, error)
        // Alone, the person's failure is passed on to the dialog, with the form showing his
        // present state. Among several it is just counted.
        if (id === userId && users.length === 1) {
          // Has to finish first: `take` reads the people and grants that it reloads.
          await refresh()
          take(state.appId) // he may have other roles by now
          throw error
        }
        wrong++
      }
    // Of 5 people with 1 failure this tells of 4 done and 1 error, as a warning.
    showToast(
      `${over ? 'Đã thu hồi quyền của' : 'Đã cấp quyền'} ${users.length - wrong} người${wrong ? ` · lỗi ${wrong}` : ''}`,
      wrong ? 'warning' : 'success',
    )
    // Not awaited, so the save ends without waiting for the page to reload its data.
    void refresh()
    return true
  }

  openDialog({
    title: only ? `Cấp/Sửa quyền: ${userName(only)}` : 'Cấp quyền',
    size: 'lg',
    save: { label: 'Lưu', run: submit },
    // A function, so that a redraw reads the present ticks, day and application instead of those
    // at the opening.
    body: () =>
      html`<div class="row g-4">
        <div class="col-12 col-md-6">
          ${people()}
          <label class="h6 mt-3" for="asgApp">2. Ứng dụng</label>
          <select
            class="form-select"
            id="asgApp"
            @change=${({ target }: Event) => take((target as HTMLSelectElement).value)}
          >
            ${choices(appChoices(), state.appId)}
          </select>
          ${warning()} ${roleList()} ${losses()}
        </div>
        <div class="col-12 col-md-6">
          <fieldset>
            <legend class="h6">
              4. Phạm vi phòng ban <small class="text-secondary">(tùy chọn — trống = tất cả)</small>
            </legend>
            <div class="overflow-auto border rounded p-2" style="max-height:20rem">${departmentList()}</div>
          </fieldset>
          ${teamList()}
          <div class="h6 mt-3">5. Hạn dùng <small class="text-secondary">(tùy chọn)</small></div>
          ${dateField({
            label: 'Hạn dùng',
            value: state.day,
            change: (day) => {
              state.day = day
              redraw()
            },
          })}
          <div class="form-text">${ending()}</div>
        </div>
      </div>`,
  })
}

// The table of assignments: a row for each, the tests and rights as columns.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { busyButton } from '#components/busy-button'
import { failure, show, skeleton } from '#components/screens'
import type { LabAssignment } from '#records/laboratory'
import { today } from '#utils/dates'
import { holdsOn } from '#chatluong/frame/core/assignments'
import { latexTasks, jobLevels, permissions, positionLabel, svrTasks } from '#chatluong/frame/core/levels'
import { staffAssignments } from '#chatluong/frame/page'
import { assignments, loadStaff } from '#chatluong/people/staff'
import { me } from '#utils/me'
import { TEXT_SIGN, buttonCell, buttonHead, buttons, levelSign, noneMark, validityText } from './staff-cells'
import { exportStaff } from './staff-export'
import { openStaffModal } from './staff-form'
import { holderWorksHere, QlclPC } from './staff-jobs'

/**
 * The link opens the holder's profile, and a small red note joins it when holderWorksHere says no.
 * A missing userId becomes an empty string for the link, while the check gets the whole
 * assignment.
 */
const nameOf = (one: LabAssignment) => {
  const { userId = '', name } = one
  return html`${nameButton(userId, name)}${holderWorksHere(one) ? nothing : html`<small class="d-block text-danger">không làm việc</small>`}`
}
/**
 * The profile module is imported on click, so drawing the table doesn't load it.
 */
const nameButton = (userId: string, name?: string) =>
  button(name, async () => (await import('#chatluong/people/people-profile')).openProfile(userId), {
    look: 'btn btn-link px-0',
    title: 'Mở hồ sơ cá nhân (PL1)',
  })

/**
 * Takes the day first and gives back the row template, so one date, taken once per drawing of the
 * table, judges each row. An assignment that doesn't hold on that day is dimmed, not left out. The
 * cells follow the order svrTasks, latexTasks, permissions, which must stay the order of the
 * headings in table. For the key PH the value may also sit under pH, which is read when PH is
 * missing.
 */
const row = (day: string) => (one: LabAssignment) =>
  html`<tr class=${holdsOn(day, one) ? '' : 'opacity-50'}>
    <td class="k-fix">${nameOf(one)}</td>
    <td>${positionLabel(one.position)}</td>
    ${svrTasks.map(([key]) => html`<td class="text-center">${levelSign(one.svrIndicators?.[key])}</td>`)}
    ${latexTasks.map(
      ([key]) =>
        html`<td class="text-center">
          ${levelSign(one.latexIndicators?.[key] ?? (key === 'PH' ? one.latexIndicators?.pH : undefined))}
        </td>`,
    )}
    ${permissions.map(
      ([right, , full]) =>
        html`<td class="text-center">
          ${one.permissions?.[right] === true ? html`<b class="text-primary" title=${full}>✓</b>` : noneMark}
        </td>`,
    )}
    <td>${validityText(one)}</td>
    ${me.may('laboratory.canManageHR') ? html`<td class="text-nowrap ${buttonCell()}">${buttons(one)}</td>` : nothing}
  </tr>`

/**
 * The key in first place is skipped. The tooltip is the full name, or the label where a column has
 * no third element.
 */
const heads = (columns: readonly (readonly [string, string, string?])[]) =>
  columns.map(([, label, full]) => html`<th title=${full ?? label}>${label}</th>`)

/**
 * The group headings have fixed colspans (7, 8 and 8) while the cells below them come from the
 * lists, so a longer or shorter list needs these numbers changed too. The 27 of the empty row is 2
 * + 7 + 8 + 8 + 2, the last two being validity and the actions column, which is drawn only with
 * the right to manage staff. Rows are keyed by id, so their elements follow the record when the
 * order changes.
 */
const table = (list: readonly LabAssignment[]) =>
  html`<div class="k-scroll" style="max-height:70vh">
    <table class="k-sheet k-tight">
      <thead>
        <tr>
          <th rowspan="2" class="k-fix text-start">Họ tên</th>
          <th rowspan="2">Chức vụ</th>
          <th colspan="7">Chỉ tiêu SVR</th>
          <th colspan="8">Chỉ tiêu Latex</th>
          <th colspan="8">Quyền trên phần mềm</th>
          <th rowspan="2">Hiệu lực</th>
          ${me.may('laboratory.canManageHR') ? html`<th rowspan="2" class=${buttonHead()}>Thao tác</th>` : nothing}
        </tr>
        <tr>
          ${heads(svrTasks)} ${heads(latexTasks)} ${heads(permissions)}
        </tr>
      </thead>
      <tbody id="staffTableBody">
        ${
          list.length
            ? repeat(list, ({ id }) => id, row(today()))
            : html`<tr>
                <td colspan="27" class="text-wrap p-3">
                  ⚠ Chưa có phân công nhân sự nào — chưa phân công thì mọi người (trừ admin) không được phê duyệt, ban
                  hành số mẫu hay dùng Nâng cao.
                </td>
              </tr>`
        }
      </tbody>
    </table>
  </div>`

/**
 * Built once, when the module loads. The index puts a dot before each level but the first, whose
 * index 0 counts as false.
 */
const legend = html`<p class="small text-secondary m-0 px-3 py-2">
  ${Object.values(jobLevels).map(
    ({ sign, name, look }, at) =>
      html`${at ? ' · ' : ''}<b class=${look}>${sign}${TEXT_SIGN}</b> ${name.toLowerCase()}`,
  )}
  · <b class="text-primary">✓</b> được cấp quyền trên phần mềm
</p>`

/**
 * Rows at hand win over the state of loading: a failed or unfinished load shows only while the
 * list is empty. The problem is tested before freshness, otherwise a failed first load could stay
 * a skeleton with no way to retry.
 */
const body = (list: readonly LabAssignment[]) => {
  if (assignments.problem && !list.length)
    return failure('Không tải được phân công.', 'Kiểm tra mạng rồi thử lại.', () => void loadStaff())
  if (!assignments.fresh && !list.length) return skeleton()
  // An empty list gets this far only when it is fresh and without a problem, so the warning row in
  // table means there really are no assignments.
  return QlclPC.mode() === 'congviec' ? QlclPC.renderCongViec(list) : [table(list), legend]
}

/**
 * The default is read at each call, so a call without arguments draws the current
 * staffAssignments. The template handed to show keeps the list of that call.
 */
export function renderStaff(list: readonly LabAssignment[] = staffAssignments) {
  show(
    'staffPane',
    () =>
      html`<div class="card">
        <div class="card-header k-bar align-items-center">
          <h2 class="h5 m-0">Phân công nhân sự</h2>
          <div class="k-push d-flex flex-wrap gap-2">
            ${busyButton('📥 Xuất Excel', exportStaff, { look: 'btn btn-outline-secondary', busy: 'Đang xuất…' })}
            ${
              me.may('laboratory.canManageHR')
                ? html`${busyButton('📜 Ban hành', QlclPC.banHanh, { look: 'btn btn-outline-secondary', busy: 'Đang đọc…' })}
                    <button type="button" class="btn btn-primary" @click=${() => openStaffModal()}>+ Phân công</button>`
                : nothing
            }
          </div>
        </div>
        ${QlclPC.canhBao()} ${body(list)}
      </div>`,
  )
}

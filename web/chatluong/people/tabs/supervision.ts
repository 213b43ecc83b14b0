// New colleagues: trained first, then supervised until the first year is over, and proven by accuracy tests.
import { html } from 'lit-html'
import { button } from '#components/button'
import { repeat } from 'lit-html/directives/repeat.js'
import { empty } from '#components/screens'
import {
  checkAccuracyTestCompliance,
  getSupervisionStatus,
  type Phase,
  supervisionAlerts,
} from '#chatluong/people/core/people'
import { positionLabel } from '#chatluong/frame/core/levels'
import { profiles, worksHere } from '#chatluong/people/people-books'
import { QlclHR } from '#chatluong/people/people-module'
import { oldCopy } from '#chatluong/register-frame/register-list'
import { showDay } from '#utils/dates'

/**
 * `Record<Phase, …>` makes the type checker ask for an entry here whenever a phase is added. The
 * first text is the label, the second the classes of the badge.
 */
const phases: Record<Phase, [label: string, look: string]> = {
  training: ['🎓 Đào tạo', 'badge fs-6 text-warning-emphasis bg-warning-subtle'],
  supervised: ['🔍 Giám sát', 'badge fs-6 text-info-emphasis bg-info-subtle'],
  official: ['✓ Chính thức', 'badge fs-6 text-success-emphasis bg-success-subtle'],
  none: ['—', 'badge fs-6 text-secondary-emphasis bg-secondary-subtle'],
}
const phaseBadge = (phase: Phase) => html`<span class=${phases[phase][1]}>${phases[phase][0]}</span>`

/**
 * `colour` is the name of a CSS custom property such as '--k-warn', not a colour value; it is put
 * inside `var()` for both the border and the number.
 */
const countCard = (title: string, count: number, colour: string, subtitle: string) =>
  html`<div class="k-kpi" style="border-left-color:var(${colour})">
    ${title}<b style="color:var(${colour})">${count}</b><small class="text-secondary">${subtitle}</small>
  </div>`

/**
 * Taken from the book's rows, so the type follows the book without being written twice.
 */
type Profile = (typeof profiles.rows)[number]
/**
 * `userId` names the person where there is one; otherwise the profile's own id does. The button
 * that opens the profile uses the same rule.
 */
const isHere = ({ id, userId }: Profile) => worksHere(userId || id)

/**
 * Works out supervision and accuracy tests from the profile at each drawing and stores nothing.
 * `view` has already left out the phase 'none'.
 */
function row(profile: Profile) {
  // The `!` on the day counts below only quiets the type checker; nothing tests them at run time.
  // An elapsed count of -3 reads as starting in 3 days, 0 as 0 days passed, and a remaining count
  // of 0 already as expired.
  const { phase, daysElapsed, daysRemaining, progress, from, until } = getSupervisionStatus(profile)
  // With 3 tests, 2 passed and 1 failed, the cell reads "2/3 đạt · 1 không đạt". The part about
  // failures is left out at 0, and a total of 0 gives "chưa có". The colour follows `hasPassed`
  // alone, not the numbers.
  const { total, passed, failed, hasPassed } = checkAccuracyTestCompliance(profile)
  // Rounded once, so the width of the bar and the value told to screen readers agree: 45.6 gives
  // 46 for both.
  const percent = Math.round(progress)
  return html`<tr>
    <td>
      <b>${profile.hoTen}</b>
      <div class="small text-secondary">
        ${[positionLabel(profile.chucDanhHienTai), !isHere(profile) && 'đã nghỉ hoặc tạm vắng'].filter(Boolean).join(' · ')}
      </div>
    </td>
    <td>${phaseBadge(phase)}</td>
    <td>${showDay(from)} → ${showDay(until)}</td>
    <td>
      <div class="progress" role="progressbar" aria-valuenow=${percent} aria-label="Đã qua" style="min-width:8rem">
        <div class="progress-bar" style="width:${percent}%"></div>
      </div>
      <small class="text-secondary"
        >${daysElapsed! < 0 ? `bắt đầu sau ${-daysElapsed!} ngày` : `đã qua ${daysElapsed} ngày`} ·
        ${daysRemaining! > 0 ? `còn ${daysRemaining} ngày` : 'đã hết hạn giám sát'}</small
      >
    </td>
    <td>
      <span class=${hasPassed ? 'k-st ok' : 'k-st bad'}
        >${total ? `${passed}/${total} đạt${failed ? ` · ${failed} không đạt` : ''}` : 'chưa có'}</span
      >
    </td>
    <td>
      ${button('📂 Mở hồ sơ', () => QlclHR.openProfile(profile.userId || profile.id), {
        look: 'btn btn-sm btn-outline-secondary',
      })}
    </td>
  </tr>`
}

const placeholder = (title: string, message: string) =>
  empty(title, html`<span class="text-secondary">${message}</span>`, '🔍')

export function view() {
  // Keeps those who have left or are away as well: the table still lists them, with a remark in
  // `row`, while the cards leave them out.
  const shown = profiles.rows.filter((one) => getSupervisionStatus(one).phase !== 'none')
  if (!shown.length)
    return html`${oldCopy(profiles)}
      <div class="card">
        ${placeholder(
          'Chưa có nhân viên mới nào đang theo dõi',
          'Ghi ngày bắt đầu giám sát trong hồ sơ cá nhân thì nhân viên hiện ở đây.',
        )}
      </div>`
  // Nobody waits for who has left, as above the list of people.
  const here = shown.filter(isHere)
  // Counts within `here`, not `shown`: with 5 profiles shown and 1 person gone, the three phase
  // cards share 4 people above a table of 5 rows.
  const count = (phase: Phase) => here.filter((one) => getSupervisionStatus(one).phase === phase).length
  // Given the narrowed list too, so that the alerts fit the cards. `unproven` does not come from a
  // phase, so the four cards are not parts of one total.
  const { ending, unproven } = supervisionAlerts(here)
  // `repeat` ties each table row to the profile's id, so lit moves a row along with its profile
  // when the order changes; the ids must be unique.
  return html`${oldCopy(profiles)}
    <div class="k-kpis mb-3">
      ${countCard('Đang đào tạo', count('training'), '--k-warn', '60 ngày đầu')}
      ${countCard('Đang giám sát', count('supervised'), '--k-info', `${ending.length} người sắp hết hạn`)}
      ${countCard('Chính thức', count('official'), '--k-ok', 'đã hết thời gian giám sát')}
      ${countCard('Thiếu hồ sơ độ chính xác', unproven.length, '--k-bad', 'chưa có lần kiểm tra nào đạt')}
    </div>
    <div class="card k-scroll">
      <table class="table table-hover k-table k-stack mb-0">
        <thead>
          <tr>
            <th>Nhân viên</th>
            <th>Giai đoạn</th>
            <th>Thời gian giám sát</th>
            <th>Tiến độ</th>
            <th>Kiểm tra độ chính xác</th>
            <th>Thao tác</th>
          </tr>
        </thead>
        <tbody>
          ${repeat(shown, ({ id }) => id, row)}
        </tbody>
      </table>
    </div>`
}

// Who works in the laboratory, and how far each has come in the personnel procedure.
import { html } from 'lit-html'
import { button } from '#components/button'
import { failure, skeleton } from '#components/screens'
import { unroll } from '#components/tables/unroll'
import type { FollowedRecord } from '#records/next-steps'
import { laboratoryPeople, supervisionAlerts } from '#chatluong/people/core/people'
import { loadPersonnel, stateOf } from '#chatluong/frame/organisation'
import { personnelList } from '#chatluong/frame/page'
import {
  allBooks,
  computeProfileStatus,
  type Person,
  positionOf,
  profileOf,
  profiles,
  worksHere,
} from '#chatluong/people/people-books'
import { QlclHR } from '#chatluong/people/people-module'
import { nameOfPerson, employeeNumber } from '#records/personnel'
import { followBadge, followUp, oldCopy } from '#chatluong/register-frame/register-list'

/**
 * Made once for the module and not inside `view`, so that every drawing of the table uses the same
 * one.
 */
const more = unroll()

/**
 * `as const` keeps the keys as literal types, so that `status[key]` in `row` is checked against
 * what `computeProfileStatus` returns.
 */
const steps = [
  ['hoSo', 'Hồ sơ'],
  ['daoTao', 'Đào tạo'],
  ['phanCong', 'Phân công'],
  ['phanQuyen', 'Phân quyền'],
  ['danhGia', 'Đánh giá'],
] as const

/** The record whose steps are followed: what was confirmed for a person is kept in the profile. */
function followedRecordOf({ id }: Person): FollowedRecord & { userId: string; supervisedFrom?: string } {
  // `profileOf` may give a profile whose own id is not the person's. Then a small record under the
  // person's id takes its place and borrows only `supervisedFrom`: profile 'p7' found for person
  // 'u1' gives id 'u1', userId 'u1' and the day from 'p7'. Without a profile that day is
  // undefined.
  const profile = profileOf(id)
  return profile?.id === id ? profile : { id, userId: id, supervisedFrom: profile?.supervisedFrom }
}

/**
 * The status is worked out anew for each row at each drawing, so a badge turns as soon as a redraw
 * follows a change.
 */
const row = (person: Person) => {
  const status = computeProfileStatus(person.id)
  return html`<tr>
    <td>
      <b>${nameOfPerson(person)}</b><br />
      <span class="small text-secondary">${employeeNumber(person)}</span>
      ${followBadge('nhansu', followedRecordOf(person))}
    </td>
    <td>${positionOf(person.id) || '—'}</td>
    <td>
      <div class="d-flex flex-wrap flex-md-nowrap gap-1 align-items-center">
        ${steps.map(
          ([key, label]) => html`<span class=${status[key] ? 'k-st ok' : 'k-st'} title=${label}>${label}</span>`,
        )}
      </div>
    </td>
    <td>
      ${button('📂 Mở hồ sơ', () => QlclHR.openProfile(person.id), { look: 'btn btn-sm btn-outline-secondary' })}
      ${button('🖨 PL1', () => QlclHR.printPL1(person.id), { look: 'btn btn-sm btn-outline-secondary' })}
    </td>
  </tr>`
}

/**
 * Shown only after the list of personnel has arrived and `laboratoryPeople` found nobody in it;
 * waiting and failure are answered earlier in `view`.
 */
const nobody = html`⚠ Không tìm thấy nhân viên nào của phòng Chất lượng — danh sách lấy từ app Nhân sự, lọc theo phòng
ban có chữ "QLCL" hoặc "chất lượng". Kiểm tra phòng ban của nhân viên bên app Nhân sự.`

/**
 * Reads both sources at once, because a row joins them: the person from the personnel list, the
 * steps from the books.
 */
const readAgain = () => void Promise.all([loadPersonnel(), allBooks.load()])

/** New colleagues whose supervision ends soon, or who have not proven themselves by an accuracy test. */
function alertsBanner() {
  // Profiles of people who don't work here are dropped before anything is counted. A profile
  // without `userId` is looked up by its own id.
  const { ending, unproven } = supervisionAlerts(profiles.rows.filter(({ id, userId }) => worksHere(userId || id)))
  if (!ending.length && !unproven.length) return ''
  // The dot stands only between two parts: 2 unproven and 1 ending give both with a dot, 2 and 0
  // give the first part alone.
  return html`<div class="alert alert-warning py-2 mb-2">
    <b>⚠ Cảnh báo ARL 05 §6.2:</b>
    ${unproven.length ? html`<span class="text-danger fw-semibold">🚨 ${unproven.length} NV thiếu hồ sơ đ/c xác</span>` : ''}
    ${unproven.length && ending.length ? ' · ' : ''}
    ${ending.length ? html`<span>⏰ ${ending.length} NV sắp hết giám sát</span>` : ''}
    ${button('→ Xem chi tiết', () => QlclHR.showTab('supervision'), {
      look: 'btn btn-link px-0 py-md-0 align-baseline ms-2',
    })}
  </div>`
}

export function view() {
  // The state of the list is settled before its people are counted. Otherwise a list still on its
  // way would look like a laboratory without staff and show `nobody`.
  const state = stateOf(personnelList)
  if (state === 'awaited') return skeleton()
  if (state === 'failed') return failure('Không tải được danh sách nhân viên.', 'Kiểm tra mạng rồi thử lại.', readAgain)
  // Only a failed reading with no rows at all ends here. With rows from before, the table is still
  // drawn, below the notice of `oldCopy`.
  if (allBooks.problem && !allBooks.rows.length) return oldCopy(allBooks) // nobody's steps are known
  // The same people go to the follow-up line and to the table, so both speak of the same set.
  const people = laboratoryPeople(personnelList)
  return html`${oldCopy(allBooks)} ${alertsBanner()} ${followUp('nhansu', people.map(followedRecordOf), 'nhân viên')}
    <div class="card k-scroll">
      <table class="table table-hover k-table k-stack mb-0">
        <thead>
          <tr>
            <th>Họ tên / Mã NV</th>
            <th>Chức danh</th>
            <th>Trạng thái 5 bước TT-QLCL-20</th>
            <th>Thao tác</th>
          </tr>
        </thead>
        <tbody>
          ${
            people.length
              ? more(people, 4, row, 'nhân viên')
              : html`<tr>
                  <td colspan="4" class="text-wrap p-3">${nobody}</td>
                </tr>`
          }
        </tbody>
      </table>
    </div>`
}

// All that is known of a person, to read.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { openDialog } from '#components/dialog'
import { redraw } from '#components/screens'
import { NhansuPerms } from '#nhansu/permissions'
import { NhansuServices } from '#nhansu/services'
import { NhansuState } from '#nhansu/state'
import type { PersonnelPrivate } from '#records/personnel'
import { safeUrl } from '#utils/html'
import { openEmployeeForm } from './employee-form'
import { openMultiPosition } from './concurrent-positions'

/**
 * Any other value finds no label here, and the line is then left out by `section`.
 */
const sexes: Record<string, string> = { male: 'Nam', female: 'Nữ' }

type Fact = readonly [label: string, value: unknown]
/**
 * Facts without a value are left out, and with none left the heading goes too. The test is for
 * truthiness, and an empty array would pass it; this is why the caller turns an empty list of
 * positions into ''.
 */
const section = (title: string, facts: readonly Fact[]) => {
  const known = facts.filter(([, value]) => value)
  return known.length
    ? html`<h3 class="h6 mt-3">${title}</h3>
        <dl class="k-facts">
          ${known.map(
            ([label, value]) =>
              html`<dt>${label}</dt>
                <dd>${value}</dd>`,
          )}
        </dl>`
    : nothing
}

export function openEmployeeDetail(id: string) {
  // A function, not a value: each drawing looks the person up again, so an edit shows at once and
  // a removal is noticed while the dialog is open.
  const person = () => NhansuState.allPersonnel.find((one) => one.id === id)
  if (!person()) return
  const { currentUser, managedTeams } = NhansuState
  let card: PersonnelPrivate | undefined
  let unread = false
  // Only administrators and the person himself ask for the private card. For others no request is
  // sent, and the section with card and bank stays empty and hidden.
  const seesCard = NhansuPerms.isAdmin(currentUser) || currentUser?.id === id
  // Not awaited, so the dialog opens at once with what is already loaded. The redraw at the end
  // brings in the card, or the message of failure.
  if (seesCard)
    NhansuServices.loadPersonnelPrivate(id)
      .then((found) => (card = found))
      // Auditors see the page as administrators do, but not this.
      .catch((error: { code?: string }) => (unread = error.code !== 'permission-denied'))
      .finally(redraw)

  const dialog = openDialog({
    title: '👤 Chi tiết nhân sự',
    size: 'lg',
    guard: false,
    body() {
      const one = person()
      if (!one) return 'Người này không còn trong danh sách.'
      const { deptName, posName, teamName, fmtDate, ROLE_LABELS } = NhansuState
      const { relation, name, phone } = one.emergencyContact ?? {}
      // Until the card arrives, or when it has no account, the empty object lets all four parts be
      // undefined. They are then filtered out, the joined text is '' and the fact disappears. The
      // emergency contact above works the same way.
      const { accountNo, bankName, accountName, branch } = card?.bankAccount ?? {}
      // If the factory that the state works out is not in the list, the page shows the raw field
      // of the person instead.
      const factory = NhansuState.getFactories().find((other) => other.id === NhansuState.effFactory(one))
      // These lines use the names stored with the positions, without a lookup by id.
      const held = one.concurrentPositions.map(
        ({ positionName, departmentName, isPrimary }) =>
          html`<div>${positionName}${isPrimary ? ' ⭐' : ''} · ${departmentName}</div>`,
      )
      return html`<div class="d-flex align-items-center gap-3">
          ${
            one.photoUrl
              ? html`<img class="k-avatar" style="width:4rem;height:4rem" src=${safeUrl(one.photoUrl)} alt="" />`
              : html`<span
                  class="k-avatar text-body ${NhansuState.genderClass(one.gender)}"
                  style="width:4rem;height:4rem;font-size:1.4rem"
                  aria-hidden="true"
                  >${NhansuState.getInitials(one.hoTen)}</span
                >`
          }
          <div>
            <strong class="fs-5">${one.hoTen}</strong>
            <span class=${one.disabled ? 'k-st' : 'k-st ok'}>${one.disabled ? 'Nghỉ việc' : 'Đang làm'}</span>
            <div class="text-secondary">
              ${[posName(one.position), deptName(one.department)].filter(Boolean).join(' · ')}
            </div>
          </div>
        </div>
        ${section('Công việc', [
          ['Mã NV', one.employeeCode],
          ['Nhà máy', factory?.name ?? one.factory],
          ['Tổ', teamName(one.team)],
          ['Kiêm nhiệm', held.length ? held : ''],
          ['Ngày vào', fmtDate(one.hireDate)],
          ['Loại HĐ', one.contractType],
          ['Tài khoản', one.username || one.email],
          ['Vai trò hệ thống', ROLE_LABELS[one.role ?? ''] ?? one.role],
        ])}
        ${section('Cá nhân', [
          ['Giới tính', sexes[one.gender ?? '']],
          ['Ngày sinh', fmtDate(one.dateOfBirth)],
          ['SĐT', one.phone],
          ['Email cá nhân', one.personalEmail],
          ['Thường trú', one.permanentAddress],
          ['Nơi ở hiện nay', one.currentAddress],
          ['Liên hệ khẩn cấp', [name, relation, phone].filter(Boolean).join(' · ')],
        ])}
        ${section('CCCD và ngân hàng', [
          ['Số CCCD', card?.cccd],
          ['Tài khoản ngân hàng', [accountNo, bankName, branch, accountName].filter(Boolean).join(' · ')],
        ])}
        ${unread ? html`<p class="text-danger">Không tải được CCCD và tài khoản ngân hàng.</p>` : nothing}`
    },
    // The right to edit is checked at each drawing against the person as he is now, so the buttons
    // go away when he is removed or moves out of reach.
    buttons() {
      const one = person()
      if (!one || !currentUser || !NhansuPerms.canEditEmployee(currentUser, one, managedTeams)) return nothing
      // The dialog of further positions opens on top of this one, while editing closes this one
      // first.
      return html`${button('👔 Kiêm nhiệm', () => openMultiPosition(id))}
        <button
          type="button"
          class="btn btn-primary"
          @click=${() => {
            dialog.close()
            void openEmployeeForm(id)
          }}
        >
          ✏️ Sửa
        </button>`
    },
  })
}

// The account menu: who is signed in, the own record, password and consents, and the way out.
import { html } from 'lit-html'
import { until } from 'lit-html/directives/until.js'
import { openMenu } from '#components/page/menu'
import { nameOfPerson } from '#records/personnel'
import { avatar, type Me, placeName } from './person'

/**
 * Either role field can open the entry to an auditor: `role` 'viewer' with `_realRole` 'auditor'
 * still sees it. An administrator counts by `role` alone.
 */
const seesCompliance = ({ role, _realRole, isAuditor }: Me) =>
  role === 'admin' || role === 'auditor' || _realRole === 'auditor' || isAuditor === true

const openPage = (name: string) => void open(`/${name}`, '_blank', 'noopener')

/**
 * An administrator gets a fixed label without a lookup; for others an empty position name falls
 * back to 'Nhân viên'.
 */
const duty = async (me: Me) =>
  me.role === 'admin' ? 'Quản trị viên' : (await placeName(me, 'position')) || 'Nhân viên'

type Ways = Record<'openProfileModal' | 'openChangePasswordModal' | 'signOut', () => unknown>

export function openAccountMenu(button: HTMLElement, me: Me, ways: Ways) {
  // `duty` may have to wait for a lookup. `until` shows a non-breaking space meanwhile, so the
  // menu opens at once and the line keeps its height.
  const head = html`<div class="d-flex align-items-center gap-2 px-3 pb-2 border-bottom mb-2">
    ${avatar(nameOfPerson(me), me.photoUrl)}
    <span class="text-break lh-sm">
      <strong class="d-block">${nameOfPerson(me) || 'User'}</strong>
      <span class="text-secondary">${until(duty(me), html`&nbsp;`)}</span>
    </span>
  </div>`
  openMenu(
    { currentTarget: button },
    [
      { label: 'Hồ sơ cá nhân', run: ways.openProfileModal },
      { label: 'Đổi mật khẩu', run: ways.openChangePasswordModal },
      {
        label: 'Dữ liệu cá nhân',
        // Loaded on the click. The second argument of `then` handles a failed import only, and
        // opens the policy page instead; an error from `PdpConsent.open()` does not lead there.
        run: () =>
          import('./pdp-consent').then(
            ({ PdpConsent }) => PdpConsent.open(),
            () => openPage('chinh-sach-bao-mat'),
          ),
      },
      seesCompliance(me) && { label: 'Hồ sơ tuân thủ DLCN', run: () => openPage('ho-so-tuan-thu-dlcn') },
      { label: 'Đăng xuất', run: ways.signOut, danger: true, apart: true },
    ],
    { id: 'uprofileDropdown', head, width: 240 },
  )
}

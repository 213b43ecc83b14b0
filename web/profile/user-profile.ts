// `UserProfile`: the account menu at the name in a page's top bar. Its dialogs are loaded when they are opened.
import { onAuthStateChanged } from 'firebase/auth'
import { html, nothing } from 'lit-html'
import { until } from 'lit-html/directives/until.js'
import { userChip } from '#components/frame'
import { openMenu } from '#components/menu'
import { auth, onPage } from '#utils/backend'
import type {} from '#utils/current-user'
import { db } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { signOutHere } from '#utils/sign-out'
import { avatar, type Me, nameOf, placeName, type ProfileHost, type ProfileOptions } from './person'

const own = { db, auth, getCurrentUser: () => modules.currentUser }
let host: ProfileHost = own
let started = false

function init(options: ProfileOptions = {}) {
  const given = Object.entries(options).filter(
    ([name, value]) => value && (!name.startsWith('on') || isFunction(value)),
  )
  host = { ...own, ...Object.fromEntries(given) }
  if (!started && onPage) watchConsent()
  started = true
  return UserProfile
}

const isFunction = (value: unknown) => typeof value === 'function'

/** Brings the consent module to the page; it asks whoever has not agreed to the present policy yet. */
function watchConsent() {
  onAuthStateChanged(host.auth, (account) => {
    if (!account) return
    import('./pdp-consent')
      .then(({ PdpConsent }) => PdpConsent.kiem(account))
      .catch((error: unknown) => console.warn('[profile]', error))
  })
}

const seesCompliance = ({ role, _realRole, isAuditor }: Me) =>
  role === 'admin' || role === 'auditor' || _realRole === 'auditor' || isAuditor === true

const openPage = (name: string) => void open(`/${name}`, '_blank', 'noopener')

const duty = async (me: Me) =>
  me.role === 'admin' ? 'Quản trị viên' : (await placeName(me, 'position')) || 'Nhân viên'

export function toggleMenu(event: Event) {
  event.stopPropagation()
  const me = host.getCurrentUser()
  if (!me) return
  const name = nameOf(me) || 'User'
  const head = html`<div class="d-flex align-items-center gap-2 px-3 pb-2 border-bottom mb-2">
    ${avatar(nameOf(me), me.photoUrl)}
    <span class="text-break lh-sm">
      <strong class="d-block">${name}</strong>
      <span class="text-secondary">${until(duty(me), html`&nbsp;`)}</span>
    </span>
  </div>`
  openMenu(
    event,
    [
      { label: 'Hồ sơ cá nhân', run: openProfileModal },
      { label: 'Đổi mật khẩu', run: openChangePasswordModal },
      {
        label: 'Dữ liệu cá nhân',
        run: () => (modules.PdpConsent ? modules.PdpConsent.open() : openPage('chinh-sach-bao-mat')),
      },
      seesCompliance(me) && { label: 'Hồ sơ tuân thủ DLCN', run: () => openPage('ho-so-tuan-thu-dlcn') },
      { label: 'Đăng xuất', run: signOut, danger: true, apart: true },
    ],
    { id: 'uprofileDropdown', head, width: 240 },
  )
}

async function signOut() {
  if (host.onLogout) return host.onLogout()
  try {
    await signOutHere()
    location.href = 'index.html'
  } catch (error) {
    console.warn('[profile]', error)
    notify('Chưa đăng xuất được. Thử lại.', 'error')
  }
}

async function openProfileModal() {
  const me = host.getCurrentUser()
  if (me) (await load(() => import('./profile-dialog')))?.openProfile(me, host)
}

async function openChangePasswordModal() {
  void (await load(() => import('./password-dialog')))?.openPassword(host)
}

async function load<File>(file: () => Promise<File>) {
  try {
    return await file()
  } catch (error) {
    console.warn('[profile]', error)
    notify('Không mở được phần này. Kiểm tra mạng rồi thử lại.', 'error')
    return undefined
  }
}

/** The menu opens by a click on this element, whatever a click did there before. */
function attachToTrigger(trigger: string | Element | null) {
  const element = typeof trigger === 'string' ? document.querySelector(trigger) : trigger
  if (!(element instanceof HTMLElement)) {
    console.warn('[UserProfile] no element for the account menu:', trigger)
    return UserProfile
  }
  element.removeAttribute('onclick')
  element.onclick = null
  element.style.cursor = 'pointer'
  element.title = 'Tài khoản'
  element.addEventListener('click', toggleMenu)
  return UserProfile
}

/** The right end of a page's top bar, with the menu: `startFrame({ user: accountChip, … })`. */
export function accountChip() {
  const me = host.getCurrentUser()
  return me ? userChip({ name: nameOf(me) || 'User', photo: me.photoUrl, onClick: toggleMenu }) : nothing
}

export const UserProfile = { init, attachToTrigger, openProfileModal, openChangePasswordModal }

publish({ UserProfile })
declare module '#utils/modules' {
  interface Modules {
    /** Set by a page that has mounted the account menu. */
    _userProfileMounted: boolean
  }
}

// `UserProfile`: the account menu at the name in a page's top bar. Its dialogs are loaded when they are opened.
import { onAuthStateChanged } from 'firebase/auth'
import { auth, isOnPage } from '#utils/server/backend'
import type {} from '#utils/current-user'
import { db } from '#utils/db'
import { whenOthersRest } from '#utils/page/idle'
import { fieldFile, modules, publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { signOutHere } from '#utils/account/sign-out'
import type { ProfileHost, ProfileOptions } from './person'

const own = { db, auth, getCurrentUser: () => modules.currentUser }
let host: ProfileHost = own
let started = false

function init(options: ProfileOptions = {}) {
  host = { ...own, ...options }
  for (const name of ['onUpdated', 'onLogout'] as const) if (typeof host[name] !== 'function') delete host[name]
  if (!started && isOnPage) watchConsent()
  started = true
  return UserProfile
}

/** Brings the consent module to the page; it asks whoever has not agreed to the present policy yet. */
function watchConsent() {
  onAuthStateChanged(host.auth, (account) => {
    if (!account) return
    whenOthersRest()
      .then(() => import('./pdp-consent'))
      .then(({ PdpConsent }) => PdpConsent.kiem(account))
      .catch((error: unknown) => console.warn('[profile]', error))
  })
}

/** Fetched after the page's start, so that it also opens without a network. */
const menu = fieldFile(() => import('./account-menu'))

export async function toggleMenu(event: Event) {
  event.stopPropagation()
  const button = event.currentTarget as HTMLElement
  const me = host.getCurrentUser()
  if (me) (await load(menu))?.openAccountMenu(button, me, { openProfileModal, openChangePasswordModal, signOut })
}

/** Fetched early as well: without a network most is left waiting on the device. */
const unsent = fieldFile(() => import('#utils/offline/unsent'))

/** Asks where something still waits on the device. Undefined: there was nothing to ask. */
async function askFirst() {
  const [{ wordsBeforeSignOut }, { ask }] = await Promise.all([unsent(), import('#components/dialog')])
  const text = await wordsBeforeSignOut()
  return text ? ask({ title: 'Đăng xuất?', text, yes: 'Đăng xuất', no: 'Ở lại', danger: true }) : undefined
}

async function signOut() {
  const sure = await askFirst().catch(() => undefined)
  if (sure === false) return
  if (host.onLogout) return host.onLogout(sure)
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

export const UserProfile = { init, attachToTrigger, openProfileModal, openChangePasswordModal }

publish({ UserProfile })
declare module '#utils/modules' {
  interface Modules {
    /** Set by a page that has mounted the account menu. */
    _userProfileMounted: boolean
  }
}

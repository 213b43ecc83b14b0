// `App`: runs the page: sign-in form, menu of applications, one panel for each. Nothing starts this page any more but its address.
import { Attendance } from '#legacy/attendance/attendance'
import { seesEverybody } from '#diemdanh/core/roles'
import { API } from '#legacy/data/api'
import { backEnd, loadBackEnd } from '#legacy/data/back-end'
import { ErrorHandler } from '#legacy/data/error-handler'
import { UI } from '#legacy/kit/ui'
import { Personnel } from '#legacy/personnel/personnel'
import { Auth, type Profile } from '#legacy/sign-in/auth'
import { Helpers } from '#legacy/utilities/helpers'
import { asTyped } from '#legacy/utilities/validation'
import { isEmployed, type Personnel as Person, nameOfPerson } from '#records/personnel'
import { PAGE_VISITS } from '#records/sessions'
import { Toast } from '#components/toast'
import { deviceText } from '#utils/device-store'
import { LEFT_DOCUMENTS, leaveDocuments } from '#utils/account/sign-out'
import { isForeign, takePage } from '#utils/server/whose-page'

interface Application {
  /** The id of its panel. */
  element: string
  icon: string
  name: string
  init?: () => Promise<unknown>
  refresh?: () => unknown
  /** False: the server shows this person nothing of it, so no tile leads there. */
  serves?: (person: Profile) => boolean
}

/** The whole company's faces are for directors and those who keep the attendance; a position without its name may be theirs. */
function seesRoll({ role, _realRole, position, assignments = [], appRolesCache }: Profile & { _realRole?: string }) {
  if (_realRole) return false // auditors see no faces
  const names = assignments.map(({ positionName }) => positionName)
  if (position && !names.some(Boolean)) return true
  const known = { admin: role === 'admin', roles: appRolesCache?.diemdanh?.roles }
  return ['', ...names].some((positionName) => seesEverybody({ ...known, positionName }))
}

const personnel = { element: 'personnelPanel', init: () => Personnel.init(), refresh: Personnel.loadList }
const APPS: Record<string, Application> = {
  nhansu: { ...personnel, icon: '👥', name: 'Nhân sự' },
  // The same panel: it shows everybody the people of his department, and heads keep them.
  nhanSuPhongBan: { ...personnel, icon: '👥', name: 'Nhân sự phòng ban' },
  diemDanh: {
    element: 'attendancePanel',
    icon: '📷',
    name: 'Điểm danh',
    init: () => Attendance.init(),
    refresh: Attendance.refresh,
    serves: seesRoll,
  },
}

/** By application; what is not named here is open to everybody with a record. */
const ACCESS: Record<string, readonly string[]> = {
  nhansu: ['admin'],
  bctt: ['admin', 'vpp'],
  dieuXe: ['admin', 'vpp', 'user'],
  vpp: ['admin', 'vpp', 'user'],
  vanBan: ['admin', 'vpp', 'user'],
  diemDanh: ['admin', 'vpp', 'user'],
}

const EXTEND_EVERY = 60_000
/** What was entered just before a sign-out needs a moment, ms. */
const SENDING_MS = 2000

let isInitialized = false
let starting = false
let currentApp: string | null = null

const byId = (id: string) => document.getElementById(id)
function display(id: string, shown: boolean) {
  const element = byId(id)
  if (!element) return
  element.classList.toggle('hidden', !shown)
  element.style.display = shown ? 'block' : 'none'
}

// ---- the three screens

function closeApp() {
  if (currentApp) display(APPS[currentApp]!.element, false)
  currentApp = null
}

/** One tile for each panel that the person may open. */
function offered() {
  const open = Object.entries(APPS).filter(
    ([id, { serves }]) => canAccessApp(id) && serves?.(Auth.userProfile!) !== false,
  )
  return open.filter(([, { element }], at) => open.findIndex(([, one]) => one.element === element) === at)
}

const wide = 'grid-column:1/-1'
const noneNote = () => Helpers.createElement('p', { style: wide }, 'Tài khoản không có quyền truy cập hệ thống')
const unreadNote = () =>
  Helpers.createElement(
    'div',
    { className: 'alert alert-danger k-bar align-items-center m-0', role: 'alert', style: wide },
    [
      Helpers.createElement(
        'span',
        { className: 'flex-fill' },
        '✕ Không đọc được hồ sơ của tài khoản này. Kiểm tra mạng rồi thử lại.',
      ),
      Helpers.createElement(
        'button',
        { type: 'button', className: 'btn btn-outline-danger', onClick: () => location.reload() },
        '↻ Thử lại',
      ),
    ],
  )

function showAppSelector() {
  display('loginScreen', false)
  display('appHeader', true)
  const tiles = offered().map(([id, { icon, name }]) =>
    Helpers.createElement('button', { type: 'button', className: 'k-app', onClick: () => void selectApp(id) }, [
      Helpers.createElement('span', { className: 'k-icon', 'aria-hidden': 'true' }, icon),
      Helpers.createElement('b', {}, name),
    ]),
  )
  byId('appList')?.replaceChildren(...(tiles.length ? tiles : [Auth.isUnread ? unreadNote() : noneNote()]))
  display('appSelector', true)
}

function showLoginScreen() {
  closeApp()
  display('appSelector', false)
  display('appHeader', false)
  display('loginScreen', true)
  byId('loginUsername')?.focus()
}

function updateUserInfo(profile: Profile | null | undefined) {
  if (!profile) return
  const { role = '' } = profile
  const name = nameOfPerson(profile)
  const say = (id: string, text: string | undefined) => {
    const element = byId(id)
    if (element) element.textContent = asTyped(text)
  }
  say('loggedInName', name)
  say('userDisplayName', name)
  say('loggedInRole', Object.hasOwn(Personnel.ROLES, role) ? Personnel.ROLES[role]!.label : role)
  if (name) say('userAvatar', name.slice(0, 1).toUpperCase())
}

/** Whose documents this page keeps: the SDK has one store per page, and each person a store of his own. */
let owner = ''

const unsent = () => import('#utils/offline/unsent')

function onUserLoggedIn({ profile }: { profile: Profile | null }) {
  if (isForeign()) return location.reload() // somebody else signed in, in another tab
  const account = Auth.currentUser
  owner ||= account?.uid ?? ''
  if (account && profile && isEmployed(profile as Person)) takePage(account.uid)
  if (account)
    Promise.all([import('#utils/account/leavers'), import('#utils/account/partners'), unsent()]) // the last for `logout` without a network
      .then(([{ watchLeaving }, { keepPartnersOut }]) => {
        watchLeaving(account.uid, Auth.logout)
        return keepPartnersOut(account)
      })
      .catch((error: unknown) => console.warn('[App]', error))
  updateUserInfo(profile)
  closeApp()
  showAppSelector()
}

function onUserLoggedOut() {
  if (isForeign()) {
    // The next person begins with a page of his own; this one's documents can go once no page has them open.
    leaveDocuments(owner)
    return location.reload()
  }
  for (const open of document.querySelectorAll<HTMLElement>('.modal-backdrop:not(.hidden)'))
    if (open.id && open.closest('#page')) UI.hideModal(open.id)
    else open.remove()
  Attendance.stopCamera()
  showLoginScreen()
}

// ---- applications

function canAccessApp(id: string) {
  const profile = Auth.userProfile
  if (!profile) return false
  return profile.role === 'admin' || !Object.hasOwn(ACCESS, id) || ACCESS[id]!.includes(profile.role ?? '')
}

async function trackAppUsage(app: string) {
  const client = backEnd()
  const userId = Auth.currentUser?.uid
  if (!userId || !client || !API.getFirestore()) return
  try {
    const { addDoc, collection, db, serverTimestamp } = client
    const username = Auth.userProfile?.username ?? ''
    const visit = { userId, username, app, timestamp: serverTimestamp(), device: Auth.getDeviceInfo() }
    await addDoc.later(collection(db, PAGE_VISITS), visit)
  } catch (error) {
    console.warn('[App] user_visits', error)
  }
}

async function selectApp(id: string) {
  if (!Object.hasOwn(APPS, id)) return void Toast.error('App không hợp lệ')
  if (!canAccessApp(id)) return void Toast.error('Bạn không có quyền truy cập ứng dụng này')
  const { element, init } = APPS[id]!
  closeApp()
  display('appSelector', false)
  display(element, true)
  currentApp = id // while it loads, the way back must be open
  openStep()
  try {
    await init?.()
  } catch (error) {
    ErrorHandler.handle(error, `App.selectApp:${id}`)
  }
  void trackAppUsage(id)
}

function backToAppSelector() {
  closeApp()
  showAppSelector()
  if (isStep) history.back()
}

/** An open application is a step in the browser's history: the phone's Back leads to the menu, not away from the page. */
let isStep = false
function openStep() {
  if (!isStep) history.pushState(null, '')
  isStep = true
}
function onStepBack() {
  if (!isStep) return
  isStep = false
  if (closeDialog()) openStep()
  else if (currentApp) backToAppSelector()
}

/** The uppermost, as its own button does; false where none is open. */
function closeDialog() {
  const open = document.querySelector('.modal-backdrop:not(.hidden)')
  open?.querySelector<HTMLElement>('.modal-close-btn')?.click()
  return !!open
}

// ---- sign-in

async function login() {
  const [username = '', password = ''] = ['loginUsername', 'loginPassword'].map(
    (id) => (byId(id) as HTMLInputElement | null)?.value,
  )
  if (!username || !password) return void Toast.error('Vui lòng nhập đầy đủ thông tin')
  const button = byId('loginBtn') as HTMLButtonElement | null
  if (button?.disabled) return
  UI.setButtonLoading(button, true)
  try {
    const answer = await Auth.login(username, password)
    if (answer.success) {
      const typed = byId('loginPassword') as HTMLInputElement | null
      if (typed) typed.value = '' // partners are told already that the page is not theirs, in place of the form
      if (owner && owner !== answer.user.uid) return location.reload()
      Toast.success('Đăng nhập thành công!')
    } else Toast.error(answer.error)
  } catch (error) {
    ErrorHandler.handle(error, 'App.login')
  } finally {
    UI.setButtonLoading(button, false)
  }
}

async function logout() {
  const wordsNow = () =>
    unsent()
      .then(({ wordsBeforeSignOut }) => wordsBeforeSignOut())
      .catch(() => '')
  let waiting = await wordsNow()
  if (waiting && backEnd()) {
    const { db, waitForPendingWrites } = backEnd()!
    const late = new Promise((done) => setTimeout(done, SENDING_MS))
    await Promise.race([waitForPendingWrites(db), late]).catch(() => {}) // most of it is on its way
    waiting = await wordsNow()
  }
  const sure = { title: 'Đăng xuất khỏi máy này?', confirmText: 'Đăng xuất' }
  if (waiting && !(await UI.confirm(waiting, sure))) return
  if (!(await Auth.logout())) Toast.error('Chưa đăng xuất được. Vui lòng thử lại.')
}

// ---- the page

function setupGlobalHandlers() {
  byId('loginPassword')?.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter') return
    event.preventDefault() // the form would sign in once more
    void login()
  })
  document.addEventListener('keydown', ({ key }) => key === 'Escape' && closeDialog())
  addEventListener('popstate', onStepBack)
  const extend = Helpers.throttle(() => Auth.isAuthenticated() && Auth.extendSession(), EXTEND_EVERY)
  for (const sign of ['click', 'keydown', 'scroll', 'touchstart'])
    document.addEventListener(sign, () => Auth.isAuthenticated() && extend(), { passive: true, capture: true })
  addEventListener('online', () => Toast.success('Đã kết nối mạng'))
  addEventListener('offline', () => Toast.warning('Mất kết nối mạng'))
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible' && Auth.isAuthenticated() && currentApp)
      void APPS[currentApp]!.refresh?.()
  })
}

/** Whoever signs in here does not pass the portal, which takes them away otherwise. */
async function forgetDocuments() {
  try {
    const { forgetLeftDocuments } = await import('#utils/offline/left-documents')
    await forgetLeftDocuments()
  } catch (error) {
    console.warn('[App] documents', error)
  }
}

async function init() {
  if (isInitialized || starting) return
  starting = true
  try {
    await loadBackEnd()
    await Auth.init()
    Auth.onAuthStateChange((event, data) => (event === 'login' ? onUserLoggedIn(data!) : onUserLoggedOut()))
    setupGlobalHandlers()
    if (Auth.isAuthenticated()) onUserLoggedIn({ profile: Auth.userProfile })
    else {
      showLoginScreen()
      if (deviceText(LEFT_DOCUMENTS)) void forgetDocuments()
    }
    isInitialized = true
  } catch (error) {
    ErrorHandler.handle(error, 'App.init')
  } finally {
    starting = false
  }
}

export const App = {
  init,
  initFirebase: loadBackEnd,
  selectApp,
  backToAppSelector,
  canAccessApp,
  login,
  logout,
  updateUserInfo,
  trackAppUsage,
  setupGlobalHandlers,
  showAppSelector,
  showLoginScreen,
  get currentApp() {
    return currentApp
  },
}

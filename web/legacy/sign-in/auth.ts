// `Auth`: signs people in and out on this page, and keeps a small record of the session on the device.
import { backEnd, type Client } from '#legacy/data/back-end'
import { ErrorHandler } from '#legacy/data/error-handler'
import { textHash } from '#legacy/text-hash'
import { Validation } from '#legacy/utilities/validation'
import { isEmployed, type Personnel, PERSONNEL } from '#records/personnel'
import { accountEmail, deviceName, noteSignIn, noteSignOut } from '#utils/account/identity'
import { networkIsAway } from '#utils/network'
import { modules } from '#utils/modules'
import type { Permissions } from '#utils/account/permissions'
import { signOutHere } from '#utils/account/sign-out'
import { whenSaved } from '#utils/documents/when-saved'

type Account = import('#legacy/data/client').User
export type Profile = Omit<Personnel, 'role'> & { id: string; uid: string; role?: string }
export type SignInAnswer = { success: true; user: Account; profile: Profile } | { success: false; error: string }
type Listener = (event: 'login' | 'logout', data?: { user: Account; profile: Profile | null }) => unknown

interface SessionRecord {
  uid: string
  email: string | null
  loginTime: number
  expiresAt: number
}
const SESSION_KEY = 'legacySession'
const PROFILE_KEY = 'legacyProfile'
/** From the last work on this page. */
const SESSION_TIMEOUT = 12 * 3_600_000
const CHECK_EVERY = 60_000
/** People come in and go without a network, too; in ms. */
const LONGEST_WAIT = 3000

let currentUser: Account | null = null
let userProfile: Profile | null = null
/** Nobody knows whether the person has a record: the read failed. */
let unread = false
let checking: ReturnType<typeof setInterval> | undefined
/** `login` looks at the person itself; the listener leaves it to it. */
let signingIn = false
const listeners: Listener[] = []
let stopListening = () => {}

// ---- the session's record: of this tab first, then of the device

const places = ['sessionStorage', 'localStorage'] as const
type Place = (typeof places)[number]

/** The browser may refuse its stores: then there is no record. */
function storage<Result>(work: () => Result): Result | undefined {
  try {
    return work()
  } catch {
    return undefined
  }
}

function storedSession(): { place: Place; record: SessionRecord } | undefined {
  for (const place of places) {
    const record = storage(() => JSON.parse(globalThis[place].getItem(SESSION_KEY) ?? 'null') as SessionRecord | null)
    if (record) return { place, record }
  }
  return undefined
}

const keepSession = (place: Place, record: SessionRecord) =>
  storage(() => globalThis[place].setItem(SESSION_KEY, JSON.stringify(record)))

function clearStoredSession() {
  for (const place of places) storage(() => globalThis[place].removeItem(SESSION_KEY))
}

function saveSession(remember = false) {
  if (!currentUser) return
  clearStoredSession() // an older one elsewhere would end this session
  const now = Date.now()
  const { uid, email } = currentUser
  keepSession(remember ? 'localStorage' : 'sessionStorage', {
    uid,
    email,
    loginTime: now,
    expiresAt: now + SESSION_TIMEOUT,
  })
}

const isSessionValid = () => (storedSession()?.record.expiresAt ?? 0) > Date.now()

function extendSession() {
  const found = storedSession()
  if (found) keepSession(found.place, { ...found.record, expiresAt: Date.now() + SESSION_TIMEOUT })
}

function stopSessionCheck() {
  document.removeEventListener('visibilitychange', extendSession)
  clearInterval(checking)
  checking = undefined
}

/** A sign-in that the browser kept from an earlier visit has no record, and no end. */
function startSessionCheck() {
  stopSessionCheck()
  document.addEventListener('visibilitychange', extendSession) // phones halt the check of a tab that is behind others
  checking = setInterval(() => {
    if (document.hidden) return extendSession() // the person may be at work in another tab, which would be signed out, too
    if (!storedSession() || isSessionValid()) return
    if (networkIsAway()) return // he could not sign in again, and check-in and map would be closed to him
    stopSessionCheck()
    modules.Toast?.warning('Phiên làm việc đã hết hạn. Vui lòng đăng nhập lại.')
    void logout()
  }, CHECK_EVERY)
}

// ---- who is signed in

function forget() {
  currentUser = null
  userProfile = null
  stopSessionCheck()
  clearStoredSession()
  storage(() => sessionStorage.removeItem(PROFILE_KEY)) // it holds more of him than colleagues may read
}

function notifyListeners(...told: Parameters<Listener>) {
  for (const listener of listeners)
    try {
      void listener(...told)
    } catch (error) {
      ErrorHandler.logError(error, 'Auth.notifyListeners')
    }
}

/** What this tab kept of the same account, for a read that fails. */
const storedProfile = (uid: string) =>
  storage(() => {
    const copy = JSON.parse(sessionStorage.getItem(PROFILE_KEY) ?? 'null') as Profile | null
    return copy?.uid === uid ? copy : null
  }) ?? null

/** The browser has something else of this name. */
const rights = () => (modules.Permissions && 'clearCache' in modules.Permissions ? modules.Permissions : undefined)

async function loadUserProfile(uid: string): Promise<Profile | null> {
  let profile: Profile | null
  let failed = false
  try {
    const { db, doc, getDoc } = backEnd()!
    const found = await getDoc(doc(db, PERSONNEL, uid))
    profile = found.exists() ? { id: uid, uid, ...(found.data() as Personnel) } : null
    if (profile) storage(() => sessionStorage.setItem(PROFILE_KEY, JSON.stringify(profile)))
  } catch (error) {
    ErrorHandler.logError(error, 'Auth.loadUserProfile')
    profile = storedProfile(uid)
    failed = !profile
  }
  if (currentUser && currentUser.uid !== uid) return profile // somebody else has signed in meanwhile
  userProfile = profile
  unread = failed
  if (profile) rights()?.initFromUserData(profile as Parameters<typeof Permissions.initFromUserData>[0])
  return profile
}

async function updateLastLogin() {
  if (!currentUser || !userProfile) return
  try {
    const { db, doc, serverTimestamp, updateDoc } = backEnd()!
    const ref = doc(db, PERSONNEL, currentUser.uid)
    await whenSaved(
      updateDoc.later(ref, { lastLogin: serverTimestamp(), lastLoginDevice: getDeviceInfo() }),
      LONGEST_WAIT,
    )
  } catch (error) {
    console.warn('[Auth] lastLogin', error)
  }
}

const trackLogin = async () =>
  currentUser && whenSaved(noteSignIn(currentUser.uid, userProfile?.username ?? ''), LONGEST_WAIT)
const trackLogout = async () => currentUser && whenSaved(noteSignOut(currentUser.uid), LONGEST_WAIT)

function init(): Promise<Account | null> {
  const client = backEnd()
  if (!client) {
    console.error('Firebase Auth not initialized')
    return Promise.resolve(null)
  }
  stopListening()
  return new Promise((answer) => {
    stopListening = client.onAuthStateChanged(client.auth, (account) => {
      void handleState(client, account).finally(() => answer(currentUser))
    })
  })
}

async function handleState({ auth }: Client, account: Account | null) {
  if (!account) {
    forget()
    notifyListeners('logout')
    return
  }
  currentUser = account
  const profile = await loadUserProfile(account.uid)
  if (auth.currentUser?.uid !== account.uid) return // gone again meanwhile
  // The browser keeps sign-ins, also of people who have been shut out since; `login` tells the person why.
  if (profile ? !isEmployed(profile as Personnel) : signingIn) {
    if (!signingIn) await logout()
    return
  }
  // What this tab kept may be of an earlier sign-in, which ended on another page: it says nothing of this one.
  if (storedSession()?.record.uid !== account.uid) clearStoredSession()
  extendSession()
  startSessionCheck()
  notifyListeners('login', { user: account, profile })
}

async function login(username: string, password: string, remember = false): Promise<SignInAnswer> {
  const refused = (error: string): SignInAnswer => ({ success: false, error })
  if (!username || !password) return refused('Vui lòng nhập đầy đủ thông tin')
  const name = Validation.sanitizeHTML(username.trim().toLowerCase())
  const wrong = [Validation.username(name), Validation.password(password)].find(({ valid }) => !valid)
  if (wrong) return refused(wrong.message)
  signingIn = true
  try {
    const client = backEnd()
    if (!client) throw new Error('Firebase Auth not initialized')
    const email = name.includes('@') ? name : accountEmail(name)
    const { user } = await client.signInWithEmailAndPassword(client.auth, email, password)
    currentUser = user
    const profile = await loadUserProfile(user.uid)
    if (!profile || !isEmployed(profile as Personnel)) {
      await logout()
      return refused(profile ? 'Tài khoản đã bị vô hiệu hóa' : 'Tài khoản không có quyền truy cập hệ thống')
    }
    saveSession(remember)
    await updateLastLogin()
    await trackLogin()
    return { success: true, user, profile }
  } catch (error) {
    ErrorHandler.logError(error, 'Auth.login')
    return refused(ErrorHandler.parseError(error).message)
  } finally {
    signingIn = false
  }
}

/** Signs this device out of the whole suite: all pages share one sign-in. */
async function logout(): Promise<boolean> {
  try {
    await trackLogout()
    if (backEnd()?.auth.currentUser) await signOutHere()
    return true
  } catch (error) {
    ErrorHandler.logError(error, 'Auth.logout')
    return false
  } finally {
    forget()
    rights()?.clearCache()
  }
}

// ---- the device

const getDeviceInfo = () => deviceName()

function drawing() {
  const canvas = document.createElement('canvas')
  const pen = canvas.getContext('2d')
  if (pen) {
    pen.textBaseline = 'top'
    pen.font = '14px Arial'
    pen.fillText('Device fingerprint', 0, 0)
  }
  return canvas.toDataURL()
}

const getDeviceFingerprint = () =>
  textHash(
    [
      navigator.userAgent,
      navigator.language,
      screen.colorDepth,
      `${screen.width}x${screen.height}`,
      new Date().getTimezoneOffset(),
      drawing(),
    ].join('|'),
  )

export const Auth = {
  init,
  /** Follows the sign-in no longer. */
  stop() {
    stopListening()
    stopSessionCheck()
  },
  login,
  logout,
  onAuthStateChange: (listener: Listener) => void listeners.push(listener),
  isAuthenticated: () => !!currentUser,
  loadUserProfile,
  saveSession,
  isSessionValid,
  extendSession,
  getDeviceInfo,
  getDeviceFingerprint,
  get currentUser() {
    return currentUser
  },
  get userProfile() {
    return userProfile
  },
  get isUnread() {
    return unread
  },
}

// Signing in and out on the navigation page, which also works for strangers: alerts, catalog and places come with it.
import { type AuthError, onAuthStateChanged, signInWithEmailAndPassword, type User } from 'firebase/auth'
import { html } from 'lit-html'
import { type Dialog, openDialog } from '#components/dialog'
import { userChip } from '#components/page/frame'
import { redraw, typed } from '#components/screens'
import { hideAlertButton, loadAlerts } from '#danduong/map/alerts'
import { renderGeoJson } from '#danduong/map/lot-layer'
import { page, type SignedInUser } from '#danduong/page'
import { showToast } from '#danduong/toast'
import { PERSONNEL, nameOfPerson } from '#records/personnel'
import { LEGACY_USERS } from '#records/sessions'
import { auth } from '#utils/server/backend'
import { safeUrl } from '#utils/html'
import { accountEmail, deviceUser, keepDeviceUser, noteSignIn, takeAccountOver } from '#utils/account/identity'
import { modules, publish } from '#utils/modules'
import { readLater } from '#utils/network'
import { changed } from '#utils/news'
import { reasonOf } from '#utils/reason'

/**
 * Signing in, signing out and changes from other pages all come through here, so that `page` and
 * the published copy hold the same object. That object also marks the session: `followAccount`
 * compares it by identity, and work begun for an earlier one stops even if the same person signs
 * in again.
 */
function setUser(user: SignedInUser | null) {
  page.currentUser = user
  publish({ currentUser: user })
  updateUserUI()
  if (user?.id && navigator.onLine) void followAccount(user.id, user)
}

/** Whose account is disabled meanwhile goes on as a stranger. */
async function followAccount(uid: string, user: SignedInUser) {
  try {
    await import('#danduong/documents')
    // Who signed in on the portal is known by the account alone.
    if (!user.hoTen && !user.name) {
      const record = await recordOf({ uid, email: user.email ?? null })
      // Somebody may have signed out or in during the read; going on would keep the former
      // person's record on this device.
      if (page.currentUser !== user) return
      // Filled in place, not replaced: `page.currentUser` stays the same object, so the identity
      // checks still hold. `id` and `uid` come last, so that fields of the record cannot override
      // the account's own.
      keepDeviceUser(Object.assign(user, record, { id: uid, uid }))
      updateUserUI()
    }
    const { watchLeaving } = await import('#utils/account/leavers')
    watchLeaving(uid, async () => {
      await handleLogout()
      // Said after `handleLogout` has said its own message, so that the reason comes last.
      showToast('Tài khoản của bạn đã bị vô hiệu hóa.')
    })
  } catch (error) {
    console.warn('[Tài khoản]', error)
    // A later try starts from the top, but only while this very user object is still the current
    // one.
    readLater(() => page.currentUser === user && followAccount(uid, user), error)
  }
}

/** Settles at the identity service's first answer, with the account or null. */
export function waitForAuthReady(): Promise<User | null> {
  // One listener does two things: the first answer settles the promise, and later ones follow what
  // happens to the account elsewhere. `done` comes after `setUser`, so whoever waits finds
  // `page.currentUser` already set.
  return new Promise((done) => {
    let first = true
    onAuthStateChanged(auth, (account) => {
      if (!first) {
        // Signed out on another page, or somebody else in.
        if (!page.currentUser || account?.uid === page.currentUser.uid) return
        // While nobody is signed in here, later answers are passed over: `handleLogin` sets the
        // user itself, once it has read the record. An answer with the same uid changes nothing
        // either.
        forget()
        // Comes after `forget`, which would clear it again. There is no name yet, so
        // `followAccount` reads the record.
        if (account) setUser({ email: account.email ?? '', id: account.uid, uid: account.uid })
        return
      }
      first = false
      if (account) {
        const { uid, email } = account
        // Kept users may have only `id`, hence the fallback when comparing. If the device kept A
        // and the account is B, nothing of A is used: B starts with the email alone.
        const kept = deviceUser()
        // The device may still know whoever used it before.
        const known = kept && (kept.uid ?? kept.id) === uid ? kept : { email: email ?? '' }
        setUser({ ...known, id: uid, uid })
      } else {
        setUser(null)
        keepDeviceUser(undefined)
      }
      done(account)
    })
  })
}

// ---- the dialog

let dialog: Dialog | undefined
/**
 * Read by the dialog's body at each drawing, so a change is seen only after a redraw.
 */
let problem = ''

function showLoginModal() {
  if (dialog) return
  problem = ''
  dialog = openDialog({
    id: 'loginModal',
    title: '🌿 Đăng Nhập',
    guard: false,
    leaveOutside: true,
    cancel: 'Bỏ qua, chỉ dùng dẫn đường',
    body: () =>
      html`<p>Đăng nhập để xem cảnh báo lô cao su</p>
        <label class="form-label" for="loginUsername">Tên đăng nhập</label>
        <input
          class="form-control mb-3"
          id="loginUsername"
          placeholder="Tên đăng nhập (VD: nguyenvana)"
          autocomplete="username"
          autocapitalize="none"
        />
        <label class="form-label" for="loginPassword">Mật khẩu</label>
        <input
          class="form-control"
          id="loginPassword"
          type="password"
          placeholder="Mật khẩu"
          autocomplete="current-password"
        />
        <p class="text-danger fw-semibold mt-3 mb-0" id="loginError" role="alert" ?hidden=${!problem}>${problem}</p>`,
    save: { id: 'loginSubmitBtn', label: 'Đăng nhập', busy: 'Đang đăng nhập...', run: handleLogin },
    // Without this the check at the top of `showLoginModal` would keep the dialog from ever
    // opening a second time.
    closed: () => (dialog = undefined),
  })
}
const hideLoginModal = () => dialog?.close()

const reasons: Record<string, string> = {
  'auth/user-not-found': 'Tài khoản không tồn tại',
  'auth/wrong-password': 'Mật khẩu không đúng',
  'auth/invalid-credential': 'Mật khẩu không đúng',
  'auth/invalid-email': 'Tên đăng nhập không hợp lệ',
  'auth/too-many-requests': 'Quá nhiều lần thử, vui lòng đợi',
  'auth/user-disabled': 'Tài khoản đang bị khóa. Nhập sai mật khẩu 5 lần thì khóa 15 phút.',
}

/** Answers false while the dialog stays open. */
async function handleLogin() {
  const name = typed('loginUsername').toLowerCase()
  const password = (document.getElementById('loginPassword') as HTMLInputElement | null)?.value
  // Also clears the complaint of an earlier try before the new one begins.
  problem = name && password ? '' : 'Vui lòng nhập tên đăng nhập và mật khẩu'
  redraw()
  if (!name || !password) return false
  try {
    const { user: account } = await signInWithEmailAndPassword(auth, accountEmail(name), password)
    // The record is read before the user is set, so that the header has the name at once. A failed
    // read ends in the `catch` below, like a refused password.
    const user = { ...(await recordOf(account)), id: account.uid, uid: account.uid }
    keepDeviceUser(user)
    setUser(user)
    void noteSignIn(account.uid, name)
    void takeAccountOver(account.uid)
  } catch (error) {
    const { code } = error as AuthError
    // A known code has its own sentence; other errors, also those without a code, give what
    // `reasonOf` makes of them.
    problem = reasons[code] ?? (reasonOf(error) || 'Lỗi đăng nhập')
    return false
  }
  hideLoginModal()
  showToast('✅ Đăng nhập thành công')
  changed('lotsKnown')
  void loadAlerts()
  return true
}

/** The person's older record of this page, else that of the personnel department: it has name and picture too. */
async function recordOf({ uid, email }: Pick<User, 'uid' | 'email'>): Promise<Partial<SignedInUser>> {
  const { db, doc, getDoc } = await import('#danduong/documents')
  // The order decides: the second collection is read only if the first has no document for this
  // uid, and the two are never merged. With neither, the email alone is answered, or an empty
  // string.
  for (const collection of [LEGACY_USERS, PERSONNEL]) {
    const found = (await getDoc(doc(db, collection, uid))).data() as Partial<SignedInUser> | undefined
    if (found) return found
  }
  return { email: email ?? '' }
}

async function handleLogout() {
  try {
    const { signOutHere } = await import('#utils/account/sign-out')
    await signOutHere()
  } catch (error) {
    console.warn('[Đăng xuất]', error)
    // The account may still be signed in, so user, alerts and kept record stay as they are.
    return
  }
  forget()
  showToast('Đã đăng xuất')
}

function forget() {
  setUser(null)
  keepDeviceUser(undefined)
  // Emptied before the lots are drawn again, so that the map is drawn without the alerts; the
  // chosen farm filter stays.
  page.lotAlerts = {}
  hideAlertButton()
  renderGeoJson(page.farmFilter)
}

// ---- the header

function updateUserUI() {
  redraw()
  if (page.currentUser && !modules._userProfileMounted && navigator.onLine) void mountProfile()
}

/** The account menu brings the documents' SDK with it: the page does not wait for it. */
async function mountProfile() {
  // Set before the first `await`: `updateUserUI` may run again while the imports load, and must
  // not mount a second menu. A failure takes it back, so the next `updateUserUI` tries again.
  publish({ _userProfileMounted: true })
  try {
    await import('#danduong/documents')
    const { UserProfile } = await import('#profile/user-profile')
    UserProfile.init({ auth, onUpdated: updateUserUI, onLogout: () => void handleLogout() })
    const chip = document.getElementById('userInfo')
    if (chip) UserProfile.attachToTrigger(chip)
  } catch (error) {
    publish({ _userProfileMounted: false })
    console.warn('[Tài khoản]', error)
  }
}

export function accountView() {
  const user = page.currentUser
  const name = (user && nameOfPerson(user)) || 'User'
  // Chip and button are both in the document and only hidden in turn, so the chip's place is not
  // built anew at each signing in.
  return html`<span ?hidden=${!user}>${userChip({ name, photo: user?.photoUrl && safeUrl(user.photoUrl) })}</span>
    <button type="button" class="btn" id="loginBtn" aria-label="Đăng nhập" ?hidden=${!!user} @click=${showLoginModal}>
      <span aria-hidden="true">🔐</span><span class="d-none d-md-inline">Đăng nhập</span>
    </button>`
}

publish({ handleLogin, handleLogout, showLoginModal, hideLoginModal, updateUserUI, waitForAuthReady })

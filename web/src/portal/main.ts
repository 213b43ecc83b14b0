// The portal: sign-in, and the menu of the applications. Loaded on weak phones, so what comes after the sign-in stays apart.
import { onAuthStateChanged, type User } from 'firebase/auth'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { empty, failure, redraw, show, skeleton, typed } from '#components/screens'
import { auth } from '#utils/server/backend'
import { showDay, today, weekday } from '#utils/dates'
import { deviceText, deviceValue, keepOnDevice } from '#utils/device-store'
import { deviceUser, MY_RIGHTS } from '#utils/account/identity'
import { whenIdle } from '#utils/page/idle'
import { doubtNetwork, networkIsAway, whenSent } from '#utils/network'
import { modules, type Modules } from '#utils/modules'
import { settings } from '#utils/settings'
import { CLOSED_ACCOUNT, leaveDocuments, LEFT_DOCUMENTS, PORTAL_MENU, signOutHere } from '#utils/account/sign-out'
import { pageBehind } from '#utils/account/signed-in'
import { startAppUpdater } from '#components/page/app-updater'
import { chooseOwnPassword, isShared, ownPasswordBar } from '#profile/own-password'
import { applications } from '#utils/account/applications'
import type { Menu } from './rights'
import { signIn } from './sign-in'
import { workStrip } from './work-strip'

const built = document.querySelector<HTMLMetaElement>('meta[name=pages]')?.content.split(' ') ?? []
const phone = settings.supportPhone
const agreedBefore = deviceText('pdpDongYMay') === settings.policyVersion

/** Undefined until the device has said who is signed in. */
let user: User | null | undefined
const closedAccount = deviceText(CLOSED_ACCOUNT)
/** Also of whoever was sent here in the middle of his work. */
const stillHere = () =>
  deviceText('fieldEntries')
    ? 'Những gì đã nhập mà chưa gửi vẫn còn trên máy này, và gửi đi khi bạn đăng nhập lại.'
    : ''
let problem = closedAccount
  ? `Tài khoản "${closedAccount}" đã bị vô hiệu hóa. Cần giúp, gọi ${phone}. ${stillHere()}`
  : ''
let busy = false
let unticked = false
let isPasswordShown = false
let leaving = false
let version = ''

// Sign-in

const attempts = { count: 0 }

async function submit(event: Event) {
  event.preventDefault()
  if (busy) return
  problem = ''
  const username = typed('u').toLowerCase()
  const field = document.getElementById('p') as HTMLInputElement
  const password = field.value
  if (!username || !password) return redraw()
  unticked = !(document.getElementById('dongy') as HTMLInputElement).checked
  if (unticked) {
    problem = 'Vui lòng đọc và tích ô xác nhận đã đọc Chính sách bảo vệ dữ liệu cá nhân.'
    return redraw()
  }
  keepOnDevice(CLOSED_ACCOUNT, undefined)
  busy = true
  redraw()
  const attempt = ++attempts.count
  try {
    await signIn(username, password, (text) => {
      if (attempt !== attempts.count) return // an answer to an earlier try
      problem = text
      redraw()
    })
  } finally {
    if (auth.currentUser) field.value = ''
    busy = false
    redraw()
  }
  if (auth.currentUser) await askForOwnPassword(auth.currentUser).catch(console.warn)
  goOn()
}

/** Whoever made an account, or set its password anew, still knows the password. */
let hasGivenPassword = false
async function readGivenPassword(account: User, renew = false) {
  const token = account.getIdTokenResult(renew).catch(() => account.getIdTokenResult())
  hasGivenPassword = !isShared(account) && (await token).claims.givenPassword === true
  redraw()
  return hasGivenPassword
}
async function askForOwnPassword(account: User) {
  if (!(await readGivenPassword(account))) return
  await chooseOwnPassword(account, displayName(account))
  if (!(await readGivenPassword(account))) void loadMenu() // with what waited for his own password
}

/** To the page that sent the person here, if one did. */
function goOn() {
  const { currentUser } = auth
  const page = currentUser && pageBehind(currentUser.uid, built)
  if (page && !busy) location.replace(page) // a sign-in still has to store the consent
  return !!page
}

/** The recovery's dialogs come with the first press. */
const recovery = (open: (module: Modules['KhoiPhuc']) => void) => async (event: Event) => {
  event.preventDefault()
  try {
    open((await import('#profile/account-recovery')).KhoiPhuc)
  } catch {
    alert(`Cần có mạng. Hoặc liên hệ Bộ phận CNTT: ${phone}`)
  }
}
const forgotPassword = recovery(({ moQuenMatKhau }) => moQuenMatKhau(typed('u')))
const recoveryAddress = recovery(({ moCaiDat }) => moCaiDat())

const loginPane = () =>
  html`<form class="k-narrow p-3 d-grid gap-3" novalidate @submit=${submit}>
      <div>
        <label class="form-label" for="u">Tên đăng nhập</label>
        <input class="form-control" id="u" autocomplete="username" autocapitalize="none" spellcheck="false" />
      </div>
      <div>
        <label class="form-label" for="p">Mật khẩu</label>
        <div class="input-group">
          <input
            class="form-control"
            id="p"
            type=${isPasswordShown ? 'text' : 'password'}
            autocomplete="current-password"
          />
          ${button(isPasswordShown ? 'Ẩn' : 'Hiện', () => {
            isPasswordShown = !isPasswordShown
            redraw()
          })}
        </div>
      </div>
      <label class=${unticked ? 'k-tick border-danger' : 'k-tick'} id="dongyBox">
        <input class="form-check-input" type="checkbox" id="dongy" ?checked=${agreedBefore} />
        <span>
          Tôi đã đọc Chính sách bảo vệ dữ liệu cá nhân.
          ${
            built.includes('chinh-sach-bao-mat')
              ? html`<a href="/chinh-sach-bao-mat" target="_blank" rel="noopener">Đọc chính sách</a>`
              : nothing
          }
        </span>
      </label>
      <div class="alert alert-danger m-0" id="err" role="alert" ?hidden=${!problem}>${problem}</div>
      <button class="btn btn-primary btn-lg" id="btn" ?disabled=${busy} aria-busy=${busy}>
        ${busy ? 'Đang đăng nhập…' : 'Đăng nhập'}
      </button>
      <a class="btn btn-link" id="quenMk" href="#" @click=${forgotPassword}>Quên mật khẩu?</a>
    </form>
    <footer class="mt-auto p-3 text-center text-secondary">Cần giúp: gọi <a href="tel:${phone}">${phone}</a></footer>`

// Menu

/** The menu of the last visit, so that it is there at once and without a network. */
interface Kept extends Menu {
  uid: string
}
let menu: Menu | undefined
let unread = false
const RETRY_MS = 2000

async function loadMenu() {
  const account = user
  if (!account) return
  const kept = deviceValue<Kept>(PORTAL_MENU)
  if (kept?.uid === account.uid) menu ??= kept
  unread = false
  redraw()
  try {
    const { readMenu } = await import('./rights')
    const read = await readMenu(account).catch(async (error: unknown) => {
      console.warn('[portal]', error)
      await new Promise((done) => setTimeout(done, RETRY_MS)) // another tab may still speak for the session that has ended
      return readMenu(account)
    })
    if (account !== user) return
    menu = read
    keepOnDevice(PORTAL_MENU, { ...read, troubles: undefined, uid: account.uid } satisfies Kept)
  } catch (error) {
    console.warn('[portal]', error)
    unread = true
  }
  redraw()
}

function menuBody() {
  if (!menu)
    return unread
      ? failure('Không tải được danh sách ứng dụng.', 'Kiểm tra mạng rồi thử lại.', () => void loadMenu())
      : skeleton()
  const offered = applications.filter(
    ({ page, unfinished }) => !unfinished && menu!.pages.includes(page) && built.includes(page),
  )
  if (!offered.length)
    return empty('Tài khoản chưa được mở ứng dụng nào.', html`<span>Liên hệ Bộ phận CNTT: ${phone}</span>`)
  return html`<nav class="k-apps" aria-label="Ứng dụng">
    ${offered.map(
      ({ page, icon, name, about }) =>
        html`<a class="k-app" href="/${page}">
          <span class="k-icon" aria-hidden="true">${icon}</span><b>${name}</b><small>${about}</small>
        </a>`,
    )}
  </nav>`
}

async function leave() {
  const words = await import('#utils/offline/unsent')
    .then(({ wordsBeforeSignOut }) => wordsBeforeSignOut())
    .catch(stillHere)
  if (!confirm(`${words && `${words}\n\n`}Đăng xuất khỏi máy này?`)) return
  leaving = true
  try {
    await signOutHere()
  } catch (error) {
    console.warn('[portal]', error)
    alert('Chưa đăng xuất được. Thử lại.')
  } finally {
    leaving = false
  }
  if (!auth.currentUser) startAnew()
}

/** The next person gets a page that has never seen this one's documents. */
function startAnew() {
  if (navigator.onLine || navigator.serviceWorker?.controller) return location.reload()
  user = auth.currentUser
  redraw()
}

function displayName({ email }: User) {
  const { hoTen, name } = deviceUser() ?? {} // by itself: the records of people are more than this small page should load
  return menu?.name || hoTen || name || email?.split('@')[0]
}

const menuPane = (account: User) =>
  html`<header class="k-top">
      <h1 class="k-title">
        Chào <span id="me">${displayName(account)}</span><small>${weekday(today())}, ${showDay(today())}</small>
      </h1>
      <button type="button" class="btn" id="out" @click=${leave}>Đăng xuất</button>
    </header>
    <main class="p-3 flex-fill">
      ${menu?.troubles?.map((text) => html`<p class="alert alert-danger" role="alert">${text}</p>`)}
      ${hasGivenPassword ? ownPasswordBar(() => askForOwnPassword(account)) : nothing}
      ${leftWork()}${workStrip()}${menuBody()}
    </main>
    <footer class="p-3 text-center text-secondary">
      <a class="btn btn-link" href="#" ?hidden=${isShared(account)} @click=${recoveryAddress}
        >Email khôi phục tài khoản</a
      >
      <div ?hidden=${!modules.ApkUpdater}>
        <span id="appVer">${version}</span>
        <a
          class="btn btn-link"
          id="chkUpd"
          href="#"
          @click=${(event: Event) => {
            event.preventDefault()
            void modules.ApkUpdater?.check()
          }}
          >Kiểm tra cập nhật</a
        >
      </div>
    </footer>`

// The page

/** How long the server may be away unnoticed, ms. */
const CHECK_MS = 60_000

const networkBar = () =>
  networkIsAway()
    ? html`<div class="off k-offline" id="net" role="status">
        <span aria-hidden="true">📴</span
        ><span id="netTx"
          >${navigator.onLine ? 'Máy chủ chưa trả lời' : 'Mất sóng'} — vẫn nhập được, sẽ tự gửi ${whenSent()}</span
        >
      </div>`
    : html`<div class="on k-online" id="net" role="status">
        <span id="netTx">Có kết nối — dữ liệu đang đồng bộ</span>
      </div>`

const hero = html`<header class="k-hero py-3">
  <span class="k-icon" aria-hidden="true">🌳</span>
  <h1 class="h3 m-0">Cổng hiện trường</h1>
  ${settings.companyName}
</header>`

/** What the server refused of earlier entries: its file comes only where something waits. */
let refusedBar = (): unknown => nothing
/** What waits for a page of its own. */
let leftWork = (): unknown => nothing

const view = () =>
  html`${networkBar()} ${refusedBar()}
    <div id="boot" ?hidden=${user !== undefined}>${hero}</div>
    <div id="login" class="flex-fill d-flex flex-column" ?hidden=${user !== null}>${hero}${loginPane()}</div>
    <div id="menu" class="flex-fill d-flex flex-column" ?hidden=${!user}>${user ? menuPane(user) : nothing}</div>`

show('page', view)
void whenIdle(3000).then(() => doubtNetwork())
setInterval(() => {
  if (document.hidden) return
  redraw() // the heading names the day
  void doubtNetwork()
}, CHECK_MS)
addEventListener('offline', redraw)
addEventListener('online', () => {
  redraw()
  void loadMenu()
})

onAuthStateChanged(auth, (account) => {
  // The menu stays until the page begins anew: nobody shall type into a form that is about to go.
  if (user && user.uid !== account?.uid) {
    if (!leaving) startAnew() // another tab signed out, or somebody else in
    return
  }
  user = account
  // A sign-out takes them along.
  const ended = [MY_RIGHTS, PORTAL_MENU].flatMap((key) => deviceValue<{ uid?: string }>(key)?.uid ?? [])
  // The device may be in other hands: that is why the office ends a session.
  if (!account) ended.forEach(leaveDocuments)
  if (!account && !problem && ended.length)
    problem = `Phiên đăng nhập trên máy này đã kết thúc: mật khẩu đã đổi, tài khoản bị khóa hoặc đã quá lâu. Hãy đăng nhập lại. ${stillHere()}`
  redraw()
  if (!account && deviceText(LEFT_DOCUMENTS))
    import('#utils/offline/left-documents')
      .then(({ forgetLeftDocuments }) => forgetLeftDocuments())
      .catch((error: unknown) => console.warn('[portal]', error))
  if (!account || goOn()) return
  if (deviceText('fieldEntries'))
    Promise.all([import('#profile/outgoing'), import('#components/page/waiting-bar')])
      .then(([{ startOutbox }, bar]) => {
        refusedBar = bar.refusedBar
        startOutbox()
      })
      .catch((error: unknown) => console.warn('[portal]', error))
  void loadMenu()
  void whenIdle(3000)
    .then(() => import('./left-work'))
    .then((file) => {
      leftWork = file.leftWork
      return file.look()
    })
    .catch((error: unknown) => console.warn('[portal]', error))
  // Whoever was just appointed has a token of before.
  readGivenPassword(account, true)
    .then(async (given) => given || (await import('#profile/account-recovery')).KhoiPhuc.xetNhac(account)) // one question at a time
    .catch((error: unknown) => console.warn('[portal]', error))
})

startAppUpdater()
modules.ApkUpdater?.version().then(
  ({ versionName }) => {
    version = `Phiên bản ${versionName}`
    redraw()
  },
  () => {},
)

// Pages that were opened once open again without a network.
if (import.meta.env.PROD)
  navigator.serviceWorker
    ?.register('/firebase-messaging-sw.js')
    .catch((error: unknown) => console.warn('[portal]', error))

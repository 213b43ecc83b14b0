// The start of a page: who is here, his record and rights, and what waits on this device. A page says only what it does
// with a person who is known:
//
//   startPage({ open: async () => { startFrame({ … }); await openLinked() } })
import type { User } from 'firebase/auth'
import { html, nothing } from 'lit-html'
import { topBar } from '#components/page/frame'
import { noRecord } from './no-record'
import { chooseOwnPassword, isShared, ownPasswordBar } from './own-password'
import { offlineBar } from '#components/page/offline-bar'
import { viewOf } from '#components/page/drawing'
import { failure, redraw, show } from '#components/screens'
import { steadyBelow } from './steady-below'
import { type Personnel, PERSONNEL, nameOfPerson } from '#records/personnel'
import { type CurrentUser, setCurrentUser } from '#utils/current-user'
import { db, doc } from '#utils/db'
import { deviceText } from '#utils/device-store'
import { deviceUser } from '#utils/account/identity'
import { goesFirst, whenIdle, whenOthersRest } from '#utils/page/idle'
import { doubtNetwork, whenNetworkReturns } from '#utils/network'
import { bringFieldFiles, fieldFile } from '#utils/modules'
import { onChanged } from '#utils/news'
import { watchOtherDevices } from '#utils/account/one-device'
import { Permissions } from '#utils/account/permissions'
import { getDataSoon } from '#utils/lists/read-soon'
import { whenSignedIn } from '#utils/account/signed-in'
import { compareText } from '#utils/text'
import { accountChip, mountProfile } from './account'

interface Start {
  /** Called when the person is known. What it throws is said on the page, with a retry. */
  open: (user: CurrentUser, account: User) => unknown
  /** Beside the reading of the record, as soon as the account is known: what needs no rights. */
  meanwhile?: (account: User) => unknown
  /** A copy of the person that the page itself keeps on the device. */
  kept?: (uid: string) => Personnel | null | undefined
  /** People go on working here without a network: what they enter is kept. */
  field?: boolean
  /** Without a personnel record nobody works here, and reads so. Else the account serves, without any rights. */
  onlyStaff?: boolean | (() => unknown)
}

/**
 * The record of the server, and where that does not answer, what the device knows. Nothing where there is none; fails
 * where nobody knows: that is not the same, and nobody may be told that he has no rights then.
 */
async function readPerson(uid: string, kept: Start['kept'] = keptByPortal): Promise<Personnel | undefined> {
  try {
    return await getDataSoon<Personnel>(doc(db, PERSONNEL, uid))
  } catch (error) {
    if ((error as { code?: string }).code === 'permission-denied') return undefined // a partner has none
    const copy = kept(uid)
    if (copy) return copy
    throw error
  }
}

/** So long a weak phone on a slow network goes on asking before its owner is told that nothing comes, ms. */
const TIMEOUT_MS = 30_000
/** The client gives up after ten seconds without an answer, and says the same of a slow network as of none. */
async function readPatiently(uid: string, kept: Start['kept']): Promise<Personnel | undefined> {
  for (const until = Date.now() + TIMEOUT_MS; ;)
    try {
      return await readPerson(uid, kept)
    } catch (error) {
      if (navigator.onLine === false || Date.now() > until) throw error
      void doubtNetwork() // the bar says meanwhile that the network is weak
      await new Promise((done) => setTimeout(done, 1000))
    }
}
function keptByPortal(uid: string) {
  const copy = deviceUser()
  return copy?.role && (copy.uid ?? copy.id) === uid ? copy : undefined
}

/** Asks for a password of his own who was given one. */
let passwordBar = (): unknown => nothing

/** What became of earlier saves. */
const outcomes = fieldFile(() => import('./refused-later'))

/**
 * A phone takes 50 ms until it can put the first names in order: not at the first list, but while the page waits for its
 * answers.
 */
async function readyTexts() {
  await whenIdle(200)
  compareText('a', 'b')
}

export function startPage({ open, meanwhile, kept, field, onlyStaff }: Start) {
  outcomes().catch(console.warn)
  void readyTexts()
  void whenIdle(3000)
    .then(() => import('./printed-page'))
    .catch(() => {})
  let opened = () => {}
  goesFirst(new Promise<void>((done) => (opened = done)))
  return whenSignedIn(async (account) => {
    const { uid, email } = account
    showWaiting(field)
    if (field) {
      void keepTabs()
      whenNetworkReturns(keepTabs)
    }
    // Behind the questions who this is: on a slow network a page's files would hold up their short answers for seconds.
    const begun = new Promise((done) => setTimeout(done)).then(() => void meanwhile?.(account))
    const usual = viewOf('page')
    const trouble = (what: string, error: unknown, anew: () => unknown = begin) => {
      console.error(error)
      let isOver = false
      const again = () => {
        if (isOver) return
        isOver = true
        void anew()
      }
      addEventListener('online', again, { once: true })
      if (anew === begin) setTimeout(again, TIMEOUT_MS) // the network may have been there all the time
      show('page', () => [
        topBar({ title: document.title, user: accountChip() }),
        html`<main class="k-main">${failure(what, 'Kiểm tra mạng rồi thử lại.', again)}</main>`,
      ])
    }
    async function begin(): Promise<unknown> {
      let record: Personnel | undefined
      const rights = loadRights()
      try {
        record = await readPatiently(uid, kept)
        await Promise.all([rights, begun])
      } catch (error) {
        return trouble('Chưa đọc được hồ sơ của bạn, nên chưa biết bạn được làm gì ở đây.', error)
      }
      // A partner may have a record, too, and soon reads why he sees nothing here (`utils/account/partners`).
      if (onlyStaff === true && (await account.getIdTokenResult()).claims.userType === 'partner') return undefined
      if (usual) show('page', usual)
      if (!record && onlyStaff) return onlyStaff === true ? show('page', noRecord) : onlyStaff()
      const user = setCurrentUser(uid, {
        email: email ?? '',
        ...(record ?? { name: account.displayName || email || '' }),
      })
      Permissions.initFromUserData(user)
      const choose = async () => (await chooseOwnPassword(account, nameOfPerson(user))) && location.reload()
      passwordBar = () => (Permissions.needsOwnPassword() && !isShared(account) ? ownPasswordBar(choose) : nothing)
      mountProfile()
      watchOtherDevices(uid)
      redraw()
      void whenOthersRest().then(bringFieldFiles) // frames with tabs do it behind each opening
      try {
        await open(user, account)
      } catch (error) {
        if (document.querySelector('#page main:not([hidden]) > *')) console.error(error) // the page has more than that
        else trouble('Chưa mở được trang.', error, () => location.reload())
      }
    }
    await begin()
    opened()
  })
}

/** The worker fetches what the page's tabs and forms are made of: in front of somebody who waits for nothing, or when the page is closed. */
async function keepTabs() {
  const worker = await navigator.serviceWorker?.ready
  worker?.active?.postMessage({ keep: location.href, whole: true })
}

/** The device has them from the portal. Without any the page shows what the record allows, and more with the network. */
async function loadRights(): Promise<void> {
  try {
    await Permissions.loadRights()
    lacksRights = false
  } catch (error) {
    console.warn('[rights]', error)
    lacksRights = true
  }
}
let lacksRights = false
whenNetworkReturns(() => lacksRights && void loadRights())
onChanged('rights', redraw)

/** How long the network may be gone unnoticed while nobody saves, ms. */
const CHECK_MS = 60_000

/** Under the top bar: a lost network at once, and what waits on the device as soon as there is something. */
function showWaiting(field = false) {
  void whenIdle(10_000).then(() => doubtNetwork()) // also learns whose data these are
  setInterval(() => document.hidden || void doubtNetwork(), CHECK_MS)
  // The file that lists it may not be on the device before the network is gone.
  const waits = () => Number(deviceText('fieldEntries')) || 0
  steadyBelow('lineBar')
  const line = () => offlineBar(waits(), { thing: 'mục', ...(field && { rest: 'Vẫn làm việc được' }) })
  show('lineBar', () => [passwordBar(), line()])
  const files = () => Promise.all([import('./outgoing'), import('#components/page/waiting-bar')])
  let coming: Promise<void> | undefined
  const bring = () =>
    (coming ??= files()
      .then(([{ startOutbox }, { waitingBar }]) => {
        startOutbox()
        show('lineBar', () => [passwordBar(), waitingBar()])
      })
      .catch((error: unknown) => {
        console.warn('[outbox]', error)
        coming = undefined
      }))
  onChanged('outbox', () => {
    redraw()
    void bring()
  })
  // A device that dies right after a save may lose the mark that something waits, but not what waits.
  if (field) fieldFile(() => files().then(bring))
  // What waits is sent by these files, and the network may have returned before they failed to come.
  const bringLate = () => void (waits() && bring())
  whenNetworkReturns(bringLate)
  setInterval(bringLate, CHECK_MS)
  if (waits()) void whenIdle(3000).then(bring)
}

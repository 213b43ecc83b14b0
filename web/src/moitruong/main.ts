// The waste-water page: who is here, what the stations are judged by, then the dashboard, the alerts, and every five
// minutes both again.
import '#utils/console-gate'
import '#utils/read-only-guard'
import type { User } from 'firebase/auth'
import { html, nothing } from 'lit-html'
import { currentTab, goTo, startFrame, topBar } from '#components/frame'
import { empty, failure, show } from '#components/screens'
import { loadAlerts } from '#moitruong/alerts/store'
import { loadConfigData } from '#moitruong/config/store'
import { REFRESH_MINUTES } from '#moitruong/constants'
import { setsLimits, shownName } from '#moitruong/core/rights'
import { after, loadDashboard } from '#moitruong/dashboard/dashboard'
import { page } from '#moitruong/page'
import { accountChip, mountProfile } from '#profile/account'
import { type Personnel, PERSONNEL } from '#records/personnel'
import { setCurrentUser } from '#utils/current-user'
import { db, doc } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { watchOtherDevices } from '#utils/one-device'
import { getDocSoon } from '#utils/read-soon'
import { whenSignedIn } from '#utils/signed-in'
import { SCREENS, tabs } from './tabs'

const TITLE = '💧 Môi trường'
const gate = () =>
  html`${topBar({ title: TITLE, user: accountChip() })}
    <main class="k-main">
      ${empty('Bạn chưa được xem số liệu môi trường.', html`<span><a href="">↻ Thử lại</a> · <a href="/">← Trang chủ</a></span>`, '🔒')}
    </main>`

async function signedIn({ uid, email }: User) {
  let record: Personnel = {}
  try {
    record = ((await getDocSoon(doc(db, PERSONNEL, uid))).data() as Personnel | undefined) ?? {}
  } catch (error) {
    console.error('[user]', error) // an ordinary user, named by the address
  }
  watchOtherDevices(uid)
  const person = { ...record, email: record.email ?? email ?? '', role: record.role ?? 'user' }
  page.currentUser = setCurrentUser(uid, { ...person, name: shownName(person) })
  page.isAdmin = setsLimits(page.currentUser)
  page.mayWork = !modules.__RO_ACTIVE__

  startFrame({
    title: TITLE,
    groups: () => [{ label: 'Môi trường', tabs: tabs(SCREENS) }],
    files: SCREENS,
    between: () =>
      page.configFailed
        ? failure(
            'Không đọc được ngưỡng đã cài đặt.',
            'Số liệu đang được so với ngưỡng mặc định của QCVN.',
            () => void loadDashboard(loadConfigData()),
          )
        : nothing,
    user: accountChip,
  })
  mountProfile()
  void goTo('dashboard') // before anything is read: who chooses another tab meanwhile stays there
  await loadDashboard(loadConfigData())
  if (page.refused) return show('page', gate)
  await loadAlerts()
  clearInterval(timer)
  timer = setInterval(refresh, REFRESH_MINUTES * 60_000)
}

let timer: ReturnType<typeof setInterval> | undefined
function refresh() {
  if (currentTab() === 'dashboard') void loadDashboard()
  void loadAlerts()
}

/** Brings a tab to the front. */
export const switchTab = (key: string) => goTo(key)
publish({ switchTab })

after.sync = loadAlerts
whenSignedIn(signedIn)

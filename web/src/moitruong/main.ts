// The waste-water page: who is here, what the stations are judged by, then the dashboard, the alerts, and every five
// minutes both again.
import '#utils/page/console-gate'
import '#utils/account/read-only-guard'
import { html, nothing } from 'lit-html'
import { currentTab, goToTab, openLinked, startFrame, topBar } from '#components/page/frame'
import { empty, failure, show } from '#components/screens'
import { loadAlerts } from '#moitruong/alerts/store'
import { loadConfigData } from '#moitruong/config/store'
import { REFRESH_MINUTES } from '#moitruong/constants'
import { afterRefresh, loadDashboard } from '#moitruong/dashboard/dashboard'
import { page } from '#moitruong/page'
import { accountChip } from '#profile/account'
import { startPage } from '#profile/start'
import { me } from '#utils/me'
import { publish } from '#utils/modules'
import { tabs } from './tabs'

const TITLE = '💧 Môi trường'
const gate = () =>
  html`${topBar({ title: TITLE, user: accountChip() })}
    <main class="k-main">
      ${empty('Bạn chưa được xem số liệu môi trường: nhờ quản trị viên cấp quyền.', html`<span><a href="">↻ Thử lại</a> · <a href="/">← Trang chủ</a></span>`, '🔒')}
    </main>`

async function open() {
  page.isAdmin = me.isAdmin
  page.mayWork = me.writes

  startFrame({
    title: TITLE,
    groups: () => [{ label: 'Môi trường', tabs }],
    box: (key) => key,
    between: () =>
      page.configFailed
        ? failure(
            'Không đọc được ngưỡng đã cài đặt.',
            'Số liệu đang được so với ngưỡng mặc định của QCVN.',
            () => void readAll().then(() => goToTab(currentTab())), // what it shows was judged by other limits
          )
        : nothing,
    user: accountChip,
  })
  void openLinked() // before anything is read: who chooses another tab meanwhile stays there
  await readAll()
  if (page.refused) return show('page', gate)
  await loadAlerts()
  clearInterval(timer)
  timer = setInterval(refresh, REFRESH_MINUTES * 60_000)
}

function readAll() {
  page.settings = loadConfigData()
  return loadDashboard()
}

let timer: ReturnType<typeof setInterval> | undefined
function refresh() {
  if (currentTab() === 'dashboard') void loadDashboard()
  void loadAlerts()
}

/** Brings a tab to the front. */
export const switchTab = (key: string) => goToTab(key)
publish({ switchTab })

afterRefresh.sync = loadAlerts
startPage({ open })

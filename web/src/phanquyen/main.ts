// The role page, for administrators: who has which roles in which application.
import '#utils/page/console-gate'
import '#utils/account/read-only-guard'
import { busyButton } from '#components/busy-button'
import { openLinked, startFrame } from '#components/page/frame'
import { redraw } from '#components/screens'
import type { Tab } from '#components/page/tab-files'
import { showToast } from '#components/toast'
import { applications, refresh } from '#nhansu/roles/page'
import { accountChip } from '#profile/account'
import { startPage } from '#profile/start'
import { applications as all } from '#utils/account/applications'
import type { CurrentUser } from '#utils/current-user'
import { html } from 'lit-html'

for (const { id, icon, name, for: whom, unfinished } of all)
  if (whom !== 'admins' && !unfinished) applications.push({ id, icon, name, open: !whom || whom === 'everybody' })

const roles = () => import('#nhansu/roles/tabs')
const tabs: Tab[] = [
  { key: 'overview', label: '📊 Tổng quan', file: async () => (await roles()).tabs.overview },
  { key: 'people', label: '👥 Người dùng', file: async () => (await roles()).tabs.people },
  { key: 'roles', label: '🎭 Vai trò', file: async () => (await roles()).tabs.roles },
  { key: 'matrix', label: '🧮 Ma trận', file: async () => (await roles()).tabs.matrix },
  { key: 'settings', label: '⚙️ Cài đặt', file: async () => (await roles()).tabs.settings },
]

let admitted = false
startFrame({
  title: '🔑 Phân quyền',
  groups: () => (admitted ? [{ label: 'Phân quyền', tabs }] : []),
  user: () =>
    html`${busyButton('↻', () => (admitted ? refresh() : location.reload()), { look: 'btn btn-sm', busy: '', title: 'Tải lại' })}
    ${accountChip()}`,
})

async function open({ role }: CurrentUser) {
  if (role !== 'admin') {
    showToast('Chỉ Admin mới truy cập được', 'error')
    setTimeout(() => location.assign('/'), 1800)
    return
  }
  admitted = true
  redraw()
  void openLinked()
  await refresh()
}

startPage({ open })

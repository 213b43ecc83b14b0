// All widgets to see and try, only on the development server: /dev/gallery.html. A file in `tabs/` is a tab.
import { html } from 'lit-html'
import { currentTab, goTo, startFrame, userChip } from '#components/frame'
import { openMenu } from '#components/menu'
import { offlineBar } from '#components/offline-bar'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'

const files = import.meta.glob(['./tabs/*.ts', '!**/*.test.ts'])
const tabs = Object.keys(files).map((path) => {
  const key = path.slice(7, -3)
  return { key, label: key, fill: key === 'map' }
})
let readOnly = false

startFrame({
  title: 'Widgets',
  subtitle: () => `Nhà máy Suối Ngọc · ${currentTab() ?? ''}`,
  files,
  groups: () => [
    { label: '🧩 Widgets', tabs },
    { label: '🏭 Nhóm khác', tabs: [{ key: 'missing', label: 'Không có tệp' }] },
  ],
  readOnly: () => readOnly,
  under: () => offlineBar(),
  user: () => userChip({ name: 'Hà Thị Ngân', role: 'Kế toán nhà máy', onClick: accountMenu }),
  onTab: (key) => history.replaceState(null, '', `#${key}`),
})
void goTo(location.hash.slice(1) || 'dialogs')

function accountMenu(event: Event) {
  const turn = () => {
    readOnly = !readOnly
    redraw()
  }
  openMenu(event, [
    { label: '👤 Hồ sơ của tôi', run: () => showToast('Hồ sơ', 'info') },
    { label: html`🔒 Chế độ giám sát`, run: turn },
    { label: '🚪 Đăng xuất', run: () => showToast('Đã đăng xuất'), danger: true },
  ])
}

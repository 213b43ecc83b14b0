// All widgets to see and try, only on the development server: /dev/gallery.html. A file in `tabs/` is a tab.
import { currentTab, goToTab, startFrame, userChip } from '#components/page/frame'
import { openMenu } from '#components/page/menu'
import { offlineBar } from '#components/page/offline-bar'
import { showToast } from '#components/toast'

const files = import.meta.glob(['./tabs/*.ts', '!**/*.test.ts'])
const tabs = Object.keys(files).map((path) => {
  const key = path.slice(7, -3)
  return { key, label: key, fill: key === 'map' }
})

startFrame({
  title: 'Widgets',
  subtitle: () => `Nhà máy Suối Ngọc · ${currentTab() ?? ''}`,
  files,
  groups: () => [
    { label: '🧩 Widgets', tabs },
    { label: '🏭 Nhóm khác', tabs: [{ key: 'missing', label: 'Không có tệp' }] },
  ],
  under: () => offlineBar(),
  user: () => userChip({ name: 'Hà Thị Ngân', role: 'Kế toán nhà máy', onClick: accountMenu }),
  onTab: (key) => history.replaceState(null, '', `#${key}`),
})
void goToTab(location.hash.slice(1) || 'dialogs')

function accountMenu(event: Event) {
  openMenu(event, [
    { label: '👤 Hồ sơ của tôi', run: () => showToast('Hồ sơ', 'info') },
    { label: '🚪 Đăng xuất', run: () => showToast('Đã đăng xuất', 'success'), danger: true },
  ])
}

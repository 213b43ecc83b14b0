// All widgets to see and try, only on the development server: /dev/gallery.html. A file in `tabs/` is a tab.
import { currentTab, goToTab, startFrame, userChip } from '#components/page/frame'
import { openMenu } from '#components/page/menu'
import { offlineBar } from '#components/page/offline-bar'
import type { TabFile } from '#components/page/tab-files'
import { showToast } from '#components/toast'

/**
 * The glob gives one loader per file, so a tab's module is fetched only when the loader is called.
 */
const files = import.meta.glob<TabFile>(['./tabs/*.ts', '!**/*.test.ts'])
const tabs = Object.entries(files).map(([path, file]) => {
  // Cuts "./tabs/" (seven characters) and ".ts": "./tabs/dialogs.ts" becomes "dialogs", which is
  // both key and label.
  const key = path.slice(7, -3)
  return { key, label: key, fill: key === 'map', file }
})
/**
 * Its loader always rejects, to show what the frame does with a tab that cannot be loaded.
 */
const missing = { key: 'missing', label: 'Không có tệp', file: () => Promise.reject(new Error('missing')) }

startFrame({
  title: 'Widgets',
  subtitle: () => `Nhà máy Suối Ngọc · ${currentTab() ?? ''}`,
  groups: () => [
    { label: '🧩 Widgets', tabs },
    { label: '🏭 Nhóm khác', tabs: [missing] },
  ],
  under: () => offlineBar(),
  user: () => userChip({ name: 'Hà Thị Ngân', role: 'Kế toán nhà máy', onClick: accountMenu }),
  // The hash is replaced, not pushed, so switching tabs adds no history entries, yet a reload
  // opens the same tab.
  onTab: (key) => history.replaceState(null, '', `#${key}`),
})
void goToTab(location.hash.slice(1) || 'dialogs')

function accountMenu(event: Event) {
  openMenu(event, [
    { label: '👤 Hồ sơ của tôi', run: () => showToast('Hồ sơ', 'info') },
    { label: '🚪 Đăng xuất', run: () => showToast('Đã đăng xuất', 'success'), danger: true },
  ])
}

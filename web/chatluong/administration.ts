// What the whole laboratory works with: its catalogs, forms and settings, and the trash.
import { tabOfParts } from '#components/page/tab-parts'
import { trashBadge } from '#chatluong/trash/trash-badge'
import { me } from '#utils/me'

/**
 * Each `file` is a function around `import()`, so loading this module does not run the parts' own
 * files; a plain import at the top would bring all nine along. The badge of the trash is the
 * exception: it is imported at once, from a module beside that tab.
 */
export const { view, open } = tabOfParts({
  of: 'quantri',
  name: 'qt',
  box: 'qtSub',
  label: 'Quản trị',
  parts: [
    { key: '0', label: '🏭 Nhà máy', file: () => import('#chatluong/catalogs/factories-tab') },
    { key: '1', label: '📦 Sản phẩm & đóng gói', file: () => import('#chatluong/catalogs/products-tab') },
    { key: '2', label: '🎯 Kế hoạch lấy mẫu', file: () => import('#chatluong/sampling/sampling-tab') },
    { key: '3', label: '📋 Biểu mẫu', file: () => import('#chatluong/catalogs/forms-tab') },
    { key: '4', label: '📏 Tiêu chuẩn & quy tắc', file: () => import('#chatluong/verdicts/standards-tab') },
    { key: '5', label: '📜 Nhật ký thay đổi', file: () => import('#chatluong/trash/changes-tab') },
    { key: '6', label: '📊 Năng lực quá trình', file: () => import('#chatluong/statistics/capability-tab') },
    {
      key: '7',
      label: '✅ Phê duyệt',
      // A function again: the right is asked for when `for` is called, not once while this module
      // loads.
      file: () => import('#chatluong/reports/approval-tab'),
      for: () => me.sees('laboratory'),
    },
    { key: '8', label: '🗑️ Thùng rác', file: () => import('#chatluong/trash/trash-tab'), badge: trashBadge },
  ],
})

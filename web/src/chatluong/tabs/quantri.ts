// What the whole laboratory works with: its catalogs, forms and settings, and the trash.
import { subTabs } from '#chatluong/frame/sub-tabs'
import { trashBadge } from '#chatluong/trash/trash-badge'
import { me } from '#utils/me'

/**
 * The screens are imported on demand, but the badge of the trash is imported with this module: it
 * can be shown without fetching the trash screen first.
 */
export const { view, open } = subTabs(
  'qtSub',
  'Quản trị',
  ['quantri', 'qt'],
  [
    { icon: '🏭', label: 'Nhà máy', screen: () => import('#chatluong/catalogs/factories-tab') },
    { icon: '📦', label: 'Sản phẩm & đóng gói', screen: () => import('#chatluong/catalogs/products-tab') },
    { icon: '🎯', label: 'Kế hoạch lấy mẫu', screen: () => import('#chatluong/sampling/sampling-tab') },
    { icon: '📋', label: 'Biểu mẫu', screen: () => import('#chatluong/catalogs/forms-tab') },
    { icon: '📏', label: 'Tiêu chuẩn & quy tắc', screen: () => import('#chatluong/verdicts/standards-tab') },
    { icon: '📜', label: 'Nhật ký thay đổi', screen: () => import('#chatluong/trash/changes-tab') },
    { icon: '📊', label: 'Năng lực quá trình', screen: () => import('#chatluong/statistics/capability-tab') },
    {
      icon: '✅',
      label: 'Phê duyệt',
      screen: () => import('#chatluong/reports/approval-tab'),
      // A function, so that the right is read when it is asked for. A plain value would be fixed
      // when this module runs, and rights that become known later would not count.
      may: () => me.sees('laboratory'),
    },
    { icon: '🗑️', label: 'Thùng rác', screen: () => import('#chatluong/trash/trash-tab'), badge: trashBadge },
  ],
)

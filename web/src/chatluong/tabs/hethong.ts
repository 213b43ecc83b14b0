// Records of the laboratory's management system.
import { subTabs } from '#chatluong/frame/sub-tabs'

/**
 * Puts five register screens under one set of sub-tabs and exports the view and open made for
 * them. Each screen is a function around import(), so the import here waits until that function is
 * called.
 */
export const { view, open } = subTabs(
  'htSub',
  'Hồ sơ hệ thống',
  ['hethong', 'ht'],
  [
    { icon: '⚠️', label: 'Rủi ro & cơ hội', screen: () => import('#chatluong/registers/risks-tab') },
    { icon: '🔒', label: 'Cam kết bảo mật', screen: () => import('#chatluong/registers/commitments-tab') },
    { icon: '🧭', label: 'Xem xét của lãnh đạo', screen: () => import('#chatluong/registers/reviews-tab') },
    { icon: '🔍', label: 'Đánh giá nội bộ', screen: () => import('#chatluong/assurance/audits-tab') },
    { icon: '🛠️', label: 'Hành động khắc phục', screen: () => import('#chatluong/assurance/corrections-tab') },
  ],
)

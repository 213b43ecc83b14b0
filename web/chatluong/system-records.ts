// Records of the laboratory's management system.
import { tabOfParts } from '#components/page/tab-parts'

/**
 * Turns a table of five registers into one tab and exports the `view` and `open` made from it.
 * Each import stands inside a function, so loading this module does not yet load a register.
 */
export const { view, open } = tabOfParts({
  of: 'hethong',
  name: 'ht',
  box: 'htSub',
  label: 'Hồ sơ hệ thống',
  parts: [
    { key: '0', label: '⚠️ Rủi ro & cơ hội', file: () => import('#chatluong/registers/risks-tab') },
    { key: '1', label: '🔒 Cam kết bảo mật', file: () => import('#chatluong/registers/commitments-tab') },
    { key: '2', label: '🧭 Xem xét của lãnh đạo', file: () => import('#chatluong/registers/reviews-tab') },
    { key: '3', label: '🔍 Đánh giá nội bộ', file: () => import('#chatluong/assurance/audits-tab') },
    { key: '4', label: '🛠️ Hành động khắc phục', file: () => import('#chatluong/assurance/corrections-tab') },
  ],
})

// Technical records of the laboratory: people, devices, assurance of results and the registers beside them.
import { subTabs } from '#chatluong/frame/sub-tabs'

/**
 * Each `screen` is a function around its import, so building this list fetches none of the eight
 * screens. Written as a bare `import(...)`, all of them would be requested as soon as this module
 * runs. The view and the two other functions come ready from `subTabs`; a further screen takes one
 * more entry here.
 */
export const { view, open, prepare } = subTabs(
  'ktSub',
  'Hồ sơ kỹ thuật',
  ['kythuat', 'kt'],
  [
    { icon: '👥', label: 'Nhân sự & năng lực', screen: () => import('#chatluong/people/people-tab') },
    { icon: '⚖️', label: 'Thiết bị đo', screen: () => import('#chatluong/equipment/equipment-tab') },
    { icon: '🎯', label: 'Đảm bảo KQ thử nghiệm', screen: () => import('#chatluong/assurance/assurance-tab') },
    { icon: '🌡️', label: 'Điều kiện môi trường', screen: () => import('#chatluong/registers/environment-tab') },
    { icon: '⚗️', label: 'Hóa chất & chất chuẩn', screen: () => import('#chatluong/registers/chemicals-tab') },
    { icon: '🤝', label: 'Nhà cung cấp bên ngoài', screen: () => import('#chatluong/registers/suppliers-tab') },
    { icon: '📣', label: 'Khiếu nại & CV không phù hợp', screen: () => import('#chatluong/registers/complaints-tab') },
    { icon: '📈', label: 'Độ ổn định thiết bị', screen: () => import('#chatluong/registers/stability-tab') },
  ],
)

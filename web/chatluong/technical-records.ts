// Technical records of the laboratory: people, devices, assurance of results and the registers beside them.
import { tabOfParts } from '#components/page/tab-parts'

/**
 * Turns a table of eight registers into one tab and exports the three functions made from it,
 * `prepare` among them. It keeps no state of its own. Each `file` returns the promise of its
 * import: a register is loaded at the first call, later calls get the same module, and a failed
 * load rejects that promise alone.
 */
export const { view, open, prepare } = tabOfParts({
  of: 'kythuat',
  name: 'kt',
  box: 'ktSub',
  label: 'Hồ sơ kỹ thuật',
  parts: [
    { key: '0', label: '👥 Nhân sự & năng lực', file: () => import('#chatluong/people/people-tab') },
    { key: '1', label: '⚖️ Thiết bị đo', file: () => import('#chatluong/equipment/equipment-tab') },
    { key: '2', label: '🎯 Đảm bảo KQ thử nghiệm', file: () => import('#chatluong/assurance/assurance-tab') },
    { key: '3', label: '🌡️ Điều kiện môi trường', file: () => import('#chatluong/registers/environment-tab') },
    { key: '4', label: '⚗️ Hóa chất & chất chuẩn', file: () => import('#chatluong/registers/chemicals-tab') },
    { key: '5', label: '🤝 Nhà cung cấp bên ngoài', file: () => import('#chatluong/registers/suppliers-tab') },
    { key: '6', label: '📣 Khiếu nại & CV không phù hợp', file: () => import('#chatluong/registers/complaints-tab') },
    { key: '7', label: '📈 Độ ổn định thiết bị', file: () => import('#chatluong/registers/stability-tab') },
  ],
})

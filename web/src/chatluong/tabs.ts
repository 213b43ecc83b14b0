// The tabs of the laboratory page, in the order of the numbers by which links name them; a new one goes to the end.
import type { Tab } from '#components/page/tab-files'
import { modules } from '#utils/modules'
import { breathe } from '#utils/page/slices'

/** In two goes: a phone answers nobody while so many files begin. */
async function samples() {
  await import('#chatluong/samples/samples')
  await breathe()
  return import('#chatluong/samples/samples-tab')
}
const refused = (rubber: 'SVR' | 'LATEX') => () => (modules.hasRefusedReadings?.(rubber) ? '⚠️' : '')

export const tabs: readonly Tab[] = [
  { key: 'mau', label: '📥 Nhận mẫu', file: samples },
  { key: 'svr', label: '🧪 Kết quả SVR', badge: refused('SVR'), file: () => import('#chatluong/sheets/svr-tab') },
  {
    key: 'latex',
    label: '💧 Kết quả Latex',
    badge: refused('LATEX'),
    file: () => import('#chatluong/sheets/latex-tab'),
  },
  { key: 'xuathang', label: '🚚 Xuất hàng & chứng chỉ', file: () => import('#chatluong/shipping/shipping-tab') },
  { key: 'thongke', label: '📊 Thống kê', file: () => import('#chatluong/statistics/statistics-tab') },
  { key: 'kythuat', label: '🔧 Hồ sơ kỹ thuật', file: () => import('#chatluong/technical-records') },
  { key: 'quantri', label: '⚙️ Quản trị', file: () => import('#chatluong/administration') },
  { key: 'baocao', label: '📄 Báo cáo công bố', file: () => import('#chatluong/reports/reports-tab') },
  { key: 'hethong', label: '📚 Hồ sơ hệ thống', file: () => import('#chatluong/system-records') },
]

// The tabs of the laboratory page, in the order of the numbers by which links name them; a new one goes to the end.
import { tabFiles } from '#components/page/tab-files'
import { modules } from '#utils/modules'
import { breathe } from '#utils/page/slices'

export interface LabTab {
  key: string
  icon: string
  label: string
  /** Marks the tab: something there waits for this person. */
  waits?: () => boolean
}

export const tabs: readonly LabTab[] = [
  { key: 'mau', icon: '📥', label: 'Nhận mẫu' },
  { key: 'svr', icon: '🧪', label: 'Kết quả SVR', waits: () => !!modules.hasRefusedReadings?.('SVR') },
  { key: 'latex', icon: '💧', label: 'Kết quả Latex', waits: () => !!modules.hasRefusedReadings?.('LATEX') },
  { key: 'xuathang', icon: '🚚', label: 'Xuất hàng & chứng chỉ' },
  { key: 'thongke', icon: '📊', label: 'Thống kê' },
  { key: 'kythuat', icon: '🔧', label: 'Hồ sơ kỹ thuật' },
  { key: 'quantri', icon: '⚙️', label: 'Quản trị' },
  { key: 'baocao', icon: '📄', label: 'Báo cáo công bố' },
  { key: 'hethong', icon: '📚', label: 'Hồ sơ hệ thống' },
]

/** Where the tabs' screens lie, beside the rules of their subject. Those of several subjects name their parts. */
export const SCREENS = tabFiles({
  // In two goes: a phone answers nobody while so many files begin.
  async mau() {
    await import('#chatluong/samples/samples')
    await breathe()
    return import('#chatluong/samples/samples-tab')
  },
  svr: () => import('#chatluong/sheets/svr-tab'),
  latex: () => import('#chatluong/sheets/latex-tab'),
  xuathang: () => import('#chatluong/shipping/shipping-tab'),
  thongke: () => import('./tabs/thongke'),
  kythuat: () => import('./tabs/kythuat'),
  quantri: () => import('./tabs/quantri'),
  baocao: () => import('#chatluong/reports/reports-tab'),
  hethong: () => import('./tabs/hethong'),
})

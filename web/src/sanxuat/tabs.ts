// The tabs of the factory page. The screen of each is the file that `SCREENS` below names, or `tabs/KEY.ts`; a tab without
// one is not offered. Links and other modules name a tab by its position, so a new one goes to the end.
import { tabFiles } from '#components/page/tab-files'
import type { TabKey } from '#sanxuat/core/rights'
import { makesConcentrate, settlesMaterials } from '#sanxuat/page'

export interface FactoryTab {
  /** Also the name under which rights are given. */
  key: TabKey
  icon: string
  label: string
  /** Offered only where the factory has use for it. */
  here?: () => boolean
}

const blockRubber = () => !makesConcentrate()

export const tabs: readonly FactoryTab[] = [
  { key: 'giaonhan', icon: '🚛', label: 'Giao nhận' },
  { key: 'tiepnhan', icon: '📥', label: 'Tiếp nhận' },
  { key: 'mes', icon: '🏭', label: 'Chế biến' },
  { key: 'kho', icon: '🏬', label: 'Kho', here: blockRubber },
  { key: 'kcs', icon: '🧪', label: 'Kiểm nghiệm', here: blockRubber },
  { key: 'donggoi', icon: '📦', label: 'Lô thành phẩm', here: blockRubber },
  { key: 'vuon', icon: '🌳', label: 'Vườn cây' },
  { key: 'quantri', icon: '⚙', label: 'Quản trị' },
  { key: 'candoi', icon: '⚖️', label: 'Cân đối NL-TP', here: blockRubber },
  { key: 'lytam', icon: '🌀', label: 'Ly tâm', here: () => !blockRubber() },
  { key: 'vattu', icon: '🧴', label: 'Vật tư', here: () => settlesMaterials() },
]

/** Where the tabs' screens lie, beside the rules and prints of their subject. */
export const SCREENS = tabFiles({
  giaonhan: () => import('#sanxuat/deliveries/delivery-tab'),
  tiepnhan: () => import('#sanxuat/reception/reception-tab'),
  mes: () => import('#sanxuat/processing/processing-tab'),
  kho: () => import('#sanxuat/warehouse/warehouse-tab'),
  kcs: () => import('#sanxuat/quality/quality-tab'),
  donggoi: () => import('#sanxuat/lots/finished-lot-tab'),
  vuon: () => import('#sanxuat/gardens/garden-tab'),
  vattu: () => import('#sanxuat/settlement/settlement-tab'),
  candoi: () => import('#sanxuat/material-balance/balance-tab'),
})

// The tabs of the factory page, for whoever has the right that is called like the tab (`SxPerm`). Links and other modules
// name a tab by its position, so a new one goes to the end.
import type { Tab } from '#components/page/tab-files'
import type { TabKey } from '#sanxuat/core/rights'
import { makesConcentrate, settlesMaterials } from '#sanxuat/page'

export interface FactoryTab extends Tab {
  key: TabKey
}

const blockRubber = () => !makesConcentrate()

export const tabs: readonly FactoryTab[] = [
  { key: 'giaonhan', label: '🚛 Giao nhận', file: () => import('#sanxuat/deliveries/delivery-tab') },
  { key: 'tiepnhan', label: '📥 Tiếp nhận', file: () => import('#sanxuat/reception/reception-tab') },
  { key: 'mes', label: '🏭 Chế biến', file: () => import('#sanxuat/processing/processing-tab') },
  { key: 'kho', label: '🏬 Kho', for: blockRubber, file: () => import('#sanxuat/warehouse/warehouse-tab') },
  { key: 'kcs', label: '🧪 Kiểm nghiệm', for: blockRubber, file: () => import('#sanxuat/quality/quality-tab') },
  { key: 'donggoi', label: '📦 Lô thành phẩm', for: blockRubber, file: () => import('#sanxuat/lots/finished-lot-tab') },
  { key: 'vuon', label: '🌳 Vườn cây', file: () => import('#sanxuat/gardens/garden-tab') },
  { key: 'quantri', label: '⚙ Quản trị', file: () => import('#sanxuat/administration') },
  {
    key: 'candoi',
    label: '⚖️ Cân đối NL-TP',
    for: blockRubber,
    file: () => import('#sanxuat/material-balance/balance-tab'),
  },
  { key: 'lytam', label: '🌀 Ly tâm', for: makesConcentrate, file: () => import('#sanxuat/lytam') },
  { key: 'vattu', label: '🧴 Vật tư', for: settlesMaterials, file: () => import('#sanxuat/settlement/settlement-tab') },
]

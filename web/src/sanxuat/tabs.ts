// The tabs of the factory page. Each is a file `tabs/KEY.ts`; one without a file is not offered. Links and other modules
// name a tab by its position, so a new one goes to the end.
import type { TabKey } from '#sanxuat/core/rights'
import { modules } from '#utils/modules'

export interface FactoryTab {
  /** Also the name under which rights are given. */
  key: TabKey
  icon: string
  label: string
  /** Offered only where the factory has use for it. */
  here?: () => boolean
}

const blockRubber = () => !modules._isLatexFactory?.()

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
  { key: 'vattu', icon: '🧴', label: 'Vật tư', here: () => !!modules._isVALT?.() },
]

// The tabs of the traceability page; one that `SCREENS` below does not have is not offered.
// The numbers are those by which other modules name them.
import { tabFiles } from '#components/page/tab-files'
import { EudrAccess } from '#eudr/access'

export interface EudrTab {
  key: string
  number: number
  label: string
  /** Who of the company sees it; nobody named: everybody. Others don't find it, nor open it by a link. */
  for?: () => boolean
  /** Also for processing partners, and only while the page shows their gardens. */
  toll?: 'too' | 'only'
}

const viewers = (area: string) => () => EudrAccess.can(`${area}:view`)

export const groups: { label: string; tabs: EudrTab[] }[] = [
  { label: '📊 Tổng quan', tabs: [{ key: 'tongquan', number: 0, label: '📊 Tổng quan', toll: 'too' }] },
  {
    label: '🌳 Nguồn gốc',
    tabs: [
      { key: 'vuon', number: 1, label: '🌳 Lô vườn cây', toll: 'too' },
      { key: 'thuhoach', number: 2, label: '🥛 Mủ thu hoạch' },
      { key: 'giaonhan', number: 3, label: '🚛 Chuyến xe' },
    ],
  },
  {
    label: '📥 Nhập liệu GC',
    tabs: [
      { key: 'nhanmu', number: 12, label: '🧾 Phiếu nhập', toll: 'only' },
      { key: 'xuatmu', number: 13, label: '🚚 Xe đầu vào', toll: 'only' },
      { key: 'trungchuyen', number: 14, label: '🔁 Sang xe tại khẩu', toll: 'only' },
      { key: 'nghiemthu', number: 15, label: '✅ Nghiệm thu', toll: 'only' },
    ],
  },
  {
    label: '🏭 Chế biến',
    tabs: [
      { key: 'hotron', number: 4, label: '🛢 Hồ trộn', for: viewers('blending'), toll: 'too' },
      { key: 'lo', number: 5, label: '📦 Lô & kiện', for: viewers('lots'), toll: 'too' },
    ],
  },
  {
    label: '🚢 Xuất hàng',
    tabs: [
      { key: 'hopdong', number: 7, label: '📝 Khách & hợp đồng', for: viewers('orders'), toll: 'too' },
      { key: 'lenhgiao', number: 9, label: '📋 Lệnh giao hàng', for: viewers('delivery'), toll: 'too' },
      { key: 'container', number: 6, label: '🚢 Container', for: viewers('containers'), toll: 'too' },
      { key: 'dds', number: 8, label: '🇪🇺 Tờ khai DDS', for: viewers('dds'), toll: 'too' },
    ],
  },
  {
    label: '🔍 Truy xuất',
    tabs: [{ key: 'truyxuat', number: 11, label: '🔍 Truy xuất', toll: 'too' }],
  },
  {
    label: '⚙ Thiết lập',
    tabs: [
      { key: 'settings', number: 17, label: '⚙ Cài đặt' },
      { key: 'doitac', number: 18, label: '🤝 Đối tác gia công', toll: 'too' },
      { key: 'audit', number: 19, label: '🕘 Nhật ký' },
    ],
  },
]

/** Where the tabs' screens lie, beside the rules and prints of their subject. */
export const SCREENS = tabFiles({
  tongquan: () => import('#eudr/dashboard/dashboard-tab'),
  vuon: () => import('#eudr/plots/plot-tab'),
  giaonhan: () => import('#eudr/trucks/truck-tab'),
  nhanmu: () => import('#eudr/toll/intake-tab'),
  xuatmu: () => import('#eudr/toll/departure-tab'),
  trungchuyen: () => import('#eudr/toll/transshipment-tab'),
  nghiemthu: () => import('#eudr/toll/acceptance-tab'),
  // The partners' deliveries are called by their page-wide name there: the factory page has the same board without them.
  hotron: () => import('#eudr/toll/toll-delivery').then(() => import('#eudr/blending/blending-tab')),
  lo: () => import('#eudr/lots/lot-tab'),
  hopdong: () => import('#eudr/orders/contract-tab'),
  lenhgiao: () => import('#eudr/delivery/instruction-tab'),
  container: () => import('#eudr/containers/container-tab'),
  dds: () => import('#eudr/dds/statement-tab'),
  truyxuat: () => import('#eudr/trace/trace-tab'),
  settings: () => import('#eudr/settings-tab'),
  doitac: () => import('#eudr/toll/partner-tab'),
  audit: () => import('#eudr/audit-tab'),
})

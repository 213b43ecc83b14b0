// The tabs of the traceability page.
import type { Tab } from '#components/page/tab-files'
import { EudrAccess } from '#eudr/access'

export interface EudrTab extends Tab {
  /** By which other modules name it. */
  number: number
  /** Also for processing partners, and only while the page shows their gardens. */
  toll?: 'too' | 'only'
}

const viewers = (area: string) => () => EudrAccess.can(`${area}:view`)

export const groups: { label: string; tabs: EudrTab[] }[] = [
  {
    label: '📊 Tổng quan',
    tabs: [
      {
        key: 'tongquan',
        number: 0,
        label: '📊 Tổng quan',
        toll: 'too',
        file: () => import('#eudr/dashboard/dashboard-tab'),
      },
    ],
  },
  {
    label: '🌳 Nguồn gốc',
    tabs: [
      { key: 'vuon', number: 1, label: '🌳 Lô vườn cây', toll: 'too', file: () => import('#eudr/plots/plot-tab') },
      { key: 'giaonhan', number: 3, label: '🚛 Chuyến xe', file: () => import('#eudr/trucks/truck-tab') },
    ],
  },
  {
    label: '📥 Nhập liệu GC',
    tabs: [
      { key: 'nhanmu', number: 12, label: '🧾 Phiếu nhập', toll: 'only', file: () => import('#eudr/toll/intake-tab') },
      {
        key: 'xuatmu',
        number: 13,
        label: '🚚 Xe đầu vào',
        toll: 'only',
        file: () => import('#eudr/toll/departure-tab'),
      },
      {
        key: 'trungchuyen',
        number: 14,
        label: '🔁 Sang xe tại khẩu',
        toll: 'only',
        file: () => import('#eudr/toll/transshipment-tab'),
      },
      {
        key: 'nghiemthu',
        number: 15,
        label: '✅ Nghiệm thu',
        toll: 'only',
        file: () => import('#eudr/toll/acceptance-tab'),
      },
    ],
  },
  {
    label: '🏭 Chế biến',
    tabs: [
      // The partners' deliveries are called by their page-wide name there: the factory page has the same board without them.
      {
        key: 'hotron',
        number: 4,
        label: '🛢 Hồ trộn',
        for: viewers('blending'),
        toll: 'too',
        file: () => import('#eudr/toll/toll-delivery').then(() => import('#eudr/blending/blending-tab')),
      },
      {
        key: 'lo',
        number: 5,
        label: '📦 Lô & kiện',
        for: viewers('lots'),
        toll: 'too',
        file: () => import('#eudr/lots/lot-tab'),
      },
    ],
  },
  {
    label: '🚢 Xuất hàng',
    tabs: [
      {
        key: 'hopdong',
        number: 7,
        label: '📝 Khách & hợp đồng',
        for: viewers('orders'),
        toll: 'too',
        file: () => import('#eudr/orders/contract-tab'),
      },
      {
        key: 'lenhgiao',
        number: 9,
        label: '📋 Lệnh giao hàng',
        for: viewers('delivery'),
        toll: 'too',
        file: () => import('#eudr/delivery/instruction-tab'),
      },
      {
        key: 'container',
        number: 6,
        label: '🚢 Container',
        for: viewers('containers'),
        toll: 'too',
        file: () => import('#eudr/containers/container-tab'),
      },
      {
        key: 'dds',
        number: 8,
        label: '🇪🇺 Tờ khai DDS',
        for: viewers('dds'),
        toll: 'too',
        file: () => import('#eudr/dds/statement-tab'),
      },
    ],
  },
  {
    label: '🔍 Truy xuất',
    tabs: [
      { key: 'truyxuat', number: 11, label: '🔍 Truy xuất', toll: 'too', file: () => import('#eudr/trace/trace-tab') },
    ],
  },
  {
    label: '⚙ Thiết lập',
    tabs: [
      { key: 'settings', number: 17, label: '⚙ Cài đặt', file: () => import('#eudr/settings-tab') },
      {
        key: 'doitac',
        number: 18,
        label: '🤝 Đối tác gia công',
        toll: 'too',
        file: () => import('#eudr/toll/partner-tab'),
      },
      { key: 'audit', number: 19, label: '🕘 Nhật ký', file: () => import('#eudr/audit-tab') },
    ],
  },
]

// The tabs of the office-supplies page and who sees them. A tab is a file `tabs/KEY.ts` with `view` and `open`; without
// its file it is not offered. A tab with parts has a file for each part instead: `tabs/KEY-PART.ts`.
import type { SupplyRights } from '#vpp/core/rights'

export interface Part {
  key: string
  label: string
  for?: (rights: SupplyRights) => boolean
}

export interface SupplyTab {
  key: string
  label: string
  /** Nobody named: everybody. */
  for?: (rights: SupplyRights) => boolean
  /** Letters are signed outside the suite now: only `showTab` opens it, and nobody finds it in the bar. */
  hidden?: true
  parts?: Part[]
}

const keepsCatalogue = ({ isVanthu }: SupplyRights) => isVanthu
const leads = ({ isLDKhoi, isLD }: SupplyRights) => isLDKhoi || isLD

// Administrators have every right.
export const tabs: SupplyTab[] = [
  { key: 'register', label: '🛒 Đăng ký' },
  { key: 'receive', label: '✅ Nhận hàng' },
  { key: 'vanban', label: '📄 Văn bản', for: keepsCatalogue },
  {
    key: 'warehouse',
    label: '📦 Xuất kho',
    for: ({ isWarehouse }) => isWarehouse,
    parts: [
      { key: 'orders', label: 'Đơn hàng' },
      { key: 'purchaseList', label: 'Danh sách mua' },
      { key: 'issueByDept', label: 'Phát theo đơn vị' },
    ],
  },
  { key: 'sessions', label: '📅 Đợt đăng ký', for: keepsCatalogue },
  { key: 'products', label: '🗂️ Sản phẩm', for: keepsCatalogue },
  {
    key: 'summary',
    label: '📋 Tổng hợp',
    for: ({ isCVP, isLDKhoi, isLD, isWarehouse, isVanthu }) => isCVP || isLDKhoi || isLD || isWarehouse || isVanthu,
  },
  {
    key: 'reports',
    label: '📊 Báo cáo',
    for: ({ isCVP }) => isCVP,
    parts: [
      { key: 'summary', label: 'Tổng quan' },
      { key: 'forecast', label: 'Dự báo' },
      { key: 'trends', label: 'Xu hướng' },
      { key: 'myStats', label: 'Cá nhân' },
      { key: 'performance', label: 'Hiệu suất' },
      { key: 'adminOrders', label: 'Quản trị đơn', for: ({ isAdmin }) => isAdmin },
    ],
  },
  { key: 'approve', label: 'Duyệt đơn vị', for: ({ isApprover }) => isApprover, hidden: true },
  { key: 'cvpReview', label: 'CVP rà soát', for: ({ isCVP }) => isCVP, hidden: true },
  { key: 'execApprove', label: 'Lãnh đạo duyệt', for: leads, hidden: true },
  { key: 'execDashboard', label: 'Điều hành', for: leads, hidden: true },
]

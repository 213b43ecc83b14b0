// The tabs of the office-supplies page.
import type { Tab } from '#components/page/tab-files'
import { userPermissions as rights } from '#vpp/page' // administrators have every right

interface SupplyTab extends Tab {
  /** Letters are signed outside the suite now: only `showTab` opens it, and nobody finds it in the bar. */
  hidden?: true
}

/**
 * These conditions are functions so that the rights are read when asked; a plain value would be
 * fixed while this module loads, before the person is known.
 */
const keepsCatalogue = () => rights.isVanthu
const leads = () => rights.isLDKhoi || rights.isLD

/**
 * `groups` filters this list without sorting it, so the order here is the order in the bar. `file`
 * imports a tab's code only when called.
 */
export const tabs: readonly SupplyTab[] = [
  { key: 'register', label: '🛒 Đăng ký', file: () => import('#vpp/cart/tab') },
  { key: 'receive', label: '✅ Nhận hàng', file: () => import('#vpp/receipt/tab') },
  { key: 'vanban', label: '📄 Văn bản', for: keepsCatalogue, file: () => import('#vpp/letters/tab') },
  { key: 'warehouse', label: '📦 Xuất kho', for: () => rights.isWarehouse, file: () => import('#vpp/warehouse/tab') },
  { key: 'sessions', label: '📅 Đợt đăng ký', for: keepsCatalogue, file: () => import('#vpp/sessions/tab') },
  { key: 'products', label: '🗂️ Sản phẩm', for: keepsCatalogue, file: () => import('#vpp/products/tab') },
  {
    key: 'summary',
    label: '📋 Tổng hợp',
    // Wider than the tabs around it: a person with only `isWarehouse` gets this one and
    // `warehouse`, but not `reports`, which asks for `isCVP`.
    for: () => rights.isCVP || leads() || rights.isWarehouse || rights.isVanthu,
    file: () => import('#vpp/reporting/session-summary'),
  },
  { key: 'reports', label: '📊 Báo cáo', for: () => rights.isCVP, file: () => import('#vpp/reporting/tab') },
  {
    key: 'approve',
    label: 'Duyệt đơn vị',
    // Independent of `hidden`: `showTab` lifts only the hiding, and this condition stays as it is.
    for: () => rights.isApprover,
    hidden: true,
    file: () => import('#vpp/approval/unit-head'),
  },
  {
    key: 'cvpReview',
    label: 'CVP rà soát',
    for: () => rights.isCVP,
    hidden: true,
    file: () => import('#vpp/approval/office-chief'),
  },
  {
    key: 'execApprove',
    label: 'Lãnh đạo duyệt',
    for: leads,
    hidden: true,
    file: () => import('#vpp/approval/executive'),
  },
  {
    key: 'execDashboard',
    label: 'Điều hành',
    for: leads,
    hidden: true,
    // The same condition as for `execApprove`, so either of the two rights in `leads` is enough
    // for both.
    file: () => import('#vpp/reporting/dashboard'),
  },
]

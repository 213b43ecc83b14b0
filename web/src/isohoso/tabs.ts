// The tabs of the management system's page; one that `SCREENS` does not have is not offered.
import { tabFiles } from '#components/page/tab-files'

export interface IsoTab {
  key: string
  label: string
  for?: 'admins'
}

export const tabs: IsoTab[] = [
  { key: 'mywork', label: '📌 Việc của tôi' },
  { key: 'active', label: '📗 Tài liệu hiệu lực' },
  { key: 'workflow', label: '✍️ Soạn thảo & duyệt' },
  { key: 'records', label: '🗂️ Hồ sơ' },
  { key: 'archive', label: '🗄️ Lưu trữ' },
  { key: 'dashboard', label: '📊 Tổng quan' },
  { key: 'audit', label: '🔎 Đánh giá & KPH' },
  { key: 'admin', label: '⚙️ Quản trị', for: 'admins' },
]

/** Where the tabs' screens lie, beside the rules of their subject. */
export const SCREENS = tabFiles({
  active: () => import('#iso/registry/registry-tab'),
  workflow: () => import('#iso/documents/workflow-tab'),
  records: () => import('#iso/records/records-tab'),
  archive: () => import('#iso/documents/archive-tab'),
  audit: () => import('#iso/audits/audit-tab'),
  mywork: () => import('#iso/mywork/mywork-tab'),
  dashboard: () => import('#iso/dashboard/dashboard-tab'),
  admin: () => import('#iso/admin/admin-tab'),
})

// The tabs of the management system's page; one that `SCREENS` does not have is not offered.
import { tabFiles } from '#components/screens'
import { waitingFor } from '#iso/documents/core/queues'
import { countOf, gatherMyWork } from '#iso/mywork/gather'
import { openNcrs } from '#iso/nonconformities/core/register'
import { allDocs, allNCRs, me } from '#iso/page'

export interface IsoTab {
  key: string
  label: string
  /** Shown on the tab while it is not 0. */
  badge?: () => number
  for?: 'admins'
}

export const tabs: IsoTab[] = [
  { key: 'mywork', label: '📌 Việc của tôi', badge: () => countOf(gatherMyWork()) },
  { key: 'active', label: '📗 Tài liệu hiệu lực' },
  { key: 'workflow', label: '✍️ Soạn thảo & duyệt', badge: () => waitingFor(allDocs, me()).length },
  { key: 'records', label: '🗂️ Hồ sơ' },
  { key: 'archive', label: '🗄️ Lưu trữ' },
  { key: 'dashboard', label: '📊 Tổng quan' },
  { key: 'audit', label: '🔎 Đánh giá & KPH', badge: () => openNcrs(allNCRs).length },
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

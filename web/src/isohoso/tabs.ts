// The tabs of the management system's page.
import type { Tab } from '#components/page/tab-files'
import { isIsoAdmin } from '#iso/page'

/**
 * The badges are looked up by these keys: `mywork`, `workflow` and `audit` have counters in
 * `background/waiting`, and renaming one only here would drop its figure without an error. `for`
 * takes the function `isIsoAdmin` itself, not its result, so the question can be asked after the
 * roles are known.
 */
export const tabs: readonly Tab[] = [
  { key: 'mywork', label: '📌 Việc của tôi', file: () => import('#iso/mywork/mywork-tab') },
  { key: 'active', label: '📗 Tài liệu hiệu lực', file: () => import('#iso/registry/registry-tab') },
  { key: 'workflow', label: '✍️ Soạn thảo & duyệt', file: () => import('#iso/documents/workflow-tab') },
  { key: 'records', label: '🗂️ Hồ sơ', file: () => import('#iso/records/records-tab') },
  { key: 'archive', label: '🗄️ Lưu trữ', file: () => import('#iso/documents/archive-tab') },
  { key: 'dashboard', label: '📊 Tổng quan', file: () => import('#iso/dashboard/dashboard-tab') },
  { key: 'audit', label: '🔎 Đánh giá & KPH', file: () => import('#iso/audits/audit-tab') },
  { key: 'admin', label: '⚙️ Quản trị', for: isIsoAdmin, file: () => import('#iso/admin/admin-tab') },
]

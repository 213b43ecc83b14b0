// The tabs of the document-control page.
import type { Tab } from '#components/page/tab-files'

/**
 * Lists the page's tabs in display order, each with a key, a label and an import function that
 * fetches its module when called.
 */
export const tabs: readonly Tab[] = [
  { key: 'document', label: '📄 Văn bản', file: () => import('#kiemsoatvanban/intake/tab') },
  { key: 'results', label: '📋 Kết quả', file: () => import('#kiemsoatvanban/results/tab') },
  { key: 'database', label: '📚 CSDL', file: () => import('#kiemsoatvanban/register/database-tab') },
  { key: 'history', label: '🕘 Lịch sử', file: () => import('#kiemsoatvanban/cases/history') },
]

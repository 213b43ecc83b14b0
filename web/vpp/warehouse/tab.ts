// The tab of the warehouse.
import { tabOfParts } from '#components/page/tab-parts'

/**
 * Each part is imported inside its own function, so its code loads when that function is called,
 * not with this module.
 */
export const { view, open } = tabOfParts({
  of: 'warehouse',
  label: '📦 Xuất kho',
  look: 'pt-2',
  parts: [
    { key: 'orders', label: 'Đơn hàng', file: () => import('./orders') },
    { key: 'purchaseList', label: 'Danh sách mua', file: () => import('./purchase-list') },
    { key: 'issueByDept', label: 'Phát theo đơn vị', file: () => import('./by-department') },
  ],
})

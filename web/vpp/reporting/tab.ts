// The tab of reports.
import { tabOfParts } from '#components/page/tab-parts'
import { userPermissions } from '#vpp/page'

/**
 * Builds the reports tab from parts, each with a key, a label and a function that imports its
 * module, so a part's code is fetched only when that function is called.
 */
export const { view, open } = tabOfParts({
  of: 'reports',
  label: '📊 Báo cáo',
  look: 'pt-2',
  parts: [
    { key: 'summary', label: 'Tổng quan', file: () => import('./summary') },
    { key: 'forecast', label: 'Dự báo', file: () => import('./forecast') },
    { key: 'trends', label: 'Xu hướng', file: () => import('./trends') },
    { key: 'myStats', label: 'Cá nhân', file: () => import('./my-stats') },
    { key: 'performance', label: 'Hiệu suất', file: () => import('./performance') },
    {
      key: 'adminOrders',
      label: 'Quản trị đơn',
      // A function, so the permission is read when asked for, not when this module loads.
      for: () => userPermissions.isAdmin,
      file: () => import('./admin-orders'),
    },
  ],
})

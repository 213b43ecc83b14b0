// The tabs of the waste-water page. The key is also the id of the section.
import { html } from 'lit-html'
import type { Tab } from '#components/page/tab-files'
import { page } from '#moitruong/page'

/**
 * Describes the page's tabs as data, with one badge computed from shared state. The badge counts
 * the cached alerts whose status is 'open' when it is called: two open and one of another status
 * give 2, and none gives an empty string.
 */
function openAlerts() {
  const { length } = page.alertsCache.filter(({ status }) => status === 'open')
  return length ? html`<span class="badge text-bg-danger">${length}</span>` : ''
}

/**
 * `for` is a function because `page.isAdmin` is set when the page opens, after this list has been
 * built.
 */
export const tabs: readonly Tab[] = [
  { key: 'dashboard', label: '📊 Tổng quan', file: () => import('#moitruong/dashboard/dashboard') },
  { key: 'map', label: '🗺️ Bản đồ', fill: true, file: () => import('#moitruong/map/map-tab') },
  { key: 'chart', label: '📈 Biểu đồ', file: () => import('#moitruong/charts/chart-tab') },
  { key: 'trend', label: '📉 Xu hướng', file: () => import('#moitruong/charts/trend-tab') },
  { key: 'alerts', label: '🔔 Cảnh báo', badge: openAlerts, file: () => import('#moitruong/alerts/alerts-tab') },
  { key: 'report', label: '🧾 Báo cáo', file: () => import('#moitruong/report/report-tab') },
  { key: 'config', label: '⚙️ Cấu hình', for: () => page.isAdmin, file: () => import('#moitruong/config/config-tab') },
]

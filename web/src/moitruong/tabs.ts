// The tabs of the waste-water page; what has no file is not offered. The key is also the id of the pane.
import { html, nothing } from 'lit-html'
import type { Tab } from '#components/page/frame'
import { tabFiles, type TabFiles } from '#components/page/tab-files'
import { page } from '#moitruong/page'

export const SCREENS = tabFiles({
  dashboard: () => import('#moitruong/dashboard/dashboard'),
  map: () => import('#moitruong/map/map-tab'),
  chart: () => import('#moitruong/charts/chart-tab'),
  trend: () => import('#moitruong/charts/trend-tab'),
  alerts: () => import('#moitruong/alerts/alerts-tab'),
  report: () => import('#moitruong/report/report-tab'),
  config: () => import('#moitruong/config/config-tab'),
})

const openAlerts = () => page.alertsCache.filter(({ status }) => status === 'open').length
const alerts = () => {
  const count = openAlerts()
  return html`🔔 Cảnh báo${count ? html` <span class="badge text-bg-danger">${count}</span>` : nothing}`
}

export const tabs = (files: TabFiles): Tab[] =>
  [
    { key: 'dashboard', label: '📊 Tổng quan' },
    { key: 'map', label: '🗺️ Bản đồ', fill: true },
    { key: 'chart', label: '📈 Biểu đồ' },
    { key: 'trend', label: '📉 Xu hướng' },
    { key: 'alerts', label: alerts() },
    { key: 'report', label: '🧾 Báo cáo' },
    ...(page.isAdmin ? [{ key: 'config', label: '⚙️ Cấu hình' }] : []),
  ]
    .filter(({ key }) => files[`./tabs/${key}.ts`])
    .map((tab) => ({ ...tab, box: tab.key }))

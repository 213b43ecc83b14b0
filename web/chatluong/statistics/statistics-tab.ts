// Figures on lots, and the workbooks that the company and its group ask for.
import { html } from 'lit-html'
import { busyButton } from '#components/busy-button'
import { tabOfParts } from '#components/page/tab-parts'
import { exportTHChatLuongMu } from '#chatluong/statistics/statistics-company'
import { exportBCTapDoan } from '#chatluong/statistics/statistics-group'
import { exportStatsReport } from '#chatluong/statistics/statistics-progress'
import { publish } from '#utils/modules'

/**
 * Puts a strip of three export buttons above two sub-tabs. The sub-tabs' modules load only once
 * their `file` function is called, while the code of the exports is imported together with this
 * module. `view` draws the strip and then the parts; opening concerns the parts alone.
 */
const parts = tabOfParts({
  of: 'thongke',
  name: 'tk',
  box: 'tkSub',
  label: 'Thống kê',
  parts: [
    { key: '0', label: '📋 Kết quả các lô', file: () => import('#chatluong/reports/summary-tab') },
    { key: '1', label: '🚚 Chất lượng lô để xuất hàng', file: () => import('#chatluong/statistics/ranking-tab') },
  ],
})
const look = 'btn btn-outline-secondary'

/**
 * The last two buttons hand the click event to their export as its first argument.
 */
export const view = () =>
  html`<div class="k-strip justify-content-md-end">
      ${busyButton('📥 Tình hình kiểm nghiệm', exportStatsReport, { look, busy: 'Đang lập…' })}
      <button type="button" class=${look} @click=${exportTHChatLuongMu}>📊 TH chất lượng mủ SVR</button>
      <button type="button" class=${look} @click=${exportBCTapDoan}>📑 Báo cáo Tập đoàn</button>
    </div>
    ${parts.view()}`
export const { open } = parts

// The arrow drops any arguments of the caller and passes on what `open` returns.
publish({ loadStats: () => open() })

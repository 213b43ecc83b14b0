// Figures on lots, and the workbooks that the company and its group ask for.
import { html } from 'lit-html'
import { busyButton } from '#components/dialog'
import { exportTHChatLuongMu } from '#src/chatluong/statistics/statistics-company'
import { exportBCTapDoan } from '#src/chatluong/statistics/statistics-group'
import { exportStatsReport } from '#src/chatluong/statistics/statistics-progress'
import { subTabs } from '#src/chatluong/frame/sub-tabs'
import { figures } from '#src/chatluong/tabs'
import { publish } from '#utils/modules'

/**
 * Kept whole instead of being exported in pieces, because `view` puts the strip of export buttons
 * above what the sub-tabs draw.
 */
const parts = subTabs(figures, 'tkSub', 'Thống kê', ['thongke', 'tk'])
const look = 'btn btn-outline-secondary'

export const view = () =>
  html`<div class="k-strip justify-content-md-end">
      ${busyButton('📥 Tình hình kiểm nghiệm', exportStatsReport, { look, busy: 'Đang lập…' })}
      <button type="button" class=${look} @click=${exportTHChatLuongMu}>📊 TH chất lượng mủ SVR</button>
      <button type="button" class=${look} @click=${exportBCTapDoan}>📑 Báo cáo Tập đoàn</button>
    </div>
    ${parts.view()}`
export const open = (part?: number) => parts.open(part)

/**
 * Takes no argument on purpose of its type: whatever a caller passes, such as a click event, is
 * not handed on to `open` as a part.
 */
export const loadStats = () => open()
// Lets other code reach the function through the shared modules, without importing this tab.
publish({ loadStats })

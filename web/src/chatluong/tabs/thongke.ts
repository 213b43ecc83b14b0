// Figures on lots, and the workbooks that the company and its group ask for.
import { html } from 'lit-html'
import { busyButton } from '#components/dialog'
import { exportStatsReport } from '#src/chatluong/statistics/progress'
import { subTabs } from '#src/chatluong/sub-tabs'
import { figures } from '#src/chatluong/tabs'
import { publish } from '#utils/modules'

const parts = subTabs(figures, 'tkSub', 'Thống kê')
const look = { look: 'btn btn-outline-secondary', busy: 'Đang lập…' }

export const view = () =>
  html`<div class="k-bar justify-content-end">${busyButton('📥 Tình hình kiểm nghiệm', exportStatsReport, look)}</div>
    ${parts.view()}`
export const open = (part?: number) => parts.open(part)

export const loadStats = () => open()
publish({ loadStats })

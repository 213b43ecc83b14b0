// The tabs of the supervision page, each drawn into `pane-KEY`.
import type { TabGroup } from '#components/page/frame'
import { html } from 'lit-html'
import { waiting } from '#giamsatmu/page'

/**
 * Reads `waiting.toSign` anew at each call, so the figure follows the shared state. A count of 0
 * gives an empty string and no badge; a count of 3 gives a red pill with 3 in it.
 */
const toSign = () =>
  waiting.toSign
    ? html`<span class="badge rounded-pill text-bg-danger" title="Biên bản chờ bạn ký">${waiting.toSign}</span>`
    : ''

/**
 * The key decides the pane a tab is drawn into, `bb` into `pane-bb`, so a renamed key moves its
 * pane as well. `file` is a function around the import, so building this list loads none of the
 * tabs. `badge` likewise takes `toSign` itself and not its result, which leaves the count to be
 * read when the tab is drawn.
 */
export const groups: readonly TabGroup[] = [
  {
    label: '📊 Sản lượng',
    tabs: [
      { key: 'ov', label: 'Tổng quan', file: () => import('#giamsatmu/yield/overview-tab') },
      { key: 'yield', label: 'Năng suất theo lô', file: () => import('#giamsatmu/yield/lots') },
      { key: 'plan', label: 'Kế hoạch năm', file: () => import('#giamsatmu/yield/plan') },
      { key: 'quality', label: 'Chất lượng mủ', file: () => import('#giamsatmu/quality/quality') },
      { key: 'dc', label: 'Đối chiếu', file: () => import('#giamsatmu/reconciliation/reconciliation') },
      { key: 'bc', label: 'Báo cáo tháng', file: () => import('#giamsatmu/month/month') },
    ],
  },
  {
    label: '📝 Giám sát',
    tabs: [
      { key: 'bb', label: 'Biên bản', badge: toSign, file: () => import('#giamsatmu/minutes/minutes-tab') },
      { key: 'ls', label: 'Lịch sử giám sát', file: () => import('#giamsatmu/minutes/history') },
      { key: 'kt', label: 'Kiểm tra kỹ thuật cạo', file: () => import('#giamsatmu/technique/sheet') },
      { key: 'entry', label: 'Vi phạm', file: () => import('#giamsatmu/entries/violations') },
      { key: 'nk', label: 'Nhật ký hiện trường', file: () => import('#giamsatmu/diary/diary') },
    ],
  },
  {
    label: '🌱 Nông vụ',
    tabs: [
      { key: 'bp', label: '🧪 Giám sát bón phân', file: () => import('#giamsatmu/field-minutes/fertiliser-tab') },
      { key: 'nv', label: '🌱 Biên bản nông vụ', file: () => import('#giamsatmu/field-minutes/work-tab') },
      { key: 'kl', label: 'Khối lượng nghiệm thu', file: () => import('#giamsatmu/field-minutes/month-tab') },
    ],
  },
]

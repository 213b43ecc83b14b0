// The tabs of the supervision page, each drawn into `pane-KEY`.
import type { TabGroup } from '#components/page/frame'
import { html } from 'lit-html'
import { waiting } from '#giamsatmu/page'

const toSign = () =>
  waiting.toSign
    ? html`<span class="badge rounded-pill text-bg-danger" title="Biên bản chờ bạn ký">${waiting.toSign}</span>`
    : ''

export const groups: readonly TabGroup[] = [
  {
    label: '📊 Sản lượng',
    tabs: [
      { key: 'ov', label: 'Tổng quan', file: () => import('./tabs/ov') },
      { key: 'yield', label: 'Năng suất theo lô', file: () => import('./tabs/yield') },
      { key: 'plan', label: 'Kế hoạch năm', file: () => import('./tabs/plan') },
      { key: 'quality', label: 'Chất lượng mủ', file: () => import('./tabs/quality') },
      { key: 'dc', label: 'Đối chiếu', file: () => import('./tabs/dc') },
      { key: 'bc', label: 'Báo cáo tháng', file: () => import('./tabs/bc') },
    ],
  },
  {
    label: '📝 Giám sát',
    tabs: [
      { key: 'bb', label: 'Biên bản', badge: toSign, file: () => import('./tabs/bb') },
      { key: 'ls', label: 'Lịch sử giám sát', file: () => import('./tabs/ls') },
      { key: 'kt', label: 'Kiểm tra kỹ thuật cạo', file: () => import('./tabs/kt') },
      { key: 'entry', label: 'Vi phạm', file: () => import('./tabs/entry') },
      { key: 'nk', label: 'Nhật ký hiện trường', file: () => import('./tabs/nk') },
    ],
  },
  {
    label: '🌱 Nông vụ',
    tabs: [
      { key: 'bp', label: '🧪 Giám sát bón phân', file: () => import('./tabs/bp') },
      { key: 'nv', label: '🌱 Biên bản nông vụ', file: () => import('./tabs/nv') },
      { key: 'kl', label: 'Khối lượng nghiệm thu', file: () => import('./tabs/kl') },
    ],
  },
]

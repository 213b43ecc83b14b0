// The tabs of the supervision page. Each is the file `tabs/KEY.ts`, drawn into `pane-KEY`; one without a file is not offered.
import type { TabGroup } from '#components/page/frame'

const named = (tabs: Record<string, string>) =>
  Object.entries(tabs).map(([key, label]) => ({ key, label, box: `pane-${key}` }))

export const groups: TabGroup[] = [
  {
    label: '📊 Sản lượng',
    tabs: named({
      ov: 'Tổng quan',
      yield: 'Năng suất theo lô',
      plan: 'Kế hoạch năm',
      quality: 'Chất lượng mủ',
      dc: 'Đối chiếu',
      bc: 'Báo cáo tháng',
    }),
  },
  {
    label: '📝 Giám sát',
    tabs: named({
      bb: 'Biên bản',
      ls: 'Lịch sử giám sát',
      kt: 'Kiểm tra kỹ thuật cạo',
      entry: 'Vi phạm',
      nk: 'Nhật ký hiện trường',
    }),
  },
  {
    label: '🌱 Nông vụ',
    tabs: named({ bp: '🧪 Giám sát bón phân', nv: '🌱 Biên bản nông vụ', kl: 'Khối lượng nghiệm thu' }),
  },
]

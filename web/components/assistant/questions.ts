// Questions that people ask again and again, by what one may ask about.
import type { DataGroup } from '#utils/assistant/protocol'

/** `*`: for whoever may ask about two groups or more. "…" is filled in by the person. */
export const FREQUENT_QUESTIONS: { nhom: DataGroup | '*'; ten: string; ds: string[] }[] = [
  {
    nhom: '*',
    ten: 'Toàn cảnh',
    ds: ['Tình hình sản xuất hôm qua có gì đáng chú ý?', 'Có việc gì cần xử lý không?'],
  },
  {
    nhom: 'vuon',
    ten: 'Vườn cây và sản lượng',
    ds: [
      'Sản lượng hôm qua theo đội?',
      'Sản lượng 7 ngày qua?',
      'Sản lượng tháng này theo đội?',
      'Sản lượng tháng này của đội …',
    ],
  },
  {
    nhom: 'nhamay',
    ten: 'Nhà máy',
    ds: ['Tháng này các nhà máy ra bao nhiêu lô thành phẩm?', 'Lô thành phẩm gần đây của nhà máy …'],
  },
  { nhom: 'chatluong', ten: 'Chất lượng', ds: ['Kết quả kiểm nghiệm tháng này theo hạng?'] },
  { nhom: 'nhansu', ten: 'Nhân sự', ds: ['Công ty có bao nhiêu người, theo đơn vị?'] },
  { nhom: 'nhienlieu', ten: 'Nhiên liệu', ds: ['Ví nhiên liệu của tôi còn bao nhiêu lít?'] },
]

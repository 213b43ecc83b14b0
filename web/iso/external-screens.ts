// Screens of other applications in which the records of some annexes are made, so that each figure exists once.
import type { ExternalScreen } from '#records/iso-documents'
import { publish } from '#utils/modules'

/**
 * The query is joined to the address as written, without encoding: 'tab=5&kt=0' gives
 * app-chatluong?tab=5&kt=0.
 */
const quality = (id: string, label: string, query: string): ExternalScreen => ({
  id,
  app: 'app Chất lượng',
  label,
  url: `app-chatluong?${query}`,
})

/**
 * The ids have to differ, as externalScreen answers the first match and the type does not check
 * for doubles. The tab and section numbers are those of the laboratory's page and stand a second
 * time in laboratory/core/coverage.ts: 'cl-kt1' here and the place for 'Thiết bị đo' there both
 * lead to tab 5, section 1, so a renumbering has to reach both.
 */
export const ISO_EXTERNAL_SCREENS: ExternalScreen[] = [
  quality('cl-kt0', 'Nhân sự & năng lực', 'tab=5&kt=0'),
  quality('cl-kt1', 'Thiết bị đo', 'tab=5&kt=1'),
  quality('cl-kt2', 'Đảm bảo KQ thử nghiệm', 'tab=5&kt=2'),
  quality('cl-kt3', 'Điều kiện môi trường', 'tab=5&kt=3'),
  quality('cl-kt4', 'Hóa chất & chất chuẩn', 'tab=5&kt=4'),
  quality('cl-kt5', 'Nhà cung cấp bên ngoài', 'tab=5&kt=5'),
  quality('cl-kt6', 'Khiếu nại & CV không phù hợp', 'tab=5&kt=6'),
  quality('cl-kt7', 'Độ ổn định thiết bị', 'tab=5&kt=7'),
  quality('cl-ht0', 'Rủi ro & cơ hội', 'tab=8&ht=0'),
  quality('cl-ht1', 'Cam kết bảo mật', 'tab=8&ht=1'),
  quality('cl-ht2', 'Xem xét của lãnh đạo', 'tab=8&ht=2'),
  quality('cl-ht3', 'Đánh giá nội bộ', 'tab=8&ht=3'),
  quality('cl-ht4', 'Hành động khắc phục', 'tab=8&ht=4'),
  quality('cl-mau', 'Sổ nhận mẫu thử nghiệm', 'tab=0'),
  quality('cl-svr', 'Kết quả SVR (TCCS 112)', 'tab=1'),
  quality('cl-latex', 'Kết quả Latex (TCCS 114)', 'tab=2'),
  quality('cl-xuat', 'Xuất hàng & chứng chỉ', 'tab=3'),
  quality('cl-tk', 'Thống kê chất lượng', 'tab=4'),
  { id: 'sl-cn', app: 'app Sản lượng', label: 'Sản lượng công nhân', url: 'app-sanluong' },
  { id: 'sx-cb', app: 'app Sản xuất', label: 'Chế biến mủ', url: 'app-sanxuat' },
]
/**
 * Undefined for an id that is not in the list, so callers have to reckon with none.
 */
export const externalScreen = (id: string) => ISO_EXTERNAL_SCREENS.find((screen) => screen.id === id)

publish({ ISO_EXTERNAL_SCREENS })

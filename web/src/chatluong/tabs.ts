// The tabs of the laboratory page, in the order of the numbers by which links name them, and the parts of two of them.
// Each is a file `tabs/KEY.ts`; one without a file is not offered.
import type { TabFiles } from '#components/screens'

export interface LabTab {
  key: string
  icon: string
  label: string
  /** Only for some people; asked at every drawing. Else for everybody who opens the page. */
  may?: () => boolean
}

export const files: TabFiles = import.meta.glob(['./tabs/*.ts', '!**/*.test.ts'])

export const tabs: readonly LabTab[] = [
  { key: 'mau', icon: '📥', label: 'Nhận mẫu' },
  { key: 'svr', icon: '🧪', label: 'Kết quả SVR' },
  { key: 'latex', icon: '💧', label: 'Kết quả Latex' },
  { key: 'xuathang', icon: '🚚', label: 'Xuất hàng & chứng chỉ' },
  { key: 'thongke', icon: '📊', label: 'Thống kê' },
  { key: 'kythuat', icon: '🔧', label: 'Hồ sơ kỹ thuật', may: () => technical.some(isOffered) },
  { key: 'quantri', icon: '⚙️', label: 'Quản trị' },
  { key: 'baocao', icon: '📄', label: 'Báo cáo chất lượng' },
  { key: 'hethong', icon: '📚', label: 'Hồ sơ hệ thống', may: () => system.some(isOffered) },
]

/** Technical records, `?tab=5&kt=0` to 7. */
export const technical: readonly LabTab[] = [
  { key: 'kt-nhansu', icon: '👥', label: 'Nhân sự & năng lực' },
  { key: 'kt-thietbi', icon: '⚖️', label: 'Thiết bị đo' },
  { key: 'kt-dambao', icon: '🎯', label: 'Đảm bảo KQ thử nghiệm' },
  { key: 'kt-moitruong', icon: '🌡️', label: 'Điều kiện môi trường' },
  { key: 'kt-hoachat', icon: '⚗️', label: 'Hóa chất & chất chuẩn' },
  { key: 'kt-ncc', icon: '🤝', label: 'Nhà cung cấp bên ngoài' },
  { key: 'kt-khieunai', icon: '📣', label: 'Khiếu nại & CV không phù hợp' },
  { key: 'kt-ondinh', icon: '📈', label: 'Độ ổn định thiết bị' },
]

/** Records of the management system, `?tab=8&ht=0` to 4. */
export const system: readonly LabTab[] = [
  { key: 'ht-ruiro', icon: '⚠️', label: 'Rủi ro & cơ hội' },
  { key: 'ht-baomat', icon: '🔒', label: 'Cam kết bảo mật' },
  { key: 'ht-xemxet', icon: '🧭', label: 'Xem xét của lãnh đạo' },
  { key: 'ht-danhgia', icon: '🔍', label: 'Đánh giá nội bộ' },
  { key: 'ht-khacphuc', icon: '🛠️', label: 'Hành động khắc phục' },
]

export function isOffered({ key, may }: LabTab): boolean {
  return !!files[`./tabs/${key}.ts`] && (may?.() ?? true)
}

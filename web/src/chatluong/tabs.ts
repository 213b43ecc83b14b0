// The tabs of the laboratory page, in the order of the numbers by which links name them, and the parts of three of them.
// Each is a file `tabs/KEY.ts`; one without a file is not offered.
import type { TabFiles } from '#components/screens'
import { modules } from '#utils/modules'
import { _isAdminUser } from './frame/rights'
import { trashBadge } from './trash/trash-badge'

export interface LabTab {
  key: string
  icon: string
  label: string
  /** Only for some people; asked at every drawing. Else for everybody who opens the page. */
  may?: () => boolean
  /** Behind the label of a part: a count. */
  badge?: () => unknown
  /** Marks the tab: something there waits for this person. */
  waits?: () => boolean
}

export const files: TabFiles = import.meta.glob(['./tabs/*.ts', '!**/*.test.ts'])

export const tabs: readonly LabTab[] = [
  { key: 'mau', icon: '📥', label: 'Nhận mẫu' },
  { key: 'svr', icon: '🧪', label: 'Kết quả SVR', waits: () => !!modules.hasRefusedReadings?.('SVR') },
  { key: 'latex', icon: '💧', label: 'Kết quả Latex', waits: () => !!modules.hasRefusedReadings?.('LATEX') },
  { key: 'xuathang', icon: '🚚', label: 'Xuất hàng & chứng chỉ' },
  { key: 'thongke', icon: '📊', label: 'Thống kê' },
  { key: 'kythuat', icon: '🔧', label: 'Hồ sơ kỹ thuật', may: () => technical.some(isOffered) },
  { key: 'quantri', icon: '⚙️', label: 'Quản trị', may: () => administration.some(isOffered) },
  { key: 'baocao', icon: '📄', label: 'Báo cáo công bố' },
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

/** Forms of the equipment procedure, below the register of devices, by the numbers of their appendices. */
export const equipmentForms: readonly LabTab[] = [
  { key: 'pl-nhan', icon: '1.', label: 'Nhãn thiết bị' },
  { key: 'pl-danhmuc', icon: '2.', label: 'Danh mục hiệu chuẩn' },
  { key: 'pl-lich', icon: '3.', label: 'Lịch năm' },
  { key: 'pl-kiemtra', icon: '4.', label: 'Phiếu kiểm tra nội bộ' },
  { key: 'pl-nhankiemtra', icon: '5.', label: 'Nhãn kiểm tra' },
  { key: 'pl-baotri', icon: '6.', label: 'Phiếu bảo trì' },
  { key: 'pl-lylich', icon: '7.', label: 'Sổ lý lịch' },
  { key: 'pl-giuaky', icon: '8.', label: 'Phiếu kiểm tra giữa kỳ' },
  { key: 'pl-banhanh', icon: '9.', label: 'Kế hoạch năm' },
]

/** Figures on lots. */
export const figures: readonly LabTab[] = [
  { key: 'tk-tonghop', icon: '📋', label: 'Kết quả các lô' },
  { key: 'tk-xuathang', icon: '🚚', label: 'Chất lượng lô để xuất hàng' },
]

/** Records of the management system, `?tab=8&ht=0` to 4. */
export const system: readonly LabTab[] = [
  { key: 'ht-ruiro', icon: '⚠️', label: 'Rủi ro & cơ hội' },
  { key: 'ht-baomat', icon: '🔒', label: 'Cam kết bảo mật' },
  { key: 'ht-xemxet', icon: '🧭', label: 'Xem xét của lãnh đạo' },
  { key: 'ht-danhgia', icon: '🔍', label: 'Đánh giá nội bộ' },
  { key: 'ht-khacphuc', icon: '🛠️', label: 'Hành động khắc phục' },
]

/** Catalogs and settings. A part that only some people may open says so in `may`. */
export const administration: readonly LabTab[] = [
  { key: 'qt-nhamay', icon: '🏭', label: 'Nhà máy' },
  { key: 'qt-sanpham', icon: '📦', label: 'Sản phẩm & đóng gói' },
  { key: 'qt-laymau', icon: '🎯', label: 'Kế hoạch lấy mẫu' },
  { key: 'qt-bieumau', icon: '📋', label: 'Biểu mẫu' },
  { key: 'qt-tieuchuan', icon: '📏', label: 'Tiêu chuẩn & quy tắc' },
  { key: 'qt-nhatky', icon: '📜', label: 'Nhật ký thay đổi' },
  { key: 'qt-cpk', icon: '📊', label: 'Năng lực quá trình' },
  { key: 'qt-pheduyet', icon: '✅', label: 'Phê duyệt', may: () => _isAdminUser() },
  { key: 'qt-thungrac', icon: '🗑️', label: 'Thùng rác', badge: trashBadge },
]

export function isOffered({ key, may }: LabTab): boolean {
  return !!files[`./tabs/${key}.ts`] && (may?.() ?? true)
}

// The table of who does what in the laboratory: tests and jobs, four levels, positions. Texts are the laboratory's to
// confirm; the keys are stored.
import type { LabLevel, LabPermission } from '#records/laboratory'

export type JobLevel = 'chinh' | 'R' | 'C' | 'G'

export const jobLevels: Record<JobLevel, { sign: string; name: string; hint: string; look: string }> = {
  chinh: { sign: '☑', name: 'Làm chính', hint: 'Người làm chính', look: 'text-success' },
  R: { sign: 'R', name: 'Thay thế', hint: 'Người thay thế', look: 'text-info-emphasis' },
  C: { sign: 'C', name: 'Có thể làm', hint: 'Có thể thực hiện', look: 'text-body' },
  G: { sign: 'G', name: 'Dưới giám sát', hint: 'Thực hiện dưới giám sát', look: 'text-danger' },
}

/** A stored value as a level; '' for none. */
export const levelOf = (stored: LabLevel | undefined): JobLevel | '' =>
  stored === true ? 'chinh' : typeof stored === 'string' && Object.hasOwn(jobLevels, stored) ? (stored as JobLevel) : ''

export type Task = readonly [key: string, label: string, full?: string]

export const svrTasks: readonly Task[] = [
  ['CB', 'CB', 'Chất bẩn'],
  ['TRO', 'TRO', 'Hàm lượng tro'],
  ['BH', 'BH', 'Chất bay hơi'],
  ['NITO', 'NITO', 'Hàm lượng nitơ'],
  ['PRI', 'PRI', 'Po và PRI'],
  ['MAU', 'MAU', 'Chỉ số màu'],
  ['ML', 'ML', 'Độ nhớt Mooney'],
]
export const latexTasks: readonly Task[] = [
  ['TSC', 'TSC', 'Tổng hàm lượng chất rắn'],
  ['DRC', 'DRC', 'Hàm lượng cao su khô'],
  ['NH3', 'NH3', 'Độ kiềm NH₃'],
  ['MST', 'MST', 'Độ ổn định cơ học'],
  ['VFA', 'VFA', 'Axit béo bay hơi'],
  ['KOH', 'KOH', 'Chỉ số KOH'],
  ['PH', 'pH'],
  ['Viscosity', 'Nhớt', 'Độ nhớt'],
]
/** Support of the tests; these and the next ones are kept in `congViec`. */
export const supportJobs: readonly Task[] = [
  ['nhanMau', 'Nhận mẫu'],
  ['soanMau', 'Soạn mẫu'],
  ['luuMau', 'Lưu, thanh lý mẫu'],
  ['phaHoaChat', 'Pha hóa chất'],
  ['kiemTraThietBi', 'Kiểm tra thiết bị'],
  ['moiTruong', 'Theo dõi nhiệt độ, độ ẩm'],
]
/** Acceptance of raw latex, and other work. */
export const otherJobs: readonly Task[] = [
  ['nghiemThuMuNuoc', 'Nghiệm thu mủ nước'],
  ['nghiemThuMuTap', 'Nghiệm thu mủ tạp'],
  ['layMauNhaMay', 'Lấy mẫu tại nhà máy'],
  ['chungChi', 'Lập phiếu, chứng chỉ'],
]

export const permissions: readonly (readonly [right: LabPermission, label: string, full: string])[] = [
  ['canInput', 'Nhập', 'Nhập số liệu'],
  ['canEdit', 'Sửa', 'Sửa số liệu'],
  ['canDelete', 'Xóa', 'Xóa số liệu'],
  ['canApprove', 'Duyệt', 'Duyệt, ký'],
  ['canReport', 'BCáo', 'Báo cáo'],
  ['canAIFill', 'NângCao', 'Nâng cao'],
  ['canEditSampleQty', 'SốMẫu', '📊 Ban hành số mẫu'],
  ['canManageHR', 'Quản lý NS', 'Quản lý nhân sự'],
]

/** In the order in which they are offered. */
export const POSITION_LABELS: Record<string, string> = {
  truongPhong: 'Trưởng phòng QLCL',
  phoPhong: 'Phó phòng QLCL',
  quanLyChatLuong: 'Phụ trách chất lượng',
  quanLyKyThuat: 'Phụ trách kỹ thuật',
  toTruong: 'Tổ trưởng kiểm nghiệm',
  knvSVR: 'Kiểm nghiệm viên SVR',
  knvLatex: 'Kiểm nghiệm viên Latex',
  nvMau: 'Nhân viên soạn mẫu',
  nvNghiemThu: 'Nhân viên nghiệm thu mủ',
  nvHoSo: 'Nhân viên hồ sơ',
}
export const positionLabel = (key = '') => POSITION_LABELS[key] ?? key

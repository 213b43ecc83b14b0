// The fields of a personnel file: in this order they are asked for, exported, and looked for in workbooks.
import { PII_KEYS, SENSITIVE_KEYS } from '#records/personnel-files'

/** Heading in a workbook as `fold` gives it, key, and whether it holds a day. */
export type FileField = readonly [heading: string, key: string, isDay?: boolean]

export const HOSO_FIELDS: readonly FileField[] = [
  ['ma nv', 'maNV'],
  ['ho va ten', 'hoTen'],
  ['gioi tinh', 'gioiTinh'],
  ['ngay sinh', 'ngaySinh', true],
  ['que quan', 'queQuan'],
  ['dan toc', 'danToc'],
  ['tinh trang hon nhan', 'honNhan'],
  ['dia chi', 'diaChi'],
  ['dien thoai', 'dienThoai'],
  ['phong ban', 'phongBan'],
  ['bo phan', 'boPhan'],
  ['chuc vu', 'chucVu'],
  ['trinh do', 'trinhDo'],
  ['loai hop dong', 'loaiHopDong'],
  ['thu viec tu', 'tvTu', true],
  ['ngay lam viec chinh thuc', 'ngayChinhThuc', true],
  ['ngay nghi viec', 'ngayNghi', true],
  ['ly do nghi', 'lyDoNghi'],
  ['nguoi lien he', 'nguoiLienHe'],
  ['ghi chu', 'ghiChu'],
  ['so cccd', 'cccd'],
  ['ngay cap', 'cccdNgayCap', true],
  ['noi cap', 'cccdNoiCap'],
  ['so tai khoan', 'soTaiKhoan'],
  ['ngan hang', 'nganHang'],
  ['ma so thue', 'maSoThue'],
  ['so bhxh', 'soBHXH'],
  ['so bhyt', 'soBHYT'],
  ['noi dang ky kham', 'noiKhamBHYT'],
]

export const FILE_LABELS: Record<string, string> = {
  maNV: 'Mã NV',
  hoTen: 'Họ và tên',
  gioiTinh: 'Giới tính',
  ngaySinh: 'Ngày sinh',
  queQuan: 'Quê quán',
  danToc: 'Dân tộc',
  honNhan: 'Tình trạng hôn nhân',
  diaChi: 'Địa chỉ',
  dienThoai: 'Điện thoại',
  phongBan: 'Phòng ban',
  boPhan: 'Bộ phận',
  chucVu: 'Chức vụ',
  trinhDo: 'Trình độ',
  loaiHopDong: 'Loại hợp đồng',
  tvTu: 'Thử việc từ',
  ngayChinhThuc: 'Ngày làm việc chính thức',
  ngayNghi: 'Ngày nghỉ việc',
  lyDoNghi: 'Lý do nghỉ',
  nguoiLienHe: 'Người liên hệ',
  ghiChu: 'Ghi chú',
  cccd: 'Số CCCD',
  cccdNgayCap: 'Ngày cấp',
  cccdNoiCap: 'Nơi cấp',
  soTaiKhoan: 'Số tài khoản',
  nganHang: 'Ngân hàng',
  maSoThue: 'Mã số thuế',
  soBHXH: 'Số BHXH',
  soBHYT: 'Số BHYT',
  noiKhamBHYT: 'Nơi đăng ký khám BHYT',
}

const personal = new Set<string>(PII_KEYS)
export const isPersonalField = (key: string) => personal.has(key)
/** What no file may hold outside its private part. */
export const NEVER_IN_FILE: readonly string[] = [...PII_KEYS, ...SENSITIVE_KEYS]

/** The record without its personal data, and these alone. */
export function splitPersonalData<Value>(record: Record<string, Value>) {
  const parts = (wanted: boolean) =>
    Object.fromEntries(Object.entries(record).filter(([key]) => isPersonalField(key) === wanted))
  return { base: parts(false), pii: parts(true) }
}

// The laboratory's registers: providers, chemicals, environment, complaints, risks and others. Times are ISO texts.
import type { Attachment } from './attachments'
import type { DeclaredDay, Declaration, DeclaredNumber } from './declaration'
import type { FollowedRecord } from './next-steps'
import type { StoredDate } from './values'

export interface RegisterRecord extends FollowedRecord {
  createdAt?: StoredDate
  updatedAt?: StoredDate
}

/** External providers. */
export const SUPPLIERS = 'qlclSuppliers'
export interface Supplier extends RegisterRecord {
  ten: string
  loai: string
  phamVi: string
  diaChi: string
  lienHe: string
  dienThoai: string
  email: string
  tieuChi: string
  ketQuaDanhGia: string
  daPheDuyet: boolean
  ngayPheDuyet: string
  nguoiPheDuyet: string
  /** Months between evaluations. */
  chuKyThang: number | null
  ngayDanhGiaLai: string
  ghiChu: string
  /** Proof of what the provider can do. */
  tepNangLuc: Attachment[]
  deleted?: boolean
}

/** Chemicals, reference standards, solutions and test supplies: one record for each bottle or piece. */
export const CHEMICALS = 'qlclChemicals'
export interface Chemical extends RegisterRecord {
  loai: string
  ten: string
  ma: string
  maNSX: string
  nhaSanXuat: string
  nhaCungCap: string
  soLo: string
  nongDo: string
  ngayNhan: string
  hanNSX: string
  ngayMo: string
  /** Months of use after the opening. */
  thangSauMo: number | null
  /** A physical standard that does not expire, and why. */
  khongHan: boolean
  canCuKhongHan: string
  /** Months between its checks. */
  chuKyKiemThang: number | null
  ngayKiemGanNhat: string
  ngayPha: string
  hanTuPha: string
  nguoiPha: string
  noiBaoQuan: string
  dieuKienBaoQuan: string
  ghiChu: string
  daHuy: boolean
  ngayHuy: string
  tepCoA: Attachment[]
}

/** What is prescribed for a room, and what the certificate of its thermo-hygrometer says; null: no bound, or not given. */
export interface EnvConditions {
  /** °C */
  tMin: number | null
  tMax: number | null
  /** Relative humidity in %. */
  hMin: number | null
  hMax: number | null
  /** Corrections, added to what the instrument shows. */
  shcNhiet: number | null
  shcAm: number | null
  /** Expanded uncertainties. */
  uNhiet: number | null
  uAm: number | null
}

/** Areas whose temperature and humidity are watched. */
export const ENV_AREAS = 'qlclEnvAreas'
export interface EnvArea extends RegisterRecord, EnvConditions {
  ten: string
  moTa: string
  nguoiTheoDoi: string
  thietBiId: string
  /** Readings required per day. */
  soLanNgay: number | null
  /** Kept for its sheets, offered for no new one. */
  ngungTheoDoi: boolean
}

export interface EnvReading extends Partial<Pick<EnvConditions, 'shcNhiet' | 'shcAm' | 'uNhiet' | 'uAm'>> {
  ngay: string
  /** A key of `MT_BUOI`. */
  buoi: string
  /** What the instrument showed. */
  nhietDoDo: number | null
  doAmDo: number | null
  /** The same, corrected. */
  nhietDo: number | null
  doAm: number | null
  nguoiGhi: string
  /** What was done about a reading out of limits. */
  xuLy: string
  ghiLuc: string
}

/** Monitoring sheets: one period of one area, judged by the area as it was when the sheet began. */
export const ENV_SHEETS = 'qlclEnvSheets'
export interface EnvSheet extends RegisterRecord {
  maPhieu: string
  ngayBatDau?: string
  /** The instrument as it was called when the sheet began; older ones have none. */
  tenMay?: string
  /** `YYYY-MM`, on older sheets without a first day. */
  ky?: string
  ts: EnvConditions &
    Pick<EnvArea, 'moTa' | 'soLanNgay' | 'nguoiTheoDoi' | 'thietBiId'> & {
      khuVucId: string
      tenKhuVuc: string
      /** Until then the instrument is calibrated: the sheet's last day. '' when not known. */
      hanHC: string
    }
  dongDo: EnvReading[]
  /** Who last changed the readings. */
  updatedBy?: string | null
}

/** Who has promised to keep the laboratory's matters to himself. */
export const COMMITMENTS = 'qlclConfidentiality'
export interface Commitment extends RegisterRecord {
  doiTuong: string
  /** Id in the staff list; '' for a name that was typed. */
  userId: string
  hoTen: string
  chucDanh: string
  toChuc: string
  ngayKy: string
  /** The last day; '' without end. */
  hieuLucDen: string
  phamVi: string
  ghiChu: string
  tepCamKet: Attachment[]
}

/** Rounds in which risks and opportunities are looked for. */
export const RISK_ROUNDS = 'qlclRiskRounds'
export interface RiskRound extends RegisterRecord {
  nam: number
  maDot: string
  ngayThucHien: string
  phamVi: string
  phamViChiTiet: string
  nguoiThucHien: string
  thanhPhan: string
  /** null: not told yet; 0: none found. */
  soRuiRo: number | null
  soCoHoi: number | null
  ketLuan: string
  ghiChu: string
  trangThai: 'dangthuchien' | 'daduyet'
  ngayPheDuyet: string
  nguoiPheDuyet: string
  tep: Attachment[]
}

/** Reviews by the management. With its signed minutes a review is locked. */
export const REVIEWS = 'qlclMgmtReview'
export interface ReviewDecision {
  noiDung: string
  loai: string
  nguoiThucHien: string
  hanHoanThanh: string
  trangThai: string
  ghiChu: string
}
export interface ManagementReview extends RegisterRecord {
  nam: number
  ngayHop: string
  diaDiem: string
  chuTri: string
  thuKy: string
  thanhPhan: { hoTen: string; chucDanh: string }[]
  /** By the letters a to o. */
  dauVao: Record<string, { daXet: boolean; ghi: string }>
  quyetDinh: ReviewDecision[]
  ketLuan: string
  tepBienBan: Attachment[]
  deleted?: boolean
}

/** Checks of equipment between its calibrations: a sample whose value is known … */
export const CONTROL_SAMPLES = 'qlclQCSamples'
export interface ControlSample extends RegisterRecord {
  loai: string
  maMau: string
  chiTieuTen: string
  /** `ML` or `Po`, where the indicator is one of them. */
  chiTieu?: string
  donVi: string
  /** To which its values are rounded. */
  buoc: number | null
  /** The reference instrument, its correction and uncertainty. */
  tbTheoDoiId: string
  shc: number | null
  u: number | null
  ngayTao: string
  hanDung: string
  nguoiTao: string
  /** The devices that it checks; none: all. */
  thietBiIds: string[]
  /** From the signed report of its making. */
  mean: number | null
  S: number | null
  tepBienBan: Attachment[]
  ghiChu: string
}
/** … and a sheet for each device that is checked with it, one reading a day. */
export const CONTROL_SHEETS = 'qlclControlSheets'
export interface ControlReading {
  ngay: string
  soDoc: number
  /** With the correction: what is judged. */
  giaTri: number
  nguoiKiem: string
  xuLy: string
  ghiLuc: string
}
/** What a sheet keeps of its sample: later changes there never change its verdicts. */
export interface ControlSnapshot extends Pick<
  ControlSample,
  'maMau' | 'chiTieuTen' | 'chiTieu' | 'donVi' | 'hanDung' | 'mean' | 'S' | 'tbTheoDoiId'
> {
  mauId: string
  buoc: number
  shc: number
  u: number
}
export interface ControlSheet extends RegisterRecord {
  maPhieu: string
  thietBiId: string
  /** The device and the reference instrument as they were called when the sheet began; older ones have none. */
  tenMay?: string
  tenChuan?: string
  ngayBatDau: string
  nguoiLap: string
  ts: ControlSnapshot
  dongDo: ControlReading[]
  updatedBy?: string | null
  deleted?: boolean
}

/** Yes, no, or not decided yet. */
export type Decision = boolean | null

export const COMPLAINTS = 'qlclComplaints'
export interface Complaint extends RegisterRecord {
  so: string
  ngayNhan: string
  nguoiKhieuNai: string
  lienHe: string
  kenh: string
  noiDung: string
  hoSoLienQuan: string
  /** Names as they were typed. */
  nguoiThucHien: string
  thuocTrachNhiem: Decision
  lyDoKhongThuoc: string
  nguoiDieuTra: string
  ketQuaDieuTra: string
  nguyenNhan: string
  bienPhap: string
  /** Number of the corrective action. */
  maHDKP: string
  ngayThongBao: string
  hinhThucThongBao: string
  nguoiPheDuyet: string
  trangThai: string
  tep: Attachment[]
}

/** Nonconforming work, in the shared register. */
export interface NonconformingWork extends RegisterRecord {
  so: string
  ngayPhatHien: string
  nguoiPhatHien: string
  congDoan: string
  moTa: string
  hoSoLienQuan: string
  danhGiaMucDo: string
  mucDo: '' | 'nhe' | 'nang'
  hanhDongTucThoi: string
  nguyenNhan: string
  bienPhap: string
  daPhatHanh: Decision
  thuHoi: Decision
  thongBaoKhachHang: Decision
  nguoiChoPhep: string
  ngayChoPhep: string
  canHDKP: Decision
  maHDKP: string
  trangThai: string
  tep: Attachment[]
  clause?: string
  severity?: 'major' | 'minor'
}

/** Of what has happened; a device's clock may run ahead at midnight. */
export const pastDay = (label: string): DeclaredDay => ({ is: 'day', label, from: '1990-01-01', ahead: 1 })
/** Of what is due, or ends. */
export const dueDay = (label: string, years: number): DeclaredDay => ({
  is: 'day',
  label,
  from: '1990-01-01',
  ahead: years * 366,
})
const figure = (label: string): DeclaredNumber => ({ is: 'number', label })
const months = (label: string): DeclaredNumber => ({
  is: 'number',
  label,
  unit: 'tháng',
  min: 0,
  max: 120,
  whole: true,
})

export const SUPPLIERS_FIELDS: Declaration<Supplier> = {
  name: SUPPLIERS,
  holds: {
    ngayPheDuyet: pastDay('Ngày phê duyệt'),
    ngayDanhGiaLai: { ...pastDay('Ngày đánh giá lại'), usualPast: 1100 },
    chuKyThang: months('Chu kỳ đánh giá'),
  },
  tables: ['tepNangLuc'],
  others: 'text',
}

export const CHEMICALS_FIELDS: Declaration<Chemical> = {
  name: CHEMICALS,
  holds: {
    ngayNhan: pastDay('Ngày nhận'),
    ngayMo: pastDay('Ngày mở nắp'),
    ngayPha: pastDay('Ngày pha'),
    ngayKiemGanNhat: pastDay('Ngày kiểm tra gần nhất'),
    ngayHuy: pastDay('Ngày hủy'),
    // Salts and metals keep for decades.
    hanNSX: { ...dueDay('Hạn nhà sản xuất', 30), usual: 3700 },
    hanTuPha: dueDay('Hạn dung dịch tự pha', 5),
    thangSauMo: months('Dùng được sau khi mở'),
    chuKyKiemThang: months('Chu kỳ kiểm tra'),
  },
  rising: [
    ['ngayNhan', 'ngayMo'],
    ['ngayPha', 'hanTuPha'],
  ],
  tables: ['tepCoA'],
  others: 'text',
}

export const ENV_AREAS_FIELDS: Declaration<EnvArea> = {
  name: ENV_AREAS,
  holds: {
    shcNhiet: { is: 'number', label: 'Số hiệu chính nhiệt độ', min: -50, max: 50 },
    shcAm: { is: 'number', label: 'Số hiệu chính độ ẩm', min: -50, max: 50 },
    // From deep freezers to furnaces.
    tMin: { is: 'number', label: 'Nhiệt độ tối thiểu', unit: '°C', min: -100, max: 1200 },
    tMax: { is: 'number', label: 'Nhiệt độ tối đa', unit: '°C', min: -100, max: 1200 },
    hMin: { is: 'number', label: 'Độ ẩm tối thiểu', unit: '%', min: 0, max: 100 },
    hMax: { is: 'number', label: 'Độ ẩm tối đa', unit: '%', min: 0, max: 100 },
    uNhiet: { is: 'number', label: 'U nhiệt độ', min: 0, max: 50 },
    uAm: { is: 'number', label: 'U độ ẩm', min: 0, max: 50 },
    soLanNgay: { is: 'number', label: 'Số lần ghi mỗi ngày', min: 0, max: 48, whole: true },
  },
  rising: [
    ['tMin', 'tMax'],
    ['hMin', 'hMax'],
  ],
  others: 'text',
}

export const ENV_SHEETS_FIELDS: Declaration<EnvSheet> = {
  name: ENV_SHEETS,
  holds: {
    ngayBatDau: dueDay('Ngày bắt đầu', 1),
    dongDo: { is: 'rows', label: 'Lần đo', of: { ngay: pastDay('Ngày') } },
  },
  lacking: { dongDo: [], ts: {} as EnvSheet['ts'] },
  maps: ['ts'],
  others: 'text',
}

export const COMMITMENTS_FIELDS: Declaration<Commitment> = {
  name: COMMITMENTS,
  holds: { ngayKy: pastDay('Ngày ký'), hieuLucDen: dueDay('Hiệu lực đến', 50) },
  rising: [['ngayKy', 'hieuLucDen']],
  tables: ['tepCamKet'],
  others: 'text',
}

export const RISK_ROUNDS_FIELDS: Declaration<RiskRound> = {
  name: RISK_ROUNDS,
  holds: {
    nam: { is: 'year', label: 'Năm', from: 2000, ahead: 1 },
    ngayThucHien: dueDay('Ngày thực hiện', 1),
    ngayPheDuyet: pastDay('Ngày phê duyệt'),
    soRuiRo: { is: 'number', label: 'Số rủi ro', min: 0, max: 999, whole: true },
    soCoHoi: { is: 'number', label: 'Số cơ hội', min: 0, max: 999, whole: true },
  },
  tables: ['tep'],
  others: 'text',
}

export const REVIEWS_FIELDS: Declaration<ManagementReview> = {
  name: REVIEWS,
  holds: {
    nam: { is: 'year', label: 'Năm', from: 2000, ahead: 1 },
    ngayHop: dueDay('Ngày họp', 1),
    quyetDinh: { is: 'rows', label: 'Quyết định', of: { hanHoanThanh: dueDay('Hạn hoàn thành', 5) } },
  },
  maps: ['dauVao'],
  tables: ['thanhPhan', 'tepBienBan'],
  others: 'text',
}

export const CONTROL_SAMPLES_FIELDS: Declaration<ControlSample> = {
  name: CONTROL_SAMPLES,
  holds: {
    buoc: figure('Bước'),
    shc: figure('Số hiệu chính'),
    u: figure('U'),
    mean: figure('Giá trị trung bình'),
    S: figure('S'),
    ngayTao: pastDay('Ngày tạo'),
    hanDung: dueDay('Hạn dùng', 20),
  },
  rising: [['ngayTao', 'hanDung']],
  lists: ['thietBiIds'],
  tables: ['tepBienBan'],
  others: 'text',
}

export const CONTROL_SHEETS_FIELDS: Declaration<ControlSheet> = {
  name: CONTROL_SHEETS,
  holds: {
    ngayBatDau: dueDay('Thời gian bắt đầu kiểm soát', 1),
    dongDo: { is: 'rows', label: 'Lần đo', of: { ngay: pastDay('Ngày') } },
  },
  lacking: { dongDo: [], ts: {} as ControlSnapshot },
  maps: ['ts'],
  others: 'text',
}

export const COMPLAINTS_FIELDS: Declaration<Complaint> = {
  name: COMPLAINTS,
  holds: { ngayNhan: pastDay('Ngày nhận'), ngayThongBao: pastDay('Ngày thông báo') },
  rising: [['ngayNhan', 'ngayThongBao']],
  tables: ['tep'],
  others: 'text',
}

/** In the shared register, whose other entries have none of these fields. */
export const NONCONFORMING_FIELDS: Declaration<NonconformingWork> = {
  name: 'isoNCRs',
  holds: { ngayPhatHien: pastDay('Ngày phát hiện'), ngayChoPhep: pastDay('Ngày cho phép') },
  rising: [['ngayPhatHien', 'ngayChoPhep']],
}

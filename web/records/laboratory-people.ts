// The people of the laboratory: their profiles, what each position asks for, trainings and yearly assessments.
import type { DeclaredDay, Declaration } from './declaration'
import { dueDay, pastDay, type RegisterRecord } from './laboratory-registers'

/** The document's id is the person's. */
export const LAB_PROFILES = 'qlclPersonnelProfile'
/** Days are `YYYY-MM-DD`. */
export interface LabProfile extends RegisterRecord {
  userId: string
  employeeCode: string
  hoTen: string
  namSinh: string
  gioiTinh: string
  queQuan: string
  trinhDoVanHoa: string
  trinhDoChuyenMon: { bang: string; chuyenNganh: string; truong: string; namTotNghiep: string }
  ngayVaoCongTy: string
  ngayVaoQLCL: string
  /** Key of the position; '' when none is chosen. */
  chucDanhHienTai: string
  status: 'draft' | 'active'
  quaTrinhCongTac: WorkRow[]
  quaTrinhDaoTao: EducationRow[]
  khenThuongKyLuat: RewardRow[]
  /** Supervision of a new colleague; without an end it lasts a year. */
  supervisedFrom: string
  supervisedUntil: string
  accuracyTestRecords: AccuracyRow[]
}
/** `qlclPersonnelProfile/ID/private/salary`: for the person, for who manages people, and for administrators. */
export interface LabSalary {
  heSoLuong: SalaryRow[]
}
export const salaryPath = (userId: string) => `${LAB_PROFILES}/${userId}/private/salary`

export interface WorkRow {
  tuNgay: string
  denNgay: string
  donVi: string
  chucVu: string
}
export interface EducationRow {
  tuNgay: string
  denNgay: string
  coSo: string
  noiDung: string
  ketQua: string
}
export interface RewardRow {
  nam: number | null
  /** Reward or discipline. */
  loai: 'KT' | 'KL'
  xepLoai: string
  noiDung: string
}
export interface SalaryRow {
  tuNgay: string
  heSo: number | null
  bacLuong: string
  quyetDinh: string
}
export interface AccuracyRow {
  ngay: string
  /** Key of a test as in the assignments; older rows hold free text. */
  chiTieu: string
  maMau: string
  ketQua: string
  nguoiKiemTra: string
  dat: boolean
  /** Of the accuracy evaluation that wrote the row. */
  evalId?: string
}

/** The document's id is the position's key. */
export const LAB_REQUIREMENTS = 'qlclCompetenceRequirements'
export interface Requirements {
  trinhDo: string
  kinhNghiem: string
  /** Mandatory training. */
  daoTaoBB: string
  kyNang: string
  khac: string
}
export interface PositionRequirements extends RegisterRecord {
  positionKey: string
  positionLabel: string
  /** From 1. */
  order: number
  requirements: Requirements
  updatedBy?: string | null
}

export const LAB_TRAININGS = 'qlclTrainingRecords'
export interface Training extends RegisterRecord {
  userId: string
  type: 'planned' | 'completed'
  tuNgay: string
  denNgay: string
  coSoDaoTao: string
  noiDung: string
  hinhThuc: string
  ketQua: string
  /** How effective it was; null for a planned course. */
  danhGiaHieuQua: { nguoiDanhGia: string; ngay: string; ketLuan: string; ghiChu: string } | null
  createdBy?: string | null
  updatedBy?: string | null
}

/** The document's id is the person's, "_" and the year. */
export const LAB_ASSESSMENTS = 'qlclCompetenceAssessments'
export interface Judgement {
  /** null: not judged. */
  dat: boolean | null
  giaiThich: string
}
export interface Assessment extends RegisterRecord {
  userId: string
  nam: number
  ngayDanhGia: string
  /** By the keys of the form's items. */
  noiDung: Record<string, Judgement>
  giaiThichKhongDat: string
  ketLuan: string
  deXuat: string
  status: 'draft' | 'signed'
  /** The head of the department; null: not signed. */
  kyTPQLCL: { userId: string | null; ten: string; ngayKy: string } | null
  /** What the person was called, and the position, when it was signed; older ones have none. */
  hoTen?: string
  chucDanh?: string
  createdBy?: string | null
  updatedBy?: string | null
}

/** Some have been here since the eighties; profiles of newcomers are drawn up before they begin. */
const joined = (label: string): DeclaredDay => ({ is: 'day', label, from: '1950-01-01', ahead: 366 })
export const PROFILES_FIELDS: Declaration<LabProfile> = {
  name: LAB_PROFILES,
  holds: {
    ngayVaoCongTy: joined('Ngày vào công ty'),
    ngayVaoQLCL: joined('Ngày vào phòng QLCL'),
    supervisedFrom: dueDay('Giám sát từ ngày', 1),
    supervisedUntil: dueDay('Giám sát đến ngày', 5),
    accuracyTestRecords: { is: 'rows', label: 'Kiểm tra tay nghề', of: { ngay: pastDay('Ngày') } },
  },
  rising: [['supervisedFrom', 'supervisedUntil']],
  maps: ['trinhDoChuyenMon'],
  tables: ['quaTrinhCongTac', 'quaTrinhDaoTao', 'khenThuongKyLuat'],
  others: 'text',
}

export const TRAININGS_FIELDS: Declaration<Training> = {
  name: LAB_TRAININGS,
  // Some study for years.
  holds: { tuNgay: dueDay('Từ ngày', 3), denNgay: dueDay('Đến ngày', 7) },
  rising: [['tuNgay', 'denNgay']],
  maps: ['danhGiaHieuQua'],
  others: 'text',
}

export const ASSESSMENTS_FIELDS: Declaration<Assessment> = {
  name: LAB_ASSESSMENTS,
  holds: { nam: { is: 'year', label: 'Năm', from: 2000, ahead: 1 }, ngayDanhGia: pastDay('Ngày đánh giá') },
  maps: ['noiDung', 'kyTPQLCL'],
  others: 'text',
}

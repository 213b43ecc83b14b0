// The laboratory's registers: providers, chemicals, environment, complaints, risks and others. Times are ISO texts.
import type { Attachment } from './attachments'
import type { FollowedRecord } from './next-steps'

export interface RegisterRecord extends FollowedRecord {
  createdAt?: string
  updatedAt?: string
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

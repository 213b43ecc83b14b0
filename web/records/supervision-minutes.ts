// Minutes of one field supervision: a group inspects how a reception point collects latex on a day, and signs what it found.
// Written block by block by several people; access rules ask `giamsatmu/minutes/core/rights`, as the page does.
import type { StoredDate } from './values'

export const SUPERVISION_MINUTES = 'giamsatBienBan'
/** The last running number given to each beginning of a code: `{ so: 3 }`. It never goes back. */
export const MINUTES_NUMBERS = 'giamsatBienBanSo'

/** tt: leader of the group, tv: member; doi, nvdsx: head and staff of the production team, who sign on its side. */
export type MinutesRole = 'tt' | 'tv' | 'doi' | 'nvdsx'

export interface MinutesMember {
  uid: string
  ten: string
  vai?: MinutesRole
  /** Can no longer sign, and is not waited for: the box stays empty. */
  khongKy?: true
}

export interface MinutesSignature {
  ten: string
  vai: MinutesRole
  /** Vietnam's time, `YYYY-MM-DDTHH:MM:SS`, like all stamps of the minutes. */
  luc: string
  /** pki: digital signature; dientu: a confirmation without one. */
  cach: 'pki' | 'dientu'
}

/** Where a signature goes on the PDF: points from the page's top left corner. */
export interface SignatureBox {
  pageNumber: number
  isPtBased: true
  x: number
  y: number
  widthPt: number
  heightPt: number
  pageHeightPt: number
}

/** The form's fields as text, beside who saved them last. */
export type MinutesBlock = Record<string, unknown> & { _boi?: string; _ten?: string; _luc?: string }

export interface ProductionRow {
  ma: string
  ten: string
  lo: string
  phien: string
  /** kg of the previous delivery and of the day, to one decimal; '' for none. */
  truoc: number | ''
  nay: number
  truocNgay: string
  cach: number
  canhBao: string
  nang: boolean
}

export interface Reconciliation {
  ngay: string
  tongNgay: number
  loai: { ma: string; ten: string; kg: number; nay: string }[]
  chen: number
  dong: number
  ngoai: { ten: string; kg: number; chen: number; dong: number }[]
}

export type ProductionKind = 'nuoc' | 'tap'

/** Block `m7`. A choice of lots holds for the day and point that it names. */
export interface ProductionBlock extends MinutesBlock {
  nuoc?: ProductionRow[]
  tap?: ProductionRow[]
  _doiChieu?: Partial<Record<ProductionKind, Reconciliation>>
  _loNgay?: string
  _loTo?: string
  _loTong?: number
  _loTongNuoc?: number
  _loTongTap?: number
  /** Empty: all lots of the kind. */
  _loChonNuoc?: string[]
  _loChonTap?: string[]
  /** None of the kind's lots was ticked. */
  _loKhongNuoc?: boolean
  _loKhongTap?: boolean
  _loTenNuoc?: string
  _loTenTap?: string
  /** Of older records: one choice for both kinds. */
  _loChon?: string[]
  _loTen?: string
}

export interface Reopening {
  luc: string
  boi: string
  uid: string
  adminMoKhoa: boolean
  trangThaiTruoc: string
  pdfUrl: string
  pdfPath: string
  pdfVersion: number
  daKy: { uid: string; ten: string; luc: string; cach: string }[]
}

/** The current PDF. */
export interface MinutesPdf {
  pdfUrl: string
  pdfPath: string
  pdfVersion: number
  pdfPages: number
  oKy: Record<string, SignatureBox>
  /** Milliseconds at which the page read what it shows. */
  pdfLuc: number
}

/** The blocks stand beside these fields, by their keys: `blockOf` of `giamsatmu/minutes/core/rights`. */
export interface SupervisionMinutes extends Partial<MinutesPdf> {
  maBienBan: string
  ngay: string
  toGiamSatId: string
  toGiamSatTen: string
  doiId: string
  doiTen: string
  /** Reception point, twice. */
  diemGiao: string
  toId: string
  toTen: string
  toTruongUid: string
  toTruongTen: string
  thanhVien: MinutesMember[]
  /** Both follow from `thanhVien`. */
  thanhVienUids: string[]
  dsxUids: string[]
  /** Who enters a block; nobody: the leader. */
  phanCong: Record<string, string>
  lichSu?: { khoi: string; boi: string; uid: string; luc: string }[]
  /** By signing key: account id, "#", role. */
  chuKy: Record<string, MinutesSignature>
  trangThai: 'nhap' | 'choKy' | 'hoanThanh'
  soBienBan?: string
  xacNhan?: { luc: string; boi: string; uid: string }
  lichSuKy?: Reopening[]
  nguoiLap: string
  uid: string
  createdAtMs: number
  createdAt: StoredDate
  updatedAt?: StoredDate
  updatedBy?: string
}

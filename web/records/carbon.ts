// The carbon footprint's data set: enterprises, reporting periods, the library of emission factors, and the tables that
// lie under each period. Field names are those of the desktop edition, with which records are exchanged unchanged.

import type { Declaration } from './declaration'

/** Root collections; every other table lies under its period: `cfpDuAn/PERIOD/TABLE`. */
export const CARBON_PERIODS = 'cfpDuAn'
export const CARBON_ENTERPRISES = 'cfpDoanhNghiep'
export const CARBON_FACTORS = 'cfpHeSo'

/** The tables beside the periods, as the log names them. */
export const CARBON_ROOTS: Readonly<Record<string, string>> = {
  du_an: CARBON_PERIODS,
  doanh_nghiep: CARBON_ENTERPRISES,
  he_so_phat_thai: CARBON_FACTORS,
}

/** The tables of a period that a page keeps while it is open; its saved runs (`lan_tinh`) are read when asked for. */
export const BANG_NAP_KHI_MO = [
  'dia_diem',
  'san_pham',
  'dong_lci',
  'bang_chung',
  'mo_dun',
  'cong_doan',
  'cham_chat_luong',
  'bieu_mau',
  'ra_soat',
  'he_so_dan_xuat',
  'tep_dinh_kem',
  'he_so_khoa',
] as const

/** The factors as they stood when a period was closed: the library goes on, what was closed keeps its figures. */
export const KEPT_FACTORS = 'he_so_khoa'
/** What of a period itself decides on its result. */
export const PERIOD_FIGURES: readonly (keyof CarbonPeriod)[] = [
  'doanh_nghiep_id',
  'ky_du_lieu',
  'ranh_gioi',
  'don_vi_cong_bo',
  'pham_vi_chong_trung',
  'dluc_da_danh_gia',
  'dluc_kgco2e',
  'nguong_bat_dinh',
  'bat_dinh_mac_dinh_pct',
  'bien_dong_do_nhay',
]

/** Folder of the evidence files: `cfp/PERIOD/DIGEST`. */
export const CARBON_FILES = 'cfp'
/** Folder of the dossier's files, which go after a day. */
export const CARBON_EXPORTS = 'cfpXuat'

/** Whole numbers; the document's id is their decimal text. */
type Id = number
type Text = string | null
type Amount = number | null

interface Stamps {
  /** UTC, "2025-12-31 23:59:59". */
  tao_luc?: string
  sua_luc?: string
}

/** A company whose products are examined. */
export interface CarbonEnterprise extends Stamps {
  id: Id
  ma: string
  ten: string
  ma_so_thue?: Text
  nguoi_lien_he?: Text
}

/** A reporting period with its goal, boundary and settings of the calculation. */
export interface CarbonPeriod extends Stamps {
  id: Id
  ma: string
  ten: string
  /** The time that the data cover: "2025". */
  ky_du_lieu?: Text
  doanh_nghiep_id?: Id | null
  /** The system boundary in words; it decides under which name the result may be shown. */
  ranh_gioi?: Text
  /** `KHOA` and `DA_THAM_TRA` close the period's figures. */
  trang_thai?: Text
  don_vi_cong_bo?: Text
  /** Which summary lines duplicate detail lines: `DU_AN` looks over the whole period, `DIA_DIEM` at one site. */
  pham_vi_chong_trung?: Text
  /** Has direct land-use change been assessed, and what did it emit (kgCO2e in the whole period)? */
  dluc_da_danh_gia?: boolean | number | null
  dluc_kgco2e?: Amount
  /** Largest accepted uncertainty, a fraction. */
  nguong_bat_dinh?: Amount
  /** Uncertainty of factors that declare none, in per cent. */
  bat_dinh_mac_dinh_pct?: Amount
  /** By how much the sensitivity analysis moves each driver, a fraction. */
  bien_dong_do_nhay?: Amount
}

export interface EmissionFactor extends Stamps {
  id?: Id
  /** Its beginning decides the scope: EF-FUEL, EF-ENE, EF-BIO, all others. */
  ma: string
  nguon_phat_thai?: Text
  /** "Logic", "Tham số" and "Kịch bản" emit nothing. */
  danh_muc?: Text
  phan_loai?: Text
  /** kgCO2e per `don_vi`; null while nobody knows it, which is not 0. */
  gia_tri?: Amount
  don_vi?: Text
  gwp?: Text
  bat_dinh_pct?: Amount
  nguon_url?: Text
  phien_ban?: Text
  /** Quality of its source: begins with A1, A2, B or C. */
  cap_dqi?: Text
  pham_vi_dia_ly?: Text
  ranh_gioi?: Text
  trang_thai?: Text
  ngay_ra_soat?: Text
  ghi_chu_ap_dung?: Text
  doanh_nghiep_id?: Id | null
  du_an_id?: Id | null
}

export interface CarbonSite extends Stamps {
  id: Id
  ten: string
  ma?: Text
  loai?: 'NHA_MAY' | 'NONG_TRUONG' | 'SO_CHUNG' | 'KHO' | 'KHAC' | null
  dia_ban?: Text
  co_cau?: Text
  ghi_chu?: Text
}

export interface CarbonProduct extends Stamps {
  id: Id
  ma: string
  ten: string
  dia_diem_id?: Id | null
  ky_du_lieu?: Text
  /** Output in `don_vi_san_luong`; times `he_so_quy_doi_kg` it is kilograms of dry finished product. */
  san_luong?: Amount
  don_vi_san_luong?: Text
  he_so_quy_doi_kg?: Amount
  mo_ta?: Text
  ghi_chu?: Text
  thu_tu?: Amount
}

/** What a line of the inventory says besides its site and product. */
export interface InventoryFigures {
  /** Layer: `NT_VAT_TU`, `NT_HOAT_DONG`, `NM_NGUON`, `NM_DUNG_CHUNG`. */
  lop?: Text
  nhom?: Text
  ten_vat_tu?: Text
  don_vi?: Text
  /** null while nobody has entered it. */
  so_luong?: Amount
  ef_code?: Text
  /** Overrides the scope that the factor's code says. */
  scope?: Text
  loai_dong?: Text
  quy_tac_phan_bo?: Text
  /** `DU_LIEU` always counts, `DOI_CHIEU` never; empty leaves it to the control of double counting. */
  vai_tro?: Text
  /** In the words of the source's workbook: "OK", "KHÔNG CỘNG – TRÁNH TRÙNG". Never a code with underscores. */
  trang_thai?: Text
  /** The `ma` of its evidence, not the record's id. */
  evidence_id?: Text
  chung_tu?: Text
  chu_du_lieu?: Text
  ngay_cap_nhat?: Text
  ghi_chu?: Text
}

export interface InventoryLine extends InventoryFigures, Stamps {
  id: Id
  dia_diem_id?: Id | null
  san_pham_id?: Id | null
  /** Names of the sites that share the line. Older records have them in `dia_diem_phan_bo`: read both, write this one. */
  dia_diem_nhan_phan_bo?: string[] | string | null
  dia_diem_phan_bo?: string[] | string | null
  /** The spreadsheet that brought the line. */
  nguon_import?: Text
}

export interface CarbonEvidence extends Stamps {
  id: Id
  ma: string
  loai?: Text
  chung_tu?: Text
  chu_du_lieu?: Text
  ngay_chung_tu?: Text
  mo_ta?: Text
  ghi_chu?: Text
}

/** A part of the life cycle, inside the boundary (`bao_gom` 1) or left out with its reason in `mo_ta`. */
export interface BoundaryModule extends Stamps {
  id: Id
  ma: string
  bao_gom?: number | null
  mo_ta?: Text
  ap_dung?: Text
  thu_tu?: Amount
}

export interface ProcessStage extends Stamps {
  id: Id
  buoc?: Amount
  ten: string
  dau_vao?: Text
  dau_ra?: Text
  bieu_mau?: Text
  chu_du_lieu?: Text
  ap_dung?: Text
}

/** The five criteria by which data are scored, from 1 to 5. */
export type QualityCriterion = 'thoi_gian' | 'dia_ly' | 'cong_nghe' | 'day_du' | 'tin_cay'

/** A person's scores for one data set of the result. */
export interface QualityScore extends Partial<Record<QualityCriterion, number | null>>, Stamps {
  id?: Id
  bo_du_lieu: string
  nhan_xet?: Text
}

/** A person's judgement in the review register; `tieu_de` and `ma_san_pham` tie it to a hotspot of the result. */
export interface ReviewRecord extends Stamps {
  id?: Id
  loai?: 'HOTSPOT' | 'PHAN_BO' | 'THEO_DOI' | 'SUA_LOI' | null
  muc?: 'DO' | 'CAM' | 'VANG' | 'DAT' | null
  tinh_trang?: 'MO' | 'DANG_XU_LY' | 'DONG' | null
  tieu_de: string
  ma_san_pham?: Text
  [field: string]: unknown
}

/** A factor that was derived from several others, with the way there. */
export interface DerivedFactor extends Stamps {
  id: Id
  /** The resulting factor's code. */
  ef_code: string
  ten?: Text
  /** `TRONG_SO`: weighted mean; anything else: arithmetic mean. */
  phuong_phap?: Text
  don_vi_goc?: Text
  don_vi_dung?: Text
  diem_dqi?: Amount
  /** On what it rests, and when another factor takes its place. */
  gia_dinh?: Text
  dieu_kien_thay_the?: Text
  /** JSON text of `FactorComponent[]`. */
  thanh_phan_json?: Text
  /** JSON text of `UnitConversion[]`. */
  quy_doi_json?: Text
  [field: string]: unknown
}
export interface FactorComponent {
  ten: string
  ef_code: string
  gia_tri: number
  trong_so: number
  nam: string
  nguon: string
}
export interface UnitConversion {
  kich_ban: string
  he_so: number
  y_nghia: string
}

/** The lines of some layers and groups that one person fills in. */
export interface EntryTemplate extends Stamps {
  id: Id
  ma: string
  ten: string
  /** Layers; the desktop edition may store the list as JSON text. */
  lop?: string[] | string | null
  /** Groups; none: all of the layers. */
  nhom?: string[] | string | null
  ky_thu_thap?: 'THANG' | 'QUY' | 'NAM' | '' | null
  evidence_ma?: Text
  chu_du_lieu?: Text
  chung_tu?: Text
  mo_ta?: Text
  thu_tu?: Amount
}

/** A file behind an evidence code. */
export interface EvidenceFile extends Stamps {
  id: Id
  /** The evidence record's id. */
  bang_chung_id: Id
  ten_goc: string
  /** Bytes. */
  kich_thuoc: number
  kieu?: Text
  /** SHA-256 of the content when it was attached, in hex. */
  ma_bam: string
  /** Its place in the file store, by its content: records with the same content share it. */
  duong_dan: string
  nguoi_dinh_kem?: Text
  mo_ta?: Text
}

/** What a list tells of a saved run. */
export interface RunSummary {
  id: Id
  du_an_id: Id
  tinh_luc: string
  cfp_binh_quan: number
  tong_phat_thai: number
  tong_san_luong: number
  ket_luan_qa: Text
  du_an_ma?: Text
  ky_du_lieu?: Text
}

/** A run that somebody saved; it is never changed. */
export interface SavedRun {
  id: Id
  phien_ban_engine: string
  tinh_luc: string
  nguoi_tinh: Text
  so_dong_nguon: Amount
  so_dong_phan_bo: Amount
  tong_phat_thai: number
  tong_san_luong: number
  cfp_binh_quan: number
  ket_luan_qa: Text
  ghi_chu: Text
  /** 1: the audit trail is in `ket_qua_json`; the web leaves it out. Absent in older records. */
  vet_kiem_toan_luu?: number
  so_dong_vet_kiem_toan?: number
  ket_qua_json: string | object
}

/** Who changed what in a period (`nhat_ky`); entries are only added. */
export interface CarbonLogEntry {
  id?: string
  bang: string
  ban_ghi_id: Text
  hanh_dong: 'THEM' | 'SUA' | 'XOA' | 'TINH'
  /** JSON text of the values before and after. */
  truoc: Text
  sau: Text
  nguoi: Text
  ghi_chu: Text
  luc: string
}

/** Who has an entry template open (`dang_nhap`, by account). */
export interface TemplatePresence {
  id?: string
  bieu_mau_id: Id | string
  uid: string
  ten?: string
  /** Milliseconds of the last sign of life. */
  luc: number
}

/** Quantities and factors below zero would make the footprint smaller than anything really was. */
export const CARBON_HOLDS = {
  du_an: {
    name: CARBON_PERIODS,
    holds: {
      nguong_bat_dinh: { is: 'number', label: 'Ngưỡng độ không đảm bảo', min: 0, max: 1 },
      bat_dinh_mac_dinh_pct: { is: 'number', label: 'Bất định của hệ số chưa khai báo', unit: '%', min: 0, max: 500 },
      bien_dong_do_nhay: { is: 'number', label: 'Biến động khi phân tích độ nhạy', min: 0, max: 1 },
      dluc_kgco2e: { is: 'number', label: 'Phát thải do chuyển đổi đất', min: -1e12, max: 1e12 },
    },
  } satisfies Declaration<CarbonPeriod>,
  he_so_phat_thai: {
    name: CARBON_FACTORS,
    holds: {
      // Refrigerants by the tonne have millions.
      gia_tri: { is: 'number', label: 'Giá trị', min: 0, max: 100_000_000 },
      bat_dinh_pct: { is: 'number', label: 'Bất định', unit: '%', min: 0, max: 500 },
    },
  } satisfies Declaration<EmissionFactor>,
  dong_lci: {
    name: 'dong_lci',
    holds: { so_luong: { is: 'number', label: 'Số lượng', min: 0, max: 1e12 } },
  } satisfies Declaration<InventoryLine>,
  san_pham: {
    name: 'san_pham',
    holds: {
      san_luong: { is: 'number', label: 'Sản lượng', min: 0, max: 1e12 },
      he_so_quy_doi_kg: { is: 'number', label: 'Hệ số quy đổi ra kg', min: 0, max: 1_000_000 },
    },
  } satisfies Declaration<CarbonProduct>,
}

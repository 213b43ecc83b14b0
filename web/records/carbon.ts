// The carbon footprint's data set: enterprises, reporting periods, the library of emission factors, and the tables that
// lie under each period. Field names are those of the desktop edition, with which records are exchanged unchanged.

/** Root collections; every other table lies under its period: `cfpDuAn/PERIOD/TABLE`. */
export const CARBON_PERIODS = 'cfpDuAn'
export const CARBON_ENTERPRISES = 'cfpDoanhNghiep'
export const CARBON_FACTORS = 'cfpHeSo'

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

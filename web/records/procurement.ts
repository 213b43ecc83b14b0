// Procurement packages ("gói thầu"): one purchase or repair with its goods, quotations, documents and signers.
// Prices and sums are computed from the record each time and never stored in it. An empty input is the empty text, not 0.
import type { StoredDate } from './values'

/** Packages; what others may know of each; lessons from signed copies; contractors; settings; payment statements. */
export const C_GOI = 'hsms_goi'
export const C_CM = 'hsms_chi_muc'
export const C_KN = 'hsms_kinh_nghiem'
export const C_NT = 'hsms_nha_thau'
export const C_CH = 'hsms_cau_hinh'
export const C_BK = 'hsms_bang_ke'

/** A number once typed, '' while the input is empty; older records hold typed text. */
export type Amount = number | string
/** How people are addressed: "Ông" or "Bà". */
type Title = string

export type ProcedureForm = 'duoi_50' | 'nho_le' | 'chi_dinh' | 'chao_hang' | 'rong_rai'

export interface GoodsLine {
  /** Name, unit, quantity. */
  ten: string
  dvt: string
  sl: Amount
  /** Unit prices before VAT of quotations 1 to 3. */
  g: Amount[]
  /** Technical details that quotations 1 to 3 gave. */
  kt?: string[]
  /** Technical requirement printed in the invitation; empty: taken from the quotations. */
  yc?: string
  /** The contractor's unit price before VAT, after negotiation. */
  dg: Amount
  /** Percent; empty: not known yet. */
  vat?: Amount | null
}

export interface Contractor {
  /** In capitals, and in normal case. */
  ten: string
  ten_thuong: string
  /** Address, tax code. */
  dc: string
  mst: string
  /** Representative, with form of address and position. */
  dd: string
  dd_xh: Title
  cv: string
  /** Telephone, bank account and its bank. */
  dt: string
  tk: string
  nh: string
}

export interface Quotation {
  ten: string
  so?: string
  /** `YYYY-MM-DD` when known, else as it was read. */
  ngay?: string
  ncc?: Partial<Contractor>
  /** What it asks before VAT for the goods that were taken from it; 0 for not known. */
  tong?: number
}

export interface Signer {
  ten: string
  xh: Title
  /** Position as printed; job title from the personnel records. */
  cv: string
  cd: string
}
/** Of a participating department. */
export interface DepartmentSigner extends Signer {
  ma: string
  phong: string
  dept: string
}
export interface Signers {
  tgd: Signer
  tp_khvt: DepartmentSigner
  tp_tckt: DepartmentSigner
  pp_ptql: DepartmentSigner
}

/** The department that runs the package, with the head who signs. `ten` is without the word "Phòng". */
export interface MainDepartment {
  ma: string
  ten: string
  dept?: string
  email?: string
  tp: { ten: string; xh: Title }
  cv?: string
  cd?: string
}

/** A unit that will use the goods and signs their acceptance. */
export interface UserUnit {
  ten: string
  xh: Title
  cv: string
  dv: string
}

export interface StoredFile {
  ten: string
  path: string
  co: number
  kieu: string
}
export interface QuotationFile extends StoredFile {
  /** "0", "1", "2": the quotations; "nt": the contractor's priced offer; "hd": the invoice. */
  cot: string[]
  luc: string
  boi: string
}
/** As the e-office's search answers it. */
export interface EOfficeDocument {
  trich_yeu: string
  trang_thai: string
  ngay: string
  link?: string
  /** Its file is asked for by this. */
  id?: string
}
export interface WordingPair {
  /** As the app prints it, and as the signed copy says it; empty: left out there. */
  cu: string
  moi: string
  /** Why somebody has to look. */
  ly?: string
}
export interface SignedLine {
  ten: string
  dvt: string
  sl: number
  dg: number | null
  tt: number | null
}
export type PlanCell = 'ht' | 'pt' | 'tg_tc' | 'bat_dau' | 'loai_hd' | 'tg_goi' | 'tuy_chon'
/** What the AI read in a signed copy. Readings of earlier versions lack fields: a missing `han` is not null. */
export interface SignedReading {
  khop_loai: boolean
  loai: string
  so: string
  ngay: string | null
  co_chu_ky: boolean
  co_dau: boolean
  nguoi_ky: { chuc_danh: string; ten: string }[]
  tong_tien: number | null
  items: SignedLine[]
  ncc: Partial<Contractor> | null
  /** Days and months. */
  tg: number | null
  bh: number | null
  /** Cells of the contractor-selection plan; null: not read. */
  khlcnt: Record<PlanCell, string | null> | null
  /** Deadline for quotations. */
  han: string | null
  han_gio: string
  /** Corrections by hand. */
  sua_tay: string[]
  sua_doi?: WordingPair[]
  /** Wording that waits for the person's decision. */
  sua_doi_xem?: WordingPair[]
  thieu_trang?: true
  /** Names or titles whose place was left empty. */
  o_ky_trong: string[]
  ghi_chu: string
}
export interface AppliedChange {
  path: string
  nhan: string
  app: string
  ky: string
  /** Written, and what was there before; null: nothing. */
  gt: unknown
  cu: unknown
}
export interface SignedCopy {
  tep: StoredFile[]
  luc: string
  boi: string
  eoffice?: EOfficeDocument
  ai?: Partial<SignedReading>
  /** Who had to sign it when it was read: a later document may be signed by somebody else. */
  phai_ky?: string[]
  /** What was corrected in the package from it. */
  ap_dung?: { ds: AppliedChange[]; hoan_tac?: boolean }
  /** The company's leadership approved the request letter there; `vb` proves it. */
  duyet_eoffice?: { vb?: EOfficeDocument; boi_ten: string; luc: string }
}
export interface WordingRule {
  cu: string
  /** Empty: the old passage is left out. */
  moi: string
  khuon: string
  luc: string
}

export interface Instalment {
  pct: Amount
  dk: string
}

export interface ProcurementPackage {
  /** In lists only; never stored. */
  id?: string
  tao_boi: string
  tao_boi_ten?: string
  tao_luc?: StoredDate
  ngay_tao: string
  _ver?: number
  sua_luc?: StoredDate
  sua_boi?: string
  sua_boi_ten?: string
  trang_thai: 'dang_lam'
  /** The package that it began as a copy of. */
  sao_tu?: string
  /** For practice, with sample data. */
  tap?: boolean
  da_xoa?: boolean

  ten_goi: string
  mo_ta?: string
  dn_lydo: string
  du_an: string
  nguon_von: string
  thoi_gian_th: string
  dia_diem: string
  muc_dich?: string
  cty_dc: string
  dieule_ngay: string

  items: GoodsLine[]
  vat_pct: Amount
  bao_gia: Quotation[]
  /** The package's own ceiling of a small purchase. */
  han_muc_nho_le?: Amount
  tep_bg?: QuotationFile[]

  hinh_thuc: ProcedureForm
  /** Direct appointments: in the annual plan, or arisen outside it. */
  kh_loai: 'trong' | 'phat_sinh'
  kh_ms: AnnualPlan
  ps_lydo?: string
  /** Cells of the contractor-selection plan; a missing one prints its default, an empty one nothing. */
  khlcnt: Partial<
    Record<'tom_tat' | 'ht' | 'pt' | 'tg_tc' | 'bat_dau' | 'tg_goi' | 'tuy_chon' | 'giai_trinh', string | null>
  >

  /** Days and numbers of the documents, by their codes. */
  ngay: Record<string, string>
  so: Record<string, string>
  /** Last download by template: fingerprint of the data and day. */
  da_tai?: Record<string, { h: string; luc: string }>
  thay_chu?: WordingRule[]
  /** Signed copies by template; `true` in older packages: only marked as signed. */
  da_ky: Record<string, SignedCopy | true>

  /** Invitation to quote. */
  tm: { han?: string; han_gio?: string; hieuluc?: Amount; dt?: string; email?: string }
  yc_han: string
  /** Negotiation minutes. */
  bbtt: { gio: string; gio_kt: string }
  /** Contract terms: days, days, months, dong. */
  hd: {
    hinhthuc: string
    tg: Amount
    tt_han: Amount
    bh_thang: Amount
    buoc_dot: Amount
    dot: Instalment[]
    xac_nhan?: boolean
  }
  /** Appendix that extends the contract. */
  pl: { co: boolean; tg: Amount; lydo: string }
  /** Acceptance minutes. */
  nt: { gio_bd: string; gio_kt: string; noidung: string; chatluong: string; ykien: string; ketluan: string }
  /** The instalment that is paid in advance, from 1. */
  tu: { dot: number }
  hoa_don: { so: string; kyhieu: string; ngay: string }
  chung_tu: Record<string, boolean>
  thanh_toan?: { xong?: boolean; ngay?: string }

  pb: MainDepartment
  nguoi_ky: Signers
  ncc: Contractor
  /** Fields of `ncc` that came from a quotation and nobody has confirmed. */
  ncc_can_kiem?: string[]
  sd: UserUnit
  sd_ds?: UserUnit[]
}

export interface AnnualPlan {
  so: string
  ngay: string
  nam: string
}

/** Document `chung` of `C_CH`. */
export interface ProcurementSettings extends Signers {
  cty_dc: string
  dieule_ngay: string
  tm_dt: string
  tm_email: string
  kh_ms: AnnualPlan
  pb?: MainDepartment
  phong: MainDepartment[]
  sua_luc?: StoredDate
  sua_boi?: string
}

export interface IndexedInvoice {
  so: string
  /** The seller's name. */
  ncc: string
}

/**
 * What everybody on the page may know of a package: it shows when one need is split into several packages. Of payment
 * statements (`la_bk`) only their invoices and whose they are.
 */
export interface IndexEntry {
  id?: string
  la_bk?: boolean
  /** Invoices that are paid with it. */
  chung_tu?: IndexedInvoice[]
  ten_goi: string
  pb_ma: string
  ngay: string
  nam: string
  gia: number
  hinh_thuc: ProcedureForm
  hang: string[]
  tao_boi: string
  tao_boi_ten: string
  da_xoa: boolean
  /** Seller, series and number of its invoice; '' without one. */
  hoa_don?: string
  /** Since when it counts as paid. */
  tra_luc?: StoredDate
  /** When that mark was taken back. */
  bo_luc?: StoredDate
  sua_luc?: StoredDate
}

/** What one signed copy said: one for each package and template. */
export interface LessonRecord {
  goi_id: string
  khuon: string
  /** Date code of the document. */
  ma: string
  ten_vb: string
  hinh_thuc: ProcedureForm
  boi: string
  ngay_ky: string | null
  han: string | null
  han_gio: string
  tg: number | null
  bh: number | null
  sua_tay: string[]
  khac: { path: string; nhan: string; app: string; ky: string }[]
}

/** What signed copies of earlier packages agree on. */
export interface Lessons {
  /** By path in the package: the value and in how many packages it was seen. */
  mac: Record<string, { v: string | number; n: number }>
  /** Days from one document to the next: "tm>ttdt", "han>ttdt". */
  khoang: Record<string, { ngay: number; n: number }>
  /** By template. */
  canhBao: Record<string, { noi: string; so_goi: number }[]>
  soBanKy: number
  soGoi: number
}

/** What the checks of a package find: `loi` breaks a rule or a document, `luuy` is to be looked at. */
export interface Finding {
  muc: 'loi' | 'luuy'
  nhom: string
  noi: string
}

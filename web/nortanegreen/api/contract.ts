// What the footprint's screens may ask of `api`: every operation, what it takes and what it answers.
import type {
  BoundaryModule,
  CarbonEnterprise,
  CarbonEvidence,
  CarbonLogEntry,
  CarbonPeriod,
  CarbonSite,
  DerivedFactor,
  EmissionFactor,
  EntryTemplate,
  EvidenceFile,
  FactorComponent,
  ProcessStage,
  QualityScore,
  ReviewRecord,
  RunSummary,
  SavedRun,
  TemplatePresence,
  UnitConversion,
} from '#records/carbon'
import type { AppRights } from '#records/personnel'
import type { Firestore } from '#utils/db'
import type { lineList, productList } from '#nortanegreen/engine-input'
import type { RunResult } from '#nortanegreen/engine/run'
import type { CarbonRight, CarbonRole } from '#nortanegreen/rights'
import type { RunComparison } from '#nortanegreen/store/comparison'

type Id = number
export type ListedLine = ReturnType<typeof lineList>[number]
export type ListedProduct = ReturnType<typeof productList>[number]

export type WritableTable =
  | 'du_an'
  | 'doanh_nghiep'
  | 'he_so_phat_thai'
  | 'dia_diem'
  | 'san_pham'
  | 'dong_lci'
  | 'bang_chung'
  | 'mo_dun'
  | 'cong_doan'
  | 'ra_soat'
  | 'he_so_dan_xuat'
  | 'bieu_mau'

/** Values by field name. */
export type Fields = object
/** Whose the record is. Given with every write on a period's table: the write fails when another period is open by now. */
export interface Owner {
  du_an_id?: Id | null
  doanh_nghiep_id?: Id | null
}
export interface EditedFrom extends Owner {
  /** The record as the form first showed it: then only what was changed since is written, whatever the form hands over. */
  goc?: object
}

/** Somebody as the accounts screen shows him: an account of the suite, with his role here. */
export interface CarbonAccount {
  /** The suite's account id. */
  id: string
  ten_dang_nhap: string
  ten_hien_thi: string
  chuc_danh: string
  email: string
  vai_tro: CarbonRole
  kich_hoat: boolean
  dang_nhap_cuoi: string | null
}
/** The role of somebody who has an account of the suite. Name, title and e-mail are kept by the personnel page. */
export interface RoleGrant {
  vai_tro: CarbonRole
  /** A new password for the whole suite: only its administrators may set one. */
  mat_khau?: string
}

export interface SignInState {
  /** False until somebody has the role `QUAN_TRI`: then the page starts with naming the first administrator. */
  co_tai_khoan: boolean
  nguoi_dung: CarbonAccount | null
  quyen: CarbonRight[]
  /** May the signed-in person name the first administrator? Only an administrator of the suite. */
  duoc_tao_quan_tri: boolean
}

export interface SystemInfo {
  duong_dan_db: string
  phien_ban_app: string
  phien_ban_engine: string
  nen: string
  kha_nang: { xuat_pdf: boolean; hop_thoai_tep: boolean; mo_tep_ngoai: boolean; tai_ve: boolean; nhieu_nguoi: boolean }
}

export interface TemplateSummary extends Omit<EntryTemplate, 'lop' | 'nhom'> {
  lop: string[]
  nhom: string[]
  so_dong: number
  so_dong_da_nhap: number
  so_dong_thieu_ef: number
  /** A fraction; 1 when nothing is in scope. */
  ty_le_hoan_thanh: number
}
export type TemplateFields = Partial<Omit<EntryTemplate, 'id'>>

export interface TemplateWriteReport {
  da_ghi: number
  bo_qua: number
  /** Lines that somebody else changed meanwhile. */
  xung_dot: Id[]
  chi_tiet: {
    id: Id
    ten_vat_tu: string | null
    dia_diem: string | null
    don_vi: string | null
    cu: number | null
    moi: number | null
  }[]
}

/** The file that the user chose; as text it is its name. */
export type ImportFile = File

export interface ImportField {
  ma: string
  nhan: string
  bat_buoc: boolean
}
export interface ImportSheet {
  ten: string
  so_dong: number
  /** Its number in Excel; null when none was recognised. */
  dong_tieu_de: number | null
  cot: { chi_so: number; chu_cai: string; tieu_de: string }[]
  /** Target field → `chi_so`. */
  goi_y: Record<string, number>
  /** By column letter. */
  xem_truoc: Record<string, unknown>[]
}
export interface ImportRequest {
  sheet: string
  dong_tieu_de: number | null
  anh_xa: Record<string, number>
  lop: string
  quy_tac_phan_bo: string
  dia_diem_mac_dinh: string | null
  ma_san_pham: string[]
  /** The period's factors, for what would keep a line out of the footprint. */
  he_so?: readonly EmissionFactor[]
  /** Names of its sites: others would be made. */
  dia_diem?: readonly string[]
}
export interface ImportLine {
  dong_nguon: number
  lop: string
  quy_tac_phan_bo: string
  dia_diem: string | null
  nhom: string | null
  ten_vat_tu: string
  so_luong: number | null
  don_vi: string | null
  ef_code: string | null
  ma_san_pham: string | null
  canh_bao: string[]
  /** What else the sheet had for the line: `evidence_id`, `chung_tu`, `ghi_chu` … */
  khac: Record<string, string>
}
export interface ImportAnalysis {
  tom_tat: { so_dong_hop_le: number; so_dong_loi: number; so_canh_bao: number; thieu_ef: number }
  loi: { dong: number; ten_vat_tu: string; thong_bao: string }[]
  dong: ImportLine[]
}

/** An attached file; whether it is still there, too. */
export type AttachedFile = EvidenceFile & { con_tep: boolean }
export interface FilePreview {
  xem_duoc: boolean
  ly_do: string
  kieu: 'pdf' | 'anh' | 'van_ban'
  /** A data URL for PDF and pictures, else the text. */
  noi_dung: string
  ten_goc: string
  /** Does the content still have the digest that it was attached with? */
  nguyen_ven: boolean
}

/** Is somebody signed in to the shared data, and the address of the web application. */
export interface SyncState {
  da_dang_nhap: boolean
  dia_chi?: string
}
/** What the shared copy of a period has that the local one has not. */
export interface SyncDifference {
  co_lech: boolean
  them: number
  sua: number
  xoa: number
  nguoi_sua_cuoi?: string | null
}

/** The request to the server function `cfpXuatHoSo`, and its answer. */
export interface ExportRequest {
  dinh_dang: 'workbook' | 'bao_cao' | 'nhat_ky'
  du_an_id: string
  ma_san_pham: string | null
  tuy_chon: { nguoi_lap?: string }
}
export interface ExportAnswer {
  tep: { ten: string; lien_ket: string }[]
}

/**
 * All data, computation and files of the footprint, for its screens. Reads answer from the open period, which listeners
 * keep current. Failures carry the words to show.
 */
export interface CarbonApi {
  LA_WEB: true
  heThong: {
    thongTin: () => Promise<SystemInfo>
    /** The web's database is never replaced as a whole: nobody calls back. */
    khiDoiCSDL: (callback: () => void) => void
  }
  phien: {
    trangThai: () => Promise<SignInState>
    /** Out of the whole suite. */
    dangXuat: () => Promise<void>
  }
  seed: { dorvan: () => Promise<{ du_an_id: Id }> }
  duAn: {
    danhSach: () => Promise<CarbonPeriod[]>
    /** Also opens it. Without an id: the open one. */
    lay: (id?: Id | null) => Promise<CarbonPeriod>
    dangKhoa: (id: Id) => Promise<boolean>
    nhanBan: (
      source: Id,
      period: Pick<CarbonPeriod, 'ma' | 'ten' | 'ky_du_lieu'>,
      options: { giu_so_luong: boolean },
    ) => Promise<{ du_an_id: Id }>
  }
  doanhNghiep: { danhSach: () => Promise<(CarbonEnterprise & { so_du_an: number })[]> }
  /** The lists of a period. One that is not open is read from the server. */
  danhMuc: {
    lci: (period: Id) => Promise<ListedLine[]>
    sanPham: (period: Id) => Promise<ListedProduct[]>
    diaDiem: (period: Id) => Promise<CarbonSite[]>
    bangChung: (period: Id) => Promise<CarbonEvidence[]>
    raSoat: (period: Id) => Promise<ReviewRecord[]>
    /** The library of the period's enterprise. */
    heSo: (period: Id) => Promise<(EmissionFactor & { id: Id })[]>
    /** Of a closed period: the factors that have another value by now. */
    heSoDaDoi: (period: Id) => Promise<{ ma: string; cu: number | null; moi: number | null }[]>
    heSoDanXuat: (
      period: Id,
    ) => Promise<(DerivedFactor & { thanh_phan: FactorComponent[]; quy_doi: UnitConversion[] })[]>
    moDun: (period: Id) => Promise<BoundaryModule[]>
    congDoan: (period: Id) => Promise<ProcessStage[]>
    chamChatLuong: (period: Id) => Promise<QualityScore[]>
    /** Saved runs of this period, newest first, without their results. */
    lanTinh: (period: Id) => Promise<Omit<SavedRun, 'ket_qua_json'>[]>
    /** The newest 500 entries of the change log, without the values before and after. */
    nhatKy: (period: Id) => Promise<Omit<CarbonLogEntry, 'truoc' | 'sau'>[]>
  }
  ghi: {
    /** Answers the new record's id. */
    them: (table: WritableTable, fields: Fields, owner?: Owner) => Promise<Id>
    /** Others may be in the same record: give `goc`, or only what was changed. */
    sua: (table: WritableTable, id: Id, changes: Fields, from?: EditedFrom) => Promise<{ da_doi: number }>
    xoa: (table: WritableTable, id: Id, owner?: Owner) => Promise<number>
    /** `goc`: what the form first showed. */
    chamChatLuong: (period: Id, score: Omit<QualityScore, 'id'>, goc?: object) => Promise<void>
    xoaChamChatLuong: (period: Id, id: Id) => Promise<void>
  }
  tinh: {
    /** Saving needs `sua_du_lieu`; computing needs no right. */
    chay: (period: Id, save?: boolean) => Promise<RunResult>
    /** Everything that decides on the open period's result, as text: another one means that the result is out of date. */
    dauVao: (period: Id) => string
    soSanh: (a: Id, b: Id) => Promise<RunComparison>
    /** The newest 100 saved runs of the open period's enterprise, over all its periods. */
    danhSach: () => Promise<RunSummary[]>
  }
  bieuMau: {
    danhSach: (period: Id) => Promise<TemplateSummary[]>
    dong: (template: Id) => Promise<ListedLine[]>
    ghi: (
      template: Id,
      /** `cu`, `don_vi`: what the person saw; where somebody else has changed it since, the line is not written. */
      changes: { id: Id; so_luong: number | string | null; cu?: number | null; don_vi?: string | null }[],
      note?: string | null,
    ) => Promise<TemplateWriteReport>
    nhomCoSan: (period: Id) => Promise<Record<string, string[]>>
    them: (period: Id, template: TemplateFields) => Promise<Id>
    sua: (template: Id, changes: TemplateFields, from?: EditedFrom) => Promise<{ da_doi: number }>
    /** Adds the standard templates whose codes the period lacks. */
    napChuan: (period: Id) => Promise<{ da_them: number }>
    /** Announces this person in the template and tells who else is in it, until the returned function is called. */
    coMat: (template: Id, callback: (others: TemplatePresence[]) => void) => () => void
  }
  nhap: {
    truongDich: () => Promise<ImportField[]>
    docCauTruc: (file: ImportFile) => Promise<{ sheet: ImportSheet[] }>
    phanTich: (file: ImportFile, request: ImportRequest) => Promise<ImportAnalysis>
    ghi: (
      period: Id,
      lines: ImportLine[],
      options: { nguon_import: string; thay_the: boolean; nguoi?: string },
    ) => Promise<{
      da_them: number
      dia_diem_moi: string[]
      san_pham_thieu: string[]
      /** Lines on which what people had changed by hand goes on. */
      giu_sua_tay?: number
      /** Amounts among these, with what the workbook says instead. */
      giu_so_luong?: { ten_vat_tu: string; so_luong: number | null; theo_tep: number | null }[]
    }>
  }
  tep: {
    chonTepNhap: () => Promise<ImportFile | null>
    /** The web has no choice of a folder: its answer says where the browser puts downloads. */
    chonThuMucXuat: () => Promise<string>
    /** Downloads a file again that an export of this visit made. */
    moThuMuc: (file: string) => Promise<void>
  }
  xuat: {
    workbook: (period: Id, target: string) => Promise<string>
    baoCao: (period: Id, target: string, product: string | null, options?: { nguoi_lap?: string }) => Promise<string[]>
    /** Only where `xuat_pdf` is among the capabilities: not on the web. */
    pdf?: (period: Id, target: string, product: string | null, options?: { nguoi_lap?: string }) => Promise<string[]>
    nhatKy: (period: Id, target: string) => Promise<{ so_muc: number; tep: string }>
  }
  dinhKem: {
    danhSach: (period: Id, evidence: Id) => Promise<AttachedFile[]>
    /** By the evidence record's id; without those that have no file. */
    dem: (period: Id) => Promise<Record<string, { so_tep: number; tong_kich_thuoc: number }>>
    kiemTra: (period: Id) => Promise<{ tong: number; mat_tep: EvidenceFile[]; sai_bam: EvidenceFile[] }>
    /** Without files it asks for them; an empty list when none was chosen. */
    them: (period: Id, evidence: Id, files?: File[] | null) => Promise<EvidenceFile[]>
    mo: (file: Id) => Promise<void>
    go: (file: Id) => Promise<void>
    xemTruoc: (file: Id) => Promise<FilePreview>
  }
  /** The desktop edition's exchange with the shared data; the web works on these. */
  dongBo?: {
    trangThai: (period: Id) => Promise<SyncState>
    soLech: (period: Id) => Promise<SyncDifference>
    dangNhap: (email: string, password: string) => Promise<unknown>
    dangXuat: () => Promise<unknown>
    /** `ep`: also when the shared copy has changed. */
    dayLen: (
      period: Id,
      how: { ep: boolean },
    ) => Promise<{ da_day: boolean; so_ban_ghi: number; xung_dot?: { ly_do: string; huong_dan: string } | null }>
    keoVe: (period: Id) => Promise<{ so_ban_ghi: number }>
  }
  nguoiDung: {
    danhSach: () => Promise<CarbonAccount[]>
    /** Gives a role to the person with this sign-in name; fails when the suite knows nobody by it. */
    them: (account: RoleGrant & { ten_dang_nhap: string }) => Promise<void>
    /** `kich_hoat` false closes the application to the person, and keeps the role. */
    sua: (id: string, changes: Partial<RoleGrant> & { kich_hoat?: boolean }) => Promise<void>
    /** Takes the role away; the suite's account stays, and so do log entries. */
    xoa: (id: string) => Promise<void>
  }
}

/** What the page says when it has signed the person in. */
export interface ApiOptions {
  firestore: Firestore
  /** `userName()`: log entries carry it, and the access rules compare it. */
  nguoi?: string
  /** The role in the suite: `admin`, `auditor`, `user` … */
  vaiTro?: string
  /** What was granted to the person in this application (`Permissions.getAppRights('nortanegreen')`). */
  capRieng?: AppRights
  uid?: string
  /** The open period's data have changed, here or elsewhere. */
  khiDoiDuLieu?: () => void
}

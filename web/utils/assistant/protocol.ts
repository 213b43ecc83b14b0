// What the assistant's panel and the server say to each other: requests, replies, and the blocks inside an answer.

/** The tags of the fenced blocks that an answer's text may hold. `answerBlock` writes one, `blocksOf` finds them. */
const BLOCKS = {
  chart: 'bieudo', // ChartSpec
  suggestions: 'goiy', // string[]
  reading: 'doc', // plain text: what "Đọc tóm tắt" reads
  report: 'baocao', // ReportDescriptor[]
  template: 'theomau', // TemplateReading
  list: 'xuatds', // ListExport
  purchase: 'muasam', // a purchase package, `ten_goi` and what else the procurement page takes
  qr: 'maqr', // { tu, den }
  unanswered: 'chuatraloi', // Unanswered: the server was unable to answer
} as const
export type BlockKind = keyof typeof BLOCKS

export const answerBlock = (kind: BlockKind, content: unknown) =>
  `\n\`\`\`${BLOCKS[kind]}\n${typeof content === 'string' ? content : JSON.stringify(content)}\n\`\`\`\n`

/** Finds the closed blocks of one kind; the first group is the content. */
export const blocksOf = (kind: BlockKind) => new RegExp(`\`\`\`${BLOCKS[kind]}\\b\\s*([\\s\\S]*?)\`\`\``, 'g')

export interface ChartSpec {
  /** `cot` (bars), `cot_ngang` (a ranking), `duong` (lines) */
  loai?: string
  tieuDe?: string
  donVi?: string
  nhan: (string | number)[]
  day: { ten?: string; so: (number | null)[] }[]
}

/** The reports of the house, by key: name and what one row of them is. */
export const SYSTEM_REPORTS = {
  pl3_doi: { ten: 'Sản lượng theo công nhân của đội', nhomTheo: 'cong_nhan' },
  slcn_ngay: { ten: 'Sản lượng theo ngày', nhomTheo: 'ngay' },
  pl2_giaonop: { ten: 'Giao nộp mủ theo xe', nhomTheo: 'xe' },
  sl_doi: { ten: 'Sản lượng các đội', nhomTheo: 'doi' },
  sl_lo: { ten: 'Sản lượng lũy kế theo lô', nhomTheo: 'lo' },
  thu_mua: { ten: 'Mủ thu mua theo đơn vị', nhomTheo: 'thu_mua' },
} as const
export type SystemReport = keyof typeof SYSTEM_REPORTS
/** What one row of a report is. */
export type Grouping = 'thu_mua' | 'doi' | 'xe' | 'ngay' | 'cong_nhan' | 'lo'

/** `den` is `tu` when missing; `doi` a team's name, `to` a reception point's. */
export interface ReportDescriptor {
  mau: SystemReport
  tu: string
  den?: string
  doi?: string
  to?: string
}
/** A report by a template of the person's own or of his unit. */
export interface TemplateReport {
  mauId: string
  tu: string
  den: string
  doi: string
}
export interface TemplateReading {
  tep: string
  tu?: string
  den?: string
  doi?: string
}
/** The server runs its tool `congCu` again with the same parameters and gives the whole list. */
export interface ListExport {
  ten: string
  congCu: string
  thamSo: Record<string, unknown>
  bang: string
}
export interface Unanswered {
  /** What is missing to answer it. */
  can: string
}

/** An XLSX file in base64. */
export interface FileResult {
  base64: string
  tenTep: string
  canhBao?: string
}
/** A complete page for the printer: every cell is escaped, and it holds no scripts. */
export interface PrintResult {
  html: string
  canhBao?: string
}

// `hoiAI`: one member names the request. `hoiAILuong` takes the same and answers with `StreamRecord`s.

/** What the person may ask about: groups of applications. */
export const DATA_GROUPS = {
  vuon: 'Vườn cây và sản lượng',
  nhamay: 'Nhà máy',
  chatluong: 'Chất lượng',
  nhansu: 'Nhân sự',
  nhienlieu: 'Nhiên liệu',
} as const
export type DataGroup = keyof typeof DATA_GROUPS

export interface AssistantAccess {
  duoc: boolean
  /** How the greeting calls the person. */
  ten: string
  goiY: string[]
  coBanTin: boolean
  nhomDuLieu: DataGroup[]
  /** He sees the log and chooses who may use the assistant. */
  quanTri: boolean
}

export interface SentFile {
  ten: string
  /** The content in base64. */
  b64: string
  /** Bytes. */
  co: number
}
export interface Question {
  cauHoi: string
  /** The page's file name. */
  app: string
  tep?: SentFile[]
  /** Where the person stands, in words: the coordinates stay on the device. */
  viTri?: string
  /** It was spoken. */
  giong?: boolean
}
export interface AppLink {
  url: string
  ten: string
}
export interface Answer {
  traLoi: string
  /** The answer's id in the server's log, by which it is rated. */
  id: string
  lk: AppLink[]
  /** Questions left today. */
  conLai: number
}

export interface NewsItem {
  chu: string
  muc: 'cao' | 'thuong'
}
/** The check that runs every 20 minutes: `{ tinMoi: true }`. */
export interface NewItems {
  tin: { so: number; khoa: string; nhom: string; khung: string; diem: NewsItem[] } | null
  moi: { homNay: string; lanHoiCuoi: string; soCauCaiThien: number } | null
}
export interface Bulletin {
  coBanTin: boolean
  ly?: string
  ngay?: string
  nhom?: string
  khung?: string
  noiDung?: string
  khoa?: string
}

/** The id begins with the kind: `tsc_sai|…`; see `workKindOf`. */
export interface WorkItem {
  id: string
  /** `mo`: open; `bao`: reported as fixed, until the next scan. */
  trangThai: 'mo' | 'bao'
  tieuDe: string
  donVi: string
  so: number
  suaDuoc: boolean
  xuLy?: { boi: string; luc: string }
  noiBat?: string
  tuNgay?: string
  moTu: string
  soNgay: number
  khungNgay?: number
  moLai?: number
  ghiChu?: string
  chiTiet: string[]
}
export const workKindOf = (id: string) => id.split('|')[0]!
export interface WorkList {
  ds: WorkItem[]
  /** He sees the items of every unit. */
  lanhDao?: boolean
}

export interface Term {
  id: string
  tu: string
  giaiThich: string
}
export interface Dictionary {
  muc: Term[]
  suaDuoc: boolean
}

export interface ReportTemplate {
  id: string
  ten: string
  phamVi: 'he_thong' | 'rieng' | 'nhom'
  tenPhamVi: string
  nhomTheo: Grouping
}
/** The largest workbook that may become a template. */
export const TEMPLATE_BYTES = 600 * 1024

export interface TemplateDefinition {
  ten: string
  nhomTheo: Grouping
  sheet: string
  hangDuLieu: number
  hangCuoiDuLieu: number
  cot: { cot: string; tieuDe: string; truong: string | null }[]
  dongDacBiet: { hang: number; loai: 'tong' | 'thu_mua' | 'tong_cong' }[]
  oSo: { o: string; truong: string }[]
  oChu: { o: string }[]
  ghiChu: string
}
export interface ReadTemplate {
  dinhNghia: TemplateDefinition
  truong: Record<Grouping, Record<string, string>>
  cacTrang: string[]
  nhomCuaToi: string
}

export type WorkRequest = { lenh: 'ds' } | { lenh: 'xong'; id: string }
export type TermRequest =
  | { lenh: 'ds' }
  | { lenh: 'luu'; id: string; tu: string; giaiThich: string; truoc?: string } // `truoc`: the explanation as it was shown
  | { lenh: 'xoa'; id: string }
export type TemplateRequest =
  | { lenh: 'ds' } // → { ds: ReportTemplate[] }
  | { lenh: 'phanTich'; base64: string; tenTep: string; sheet: string } // → ReadTemplate
  | { lenh: 'luu'; base64: string; tenTep: string; dinhNghia: TemplateDefinition; phamVi: 'nguoi' | 'nhom' } // → { id }
  | { lenh: 'xoa'; id: string }

/** The requests of `hoiAI`, and what each gives. */
export interface Requests {
  kiem: [{ kiem: true; app: string }, AssistantAccess]
  cauHoi: [Question, Answer]
  xoaLichSu: [{ xoaLichSu: true }, { daXoa: number }]
  danhGia: [{ danhGia: { id: string; tot: boolean; ghiChu: string } }, null]
  banTinNhom: [{ banTinNhom: true }, Bulletin]
  tinMoi: [{ tinMoi: true }, NewItems]
  viec: [{ viec: WorkRequest }, WorkList]
  tuDien: [{ tuDien: TermRequest }, Dictionary]
  mauBaoCao: [{ mauBaoCao: TemplateRequest }, unknown]
  xuatBaoCao: [
    { xuatBaoCao: (ReportDescriptor | TemplateReport) & { dang?: 'html' } },
    FileResult | PrintResult, // the page with `dang`
  ]
  xuatDanhSach: [{ xuatDanhSach: ListExport }, FileResult]
}

export type StreamRecord =
  | { loai: 'buoc'; chu: string } // what the server looks up now
  | { loai: 'chu'; chu: string } // the next piece of the answer
  | { loai: 'xoa' } // forget the pieces so far
  | { loai: 'xong'; kq: Answer }
  | { loai: 'loi'; thongBao?: string; ma?: string }

// `hoiAINhatKy`, for administrators: `{}` gives the log, `{ cauHinh: 'xem' }` the rights.

/** How much a position may see. The first allows nothing. */
export const LEVELS = [
  { value: '', label: 'Không được dùng' },
  { value: 'donvi', label: 'Số liệu của đơn vị mình' },
  { value: 'congty', label: 'Số liệu toàn công ty' },
] as const
export type Level = (typeof LEVELS)[number]['value']

export type LogRequest =
  | { cauHinh?: undefined; xuat?: undefined; danhDau?: undefined } // → AssistantLog
  | { cauHinh: 'xem' } // → RightsTable
  | { cauHinh: 'luu'; chucVu: Record<string, Level>; truoc?: Record<string, Level> } // `truoc`: as it was read → { soDuocDung }
  | { xuat: true; caDaXuLy: boolean } // → UnansweredExport
  | { danhDau: string; daXuLy: boolean; ghiChu: string }

export interface UnansweredItem {
  id: string
  hoi: string
  /** ISO time, as all times here. */
  at: string
  ten: string
  chucVu: string
  lyText: string
  /** Found by the server, not reported by the person. */
  tuDo: boolean
  can: string
  daXuLy: boolean
  xuLyBoi: string
  xuLyLuc: string
  ghiChuXuLy: string
}
export interface ExportedItem extends UnansweredItem {
  app: string
  vnd: number
  ms: number
  congCuChiTiet: string[]
  cauKeTiep: string
  /** Empty when the person erased it. */
  traLoi: string
}
export interface UnansweredExport {
  xuat: ExportedItem[]
  luc: string
  tuNgay: string
}
export interface AssistantLog {
  loi?: string
  thang: { thang: string; cau: number; vnd: number; nganSach: number }
  gioiHanNgay: number
  homNay: { ten: string; cau: number; vnd: number }[]
  chuaTraLoi: { ds: UnansweredItem[]; chuaXuLy: number; tong: number; theoLyDo: Record<string, number> }
  ds: {
    hoi: string
    at: string
    ten: string
    chucVu: string
    congCu: string[]
    vnd: number
    ms: number
    loi: string
    traLoi: string
  }[]
}
export interface RightsTable {
  loi?: string
  ds: { id: string; ten: string; soNguoi: number; hang: Level }[]
  daChon: boolean
  capNhatLuc: string
  capNhatBoi: string
  ghiChu: string
}

/** `hoiAIDoc`: `{ text }`, at most so many characters, gives `{ mp3 }` in base64. */
export const SPOKEN_AT_ONCE = 1200

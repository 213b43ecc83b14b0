// The workbook of the centrifuged-latex factory: a document for each production day, with every book of the day as a map
// of rows; a record for each filling of a storage tank; one for each export slip; the process parameters.
import type { Beside } from './finished-lots'
import type { StoredDate } from './values'

/** One document a day: `A2_YYYY-MM-DD`. */
export const WORKBOOK_DAYS = 'latexLyTamNgay'
/** Storage lots, one for each filling of a tank: `A2_2026_B07_1`. */
export const STORAGE_LOTS = 'latexLyTamLo'
export const EXPORT_SLIPS = 'latexLyTamXuat'
/** Process parameters that the factory has changed; one document, `A2`. */
export const WORKBOOK_SETTINGS = 'latexLyTamCauHinh'

/** The factory that keeps this workbook. */
export const FAC = 'A2'

/** High and low ammonia. */
export type AmmoniaKind = 'HA' | 'LA'
/** Null: not entered. */
export type EnteredAmount = number | null
export type EnteredText = string | null

/** Who wrote a row last. */
export interface LastEdit {
  /** ISO text, by the clock of the device. */
  suaLuc?: string
  suaBoi?: string
}

/** Readings of one sample; a key that is missing or null was not measured. */
export interface Indicators {
  drc?: EnteredAmount
  tsc?: EnteredAmount
  nh3?: EnteredAmount
  ph?: EnteredAmount
  vfa?: EnteredAmount
  /** ppm */
  mg?: EnteredAmount
  koh?: EnteredAmount
  /** Mechanical stability, seconds. */
  mst?: EnteredAmount
  /** cP */
  nhot?: EnteredAmount
  /** Solids that are no rubber, %. */
  non?: EnteredAmount
}
export type Indicator = keyof Indicators

// ---- the books of a day

export interface TruckRow extends LastEdit, Indicators {
  stt?: EnteredAmount
  /** Production team. */
  doi?: EnteredText
  /** Reception point. */
  to?: EnteredText
  /** Vehicle number. */
  xe?: EnteredText
  /** What the team declared, litres and kg. */
  lit?: EnteredAmount
  kgGiao?: EnteredAmount
  can1?: EnteredAmount
  can2?: EnteredAmount
  /** Received by the factory, kg. */
  nhan?: EnteredAmount
  /** Number of the feed tank; empty while it is not known. */
  ho?: EnteredText
  ghiChu?: EnteredText
  /** Only on trucks that were taken over from the weighbridge. */
  wex?: {
    id: string
    soXe: string
    ngay: string
    trip: number
    dvcs: string
    soCt: string
    thuMua: boolean
  }
  /** Garden lots of the truck, for those taken over. */
  plotCodes?: string[]
}

export interface FeedBatch extends LastEdit {
  hoSo?: EnteredText
  loai?: AmmoniaKind
  /** The day on which the batch goes through the centrifuges. */
  ngayLT?: string
  /** Latex and its dry rubber, kg; null: follows from trucks or readings. */
  kgMu?: EnteredAmount
  qkMu?: EnteredAmount
  tgKhuayPh?: EnteredAmount
  tgLangPh?: EnteredAmount
  /** Sample 2A: the feed tank before treatment. */
  tl?: Indicators
  /** Added: water in litres, chemicals in dry kg. */
  hc?: { nuoc?: EnteredAmount; nh3?: EnteredAmount; dahp?: EnteredAmount; tmtd?: EnteredAmount }
  tgKhuayGio?: EnteredAmount
  tgLangGio?: EnteredAmount
  /** Sample 2B: what is fed to the centrifuges, after settling. */
  nl?: Indicators
  ghiChu?: EnteredText
  /** What the treatment aims at: DRC after dilution and NH₃, %. */
  calc?: { drcMuc?: EnteredAmount; nh3Muc?: EnteredAmount }
}

/** Start and end, `HH:MM`; no end while the machine runs. */
export interface MachineRun {
  bd?: EnteredText
  kt?: EnteredText
}
export interface MachineDay extends LastEdit {
  cyc?: MachineRun[]
  ghiChu?: EnteredText
}

export interface TransferRow extends LastEdit {
  stt?: EnteredAmount
  bonTC?: EnteredText
  loai?: AmmoniaKind
  gioDay?: EnteredText
  lit?: EnteredAmount
  /** kg per litre */
  tyTrong?: EnteredAmount
  /** Weighed, kg. */
  kgTay?: EnteredAmount
  /** The mass that counts. */
  kg?: EnteredAmount
  tscNhanh?: EnteredAmount
  nh3L1?: EnteredAmount
  nh3L2?: EnteredAmount
  /** Added: NH₃ kg, laurate solution litres, TMTD/ZnO dispersion kg. */
  nh3BoSung?: EnteredAmount
  laurat?: EnteredAmount
  tmtd?: EnteredAmount
  /** Storage tank. */
  bonTT?: EnteredText
  loId?: EnteredText
  caTruong?: EnteredText
  ghiChu?: EnteredText
}

export interface DailyResult extends LastEdit, Indicators {
  nguoiTest?: EnteredText
  ghiChu?: EnteredText
}

/** Fresh kg and DRC received (n) and shipped (x); the stock (t) in fresh and dry kg. */
export interface ByProduct extends LastEdit {
  nKg?: EnteredAmount
  nDrc?: EnteredAmount
  xKg?: EnteredAmount
  xDrc?: EnteredAmount
  tKg?: EnteredAmount
  tQk?: EnteredAmount
}

/** Task, person, grade. */
export interface Assignment {
  cv?: EnteredText
  ng?: EnteredText
  xl?: EnteredText
}
export interface DeploymentSheet extends LastEdit {
  chiThi?: EnteredText
  nguoiTK?: EnteredText
  to?: { ten?: EnteredText; noiDung?: EnteredText; toTruong?: EnteredText; pc?: Assignment[] }[]
  ngayCa?: EnteredText
  ca?: { bd?: EnteredText; kt?: EnteredText; nd?: EnteredText }[]
  noiDungCa?: EnteredText
  pcCa?: { caTruong?: EnteredText; pc?: Assignment[] }[]
}

/** A run of a test in the factory's laboratory; the readings stand under keys of their own. */
export interface LabRun extends LastEdit {
  loai: string
  /** `xe:ID`, `hoTL:ID`, `hoNL:ID`, `cl:HA`, `lo:ID` or `khac:…`. */
  mau: string
  tenMau?: EnteredText
  lan?: EnteredAmount
  nguoiTest?: EnteredText
  kiemTra?: EnteredText
  ghiChu?: EnteredText
  kq?: Record<string, EnteredAmount>
  /** Normality of the solutions that it was titrated with; older runs lack it. */
  chuan?: { nHCl?: EnteredAmount; cKOH?: EnteredAmount }
  [reading: string]: unknown
}

export interface WorkbookDay {
  factory?: typeof FAC
  ngay?: string
  updatedAt?: StoredDate
  updatedBy?: string
  xe?: Record<string, TruckRow>
  ho?: Record<string, FeedBatch>
  /** By the machine's number. */
  may?: Record<string, MachineDay>
  tc?: Record<string, TransferRow>
  clNgay?: Partial<Record<AmmoniaKind, DailyResult>>
  phuPham?: Partial<Record<'skim' | 'dong', ByProduct>>
  pl1?: DeploymentSheet
  ptn?: Record<string, LabRun>
  ptnMeta?: { heSo?: EnteredText }
}

/** The maps of a day, with what a row of each is. */
export interface BookRows {
  xe: TruckRow
  ho: FeedBatch
  may: MachineDay
  tc: TransferRow
  clNgay: DailyResult
  phuPham: ByProduct
  ptn: LabRun
}

// ---- storage lots

/** Filling, full, shipping, finished. */
export type LotStatus = 'nap' | 'day' | 'xuat' | 'het'

/** What a day's transfers brought into a lot. */
export interface Fill {
  kg: number
  lit: number
  /** Transfer rows. */
  n: number
  drc?: EnteredAmount
  tsc?: EnteredAmount
}
export interface LotExport {
  ngay: string
  kg: number
  so?: EnteredText
  khach?: EnteredText
}
export interface LotResult extends LastEdit, Indicators {
  ngay: string
  /** ISO time at which it was entered; corrections leave it. Older ones lack it until they are corrected. */
  taoLuc?: string
  /** Periodic check, before shipping, other. */
  loaiMau?: 'sinhnhat' | 'xuat' | 'khac'
  /** Number of the certificate. */
  soCC?: EnteredText
  nguoiTest?: EnteredText
  ghiChu?: EnteredText
  /** Millilitres taken at a quarter, half and three quarters of the depth. */
  mau?: { v1?: EnteredAmount; v2?: EnteredAmount; v3?: EnteredAmount; nguoiLay?: EnteredText; giamSat?: EnteredText }
  /** Results that a laboratory sent. */
  pkn?: EnteredText
  nguon?: EnteredText
  /** Its sample was another lot's, found out when latex had left by it: it stays, and says nothing of the rest. */
  cuaLoKhac?: boolean
}
export interface Adjustment extends LastEdit {
  ngay: string
  /** Signed change of the stock. */
  kgThayDoi?: EnteredAmount
  hoaChat?: EnteredText
  noiDung?: EnteredText
  nguoi?: EnteredText
}

export interface StorageLot {
  id: string
  factory: typeof FAC
  bon: number
  loai: AmmoniaKind
  /** Year of the first fill, and the tank's run in it. */
  nam: number
  lan: number
  code: string
  status: LotStatus
  ngayBatDau: string
  ngayDay?: EnteredText
  ngayKetThuc?: EnteredText
  /** By day. */
  nhap?: Record<string, Fill>
  /** By slip. */
  xuat?: Record<string, LotExport>
  kn?: Record<string, LotResult>
  xuLy?: Record<string, Adjustment>
  /** Samples at the quality laboratory. */
  mauQLCL?: Record<string, { pkn?: EnteredText; ngay?: EnteredText; loaiMau?: EnteredText }>
  /** Kilograms that had come in when a result was entered or a sample sent, once the tank was full. The server notes them. */
  tested?: Record<string, number>
  /** The most that a slip had taken, where it was lowered since. The server notes it. */
  lowered?: Record<string, number>
  /** What lies in containers, beyond what slips took for the same deliveries. The server counts. */
  packed?: Beside[]
  /** The last copy for traceability. */
  eudr?: {
    id?: string
    luc?: string
    soLoVuon?: number
    xeThieuLo?: number
    /** Why the copy is older than the lot, in words. */
    loi?: string
  }
  ghiChu?: EnteredText
  taoLuc?: StoredDate
  taoBoi?: string
  capNhatLuc?: StoredDate
}

// ---- export slips

export interface SlipRow {
  id: string
  soXe?: EnteredText
  loId?: EnteredText
  loai?: AmmoniaKind
  code?: EnteredText
  kg?: EnteredAmount
  baoBi?: EnteredText
  moTa?: EnteredText
  /** Code of the reference sample. */
  mau?: EnteredText
}
export interface ExportSlip extends LastEdit {
  id: string
  factory: typeof FAC
  so?: EnteredText
  ngay: string
  chiThi?: EnteredText
  khachHang?: EnteredText
  hanGio?: EnteredText
  hanNgay?: EnteredText
  congNhan?: EnteredText
  kyMaHieu?: EnteredText
  rows?: SlipRow[]
  taoLuc?: StoredDate
  taoBoi?: string
}

// ---- process parameters

/** `minEx`, `maxEx`: the limit itself fails. */
export interface Limit {
  min?: number
  max?: number
  minEx?: boolean
  maxEx?: boolean
}
export type LimitSet = Partial<Record<Indicator, Limit>>

export interface KindParameters {
  /** The process document behind the defaults. */
  qt: string
  /** Latex that is fed to the centrifuges; the centrifuged latex of a day. */
  nap: LimitSet
  tc: LimitSet
  /** Above these a feed tank is diluted; above the second ones it is a special case. */
  xlVFA: number
  xlKOH: number
  dbVFA: number
  dbKOH: number
  /** DRC after the dilution of a special case: from, to. */
  dbDRC: [number, number]
  vitSkimDRC: number
  /** NH₃ in the transfer tank, %. */
  nh3TC: number
  /** Active matter in the latex, %. */
  laurat: Limit & { min: number; max: number }
  tmtd: Limit & { min: number; max: number }
}

type Partly<Value> = Value extends unknown[]
  ? Value
  : Value extends object
    ? { [Key in keyof Value]?: Partly<Value[Key]> | null }
    : Value
/** Only what differs from the defaults. */
export interface WorkbookSettings extends LastEdit {
  factory?: typeof FAC
  SPEC?: Partial<Record<AmmoniaKind, Partly<KindParameters>>>
  TCVN6314?: Partial<Record<AmmoniaKind, Partly<LimitSet>>>
  TY_TRONG?: EnteredAmount
  /** Normalities of the laboratory's solutions. */
  PTN?: { nHCl?: EnteredAmount; cKOH?: EnteredAmount }
}

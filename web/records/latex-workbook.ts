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
export type LatexKind = 'HA' | 'LA'
/** Null: not entered. */
export type Amount = number | null
export type Text = string | null

/** Who wrote a row last. */
export interface Written {
  /** ISO text, by the clock of the device. */
  suaLuc?: string
  suaBoi?: string
}

/** Readings of one sample; a key that is missing or null was not measured. */
export interface Indicators {
  drc?: Amount
  tsc?: Amount
  nh3?: Amount
  ph?: Amount
  vfa?: Amount
  /** ppm */
  mg?: Amount
  koh?: Amount
  /** Mechanical stability, seconds. */
  mst?: Amount
  /** cP */
  nhot?: Amount
  /** Solids that are no rubber, %. */
  non?: Amount
}
export type Indicator = keyof Indicators

// ---- the books of a day

export interface TruckRow extends Written, Indicators {
  stt?: Amount
  /** Production team. */
  doi?: Text
  /** Reception point. */
  to?: Text
  /** Vehicle number. */
  xe?: Text
  /** What the team declared, litres and kg. */
  lit?: Amount
  kgGiao?: Amount
  can1?: Amount
  can2?: Amount
  /** Received by the factory, kg. */
  nhan?: Amount
  /** Number of the feed tank; empty while it is not known. */
  ho?: Text
  ghiChu?: Text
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

export interface FeedBatch extends Written {
  hoSo?: Text
  loai?: LatexKind
  /** The day on which the batch goes through the centrifuges. */
  ngayLT?: string
  /** Latex and its dry rubber, kg; null: follows from trucks or readings. */
  kgMu?: Amount
  qkMu?: Amount
  tgKhuayPh?: Amount
  tgLangPh?: Amount
  /** Sample 2A: the feed tank before treatment. */
  tl?: Indicators
  /** Added: water in litres, chemicals in dry kg. */
  hc?: { nuoc?: Amount; nh3?: Amount; dahp?: Amount; tmtd?: Amount }
  tgKhuayGio?: Amount
  tgLangGio?: Amount
  /** Sample 2B: what is fed to the centrifuges, after settling. */
  nl?: Indicators
  ghiChu?: Text
  /** What the treatment aims at: DRC after dilution and NH₃, %. */
  calc?: { drcMuc?: Amount; nh3Muc?: Amount }
}

/** Start and end, `HH:MM`; no end while the machine runs. */
export interface Cycle {
  bd?: Text
  kt?: Text
}
export interface MachineDay extends Written {
  cyc?: Cycle[]
  ghiChu?: Text
}

export interface TransferRow extends Written {
  stt?: Amount
  bonTC?: Text
  loai?: LatexKind
  gioDay?: Text
  lit?: Amount
  /** kg per litre */
  tyTrong?: Amount
  /** Weighed, kg. */
  kgTay?: Amount
  /** The mass that counts. */
  kg?: Amount
  tscNhanh?: Amount
  nh3L1?: Amount
  nh3L2?: Amount
  /** Added: NH₃ kg, laurate solution litres, TMTD/ZnO dispersion kg. */
  nh3BoSung?: Amount
  laurat?: Amount
  tmtd?: Amount
  /** Storage tank. */
  bonTT?: Text
  loId?: Text
  caTruong?: Text
  ghiChu?: Text
}

export interface DailyResult extends Written, Indicators {
  nguoiTest?: Text
  ghiChu?: Text
}

/** Fresh kg and DRC received (n) and shipped (x); the stock (t) in fresh and dry kg. */
export interface ByProduct extends Written {
  nKg?: Amount
  nDrc?: Amount
  xKg?: Amount
  xDrc?: Amount
  tKg?: Amount
  tQk?: Amount
}

/** Task, person, grade. */
export interface Assignment {
  cv?: Text
  ng?: Text
  xl?: Text
}
export interface DeploymentSheet extends Written {
  chiThi?: Text
  nguoiTK?: Text
  to?: { ten?: Text; noiDung?: Text; toTruong?: Text; pc?: Assignment[] }[]
  ngayCa?: Text
  ca?: { bd?: Text; kt?: Text; nd?: Text }[]
  noiDungCa?: Text
  pcCa?: { caTruong?: Text; pc?: Assignment[] }[]
}

/** A run of a test in the factory's laboratory; the readings stand under keys of their own. */
export interface LabRun extends Written {
  loai: string
  /** `xe:ID`, `hoTL:ID`, `hoNL:ID`, `cl:HA`, `lo:ID` or `khac:…`. */
  mau: string
  tenMau?: Text
  lan?: Amount
  nguoiTest?: Text
  kiemTra?: Text
  ghiChu?: Text
  kq?: Record<string, Amount>
  /** Normality of the solutions that it was titrated with; older runs lack it. */
  chuan?: { nHCl?: Amount; cKOH?: Amount }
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
  clNgay?: Partial<Record<LatexKind, DailyResult>>
  phuPham?: Partial<Record<'skim' | 'dong', ByProduct>>
  pl1?: DeploymentSheet
  ptn?: Record<string, LabRun>
  ptnMeta?: { heSo?: Text }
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
  drc?: Amount
  tsc?: Amount
}
export interface LotExport {
  ngay: string
  kg: number
  so?: Text
  khach?: Text
}
export interface LotResult extends Written, Indicators {
  ngay: string
  /** ISO time at which it was entered; corrections leave it. Older ones lack it until they are corrected. */
  taoLuc?: string
  /** Periodic check, before shipping, other. */
  loaiMau?: 'sinhnhat' | 'xuat' | 'khac'
  /** Number of the certificate. */
  soCC?: Text
  nguoiTest?: Text
  ghiChu?: Text
  /** Millilitres taken at a quarter, half and three quarters of the depth. */
  mau?: { v1?: Amount; v2?: Amount; v3?: Amount; nguoiLay?: Text; giamSat?: Text }
  /** Results that a laboratory sent. */
  pkn?: Text
  nguon?: Text
  /** Its sample was another lot's, found out when latex had left by it: it stays, and says nothing of the rest. */
  cuaLoKhac?: boolean
}
export interface Adjustment extends Written {
  ngay: string
  /** Signed change of the stock. */
  kgThayDoi?: Amount
  hoaChat?: Text
  noiDung?: Text
  nguoi?: Text
}

export interface StorageLot {
  id: string
  factory: typeof FAC
  bon: number
  loai: LatexKind
  /** Year of the first fill, and the tank's run in it. */
  nam: number
  lan: number
  code: string
  status: LotStatus
  ngayBatDau: string
  ngayDay?: Text
  ngayKetThuc?: Text
  /** By day. */
  nhap?: Record<string, Fill>
  /** By slip. */
  xuat?: Record<string, LotExport>
  kn?: Record<string, LotResult>
  xuLy?: Record<string, Adjustment>
  /** Samples at the quality laboratory. */
  mauQLCL?: Record<string, { pkn?: Text; ngay?: Text; loaiMau?: Text }>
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
  ghiChu?: Text
  taoLuc?: StoredDate
  taoBoi?: string
  capNhatLuc?: StoredDate
}

// ---- export slips

export interface SlipRow {
  id: string
  soXe?: Text
  loId?: Text
  loai?: LatexKind
  code?: Text
  kg?: Amount
  baoBi?: Text
  moTa?: Text
  /** Code of the reference sample. */
  mau?: Text
}
export interface ExportSlip extends Written {
  id: string
  factory: typeof FAC
  so?: Text
  ngay: string
  chiThi?: Text
  khachHang?: Text
  hanGio?: Text
  hanNgay?: Text
  congNhan?: Text
  kyMaHieu?: Text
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
export interface WorkbookSettings extends Written {
  factory?: typeof FAC
  SPEC?: Partial<Record<LatexKind, Partly<KindParameters>>>
  TCVN6314?: Partial<Record<LatexKind, Partly<LimitSet>>>
  TY_TRONG?: Amount
  /** Normalities of the laboratory's solutions. */
  PTN?: { nHCl?: Amount; cKOH?: Amount }
}

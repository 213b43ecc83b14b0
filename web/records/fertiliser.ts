// The yearly fertiliser programme of the gardens: plans by lot, the teams' approval, the diary of applications, what the
// teams received, doses and allocations of the year, and the history of all changes.
import type { Declaration } from './declaration'

/** One document per lot and year, "2026__VA10.12022". */
export const FERTILISER_PLANS = 'sanluong_bonphan_kh'
/** One document per application that was recorded. */
export const FERTILISER_DIARY = 'sanluong_bonphan_nk'
/** One document per team and year, "2026__VA". */
export const FERTILISER_APPROVALS = 'sanluong_bonphan_tt'
export const FERTILISER_RECEIPTS = 'sanluong_bonphan_nhap'
/** One document per year. */
export const FERTILISER_CONFIG = 'sanluong_bonphan_cfg'
export const FERTILISER_HISTORY = 'sanluong_bonphan_ls'

/** Amounts of the four kinds, in this order: urea, phosphate, potash, organic-microbial fertiliser. */
export type FertiliserAmounts = readonly number[]
export type GardenClass = 'KD' | 'KTCB' | 'TM-TC'
export type GardenGroup = 'KD' | 'KTCB'
/** "vc1" and "vc2": the inorganic kinds of the two applications; "hcvs": the organic one of the year. */
export type WorkItem = 'vc1' | 'vc2' | 'hcvs'

interface Stamped {
  createdAt?: string
  createdBy?: string | null
  updatedAt?: string
  updatedBy?: string | null
  updatedByName?: string
  source?: string
}

export interface LotPlan extends Stamped {
  id: string
  nam: number
  loCode: string
  loKey: string
  tenLo?: string
  /** Code of the team: the beginning of its lot codes. */
  doi: string
  idphongban?: string
  idbophan?: string
  vc: GardenClass
  namTrong?: string
  /** Stands behind the planting year where a dose row has a variant. */
  bienThe?: string
  /** The fertiliser structure that the team chose; that of the company's plan. '' or `KHONG_BON`: not fertilised. */
  cocau?: string
  cocauKH?: string
  /** How it is applied, one of the year's methods. */
  pp?: string
  /** "Hàng đơn", "Dãn hàng" or "Hàng kép". */
  tkHang?: string
  /** Hectares of the lot, and those of them that get nothing. */
  dt: number
  dtGiam?: number
  /** Bags more or less than the doses give, by application. */
  cd1?: FertiliserAmounts
  cd2?: FertiliserAmounts
  ghiChu?: string
}

export interface DiaryPosition {
  lat: number
  lng: number
  /** Metres. */
  acc: number
  /** ISO time. */
  at: string
}

export interface DiaryRow extends Stamped {
  id: string
  nam: number
  loCode: string
  loKey: string
  doi: string
  idphongban?: string
  idbophan?: string
  /** Day of the application. */
  ngay: string
  lan: 1 | 2
  /** Bags of each kind. */
  bao: FertiliserAmounts
  /** Hectares. */
  dtBon: number
  vc?: GardenClass
  pp?: string
  ghiChu?: string
  photos?: string[]
  gps?: DiaryPosition | null
  /** Whether the position lies at the lot: inside, outside, or the map has no outline of it. */
  gpsKQ?: 'trong' | 'ngoai' | 'khongranh' | ''
  gpsCachM?: number | null
  createdByName?: string
}

export type ApprovalState = 'lap' | 'cho' | 'duyet'

export interface TeamApproval {
  id: string
  nam: number
  doi: string
  idphongban?: string
  /** Being prepared, handed in, approved. */
  trangThai: ApprovalState
  /** It was approved once: from then on changes want a reason. */
  daDuyet?: boolean
  deXuat?: string
  lyDoDx?: string
  guiAt?: string
  guiBy?: string | null
  guiByName?: string
  duyetAt?: string
  duyetBy?: string | null
  duyetByName?: string
  ghiChuTT?: string
  updatedAt?: string
  updatedBy?: string | null
}

/** What a team received, from outside or from another team. Never changed: a wrong one is deleted and entered again. */
export interface FertiliserReceipt extends Stamped {
  id: string
  nam: number
  loai: 'nhap' | 'dieuchuyen'
  /** Code of the receiving team, and of the giving one. */
  doi: string
  idphongban?: string
  tuDoi?: string
  ngay: string
  /** Kilograms of each kind. */
  kg: FertiliserAmounts
  soPhieu?: string
  nguon?: string
  ghiChu?: string
  createdByName?: string
}

export interface DoseRow {
  vc: GardenClass
  /** Of gardens that are not tapped: planting year with its variant. */
  namTrong?: string
  /** Of tapped gardens: the structure that plans choose. */
  cocau?: string
  /** Kilograms per hectare at each application. */
  l1: FertiliserAmounts
  l2: FertiliserAmounts
}

export interface AreaTransfer {
  tu: string
  den: string
  nhom: GardenGroup
  ha: number
  ghiChu?: string
}

export interface YearConfig {
  nam: number
  dinhLuong: DoseRow[]
  /** Kilograms that the company gives each team, for application by hand and by machine, and when it buys. */
  phanBo: Record<string, { thucong?: FertiliserAmounts; cogioi?: FertiliserAmounts }>
  phanBoMua: Record<string, FertiliserAmounts>
  /** Percent of a team's area that may be fertilised. */
  duyet: Record<string, Partial<Record<GardenGroup, number>>>
  /** Đồng per kilogram. */
  donGia?: FertiliserAmounts
  /** Đồng per hectare, by planting year. */
  duToanHa: Record<string, number>
  dieuChuyenDT: AreaTransfer[]
  phuongAn: unknown[]
  /** Kilograms per hectare that the technical procedure names. */
  qtkt?: FertiliserAmounts
  nganSachKD?: number
  vanBan?: { canCu?: string[]; noiNhan?: string[]; ky?: string[] }
  heSoHanMuc?: number
  ppList?: string[]
  tronKH: Record<string, FertiliserAmounts>
  ghiChuKH: Record<string, string>
  moiThau?: Record<string, unknown> | null
  updatedAt?: string
  updatedBy?: string | null
  updatedByName?: string
  source?: string
}

export interface HistoryChange {
  /** Field or label. */
  k: string
  tu: string
  den: string
}

export interface HistoryEntry {
  id: string
  nam: number
  /** ISO time. */
  at: string
  by?: string | null
  byName: string
  loai: 'tt' | 'kh' | 'nk' | 'cfg' | 'nhap'
  hanhDong: string
  doi?: string
  loCode?: string
  loKey?: string
  lyDo?: string
  thayDoi?: HistoryChange[]
  /** Of a deleted plan or diary row: an import never brings it back. */
  xoaKhId?: string
  xoaNkId?: string
}

const hectares = (label: string) => ({ is: 'number', label, unit: 'ha', min: 0, max: 300 }) as const
const bagsOf = (label: string, min: number) =>
  ({ is: 'number', label, unit: 'bao', min, max: 5000, whole: true, many: true }) as const
const year = { is: 'year', label: 'Năm', from: 2000, ahead: 2 } as const
const past = (label: string) => ({ is: 'day', label, from: '2000-01-01', ahead: 0 }) as const
/** No fertiliser is given more richly. */
export const MOST_PER_HECTARE = 3000
const dose = {
  is: 'number',
  label: 'Định lượng',
  unit: 'kg/ha',
  min: 0,
  max: MOST_PER_HECTARE,
  usual: [0, 400],
  many: true,
} as const

export const FERTILISER_PLAN_FIELDS: Declaration<LotPlan> = {
  name: FERTILISER_PLANS,
  holds: {
    nam: year,
    vc: { is: 'choice', label: 'Vườn cây', of: ['KD', 'KTCB', 'TM-TC'] },
    dt: hectares('DT lô'),
    dtGiam: hectares('DT không bón'),
    cd1: bagsOf('Thêm / bớt lần 1', -5000),
    cd2: bagsOf('Thêm / bớt lần 2', -5000),
  },
  rising: [['dtGiam', 'dt']],
}

export const DIARY_FIELDS: Declaration<DiaryRow> = {
  name: FERTILISER_DIARY,
  holds: {
    nam: year,
    ngay: { ...past('Ngày bón'), usualPast: 180 },
    bao: { ...bagsOf('Số bao', 0), usual: [0, 300] },
    dtBon: hectares('DT đã bón'),
  },
  texts: ['loCode', 'loKey', 'doi', 'pp', 'ghiChu', 'createdByName'],
  lists: ['photos'],
}

export const RECEIPTS_FIELDS: Declaration<FertiliserReceipt> = {
  name: FERTILISER_RECEIPTS,
  holds: {
    nam: year,
    loai: { is: 'choice', label: 'Loại', of: ['nhap', 'dieuchuyen'] },
    ngay: { ...past('Ngày'), usualPast: 300 },
    // What a large team gets in a year is some 120 tonnes of one kind.
    kg: { is: 'number', label: 'Số kg phân', unit: 'kg', min: 0, max: 1_000_000, usual: [0, 200_000], many: true },
  },
}

export const DOSES_FIELDS: Declaration<YearConfig> = {
  name: FERTILISER_CONFIG,
  holds: {
    dinhLuong: { is: 'rows', label: 'Dòng định lượng', of: { l1: dose, l2: dose } },
    donGia: { is: 'number', label: 'Đơn giá', unit: 'đ/kg', min: 0, max: 200_000, usual: [0, 50_000], many: true },
  },
}

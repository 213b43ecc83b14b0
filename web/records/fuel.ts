// The company's fuel station: what it dispensed, and a wallet in litres for each user. Wallets, ledger and pending fills
// are written by the server alone (`backend/nhienlieu/functions/fuel`, `backend/nhienlieu/jobs/fuel`).
import type { Declaration } from './declaration'
import type { StoredDate } from './values'

/** By the holder's account. */
export const FUEL_WALLETS = 'nhienLieuVi'
/** One entry per movement of a wallet; entries are only added. */
export const FUEL_LEDGER = 'nhienLieuSoCai'
/** Fills whose card belongs to no wallet. */
export const FUEL_PENDING = 'nhienLieuChoGan'
/** Settings: `vi` (wallets), `ips` (source of the figures), `boSung` (customer groups and vehicles). */
export const FUEL_CATALOGS = 'nhienLieuDanhMuc'
/** What the synchronisation tells: `tomTat` (summary), `ipsTrangThai` (pump controller), and for everybody `loai`. */
export const FUEL_STATUS = 'nhienLieuMeta'
/** The names of the fuel types: all that somebody needs who sees no more than his own wallet. */
export const FUEL_TYPES = 'loai'
/** One record per day with fills, by the day. */
export const FUEL_DAYS = 'nhienLieuNgay'

/** A card code as it can be attached to a wallet; "0" is a fill without a card. */
export const CARD_CODE = /^[A-Za-z0-9_-]{1,40}$/
export const NO_CARD = '0'

/** A typed card code as the station or a wallet spells it: "a02154" is A02154. */
export const cardAsKnown = (code: string, known: readonly string[]) =>
  known.includes(code) ? code : (known.find((one) => one.toUpperCase() === code.toUpperCase()) ?? code)

/** A fill is known by its pump and second. */
export const fillKey = (ngay: string, g: string, cot: string) =>
  `${ngay}-${g.replaceAll(':', '')}-${cot.replace(/[^\w-]/g, '_')}`

/** Litres below which a balance does not count as beyond the limit. */
export const BALANCE_TOLERANCE = 1e-9

// ---- wallets

/** What moved a balance in a month: `do` is below zero, `cap` and `dc` as they act. */
export interface MonthTotals {
  /** Allocations and their cancellations. */
  cap?: number
  /** Fills and their returns. */
  do?: number
  /** Adjustments. */
  dc?: number
}

export interface FuelWallet {
  hoTen?: string
  maNV?: string
  phongTen?: string
  /** Cards whose fills the wallet pays; a card belongs to one wallet at most. */
  the?: string[]
  /** From when to when it held its cards, `YYYY-MM-DD HH:MM`: the station tells of fills hours or days later. */
  giuThe?: { the: string; tu: string; den?: string }[]
  /** Litres by fuel type id; below zero: drawn ahead of an allocation. */
  soDu?: Record<string, number>
  /** Litres that may be drawn ahead; null: as the settings say. */
  hanMucUng?: number | null
  vuotHanMuc?: boolean
  /** Its cards still fill; the entries say so. */
  khoa?: boolean
  ghiChu?: string
  lichSu?: { luc: StoredDate; boi: string; noiDung: string }[]
  /** By month `YYYY-MM` and fuel type id. Their sum is the balance. */
  ky?: Record<string, Record<string, MonthTotals>>
}

/** Had this wallet the card at that time, `YYYY-MM-DD HH:MM`, and has it no longer? */
const heldThen = ({ giuThe = [] }: FuelWallet, card: string, time: string) =>
  giuThe.some(({ the, tu, den }) => the === card && !!den && tu <= time && time < den)

/** Finds whose card it was when somebody filled with it, at `YYYY-MM-DD HH:MM`: it may have another holder by now. */
export function holderFinder<Wallet extends FuelWallet>(wallets: readonly Wallet[]) {
  const holders = new Map(wallets.flatMap((wallet) => (wallet.the ?? []).map((code) => [code, wallet] as const)))
  const former = wallets.filter(({ giuThe }) => giuThe?.some(({ den }) => den))
  return (card: string, time: string) => former.find((wallet) => heldThen(wallet, card, time)) ?? holders.get(card)
}

export type EntryKind = 'cap' | 'dieuChinh' | 'huyCap' | 'do' | 'hoan'

export interface LedgerEntry {
  uid: string
  hoTen: string
  maNV: string
  kieu: EntryKind
  loaiId: string
  loaiTen: string
  /** As it acts on the balance. */
  lit: number
  /** The balance of this fuel type right after the entry. */
  soDuSau: number
  vuotHanMuc?: boolean
  /** Business day and its month: of a fill, when it was drawn, also where it is charged later. */
  ngay: string
  thang: string
  luc: StoredDate
  /** Reversed by a later entry. */
  daHoan?: boolean
  nguoiLap?: string
  /** Account of the maker. */
  nguoiLapId?: string
  canCu?: string
  ghiChu?: string
  /** Pump column and card of a fill. */
  cot?: string
  the?: string
  theKhoa?: boolean
  /** The fill behind `do` and `hoan`. */
  luot?: string
  /** The entry that this one reverses. */
  refId?: string
}

export interface PendingFill {
  /** "0": no card was swiped. */
  the: string
  lit: number
  ngay: string
  /** `HH:MM:SS` */
  g: string
  cot: string
  loai: string
  loaiTen: string
}

/** `nhienLieuDanhMuc/vi` */
export interface WalletSettings {
  quanLy?: string[]
  /** These see all wallets. */
  xem?: string[]
  /** From this day on fills are charged to wallets; null: not yet. */
  ngayBatDau?: string | null
  hanMucUngMacDinh?: number
  capNhat?: StoredDate
  nguoiSua?: string
}

/** The settings of the wallets, beside which others lie that hold no such fields. */
export const WALLET_SETTINGS_FIELDS: Declaration<WalletSettings> = {
  name: FUEL_CATALOGS,
  holds: {
    ngayBatDau: { is: 'day', label: 'Ngày bắt đầu trừ ví', from: '2020-01-01', ahead: 100, usual: 31 },
    hanMucUngMacDinh: { is: 'number', label: 'Hạn mức ứng trước', unit: 'L', min: 0, max: 10_000, usual: [0, 2000] },
  },
}

/** What is typed for one wallet: a tank lorry's load is the most that anybody gets. */
export const WALLET_HOLDS = {
  name: FUEL_WALLETS,
  holds: {
    lit: { is: 'number', label: 'Số lít', unit: 'L', min: 0, max: 30_000, usual: [1, 3000] },
    hanMucUng: { is: 'number', label: 'Hạn mức ứng trước', unit: 'L', min: 0, max: 10_000, usual: [0, 2000] },
  },
  lacking: { hoTen: '', maNV: '', phongTen: '', the: [], giuThe: [], soDu: {}, ky: {}, lichSu: [] },
  lists: ['the'],
} satisfies Declaration<FuelWallet & { lit: number }>

/** The advance limit that holds for a wallet, in litres. */
export const hanMucVi = (
  wallet: Pick<FuelWallet, 'hanMucUng'> | null | undefined,
  { hanMucUngMacDinh }: WalletSettings,
) => {
  const own = wallet?.hanMucUng as number | '' | null | undefined // older records may hold an empty text
  return own === null || own === undefined || own === '' ? (hanMucUngMacDinh ?? 0) : own
}

// ---- server functions

/** `nhienLieuViCap`: allocates, adjusts, or cancels an allocation. By its `id` a slip that is sent twice counts once. */
export type AllocationCall =
  | { kieu: 'cap' | 'dieuChinh'; id: string; uid: string; loaiId: string; lit: number; canCu: string; ghiChu: string }
  | { kieu: 'huyCap'; refId: string; ghiChu: string }

/** `nhienLieuViLuu`: opens or changes a wallet. */
export interface WalletCall {
  uid: string
  the: string[]
  hanMucUng: number | null
  khoa: boolean
  ghiChu: string
  /** As the form first showed it: then only what was changed there is written, and what a colleague did stays. */
  truoc?: Pick<WalletCall, 'the' | 'hanMucUng' | 'khoa' | 'ghiChu'>
}

/** The functions by their names, with what they take and answer. */
export interface FuelFunctions {
  nhienLieuViCap: [AllocationCall, { soDuSau: number }]
  /** `khac`: in words, what a colleague had entered since in fields that this form has changed, too. */
  nhienLieuViLuu: [WalletCall, { daTruChoGan: number; khac: string[] }]
}

// ---- the station

export interface Totals {
  lit?: number
  tien?: number
  luot?: number
  /** A name to show, which wins over any other. */
  ten?: string
}

export interface FuelType {
  /** Above zero. */
  id: number
  ten: string
}

export interface StationCard {
  rfid: string
  bienSo?: string
  taiXe?: string
  /** The customer name under which the station files the card. */
  nhom?: string
  /** The vehicle's internal number. */
  soNB?: string
}

export interface DayTotals {
  d: string
  lit: number
  tien: number
  luot: number
}

export interface StockVoucher {
  ngay?: string
  laNhap?: boolean
  lit?: number
  ten?: string
  ghiChu?: string
}

/** `nhienLieuMeta/tomTat` */
export interface StationSummary {
  capNhat?: StoredDate
  ketNoi?: { ok?: boolean; luc?: StoredDate; nguon?: string; loi?: string }
  chuoi?: DayTotals[]
  dsLoai?: FuelType[]
  /** The last fill of each pump column. */
  cotBom?: Record<string, { loai?: string; loaiId?: number; the?: string; luc?: string; lit?: number }>
  dsThe?: StationCard[]
  /** As the station's system reports it: thousandths of a litre by fuel type. */
  tonKho?: { NhienLieu?: number; TonKho?: number }[]
  /** Fills of the days `tu` (as the settings had it) to `den` are charged, or wait for a holder. */
  daTru?: { tu: string; den: string }
  /** The first day with fills of an unknown fuel: their nozzles were not mapped. */
  chuaRo?: string
  kho?: { tonTheoLoai?: { ten?: string; ton?: number; nhap?: number; xuat?: number }[]; ledger?: StockVoucher[] }
}

/** A fill as the day's record lists it. */
export interface DayFill {
  /** `HH:MM:SS` */
  g: string
  cot: string
  loai: number | string
  lit: number | string
  the: string
}

export interface FuelDay {
  date: string
  tongLit?: number
  soLuot?: number
  theoLoai?: Record<string, Totals>
  theoCot?: Record<string, Totals & { loai?: string }>
  /** "Sáng", "Chiều", "Đêm". */
  theoCa?: Record<string, Totals>
  /** By card code. */
  theoDonVi?: Record<string, Totals>
  /** Absent on days from before fills were kept one by one. */
  gd?: DayFill[]
}

/** `nhienLieuMeta/ipsTrangThai`: the pump controller's nozzles and station units. */
export interface ControllerStatus {
  voi?: Record<string, { tram?: string; tt?: string; tichLuy?: number }>
  dsTram?: Record<string, { stationId?: string; lanCuoiTT?: StoredDate }>
}

/** `nhienLieuDanhMuc/ips` */
export interface SourceSettings {
  nguon?: 'ips' | 'smartgas'
  /** The fuel type of each nozzle of the controller. */
  voi?: Record<string, { loaiId: number; ten: string }>
  capNhat?: StoredDate
  doiNguonLuc?: StoredDate
  doiNguonBoi?: string
}

export interface CustomerGroup {
  id: string
  ten: string
  kieuThe?: string
  /** The station's customer names that belong to the group. */
  khop?: string[]
  /** Its cards come later. */
  lamSau?: boolean
}

/** `nhienLieuDanhMuc/boSung` */
export interface CatalogAdditions {
  nhom?: CustomerGroup[]
  /** By the key of the plate. */
  xe?: Record<string, { to?: string; soCho?: string; ghiChu?: string }>
  capNhat?: StoredDate
  nguoiSua?: string
}

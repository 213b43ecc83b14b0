// What all parts of the fuel page share: settings, wallets, and what the station tells. Whoever changes a value
// says `redraw()`.
import type {
  CatalogAdditions,
  ControllerStatus,
  FuelDay,
  FuelFunctions,
  FuelWallet,
  PendingFill,
  SourceSettings,
  StationSummary,
  WalletSettings,
} from '#records/fuel'
import { addDays, today } from '#utils/dates'
import { callFunction } from '#utils/server/functions'

export type Wallet = FuelWallet & { id: string }
export type Pending = PendingFill & { id: string }

export interface Period {
  tu: string
  den: string
}

export const page = {
  /** `nhienLieuDanhMuc/vi`; empty when it could not be read, and then nothing is saved over it. */
  cfgVi: {} as WalletSettings,
  cfgViHong: false,
  /** All wallets by the holders' names; only for those who may see them. */
  dsVi: [] as Wallet[],
  viToi: null as Wallet | null,
  /** Fills that wait for the holder of their card. */
  choGan: [] as Pending[],
  /** `nhienLieuMeta/tomTat`; empty before the first synchronisation. */
  tomTat: {} as StationSummary,
  tomTatHong: false,
  /** The days that dashboard, station tabs and ledger show. */
  khoang: { tu: addDays(today(), -29), den: today() } as Period,
  /** The day records that were loaded last, with their period: it may be an earlier one than `khoang`. */
  chiTiet: null as (Period & { ngay: FuelDay[] }) | null,
  boSung: {} as CatalogAdditions,
  ttIPS: {} as ControllerStatus,
  cfgIPS: {} as SourceSettings,
}

/** Nobody knows the station's figures: their absence says nothing of them. */
export const isStationUnread = () => page.tomTatHong && !Object.keys(page.tomTat).length

/** The day records, if they are those of the period in front. */
export const dayRecords = () => {
  const { chiTiet, khoang } = page
  return chiTiet?.tu === khoang.tu && chiTiet.den === khoang.den ? chiTiet.ngay : null
}

/** The name of a fuel type; '' for one that the station does not list. */
export const tenLoaiTheoId = (id: unknown) =>
  page.tomTat.dsLoai?.find((one) => String(one.id) === String(id ?? ''))?.ten ?? ''

/** Calls a server function of the wallets; what it refuses is an error with words for the person. */
export const goiCF = <Name extends keyof FuelFunctions>(name: Name, data: FuelFunctions[Name][0]) =>
  callFunction<FuelFunctions[Name][1]>(name, data)

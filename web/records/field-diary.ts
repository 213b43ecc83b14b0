// What reception points write into the garden diary of the weighing application, and only it: the tapping of a day, and
// stimulants on the lots.
import type { StoredDate } from './values'

/** One document for each point and day. */
export const TAPPING_DIARY = 'cansanluong_dangkycao'
/** One for each lot and application. */
export const STIMULANTS = 'cansanluong_kichthich_lo'

export interface TappingRegistration {
  ngay: string
  idphongban?: string
  idbophan: string
  /** `HH:MM`: tapping begins, latex is collected, cup lump is taken off. */
  gio_cao?: string
  gio_trut?: string
  gio_boc_tap?: string
  che_do?: string
  idphiencao?: string
  so_cn?: number
  /** Lots that are tapped, and those whose mixed latex is taken. */
  lo_cao?: string
  lo_tap?: string
  /** Tapping in the afternoon (1), the paper that allows it, and its lots. */
  cao_chieu?: number | string
  vanban_duyet?: string
  lo_cao_chieu?: string
  /** 1: registered in time. */
  dung_han?: number | string
  nguoi_dangky?: string
  updatedAt?: StoredDate
}

export interface StimulantApplication {
  ngay: string
  idphongban?: string
  idbophan: string
  idvc_danhmuc_lo: string
  loai_thuoc?: string
  /** Percent. */
  nong_do?: number
  lieu_luong?: number
  phuong_phap?: string
  /** Share of the trees in percent. */
  pct_cay?: number
  so_cay?: number
  /** Number of the application in the year. */
  lan_boi?: number
  /** Issued, used, returned. */
  kl_cap_phat?: number
  kl_su_dung?: number
  kl_tra_lai?: number
  nguoi_boi?: string
  updatedAt?: StoredDate
}

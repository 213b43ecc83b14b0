// What a worker brings to a reception point: written by the weighing application there, only read here.
import type { StoredDate } from './values'

export const WEIGHINGS = 'cansanluong_weighings'

/** Latex kinds, always in this order: field latex, cup lump, coagulum, scrap. */
export const LOAI = ['nuoc', 'chen', 'dong', 'day'] as const
export type Loai = (typeof LOAI)[number]
export const latexNames: Record<Loai, string> = {
  nuoc: 'Mủ nước',
  chen: 'Mủ chén',
  dong: 'Mủ đông',
  day: 'Mủ dây',
}

/** The kinds wherever a yield is split by them. */
export const latexColours: Record<Loai, string> = {
  nuoc: '#0891b2',
  chen: '#f59e0b',
  dong: '#7c3aed',
  day: '#65a30d',
}

/** For narrow columns. */
export const shortLatexNames: Record<Loai, string> = { nuoc: 'Nước', chen: 'Chén', dong: 'Đông', day: 'Dây' }

/** Fresh kg by kind; a missing kind weighed nothing. Stations also send numbers as text: read them with `readNumber`. */
export type FreshKg = { [kind in Loai]?: number | string | null }

export interface Weighing extends FreshKg {
  /** Business day `YYYY-MM-DD`. */
  ngay: string
  /** Team. */
  idphongban?: string
  /** Reception point. */
  idbophan?: string
  /** Worker; "VN_" and the garden's code for an outside garden. */
  idnhanvien?: string
  /** The worker's name as entered at the station. */
  ten_nvns?: string
  /** Who tapped the panel in its owner's place. */
  idnhanvien_caochoang?: string
  /** Lot. Older weighings may hold a code such as "DV.PB.T_53", which is no lot. */
  idvc_danhmuc_lo?: string
  /** Tapping panel of the day and its session. */
  idvc_phancao?: string
  idphiencao?: string
  /** Panel on which cup lump and coagulum were tapped, and its session; empty: the panel of the day. */
  idvc_phancao_tap?: string
  idphiencao_tap?: string
  /** Day on which the mixed rubber of that session is handed in. */
  ngay_tra_mu_tap?: string
  /** The mixed rubber comes from the day's own tapping. */
  mu_tap_trong_ngay?: boolean | number
  /** TSC of the field latex in percent; missing until it is measured. */
  nuoc_tsc?: number | string | null
  /** Empty or "thuong": ordinary; "vuonngoai": outside garden; "trangthung": rinsed from the buckets; others make pay funds. */
  nguon?: string
  /** Outside garden. */
  ma_vuon?: string
  nhom_vuon?: string
  deleted?: boolean | number
  createdAt?: StoredDate
  updatedAt?: StoredDate
}

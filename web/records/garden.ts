// The catalogs and configuration documents of the garden-and-yield page: where they are, and what the documents of
// `cansanluong_config` and `sanluong_config` hold. All their times are ISO texts.
import { WEIGHINGS } from './weighings'

/** Collections by the short names that the page's code uses. */
export const COL = {
  doi: 'cansanluong_doi',
  to: 'cansanluong_to',
  workers: 'cansanluong_workers',
  phiencao: 'cansanluong_phiencao',
  lo: 'cansanluong_lo',
  phancao: 'cansanluong_phancao',
  heso: 'cansanluong_heso_drc',
  weighings: WEIGHINGS,
  /** `heso_tsc_drc`, `thung`, `doi_managers`, `to_managers`, `cycle_reset` … */
  config: 'cansanluong_config',
  /** `quyen_quyhoach`, `quyen_giamsat`, `hr_access`, `alert_routing` */
  rights: 'sanluong_config',
} as const

/** `doi_managers` and `to_managers`: account id → codes of the teams, or of the reception points, in the person's charge. */
export interface ManagerMap {
  map?: Record<string, string[]>
  updatedAt?: string
}

/** `quyen_quyhoach` and `quyen_giamsat`: accounts and whole departments that may see a part of the page. */
export interface ViewGrant {
  users?: string[]
  phongban?: string[]
}

/** `hr_access`: who may see which personnel files; `uids` is the older form, each with everything. */
export interface HrAccess {
  grants?: Record<string, Partial<HrGrant>>
  uids?: string[]
  updatedAt?: string
}

export interface HrGrant {
  /** Every unit, or the codes of production teams. */
  scope: '*' | string[]
  /** Personal data too: identity card, bank account, insurance. */
  pii: boolean
  /** Who granted it, and when. */
  by?: string
  at?: string
}

/** `alert_routing`: alert kind → who gets new alerts of that kind. Replaced as a whole. */
export interface AlertRouting {
  map?: Record<string, { name?: string; toId?: string; team?: string }>
  updatedAt?: string
  updatedBy?: string
}

/** `cycle_reset`: first day of the yield cycle; empty: every day counts. */
export interface CycleStart {
  date?: string
  updatedAt?: string
  updatedBy?: string
}

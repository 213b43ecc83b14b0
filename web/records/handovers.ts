// What a reception point hands to a vehicle: written by the weighing application there, only read here.
// A correction at the station leaves the old document: the highest `version` counts, then the latest `updatedAt`.
import type { StoredDate } from './values'
import type { FreshKg, Loai } from './weighings'

export const HANDOVERS = 'cansanluong_deliveries'

export interface Handover extends FreshKg {
  /** Business day `YYYY-MM-DD`. */
  ngay: string
  /** Team. */
  idphongban?: string
  /** Reception point. */
  idbophan?: string
  /** The delivering unit's name, where the station wrote it. */
  donVi?: string
  /** The vehicle with its trip letter, as written at the station. */
  vehicleNo?: string
  /** Trip of the vehicle that day; 1 when missing. */
  tripNo?: number | string
  /** Outside garden. */
  ma_vuon?: string
  version?: number
  /** Compared as text. */
  updatedAt?: string
  deleted?: boolean | number
  /** Code that the station gave; else it is made of the fields below. */
  deliveryCode?: string
  /** Grade of the latex; 1 when missing. */
  rubberGrade?: number
  /** "self": a vehicle of the team itself. */
  vehicleCategory?: string
  certified?: boolean
  /** TSC of the field latex in percent, and the ammonia that was added to it. */
  nuoc_tsc?: number
  amoniac?: number
  /** Of each kind, the kg from certified lots and from controlled sources. */
  pefc?: Partial<Record<Loai, number>>
  cs?: Partial<Record<Loai, number>>
  chungChi?: 'PEFC' | 'CS' | 'PEFC+CS'
}

/** The drivers' answers, written by their own application. The document's id is that of the hand-over. */
export const DRIVER_CONFIRMATIONS = 'cansanluong_kynhan'

export interface DriverConfirmation {
  /** Day of the hand-over. */
  ngay: string
  driverName?: string
  driverEmail?: string
  kyLuc: StoredDate
  gps?: { lat: number; lng: number }
  /** False: the point changed the figures afterwards, the driver has to confirm again. */
  hieuLuc?: boolean
  /** Received as handed over, or with a difference. */
  ketQua: 'nhan' | 'lech'
  /** With a difference: what really arrived, its reason and photos. */
  thucNhan?: Partial<Record<Loai, number>>
  lyDo?: string
  anh?: { url: string }[]
  /** Confirmed only after the factory had weighed the vehicle. */
  kyMuon?: boolean
  /** Digitally signed; missing when the driver confirmed with a PIN. */
  kySo?: { url: string; maPhieu: string }
}

// Yield as the server has computed it, each night and on request: nobody else writes these tables. They close at the
// end of a day; later days come from a live computation. All weights are dry kg; nothing is rounded for the eye.
import type { StoredDate } from './values'
import type { Loai } from './weighings'

/** A lot's yield of the year so far. The document's id is the lot's key (`lotKeyOf`). */
export const LOT_YIELD = 'sanluong_lo_yield'
export interface LotYieldRecord {
  /** Code as the lot catalog writes it. */
  code: string
  ten_lo: string
  /** Hectares; 0 when unknown. */
  dienTich: number
  idphongban: string
  ten_doi: string
  idbophan: string
  /** Lots without yield this year keep their record of an earlier one. */
  year: number
  qk: number
  byLoai: Record<Loai, number>
  /** Weighings with latex of the lot. */
  n: number
  /** Dry kg per hectare; 0 without an area. */
  nangsuat: number
}

/** What the tables hold: read it through `closingDay`. */
export const YIELD_STATE = 'sanluong_lo_yield_meta/current'
export interface YieldState {
  /** Last day of the lot table, and of the worker tables. */
  asOf: string
  wpAsOf: string
  /** First day that the yearly tables count. */
  from: string
  computedAt: StoredDate
  /** Numbers of records read. */
  weighings: number
  harvest: number
  /** Dry kg that the factories accepted and no lot has got: trucks that wait for a TSC, or fit no hand-over. */
  chuaQuiTra?: number
}

interface WorkerPanel {
  idnhanvien: string
  phanCaoId: string
  /** Team and reception point where the worker last weighed from this panel. */
  doiId: string
  toId: string
  /** Weighings. */
  n: number
  qk: number
  qkNuoc: number
  qkChen: number
  qkDong: number
  qkDay: number
}

/** What a worker got back for a panel, by day. */
export const WORKER_DAYS = 'sanluong_wp_daily'
export interface WorkerDay extends WorkerPanel {
  ngay: string
}

/** The same for the year so far. */
export const WORKER_YIELD = 'sanluong_wp_yield'
export interface WorkerYear extends WorkerPanel {
  year: number
}

/** A reception point's day: expected by its weighings (`dk_`), and given back to its workers (`qt_`). */
export const POINT_DAYS = 'sanluong_to_daily'
export interface PointDay {
  ngay: string
  doiId: string
  toId: string
  dk_qk: number
  qt_qk: number
  qt_nuoc: number
  qt_chen: number
  qt_dong: number
  qt_day: number
  /** Workers, tapping panels, weighings. */
  soCN: number
  soPhanCao: number
  soPhieu: number
}

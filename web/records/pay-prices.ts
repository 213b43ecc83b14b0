// What a kilogram of dry rubber pays, in đồng: two documents of `cansanluong_config`. Times are ISO texts.
import type { Loai } from './weighings'

/** By latex kind; a missing one is not paid. */
export type KindPrices = Partial<Record<Loai, number>>

/** `luong_dongia`: for the tappers' pay. */
export interface UnitPrices extends KindPrices {
  updatedAt?: string
  updatedBy?: string
}
export const UNIT_PRICES = 'luong_dongia'

/** `luong_dongia_nguon`: for latex that makes a fund, by its source and by team, or `__chung` for all teams. */
export interface FundPrices {
  dongia?: Record<string, Record<string, KindPrices>>
  updatedAt?: string
}
export const FUND_PRICES = 'luong_dongia_nguon'
export const ALL_TEAMS = '__chung'

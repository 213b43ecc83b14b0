// What a kilogram of dry rubber pays, in đồng: two documents of `cansanluong_config`. Times are ISO texts.
import type { Declaration } from './declaration'
import type { Loai } from './weighings'

/** By latex kind; a missing one is not paid. */
export type KindPrices = Partial<Record<Loai, number>>

/** The newest prices, with those before them: what was paid for a month does not change with a later price. */
export interface DatedPrices extends KindPrices {
  /** Month `YYYY-MM` from which the newest hold; without it they always did. */
  tuThang?: string
  /** Earlier prices by the month from which they held. */
  truoc?: Record<string, KindPrices>
}

/** `luong_dongia`: for the tappers' pay. */
export interface UnitPrices extends DatedPrices {
  updatedAt?: string
  updatedBy?: string
}
export const UNIT_PRICES = 'luong_dongia'

/** `luong_dongia_nguon`: for latex that makes a fund, by its source and by team, or `__chung` for all teams. */
export interface FundPrices {
  dongia?: Record<string, Record<string, DatedPrices>>
  updatedAt?: string
}
export const FUND_PRICES = 'luong_dongia_nguon'
export const ALL_TEAMS = '__chung'

const price = (label: string) =>
  ({ is: 'number', label, unit: 'đ/kg', min: 0, max: 200_000, usual: [1_000, 60_000], whole: true }) as const

export const PAY_PRICES_FIELDS: Declaration<KindPrices> = {
  name: UNIT_PRICES,
  holds: {
    nuoc: price('Đơn giá mủ nước'),
    chen: price('Đơn giá mủ chén'),
    dong: price('Đơn giá mủ đông'),
    day: price('Đơn giá mủ dây'),
  },
}

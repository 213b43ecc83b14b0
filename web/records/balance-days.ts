// `sanxuat_candoi_daily`: for each factory and day, the dry rubber that went into the blending tanks beside what was made of
// it. The server reckons them; a day whose tanks, batches or lots have changed since has none until it is reckoned anew.
import type { StoredDate } from './values'

export const BALANCE_DAYS = 'sanxuat_candoi_daily'
export const balanceDayId = (factory: string, day: string) => `${factory}_${day}`
/** Of the records and of how they are reckoned: raise it with either. Older ones do not count, and are reckoned anew at night. */
export const BALANCE_FORM = 3
/** One report has at most so many days. */
export const MOST_BALANCE_DAYS = 93

/** One blending tank. Weights in kg of dry rubber. */
export interface BalanceRow {
  id?: string
  label: string
  date: string
  tankNo?: number
  product?: string
  /** Material source. */
  source?: string
  /** Trucks that fed it, and their plates. */
  numXe?: number
  xeList?: string[]
  /** The trips: one that was divided among tanks has the same key in each. Older records do not tell. */
  trips?: string[]
  /** What went in, in all and on the record's day. */
  nl?: number
  nlDay?: number
  /** What was made of it: by the lots ("lo"), or by the bales that nobody has packed yet ("ho"). */
  tp?: number
  tpSrc?: 'lo' | 'ho' | ''
  /** Production batches of the tank; 0: its link is broken. Older records do not tell. */
  pb?: number
  /** "done": the tank is closed. */
  status?: string
}

export interface BalanceDay {
  cdVer?: number
  factory?: string
  date?: string
  /** Trucks of the day. */
  nXe?: number
  rows?: BalanceRow[]
  computedAt?: StoredDate
}

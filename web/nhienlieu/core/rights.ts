// What somebody may do with the fuel station and its wallets, as the page's parts ask it.
import type { May } from '#utils/rights'

export interface FuelRights {
  admin: boolean
  /** Allocates, adjusts, cancels; opens wallets and attaches cards. */
  quanLy: boolean
  /** Sees all wallets and the whole ledger. */
  xemTatCa: boolean
  /** Sees what the station dispensed. */
  dashboard: boolean
}

export const NO_RIGHTS: FuelRights = { admin: false, quanLy: false, xemTatCa: false, dashboard: false }

/** `acts`: false for auditors, who see what others may do. */
export const fuelRights = (may: May, acts = true): FuelRights => {
  const xemTatCa = may('fuel.see')
  return {
    admin: acts && may('fuel'),
    quanLy: acts && may('fuel.manage'),
    xemTatCa,
    dashboard: xemTatCa || may('fuel.station.see'),
  }
}

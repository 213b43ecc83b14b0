// What buyers read of a container that has left, as it was when it left. Only the server reads and writes it.
import type { BlendingTank, Fill } from './blending'
import { CONTAINERS } from './containers'
import type { Loai } from './weighings'

/** Some weighings: their number, and kilograms by kind. */
export type WeighedTogether = { [kind in Loai]?: number } & { count: number }

/** A truck that went into the tanks of the lots. */
export interface KeptTruck {
  ngay: string
  xe: string
  team: string
  points: string[]
  weighed: WeighedTogether[]
}

/** Where a partner took in rubber. */
export interface KeptPoint {
  name: string
  receipts: { ngay: string; vehicleNo: string; subtype: string; freshKg: number }[]
}

export interface Departure {
  company: string
  partner: string
  /** Source plots of its lots; missing while a filed statement keeps them. */
  plotCodes?: string[]
  trucks: KeptTruck[]
  /** Of lots whose tanks name no trucks: those of their days. */
  around: KeptTruck[]
  /** What was in the compartments of its lots: a forgotten intake may be entered later. Missing in older ones. */
  compartments?: (Pick<BlendingTank, 'binCategory' | 'plotCodes'> & { id: string; fills: Fill[] })[]
  /** Missing in older ones. */
  points?: KeptPoint[]
}

export const departures = (container: string) => `${CONTAINERS}/${container}/departures`
/** The plots of `plotCodes`, kept like those of a filed statement. */
export const shippedPlots = (container: string) => `${CONTAINERS}/${container}/plots`

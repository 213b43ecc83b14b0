// `shiftSchedules`: the shifts of a factory that begin on a day, whichever batch or production day they serve.
import type { StoredDate } from './values'

export const SHIFT_SCHEDULES = 'shiftSchedules'
export const shiftScheduleId = (factory: string, day: string) => `${factory}_${day}`

export interface ShiftEntry {
  code: string
  name: string
  /** `HH:MM`. An end at or before the start lies on the next day. */
  startTime: string
  /** None of an open-ended shift. */
  endTime?: string
  /** Runs until the day's latex is used up ("hết mủ"). */
  openEnded?: boolean
  /** Only false switches it off. */
  active?: boolean
  /** Who works it ("kíp"). */
  crew?: string
  /**
   * With `coagDate`: 0 begins on the day of coagulation, 1 the day after.
   * With `prodDate`: −1 begins the evening before the production day, 0 within it.
   */
  dayOffset?: -1 | 0 | 1
  /** The day whose coagulated latex the shift works. Older entries have neither this nor `prodDate`. */
  coagDate?: string
  /** Coagulum factory: the production day, on which the shift ends. */
  prodDate?: string
}

/** Lists by line group, entries of several batches side by side: a save replaces only those of its own batch. */
export type LineSchedules = Record<string, ShiftEntry[]>

/** Are the bales of a shift all counted? All null again once it is reopened. */
export interface BaleClosing {
  banhDaChot?: boolean | null
  /** ISO time. */
  banhChotLuc?: string | null
  banhChotBoi?: string | null
  banhChotBoiId?: string | null
  cach?: 'tu_dong' | null
  soBanhLucChot?: number | null
  soThungLucChot?: number | null
  /** Closed, reopened, changed after the closing. */
  lichSu?: {
    hanh: 'du' | 'chua_du' | 'sua_sau_du'
    luc: string
    boi?: string
    soBanh?: number
    soThung?: number
    /** Places that had no count. */
    thieu?: string
    khoa?: string
  }[]
}

/** The shifts of a day that must be closed, and those that are. */
export interface DayClosing {
  du?: boolean
  luc?: string
  caCanChot?: string[]
  caDaChot?: string[]
  /** Trolleys whose exit from the oven nobody entered. */
  thungTreo?: number
}

export interface ShiftSchedule {
  factory: string
  date: string
  lineSchedules?: LineSchedules
  /** Older documents: one list for every line group of the factory. */
  shifts?: ShiftEntry[]
  updatedBy?: string | null
  updatedByName?: string
  updatedAt?: StoredDate
  /** By line group and shift; written by the bale counts. */
  banhChot?: Record<string, Record<string, BaleClosing>>
  /** By line group: the same for the day. */
  banhChotNgay?: Record<string, DayClosing>
}

/** Settings of the factories, by document: the crews, the factors from total solids to DRC. */
export const FACTORY_SETTINGS = 'sanxuat_config'
export const TSC_FACTORS = 'tsc_drc_factors'
export const CREWS = 'production_crews'
export interface CrewList {
  crews?: string[]
}

/** Percent that a storage compartment may lose on the way into bales. */
export const COMPARTMENT_LOSS = 'ngan_balance'
/** Until the company has set its own norm. */
export const HIGHEST_LOSS = 5

/** Factories that were given to accounts before people had rights of their own. */
export const FACTORY_MANAGERS = 'factory_managers'
export interface FactoryManagers {
  /** Factory codes by account id. */
  map?: Record<string, string[]>
  /** ISO time. */
  updatedAt?: string
  updatedBy?: string
}

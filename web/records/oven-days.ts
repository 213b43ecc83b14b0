// `ovenDailyOps`: one run of a drying oven. All line records whose trolleys go through it share its times and temperatures.
import type { Declaration } from './declaration'
import type { TemperatureRow } from './line-records'
import type { StoredDate } from './values'

export const OVEN_DAYS = 'ovenDailyOps'

/** By oven and production day. Runs of one day for the latex of different days are kept apart by `coagulation`. */
export const ovenDayId = (oven: string, day: string, coagulation?: string | null) =>
  `${oven}_${day}${coagulation ? `__${coagulation}` : ''}`

export interface OvenDay {
  factoryId: string
  ovenId: string
  /** Production day. */
  date: string
  /** The day on which its latex coagulated. */
  coagDate: string | null
  /** `HH:MM`: lit, at its temperature, shut down. */
  ovenStartTime?: string | null
  ovenReadyTime?: string | null
  ovenShutdownTime?: string | null
  /** Minutes between two trolleys that leave. */
  exitInterval?: number | null
  tempLog?: TemperatureRow[]
  updatedAt?: StoredDate
  updatedBy?: string | null
  updatedByName?: string
}

const burner = { is: 'number', label: 'đầu đốt', unit: '°C', min: 0, max: 300 } as const
export const OVEN_DAY_FIELDS: Declaration<OvenDay> = {
  name: OVEN_DAYS,
  holds: {
    date: { is: 'day', label: 'Ngày sản xuất', from: '2010-01-01', ahead: 2 },
    exitInterval: { is: 'number', label: 'Chu kỳ ra lò', unit: 'phút', min: 0, max: 600 },
    tempLog: { is: 'rows', label: 'Khung nhiệt', of: { burner1: burner, burner2: burner } },
  },
}

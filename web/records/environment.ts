// The waste water of the factories: readings of the automatic stations, alerts, and what both are judged by. Readings and
// new alerts are written by the server alone (`backend/moitruong/jobs/environment`).
import type { StoredDate } from './values'

/** One record per station and day. */
export const READINGS = 'envReadings'
export const ENV_ALERTS = 'envAlerts'
/** `thresholds`, `stations`, `alertRecipients`, `auditLog`. */
export const ENV_CONFIG = 'envConfig'
/** How far each station has been checked, and what it was found to violate; for the server. */
export const STATION_STATES = 'envStationStates'
/** The latest picture of each camera; for the server. */
export const SNAPSHOTS = 'envSnapshots'

export const PARAM_KEYS = ['COD', 'pH', 'TSS', 'NH4', 'Color', 'Temp', 'FlowIn', 'Flow'] as const
export type ParamKey = (typeof PARAM_KEYS)[number]

/** A minute of a station: `t` is `HH:MM` or `HH:MM:SS`; a text in the place of a number is the sensor's own error state. */
export type ReadingPoint = { t: string } & Partial<Record<ParamKey, number | string | null>>

export interface ReadingDay {
  tag: string
  /** `YYYY-MM-DD`, Vietnam time. */
  date: string
  points: ReadingPoint[]
}

// ---- alerts

export type AlertKind = 'exceed' | 'prealarm' | 'sensor' | 'offline'

export interface EnvAlert {
  /** Without one it is an exceedance. */
  kind?: AlertKind
  /** Everything but `open` has been dealt with. */
  status: 'open' | 'resolved'
  tag?: string
  /** The same in older records. */
  station?: string
  param?: ParamKey
  /** What was measured; minutes without a reading for `offline`. */
  value?: number | string
  /** The limit at that time. */
  threshold?: number | null
  /** The value lay below the lower limit. */
  direction?: 'under'
  message: string
  since?: StoredDate
  /** Those in charge have not been written to. */
  letter?: 'waiting'
  createdAtMs: number
  resolvedAt?: StoredDate
  resolvedBy?: string
  resolvedNote?: string
}

// ---- settings

export interface Limit {
  min: number | null
  max: number | null
  /** Its own early-warning level as a fraction; null: the general one. */
  pre: number | null
}

export interface Coefficients {
  /** Of the receiving water body. */
  Kq: number
  /** Of the discharge flow. */
  Kf: number
}

export type StoredThresholds = {
  coef?: Partial<Coefficients>
  preAlarmPct?: number
} & Partial<Record<ParamKey, Partial<Limit>>>

export interface StationSettings {
  names?: Record<string, string>
  /** [latitude, longitude] */
  coords?: Record<string, [number, number]>
}

export interface Recipients {
  /** They get the alerts of every station. */
  emails?: string[]
  /** Absent counts as true. */
  enabled?: boolean
  byStation?: Record<string, string[]>
}

export interface AuditEntry {
  ts: number
  user: string
  action: string
  detail: string
}

/** Entries that the log keeps. */
export const AUDIT_KEPT = 200

// ---- cameras

export interface StationCamera {
  cam: string
  name: string
  /** The latest picture in the file store; absent when there is none of the last two days. */
  path?: string
  date?: string
  t?: string
  /** The camera's own administration page. */
  web?: string
}

export interface LiveLink {
  cam: string
  /** `mjpeg`: for an image element; any other: for the video player. */
  mode: string
  url: string
}

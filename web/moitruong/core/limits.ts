// What the waste water is judged by: QCVN 40:2011/BTNMT, column A, with the coefficients Kq and Kf. Asked by the page and
// by the server's check.
import {
  type Coefficients,
  type Limit,
  PARAM_KEYS,
  type ParamKey,
  type ReadingDay,
  type StoredThresholds,
} from '#records/environment'
import { dayOf, timeOf } from '#utils/dates'
import { readNumber, round, showNumber } from '#utils/numbers'
import { rightNow } from '#utils/server/server-clock'
import { slicePause } from '#utils/page/slices'

export interface Param {
  label: string
  unit: string
  color: string
}

export const PARAMS: Record<ParamKey, Param> = {
  COD: { label: 'COD', unit: 'mg/L', color: '#b45309' },
  pH: { label: 'pH', unit: '', color: '#7c3aed' },
  TSS: { label: 'TSS', unit: 'mg/L', color: '#0f766e' },
  NH4: { label: 'Amoni', unit: 'mg/L', color: '#be185d' },
  Color: { label: 'Độ màu', unit: 'Pt-Co', color: '#4d7c0f' },
  Temp: { label: 'Nhiệt độ', unit: '°C', color: '#dc2626' },
  FlowIn: { label: 'Lưu lượng vào', unit: 'm³/h', color: '#64748b' },
  Flow: { label: 'Lưu lượng ra', unit: 'm³/h', color: '#2563eb' },
}

export type LimitTable = Partial<Record<ParamKey, Limit>>

const upTo = (max: number): Limit => ({ min: null, max, pre: null })
const DEFAULT_TH: LimitTable = {
  COD: upTo(75),
  pH: { min: 6, max: 9, pre: null },
  TSS: upTo(50),
  NH4: upTo(5),
  Color: upTo(50),
  Temp: upTo(40),
}
/** In the order of the catalogue. */
export const LIMITED = PARAM_KEYS.filter((p) => DEFAULT_TH[p])
const SIDES = { min: 'giới hạn dưới', max: 'giới hạn trên' } as const

/** Limits far from the regulation's: a factory may have its own, a slip of the keys would end every warning. */
export function oddLimits({ coef, ...limits }: StoredThresholds): string[] {
  const far = LIMITED.flatMap((p) =>
    (['min', 'max'] as const).flatMap((side) => {
      const usual = DEFAULT_TH[p]![side]
      if (usual === null) return []
      const limit = limits[p]?.[side] ?? null
      const name = `${PARAMS[p].label}: ${limit === null ? 'không có ' : ''}${SIDES[side]}`
      if (limit === null) return [`${name}, vượt bao nhiêu cũng không cảnh báo`]
      return limit > usual * 2 || limit < usual / 2
        ? [`${name} ${showNumber(limit)}, QCVN là ${showNumber(usual)}`]
        : []
    }),
  )
  const factors = (['Kq', 'Kf'] as const).filter((name) => coef && !(coef[name]! >= 0.5 && coef[name]! <= 1.5))
  return [...far, ...factors.map((name) => `Hệ số ${name} là ${showNumber(coef![name])}, QCVN từ 0,6 đến 1,3`)]
}

/** The regulation multiplies their limits by Kq and Kf. */
export const KQKF_PARAMS: readonly ParamKey[] = ['COD', 'TSS', 'NH4']
const DEFAULT_PRE = 0.85

export interface Standard {
  /** The limits as configured. */
  RAW_TH: LimitTable
  COEF: Coefficients
  /** General early-warning level, a fraction. */
  PRE_PCT: number
}

/** Beyond these no water is: 303 °C is 30,3 with its point lost. */
const HIGHEST: Partial<Record<ParamKey, number>> = { pH: 14, Temp: 100 }
/** What a working sensor can send. */
export const plausible = (p: ParamKey, v: number) => (p === 'pH' ? v > 0 : v >= 0) && v <= (HIGHEST[p] ?? Infinity)

const fraction = (value: unknown) => (typeof value === 'number' && value > 0 && value < 1 ? value : null)

/** The stored settings, over the defaults. */
export function standardOf(stored: StoredThresholds | null | undefined): Standard {
  const { coef, preAlarmPct } = stored ?? {}
  const RAW_TH = { ...DEFAULT_TH }
  for (const p of PARAM_KEYS) {
    const limit = stored?.[p]
    if (limit && typeof limit === 'object')
      RAW_TH[p] = { min: readNumber(limit.min), max: readNumber(limit.max), pre: fraction(limit.pre) }
  }
  const COEF = { Kq: readNumber(coef?.Kq) || 1, Kf: readNumber(coef?.Kf) || 1 }
  return { RAW_TH, COEF, PRE_PCT: fraction(preAlarmPct) ?? DEFAULT_PRE }
}

/** The limits that hold: nobody reads more than six decimals, and 100 × 0,9 × 1,1 is 99. */
function applyCoef({ RAW_TH, COEF }: Pick<Standard, 'RAW_TH' | 'COEF'>): LimitTable {
  const factor = (COEF.Kq || 1) * (COEF.Kf || 1)
  return Object.fromEntries(
    Object.entries(RAW_TH).map(([p, limit]) => {
      const { max } = limit
      return [p, { ...limit, max: max !== null && KQKF_PARAMS.includes(p as ParamKey) ? round(max * factor, 6) : max }]
    }),
  )
}

export function judgeBy(standard: Standard) {
  const { RAW_TH, COEF, PRE_PCT } = standard
  const THRESHOLDS = applyCoef(standard)
  const prePctOf = (p: ParamKey) => fraction(THRESHOLDS[p]?.pre) ?? PRE_PCT
  return {
    ...standard,
    THRESHOLDS,
    evalParam: (p: ParamKey, v: number): 'bad' | 'ok' => {
      const { min = null, max = null } = THRESHOLDS[p] ?? {}
      return plausible(p, v) && ((max !== null && v > max) || (min !== null && v < min)) ? 'bad' : 'ok'
    },
    prePctOf,
    /** As a whole percentage; without a parameter the general level. */
    prePct: (p?: ParamKey) => Math.round((p ? prePctOf(p) : PRE_PCT) * 100),
    preMixed: () => PARAM_KEYS.some((p) => fraction(THRESHOLDS[p]?.pre) !== null),
    /** Asked only of values that are not `bad`. */
    preAlarm: (p: ParamKey, v: number) => {
      const max = THRESHOLDS[p]?.max ?? null
      return max !== null && v >= round(max * prePctOf(p), 6)
    },
    /** The limit, and where it comes from; `[formula, limit]`, both '' without a limit. */
    cmaxText: (p: ParamKey): [formula: string, limit: string] => {
      const max = THRESHOLDS[p]?.max ?? null
      if (max === null) return ['', '']
      const raw = RAW_TH[p]?.max ?? null
      const shown = `${showNumber(max, 2)}${unitOf(p)}`
      if (!KQKF_PARAMS.includes(p) || raw === null || (COEF.Kq === 1 && COEF.Kf === 1)) return ['Cmax = ', shown]
      const parts = [raw, COEF.Kq, COEF.Kf].map((one) => showNumber(one, 2)).join(' × ')
      return [`Cmax = C × Kq × Kf = ${parts} = `, shown]
    },
  }
}
export type Judge = ReturnType<typeof judgeBy>

export const unitOf = (p: ParamKey) => (PARAMS[p].unit ? ` ${PARAMS[p].unit}` : '')

/** "6 – 9", "≤ 75", "≥ 6"; '' without limits. */
export function thText({ THRESHOLDS }: Judge, p: ParamKey) {
  const { min = null, max = null } = THRESHOLDS[p] ?? {}
  if (min !== null && max !== null) return `${showNumber(min)} – ${showNumber(max)}`
  return max !== null ? `≤ ${showNumber(max)}` : min !== null ? `≥ ${showNumber(min)}` : ''
}

/** "45 phút", "2 giờ 05 phút" */
export function durText(minutes: number) {
  const whole = Math.round(minutes)
  if (whole < 60) return `${whole} phút`
  const rest = whole % 60
  return `${Math.floor(whole / 60)} giờ${rest ? ` ${String(rest).padStart(2, '0')} phút` : ''}`
}

// ---- readings

/** One minute of one station. */
export type Reading = {
  /** The day, a space, and the time of day: compares as text. */
  ts: string
  t: string
} & Record<ParamKey, number | null>

/** What the sensors sent as numbers. */
export function normPt(point: ReadingDay['points'][number]) {
  const values = {} as Record<ParamKey, number | null>
  for (const p of PARAM_KEYS) {
    const value = point[p]
    values[p] = typeof value === 'number' && Number.isFinite(value) ? value : null
  }
  return { t: point.t, ...values }
}

type ByStation = Map<string, Reading[]>

function take(all: ByStation, { tag, date, points }: ReadingDay) {
  if (!tag) return
  if (!all.has(tag)) all.set(tag, [])
  const list = all.get(tag)!
  for (const point of points ?? []) list.push({ ts: `${date} ${point.t}`, ...normPt(point) })
}
function inOrder(all: ByStation) {
  for (const list of all.values()) list.sort((a, b) => (a.ts < b.ts ? -1 : a.ts > b.ts ? 1 : 0))
  return all
}

/** The readings of each station in the order of their times. */
export function flatten(docs: readonly ReadingDay[]): ByStation {
  const all: ByStation = new Map()
  for (const day of docs) take(all, day)
  return inOrder(all)
}

/** The same in slices: a week holds tens of thousands. */
export async function flattenInTurns(docs: readonly ReadingDay[]): Promise<ByStation> {
  const all: ByStation = new Map()
  const pause = slicePause()
  for (const day of docs) {
    take(all, day)
    await pause()
  }
  return inOrder(all)
}

/** Minutes by which the clock of a station may be ahead. */
const MINUTES_AHEAD = 5

/**
 * The last minute whose readings count already, as `ts`. What is dated later waits for its time: a station whose clock is
 * hours ahead would seem to send long after it fell silent.
 */
export function lastDue(now = rightNow()) {
  const at = new Date(now + MINUTES_AHEAD * 60_000)
  return `${dayOf(at)} ${timeOf(at)}`
}

/** The instant of a reading, whatever the clock of this device says. */
export const tsMs = (ts: string) => Date.parse(`${ts.replace(' ', 'T')}+07:00`)

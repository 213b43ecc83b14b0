// What all tabs of the waste-water page share: who is here, the stations with their latest readings, and what these are
// judged by. Whoever changes a value says `redraw()`.
import { choices } from '#components/choices'
import { redraw } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import {
  type EnvAlert,
  type ParamKey,
  type ReadingDay,
  READINGS,
  type Recipients,
  type StationSettings,
} from '#records/environment'
import { addDays, today } from '#utils/dates'
import { collection, db } from '#utils/db'
import { fetchFunction } from '#utils/server/functions'
import { readMany } from '#utils/lists/whole-collection'
import { stations } from './constants'
import type { Stats } from './core/analytics'
import { judgeBy, lastDue, type Reading, standardOf } from './core/limits'

export interface ReportRow {
  name: string
  date: string
  tag: string
  points: Omit<Reading, 'ts'>[]
  cells: Record<ParamKey, { stats: Stats | null; exceed: number | null }>
}

export const page = {
  isAdmin: false,
  /** May deal with alerts and fetch readings: everybody but auditors. */
  mayWork: false,
  /** This person may not see the measurements. */
  refused: false,
  STATIONS: [] as { tag: string; name: string }[],
  lastByTag: {} as Record<string, Reading>,
  stationNames: {} as NonNullable<StationSettings['names']>,
  stationCoords: {} as NonNullable<StationSettings['coords']>,
  /** Limits, coefficients and early warning, as configured and as they hold. */
  judge: judgeBy(standardOf(null)),
  MAIL: { emails: [], enabled: true, byStation: {} } as Required<Recipients>,
  /** Readings are judged when it has come: a link opens any tab before. */
  settings: Promise.resolve() as Promise<unknown>,
  /** The settings could not be read: everything is judged by the defaults, and nothing is saved over what is stored. */
  configFailed: false,
  alertsCache: [] as (EnvAlert & { id: string })[],
  alertsLoaded: false,
  /** The latest read of the alerts failed: list and counts are those of an earlier one. */
  alertsFailed: false,
}

// ---- stations

export const stName = (tag: string) =>
  page.stationNames[tag] || page.STATIONS.find((one) => one.tag === tag)?.name || stations[tag]?.name || tag

export const stCoord = (tag: string): [number, number] | undefined => page.stationCoords[tag] ?? stations[tag]?.at

/** What each tab's station chooser holds. */
export const chosenStation = { chart: 'all', trend: 'all', report: 'all', alerts: 'all' }
export type Chooser = keyof typeof chosenStation

/** The choosers follow the list of stations; a choice stays while its station is listed. */
export function fillStationSelects() {
  for (const key of Object.keys(chosenStation) as Chooser[])
    if (!page.STATIONS.some(({ tag }) => tag === chosenStation[key])) chosenStation[key] = 'all'
  redraw()
}

export const stationSelect = (key: Chooser, changed?: () => unknown) =>
  selectField(
    `${key}Station`,
    'Trạm',
    choices(
      [{ value: 'all', label: 'Tất cả trạm' }, ...page.STATIONS.map(({ tag }) => ({ value: tag, label: stName(tag) }))],
      chosenStation[key],
    ),
    (value) => {
      chosenStation[key] = value
      changed?.()
    },
  )

// ---- readings

/**
 * Days that were read a moment ago, by station or of all: four tabs ask for the same week, and a day is thousands of values. A
 * year of them would fill a phone.
 */
const kept = new Map<string, { at: number; days: ReadingDay[] }>()
const MAX_AGE_MS = 10 * 60_000
const MOST_KEPT = 62
/** Days in one answer: a phone takes them in while it answers its owner. */
const BATCH_DAYS = 4

/** The readings of these days, of one station or of all. Fails rather than give none for some. */
export async function loadReadings(from: string, to: string, tag = 'all'): Promise<ReadingDay[]> {
  const yesterday = addDays(today(), -1) // it may still be filling up
  const latest = lastDue()
  const keeps = to < addDays(from, MOST_KEPT)
  for (const [key, { at }] of kept) if (Date.now() - at >= MAX_AGE_MS) kept.delete(key)
  const found: ReadingDay[] = []
  for (let day = from; day <= to;) {
    const known = kept.get(`all ${day}`) ?? kept.get(`${tag} ${day}`)
    if (known) {
      found.push(...known.days)
      day = addDays(day, 1)
      continue
    }
    const last = [addDays(day, BATCH_DAYS - 1), to].sort()[0]!
    const piece = await readMany<ReadingDay>(collection(db, READINGS), [
      ['date', '>=', day],
      ['date', '<=', last],
      ...(tag === 'all' ? [] : [['tag', '==', tag] as const]),
    ])
    // An older day may lack its readings, or hold an empty one: the other days are read all the same.
    const timed = ({ date, points }: ReadingDay) =>
      (points ?? []).filter((point) => typeof point?.t === 'string' && `${date} ${point.t}` <= latest)
    const days = piece.map(({ data }) => ({ ...data, points: timed(data) }))
    found.push(...days)
    for (; day <= last; day = addDays(day, 1))
      if (keeps && day < yesterday)
        kept.set(`${tag} ${day}`, { at: Date.now(), days: days.filter(({ date }) => date === day) })
  }
  await page.settings
  return found.filter((one) => one.tag && (tag === 'all' || one.tag === tag))
}

interface Refreshed {
  success?: boolean
  written?: number
  error?: string
}

/** Lets the server fetch what is new, or so many past days. */
export async function callRefresh(days = 0): Promise<Refreshed> {
  const response = await fetchFunction(`envMonitoringRefresh?days=${days}`)
  const answer = (await response.json().catch(() => ({}))) as Refreshed
  if (answer.success !== true) throw new Error(answer.error || 'Lỗi máy chủ')
  kept.clear()
  return answer
}

// What the report says of a period's check-ins: figures, methods, hours, and who is on time.
import type { Checkin } from '#records/checkins'
import { addDays, dayOf, timeOf, today } from '#utils/dates'
import { showNumber } from '#utils/numbers'

export type Range = 'today' | 'week' | 'month' | 'all'
/** Business days, both included. */
export function daysOf(range: Range, now = today()): { from: string; to: string } {
  // Days to go back from today, which is itself included: a week ending 2027-01-03 starts on
  // 2026-12-27. The open range has no entry and is handled before the lookup.
  const back = { today: 0, week: 7, month: 30 }
  return { from: range === 'all' ? '2020-01-01' : addDays(now, -back[range]), to: now }
}

const METHODS = ['FACE_ID_OFFLINE', 'FACE_ID_ONLINE', 'FACE_ID_LIVE', 'FACE_ID_MULTIPLE', 'MANUAL_OVERRIDE'] as const
export type Method = (typeof METHODS)[number]
/**
 * Other names found in records, counted under the method they stand for.
 */
const sameAs: Record<string, Method> = { FACE_ID: 'FACE_ID_OFFLINE', MANUAL: 'MANUAL_OVERRIDE' }
const isMethod = (name: string): name is Method => METHODS.includes(name as Method)

const ON_TIME_HOUR = 8

export interface Performer {
  id: string
  name: string
  code?: string
  total: number
  onTime: number
  /** Percent, as it is shown. */
  rate: string
}
export interface Figures {
  total: number
  /** Percent; null when no check-in has one. */
  confidence: number | null
  methods: Record<Method, number>
  hours: number[]
  byDay: [day: string, count: number][]
  top: Performer[]
}

/**
 * A stored hour goes first, and ?? keeps midnight's 0. Otherwise the first two characters of the
 * time are taken, so 07:30 gives 7.
 */
const hourOf = ({ checkinHour, checkinTime }: Checkin) => checkinHour ?? Number(timeOf(checkinTime).slice(0, 2))

/** Only check-ins of these people count, and none that was rejected. */
export function figuresOf(records: readonly Checkin[], people: ReadonlySet<string>): Figures {
  const methods = Object.fromEntries(METHODS.map((one) => [one, 0])) as Record<Method, number>
  const hours = Array.from({ length: 24 }, () => 0)
  const days = new Map<string, number>()
  const persons = new Map<string, Omit<Performer, 'rate'>>()
  const sure: number[] = []
  let total = 0
  for (const record of records) {
    const { employeeId: id = '', employeeName = '', employeeCode: code, checkinDate, checkinTime, confidence } = record
    // A record without an employee id has the id '' here, and counts only if the set holds that.
    if (!people.has(id) || record.adminVerifiedStatus === 'REJECTED') continue
    total++
    const hour = hourOf(record)
    // An hour that is not a number, or lies outside 0 to 23, is left out of the hours but still
    // counts in the total.
    if (hour in hours) hours[hour]!++
    const name = record.checkinMethod ?? 'MANUAL_OVERRIDE'
    const method = sameAs[name] ?? name
    // An unknown method name is counted under no method, so the methods may add up to less than
    // the total.
    if (isMethod(method)) methods[method]++
    // The day of the actual time goes before the stored date. A record with neither falls on
    // today.
    const day = (checkinTime && dayOf(checkinTime)) || checkinDate || today()
    days.set(day, (days.get(day) ?? 0) + 1)
    // A confidence of 0 belongs in the average, a missing one does not.
    if (typeof confidence === 'number') sure.push(confidence)
    // Name and code are those of the person's first counted record.
    const person = persons.get(id) ?? { id, name: employeeName, code, total: 0, onTime: 0 }
    person.total++
    if (hour < ON_TIME_HOUR) person.onTime++
    persons.set(id, person)
  }
  // ISO days sort as text in date order. The slice keeps the last seven days that have check-ins,
  // which need not follow one another. Performers rank by share, not number: 1 of 1 goes before 19
  // of 20. Each has at least one check-in, so nothing divides by zero.
  return {
    total,
    confidence: sure.length ? sure.reduce((sum, one) => sum + one, 0) / sure.length : null,
    methods,
    hours,
    byDay: [...days].sort(([a], [b]) => a.localeCompare(b)).slice(-7),
    top: [...persons.values()]
      .sort((a, b) => b.onTime / b.total - a.onTime / a.total)
      .slice(0, 10)
      .map((one) => ({ ...one, rate: showNumber((one.onTime / one.total) * 100, 1) })),
  }
}

/** Recognised on the device, in percent of all. */
export function offlineRate({ total, methods }: Figures) {
  const own = methods.FACE_ID_OFFLINE + methods.FACE_ID_LIVE + methods.FACE_ID_MULTIPLE
  return total ? (own / total) * 100 : 0
}

/**
 * The first limit above the share wins, so the limits must ascend. Infinity catches the busiest
 * hour, whose share is 1, and guarantees a match.
 */
const warmth = [
  [0.25, 'rgba(59, 130, 246, 0.3)'],
  [0.5, 'rgba(59, 130, 246, 0.5)'],
  [0.75, 'rgba(249, 115, 22, 0.6)'],
  [Infinity, 'rgba(220, 38, 38, 0.8)'],
] as const
/** By the share of the busiest hour. */
export const getHeatmapColor = (intensity: number) =>
  intensity ? warmth.find(([below]) => intensity < below)![1] : 'rgba(255,255,255,0.05)'

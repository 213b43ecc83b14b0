// Days, months and times of day as the company counts them: by the clock of Vietnam (UTC+7), on every device.
// A day is a text `YYYY-MM-DD`, a month `YYYY-MM`, a time `HH:MM`; all three compare as texts.
import type { StoredDate } from '#records/values'
import { rightNow } from './server/server-clock'

export type { StoredDate }

const HOUR = 3_600_000
const DAY = 24 * HOUR
const VIETNAM_MS = 7 * HOUR
const pad = (n: number, width = 2) => String(n).padStart(width, '0')

/** The UTC fields of the result are Vietnam's calendar and clock. */
const local = (instant: Date) => new Date(instant.getTime() + VIETNAM_MS)
/** By its number since 1970: lists ask for the days of thousands of times. */
const dayTexts = new Map<number, string>()
function dayText(shifted: Date) {
  const nth = Math.floor(shifted.getTime() / DAY)
  let text = dayTexts.get(nth)
  if (text === undefined) {
    text = shifted.toISOString().slice(0, 10)
    if (dayTexts.size < 20_000) dayTexts.set(nth, text)
  }
  return text
}

// ---- now

/** Instead of `new Date()`: a device may be a year ahead, so what is dated goes by the server's clock. */
export const thisMoment = () => new Date(rightNow())
export const today = (now = thisMoment()) => dayText(local(now))
export const thisMonth = (now = thisMoment()) => today(now).slice(0, 7)
export const thisYear = () => Number(today().slice(0, 4))
export const timeNow = (now = thisMoment()) => local(now).toISOString().slice(11, 16)

/** "/2026" behind a number that begins again each year, where it is of another year than this one. */
export const yearIfOlder = (year: number | string | undefined) =>
  Number(year) && Number(year) !== thisYear() ? `/${year}` : ''

/**
 * Years to choose from, the latest first: records are asked for ten years later. `ahead`: of those to come, where people
 * plan; `shown`: the one in view, however old.
 */
export function yearsBack({ ahead = 0, shown = 0 } = {}): string[] {
  const last = thisYear() + ahead
  const years = new Set(Array.from({ length: 11 + ahead }, (_, at) => last - at))
  if (shown) years.add(shown)
  return [...years].sort((one, other) => other - one).map(String)
}

/**
 * A page that stays open over night goes on with the new day (month, year), unless somebody has chosen another one:
 * `const follow = followCurrent(today)` beside the state, `day = follow(day)` at each opening. For what night
 * shifts work on at midnight; other pages turn by themselves with `keepPresent` of `#utils/page/present`.
 */
export function followCurrent<Shown extends string | number>(now: () => Shown) {
  let since = now()
  return (shown: Shown): Shown => {
    const before = since
    since = now()
    return shown === before ? since : shown
  }
}

// ---- reading what is stored or typed

/** Year, month, day → `YYYY-MM-DD`, or '' when the calendar has no such day. */
function checkedDay(year: number, month: number, day: number) {
  const date = new Date(Date.UTC(year, month - 1, day))
  const real = year >= 1000 && date.getUTCMonth() === month - 1 && date.getUTCDate() === day
  return real ? dayText(date) : ''
}

const YEAR_FIRST = /^(\d{4})[-/.](\d{1,2})[-/.](\d{1,2})(?!\d)/
const DAY_FIRST = /(?:^|[\s,])(\d{1,2})[-/.](\d{1,2})[-/.](\d{4}|\d{2})(?![\d:])/
const CLOCK = /(?:^|[\sT,])(\d{1,2}):(\d{2})(?::(\d{2})(?:\.\d+)?)?(?!\d)/
const ZONED = /^\d{4}-\d{2}-\d{2}T[\d:.]+(?:Z|[+-]\d{2}:?\d{2})$/

function dayInText(text: string) {
  const yearFirst = YEAR_FIRST.exec(text)
  if (yearFirst) return checkedDay(+yearFirst[1]!, +yearFirst[2]!, +yearFirst[3]!)
  const dayFirst = DAY_FIRST.exec(text)
  if (!dayFirst) return ''
  const year = +dayFirst[3]!
  return checkedDay(year < 100 ? 2000 + year : year, +dayFirst[2]!, +dayFirst[1]!)
}

/** Of other years no day can be written, and a calendar that goes on for ever stops whoever counts its days. */
const isDated = (instant: Date) => instant.getTime() >= DATED[0] && instant.getTime() < DATED[1]
const DATED = [Date.UTC(1000, 0) - VIETNAM_MS, Date.UTC(10_000, 0) - VIETNAM_MS] as const

/** The instant of a stored date; a day without a time is its midnight in Vietnam. Undefined for what is no date. */
export function instantOf(value: StoredDate): Date | undefined {
  const date = readInstant(value)
  return date && isDated(date) ? date : undefined
}

function readInstant(value: StoredDate): Date | undefined {
  if (value == null || value === '') return undefined
  if (value instanceof Date) return value
  if (typeof value === 'number') {
    // Excel counts days from 30 December 1899, by the clock on the wall.
    if (Math.abs(value) < 200_000) return new Date(Math.round((value - 25_569) * 86_400) * 1000 - VIETNAM_MS)
    return new Date(Math.abs(value) < 1e11 ? value * 1000 : value)
  }
  if (typeof value === 'object') {
    if ('toDate' in value) return value.toDate()
    return 'seconds' in value ? new Date(value.seconds * 1000 + (value.nanoseconds ?? 0) / 1e6) : undefined
  }
  const text = value.trim()
  if (ZONED.test(text)) return new Date(text)
  const day = dayInText(text)
  if (!day) return undefined
  const [, hours = 0, minutes = 0, seconds = 0] = (CLOCK.exec(text) ?? []).map(Number)
  return new Date(Date.parse(day) + hours * HOUR + minutes * 60_000 + (seconds || 0) * 1000 - VIETNAM_MS)
}

/** A day that every month has, as the system writes it. */
const PLAIN = /^[1-9]\d{3}-(?:0[1-9]|1[0-2])-(?:0[1-9]|1\d|2[0-8])$/
/** Days that were read before: screens ask for the same ones thousands of times. */
const knownDays = new Set<unknown>()

/** The calendar day of a stored or typed date, `YYYY-MM-DD`; '' for what is none. */
export function dayOf(value: StoredDate): string {
  if (knownDays.has(value)) return value as string
  // Lists bring thousands of them; as an instant and back each takes ten times as long.
  const isPlain = typeof value === 'string' && PLAIN.test(value)
  const instant = isPlain ? undefined : instantOf(value)
  const day = isPlain ? value : instant ? dayText(local(instant)) : ''
  if (day === value && day && knownDays.size < 20_000) knownDays.add(day)
  return day
}

/** The time of day `HH:MM` of a stored time; '' for what is none. */
export function timeOf(value: StoredDate): string {
  const instant = instantOf(value)
  return instant ? timeNow(instant) : ''
}

/** Is this text a real day written `YYYY-MM-DD`? */
export const isDay = (text: unknown): text is string =>
  typeof text === 'string' &&
  text.length === 10 &&
  (PLAIN.test(text) || knownDays.has(text) || dayInText(text) === text)

// ---- showing

const dayFirst = (day: string) => day && `${day.slice(8)}/${day.slice(5, 7)}/${day.slice(0, 4)}`

/** `DD/MM/YYYY`; a month alone, which some older records have, as it stands; '' for no date. */
export const showDay = (value: StoredDate): string =>
  typeof value === 'string' && /^\d{4}-\d{2}$/.test(value) ? value : dayFirst(dayOf(value))

/** `DD/MM` for narrow columns and axes. */
export const showShortDay = (value: StoredDate) => dayFirst(dayOf(value)).slice(0, 5)

/** `DD/MM/YYYY HH:MM`; '' for no date. */
export function showDayTime(value: StoredDate): string {
  const day = dayOf(value)
  return day && `${dayFirst(day)} ${timeOf(value)}`
}

const WEEKDAYS = ['Chủ nhật', 'Thứ hai', 'Thứ ba', 'Thứ tư', 'Thứ năm', 'Thứ sáu', 'Thứ bảy']
const SHORT_WEEKDAYS = ['CN', 'T2', 'T3', 'T4', 'T5', 'T6', 'T7']
/** 0 is Sunday; -1 for no date. */
export const weekdayNumber = (value: StoredDate) => {
  const day = dayOf(value)
  return day ? new Date(day).getUTCDay() : -1
}
export const weekday = (value: StoredDate) => WEEKDAYS[weekdayNumber(value)] ?? ''
export const shortWeekday = (value: StoredDate) => SHORT_WEEKDAYS[weekdayNumber(value)] ?? ''

// ---- days

/** '' for what is no day, also beyond the calendar. */
export function addDays(day: string, days: number): string {
  const moved = day ? new Date(Date.parse(day) + days * DAY) : undefined
  return moved && isDated(moved) ? dayText(moved) : ''
}
/** Days from `from` to `to`; the same day gives 0. */
export const daysBetween = (from: string, to: string) => Math.round((Date.parse(to) - Date.parse(from)) / DAY)

/** All days from the first to the last, both included. */
export function daysFrom(first: string, last: string) {
  const days: string[] = []
  for (let day = first; day && day <= last; day = addDays(day, 1)) days.push(day)
  return days
}

/** Monday of the day's week. */
export const weekStart = (day: string) => addDays(day, -((weekdayNumber(day) + 6) % 7))

// ---- months

export const monthOf = (day: StoredDate) => dayOf(day).slice(0, 7)
export const lastDay = (month: string) => {
  const [year, number] = month.split('-').map(Number)
  return `${month.slice(0, 7)}-${pad(new Date(Date.UTC(year!, number!, 0)).getUTCDate())}`
}

/** Moves a day or a month by whole months, a part of one is dropped; the 31st becomes the last day of a shorter month. */
export function addMonths(dayOrMonth: string, months: number): string {
  if (!dayOrMonth) return ''
  const [year, month, day] = dayOrMonth.split('-').map(Number)
  const count = year! * 12 + month! - 1 + Math.trunc(months)
  const moved = `${pad(Math.floor(count / 12), 4)}-${pad((((count % 12) + 12) % 12) + 1)}`
  return day ? `${moved}-${pad(day > 28 ? Math.min(day, +lastDay(moved).slice(8)) : day)}` : moved
}

/** First and last day of a month. */
export const monthRange = (month: string) => ({ from: `${month.slice(0, 7)}-01`, to: lastDay(month) })

/** "Tháng 2/2026"; '' for no month. */
export const showMonth = (month: string) => (month ? `Tháng ${+month.slice(5, 7)}/${month.slice(0, 4)}` : '')

// ---- times of day

/** Minute of the day of `H:MM`, `HH:MM` or `HH:MM:SS`; null for what is no time. */
export function minutesOf(time: string | null | undefined): number | null {
  const [, hours, minutes] = /^\s*(\d{1,2}):(\d{2})(?::\d{2})?\s*$/.exec(time ?? '') ?? []
  return hours && +hours < 24 && +minutes! < 60 ? +hours * 60 + +minutes! : null
}

/** `HH:MM` of a minute count; counts past midnight go round. */
export function showMinutes(minutes: number): string {
  const minute = ((Math.round(minutes) % 1440) + 1440) % 1440
  return `${pad(Math.floor(minute / 60))}:${pad(minute % 60)}`
}

/** One running count of minutes over all days, so that shifts and dryings may pass midnight. */
export function absoluteMinutes(day: string, time: string): number | null {
  const minutes = minutesOf(time)
  return minutes === null || !isDay(day) ? null : Date.parse(day) / 60_000 + minutes
}
export const fromAbsoluteMinutes = (minutes: number) => ({
  day: addDays('1970-01-01', Math.floor(minutes / 1440)),
  time: showMinutes(minutes),
})

/** Shapes a time while it is typed: "0730" → "07:30", "7:3" → "07:3", "9" → "09". */
export function maskTime(typed: string): string {
  const [, before, after] = /^\D*(\d{1,2})\s*[:hH.]\s*(.*)$/.exec(typed) ?? []
  let digits = typed.replace(/\D/g, '')
  if (before) digits = before.padStart(2, '0') + after!.replace(/\D/g, '')
  else if (digits[0]! > '2') digits = `0${digits}`
  const hours = digits.slice(0, 2)
  let minutes = digits.slice(2, 4)
  if (minutes[0]! > '5') minutes = `0${minutes[0]}`
  if (+hours > 23) return hours[0]!
  return minutes || (before && !after) ? `${hours}:${minutes}` : hours
}

/** The finished time when the field is left: "7" → "07:00", "07:3" → "07:30"; '' for what is no time. */
export function completeTime(typed: string): string {
  const masked = maskTime(typed)
  if (!masked) return ''
  const [hours, minutes = ''] = masked.split(':')
  const time = `${hours!.padStart(2, '0')}:${minutes.padEnd(2, '0')}`
  return minutesOf(time) === null ? '' : time
}

/** The same with seconds: "060530" → "06:05:30". */
export function maskSeconds(typed: string): string {
  const [, time = '', seconds] = /^(\D*(?:[3-9]|\d{1,2})\D*\d{2})\D*(\d{1,2})/.exec(typed) ?? []
  if (!seconds) return maskTime(typed)
  return `${maskTime(time)}:${seconds[0]! > '5' ? `0${seconds[0]}` : seconds}`
}

/** "0605" → "06:05:00"; '' for what is no time. */
export function completeSeconds(typed: string): string {
  const masked = maskSeconds(typed)
  const time = completeTime(masked.slice(0, 5))
  return time && `${time}:${masked.slice(6).padEnd(2, '0')}`
}

// `Helpers`: dates, numbers, lists and elements as the modules of this page write them.
import { addDays, dayOf, instantOf, lastDay, monthOf, type StoredDate, thisMoment, weekStart } from '#utils/dates'
import { round } from '#utils/numbers'
import { settings } from '#utils/settings'

/**
 * `string & {}` lets any text through while editors still suggest the four names. `daysOf` treats
 * an unknown period as a day.
 */
type Period = 'day' | 'week' | 'month' | 'year' | (string & {})

const two = '2-digit' as const
const FORMATS: Record<string, Intl.DateTimeFormatOptions> = {
  date: { day: two, month: two, year: 'numeric' },
  time: { hour: two, minute: two },
  datetime: { day: two, month: two, year: 'numeric', hour: two, minute: two },
}

/** Numbers are milliseconds here. */
function read(date: StoredDate): Date | undefined {
  // Zero counts as no date too, so the first millisecond of 1970 cannot be shown.
  if (!date) return undefined
  const found = typeof date === 'number' ? new Date(date) : (instantOf(date) ?? new Date(String(date)))
  // An invalid date becomes undefined, so callers have a single case to test for.
  return Number.isNaN(+found) ? undefined : found
}

function formatDate(date: StoredDate, options: { format?: string; locale?: string } = {}): string {
  const { format = 'date', locale = settings.locale } = options
  const instant = read(date)
  if (!instant) return ''
  if (format === 'relative') return formatRelativeTime(instant)
  // `hasOwn` keeps a format such as "constructor" from finding an inherited member; unknown names
  // fall back to the plain date.
  const fields = Object.hasOwn(FORMATS, format) ? FORMATS[format] : FORMATS.date
  // The zone is fixed, whatever the device is set to: 20:00 UTC is shown as 03:00 of the next day.
  return new Intl.DateTimeFormat(locale, { ...fields, timeZone: 'Asia/Ho_Chi_Minh' }).format(instant)
}

function formatRelativeTime(date: StoredDate): string {
  const instant = read(date)
  if (!instant) return ''
  // A time still to come gives negative minutes and therefore also reads "Vừa xong".
  const minutes = Math.floor((+thisMoment() - +instant) / 60_000)
  const hours = Math.floor(minutes / 60)
  if (minutes < 1) return 'Vừa xong'
  if (minutes < 60) return `${minutes} phút trước`
  if (hours < 24) return `${hours} giờ trước`
  // 167 hours are still "6 ngày trước"; from 168 on the date itself is shown.
  return hours < 7 * 24 ? `${Math.floor(hours / 24)} ngày trước` : formatDate(instant)
}

/**
 * Both days belong to the period. For 2026-02-10, a Tuesday, the week is 2026-02-09 to 2026-02-15
 * and the year 2026-01-01 to 2026-12-31.
 */
function daysOf(date: StoredDate, period: Period): [first: string, last: string] {
  const day = dayOf(read(date))
  if (period === 'week') return [weekStart(day), addDays(weekStart(day), 6)]
  if (period === 'month') return [`${monthOf(day)}-01`, lastDay(monthOf(day))]
  return period === 'year' ? [`${day.slice(0, 4)}-01-01`, `${day.slice(0, 4)}-12-31`] : [day, day]
}
/**
 * An unreadable day gives an invalid `Date` instead of null, so `getStartOf` and `getEndOf` return
 * a `Date` either way.
 */
const midnight = (day: string) => instantOf(day) ?? new Date(NaN)

/** Weeks begin on Monday. */
const getStartOf = (date: StoredDate, period: Period = 'day') => midnight(daysOf(date, period)[0])
/**
 * The last millisecond of the period: midnight after its last day, less one. The next day comes
 * from the calendar, not from adding hours.
 */
const getEndOf = (date: StoredDate, period: Period = 'day') =>
  new Date(+midnight(addDays(daysOf(date, period)[1], 1)) - 1)

function formatNumber(value: unknown, { decimals = 0, locale = settings.locale as string } = {}) {
  // `Number(null)` would be 0 by itself, but undefined would not; both go the way of unreadable
  // text and show "0".
  const number = value == null ? NaN : Number(value)
  if (Number.isNaN(number)) return '0'
  const digits = { minimumFractionDigits: decimals, maximumFractionDigits: decimals }
  // `|| 0` turns a negative zero into a plain one, so that -0.4 without decimals does not appear
  // as "-0". Infinite values skip the rounding.
  return new Intl.NumberFormat(locale, digits).format(Number.isFinite(number) ? round(number, decimals) || 0 : number)
}

/** Vietnamese letters lose their marks; letters of other languages that have some go. */
const slugify = (text: string) =>
  (text || '')
    .toLowerCase()
    .normalize('NFC')
    .replace(
      /[àáảãạăằắẳẵặâầấẩẫậèéẻẽẹêềếểễệìíỉĩịòóỏõọôồốổỗộơờớởỡợùúủũụưừứửữựỳýỷỹỵ]/g,
      (letter) => letter.normalize('NFD')[0]!,
    )
    .replace(/đ/g, 'd')
    .replace(/[^a-z0-9\s-]/g, '')
    .replace(/[\s-]+/g, '-')
    .replace(/^-|-$/g, '')

function compare(one: any, other: any): number {
  // A missing value counts as greater than a present one, and two missing ones are equal.
  if (one == null || other == null) return Number(one == null) - Number(other == null)
  // One text is enough to compare both as lower-case text, so "10" stands before 9.
  const texts = typeof one === 'string' || typeof other === 'string'
  const [a, b] = texts ? [String(one).toLowerCase(), String(other).toLowerCase()] : [one, other]
  return a < b ? -1 : a > b ? 1 : 0
}

/** By code, not by the alphabet; what has no value stands last, in descending order first. */
function sortBy<Row>(list: readonly Row[], key: keyof Row, order = 'asc'): Row[] {
  // Any `order` other than "asc" means descending.
  const way = order === 'asc' ? 1 : -1
  // Sorts a copy, so the caller's list keeps its order. Equal rows stay in their given order both
  // ways.
  return Array.isArray(list) ? [...list].sort((one: Row, other: Row) => way * compare(one?.[key], other?.[key])) : []
}

/** The first of each. */
function unique<Row>(list: readonly Row[], key?: keyof Row): Row[] {
  if (!Array.isArray(list)) return []
  const seen = new Set<unknown>()
  return list.filter((row: Row) => {
    const value = key === undefined ? row : row?.[key]
    // `add` returns the set, which is truthy, so a new value is noted and kept in one step. Rows
    // without the key share undefined, and only the first of them stays.
    return !seen.has(value) && seen.add(value)
  })
}

/**
 * `above` holds only the objects on the way down to this one. An object used twice side by side is
 * thus copied twice, and only a real circle throws.
 */
function deepClone<Value>(value: Value, above: readonly unknown[] = []): Value {
  if (!value || typeof value !== 'object') return value
  if (value instanceof Date) return new Date(value) as Value
  if (above.includes(value)) throw new TypeError('The value contains itself')
  const clone = (one: unknown) => deepClone(one, [...above, value])
  if (Array.isArray(value)) return value.map(clone) as Value
  // Copies own enumerable text keys alone: an instance of a class loses its prototype, and a `Map`
  // becomes an empty object.
  return Object.fromEntries(Object.entries(value).map(([key, one]) => [key, clone(one)])) as Value
}

type Child = string | Element
function createElement(tag: string, attributes: Record<string, unknown> = {}, children?: Child | readonly Child[]) {
  const element = document.createElement(tag)
  for (const [key, value] of Object.entries(attributes ?? {})) {
    if (key === 'className') element.className = String(value)
    else if (key === 'style' && value && typeof value === 'object') Object.assign(element.style, value)
    else if (key.startsWith('on') && typeof value === 'function')
      element.addEventListener(key.slice(2).toLowerCase(), value as EventListener)
    else element.setAttribute(key, String(value))
  }
  const isChild = (child: unknown): child is Child =>
    (typeof child === 'string' && child !== '') || child instanceof Element
  // Accepts one child or a list. Null, empty text and numbers are dropped, so a count must be
  // passed as text; strings become text nodes, never markup.
  const list: readonly unknown[] = Array.isArray(children) ? children : [children]
  element.append(...list.filter(isChild))
  return element
}

type Work<This, Args extends unknown[]> = (this: This, ...args: Args) => unknown

/** Runs once nobody has called for `wait` ms, with the last arguments. */
function debounce<This, Args extends unknown[]>(work: Work<This, Args>, wait: number) {
  let timer: ReturnType<typeof setTimeout> | undefined
  return function (this: This, ...args: Args) {
    clearTimeout(timer)
    timer = setTimeout(() => void work.apply(this, args), wait)
  }
}

/** Runs at once, then at most once per interval; the last call within one runs at its end. */
function throttle<This, Args extends unknown[]>(work: Work<This, Args>, interval: number) {
  // With an interval of 60 s, calls at 0, 10 and 50 s run at 0 and at 60, the latter with the
  // arguments from 50. A call at 70 then waits until 120.
  let waiting: (() => unknown) | undefined
  let resting = false
  const rest = () => {
    resting = true
    setTimeout(() => {
      const next = waiting
      waiting = undefined
      resting = false
      if (!next) return
      // The delayed run opens a new interval of its own, or a call right after it would run at
      // once. Resting first also keeps the order intact if the work throws.
      rest()
      next()
    }, interval)
  }
  return function (this: This, ...args: Args) {
    const run = () => work.apply(this, args)
    if (resting) waiting = run
    else {
      rest()
      run()
    }
  }
}

export const Helpers = {
  formatDate,
  formatRelativeTime,
  getStartOf,
  getEndOf,
  formatNumber,
  slugify,
  sortBy,
  unique,
  deepClone,
  createElement,
  debounce,
  throttle,
}

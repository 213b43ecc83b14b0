// How long a record is kept: its last day from a typed period, and where it stands today.
import type { IsoRecord } from '#records/iso-records'
import { isDay, today } from '#utils/dates'
import { readAmount } from '#utils/numbers'
import { rightNow } from '#utils/server/server-clock'
import { unaccented } from '#utils/text'

/** No letter before the number: "1O5 năm" is not five years. */
const PERIOD = /(?<![\p{L}\d.,])(\d+(?:[.,]\d+)?)\s*(năm|nam|year|y|tháng|thang|month|mon|m|ngày|ngay|day|d)/u
const YEARS = ['năm', 'nam', 'year', 'y']
const DAYS = ['ngày', 'ngay', 'day', 'd']

const isForever = (text: unknown) => /vinh vien|khong thoi han/.test(unaccented(text))

/** "5 năm", "90 ngày", "12m" from this day on; '' for no period and for "vĩnh viễn", undefined for a text that says neither. */
export function expiryOf(text: string, from = today()): string | undefined {
  const typed = text.normalize('NFC').trim().toLowerCase()
  if (!typed || isForever(typed)) return ''
  const found = PERIOD.exec(typed)
  if (!found) return undefined
  const count = Math.round(readAmount(found[1])!)
  const unit = found[2]!
  const [year, month, day] = from.split('-').map(Number) as [number, number, number]
  // A day that its month does not have rolls over into the next one: 31 January and a month is 3 March.
  const end = YEARS.includes(unit)
    ? new Date(Date.UTC(year + count, month - 1, day))
    : DAYS.includes(unit)
      ? new Date(Date.UTC(year, month - 1, day + count))
      : new Date(Date.UTC(year, month - 1 + count, day))
  return end.getUTCFullYear() <= 9999 ? end.toISOString().slice(0, 10) : undefined // false for no date at all, too
}

export type RecordStatus = 'active' | 'warn' | 'expired' | 'pending_disposal' | 'disposed'
const WARN_DAYS = 30

/** Thousands of records end on a few hundred days. */
const ends = new Map<string, number>()
function endOf(day: string) {
  let end = ends.get(day)
  if (end === undefined) ends.set(day, (end = Date.parse(day)))
  return end
}

/** Until when a record is kept; '' for one that is kept forever, whatever day stands in it, and for one that says nothing. */
export const keptUntil = ({ expiryDate, retentionPeriod }: Partial<IsoRecord>) =>
  isForever(retentionPeriod) ? '' : (expiryDate ?? '')

/** Nobody has said how long it is kept, so nobody will be reminded. */
export const isUndeclared = ({ expiryDate, retentionPeriod }: Partial<IsoRecord>) =>
  !isDay(expiryDate) && !isForever(retentionPeriod)

/** `warn` and `expired` are never stored: they follow from the last day. */
export function recordStatus(record: Partial<IsoRecord>, now = rightNow()): RecordStatus {
  const { status } = record
  if (status === 'disposed' || status === 'pending_disposal') return status
  const left = (endOf(keptUntil(record)) - now) / 86_400_000
  if (left < 0) return 'expired'
  return left <= WARN_DAYS ? 'warn' : 'active'
}

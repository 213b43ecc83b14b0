// How often the records of an annex are made: its periods, when their records are due, and which are missing.
import type { Annex, CycleKey, IsoDocument } from '#records/iso-documents'
import type { IsoRecord } from '#records/iso-records'
import {
  addDays,
  dayOf,
  daysBetween,
  isDay,
  lastDay,
  showDay,
  showMonth,
  today,
  weekStart,
  type StoredDate,
} from '#utils/dates'

/** `grace`: days after the end of a period in which its record may still come. */
export const RECORD_CYCLES: Record<CycleKey, { label: string; short: string; grace: number }> = {
  daily: { label: 'Hằng ngày', short: 'ngày', grace: 1 },
  weekly: { label: 'Hằng tuần', short: 'tuần', grace: 3 },
  monthly: { label: 'Hằng tháng', short: 'tháng', grace: 5 },
  quarterly: { label: 'Hằng quý', short: 'quý', grace: 10 },
  biannual: { label: '6 tháng', short: '6 tháng', grace: 15 },
  yearly: { label: 'Hằng năm', short: 'năm', grace: 30 },
}
export const isCycle = (cycle: unknown): cycle is CycleKey =>
  typeof cycle === 'string' && Object.hasOwn(RECORD_CYCLES, cycle)

const pad = (n: number) => String(n).padStart(2, '0')
const months: Partial<Record<CycleKey, number>> = { monthly: 1, quarterly: 3, biannual: 6, yearly: 12 }

/** The first day of the period that holds this day. */
function periodStart(cycle: CycleKey, day: string) {
  if (cycle === 'daily') return day
  if (cycle === 'weekly') return weekStart(day)
  const month = +day.slice(5, 7) - 1
  return `${day.slice(0, 5)}${pad(month - (month % months[cycle]!) + 1)}-01`
}

/** `2026-09-20`, `2026-W38`, `2026-09`, `2026-Q3`, `2026-H2`, `2026`; without a date that of today. */
export function rcPeriodKey(cycle: string | undefined, date?: StoredDate): string {
  if (!isCycle(cycle)) return ''
  const day = dayOf(date) || today()
  const year = day.slice(0, 4)
  const month = +day.slice(5, 7)
  switch (cycle) {
    case 'daily':
      return day
    case 'weekly': {
      // A week belongs to the year of its Thursday.
      const thursday = addDays(weekStart(day), 3)
      const first = `${thursday.slice(0, 4)}-01-01`
      return `${thursday.slice(0, 4)}-W${pad(Math.floor(daysBetween(first, thursday) / 7) + 1)}`
    }
    case 'monthly':
      return day.slice(0, 7)
    case 'quarterly':
      return `${year}-Q${Math.ceil(month / 3)}`
    case 'biannual':
      return `${year}-H${month > 6 ? 2 : 1}`
    case 'yearly':
      return year
  }
}

const forms: Record<CycleKey, RegExp> = {
  daily: /^(\d{4})-(\d\d)-\d\d$/,
  weekly: /^(\d{4})-W(\d\d)$/,
  monthly: /^(\d{4})-(0[1-9]|1[0-2])$/,
  quarterly: /^(\d{4})-Q([1-4])$/,
  biannual: /^(\d{4})-H([12])$/,
  yearly: /^(\d{4})$/,
}
function periodIn(cycle: CycleKey, key: string) {
  const found = forms[cycle].exec(key)
  return found && { year: found[1]!, n: +(found[2] ?? 1) }
}

/** The last day of a period; '' for a key that is not one of the cycle. */
export function rcPeriodEnd(cycle: string | undefined, key: string): string {
  const period = isCycle(cycle) && periodIn(cycle, key)
  if (!period) return ''
  const { year, n } = period
  if (cycle === 'daily') return isDay(key) ? key : ''
  if (cycle === 'weekly') return addDays(weekStart(`${year}-01-04`), (n - 1) * 7 + 6)
  return lastDay(`${year}-${pad(n * months[cycle as CycleKey]!)}`)
}

export function rcDueDate(cycle: string | undefined, key: string, grace?: unknown): string {
  const end = rcPeriodEnd(cycle, key)
  const days = grace === undefined || grace === null ? RECORD_CYCLES[cycle as CycleKey]?.grace : Number(grace) || 0
  return end && addDays(end, Math.trunc(days ?? 0))
}

export function rcPeriodLabel(cycle: string | undefined, key: string): string {
  if (cycle === 'yearly') return `Năm ${key}`
  const period = isCycle(cycle) && periodIn(cycle, key)
  if (!period) return key
  const { year, n } = period
  if (cycle === 'daily') return showDay(key) || key
  if (cycle === 'weekly') return `Tuần ${n}/${year}`
  if (cycle === 'monthly') return showMonth(key)
  return cycle === 'quarterly' ? `Quý ${n}/${year}` : `6 tháng ${n === 1 ? 'đầu' : 'cuối'} ${year}`
}

/** The last n periods up to now, oldest first. */
export function rcRecentPeriods(cycle: string | undefined, n: number, day = today()): string[] {
  const keys: string[] = []
  if (isCycle(cycle))
    for (; keys.length < n; day = addDays(periodStart(cycle, day), -1)) keys.unshift(rcPeriodKey(cycle, day))
  return keys
}

/** Records are made within their period, so one without a stored period is placed by its date. */
const rcRecordPeriod = (record: Partial<IsoRecord>, cycle: string | undefined) =>
  record.period || rcPeriodKey(cycle, record.filledAt || record.createdAt || record.recordDate)

/** Neither a day of this period nor one on which its record may still be made. */
export function isOutside({ recordCycle: cycle, recordGraceDays }: Annex, period: string, day: string) {
  const due = rcDueDate(cycle, period, cycle === 'daily' ? 0 : recordGraceDays)
  return !!due && !!day && (day > due || rcPeriodKey(cycle, day) < period)
}

/** From when its records are asked for: a document keeps its first day when it is revised. */
export const recordsSince = ({ mergedFromRevision, createdAt, effectiveDate = '' }: Partial<IsoDocument> = {}) =>
  mergedFromRevision ? dayOf(createdAt) : effectiveDate

/** The last periods of an annex for a choice, newest first; proposed is the oldest since then without a record, else this one. */
export function periodChoice(annex: Annex | undefined, records: readonly IsoRecord[], day = today(), since = '') {
  const cycle = annex?.recordCycle
  const made = new Set(
    records
      .filter(({ attachmentId, status }) => attachmentId === annex?.id && status !== 'disposed')
      .map((record) => rcRecordPeriod(record, cycle)),
  )
  const keys = rcRecentPeriods(cycle, 6, day)
  return {
    choices: [...keys].reverse().map((value) => ({
      value,
      label: `${rcPeriodLabel(cycle, value)}${made.has(value) ? ' — đã có hồ sơ' : ''}`,
    })),
    proposed: keys.find((key) => !made.has(key) && rcPeriodEnd(cycle, key) >= since) ?? keys.at(-1) ?? '',
  }
}

export interface CycleRow {
  doc: IsoDocument
  att: Annex
  cycle: CycleKey
  key: string
  label: string
  due: string
  records: IsoRecord[]
  /** No record, and its day has passed. */
  tre: boolean
  /** No record yet, and there is still time. */
  chuaToiHan: boolean
}

function add(groups: Map<string, IsoRecord[]>, key: string, record: IsoRecord) {
  const group = groups.get(key)
  if (group) group.push(record)
  else groups.set(key, [record])
}

/** Each recent period of each annex in force whose records have a cycle. */
export function cycleRows(
  docs: readonly IsoDocument[],
  all: readonly IsoRecord[],
  periods = 6,
  day = today(),
): CycleRow[] {
  const made = new Map<string, IsoRecord[]>()
  for (const record of all) {
    if (!record.attachmentId || record.status === 'disposed') continue
    add(made, record.attachmentId, record)
  }
  // Hundreds of annexes have the same few cycles.
  const recent = new Map<string, { key: string; label: string; due: string }[]>()
  const recentOf = (cycle: CycleKey, grace: Annex['recordGraceDays']) => {
    const name = `${cycle} ${grace}`
    let known = recent.get(name)
    if (!known) {
      known = rcRecentPeriods(cycle, periods, day).map((key) => ({
        key,
        label: rcPeriodLabel(cycle, key),
        due: rcDueDate(cycle, key, grace),
      }))
      recent.set(name, known)
    }
    return known
  }
  const rows: CycleRow[] = []
  for (const doc of docs) {
    if (doc.status !== 'active') continue
    for (const att of doc.attachments ?? []) {
      const cycle = att.recordCycle
      if (!isCycle(cycle) || att.externalApp) continue // those records are made, and counted, in the other application
      const byPeriod = new Map<string, IsoRecord[]>()
      for (const record of made.get(att.id) ?? []) add(byPeriod, rcRecordPeriod(record, cycle), record)
      for (const { key, label, due } of recentOf(cycle, att.recordGraceDays)) {
        const records = byPeriod.get(key) ?? []
        if (!records.length && rcPeriodEnd(cycle, key) < recordsSince(doc)) continue
        const missing = !records.length && !!due
        rows.push({
          doc,
          att,
          cycle,
          key,
          label,
          due,
          records,
          tre: missing && due < day,
          chuaToiHan: missing && due >= day,
        })
      }
    }
  }
  return rows
}

// Rules of the personnel records: who belongs to the laboratory, how a new colleague's supervision stands, what passes.
import { mergedMembers } from '#utils/merged-members'
import type { LabProfile } from '#records/laboratory-people'
import type { Personnel } from '#records/personnel'
import { addDays, isDay } from '#utils/dates'

type Person = Personnel & { id: string; departmentName?: string }

/** The laboratory's people, by their department; everybody when none is known by it. */
export function laboratoryPeople<One extends Person>(people: readonly One[]): readonly One[] {
  const isNamed = ({ department = '', departmentName = '' }: One) =>
    /^(QLCL|qlcl)$/.test(department) ||
    departmentName.includes('QLCL') ||
    departmentName.normalize('NFC').toLowerCase().includes('chất lượng')
  // Not every record has the department's name.
  const departments = new Set(people.filter(isNamed).map(({ department }) => department))
  departments.delete(undefined)
  departments.delete('')
  const found = people.filter((one) => isNamed(one) || departments.has(one.department))
  return found.length ? found : people
}

const DAY = 24 * 3_600_000
/** A new colleague is trained first, then works under supervision. */
const TRAINING_DAYS = 60
const SUPERVISION_DAYS = 365
/** The end is announced so many days before. */
const SUPERVISION_ENDS_SOON = 30

export type Phase = 'none' | 'training' | 'supervised' | 'official'
export interface Supervision {
  phase: Phase
  daysElapsed: number | null
  /** Negative after the end. */
  daysRemaining: number | null
  totalDays: number | null
  /** Percent. */
  progress: number
  from: string
  until: string
}

export function getSupervisionStatus(
  profile: Partial<Pick<LabProfile, 'supervisedFrom' | 'supervisedUntil'>> | null | undefined,
  now = Date.now(),
): Supervision {
  const { supervisedFrom: from, supervisedUntil } = profile ?? {}
  if (!isDay(from))
    return { phase: 'none', daysElapsed: null, daysRemaining: null, totalDays: null, progress: 0, from: '', until: '' }
  const until = isDay(supervisedUntil) ? supervisedUntil : addDays(from, SUPERVISION_DAYS)
  const days = (ms: number) => ms / DAY
  const midnight = (day: string) => days(Date.parse(`${day}T00:00+07:00`))
  const total = midnight(until) - midnight(from)
  const elapsed = days(now) - midnight(from)
  const remaining = midnight(until) - days(now)
  return {
    phase: elapsed < TRAINING_DAYS ? 'training' : remaining > 0 ? 'supervised' : 'official',
    daysElapsed: Math.floor(elapsed),
    daysRemaining: Math.ceil(remaining),
    totalDays: Math.ceil(total),
    progress: total > 0 ? Math.min(100, Math.max(0, (elapsed / total) * 100)) : 100,
    from,
    until,
  }
}

export function checkAccuracyTestCompliance(profile: Partial<Pick<LabProfile, 'accuracyTestRecords'>> | undefined) {
  const rows = profile?.accuracyTestRecords ?? []
  const passed = rows.filter(({ dat }) => dat === true).length
  return {
    total: rows.length,
    passed,
    failed: rows.length - passed,
    hasAny: rows.length > 0,
    hasPassed: passed > 0,
  }
}

/** Of the profiles with a supervision: those that end soon, and active people without a passed accuracy test. */
export function supervisionAlerts<One extends Partial<LabProfile>>(profiles: readonly One[], now = Date.now()) {
  const supervised = profiles.filter(({ supervisedFrom }) => supervisedFrom)
  return {
    ending: supervised.filter((one) => {
      const { phase, daysRemaining } = getSupervisionStatus(one, now)
      return phase === 'supervised' && daysRemaining! > 0 && daysRemaining! <= SUPERVISION_ENDS_SOON
    }),
    unproven: supervised.filter((one) => one.status === 'active' && !checkAccuracyTestCompliance(one).hasPassed),
  }
}

// ---- the profile's tables

type Row = object
const isEmpty = (value: unknown) => value === '' || value == null
/** Rows in which something stands. */
export const filledRows = <One extends Row>(rows: readonly One[]) =>
  rows.filter((row) => Object.values(row).some((value) => !isEmpty(value)))

const textOf = (row: Row) => JSON.stringify(Object.entries(row).sort(([a], [b]) => (a < b ? -1 : 1)))

/** Is it the same row with some fields changed? */
function isLike(row: Row, other: Row) {
  const fields = Object.entries(row).filter(([, value]) => !isEmpty(value))
  const same = fields.filter(([field, value]) => (other as Record<string, unknown>)[field] === value)
  return same.length > 0 && same.length * 2 >= fields.length
}

/** What became of each row, undefined for those that are gone, and the new ones. */
function followed<One extends Row>(before: readonly One[], after: readonly One[]) {
  const added = [...after]
  const take = (fits: (row: One) => boolean) => {
    const at = added.findIndex(fits)
    return at < 0 ? undefined : added.splice(at, 1)[0]
  }
  const unchanged = before.map((row) => take((one) => textOf(one) === textOf(row)))
  return { rows: before.map((row, at) => unchanged[at] ?? take((one) => isLike(row, one))), added }
}

/** The rows as they were edited, with what others added, changed and removed since `before`. */
export function mergedRows<One extends Row>(
  before: readonly One[],
  edited: readonly One[],
  stored: readonly One[],
): One[] {
  // Nobody added or removed one: each row has its place.
  const texts = before.map(textOf)
  const isMoved = (row: Row, at: number) => texts[at] !== textOf(row) && texts.includes(textOf(row))
  const keepsPlaces = (rows: readonly One[]) => rows.length === before.length && !rows.some(isMoved)
  if (keepsPlaces(edited) && keepsPlaces(stored))
    return stored.map((row, at) => mergedMembers(before[at]!, edited[at]!, row))
  const [mine, theirs] = [followed(before, edited), followed(before, stored)]
  const isChanged = (row: One | undefined, at: number) => !!row && textOf(row) !== textOf(before[at]!)
  const kept = edited.flatMap((row) => {
    const at = mine.rows.indexOf(row)
    const there = theirs.rows[at]
    if (there) return [mergedMembers(before[at]!, row, there)]
    return at < 0 || isChanged(row, at) ? [row] : []
  })
  // What was removed here, but changed elsewhere, stays.
  const changed = theirs.rows.filter((row, at): row is One => !mine.rows[at] && isChanged(row, at))
  return [...kept, ...changed, ...theirs.added]
}

// Rules of the personnel records: who belongs to the laboratory, how a new colleague's supervision stands, what passes.
import type { LabProfile } from '#records/laboratory-people'
import type { Personnel } from '#records/personnel'
import { addDays, isDay } from '#utils/dates'
import { rightNow } from '#utils/server/server-clock'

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
  now = rightNow(),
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
export function supervisionAlerts<One extends Partial<LabProfile>>(profiles: readonly One[], now = rightNow()) {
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

const isEmpty = (value: unknown) => value === '' || value == null
/** Rows in which something stands. */
export const filledRows = <One extends object>(rows: readonly One[]) =>
  rows.filter((row) => Object.values(row).some((value) => !isEmpty(value)))

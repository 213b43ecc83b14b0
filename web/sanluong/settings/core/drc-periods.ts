// DRC factors as chains of periods, one for each team and latex kind, that never overlap.
import type { DrcFactor } from '#records/coefficients'
import { addDays } from '#utils/dates'

export type FactorKind = DrcFactor['loai_mu']
export const FACTOR_KINDS = ['chen', 'dong', 'day'] as const satisfies FactorKind[]
export type StoredFactor = DrcFactor & { id: string }

const isOn = ({ active }: DrcFactor) => active !== false && active !== 0
const since = ({ ngay_hieuluc }: DrcFactor) => ngay_hieuluc || ''

/** The factor that a team has on this day or will have; without one of its own that of all teams. */
export function shownFactors(all: readonly StoredFactor[], day: string) {
  const newest = new Map<string, StoredFactor>()
  for (const factor of all) {
    if (!isOn(factor) || (factor.ngay_hethieuluc && factor.ngay_hethieuluc < day)) continue
    const key = `${factor.loai_mu}|${factor.idphongban || ''}`
    const known = newest.get(key)
    if (!known || since(factor) > since(known)) newest.set(key, factor)
  }
  return (kind: FactorKind, team: string) => newest.get(`${kind}|${team}`) ?? newest.get(`${kind}|`)
}

export interface FactorChange {
  team: string
  kind: FactorKind
  /** Percent. */
  value: number
}

/** `until`: its last day, where a later factor is planned already. */
type Planned = FactorChange & { until: string | null }
export interface FactorPlan {
  /** Periods that begin on the very day get the new value. */
  edits: (Planned & { id: string })[]
  /** Periods that end on the day before. */
  closes: string[]
  adds: Planned[]
}

/** What has to be written for factors that hold from this day on. */
export function planFactors(all: readonly StoredFactor[], changes: readonly FactorChange[], from: string): FactorPlan {
  const plan: FactorPlan = { edits: [], closes: [], adds: [] }
  for (const change of changes) {
    const own = all.filter((one) => isOn(one) && one.loai_mu === change.kind && one.idphongban === change.team)
    const [next] = own
      .map(since)
      .filter((day) => day > from)
      .sort()
    const planned = { ...change, until: next ? closingDayOf(next) : null }
    for (const period of own)
      if (since(period) < from && (!period.ngay_hethieuluc || period.ngay_hethieuluc >= from))
        plan.closes.push(period.id)
    const same = own.filter((period) => since(period) === from)
    for (const { id } of same) plan.edits.push({ id, ...planned })
    if (!same.length) plan.adds.push(planned)
  }
  return plan
}

/** The factor that ended when this one began: it holds again where this one is switched off. */
export const factorBefore = (all: readonly StoredFactor[], gone: StoredFactor) =>
  all.find(
    (one) =>
      isOn(one) &&
      one.loai_mu === gone.loai_mu &&
      (one.idphongban || '') === (gone.idphongban || '') &&
      !!gone.ngay_hieuluc &&
      one.ngay_hethieuluc === closingDayOf(gone.ngay_hieuluc),
  )

/** A new period closes the one before it on the day before. */
export const closingDayOf = (from: string) => addDays(from, -1)

export type FactorState = 'off' | 'planned' | 'valid' | 'closed'
export function factorState(factor: DrcFactor, day: string): FactorState {
  if (!isOn(factor)) return 'off'
  if (since(factor) > day) return 'planned'
  return !factor.ngay_hethieuluc || factor.ngay_hethieuluc >= day ? 'valid' : 'closed'
}

// Which version of the quantity table covers a lot. A version holds from a production number of its year on, or from a
// production day; the latest one that covers the lot is in force.
import type { SvrFlag } from '#records/laboratory-samples'
import type { QtyRule } from '#records/laboratory-plan'
import { dayOf, daysBetween } from '#utils/dates'

/** For questions about today: every numbered version of the year has begun. */
export const ANY_NUMBER = Number.MAX_SAFE_INTEGER

/** "12A" is 12; what does not begin with digits is 0. */
export const productionNumber = (batchNM: unknown) => Number.parseInt(String(batchNM ?? ''), 10) || 0

export interface RuledLot {
  /** Production day; '' when it is not known. */
  day: string
  number: number
}

export function quantityRuleApplies(
  { fromBatchNM, fromDate }: Pick<QtyRule, 'fromBatchNM' | 'fromDate'>,
  { day, number }: RuledLot,
) {
  const from = Math.trunc(Number(fromBatchNM)) || 0
  if (!day) return false
  if (from <= 0) return day >= fromDate
  const [year, first] = [day.slice(0, 4), fromDate.slice(0, 4)]
  return year > first || (year === first && number >= from)
}

const keyOf = (factory = '', grade = '', source = '', indicator = '') => [factory, grade, source, indicator].join('|')

/** Withdrawn at once. One that held for longer has been worked by: its lots keep what it asked for. */
const isSlip = ({ createdAt, archivedAt }: QtyRule) =>
  !!archivedAt && daysBetween(dayOf(createdAt), dayOf(archivedAt)) <= 1

export class RuleBook {
  private readonly versions = new Map<string, QtyRule[]>()
  private readonly slips = new Map<string, QtyRule[]>()

  constructor(rules: Iterable<QtyRule>) {
    for (const rule of rules) {
      if (rule.archivedAt && !isSlip(rule)) continue
      const list = rule.archivedAt ? this.slips : this.versions
      const key = keyOf(rule.factory, rule.grade, rule.materialSource, rule.indicator)
      list.set(key, [...(list.get(key) ?? []), rule])
    }
    const order = ({ fromDate, createdAt }: QtyRule) => `${fromDate}|${createdAt}`
    for (const list of this.versions.values()) list.sort((one, other) => (order(one) < order(other) ? -1 : 1))
  }

  /** Live versions of a combination, the oldest first. */
  of(factory = '', grade = '', source = '', indicator: SvrFlag | '' = ''): readonly QtyRule[] {
    return this.versions.get(keyOf(factory, grade, source, indicator)) ?? []
  }

  inForce(
    factory: string | undefined,
    grade: string | undefined,
    source: string | undefined,
    indicator: SvrFlag,
    lot: RuledLot,
  ): QtyRule | undefined {
    return [...this.of(factory, grade, source, indicator)].reverse().find((rule) => quantityRuleApplies(rule, lot))
  }
  /** Did only a slip ask this lot for so many samples? Devices may have noted them on it before it was withdrawn. */
  isBySlip(
    factory: string | undefined,
    grade: string | undefined,
    source: string | undefined,
    indicator: SvrFlag,
    lot: RuledLot & { qty: number },
  ): boolean {
    const slips = this.slips.get(keyOf(factory, grade, source, indicator))
    return !!slips?.some((rule) => Number(rule.qty) === lot.qty && quantityRuleApplies(rule, lot))
  }
}

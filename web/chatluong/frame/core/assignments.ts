// Who may do what in the laboratory: the assignments that hold on a day, as one.
import type { LabAssignment, LabLevel, LabPermission } from '#records/laboratory'

const ranks: Record<string, number> = { chinh: 4, true: 4, R: 3, C: 2, G: 1 }
const rank = (level: LabLevel | undefined) => ranks[String(level)] ?? 0

type Levels = Record<string, LabLevel>

/** The higher level of each indicator or job; of equal ones the first. */
function highest(maps: (Levels | undefined)[]) {
  const merged: Levels = {}
  for (const map of maps)
    for (const [key, level] of Object.entries(map ?? {}))
      if (!Object.hasOwn(merged, key) || rank(level) > rank(merged[key])) merged[key] = level
  return merged
}

function everyRight(assignments: LabAssignment[]) {
  const merged: NonNullable<LabAssignment['permissions']> = {}
  for (const { permissions = {} } of assignments)
    for (const [name, given] of Object.entries(permissions)) merged[name as LabPermission] ||= given === true
  return merged
}

/** An assignment made of several; `_gop` has their ids. */
export interface MergedAssignment extends LabAssignment {
  _gop?: string[]
}

export const holdsOn = (day: string, { deleted, validFrom, validTo }: LabAssignment) =>
  !deleted && (!validFrom || validFrom <= day) && (!validTo || validTo >= day)

/** The assignment that holds on this day among those that pass the test; several become one. */
export function assignmentOn(
  day: string,
  list: readonly LabAssignment[],
  test: (assignment: LabAssignment) => boolean,
): MergedAssignment | undefined {
  const live = list.filter((one) => one && holdsOn(day, one) && test(one))
  if (live.length < 2) return live[0]
  const from = live.map(({ validFrom }) => validFrom || '').sort()
  const to = live.map(({ validTo }) => validTo || '').sort()
  return {
    ...live[0]!,
    svrIndicators: highest(live.map((one) => one.svrIndicators)),
    latexIndicators: highest(live.map((one) => one.latexIndicators)),
    congViec: highest(live.map((one) => one.congViec)),
    permissions: everyRight(live),
    validFrom: from[0] || null,
    validTo: to[0] ? to.at(-1)! : null,
    _gop: live.map(({ id }) => id),
  }
}

const behind: Record<string, readonly string[]> = {
  NH3_PH: ['NH3', 'PH', 'pH'],
  VISCOSITY: ['Viscosity'],
  DONHOT: ['Viscosity'],
}

const joined = new Set(Object.values(behind).flat())

/** Does it give any level for the indicator, as the tabs of the test sheets name it? */
export function isAssigned(one: LabAssignment | undefined, kind: 'svr' | 'latex', tab: string) {
  const given = kind === 'svr' ? one?.svrIndicators : one?.latexIndicators
  return (behind[tab] ?? [tab]).some((key) => !!given?.[key])
}

/** Rights that a user name does not bring: two people may have the same. */
const byAccount: readonly string[] = ['canApprove', 'canManageHR', 'canDelete'] satisfies LabPermission[]

/** What an assignment allows, in the words that pages and access rules ask with. `named`: it names a user name only. */
export function laboratoryRights(one: LabAssignment, named = false) {
  const given = Object.entries(one.permissions ?? {}).flatMap(([right, on]) => (on === true ? right : []))
  const tabs = Object.keys({ ...one.svrIndicators, ...one.latexIndicators }).filter((key) => !joined.has(key))
  const own = [...new Set([...tabs, ...Object.keys(behind)])].filter(
    (tab) => isAssigned(one, 'svr', tab) || isAssigned(one, 'latex', tab),
  )
  return [
    'work',
    ...given.filter((right) => !named || !byAccount.includes(right)),
    ...own.map((tab) => `tests:${tab}`),
    // Older assignments do not name the right.
    ...(one.permissions?.canInput === false ? [] : own.map((tab) => `enters:${tab}`)),
  ].map((right) => `laboratory.${right}`)
}

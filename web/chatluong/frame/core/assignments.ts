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

/** An assignment made of several; `_gop` names them. */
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

/** Does it give any level for the indicator, as the tabs of the test sheets name it? */
export function isAssigned(one: LabAssignment | undefined, kind: 'svr' | 'latex', tab: string) {
  const given = kind === 'svr' ? one?.svrIndicators : one?.latexIndicators
  return (behind[tab] ?? [tab]).some((key) => !!given?.[key])
}

/** May results of it be entered? Older assignments do not name the right. */
export const mayEnter = (one: LabAssignment | undefined, kind: 'svr' | 'latex', tab: string) =>
  isAssigned(one, kind, tab) && one?.permissions?.canInput !== false

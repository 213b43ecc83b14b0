// The production team behind the name of a delivering unit, as the weighbridge system writes it: "NT Veloa",
// "Đội SX Veloa" and "Đội sản xuất Veloa" are one team.
import type { FormerUnits, Unit } from '#records/units'
import { dayOf } from '#utils/dates'
import { normCode } from '#utils/text'

const bare = (name: unknown) => normCode(name).replace(/^(NONGTRUONG|DOISANXUAT|DOISX|DOI|NT)/, '')

interface Named {
  ten_doi?: string
  tenCu?: readonly string[]
  tenTu?: string
}

/** First the teams that had their present name on this day already, then those that took it later; without a day, today. */
export const byNameOn = <Team extends Named>(teams: readonly Team[], day = '9999') =>
  [true, false].map((then) => teams.filter(({ tenTu = '' }) => tenTu <= day === then)) as [Team[], Team[]]

/** The team that has, or once had, this name; or else the first whose name holds the unit's or stands in it. */
export function teamOfUnit<Team extends Named>(unit: string, teams: readonly Team[], day?: string): Team | undefined {
  const name = bare(unit)
  if (!name) return undefined
  const names = (some: readonly Team[], of: (team: Team) => readonly (string | undefined)[]) =>
    some.flatMap((team) => of(team).flatMap((one) => (bare(one) ? { team, own: bare(one) } : [])))
  const [then, later] = byNameOn(teams, day)
  const own = (team: Team) => [team.ten_doi]
  const all = [...names(then, own), ...names(teams, ({ tenCu }) => tenCu ?? []), ...names(later, own)]
  const exact = all.find((one) => one.own === name)
  return (exact ?? all.find((one) => one.own.includes(name) || name.includes(one.own)))?.team
}

/** The very same name, and not one that only holds the other. */
export const isSameName = (one: unknown, other: unknown) => !!bare(one) && bare(one) === bare(other)

/** The same for many records: each name is looked for once, and again for the days before it changed hands. */
export function teamsByUnit<Team extends Named>(teams: readonly Team[]) {
  const known = new Map<string, Team | undefined>()
  return (unit: string, day?: string) => {
    const key = `${byNameOn(teams, day)[1].length}|${unit}`
    if (!known.has(key)) known.set(key, teamOfUnit(unit, teams, day))
    return known.get(key)
  }
}

/** Teams that were deleted, as the catalog had them. */
export const formerTeams = ({ map = {} }: FormerUnits = {}): (Unit & { deletedAt: string })[] =>
  Object.entries(map).map(([idphongban, unit]) => ({ ...unit, idphongban }))

/** Behind the teams of today those that were deleted: their latex stays theirs. */
export const withFormerTeams = <Team extends { idphongban?: string }>(
  live: readonly Team[],
  former: readonly Team[],
) => [...live, ...former.filter(({ idphongban }) => !live.some((one) => one.idphongban === idphongban))]

/** The teams that there were on a day or later: also those that were deleted since. */
export const teamsSince = <Team extends { idphongban?: string }>(
  day: string,
  live: readonly Team[],
  former: readonly (Team & { deletedAt: string })[],
) =>
  withFormerTeams<Team>(
    live,
    former.filter(({ deletedAt }) => dayOf(deletedAt) >= day),
  )

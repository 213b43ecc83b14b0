// The production team behind the name of a delivering unit, as the weighbridge system writes it: "NT Veloa",
// "Đội SX Veloa" and "Đội sản xuất Veloa" are one team.
import { normCode } from '#utils/text'

const bare = (name: unknown) => normCode(name).replace(/^(NONGTRUONG|DOISANXUAT|DOISX|DOI|NT)/, '')

interface Named {
  ten_doi?: string
  tenCu?: readonly string[]
}

/** The team that has, or once had, this name; or else the first whose name holds the unit's or stands in it. */
export function teamOfUnit<Team extends Named>(unit: string, teams: readonly Team[]): Team | undefined {
  const name = bare(unit)
  if (!name) return undefined
  const names = (of: (team: Team) => readonly (string | undefined)[]) =>
    teams.flatMap((team) => of(team).flatMap((one) => (bare(one) ? { team, own: bare(one) } : [])))
  const [own, former] = [names(({ ten_doi }) => [ten_doi]), names(({ tenCu }) => tenCu ?? [])]
  const exact = [...own, ...former].find((one) => one.own === name)
  return (exact ?? [...own, ...former].find((one) => one.own.includes(name) || name.includes(one.own)))?.team
}

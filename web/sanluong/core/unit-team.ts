// The production team behind the name of a delivering unit, as the weighbridge system writes it: "NT Veloa",
// "Đội SX Veloa" and "Đội sản xuất Veloa" are one team.
import { normCode } from '#utils/text'

const bare = (name: unknown) => normCode(name).replace(/^(NONGTRUONG|DOISANXUAT|DOISX|DOI|NT)/, '')

/** The team with this name, or else the first whose name holds the unit's or stands in it. */
export function teamOfUnit<Team extends { ten_doi?: string }>(unit: string, teams: readonly Team[]): Team | undefined {
  const name = bare(unit)
  if (!name) return undefined
  const named = teams.map((team) => ({ team, own: bare(team.ten_doi) })).filter(({ own }) => own)
  return (named.find(({ own }) => own === name) ?? named.find(({ own }) => own.includes(name) || name.includes(own)))
    ?.team
}

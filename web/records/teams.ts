// The company's production teams by their lot-code prefix, as the garden map names them too. Their catalog is
// `cansanluong_doi`, where each says its prefix.
import { company } from './company'

type Teams = typeof company.teams
export type TeamPrefix = keyof Teams

export const teams = Object.fromEntries(Object.entries(company.teams).map(([prefix, { name }]) => [prefix, name])) as {
  readonly [Prefix in TeamPrefix]: Teams[Prefix]['name']
}

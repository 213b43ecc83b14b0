// How units are named, here and in the garden map.
import { teams } from '#records/teams'
import { unaccented } from '#utils/text'

/** What may stand before a department's own name; the longer ones first. */
export const UNIT_WORDS = ['đội sản xuất', 'doi san xuat', 'đội sx', 'phòng', 'phong', 'ban', 'bộ phận', 'bo phan']

/** Farms that the map writes otherwise than the departments, in capitals, with the names that stand for them (folded). */
export const FARM_NAMES: Record<string, readonly string[]> = Object.fromEntries(
  Object.entries(teams).map(([prefix, name]) => [prefix, [unaccented(name)]]),
)

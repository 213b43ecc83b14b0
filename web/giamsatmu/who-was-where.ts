// Who belonged to which team and reception point on a day: findings come days later, and meanwhile tappers move or leave, and
// points and teams are closed.
import { redraw } from '#components/screens'
import { type TransferRecord, TRANSFERS } from '#records/assignments'
import { hasLeft } from '#records/workers'
import { teamsSince } from '#sanluong/core/unit-team'
import { addDays, dayOf, monthOf, today } from '#utils/dates'
import { collection, db, getDocs, query, where } from '#utils/db'
import { byText } from '#utils/text'
import { standsForGroup, closedTeams, DOIS, formerPoints, TOS, WORKERS } from './page'

/** Who went to another team or point lately, by worker. */
const moves = new Map<string, TransferRecord[]>()
/** So many days back findings are still entered. */
const LATE_DAYS = 62

export async function readMoves() {
  const lately = query(collection(db, TRANSFERS), where('ngayHieuLuc', '>=', addDays(today(), -LATE_DAYS)))
  const { docs } = await getDocs(lately)
  moves.clear()
  for (const move of docs.map((one) => one.data() as TransferRecord))
    moves.set(move.idnhanvien, [...(moves.get(move.idnhanvien) ?? []), move])
  redraw()
}

type Team = Pick<(typeof DOIS)[number], 'idphongban' | 'ten_doi' | 'prefix'>

const wasOpen =
  (day = '') =>
  ({ deletedAt }: { deletedAt: string }) =>
    dayOf(deletedAt) >= (day || today())

/** The teams in the order of their names, also those that were closed since the day. */
export const teamsByName = (day?: string) =>
  teamsSince<Team>(day || today(), DOIS, closedTeams).sort(byText(({ ten_doi }) => ten_doi))

/** Reception points of a team, or of all, also those that were closed since the day. */
export const pointsOf = (team: string, day?: string) =>
  [...TOS, ...[...formerPoints.values()].filter(wasOpen(day))].filter(
    (one, at, all) =>
      (!team || one.idphongban === team) && all.findIndex(({ idbophan }) => idbophan === one.idbophan) === at,
  )

/**
 * Workers of a team, and of one reception point of it, as forms offer them: who worked here in the month of the day, in person.
 * Who has moved since is offered where he was, too.
 */
export function cnList(team: string, point = '', day?: string) {
  const isHere = (unit: string, at: string) => unit === team && (!point || at === point)
  const wasHere = ({ ngayHieuLuc, tuDoi, tuTo }: TransferRecord) => !!day && ngayHieuLuc > day && isHere(tuDoi, tuTo)
  return team
    ? WORKERS.filter(
        (one) =>
          (isHere(one.idphongban, one.idbophan) || moves.get(one.idnhanvien)?.some(wasHere)) &&
          !hasLeft(one, `${monthOf(day || today())}-01`) &&
          !standsForGroup(one),
      ).sort(byText(({ ten_nhanvien }) => ten_nhanvien))
    : []
}

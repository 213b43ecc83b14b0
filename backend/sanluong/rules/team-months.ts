// The monthly sheets of the teams are the supervisors'; a locked one only administrators change or open again. No team
// accepts its own month, and what is locked is what the records say.
import type { WorkMinutes } from '#records/field-minutes'
import { COL } from '#records/garden'
import { type Handover, HANDOVERS } from '#records/handovers'
import { HARVEST, type HarvestRecord } from '#records/harvest'
import { GARDEN_VISITS } from '#records/lot-visits'
import type { Lot } from '#records/lots'
import { YEAR_PLANS, RUBBER_RETURNS, type ReturnedRubber, type YearPlan } from '#records/plans'
import { SUPERVISION_ENTRIES, type SupervisionEntry } from '#records/supervision-entries'
import { TEAM_MONTHS, type TeamFigures, type TeamMonth } from '#records/team-months'
import { FORMER_UNITS, type FormerUnits } from '#records/units'
import { type Weighing, WEIGHINGS } from '#records/weighings'
import { formerTeams, withFormerTeams } from '#sanluong/core/unit-team'
import { weighingsFor } from '#sanluong/handovers/core/newest-handovers'
import { figuresOf, sameFigures, type Team } from '#sanluong/team-month/core/figures'
import { completeEntries, entryFaults } from '#sanluong/team-month/core/sheet'
import { harvestDays } from '#sanluong/yield/core/harvest-days'
import { addDays, today } from '#utils/dates'
import { signs } from '#backend/rules/authors'
import { isOwnWork, NOT_OWN_WORK, WAS_OWN_WORK, wasOfTeam } from './own-work'
import type { Ask, Rules } from '#backend/rules/index'
import { areFew, changed, colleagues, isAdmin } from '#backend/rules/people'
import { insist, noFault } from '#backend/rules/refusal'

/** Nobody locks or writes in another's name; what others have signed keeps theirs. */
function isSigned(ask: Ask) {
  const doc = ask.doc as Partial<TeamMonth> | null
  const next = ask.next as Partial<TeamMonth>
  const isMine = (by: unknown, name?: unknown) => !by || signs(ask, by, name)
  return (
    isMine(next.updatedBy, next.updatedByName) &&
    (next.createdBy === doc?.createdBy || isMine(next.createdBy)) &&
    (next.chotAt === doc?.chotAt || isMine(next.chotBy, next.chotByName))
  )
}

/** Pay and plans go by what was locked: the server adds it up itself. */
function isReckoned({ next, get, find }: Ask) {
  const { thang, doiId, soLieu } = next as unknown as TeamMonth
  const first = `${thang}-01`
  if (!/^\d{4}-(0[1-9]|1[0-2])$/.test(thang) || first > addDays(today(), 1)) return false
  const since = <Row>(collection: string, day = 'ngay') => find(collection, day, '>=', first) as Row[]
  const trips = since<Handover>(HANDOVERS).filter(({ ngay }) => ngay?.startsWith(thang))
  const records = {
    days: harvestDays(since<HarvestRecord>(HARVEST, 'importDate')),
    returned: find(RUBBER_RETURNS, 'year', '==', Number(thang.slice(0, 4))) as unknown as ReturnedRubber[],
    plan: (get(`${YEAR_PLANS}/${thang.slice(0, 4)}`) ?? undefined) as Partial<YearPlan> | undefined,
    minutes: since<WorkMinutes>(GARDEN_VISITS).filter(({ loai }) => loai === 'nongvu'),
    lots: find(COL.lo, 'idvc_danhmuc_lo', '>', '') as unknown as Lot[],
    entries: since<SupervisionEntry>(SUPERVISION_ENTRIES),
    trips,
    weighings: weighingsFor(trips, (day) => find(WEIGHINGS, 'ngay', '==', day) as unknown as Weighing[]),
  }
  // As the page has them: where a unit's name fits two teams, the first one gets its latex.
  const teams = find(COL.doi, 'ten_doi', '>=', '')
    .map(({ id, ...team }) => ({ ...team, idphongban: team.idphongban || id, docId: id }) as Team & { docId: string })
    .sort((a, b) => (a.docId < b.docId ? -1 : 1))
  const former = formerTeams((get(`${COL.config}/${FORMER_UNITS}`) ?? undefined) as FormerUnits | undefined)
  // A page from before an update goes on reckoning as it did: only reloaded it agrees.
  return insist(
    sameFigures(soLieu as TeamFigures, figuresOf(records, thang, doiId, withFormerTeams<Team>(teams, former))),
    'Số liệu của tháng vừa thay đổi: lưu, tải lại trang rồi chốt.',
  )
}

export const rules: Rules = {
  [TEAM_MONTHS]: {
    read: colleagues,
    write(ask) {
      const { id, doc, next } = ask
      if (!ask.may('open.giamsatmu') || !next) return false
      if (id !== `${next.thang}__${next.doiId}` || (doc?.chot && !isAdmin(ask)) || !isSigned(ask)) return false
      const locks = next.chot && changed(ask).some((name) => name === 'chot' || name === 'soLieu')
      return (
        insist(!isOwnWork(ask, { idphongban: next.doiId }), NOT_OWN_WORK) &&
        insist(!wasOfTeam(ask, next.doiId, `${String(next.thang)}-01`, `${String(next.thang)}-31`), WAS_OWN_WORK) &&
        entryFaults(completeEntries(next)).every(noFault) &&
        // Reckoning reads all records since the month: hundreds in one commit would hold everybody up.
        (!locks || (areFew(ask, TEAM_MONTHS) && isReckoned(ask)))
      )
    },
  },
}

// What the comparison of a day's plan with its weighings shows: the day, its filters, its rows.
import { redraw } from '#components/screens'
import { TAPPING_PLANS, type TappingPlan } from '#records/tapping-plans'
import { WEIGHINGS, type Weighing } from '#records/weighings'
import { workerName } from '#sanluong/core/names'
import { DOIS } from '#sanluong/page'
import { panelKey } from '#sanluong/panels/core/panel-code'
import { seesOnlyOwnTeams, teamsInScope } from '#sanluong/rights'
import { pastUnitFilters } from '#sanluong/unit-filters'
import { today, weekdayNumber } from '#utils/dates'
import { publish } from '#utils/modules'
import { keepPresent } from '#utils/page/present'
import { byText } from '#utils/text'
import { attending, firstLoads, viewData, recordsWhere } from './attendance'
import { type PlanCheck, planCheck, type PlanRow, substitutionTexts } from './core/plan-check'

/**
 * Holds the chosen day, unit, status and search, and loads the plans and weighings that they call
 * for. Day and team decide what is read; point, status and search only narrow the rows already
 * loaded, in shownRows. loadCcKh fetches plans, weighings and attendance context together and
 * passes them to planCheck, whose result lands in planCheckData for the screen and the export. The
 * first load sets a day and a team before it reads.
 */
export const planCheckData = viewData<PlanCheck>()
/**
 * An empty status or search lets all rows through; an empty day stops the load.
 */
export const planFilter = { day: '', status: '', search: '' }
export const planUnits = pastUnitFilters((_, level) => {
  // The records are read by team.
  if (level === 'team') void loadCcKh()
})

/** The name of a worker that only the plan may know. */
export const nameOf = (id: string) => workerName(id) || planCheckData.data?.rows.find((row) => row.id === id)?.ten || id
/** Who sees every team may look at them together. */
export const mayShowAllTeams = () => !seesOnlyOwnTeams() && DOIS.length > 1

/** Values that one membership filter takes. */
const VALUES_PER_QUERY = 30
/** Who has just changed teams is weighed under the former one for some days, and has come to work all the same. */
async function weighedElsewhere(plans: readonly TappingPlan[], own: readonly Weighing[], day: string) {
  // With plans for A, B, B and an empty id, and an own weighing for A, only B is left to look up,
  // once.
  const known = new Set(own.map(({ idnhanvien }) => idnhanvien))
  const missing = [
    ...new Set(plans.flatMap(({ idnhanvien }) => (idnhanvien && !known.has(idnhanvien) ? idnhanvien : []))),
  ]
  // 65 missing workers make three queries, of 30, 30 and 5; none missing makes no query. One
  // failed query fails the whole load.
  const parts = Array.from({ length: Math.ceil(missing.length / VALUES_PER_QUERY) }, (_, at) =>
    recordsWhere<Weighing>(WEIGHINGS, [
      ['ngay', '==', day],
      ['idnhanvien', 'in', missing.slice(at * VALUES_PER_QUERY, (at + 1) * VALUES_PER_QUERY)],
    ]),
  )
  return (await Promise.all(parts)).flat()
}

export function loadCcKh() {
  // Day and team are copied before the first wait, so a filter changed meanwhile cannot mix two
  // days or teams in one result.
  const { day } = planFilter
  if (!day) return
  const { team } = planUnits
  // The key repeats weekly, so two Mondays share it; the text of day and team tells their contents
  // apart.
  return planCheckData.load(`chamcong/phieu/${weekdayNumber(day)}`, `${day} ${team}`, async () => {
    const where = [['ngay', '==', day], ...(team ? [['idphongban', '==', team] as const] : [])] as const
    const [plans, own, context] = await Promise.all([
      recordsWhere<TappingPlan>(TAPPING_PLANS, where),
      recordsWhere<Weighing>(WEIGHINGS, where),
      attending(),
    ])
    // Without a team the query was not narrowed by one, so there is no other team to search. A
    // team with no weighings at all is not searched for either.
    const weighings = team && own.length ? [...own, ...(await weighedElsewhere(plans, own, day))] : own
    const sessions = new Map<string, string>()
    // The first panel in the list that is not archived wins; later ones with the same panelKey do
    // not replace its session.
    for (const { idvc_phancao, idphiencao = '', la_archived } of context.panels)
      if (!la_archived && !sessions.has(panelKey(idvc_phancao))) sessions.set(panelKey(idvc_phancao), idphiencao)
    const sessionOf = (panel: string) => sessions.get(panelKey(panel)) ?? ''
    // workerName is passed and not nameOf, which would look in planCheckData while this load has
    // yet to fill it.
    return planCheck(plans, weighings, { ...context, day, today: today(), nameOf: workerName, sessionOf })
  })
}

function initCcKh() {
  planFilter.day ||= today()
  const mine = teamsInScope()
  // When teamsInScope gives nothing, all of DOIS qualify; the first by name is chosen. It has to
  // be set before loadCcKh, which reads planUnits.team.
  const [first] = DOIS.filter(({ idphongban }) => !mine || mine.includes(idphongban)).sort(
    byText(({ ten_doi }) => ten_doi),
  )
  if (first) planUnits.set({ team: first.idphongban })
  return loadCcKh()
}
firstLoads.kh = initCcKh
keepPresent(planFilter, 'day', today, { read: loadCcKh })

/** The rows that point, status and search leave. */
export function shownRows(status = planFilter.status): PlanRow[] {
  const { data } = planCheckData
  if (!data) return []
  const { point } = planUnits
  const search = planFilter.search.trim().toLowerCase()
  return data.rows.filter((row) => {
    const { to, tt, choangCho, choangBoi, ten, id, pcs, pcCan } = row
    if (point && to !== point) return false
    // 'choang' is no status of a row but a filter of its own: it keeps rows with a substitution in
    // either direction, whatever their tt.
    if (status === 'choang' ? !(choangCho.length + choangBoi.length) : status && tt !== status) return false
    const others = [...choangCho.map(nameOf), ...choangBoi.map((one) => one.ten)]
    // Names of the other party are searched as well, so a search for a substitute also finds the
    // worker replaced. An empty search is contained in every text and drops nothing.
    return [ten, id, ...pcs.map(({ ma }) => ma), ...pcCan, ...others].join(' ').toLowerCase().includes(search)
  })
}

/**
 * Needs loaded data; rows from shownRows guarantee it, as that list is empty without data.
 */
export const substitutionsOf = (row: PlanRow) => substitutionTexts(row, planCheckData.data!, nameOf)

publish({ initCcKh, loadCcKh, renderCcKh: redraw, fillCcKhDoi: redraw, onCcKhDoi: redraw })

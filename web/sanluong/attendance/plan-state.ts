// What the comparison of a day's plan with its weighings shows: the day, its filters, its rows.
import { redraw } from '#components/screens'
import { TAPPING_PLANS, type TappingPlan } from '#records/tapping-plans'
import { WEIGHINGS, type Weighing } from '#records/weighings'
import { toName, workerName } from '#sanluong/core/names'
import { DOIS } from '#sanluong/page'
import { panelKey } from '#sanluong/panels/core/panel-code'
import { _hasTeamScope, _scopeDoiIds } from '#sanluong/rights'
import { pastUnitFilters } from '#sanluong/unit-filters'
import { today, weekdayNumber } from '#utils/dates'
import { publish } from '#utils/modules'
import { keepPresent } from '#utils/page/present'
import { byText } from '#utils/text'
import { attending, firstLoads, found, rowsOf } from './attendance'
import { type PlanCheck, planCheck, type PlanRow, substitutionTexts } from './core/plan-check'

export const check = found<PlanCheck>()
export const chosen = { day: '', status: '', search: '' }
export const units = pastUnitFilters((_, level) => {
  // The records are read by team.
  if (level === 'team') void loadCcKh()
})

/** The name of a worker that only the plan may know. */
export const nameOf = (id: string) => workerName(id) || check.data?.rows.find((row) => row.id === id)?.ten || id
export const pointName = (code: string) => toName(code) || code
/** Who sees every team may look at them together. */
export const mayAll = () => !_hasTeamScope() && DOIS.length > 1

/** Values that one membership filter takes. */
const MOST = 30
/** Who has just changed teams is weighed under the former one for some days, and has come to work all the same. */
async function weighedElsewhere(plans: readonly TappingPlan[], own: readonly Weighing[], day: string) {
  const known = new Set(own.map(({ idnhanvien }) => idnhanvien))
  const missing = [
    ...new Set(plans.flatMap(({ idnhanvien }) => (idnhanvien && !known.has(idnhanvien) ? idnhanvien : []))),
  ]
  const parts = Array.from({ length: Math.ceil(missing.length / MOST) }, (_, at) =>
    rowsOf<Weighing>(WEIGHINGS, [
      ['ngay', '==', day],
      ['idnhanvien', 'in', missing.slice(at * MOST, (at + 1) * MOST)],
    ]),
  )
  return (await Promise.all(parts)).flat()
}

export function loadCcKh() {
  const { day } = chosen
  if (!day) return
  const { team } = units
  return check.load(`chamcong/phieu/${weekdayNumber(day)}`, `${day} ${team}`, async () => {
    const where = [['ngay', '==', day], ...(team ? [['idphongban', '==', team] as const] : [])] as const
    const [plans, own, context] = await Promise.all([
      rowsOf<TappingPlan>(TAPPING_PLANS, where),
      rowsOf<Weighing>(WEIGHINGS, where),
      attending(),
    ])
    const weighings = team && own.length ? [...own, ...(await weighedElsewhere(plans, own, day))] : own
    const sessions = new Map<string, string>()
    for (const { idvc_phancao, idphiencao = '', la_archived } of context.panels)
      if (!la_archived && !sessions.has(panelKey(idvc_phancao))) sessions.set(panelKey(idvc_phancao), idphiencao)
    const sessionOf = (panel: string) => sessions.get(panelKey(panel)) ?? ''
    return planCheck(plans, weighings, { ...context, day, today: today(), nameOf: workerName, sessionOf })
  })
}

function initCcKh() {
  chosen.day ||= today()
  const mine = _scopeDoiIds()
  const [first] = DOIS.filter(({ idphongban }) => !mine || mine.includes(idphongban)).sort(
    byText(({ ten_doi }) => ten_doi),
  )
  if (first) units.set({ team: first.idphongban })
  return loadCcKh()
}
firstLoads.kh = initCcKh
keepPresent(chosen, 'day', today, { read: loadCcKh })

/** The rows that point, status and search leave. */
export function shownRows(status = chosen.status): PlanRow[] {
  const { data } = check
  if (!data) return []
  const { point } = units
  const search = chosen.search.trim().toLowerCase()
  return data.rows.filter((row) => {
    const { to, tt, choangCho, choangBoi, ten, id, pcs, pcCan } = row
    if (point && to !== point) return false
    if (status === 'choang' ? !(choangCho.length + choangBoi.length) : status && tt !== status) return false
    const others = [...choangCho.map(nameOf), ...choangBoi.map((one) => one.ten)]
    return [ten, id, ...pcs.map(({ ma }) => ma), ...pcCan, ...others].join(' ').toLowerCase().includes(search)
  })
}

export const textsOf = (row: PlanRow) => substitutionTexts(row, check.data!, nameOf)

publish({ initCcKh, loadCcKh, renderCcKh: redraw, fillCcKhDoi: redraw, onCcKhDoi: redraw })

// What the company's yield report shows: a month or any days, read from the server and kept while the page lives.
import { redraw } from '#components/screens'
import { readerOf } from '#components/tables/reading'
import { YEAR_PLANS, RUBBER_RETURNS, type ReturnedRubber, type YearPlan } from '#records/plans'
import { COL } from '#records/garden'
import { FORMER_UNITS, type FormerUnits } from '#records/units'
import { formerTeams } from '#sanluong/core/unit-team'
import { companyReport, type CompanyReport, type ReportSource, teamYields } from '#sanluong/report/core/company-report'
import type { HarvestDays } from '#sanluong/yield/core/harvest-days'
import { baseTable } from '#sanluong/yield/core/lot-table'
import { lotIndexOf } from '#sanluong/yield/core/yield-tables'
import { readYieldTable } from '#sanluong/yield/lot-yield'
import { DOIS, catalogVersion, LOS } from '#sanluong/page'
import { harvestYear } from '#sanluong/yield/harvest-summary'
import { addMonths, monthRange, showDay, showMonth, thisMonth, today } from '#utils/dates'
import { collection, db, doc, getDocFromServer, getDocsFromServer, query, where } from '#utils/db'
import { modules, publish } from '#utils/modules'
import { keepPresent } from '#utils/page/present'

/** What the report on screen is of. */
interface Period {
  mode: 'month' | 'range'
  from: string
  to: string
}
const yearOf = (day: string) => Number(day.slice(0, 4))

export const reportTab = {
  /** What the controls say: the next reading goes by them. */
  mode: 'month' as Period['mode'],
  month: '',
  from: '',
  to: '',
  withPurchases: true,
  loading: false,
  problem: '',
  /** How far a repair is, or what came of it. */
  note: '',
  shown: undefined as (Period & { source: ReportSource }) | undefined,
}

// ---- the period

/** This year's, and last December: its report is made in January. */
export const reportMonths = () => {
  const last = `${today().slice(0, 4)}-12`
  return Array.from({ length: 13 }, (_, back) => addMonths(last, -back))
}
export function bcDefaultMonth() {
  reportTab.month ||= thisMonth()
}
function bcDefaultRange() {
  if (!reportTab.from || !reportTab.to) Object.assign(reportTab, { from: `${thisMonth()}-01`, to: today() })
}
const chosen = ({ mode, month, from, to }: typeof reportTab): Period => ({
  mode,
  ...(mode === 'month' ? monthRange(month) : { from, to }),
})
export const periodLabel = ({ mode, from, to }: Period) =>
  mode === 'month' ? showMonth(from) : `${showDay(from)} – ${showDay(to)}`

// ---- reading

async function read({ from, to }: Period, force: boolean): Promise<ReportSource> {
  const year = yearOf(to)
  const years = Array.from({ length: year - yearOf(from) + 1 }, (_, back) => year - back)
  const [harvest, plan, returned, lots, gone] = await Promise.all([
    Promise.all(years.map((one) => harvestYear(one, one === year ? Number(to.slice(5, 7)) : 12, force))),
    getDocFromServer(doc(db, YEAR_PLANS, String(year))),
    Promise.all(years.map((one) => getDocsFromServer(query(collection(db, RUBBER_RETURNS), where('year', '==', one))))),
    readYieldTable(),
    getDocFromServer(doc(db, COL.config, FORMER_UNITS)),
  ])
  // The server keeps one year's table: next to it another year's report would rank the teams by a few days.
  const isOfYear = yearOf(lots.state.asOf ?? today()) === year
  return {
    from,
    to,
    days: Object.assign({}, ...harvest.map(({ days }) => days)) as HarvestDays,
    plan: (plan.data() ?? {}) as Partial<YearPlan>,
    returned: returned.flatMap(({ docs }) => docs.map((found) => found.data() as ReturnedRubber)),
    yields: isOfYear ? teamYields(baseTable(lots.rows, {}, lotIndexOf(LOS), year).lots) : {},
    former: formerTeams(gone.data() as FormerUnits | undefined),
  }
}

const intoTab = readerOf(reportTab)
/** `force`: the server adds up anew. The old figures stay until the new ones are there. */
export async function loadBaocao(force = false) {
  bcDefaultMonth()
  bcDefaultRange()
  const period = chosen(reportTab)
  await intoTab(async () => ({ shown: { ...period, source: await read(period, force) } }))
}

let made: { from: unknown; generation: number; result: CompanyReport } | undefined

/** The report on screen; added up again when the catalogs have changed. */
export function reportFigures(): CompanyReport | undefined {
  const { shown } = reportTab
  if (!shown) return undefined
  if (made?.from !== shown || made.generation !== catalogVersion) {
    made = { from: shown, generation: catalogVersion, result: companyReport(shown.source, DOIS) }
    publish({ _bcDrcData: made.result.drc })
  }
  return made.result
}

keepPresent(reportTab, 'month', thisMonth, { read: () => reportTab.mode === 'month' && loadBaocao() })

/** Runs at every opening of the tab; a link may have named the days. */
export function initBaocao() {
  const link = modules._bcLienKet
  if (link) {
    const [from, to] = [link.tu, link.den].sort()
    Object.assign(reportTab, { mode: 'range', from, to })
    publish({ _bcLienKet: undefined })
  }
  return loadBaocao()
}

publish({ bcDefaultMonth, bcDefaultRange, loadBaocao, initBaocao, renderBaocao: redraw })
declare module '#utils/modules' {
  interface Modules {
    /** Days that a link to the report has named. */
    _bcLienKet: { tu: string; den: string } | undefined
  }
}

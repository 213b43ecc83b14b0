// The server's yield tables as this page reads them: kept for two minutes, the yearly plan until the page is reloaded.
import { type YearPlan, YEAR_PLANS } from '#records/plans'
import {
  LOT_YIELD,
  type LotYieldRecord,
  POINT_DAYS,
  type PointDay,
  WORKER_DAYS,
  type WorkerDay,
  YIELD_STATE,
  type YieldState,
} from '#records/yield-tables'
import { cycleStart, doiId2ma } from '#giamsatmu/page'
import { yieldByLot } from '#sanluong/yield/yield-server'
import { showDayTime, today } from '#utils/dates'
import { collection, db, doc, getDoc } from '#utils/db'
import { readMany } from '#utils/lists/whole-collection'
import { cumulative, type Cumulative, type Plans, plansOf } from './core/cumulative'

export interface CumulativeTable extends Cumulative {
  /** Dry rubber of the closing day, and the table that knows it; '' when that could not be read. */
  dayTot: number
  dayNguon: string
  at: number
}

let cum: CumulativeTable | undefined
let reading: Promise<CumulativeTable> | undefined
/** As stored: the teams' codes may come later than the plan. */
let yearPlan: { year: number; plan: YearPlan | undefined } | undefined

/** For the reload button. */
export function forgetYield() {
  cum = reading = yearPlan = undefined
}

export const rowsOfDays = <Row>(table: string, from: string, to: string) =>
  readMany<Row>(collection(db, table), [
    ['ngay', '>=', from],
    ['ngay', '<=', to],
  ])

/** When the server reckoned its tables: until the next night later corrections are missing there. '' where nobody can tell. */
export const reckonedAt = () =>
  getDoc(doc(db, YIELD_STATE)).then(
    (state) => showDayTime((state.data() as YieldState | undefined)?.computedAt),
    () => '',
  )

async function dayTotal(day: string) {
  try {
    const points = await rowsOfDays<PointDay>(POINT_DAYS, day, day)
    if (points.length)
      return {
        dayTot: points.reduce((sum, { data }) => sum + (Number(data.qt_qk) || 0), 0),
        dayNguon: 'bảng ngày × điểm tiếp nhận',
      }
    const workers = await rowsOfDays<WorkerDay>(WORKER_DAYS, day, day)
    return {
      dayTot: workers.reduce((sum, { data }) => sum + (Number(data.qk) || 0), 0),
      dayNguon: 'bảng qui trả theo ngày',
    }
  } catch (error) {
    console.warn('[ngày chốt]', error)
    return { dayTot: 0, dayNguon: '' }
  }
}

export async function loadCum(force = false): Promise<CumulativeTable> {
  if (!force && cum && Date.now() - cum.at < 120_000) return cum
  if (!force && reading) return reading
  const mine = (reading = readCum())
  try {
    const found = await mine
    if (reading === mine) cum = found
    return found
  } finally {
    if (reading === mine) reading = undefined
  }
}

async function readCum(): Promise<CumulativeTable> {
  const [state, rows] = await Promise.all([
    getDoc(doc(db, YIELD_STATE)).then(
      (snapshot) => (snapshot.data() ?? {}) as Partial<YieldState>,
      () => ({}),
    ),
    readMany<Partial<LotYieldRecord>>(collection(db, LOT_YIELD)),
  ])
  const table = cumulative(rows, state, today())
  return { ...table, ...(await dayTotal(table.ngayChot)), at: Date.now() }
}

/** The plan of the table's year. Never rejects: without an answer there is none, and the next call asks again. */
export async function loadPlans(): Promise<Plans> {
  try {
    const { year } = await loadCum()
    if (yearPlan?.year !== year) {
      yearPlan = undefined
      yearPlan = { year, plan: (await getDoc(doc(db, YEAR_PLANS, String(year)))).data() as YearPlan | undefined }
    }
    return plansOf(yearPlan.plan, doiId2ma)
  } catch (error) {
    console.warn('[kế hoạch năm]', error)
    return {}
  }
}
/** Why there is none: the last answer said so, or nobody has answered. */
export const noPlan = () => (yearPlan ? 'chưa có kế hoạch' : 'chưa đọc được kế hoạch')

/** The first day that the year's figures count from. */
export const countedFrom = ({ year }: CumulativeTable) => [cycleStart, `${year}-01-01`].sort().at(-1)!

/** Computed now by the server, from the weighings. */
export const callYield = (from: string, to: string) => yieldByLot(from, to, cycleStart)

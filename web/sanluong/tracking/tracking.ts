// `SanluongTheoDoi`: a year's accepted harvest, its plan, and what the tracking workbook says of it, each read once. Years
// are kept apart: the forecast asks for the present one while somebody looks at another.
import { redraw } from '#components/screens'
import { YEAR_PLANS, type YearPlan } from '#records/plans'
import {
  type DayRow,
  type DayWeight,
  type Kilograms,
  type LotRow,
  type StoredTracking,
  YIELD_TRACKING,
  type YieldTracking,
} from '#records/yield-tracking'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { doiPrefix } from '#sanluong/core/names'
import { panelsOn } from '#sanluong/catalogs'
import { harvestSummary } from '#sanluong/yield/yield-server'
import { thisYear } from '#utils/dates'
import { db, doc, getDocFromServer } from '#utils/db'
import { publish } from '#utils/modules'
import { onChanged } from '#utils/news'
import { keepPresent } from '#utils/page/present'
import { hasDailyModel, monthShares, type Standard } from './core/season'
import { type Actuals, actualsOf, COMPANY_CODE, type UnitLevel, yearPlanKg, seriesOf } from './core/series'

export const trackingChoice = { nam: 0, level: 'cty' as UnitLevel, unit: '', standard: 'kh' as Standard }
/** The year that the tracking tab shows. */
export const shownYear = () => trackingChoice.nam || thisYear()

// ---- what was read of each year

const warnings = { actuals: '[TheoDoi] nghiệm thu Wex:', plan: '[TheoDoi] kế hoạch:', record: '[TheoDoi] load:' }
interface Year {
  actuals?: Actuals
  plan?: Kilograms
  record?: YieldTracking
  /** What could not be read. */
  failed: Set<keyof typeof warnings>
}
const years = new Map<number, Year>()
export function trackedYear(inYear: number) {
  const year = years.get(inYear) ?? { failed: new Set() }
  years.set(inYear, year)
  return year
}

/** Lists are stored as texts; null for one that cannot be read. */
function listOf<Item>(text: string | null | undefined): Item[] | null {
  try {
    return text ? (JSON.parse(text) as Item[]) : null
  } catch {
    return null
  }
}

const coming = new Map<string, Promise<unknown>>()
const read = new Set<string>()
/** Is something of the year on its way that nobody has seen yet? */
export const isYearComing = (year: number) =>
  [...coming.keys()].some((key) => key.endsWith(` ${year}`) && !read.has(key))

/** A failure is told on the tab, keeps what was there, and the next call tries again. */
async function keep<Part extends keyof typeof warnings>(
  part: Part,
  inYear: number,
  force: boolean,
  ask: () => Promise<Year[Part]>,
): Promise<Year[Part]> {
  const key = `${part} ${inYear}`
  const year = trackedYear(inYear)
  if (read.has(key) && !force) return year[part]
  let mine = force ? undefined : (coming.get(key) as Promise<Year[Part]> | undefined)
  if (!mine) {
    mine = ask()
    coming.set(key, mine)
  }
  try {
    const answer = await mine
    if (coming.get(key) === mine) {
      year[part] = answer
      year.failed.delete(part)
      read.add(key)
    }
  } catch (error) {
    console.warn(warnings[part], (error as Error).message)
    if (coming.get(key) === mine) year.failed.add(part)
  } finally {
    if (coming.get(key) === mine) coming.delete(key)
  }
  return year[part]
}

/** The year's panels as they were last: in January others tap them. */
export const tappedIn = (year: number) => panelsOn(year < thisYear() ? `${year}-12-31` : undefined)

export const SanluongTheoDoi = {
  /** A name that others call; nothing is left to set up. */
  init: () => SanluongTheoDoi,
  async open(force = false) {
    trackingChoice.nam = shownYear()
    const { nam } = trackingChoice
    redraw()
    await Promise.all([
      SanluongTheoDoi.taiThuc(nam, force),
      SanluongTheoDoi.taiKH(nam, force),
      SanluongTheoDoi.load(nam, force),
    ])
    redraw()
  },
  /** Another year on the tracking tab. */
  show(year: number, force = false) {
    trackingChoice.nam = year
    return SanluongTheoDoi.open(force)
  },
  render: redraw,
  /** What the workbook of the year says; undefined where there is none. */
  load: (year = shownYear(), force = false) =>
    keep('record', year, force, async () => {
      const stored = (await getDocFromServer(doc(db, YIELD_TRACKING, String(year)))).data() as
        | StoredTracking
        | undefined
      return (
        stored && {
          ...stored,
          ngay: listOf<DayRow>(stored.ngay) ?? [],
          lo: listOf<LotRow>(stored.lo) ?? [],
          hsLn: listOf<DayWeight>(stored.hsLn),
        }
      )
    }),
  /** Accepted harvest by day and team. */
  taiThuc: (year: number, force = false) =>
    keep('actuals', year, force, async () => {
      const { days } = await harvestSummary(year, 12, force)
      if (!days) throw new Error('không có dữ liệu')
      return actualsOf(year, days)
    }),
  /** The plan of the year in kg by team. */
  taiKH: (year: number, force = false) =>
    keep('plan', year, force, async () => {
      const plan = (await getDocFromServer(doc(db, YEAR_PLANS, String(year)))).data() as YearPlan | undefined
      return plan && yearPlanKg(plan, doiPrefix)
    }),

  chuoi() {
    const { actuals, plan, record } = trackedYear(shownYear())
    const sources = { nam: shownYear(), actuals, plan, record, panels: tappedIn(shownYear()), keyOf: lotKeyNow }
    return seriesOf(sources, trackingChoice.level, trackingChoice.unit)
  },
  /** Where the standard comes from. */
  nguonChuan(year = shownYear()) {
    const { record } = trackedYear(year)
    if (hasDailyModel(record)) return 'mô hình dự báo của công ty (sheet Model)'
    if (record?.mua[year]) return 'phân bổ sản lượng theo tháng trong file'
    return 'phân bổ mùa vụ bình quân 2023-2025 (mặc định của app)'
  },

  // What the forecast asks of a year.
  thuc: (year = shownYear()) => trackedYear(year).actuals,
  khApp: (column = COMPANY_CODE, year = shownYear()) => trackedYear(year).plan?.[column] ?? 0,
  uocNam: (column = COMPANY_CODE, year = shownYear()) => trackedYear(year).record?.uoc[column],
  /** Percent by month, January first. */
  muaChuan: (year = shownYear()) => monthShares(trackedYear(year).record?.mua, year, trackingChoice.standard),
  curve: (year = shownYear()) => trackedYear(year).record?.curve ?? [],
}

onChanged('trackedYear', (year) => SanluongTheoDoi.show(year, true))

keepPresent(trackingChoice, 'nam', thisYear, { read: () => SanluongTheoDoi.open() })

publish({ SanluongTheoDoi })

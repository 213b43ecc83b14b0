// The tracking workbook of the sample company's present year, read as an import would read it.
import { YEAR_PLANS, type YearPlan } from '#records/plans'
import { type StoredTracking, YIELD_TRACKING, type YieldTracking } from '#records/yield-tracking'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { NORM_YIELDS, SEASON_SHARES } from '#sanluong/tracking/constants'
import { daysOfYear } from '#sanluong/tracking/core/season'
import { COMPANY_CODE, DOI, yearPlanKg } from '#sanluong/tracking/core/series'
import { readTracking, trackingSheets } from '#sanluong/tracking/core/tracking-sheet'
import { addDays, lastDay, today } from '#utils/dates'
import type { ReadSheet } from '#utils/papers/excel'
import { round, sum } from '#utils/numbers'
import type { Backend } from '#backend/services'
import { dice } from '#backend/seed/dice'
import { makeGardens, unitId, wholeCompany } from './garden'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Invents the yields of the tapped lots, derives the daily figures from them, and sends both
 * through the workbook's sheets and back through its reader before storing the result. Lots come
 * first, because the daily figures of a team are its lots' monthly yields spread over the days
 * that have passed. The stored year plan supplies the planned amounts, so it should be in the
 * documents before this runs; without it the plan is passed on as undefined.
 */
export function sample({ documents }: Backend): SampleRecords {
  const day = today()
  const inYear = Number(day.slice(0, 4))
  const chance = dice(231)
  // Figures end yesterday. On 1 January that day lies in the year before, so no month of this year
  // has any yield yet.
  const last = addDays(day, -1)
  /** What part of a month's yield has come by the last day. */
  const part = (month: number) => {
    const key = `${inYear}-${String(month).padStart(2, '0')}`
    if (key > last.slice(0, 7)) return 0
    // Zero-padded keys compare correctly as text. A past month counts in full; if yesterday was
    // the 15th of a month of 30 days, that month counts for 0.5.
    return key < last.slice(0, 7) ? 1 : Number(last.slice(8)) / Number(lastDay(key).slice(8))
  }
  const lo = makeGardens(wholeCompany, day).lots.flatMap((lot): YieldTracking['lo'] => {
    const begun = Number(lot.namCaoThucTe) || 0
    // The first year of tapping is age 1: begun in 2020, a lot is 7 in 2026. A missing or
    // unreadable year became 0 above and is dropped below.
    const age = inYear - begun + 1
    if (lot.loaiVuon !== 'KD' || !begun || age < 1) return []
    const code = lot.idvc_danhmuc_lo
    // Norm times area times 0.72 to 0.92, with 900 for ages beyond the table. There, 10 ha at 0.8
    // gives 7,200, and a month with a share of 10 percent gets 720 once it is over.
    const year = (NORM_YIELDS[age - 1] ?? 900) * Number(lot.dienTich) * (0.72 + chance() * 0.2)
    return [
      {
        loKey: lotKeyOf(code),
        ma: code,
        doi: code.slice(0, 2),
        to: lot.idbophan?.split('.').at(-1) ?? '',
        dienTich: Number(lot.dienTich),
        tuoi: age,
        thang: SEASON_SHARES.map((share, at) => round((year * share * part(at + 1)) / 100)),
      },
    ]
  })
  const days = daysOfYear(inYear)
  const ngay = days.map((d) => {
    const month = Number(d.slice(5, 7))
    // Turns the part back into days, so half of a 30-day month is 15. A team's 600 for that month
    // then becomes 40 a day.
    const passed = part(month) * Number(lastDay(d.slice(0, 7)).slice(8))
    const kg = DOI.map((code) => {
      const all = sum(lo.filter(({ doi }) => doi === code).map(({ thang }) => thang[month - 1]!))
      // Months that have not begun have no passed days; the check keeps them from dividing by
      // zero.
      return [code, d <= last && passed ? round(all / passed) : 0] as const
    })
    // The company's figure adds the rounded team figures, so the row agrees with its own total.
    return { d, ...Object.fromEntries(kg), [COMPANY_CODE]: sum(kg.map(([, one]) => one)) }
  })
  const plan = documents.get<YearPlan>(`${YEAR_PLANS}/${inYear}`) ?? undefined
  // The plan knows teams by unit id and the sheets by code, so the code is found by trying the
  // ids; an unknown team gives ''.
  const kh = yearPlanKg(plan, (team) => DOI.find((code) => unitId(code) === team) ?? '')
  // The shift changes sign from month to month: 0.3 lowers January and raises February.
  const months = (shift: number) =>
    Object.fromEntries(SEASON_SHARES.map((share, at) => [at + 1, round(share + (at % 2 ? shift : -shift), 1)]))
  // The estimate is 98 percent of the company's plan, rounded to thousands: 5,000,000 gives
  // 4,900,000.
  const sheets = trackingSheets({
    nam: inYear,
    ngayCuoi: last,
    hsNam: null,
    kh,
    uoc: { [COMPANY_CODE]: Math.round((kh[COMPANY_CODE] ?? 0) * 0.00098) * 1000 },
    mua: { [inYear - 2]: months(0.3), [inYear - 1]: months(-0.2), [inYear]: months(0) },
    curve: [],
    hsLn: days.map((d) => ({
      d,
      v: round(SEASON_SHARES[Number(d.slice(5, 7)) - 1]! / Number(lastDay(d.slice(0, 7)).slice(8)), 4),
    })),
    mhThamSo: {},
    ngay,
    lo,
  })
  const read = readTracking(sheets as ReadSheet[], lotKeyOf, new Set())
  const { stat, lechMa: _lechMa, boQua: _boQua, ...record } = read
  // The long lists are stored as JSON text, and a missing `hsLn` stays as it is. Of the reader's
  // statistics just the two counts are kept.
  return {
    [`${YIELD_TRACKING}/${inYear}`]: {
      ...record,
      hsLn: record.hsLn && JSON.stringify(record.hsLn),
      ngay: JSON.stringify(record.ngay),
      lo: JSON.stringify(record.lo),
      soNgay: stat.soNgay,
      soLo: stat.soLo,
      updatedAt: `${day}T01:00:00.000Z`,
      updatedBy: 'admin',
      nguon: 'theodoi-sl',
    } satisfies StoredTracking,
  }
}

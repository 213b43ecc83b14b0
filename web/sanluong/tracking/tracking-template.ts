// The tracking workbook of the shown year to fill in: with what was imported before, or else with the accepted harvest,
// the plan and the lots of the catalog.
import { showAlert } from '#components/dialog'
import { LOS } from '#sanluong/page'
import { lotKeyOf } from '#sanluong/core/lot-key'
import { receptionPointOf } from '#sanluong/core/names'
import type { LotRow, YieldTracking } from '#records/yield-tracking'
import { saveSheets } from '#utils/papers/excel'
import { readNumber } from '#utils/numbers'
import { byText } from '#utils/text'
import { daysOfYear } from './core/season'
import { COMPANY_CODE, DOI, THANG } from './core/series'
import { trackingSheets } from './core/tracking-sheet'
import { SEASON_SHARES } from './constants'
import { SanluongTheoDoi, shownYear, trackedYear } from './tracking'

/**
 * Takes the first run of digits in the point's name, or an empty text if there is no name or no
 * digit. A lot with an empty point is later left out of the list of reception points.
 */
const pointNumber = (code: string | undefined) => /\d+/.exec(receptionPointOf(code)?.ten_to ?? '')?.[0] ?? ''

function blank(year: number): YieldTracking {
  const { actuals, plan = {} } = trackedYear(year)
  const lo = LOS.flatMap((lot): LotRow[] => {
    const loKey = lotKeyOf(lot.idvc_danhmuc_lo)
    // The lot key begins with its team's code, as VA1 does with VA; a lot that fits no team is
    // dropped.
    const doi = DOI.find((code) => loKey.startsWith(code))
    // An empty or unreadable year becomes 0, and such lots are left out like those whose tapping
    // begins after the asked year.
    const begun = Number(lot.namCaoThucTe) || 0
    if (!doi || !begun || begun > year) return []
    // The first year of tapping counts as age 1, so a lot begun in 2022 is 5 in 2026.
    return [
      {
        loKey,
        ma: lot.idvc_danhmuc_lo,
        doi,
        to: pointNumber(lot.idbophan),
        dienTich: readNumber(lot.dienTich),
        tuoi: year - begun + 1,
        thang: THANG.map(() => 0),
      },
    ]
  }).sort(byText(({ ma }) => ma))
  // The daily rows cover the whole year, with 0 where no harvest was accepted, and the season's
  // keys run from 1 to 12 while SEASON_SHARES counts from 0.
  return {
    nam: year,
    ngayCuoi: actuals?.ngayCuoi ?? '',
    hsNam: null,
    kh: plan,
    uoc: {},
    mua: { [year]: Object.fromEntries(SEASON_SHARES.map((share, at) => [at + 1, share])) },
    curve: [],
    hsLn: null,
    mhThamSo: {},
    ngay: daysOfYear(year).map((d) => ({
      d,
      ...Object.fromEntries([COMPANY_CODE, ...DOI].map((column) => [column, actuals?.ngay[d]?.[column] ?? 0])),
    })),
    lo,
  }
}

export async function saveTrackingTemplate() {
  // The year is held fast here, because somebody may choose another one while the reads are under
  // way.
  const year = shownYear()
  // What is missing here would come back as zeros with the filled-in workbook.
  await Promise.all([SanluongTheoDoi.taiThuc(year), SanluongTheoDoi.taiKH(year), SanluongTheoDoi.load(year)])
  // The three reads do not reject when they fail; they only note the part in failed, so it has to
  // be looked up after the wait.
  if (trackedYear(year).failed.size)
    return showAlert(`Chưa tải đủ số liệu năm ${year} nên chưa tạo được file mẫu. Bấm ↻ rồi thử lại.`)
  return saveSheets(trackingSheets(trackedYear(year).record ?? blank(year)), `theo-doi-san-luong-${year}.xlsx`)
}

// `SanluongDuBao`: what the coming years yield, and what the handovers of planning take away. Reckoned from what planning
// and yield tracking have read; nothing is stored.
import { redraw } from '#components/screens'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { panelsOn } from '#sanluong/catalogs'
import { SanluongQuyHoach } from '#sanluong/planning/planning'
import { SanluongTheoDoi } from '#sanluong/tracking/tracking'
import { thisYear } from '#utils/dates'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { readNumber } from '#utils/numbers'
import { anchorOf, forecastOf, lossesOf, yieldTable } from './core/forecast'

export type ForecastView = 'dubao' | 'tacdong'
export const forecastChoice = { view: 'dubao' as ForecastView, heSo: 1 }

export const planningLinks = () => SanluongQuyHoach.getLinks()
const anchorIn = (year: number) =>
  anchorOf({
    actuals: SanluongTheoDoi.thuc(year),
    estimate: SanluongTheoDoi.uocNam('Cty', year),
    plan: SanluongTheoDoi.khApp('Cty', year),
    shares: SanluongTheoDoi.muaChuan(year),
  })

/**
 * The present year decides the level, whatever year the tracking tab shows. In its first weeks, while nobody can tell the
 * year yet, the one before does: on New Year's Day the forecast would leap to the norm.
 */
function anchor() {
  const [now, before] = [anchorIn(thisYear()), anchorIn(thisYear() - 1)]
  return before.co && !now.co ? before : now
}
function table() {
  const [now, before] = [SanluongTheoDoi.curve(thisYear()), SanluongTheoDoi.curve(thisYear() - 1)]
  return yieldTable(now.length ? now : before)
}

/** What the level and the curve rest on. */
export async function readYears() {
  const read = (year: number) =>
    Promise.all([SanluongTheoDoi.taiThuc(year), SanluongTheoDoi.taiKH(year), SanluongTheoDoi.load(year)])
  const year = thisYear()
  await read(year)
  if (!anchorIn(year).co || !SanluongTheoDoi.curve(year).length) await read(year - 1)
}

export const SanluongDuBao = {
  /** A name that others call; nothing is left to set up. */
  init: () => SanluongDuBao,
  async open() {
    redraw()
    if (!SanluongQuyHoach.isLoaded()) await SanluongQuyHoach.load()
    redraw()
  },
  render: redraw,
  duBao: () => forecastOf(planningLinks(), table(), anchor(), forecastChoice.heSo),
  tacDong: () => lossesOf(planningLinks(), panelsOn(), lotKeyNow, table(), SanluongDuBao.duBao().hs),
  /** True while the real yield of the technical department shapes the forecast. */
  coDuongThuc: () => table().real,
  setHeSo(typed: unknown) {
    const factor = readNumber(typed)
    if (factor === null || factor < 0.01 || factor > 99) notify('Hệ số hiệu chỉnh phải từ 0,01 đến 99.', 'warning')
    else forecastChoice.heSo = factor
    redraw()
  },
  setView(view: ForecastView) {
    forecastChoice.view = view
    redraw()
  },
  exportXlsx: async () => (await import('./forecast-export')).exportForecast(),
}

publish({ SanluongDuBao })

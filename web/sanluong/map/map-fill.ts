// The lots of the map by their status, their open alerts or their yield.
import { getPlots } from '#sanluong/page'
import { redraw } from '#components/screens'
import { SanluongAlerts } from '#sanluong/alerts/alerts'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { loadLoYield, lotYields } from '#sanluong/yield/lot-yield'
import { SanluongMap } from './lot-map'
import { mapParts } from './map-layers'
import type { Plot } from '#records/plots'
import type { LotYieldRecord } from '#records/yield-tables'
import { deviceText } from '#utils/device-store'
import { publish } from '#utils/modules'
import { notify } from '#utils/notify'
import { plotCode } from './map-plots'
import { plotAlerts } from './plot-alerts'
import { barButton } from './map-button'
import { type Colouring, colourLots, currentColouring } from './map-colouring'

type Tier = 'high' | 'mid' | 'low'
/** Lots at each end of the ranking. */
const LOTS_AT_EACH_END = 50

/** By lot key, for lots with a yield. Lots that are tapped no more keep their row of an earlier year: it does not count. */
export function yieldTiers(table: Record<string, Partial<LotYieldRecord>>): Map<string, Tier> {
  // Rows without a year count as 0 here, so a table in which no row has a year gives 0 as the
  // latest.
  const rows = Object.entries(table)
  const latest = rows.reduce((last, [, { year = 0 }]) => Math.max(last, year), 0)
  const best = new Map<string, number>()
  for (const [code, { qk = 0, nangsuat = 0, year }] of rows) {
    const key = lotKeyNow(code)
    // A row without a year counts as current; one with an earlier year than the latest is dropped.
    // Codes that lead to the same key share one entry, which keeps the highest yield: 1800 and
    // then 2100 leave 2100. A yield of 0 never gets in, because it must exceed the 0 assumed for a
    // new key.
    if (key && qk > 0 && (!year || year === latest) && nangsuat > (best.get(key) ?? 0)) best.set(key, nangsuat)
  }
  const ranked = [...best].sort((a, b) => b[1] - a[1])
  // The top end is tested first and wins where the ends overlap. With 120 lots, places 0–49 are
  // high, 50–69 mid and 70–119 low; with 60 lots, 50 are high, the last 10 low and none is mid.
  return new Map(
    ranked.map(([key], place) => [
      key,
      place < LOTS_AT_EACH_END ? 'high' : place >= ranked.length - LOTS_AT_EACH_END ? 'low' : 'mid',
    ]),
  )
}

let tiers = new Map<string, Tier>()
let loading = false

/**
 * The first redraw shows the waiting label on the button, the second one takes it away. The tiers
 * are replaced as a whole, from whatever the table holds after loading; the message depends on the
 * loaded flag.
 */
async function ensureNsLayer() {
  loading = true
  redraw()
  await loadLoYield()
  loading = false
  tiers = yieldTiers(lotYields.table)
  if (!lotYields.loaded) notify('Không tải được năng suất các lô. Kiểm tra mạng rồi bấm lại.', 'error')
  if (deviceText('debug') === '1') console.log('[map] lots with a yield:', tiers.size)
  redraw()
}

/**
 * The key has to be made by the same function as in yieldTiers, or no lot would find its tier.
 */
const slNsTier = (plot: Plot) => tiers.get(lotKeyNow(plotCode(plot))) ?? 'none'

/**
 * The most urgent alert decides: one overdue alert outweighs all others, and one in progress or
 * pending outweighs those of any other status, which count as new.
 */
function slAlertTier(plot: Plot) {
  const alerts = plotAlerts(plot)
  if (alerts.some((alert) => SanluongAlerts.isOverdue(alert))) return 'overdue'
  if (alerts.some(({ status }) => status === 'inprogress' || status === 'pending')) return 'inprogress'
  return alerts.length ? 'new' : 'none'
}

const layers = {
  status: { id: 'mlStatus', label: '🎨 Trạng thái' },
  alert: { id: 'mlAlert', label: '⚠️ Cảnh báo' },
  nangsuat: { id: 'mlNangsuat', label: '📊 Năng suất' },
}
export type FillLayer = keyof typeof layers

export async function setMapLayer(name: FillLayer) {
  // A new object for each press serves as its token: after the wait for the yields, the colours
  // are set only if this very object is still the current colouring. A slow load therefore can't
  // paint over a layer chosen meanwhile. For the status layer the function passed along has no
  // effect.
  const own: Colouring = {
    name,
    async draw() {
      if (name === 'nangsuat') await ensureNsLayer()
      if (currentColouring() === own) SanluongMap.setColorMode(name, name === 'alert' ? slAlertTier : slNsTier)
    },
  }
  await colourLots(own)
}

// Evaluated at each drawing, so the label and the pressed state follow the loading flag and the
// current colouring.
mapParts.fill = () =>
  (Object.keys(layers) as FillLayer[]).map((name) =>
    barButton({
      id: layers[name].id,
      label: name === 'nangsuat' && loading ? '⏳ Đang tải…' : layers[name].label,
      on: currentColouring().name === name,
      press: () => setMapLayer(name),
    }),
  )

/** For the console: why does a lot have its colour in the yield layer? */
function dbgTier(keyword: string) {
  const plots = getPlots()
  if (!plots.length) return 'EudrPlots chưa nạp — vào tab Bản đồ, bấm 📊 Năng suất rồi chạy lại.'
  if (!tiers.size) return 'Chưa tính bậc — bấm 📊 Năng suất trước rồi chạy lại.'
  // Both sides are compared in upper case, and a part of a code, name or id is enough.
  const wanted = String(keyword).toUpperCase()
  const lines = plots
    .filter(({ code, loCode, name, id }) => [code, loCode, name, id].some((one) => one?.toUpperCase().includes(wanted)))
    .map((plot) => {
      const nk = lotKeyNow(plotCode(plot))
      const row = Object.entries(lotYields.table).find(([code]) => lotKeyNow(code) === nk)?.[1]
      const { name, code, loCode, area } = plot
      const tierKhoa = tiers.get(nk) ?? 'none'
      const facts = { name, code, loCode, area, nk, qk: row?.qk ?? 'KHÔNG-CÓ', tier: slNsTier(plot), tierKhoa }
      return Object.entries(facts)
        .map(([fact, value]) => `${fact}=${value}`)
        .join(' | ')
    })
  return lines.join('\n') || `Không thấy plot khớp "${keyword}" (tổng ${plots.length} plot).`
}

publish({ setMapLayer, ensureNsLayer, slNsTier, slAlertTier, dbgTier })

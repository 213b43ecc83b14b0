// The open alerts of a piece of the garden map.
import { type Alert, SanluongAlerts } from '#sanluong/alerts/alerts'
import { lotKeyNow } from '#sanluong/lots/lot-codes'
import { catalogVersion } from '#sanluong/page'
import type { Plot } from '#records/plots'

/** By lot key: the map asks for each of a thousand lots. */
let known: { of: readonly Alert[]; generation: number; lots: Map<string, Alert[]> } | undefined
function byLot(alerts: readonly Alert[]) {
  if (known?.of !== alerts || known.generation !== catalogVersion) {
    const lots = new Map<string, Alert[]>()
    for (const alert of alerts) {
      const key = lotKeyNow(alert.lotId)
      const own = lots.get(key)
      if (own) own.push(alert)
      else lots.set(key, [alert])
    }
    known = { of: alerts, generation: catalogVersion, lots }
  }
  return known.lots
}

/** The open alerts of a lot, whichever of its codes they name. */
export function plotAlerts(plot?: Pick<Plot, 'loCode' | 'code' | 'id'> | null) {
  const all = SanluongAlerts.getActive()
  const lots = byLot(all)
  const keys = new Set([plot?.loCode, plot?.code, plot?.id].map(lotKeyNow).filter(Boolean))
  const found = [...keys].flatMap((key) => lots.get(key) ?? [])
  return found.length > 1 ? all.filter((alert) => found.includes(alert)) : found // in their order
}
export const slHasAlert = (plot: Plot) => plotAlerts(plot).length > 0

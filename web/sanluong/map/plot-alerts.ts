// The open alerts of a piece of the garden map.
import { type Alert, SanluongAlerts } from '#sanluong/alerts/alerts'
import { _loKeyOf } from '#sanluong/core/lot-key'
import type { Plot } from '#records/plots'

/** By lot key: the map asks for each of a thousand lots. */
const known = new WeakMap<readonly Alert[], Map<string, Alert[]>>()
function byLot(alerts: readonly Alert[]) {
  let lots = known.get(alerts)
  if (!lots) {
    lots = new Map()
    for (const alert of alerts) {
      const key = _loKeyOf(alert.lotId)
      const own = lots.get(key)
      if (own) own.push(alert)
      else lots.set(key, [alert])
    }
    known.set(alerts, lots)
  }
  return lots
}

/** The open alerts of a lot, whichever of its codes they name. */
export function plotAlerts(plot?: Pick<Plot, 'loCode' | 'code' | 'id'> | null) {
  const all = SanluongAlerts.getActive()
  const lots = byLot(all)
  const keys = new Set([plot?.loCode, plot?.code, plot?.id].map(_loKeyOf).filter(Boolean))
  const found = [...keys].flatMap((key) => lots.get(key) ?? [])
  return found.length > 1 ? all.filter((alert) => found.includes(alert)) : found // in their order
}
export const slHasAlert = (plot: Plot) => plotAlerts(plot).length > 0

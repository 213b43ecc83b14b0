// The open alerts of a piece of the garden map.
import { SanluongAlerts } from '#sanluong/alerts/alerts'
import { _loKeyOf } from '#sanluong/core/lot-key'
import type { Plot } from '#records/plots'

/** The open alerts of a lot, whichever of its codes they name. */
export function plotAlerts(plot?: Pick<Plot, 'loCode' | 'code' | 'id'> | null) {
  const keys = new Set([plot?.loCode, plot?.code, plot?.id].map(_loKeyOf).filter(Boolean))
  if (!keys.size) return []
  return SanluongAlerts.getActive().filter(({ lotId }) => keys.has(_loKeyOf(lotId)))
}
export const slHasAlert = (plot: Plot) => plotAlerts(plot).length > 0

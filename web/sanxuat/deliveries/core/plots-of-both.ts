// Two people tick plots of one delivery note: each keeps what the other one ticked.
import type { DeliveryNote } from '#records/delivery-notes'
import { merge } from '#utils/together/merge'

type Plots = Partial<Pick<DeliveryNote, 'plotIds' | 'plotNames'>>
/** Names stand beside their ids, in the same order. */
const rowsOf = ({ plotIds = [], plotNames = [] }: Plots) => plotIds.map((id, at) => ({ id, name: plotNames[at] ?? id }))

/** `shown`: the note as the form was opened. Nothing where its plots were not changed; older notes have their names alone. */
export function plotsOfBoth(shown: Plots, mine: Plots, stored: Plots): Plots {
  if (!mine.plotIds || !stored.plotIds) return {}
  const rows = merge({ shown: rowsOf(shown), mine: rowsOf({ ...shown, ...mine }), stored: rowsOf(stored) })
  return { plotIds: rows.map(({ id }) => id), plotNames: rows.map(({ name }) => name) }
}

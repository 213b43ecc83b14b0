// A container that is still being packed weighs what its lots weigh: theirs may be corrected after the packing. What was
// declared or has left keeps its kilograms, and so do its lots.
import { isDeepStrictEqual } from 'node:util'
import { reader } from '#backend/rules/lot-verdicts'
import { shipmentFields, unitWeight } from '#eudr/containers/core/shipped'
import { containerSettled } from '#eudr/settled'
import { type Container, CONTAINERS } from '#records/containers'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { round, sum } from '#utils/numbers'
import { onWrite } from './index'

onWrite(FINISHED_LOTS, ({ backend: { documents }, id, before, after }) => {
  const [was, is] = [before, after] as (FinishedLot | null)[]
  if (!was || !is || is.latexStorage || unitWeight(was) === unitWeight(is)) return
  const { earlier: find } = reader(documents)
  const holding = find(CONTAINERS, 'lotIds', 'array-contains', id) as unknown as Container[]
  const weighed = holding.map((container): Container => {
    if (!container.lotEntries?.length || containerSettled(container, find)) return container
    const lotEntries = container.lotEntries.map((entry) =>
      entry.lotId === id ? { ...entry, weight: round(entry.bales * unitWeight(is), 2) } : entry,
    )
    return { ...container, lotEntries, totalWeight: round(sum(lotEntries.map(({ weight }) => weight)), 2) }
  })
  for (const [at, { lotEntries, totalWeight, id: container }] of weighed.entries())
    if (!isDeepStrictEqual(lotEntries, holding[at]!.lotEntries))
      documents.update(`${CONTAINERS}/${container}`, { lotEntries, totalWeight })
  // The store reads there what has left it.
  if (is.eudrShippedBales) documents.update(`${FINISHED_LOTS}/${id}`, shipmentFields({ ...is, id }, weighed))
})

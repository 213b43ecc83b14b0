// A lot says how many of its tanks name no gardens: what it declares are those of the others alone.
import { isDeepStrictEqual } from 'node:util'
import type { Condition } from '#backend/documents/admin'
import { joinPath } from '#backend/documents/values'
import { namesItsGardens, tanksOf, tracingOf } from '#backend/eudr/rules/lot-gardens'
import { readerFor } from '#backend/rules/reader'
import type { Backend } from '#backend/services'
import { BLENDING, type BlendingTank } from '#records/blending'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { PRODUCTION_BATCHES } from '#records/production-batches'
import { onChange, onWrite } from '#backend/jobs/index'

/**
 * Works the counts out from the tanks as they are stored now, and writes only if the lot says
 * otherwise, so that a correct lot is left alone.
 */
function count({ documents }: Backend, id: string, lot: Partial<FinishedLot>) {
  const tracing = tracingOf(lot, (tank) => documents.get<BlendingTank>(`${BLENDING}/${tank}`), readerFor(documents).get)
  if (!isDeepStrictEqual(lot.tracing, tracing)) documents.update(`${FINISHED_LOTS}/${id}`, { tracing })
}

onWrite(FINISHED_LOTS, ({ backend, id, before, after, judged }) => {
  // The lot's own tracing is part of the comparison: a page that sends other counts, and changes
  // nothing else, still sets off a recount.
  const told = (lot: FinishedLot | null) => [tanksOf(lot ?? {}), lot?.topUps ?? [], lot?.hoBanh ?? {}, lot?.tracing]
  if (judged && after && tanksOf(after).length && !isDeepStrictEqual(told(before), told(after)))
    count(backend, id, after)
})

/** Its gardens may have been found later. */
onWrite(BLENDING, ({ backend, id, before, after }) => {
  const { documents } = backend
  const { get } = readerFor(documents)
  // Only a change between naming gardens and naming none alters a count; a second garden does not.
  // A deleted tank is compared as null.
  if (!before || namesItsGardens(before, get) === namesItsGardens(after ?? null, get)) return
  const lots = documents.list(FINISHED_LOTS, { where: [['blendingRefs', 'array-contains', id]] })
  // The query above looks in blendingRefs alone. Latex stores may name the tank in their daily
  // fills, so they are all listed and filtered by tanksOf.
  const latex = documents.list(FINISHED_LOTS, { where: [['latexStorage', '==', true]] })
  for (const lot of [...lots, ...latex.filter(({ data }) => tanksOf(data).includes(id))])
    count(backend, lot.id, lot.data)
})

/** A batch may get its tank after its bales were packed. */
onChange(PRODUCTION_BATCHES, ['sourceTankId'], ({ backend, id }) => {
  // hoBanh is keyed by batch, so this finds the lots that hold more than 0 of it.
  const holding: Condition = [joinPath(['hoBanh', id]), '>', 0]
  for (const lot of backend.documents.list(FINISHED_LOTS, { where: [holding] }))
    if (tanksOf(lot.data).length) count(backend, lot.id, lot.data)
})

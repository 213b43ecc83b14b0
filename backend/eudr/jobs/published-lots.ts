// Lots whose result buyers read say so: packing fills up others, whose bales are still to be tested.
import { isTested } from '#backend/chatluong/rules/lot-verdicts'
import { readerFor } from '#backend/rules/reader'
import { lotsNumbered } from '#backend/chatluong/rules/sampled-lots'
import type { Backend } from '#backend/services'
import { publishedOf } from '#backend/eudr/trace/journey'
import { readAll, readOne } from '#backend/eudr/trace/records'
import { FINISHED_LOTS } from '#records/finished-lots'
import { SAMPLES } from '#records/laboratory'
import type { SvrSample } from '#records/laboratory-samples'
import { LOT_RESULTS, type LotResult } from '#records/quality-reports'
import { lotsOfSample } from '#sanxuat/lots/core/known-by'
import { onChange, onWrite } from '#backend/jobs/index'

function tell(documents: Backend['documents'], id: string | undefined) {
  const lot = readOne(documents, FINISHED_LOTS, id)
  if (!lot) return
  const published =
    readAll<LotResult & { id: string }>(documents, LOT_RESULTS, { where: [['lotId', '==', lot.id]] }).length > 0
  if (!!lot.published !== published) documents.update(`${FINISHED_LOTS}/${lot.id}`, { published })
}

onWrite(LOT_RESULTS, ({ backend, before, after }) => {
  const ids = [before, after].map((result) => (result as LotResult | null)?.lotId)
  if (ids[0] !== ids[1]) for (const id of ids) tell(backend.documents, id)
})

/** Older results name no lot: after a change of its grade nobody would find those of a lot that had failed. */
onChange(FINISHED_LOTS, ['product', 'grade'], ({ backend: { documents }, id, before }) => {
  for (const { id: result, lotId } of publishedOf(documents, { ...before, id }))
    if (!lotId) documents.update(`${LOT_RESULTS}/${result}`, { lotId: id })
  // The next lot of that grade would get its number, and with it the results of its sample.
  const { product, sampledAs = [] } = before
  if (!before.batchNM || !product || sampledAs.includes(product)) return
  const samples = readAll(documents, SAMPLES, { where: [['batchNM', '==', before.batchNM]] })
  const from = readerFor(documents)
  const others = lotsNumbered(from.earlier, String(before.batchNM)).filter((lot) => lot.id !== id)
  const lots = [{ ...before, id }, ...others]
  // A hidden one with results is the lot's still.
  const counts = (one: SvrSample) => !one.deletedAt || isTested(from, one)
  if (samples.some((one) => lotsOfSample(one, lots, samples).some((lot) => lot.id === id) && counts(one)))
    documents.update(`${FINISHED_LOTS}/${id}`, { sampledAs: [...sampledAs, product] })
})

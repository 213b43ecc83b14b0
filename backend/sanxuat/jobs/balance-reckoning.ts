// The material balance of some days, from the records as they stand: done in a thread beside.
import { onThread } from '#backend/threads/index'
import { BLENDING, type Tank } from '#records/blending'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { BALE_TYPES, type BaleType } from '#records/packaging'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { usualBaleType } from '#sanxuat/bales/core/bales'
import { balanceOfDays, baleWeights, batchSpans } from '#sanxuat/material-balance/core/tank-balance'

export const balanceDays = onThread(
  import.meta.url,
  'balanceDays',
  (documents, { factory, from, to }: { factory: string; from: string; to: string }) => {
    // With both days given it reads the records dated from the first to the last, ends included;
    // without them the whole collection. The id is put in last, so a field of that name in the
    // record cannot replace the document's own.
    const list = <Row>(name: string, first?: string | Date, last?: string | Date) =>
      documents
        .list<object>(
          name,
          first && last
            ? {
                where: [
                  ['date', '>=', first],
                  ['date', '<=', last],
                ],
              }
            : {},
        )
        .map(({ id, data }) => ({ ...data, id }) as Row)
    const types = list<BaleType & { deletedAt?: unknown }>(BALE_TYPES)
    // A type without a status counts as active. This choice serves to find the usual type alone;
    // the weights below come from the full list.
    const used = types.filter(({ status, deletedAt }) => !deletedAt && (!status || status === 'active'))
    // Lots are read without days, so bales packed after the last day reach the reckoning too.
    // Batches are read once for each span that batchSpans gives, and the rows joined into one
    // list.
    return balanceOfDays({
      factory,
      from,
      to,
      tanks: list<Tank>(BLENDING, from, to),
      batches: batchSpans(from, to).flatMap((days) => list<ProductionBatch>(PRODUCTION_BATCHES, ...days)),
      lots: list<FinishedLot>(FINISHED_LOTS),
      baleWeight: baleWeights(types, usualBaleType(used)), // those no longer used weigh what they weighed
    }).days
  },
)

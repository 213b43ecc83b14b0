// Raw material and product by day for the factories' balance. A day is kept until a tank, batch or lot of it changes; what is
// missing of the last weeks comes back at night.
import type { Backend } from '#backend/services'
import { BALANCE_DAYS, BALANCE_FORM, type BalanceDay, balanceDayId, MOST_BALANCE_DAYS } from '#records/balance-days'
import { BLENDING, type BlendingTank, type Tank } from '#records/blending'
import { factories, type FactoryCode } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { BALE_TYPES, type BaleType } from '#records/packaging'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { usualBaleType } from '#sanxuat/bales/core/bales'
import { balanceOfDays, baleWeights, batchSpans } from '#sanxuat/material-balance/core/tank-balance'
import { addDays, dayOf, daysFrom, today } from '#utils/dates'
import { daily, onWrite } from './index'

const codes = Object.keys(factories) as FactoryCode[]

/** Reckons and keeps these days. Read and written in one go: what changes meanwhile comes after it. */
export function keepBalanceDays({ documents }: Backend, factory: string, from: string, to: string) {
  // Filters by date only when both ends are given; otherwise the whole collection is read. The
  // document's id is put in last, so a stored field of that name cannot replace it.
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
  const types = list<BaleType & { deletedAt?: unknown }>(BALE_TYPES).filter(
    ({ status, deletedAt }) => !deletedAt && (!status || status === 'active'),
  )
  // Tanks are limited to the days asked, batches to the spans that batchSpans derives from them;
  // lots are read whole, whatever their date.
  const { days } = balanceOfDays({
    factory,
    from,
    to,
    tanks: list<Tank>(BLENDING, from, to),
    batches: batchSpans(from, to).flatMap((days) => list<ProductionBatch>(PRODUCTION_BATCHES, ...days)),
    lots: list<FinishedLot>(FINISHED_LOTS),
    baleWeight: baleWeights(types, usualBaleType(types)),
  })
  const about = { cdVer: BALANCE_FORM, factory, computedAt: new Date() }
  // The path follows from factory and day, so reckoning a day again writes to the same document.
  documents.commit(
    days.map((day) => ({
      set: `${BALANCE_DAYS}/${balanceDayId(factory, day.date)}`,
      data: { ...about, ...day } satisfies BalanceDay,
    })),
  )
}

// ---- what makes a kept day old

/** A record without a factory belongs to whichever looks at it. */
function drop({ documents }: Backend, factory: string | undefined, day: string) {
  if (!day) return
  for (const code of factory ? [factory] : codes) {
    const path = `${BALANCE_DAYS}/${balanceDayId(code, day)}`
    if (documents.get(path)) documents.delete(path)
  }
}

function dropTank(backend: Backend, tank: BlendingTank | null) {
  if (tank) drop(backend, tank.factory, tank.date)
}

/**
 * A batch touches two days: its own and that of the tank it came from, which may be another. The
 * tank is looked up as it stands now; one that is gone drops nothing.
 */
function dropBatch(backend: Backend, batch: ProductionBatch | null) {
  if (!batch) return
  drop(backend, batch.factory, dayOf(batch.date))
  if (batch.sourceTankId) dropTank(backend, backend.documents.get<BlendingTank>(`${BLENDING}/${batch.sourceTankId}`))
}

onWrite(BLENDING, ({ backend, before, after }) => {
  // Both versions count: a tank moved from 3 to 5 May makes both days old.
  for (const tank of [before, after]) dropTank(backend, tank as BlendingTank | null)
})

onWrite(PRODUCTION_BATCHES, ({ backend, before, after }) => {
  for (const batch of [before, after]) dropBatch(backend, batch as ProductionBatch | null)
})

onWrite(FINISHED_LOTS, ({ backend, before, after }) => {
  const lots = [before, after].map((lot) => (lot ?? {}) as Partial<FinishedLot>)
  // The keys of hoBanh are batch ids. Those of both versions are joined, so a batch taken out of
  // the lot drops its day too, and one found in both is handled once.
  for (const id of new Set(lots.flatMap(({ hoBanh = {} }) => Object.keys(hoBanh))))
    dropBatch(backend, backend.documents.get<ProductionBatch>(`${PRODUCTION_BATCHES}/${id}`))
  for (const id of new Set(lots.flatMap(({ blendingRefs = [] }) => blendingRefs)))
    dropTank(backend, backend.documents.get<BlendingTank>(`${BLENDING}/${id}`))
})

onWrite(BALE_TYPES, ({ backend: { documents }, before, after }) => {
  // Bale weights go into the balance of whichever factory is reckoned, so a new weight or status
  // clears all kept days. Other edits, such as a new name, stop here.
  if (before?.baleWeight === after?.baleWeight && before?.status === after?.status) return
  const kept = documents.list(BALANCE_DAYS)
  if (kept.length) documents.commit(kept.map(({ id }) => ({ delete: `${BALANCE_DAYS}/${id}` })))
})

// ---- at night

daily('material balance', '02:50', async (backend) => {
  const last = addDays(today(), -1)
  // The window counts yesterday itself, hence the 1: were MOST_BALANCE_DAYS 10, it would begin
  // nine days before yesterday.
  const days = daysFrom(addDays(last, 1 - MOST_BALANCE_DAYS), last)
  for (const factory of codes) {
    if (factories[factory].line !== 'field-latex') continue
    const missing = days.filter((day) => !backend.documents.get(`${BALANCE_DAYS}/${balanceDayId(factory, day)}`))
    // One run covers everything from the first gap to the last: with the 3rd and the 7th missing,
    // the 4th to the 6th are reckoned again as well.
    if (missing.length) keepBalanceDays(backend, factory, missing[0]!, missing.at(-1)!)
    await new Promise(setImmediate) // others get their answers
  }
})

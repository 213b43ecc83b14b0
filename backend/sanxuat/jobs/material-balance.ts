// Raw material and product by day for the factories' balance. A day is kept until a tank, batch or lot of it changes; what is
// missing of the last weeks comes back at night.
import type { Backend } from '#backend/services'
import { BALANCE_DAYS, BALANCE_FORM, type BalanceDay, balanceDayId, MOST_BALANCE_DAYS } from '#records/balance-days'
import { BLENDING, type BlendingTank } from '#records/blending'
import { factories, type FactoryCode } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { BALE_TYPES } from '#records/packaging'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { addDays, dayOf, daysFrom, today } from '#utils/dates'
import { balanceDays } from './balance-reckoning'
import { daily, onWrite } from '#backend/jobs/index'

const codes = Object.keys(factories) as FactoryCode[]

/** Days that became old while they were reckoned; `ALL` stands for every one. */
const old = new Set<Set<string>>()
const ALL = ''

/** Reckons and keeps these days. What changes meanwhile is reckoned again. */
export async function keepBalanceDays(backend: Backend, factory: string, from: string, to: string) {
  const about = { cdVer: BALANCE_FORM, factory }
  let missing = daysFrom(from, to)
  // A pass takes the whole span from the first missing day to the last, so days between them are
  // reckoned once more. The loop ends when no missing day has changed during its pass.
  while (missing.length) {
    const changed = new Set<string>()
    // Has to stand in `old` before anything is read: a change between the reading and the commit
    // would otherwise go unnoticed, and outdated figures would be kept.
    old.add(changed)
    try {
      // Taken before the reading, so that the stamp is not later than the data it speaks for.
      const computedAt = new Date()
      const days = await balanceDays(backend, { factory, from: missing[0]!, to: missing.at(-1)! })
      const isOld = (day: string) => changed.has(ALL) || changed.has(balanceDayId(factory, day))
      // Nothing is awaited between this check and the commit, so no change can slip in between
      // them.
      backend.documents.commit(
        days
          .filter(({ date }) => !isOld(date))
          .map((day) => ({
            set: `${BALANCE_DAYS}/${balanceDayId(factory, day.date)}`,
            data: { ...about, computedAt, ...day } satisfies BalanceDay,
          })),
      )
      missing = missing.filter(isOld)
    } finally {
      // Also after a failure, or the set would stay in `old` and go on collecting days for nobody.
      old.delete(changed)
    }
  }
}

// ---- what makes a kept day old

/** A record without a factory belongs to whichever looks at it. */
function drop({ documents }: Backend, factory: string | undefined, day: string) {
  if (!day) return
  for (const code of factory ? [factory] : codes) {
    const id = balanceDayId(code, day)
    // Marked even if no such day is kept, as the one being reckoned may not be stored yet.
    for (const days of old) days.add(id)
    const path = `${BALANCE_DAYS}/${id}`
    if (documents.get(path)) documents.delete(path)
  }
}

function dropTank(backend: Backend, tank: BlendingTank | null) {
  if (tank) drop(backend, tank.factory, tank.date)
}

/**
 * A batch counts for the day of its tank as well as its own: one of 2 March from a tank of 1 March
 * clears both.
 */
function dropBatch(backend: Backend, batch: ProductionBatch | null) {
  if (!batch) return
  drop(backend, batch.factory, dayOf(batch.date))
  if (batch.sourceTankId) dropTank(backend, backend.documents.get<BlendingTank>(`${BLENDING}/${batch.sourceTankId}`))
}

onWrite(BLENDING, ({ backend, before, after }) => {
  // Before and after, since a tank moved to another day or factory makes both places old.
  for (const tank of [before, after]) dropTank(backend, tank as BlendingTank | null)
})

onWrite(PRODUCTION_BATCHES, ({ backend, before, after }) => {
  for (const batch of [before, after]) dropBatch(backend, batch as ProductionBatch | null)
})

onWrite(FINISHED_LOTS, ({ backend, before, after }) => {
  const lots = [before, after].map((lot) => (lot ?? {}) as Partial<FinishedLot>)
  // Batches and tanks of both versions, so that one taken out of the lot is reckoned anew, too.
  for (const id of new Set(lots.flatMap(({ hoBanh = {} }) => Object.keys(hoBanh))))
    dropBatch(backend, backend.documents.get<ProductionBatch>(`${PRODUCTION_BATCHES}/${id}`))
  for (const id of new Set(lots.flatMap(({ blendingRefs = [] }) => blendingRefs)))
    dropTank(backend, backend.documents.get<BlendingTank>(`${BLENDING}/${id}`))
})

onWrite(BALE_TYPES, ({ backend: { documents }, before, after }) => {
  // Another name changes no figures. A new weight or status may touch any day, and which ones used
  // the type is not looked up: all kept days go, and reckonings under way start over.
  if (before?.baleWeight === after?.baleWeight && before?.status === after?.status) return
  for (const days of old) days.add(ALL)
  const kept = documents.list(BALANCE_DAYS)
  if (kept.length) documents.commit(kept.map(({ id }) => ({ delete: `${BALANCE_DAYS}/${id}` })))
})

// ---- at night

daily('material balance', '02:50', async (backend) => {
  // The span ends yesterday and holds MOST_BALANCE_DAYS days, both ends counted: with 3 it would
  // begin two days before yesterday.
  const last = addDays(today(), -1)
  const days = daysFrom(addDays(last, 1 - MOST_BALANCE_DAYS), last)
  for (const factory of codes) {
    if (factories[factory].line !== 'field-latex') continue
    const formOf = (day: string) =>
      backend.documents.get<BalanceDay>(`${BALANCE_DAYS}/${balanceDayId(factory, day)}`)?.cdVer ?? 0
    // A day that is not kept counts as form 0, so missing days and those of an older form are
    // found alike.
    const missing = days.filter((day) => formOf(day) < BALANCE_FORM)
    if (missing.length) await keepBalanceDays(backend, factory, missing[0]!, missing.at(-1)!)
  }
})

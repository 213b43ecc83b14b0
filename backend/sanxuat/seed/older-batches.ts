// Batches from before the days that the sample factories have in detail: enough for their balance. Each tank's bales lie in the
// lots that name it.
import type { Tank } from '#records/blending'
import { factories, type FactoryCode } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { batchCode, runOfTankCode } from '#sanxuat/batches/core/batch-tanks'
import { instantOf } from '#utils/dates'
import { sum } from '#utils/numbers'
import { dice } from '#backend/seed/dice'
import type { SampleRecords } from '#backend/seed/index'

/**
 * Turns dry kilograms into whole bales and back into the output weight, so it has to match the
 * weight of bale type b3333.
 */
const BALE_KG = 33.33

type Lots = readonly { id: string; data: FinishedLot }[]

/** Each lot takes of a tank's bales what it has room for beside those that `records` give it already. */
export function packedInto(lots: Lots, bales: number, records: SampleRecords) {
  // What one lot takes is gone for the next, so the order of `lots` decides which fill first. With
  // 200 bales and two lots of 144, the first holding 100 already, the first takes 44 and the
  // second 144; 12 stay unassigned.
  let left = bales
  return lots.flatMap(({ id, data: { totalBales = 0 } }) => {
    const { hoBanh = {} } = (records[`${FINISHED_LOTS}/${id}`] ?? {}) as Partial<FinishedLot>
    const taken = Math.min(left, totalBales - sum(Object.values(hoBanh)))
    left -= taken
    // A lot that gets nothing is dropped, so callers write no empty share for it.
    return taken ? { id, taken, hoBanh } : []
  })
}

export function olderBatches(tanks: readonly Tank[], lots: Lots, before: string) {
  const records: SampleRecords = {}
  const roll = dice(402)
  for (const tank of tanks) {
    const { id, code, date, factory = '', grade = '', inputDryKg = 0, materialType, origin, sourceType } = tank
    // The days are compared as text, which works for year-month-day. `before` itself is excluded,
    // because works.ts handles the tanks from that day on.
    if (date >= before || materialType === 'coagulum' || origin === 'toll') continue
    if (factories[factory as FactoryCode]?.line !== 'field-latex') continue
    const batchId = `me-${id}`
    // With a roll of 0.5 the yield is 98 %: 10 000 kg dry gives 9 800 / 33.33 = 294 whole bales,
    // booked as 9 799 kg.
    const bales = Math.floor((inputDryKg * (0.965 + roll() * 0.03)) / BALE_KG)
    const createdAt = instantOf(`${date} 12:20`)
    records[`${PRODUCTION_BATCHES}/${batchId}`] = {
      batchNo: batchCode(date, Number(tank.tankNo), runOfTankCode(code) ?? 1),
      date: new Date(date),
      product: grade,
      processStage: 'taodong',
      status: 'completed',
      inputWeight: tank.totalWeight,
      outputWeight: Math.round(bales * BALE_KG),
      sourceTankId: id,
      sourceTankCode: code,
      sourceTankNo: Number(tank.tankNo),
      factory,
      lineGroup: 'muNuoc',
      materialSource: sourceType,
      soBanhThucTe: bales,
      baleTypeId: 'b3333',
      hoChot: true,
      createdAt,
      updatedAt: createdAt,
    } satisfies Omit<ProductionBatch, 'id'>
    const made = lots.filter(({ data }) => data.blendingRefs?.includes(id))
    // `records` goes along so that a lot shared by several tanks counts the bales of the earlier
    // ones and keeps their shares when its entry is written anew.
    for (const { id: lot, taken, hoBanh } of packedInto(made, bales, records))
      records[`${FINISHED_LOTS}/${lot}`] = { hoBanh: { ...hoBanh, [batchId]: taken } }
  }
  return records
}

// Batches from before the days that the sample factories have in detail: enough for their balance. Each tank's bales lie in the
// lots that name it.
import type { Tank } from '#records/blending'
import { factories, type FactoryCode } from '#records/factories'
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { batchCode, runOf } from '#sanxuat/batches/core/batch-tanks'
import { instantOf } from '#utils/dates'
import { sum } from '#utils/numbers'
import { dice } from '#backend/seed/dice'
import type { SampleRecords } from '#backend/seed/index'

const BALE = 33.33

export function olderBatches(
  tanks: readonly Tank[],
  lots: readonly { id: string; data: FinishedLot }[],
  before: string,
) {
  const records: SampleRecords = {}
  const roll = dice(402)
  for (const tank of tanks) {
    const { id, code, date, factory = '', grade = '', inputDryKg = 0, materialType, origin, sourceType } = tank
    if (date >= before || materialType === 'coagulum' || origin === 'toll') continue
    if (factories[factory as FactoryCode]?.line !== 'field-latex') continue
    const batchId = `me-${id}`
    const bales = Math.floor((inputDryKg * (0.965 + roll() * 0.03)) / BALE)
    const createdAt = instantOf(`${date} 12:20`)
    records[`${PRODUCTION_BATCHES}/${batchId}`] = {
      batchNo: batchCode(date, Number(tank.tankNo), runOf(code) ?? 1),
      date: new Date(date),
      product: grade,
      processStage: 'taodong',
      status: 'completed',
      inputWeight: tank.totalWeight,
      outputWeight: Math.round(bales * BALE),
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
    // Each lot takes what it has room for, and the last one the rest.
    let left = bales
    const made = lots.filter(({ data }) => data.blendingRefs?.includes(id))
    for (const lot of made) {
      const path = `${FINISHED_LOTS}/${lot.id}`
      const { hoBanh = {} } = (records[path] ?? {}) as Partial<FinishedLot>
      const room = (lot.data.totalBales ?? 0) - sum(Object.values(hoBanh))
      const taken = lot === made.at(-1) ? left : Math.min(left, Math.max(0, room))
      if (taken) records[path] = { hoBanh: { ...hoBanh, [batchId]: taken } }
      left -= taken
    }
  }
  return records
}

// Saving a batch from its form, also without a line.
import type { ProductionBatch } from '#records/production-batches'
import { typedEntry } from '#sanxuat/own-records'
import { timelineEntry } from '#sanxuat/timeline'
import { mineStays } from '#sanxuat/lines/core/late-changes'
import { notify } from '#utils/notify'
import { whileThere } from '#utils/outbox'
import { type BatchWork, changedParams, lateBatches, saysOf, type SheetOfStage, writeBatch } from './late-batches'

/** False while it waits on the device. `head`: the fields of a new batch, or those that were changed; the day as a text. */
export async function storeBatch(id: string, head: Partial<ProductionBatch>, sheet: SheetOfStage): Promise<boolean> {
  const entry = id
    ? timelineEntry('stage_saved', sheet.stage, { changedParams: changedParams(sheet) })
    : timelineEntry('batch_created', sheet.stage)
  const work: BatchWork = { id, head, sheet, entry }
  let said: readonly string[] = []
  const there = await whileThere((transaction) => writeBatch(transaction, work, (words) => (said = words)))
  if (there) {
    if (said.length) notify(mineStays(said), 'warning')
    return true
  }
  const { form, how } = typedEntry(id ? undefined : `Lô ${head.batchNo}`)
  return lateBatches.save({ ...work, form }, { ...how, says: how.says ?? saysOf(sheet) })
}

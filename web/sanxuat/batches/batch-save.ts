// Saving a batch from its form, and moving it on, also without a network.
import { PRODUCTION_BATCHES, type ProductionBatch } from '#records/production-batches'
import { BATCH_MOVED, BATCH_SAVED } from '#sanxuat/late-entry'
import { knowsAlso, workOf } from '#sanxuat/late-work'
import { batches } from '#sanxuat/processing/processing-state'
import { timelineEntry } from '#sanxuat/timeline'
import { collection, db, doc } from '#utils/db'
import { type BatchMove, changedParams, moveBatch, enteredInWords, type SheetOfStage, writeBatch } from './batch-work'

knowsAlso((path) => batches.find(({ id }) => path === `${PRODUCTION_BATCHES}/${id}`))

const write = workOf(BATCH_SAVED, writeBatch)
/** False while it waits on the device. `head`: the fields of a new batch, or those that were changed; the day as a text. */
export async function storeBatch(id: string, head: Partial<ProductionBatch>, sheet: SheetOfStage): Promise<boolean> {
  const entry = id
    ? timelineEntry('stage_saved', sheet.stage, { changedParams: changedParams(sheet) })
    : timelineEntry('batch_created', sheet.stage)
  const newId = id ? undefined : doc(collection(db, PRODUCTION_BATCHES)).id
  const title = id ? undefined : `Lô ${head.batchNo}`
  return !!(await write({ id, newId, head, sheet, entry }, title, { says: enteredInWords(sheet) }))
}

const move = workOf(BATCH_MOVED, moveBatch)
/** The same. */
export const storeMove = async (batchNo: string, to: BatchMove) => !!(await move(to, `Chuyển bước lô ${batchNo}`))

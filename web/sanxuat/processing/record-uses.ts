// What rests on a batch or a line record. The answers come from the server or fail: nothing is deleted or reopened by a
// guess.
import { FINISHED_LOTS, type FinishedLot } from '#records/finished-lots'
import { LINE_RECORDS, type LineRecord, type TroughLink } from '#records/line-records'
import type { ProductionBatch } from '#records/production-batches'
import { lotCode } from '#sanxuat/lots/core/finished-lots'
import { batchDay, recordTroughs, troughsOf } from '#sanxuat/rolling/core/troughs'
import { LineRecordProcessor } from '#sanxuat/lines/line-record-processor'
import { allAnswered, collection, db, getDocs, getDocsFromServer, query, where } from '#utils/db'
import { modules } from '#utils/modules'

export const recordCodeOf = ({ recordCode, recordNo, id }: LineRecord) => recordCode || recordNo || id

/** The line records of all days. */
export const allRecords = () => LineRecordProcessor.loadRecords(modules.currentFactory ?? '')

export const linksBatch = ({ linkedBatches }: LineRecord, batch: string) =>
  !!linkedBatches?.some(({ batchId }) => batchId === batch)

/** Does the record roll a trough of the batch? Older ones name no batch, only the day and the numbers. */
export function rollsBatch(record: LineRecord, batch: ProductionBatch) {
  if (linksBatch(record, batch.id)) return true
  if ((record.taodongDate || record.date) !== batchDay(batch)) return false
  // Two tanks may have got the same numbers by a slip.
  const ofOthers = (record.linkedBatches ?? []).flatMap(({ muongs = [] }: Partial<TroughLink>) => muongs.map(Number))
  const troughs = recordTroughs(record).filter((trough) => !ofOthers.includes(trough))
  return troughsOf(batch).some(({ muong }) => troughs.includes(Number(muong)))
}

/** The codes of the finished lots that were packed from a record, whatever their factory. */
export async function lotsOfRecord(id: string): Promise<string[]> {
  const { docs } = await getDocsFromServer(
    query(collection(db, FINISHED_LOTS), where('sourceLineRecordIds', 'array-contains', id)),
  )
  return docs
    .map((one) => ({ ...one.data(), id: one.id }) as FinishedLot)
    .filter(({ deletedAt }) => !deletedAt)
    .map((lot) => lotCode(lot) || lot.id)
}

/**
 * The records that take troughs of a batch, to show them: they name its day of coagulation, older ones have it as their own.
 */
export async function recordsOfBatch(batch: ProductionBatch): Promise<LineRecord[]> {
  const ofFactory = where('factory', '==', modules.currentFactory ?? '')
  const answers = await Promise.all(
    ['taodongDate', 'date'].map((field) =>
      getDocs(query(collection(db, LINE_RECORDS), ofFactory, where(field, '==', batchDay(batch)))),
    ),
  )
  const found = new Map(
    allAnswered(answers).flatMap(({ docs }) =>
      docs.map((one) => [one.id, { ...one.data(), id: one.id } as LineRecord]),
    ),
  )
  return [...found.values()].filter((record) => !record.deletedAt && rollsBatch(record, batch))
}

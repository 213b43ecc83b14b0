// Reads what was weighed at the factories, by the weighbridge's system or without it.
import { FACTORY_RECEIPTS } from '#records/factory-receipts'
import { HARVEST } from '#records/harvest'
import { type StoredDocument, type DocsQuery, FirestoreService } from '#utils/documents/firestore-service'
import { withSlips } from './core/typed-slips'

/** `on`: the condition for the field that holds the day. */
export async function weighRecords(on: (field: string) => DocsQuery['where'], source?: DocsQuery['source']) {
  const [harvest, slips] = await Promise.all([
    FirestoreService.getDocs(HARVEST, { where: on('importDate'), source }),
    FirestoreService.getDocs(FACTORY_RECEIPTS, { where: on('date'), source }),
  ])
  return withSlips(harvest, slips) as StoredDocument[]
}

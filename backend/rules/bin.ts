// What a new record was before: one from the laboratory's bin, or from an older register, keeps what it said.
import type { Data } from '#backend/contract'
import { TRASH_COLLECTION } from '#records/lab-trash'
import { movedFrom } from '#records/shared-register'
import type { Ask } from './index'

export const binnedRecords = ({ id, earlier }: Pick<Ask, 'id' | 'earlier'>, name: string): Data[] =>
  earlier(TRASH_COLLECTION, 'originalId', '==', id).flatMap(({ originalCollection, originalData }) =>
    originalCollection === name ? [originalData as Data] : [],
  )

/** Does the commit take the record back out of the bin? */
export const comesFromBin = ({ id, earlier, after }: Pick<Ask, 'id' | 'earlier' | 'after'>, name: string): boolean =>
  earlier(TRASH_COLLECTION, 'originalId', '==', id).some(
    (entry) => entry.originalCollection === name && !after(`${TRASH_COLLECTION}/${String(entry.id)}`),
  )

/** Nobody changes the older registers: what lies there is as it was. */
export function movedRecord({ id, next, get }: Pick<Ask, 'id' | 'next' | 'get'>): Data[] {
  const path = movedFrom(id, next?.migratedFrom)
  const record = path ? get(path) : null
  return record ? [record] : []
}

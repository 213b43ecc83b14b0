// What the laboratory's bin keeps of a record: one that is stored anew under its id has been there before.
import type { Data } from '#backend/contract'
import { TRASH_COLLECTION } from '#records/lab-trash'
import type { Ask } from './index'

export const binned = ({ id, earlier }: Pick<Ask, 'id' | 'earlier'>, name: string): Data[] =>
  earlier(TRASH_COLLECTION, 'originalId', '==', id).flatMap(({ originalCollection, originalData }) =>
    originalCollection === name ? [originalData as Data] : [],
  )

// Changes of a record, each stored together with its entry in the record's trail.
import { ISO_RECORD_STEPS, ISO_RECORDS, type IsoRecord, type RecordAction } from '#records/iso-records'
import {
  collection,
  db,
  doc,
  type DocumentReference,
  runTransaction,
  serverTimestamp,
  type Transaction,
} from '#utils/db'
import { me } from '#utils/me'

export interface Entry {
  action: RecordAction
  comment: string
  fromName?: string
}

export const recordPlace = (id: string) => doc(db, ISO_RECORDS, id)

export const noteInTrail = (
  write: { set: (place: DocumentReference, entry: object) => unknown },
  recordId: string,
  entry: Entry,
) =>
  void write.set(doc(collection(db, ISO_RECORD_STEPS)), {
    recordId,
    ...entry,
    fromUid: me.id,
    timestamp: serverTimestamp(),
  })

/** What a change makes of the record as it is stored now; null deletes it. Nothing: it has been made already. */
export type Change = (
  stored: IsoRecord,
  transaction: Transaction,
) => { fields: object | null; entry: Entry } | undefined

/** Answers the record as it was before. */
export const changeRecord = (id: string, change: Change): Promise<IsoRecord> =>
  runTransaction(db, async (transaction) => {
    const place = recordPlace(id)
    const found = await transaction.get(place)
    if (!found.exists()) throw new Error('Hồ sơ này vừa bị xoá.')
    const stored = { ...found.data(), id } as IsoRecord
    const made = change(stored, transaction)
    if (!made) return stored
    const { fields, entry } = made
    if (fields) transaction.update(place, { ...fields, updatedAt: serverTimestamp() })
    else transaction.delete(place)
    noteInTrail(transaction, id, entry)
    return stored
  })

// Saves a record that is edited as a whole: it replaces the stored one only if nobody else has saved meanwhile.
import { db, runTransaction, type DocumentData, type DocumentReference } from './db'

/** Somebody else saved first. `stored` tells who and what; undefined when the record is gone. */
export class NewerVersion extends Error {
  constructor(readonly stored: DocumentData | undefined) {
    super('Bản ghi vừa được sửa ở nơi khác')
    this.name = 'NewerVersion'
  }
}

/**
 * Answers the new version. `version` is the one that was loaded, 0 for a record without. The fields `kept` stay as they
 * are stored.
 */
export async function saveVersion(
  ref: DocumentReference,
  record: object,
  version: number,
  kept: readonly string[] = [],
) {
  const next = { ...record, _ver: version + 1 } as DocumentData
  delete next.id // the document's own name, not a field
  await runTransaction(db, async (transaction) => {
    const stored = (await transaction.get(ref)).data()
    if (Number(stored?._ver ?? 0) !== version) throw new NewerVersion(stored)
    for (const name of kept)
      if (stored && name in stored) next[name] = stored[name]
      else delete next[name]
    transaction.set(ref, next)
  })
  return version + 1
}

// Saves a record that is edited as a whole: it replaces the stored one only if nobody else has saved meanwhile.
import { db, runTransaction, type DocumentData, type DocumentReference, type Transaction } from '#utils/db'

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
): Promise<number> {
  const next = { ...record, _ver: version + 1 } as DocumentData
  delete next.id // the document's own name, not a field
  const save = async (transaction: Transaction) => {
    const stored = (await transaction.get(ref)).data()
    if (Number(stored?._ver ?? 0) !== version) throw new NewerVersion(stored)
    for (const name of kept)
      if (stored && name in stored) next[name] = stored[name]
      else delete next[name]
    transaction.set(ref, next)
    return next
  }
  const stored = await runTransaction(db, save, { entered: { record: ref.path, version } })
  // An earlier save of this page had arrived, though its answer got lost: what was changed since goes on top.
  return stored === next ? version + 1 : saveVersion(ref, record, version + 1, kept)
}

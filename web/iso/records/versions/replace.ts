// A record gets a newer file; the one before stays, and its facts are kept.
import { fileFields } from '#iso/records/create/store-record'
import { changeRecord } from '#iso/records/trail/entries'
import { ISO_RECORD_VERSIONS, type IsoRecord, type IsoRecordVersion } from '#records/iso-records'
import {
  collection,
  db,
  doc,
  type DocumentReference,
  getDocsFromServer,
  query,
  serverTimestamp,
  where,
} from '#utils/db'
import { extensionOf } from '#utils/text'
import { me } from '#utils/me'

/** The first file is number 1. */
export const fileNumber = ({ versionCount }: Partial<IsoRecord>) => versionCount || 1

/** The file that a record leaves stays among its versions. */
export function keepFile(
  write: { set: (place: DocumentReference, version: IsoRecordVersion) => unknown },
  stored: IsoRecord,
  replacedBy: string,
  reason: string,
) {
  // The defaults fill in facts that older records may lack, so that no undefined value is written.
  const { id, fileUrl, filePath, fileName = '', fileSize = 0, fileType = '' } = stored
  // A record without a stored file, such as one filled in online, has nothing to keep.
  if (!fileUrl || !filePath) return
  // A reference made without an id gets a fresh one, so versions do not overwrite each other. The
  // time is a placeholder that the server fills in, hence the cast to Date.
  write.set(doc(collection(db, ISO_RECORD_VERSIONS)) as DocumentReference, {
    parentRecordId: id,
    version: fileNumber(stored),
    pdfUrl: fileUrl,
    pdfPath: filePath,
    fileName,
    fileSize,
    fileType,
    archivedAt: serverTimestamp() as unknown as Date,
    archivedBy: me.id,
    replacedBy,
    archiveReason: reason,
  })
}

/** Answers the number of the new file. */
export async function replaceRecordFile(shown: IsoRecord, file: File, reason: string): Promise<number> {
  const { id } = shown
  // With versionCount 2 the name is "v3_", the milliseconds and the extension. The number comes
  // from the page's copy and may lag behind; the binding one is worked out from the stored record
  // below.
  const name = `v${fileNumber(shown) + 1}_${Date.now()}.${extensionOf(file.name)}`
  // The upload comes before the change to the record, so the record does not point to a file that
  // is still on its way.
  const fields = await fileFields(file, `iso/records/${id}`, name)
  let number = 0
  await changeRecord(id, (stored, transaction) => {
    const before = fileNumber(stored)
    // Set before the early return, so a repeated call answers the number that its file already
    // has.
    number = before
    if (stored.filePath === fields.filePath) return undefined // the answer to the first try was lost
    // Checked on the stored record, since the page may still show it as active.
    if (stored.status === 'disposed') throw new Error('Hồ sơ này đã thanh lý.')
    number = before + 1
    // Must read the stored record as it was: its old file is kept under the old number, while the
    // new path goes into replacedBy.
    keepFile(transaction, stored, fields.filePath, reason)
    return {
      fields: {
        ...fields,
        versionCount: number,
        lastUpdatedNote: reason,
        lastUpdatedBy: me.id,
        lastUpdatedAt: serverTimestamp(),
      },
      entry: { action: 'file_update', comment: `Cập nhật file (v${number}): ${reason}` },
    }
  })
  return number
}

/** Newest first. */
export async function earlierFiles(recordId: string): Promise<IsoRecordVersion[]> {
  const all = collection(db, ISO_RECORD_VERSIONS)
  // Asks the server and not the local cache, so a version just written by someone else is
  // included.
  const { docs } = await getDocsFromServer(query(all, where('parentRecordId', '==', recordId)))
  // Sorted here, not in the query; a version without a number counts as 0 and comes last.
  return docs.map((one) => one.data() as IsoRecordVersion).sort((a, b) => (b.version || 0) - (a.version || 0))
}

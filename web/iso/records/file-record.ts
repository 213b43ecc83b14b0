// A record that is a file, made under an annex of a document.
import { isCycle, rcPeriodKey } from '#iso/records/core/cycles'
import { extensionOf, storeFile } from '#iso/documents/files'
import { getDocStandards } from '#iso/names'
import { me } from '#iso/page'
import type { Annex, IsoDocument } from '#records/iso-documents'
import { ISO_RECORDS, type IsoRecord } from '#records/iso-records'
import { addMonths, today } from '#utils/dates'
import { collection, db, doc, serverTimestamp, setDoc } from '#utils/db'
import { modules } from '#utils/modules'
import { RETENTION_YEARS } from '#iso/constants'

/**
 * Without an `annex` the record hangs on the document itself, and the attachment and cycle fields
 * are left out altogether, not written as undefined.
 */
export interface FileRecord {
  doc: IsoDocument
  annex?: Annex
  file: File
  code: string
  title: string
  /** Of an annex with a cycle; else the one that holds today. */
  period?: string
  isConfidential: boolean
}

/** Answers the new record's id. */
export async function storeFileRecord({ doc: parent, annex, file, code, title, period, isConfidential }: FileRecord) {
  // Only a reference with a new id, nothing is written yet. The id is needed first because it is
  // part of the file's path.
  const place = doc(collection(db, ISO_RECORDS))
  // The file goes before the record, which needs its url and path; a failed upload ends here with
  // no record written.
  const { url, path } = await storeFile(file, `iso/${parent.id}/records/${place.id}`)
  const standards = getDocStandards(parent)
  // Without a valid cycle a given `period` is dropped. With one, an empty `period` gives way to
  // the key that holds today.
  const cycle = annex?.recordCycle
  // The two times are left out of the type because the server sets them in the write below. The
  // retention text and the expiry day come from one constant: 5 years would give 60 months from
  // today.
  const record: Omit<IsoRecord, 'id' | 'filledAt' | 'createdAt'> = {
    documentId: parent.id,
    standards,
    standard: parent.standard || standards[0] || '',
    recordCode: code.trim(),
    title: title.trim(),
    type: 'form',
    mode: 'upload',
    retentionPeriod: `${RETENTION_YEARS} năm`,
    expiryDate: addMonths(today(), RETENTION_YEARS * 12),
    filledBy: me(),
    createdBy: me(),
    department: modules.userData?.department ?? '',
    status: 'active',
    remarks: '',
    isConfidential,
    ...(annex && { attachmentId: annex.id, attachmentCode: annex.code, attachmentName: annex.name }),
    ...(isCycle(cycle) && { recordCycle: cycle, period: period || rcPeriodKey(cycle) }),
    fileUrl: url,
    filePath: path,
    fileName: file.name,
    fileType: extensionOf(file.name),
    fileSize: file.size,
  }
  await setDoc(place, { ...record, filledAt: serverTimestamp(), createdAt: serverTimestamp() })
  return place.id
}

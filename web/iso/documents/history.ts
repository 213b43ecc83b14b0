// What a controlled document leaves behind: its earlier versions, and who did what with it.
import { ISO_STEPS, ISO_VERSIONS, type IsoDocument, type IsoStep, type IsoVersion } from '#records/iso-documents'
import { addDoc, collection, db, doc, serverTimestamp, type DocumentReference } from '#utils/db'
import { dayOf, today } from '#utils/dates'
import { me } from '#utils/me'
import { cleanPersonName, getDeptName, getDocAttachments, getDocStandards } from '#iso/names'

interface ArchiveOptions {
  isSignatureBackup?: boolean
  signRole?: IsoVersion['signRole']
}

const files = ['pdfUrl', 'pdfPath', 'pdfFileName', 'softUrl', 'softPath', 'softFileName', 'softFileType'] as const

/** The document's files and data as they are now. */
export const archivedVersion = (
  document: IsoDocument,
  changeNote = '',
  { isSignatureBackup = false, signRole = null }: ArchiveOptions = {},
) => ({
  parentDocId: document.id,
  docCode: document.docCode ?? '',
  title: document.title ?? '',
  standards: getDocStandards(document),
  standard: document.standard ?? '',
  version: String(document.currentVersion || '1.0'),
  ...(Object.fromEntries(files.map((name) => [name, document[name] ?? null])) as Pick<
    IsoVersion,
    (typeof files)[number]
  >),
  attachments: getDocAttachments(document),
  changeNote,
  effectiveFrom: dayOf(document.effectiveDate) || (document.effectiveDate ?? null), // older ones are times
  effectiveTo: today(),
  status: 'expired' as const,
  isSignatureBackup,
  signRole,
  createdAt: serverTimestamp(),
  createdBy: me.id,
})

export async function archiveCurrentVersion(document?: IsoDocument, changeNote = '', options: ArchiveOptions = {}) {
  if (document) await addDoc(collection(db, ISO_VERSIONS), archivedVersion(document, changeNote, options))
}

/** Completes an entry of the history with who acts, and when. */
export function completeHistoryEntry(entry: Omit<IsoStep, 'timestamp'> & { timestamp?: unknown }) {
  const { department, email } = me.record ?? {}
  const fromDept = entry.fromDept ?? getDeptName(department)
  const fromEmail = entry.fromEmail ?? email
  return {
    ...entry,
    fromUid: entry.fromUid ?? me.id,
    fromName: entry.fromName ?? cleanPersonName(me.name),
    ...(fromDept && { fromDept }),
    ...(fromEmail && { fromEmail }),
    timestamp: entry.timestamp ?? serverTimestamp(),
  }
}

/** An entry of the history, stored together with what it tells of. */
export const noteStep = (
  batch: { set: (place: DocumentReference, entry: object) => unknown },
  entry: Omit<IsoStep, 'timestamp'>,
) => void batch.set(doc(collection(db, ISO_STEPS)), completeHistoryEntry(entry))

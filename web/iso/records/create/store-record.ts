// A new record under an annex of a document: a stored file, or a form that was filled in online.
import { RETENTION_YEARS } from '#iso/constants'
import { storeFile } from '#iso/documents/files'
import { getDocStandards } from '#iso/names'
import { allRecords, docOf, loaded, lostRecords, whenAllListed } from '#iso/page'
import { redraw } from '#components/screens'
import { generateRecordCode } from '#iso/records/core/record-code'
import type { FormValues } from '#iso/records/core/form-data'
import { isCycle, periodChoice, rcPeriodKey, recordsSince } from '#iso/records/core/cycles'
import { expiryOf } from '#iso/records/core/retention'
import type { Annex, FormSchemaField, IsoDocument } from '#records/iso-documents'
import { ISO_RECORDS, type IsoRecord } from '#records/iso-records'
import { collection, db, doc, serverTimestamp, setDoc } from '#utils/db'
import { today } from '#utils/dates'
import { me } from '#utils/me'
import { extensionOf } from '#utils/text'
import { whenSaved } from '#utils/documents/when-saved'

export const RETENTION = `${RETENTION_YEARS} năm`
export const newRecordId = () => doc(collection(db, ISO_RECORDS)).id

export interface FilledForm {
  id: string
  name: string
  fields: FormSchemaField[]
  data: FormValues
}

export interface NewRecord {
  /** Kept over several tries, so that they make one record. */
  id?: string
  doc: IsoDocument
  annex?: Annex
  code: string
  title: string
  type?: string
  /** Of an annex with a cycle; else the one that holds today. */
  period?: string
  retention?: string
  expiryDate?: string
  remarks?: string
  isConfidential: boolean
  file?: File
  /** In place of the file. */
  form?: FilledForm
}

/**
 * Proposes the next code of the annex, and its oldest period without a record. Both wait for the records: before them it
 * would be the first code again, and a period from long ago. What was typed or chosen meanwhile stays; a proposed code that a
 * colleague's record has taken gives way to the next one.
 */
export async function proposeFromRecords(draft: {
  id?: string
  docId?: string
  annex?: Annex
  code: string
  proposed?: string
  period: string
}) {
  const { annex } = draft
  if (!annex) return
  if (!loaded.has('records')) await whenAllListed('records', 60)
  if (draft.annex !== annex) return
  const isGone = ({ id, recordCode }: IsoRecord) => recordCode === draft.proposed && id !== draft.id
  if (!draft.code || (draft.code === draft.proposed && allRecords.some(isGone)))
    draft.code = draft.proposed = generateRecordCode(annex.code, [...allRecords, ...lostRecords])
  draft.period ||= periodChoice(annex, allRecords, today(), recordsSince(docOf(draft.docId))).proposed
  redraw()
}

/** Says that the code which stood on the page has gone to a colleague's record; '' when it is the record's. */
export const toldOfCode = (shown: string, { code }: { code: string }) =>
  shown && shown !== code.trim() ? `. Mã ${shown} vừa có người dùng: hồ sơ này mang mã ${code}` : ''

/** What changed while somebody filled in a form; '' when nothing did. Who saves again means it. */
export function doubtOf(docId: string, isRevised = false) {
  const { status = '', docCode } = docOf(docId) ?? {}
  if (['expired', 'obsolete'].includes(status))
    return `Tài liệu ${docCode} vừa hết hiệu lực. Lưu lần nữa nếu vẫn lập hồ sơ theo tài liệu này.`
  return isRevised ? 'Biểu mẫu này vừa được soát xét. Mở lại để điền mẫu mới, hoặc lưu lần nữa theo mẫu cũ.' : ''
}

/** Files that were stored when writing their record failed. */
const storedFiles = new WeakMap<File, { folder: string; url: string; path: string }>()

export async function fileFields(file: File, folder: string, name?: string) {
  let stored = storedFiles.get(file)
  if (stored?.folder !== folder) storedFiles.set(file, (stored = { folder, ...(await storeFile(file, folder, name)) }))
  const { url, path } = stored
  return { fileUrl: url, filePath: path, fileName: file.name, fileType: extensionOf(file.name), fileSize: file.size }
}

/** False while the record waits on this device for the network. */
export async function storeRecord(record: NewRecord): Promise<boolean> {
  const { id = newRecordId(), doc: parent, annex, file, form, retention = RETENTION } = record
  const standards = getDocStandards(parent)
  const cycle = annex?.recordCycle
  const fields: Omit<IsoRecord, 'id' | 'filledAt' | 'createdAt'> = {
    documentId: parent.id,
    standards,
    standard: parent.standard || standards[0] || '',
    recordCode: record.code.trim(),
    title: record.title.trim(),
    type: record.type ?? 'form',
    mode: form ? 'online' : 'upload',
    retentionPeriod: retention,
    expiryDate: (record.expiryDate ?? expiryOf(retention)) || null,
    filledBy: me.id,
    createdBy: me.id,
    department: me.record?.department ?? '',
    status: 'active',
    remarks: record.remarks ?? '',
    isConfidential: record.isConfidential,
    ...(annex && { attachmentId: annex.id, attachmentCode: annex.code, attachmentName: annex.name }),
    ...(isCycle(cycle) && { recordCycle: cycle, period: record.period || rcPeriodKey(cycle) }),
    ...(form
      ? { formTemplateId: form.id, formTemplateName: form.name, formData: form.data, formSchema: form.fields }
      : file && (await fileFields(file, `iso/${parent.id}/records/${id}`))),
  }
  const times = { filledAt: serverTimestamp(), createdAt: serverTimestamp() }
  return whenSaved(setDoc.later(doc(db, ISO_RECORDS, id), { ...fields, ...times }))
}

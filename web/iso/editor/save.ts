// Stores what the document editor holds: files first, then the document with its entries in the history.
import { annexProblem, cleanAnnex, type WorkingAnnex } from '#iso/documents/core/annexes'
import { codeOf } from '#iso/documents/core/codes'
import { corrections, revisionInProgress } from '#iso/documents/core/revision'
import { isSigned, SIGNED_FILE } from '#iso/documents/core/signatures'
import { type Actor, mayTake } from '#iso/documents/core/workflow'
import { storeFile } from '#iso/documents/files'
import { archivedVersion, noteStep } from '#iso/documents/history'
import { notifyNext } from '#iso/documents/notices'
import { forgetRound } from '#iso/documents/steps'
import { TYPE_LEVEL } from '#iso/constants'
import { parseIsoClauses } from '#iso/core/standards'
import { openSignDocument } from '#iso/operations'
import { rememberPerson } from '#iso/pickers/people'
import { getPersonName } from '#iso/names'
import { isIsoAdmin } from '#iso/page'
import { type Annex, ISO_DOCUMENTS, ISO_VERSIONS, type IsoDocument } from '#records/iso-documents'
import { thisMoment } from '#utils/dates'
import { collection, db, doc, getDocsFromServer, query, runTransaction, serverTimestamp, where } from '#utils/db'
import { me } from '#utils/me'
import { extensionOf } from '#utils/text'
import { mergedChanges, tellOfBoth } from '#utils/together/merged-members'
import { type DocForm, formOf, hasPdf, isIssued } from './form'
import { merge, isEqual } from '#utils/together/merge'

/** What was typed, under the names in which it is stored. */
const fieldsOf = (form: DocForm) => ({
  docCode: codeOf(form.docCode),
  title: form.title.trim(),
  currentVersion: form.currentVersion.trim(),
  description: form.description.trim(),
  effectiveDate: form.effectiveDate,
  reviewCycleMonths: Number.parseInt(form.reviewCycleMonths, 10) || 0,
  type: form.type,
  standards: form.standards,
  standard: form.standards[0] ?? '',
  department: form.department,
  owner: form.owner,
  relatedDocs: form.relatedDocs,
  isoClauses: parseIsoClauses(form.clauses),
  distributionMode: form.distributionMode,
  distributionDepts: form.distributionDepts,
  requireSign: form.requireSign,
})

/**
 * An annex can leave here in three ways: without a new file and unchanged it comes back exactly as
 * stored; with only its text edited it keeps its old file fields; with a new file it is uploaded
 * first and then described by that file.
 */
async function storeAnnex(annex: WorkingAnnex, { id, shown }: DocForm): Promise<Annex> {
  const clean = cleanAnnex(annex)
  const was = shown?.attachments?.find((one) => one.id === annex.id)
  const { file, fileUrl, filePath = '', fileName = '', fileSize = 0, fileType = '' } = annex
  // Handing back the stored object instead of the cleaned copy keeps the fields it had, so an
  // untouched list still equals the old one in correctedFields and stays out of the update.
  if (!file && was && isEqual(clean, cleanAnnex(was))) return was
  if (!file) return { ...clean, fileUrl, filePath, fileName, fileSize, fileType }
  const { url, path } = await storeFile(file, `iso/${id}/attachments/${annex.id}`)
  const { name, size } = file
  return { ...clean, fileUrl: url, filePath: path, fileName: name, fileSize: size, fileType: extensionOf(name) }
}

/**
 * Uploads the chosen files side by side. The result has keys only for files that were chosen, so
 * spreading it over a document leaves the other file's fields alone, and an empty object means
 * that no file was replaced; store relies on that when it decides about archiving.
 */
async function storeFiles({ id, pdf, soft }: DocForm) {
  const [official, editable] = await Promise.all([
    pdf && storeFile(pdf, `iso/${id}`),
    soft && storeFile(soft, `iso/${id}`),
  ])
  return {
    ...(official && { pdfUrl: official.url, pdfPath: official.path, pdfFileName: pdf!.name, pdfSize: pdf!.size }),
    ...(editable && {
      softUrl: editable.url,
      softPath: editable.path,
      softFileName: soft!.name,
      softFileType: extensionOf(soft!.name),
    }),
  }
}

/**
 * Keeps pdfFileName and softFileName and drops the rest: { pdfUrl: 'u', pdfFileName: 'a.pdf' }
 * becomes { pdfFileName: 'a.pdf' }.
 */
const namesOf = (files: object) =>
  Object.fromEntries(Object.entries(files).filter(([name]) => name.endsWith('FileName')))

/** With a signature the document is sent once it has been signed. */
const isSent = ({ mode, requireSign }: DocForm) => mode === 'submit' && !requireSign

/**
 * Works out the workflow fields that a save sets. A submission that needs a signature is not
 * "sent" yet, so it falls through to the later cases: a new document becomes a draft, and a stored
 * one keeps its status unless it was waiting for its upload. The round is forgotten only where a
 * stored document exists.
 */
function placed(form: DocForm, stored: IsoDocument | undefined) {
  const { mode, reviewer } = form
  if (isSent(form))
    return { status: 'review', reviewerUid: reviewer, pendingFor: reviewer, ...(stored && forgetRound()) }
  if (mode === 'direct') return { status: 'active', pendingFor: null, ...(stored && forgetRound()) }
  if (!stored) return { status: 'draft' }
  // An empty object leaves the stored status untouched in the update. Only a document in
  // pending_upload moves on to draft, and only once the form has a PDF.
  return stored.status === 'pending_upload' && hasPdf(form) ? { status: 'draft' } : {}
}

const all = () => collection(db, ISO_DOCUMENTS)
const stamped = (list: readonly Annex[]) =>
  list.map((annex) => ({ ...annex, uploadedAt: thisMoment().toISOString(), uploadedBy: me.id }))

/** Why the document cannot be stored; '' when it can. */
function problemOf(form: DocForm, { isAdmin }: Actor) {
  const { shown, mode, reviewer, requireSign, annexes, pdf } = form
  if (mode === 'direct' && !isAdmin) return 'Chỉ quản trị ISO ban hành ngay được'
  if (mode === 'submit' && !reviewer && !requireSign) return 'Chọn người xem xét'
  // The annexes are checked first, and their problem is the one reported. A new PDF is refused
  // only when the document is issued and already signed; the editable file does not count here.
  return annexProblem(annexes) || (shown && pdf && isIssued(form) && isSigned(shown) ? SIGNED_FILE : '')
}

/**
 * An unchanged code needs no query. Otherwise the server is asked, not the local cache, and the
 * document's own id is passed over, so a repeated save does not collide with itself.
 */
async function refuseTakenCode({ id, shown, docCode }: DocForm) {
  const code = codeOf(docCode)
  if (code === shown?.docCode) return
  const { docs } = await getDocsFromServer(query(all(), where('docCode', '==', code)))
  if (docs.some((one) => one.id !== id)) throw new Error(`Mã tài liệu "${code}" đã có trong hệ thống`)
}

/** What was corrected, on top of what others have stored since. */
function correctedFields(form: DocForm, now: IsoDocument, files: object, mine: Annex[]): Partial<IsoDocument> {
  const shown = form.shown!
  const { attachments: old = [] } = shown
  // All three versions pass through fieldsOf, so they are compared in one shape. A title typed as
  // 'A ' is trimmed to 'A' and does not count as a change against a stored 'A'.
  const changes = mergedChanges({ shown: fieldsOf(formOf(shown)), mine: fieldsOf(form), stored: fieldsOf(formOf(now)) })
  tellOfBoth({ shown, mine: namesOf(files), stored: now })
  // Attachments are written only if this form changed them, and then merged with what is stored
  // now; otherwise the key is missing and the stored list stays. The files come last, so a newly
  // chosen file replaces the stored one without merging.
  return {
    ...changes,
    // Imports store the level, too: it goes with the kind.
    ...('type' in changes && now.level && { level: TYPE_LEVEL[form.type] }),
    ...(!isEqual(old, mine) && { attachments: stamped(merge({ shown: old, mine, stored: now.attachments ?? [] })) }),
    ...files,
  }
}

/**
 * The uploads finish before the transaction starts, because its callback can run again when
 * another write interferes, and the files should not be sent again each time.
 */
async function store(form: DocForm, actor: Actor) {
  const { id, shown, mode } = form
  const [files, attachments] = await Promise.all([
    storeFiles(form),
    Promise.all(form.annexes.map((one) => storeAnnex(one, form))),
  ])
  const place = doc(all(), id)
  const by = { updatedAt: serverTimestamp(), updatedBy: actor.uid }
  // A transaction reads single documents, not queries. The revisions are therefore looked up
  // beforehand, and each one found is read again inside the transaction.
  const ofThis = query(all(), where('revisionOfDocId', '==', id))
  const revisions = shown?.status === 'active' ? (await getDocsFromServer(ofThis)).docs : []
  await runTransaction(db, async (transaction) => {
    // Every read stands before the first write; a Firestore transaction fails if a read follows a
    // write.
    const now = (await transaction.get(place)).data() as IsoDocument | undefined
    const read = await Promise.all(revisions.map(({ ref }) => transaction.get(ref)))
    const stored = read.map((one) => ({ ...one.data(), id: one.id }) as IsoDocument)
    const note = (step: string, toUid: string | null = null) =>
      noteStep(transaction, { documentId: id, step, toUid, comment: '' })
    if (!shown) {
      if (now) return // a repeated try: the first one did arrive
      const fields = { ...fieldsOf(form), ...files, attachments: stamped(attachments), ...placed(form, undefined) }
      transaction.set(place, { ...fields, createdAt: serverTimestamp(), createdBy: me.id, drafterUid: me.id, ...by })
      note(mode === 'direct' ? 'create_active' : mode === 'submit' ? 'create' : 'create_draft')
    } else {
      if (!now) throw new Error('Tài liệu này vừa bị xoá')
      // A document that is not issued must still have the status the editor started from. If it
      // was 'draft' then and is 'review' now, writing the fields from placed would undo somebody
      // else's step.
      if (!isIssued(form) && now.status !== shown.status)
        throw new Error('Tài liệu vừa được chuyển bước ở nơi khác. Đóng và mở lại để xem bản mới nhất.')
      if (isSent(form) && !mayTake('submit', now, actor) && !actor.isAdmin)
        throw new Error('Bạn không gửi được tài liệu này')
      const corrected = correctedFields(form, now, files, attachments)
      // `now` still holds the data from before the update, so the archived version keeps the old
      // file details. Replacing both files in one save makes one version, not two.
      if (now.status === 'active' && Object.keys(files).length)
        transaction.set(doc(collection(db, ISO_VERSIONS)), archivedVersion({ ...now, id }, 'Thay tệp khi sửa tài liệu'))
      // An issued document is only corrected: its workflow fields are left out, so it stays in the
      // status it has.
      transaction.update(place, { ...corrected, ...(!isIssued(form) && placed(form, now)), ...by })
      const revision = revisionInProgress(stored, id)
      // The update below is not visible to reads, so the state after it is put together by hand.
      // The revision in progress then gets the corrections worked out from before and after.
      const taken = revision && corrections(revision, now, { ...now, ...corrected })
      if (taken && Object.keys(taken).length) transaction.update(doc(all(), revision.id), { ...taken, ...by })
      note(mode === 'direct' && !isIssued(form) ? 'create_active' : 'update')
    }
    // A new document sent for review gets two entries, 'create' and then 'submit_review'. The
    // early return above skips both on a repeated try.
    if (isSent(form)) note('submit_review', form.reviewer)
  })
}

/** Answers what has become of the document. Fails with words for the person who saves. */
export async function saveDocument(typed: DocForm): Promise<string> {
  const form = { ...typed } // what is typed on meanwhile belongs to the next save
  const { id, mode, reviewer } = form
  const actor = { uid: me.id, isAdmin: isIsoAdmin() }
  const problem = problemOf(form, actor)
  if (problem) throw new Error(problem)
  // Asked before store, so a code already in use stops the save before any file is uploaded.
  await refuseTakenCode(form)
  await store(form, actor).catch(async (error: unknown) => {
    // The server refuses a code that somebody has taken in this moment.
    if ((error as { code?: string } | null)?.code === 'permission-denied') await refuseTakenCode(form)
    // Reached when the code is not the cause: refuseTakenCode throws its own message if it finds
    // the code taken, and otherwise the first error goes on to the caller.
    throw error
  })
  // Runs only after the transaction has succeeded. The notice is not awaited, so the answer to the
  // person does not depend on how long it takes.
  if (isSent(form)) {
    rememberPerson('reviewer', form.department, reviewer)
    void notifyNext('submit', { ...fieldsOf(form), id } as IsoDocument, reviewer)
  }
  if (mode === 'submit' && form.requireSign) {
    void openSignDocument(id, 'drafter')
    return '✅ Đã lưu. Ký số để gửi xem xét.'
  }
  if (isIssued(form)) return '✅ Đã lưu tài liệu'
  if (isSent(form)) return `✅ Đã gửi xem xét cho ${getPersonName(reviewer)}`
  return mode === 'direct' ? '✅ Đã ban hành tài liệu' : '✅ Đã lưu nháp'
}

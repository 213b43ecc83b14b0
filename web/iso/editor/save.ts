// Stores what the document editor holds: files first, then the document with its entries in the history.
import { annexProblem, cleanAnnex, type WorkingAnnex } from '#iso/documents/core/annexes'
import { codeOf } from '#iso/documents/core/codes'
import { corrections, revisionInProgress } from '#iso/documents/core/revision'
import { isSigned, SIGNED_FILE } from '#iso/documents/core/signatures'
import { mayTake } from '#iso/documents/core/workflow'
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

async function storeAnnex(annex: WorkingAnnex, id: string): Promise<Annex> {
  const clean = cleanAnnex(annex)
  const { file, fileUrl, filePath = '', fileName = '', fileSize = 0, fileType = '' } = annex
  if (!file) return { ...clean, fileUrl, filePath, fileName, fileSize, fileType }
  const { url, path } = await storeFile(file, `iso/${id}/attachments/${annex.id}`)
  return {
    ...clean,
    fileUrl: url,
    filePath: path,
    fileName: file.name,
    fileSize: file.size,
    fileType: extensionOf(file.name),
  }
}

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

const namesOf = (files: object) =>
  Object.fromEntries(Object.entries(files).filter(([name]) => name.endsWith('FileName')))

function placed(form: DocForm, stored: IsoDocument | undefined) {
  const { mode, reviewer } = form
  if (mode === 'submit' && !form.requireSign)
    return { status: 'review', reviewerUid: reviewer, pendingFor: reviewer, ...(stored && forgetRound()) }
  if (mode === 'direct') return { status: 'active', pendingFor: null, ...(stored && forgetRound()) }
  if (!stored) return { status: 'draft' }
  return stored.status === 'pending_upload' && hasPdf(form) ? { status: 'draft' } : {}
}

/** Answers what has become of the document. Fails with words for the person who saves. */
export async function saveDocument(form: DocForm): Promise<string> {
  const { id, shown, mode, reviewer, annexes } = form
  const typed = fieldsOf(form)
  const actor = { uid: me.id, isAdmin: isIsoAdmin() }
  if (mode === 'direct' && !actor.isAdmin) throw new Error('Chỉ quản trị ISO ban hành ngay được')
  if (mode === 'submit' && !reviewer && !form.requireSign) throw new Error('Chọn người xem xét')
  const problem = annexProblem(annexes)
  if (problem) throw new Error(problem)
  if (shown && form.pdf && isIssued(form) && isSigned(shown)) throw new Error(SIGNED_FILE)
  const all = collection(db, ISO_DOCUMENTS)
  async function checkCode() {
    if (typed.docCode === shown?.docCode) return
    const { docs } = await getDocsFromServer(query(all, where('docCode', '==', typed.docCode)))
    if (docs.some((one) => one.id !== id)) throw new Error(`Mã tài liệu "${typed.docCode}" đã có trong hệ thống`)
  }
  await checkCode()
  const [files, stored] = await Promise.all([storeFiles(form), Promise.all(annexes.map((one) => storeAnnex(one, id)))])

  const place = doc(all, id)
  const by = { updatedAt: serverTimestamp(), updatedBy: actor.uid }
  const stamped = (list: Annex[]) =>
    list.map((annex) => ({ ...annex, uploadedAt: thisMoment().toISOString(), uploadedBy: actor.uid }))
  const sent = mode === 'submit' && !form.requireSign
  const inForce = shown?.status === 'active'
  const revisions = inForce ? (await getDocsFromServer(query(all, where('revisionOfDocId', '==', id)))).docs : []
  await runTransaction(db, async (transaction) => {
    const now = (await transaction.get(place)).data() as IsoDocument | undefined
    const read = await Promise.all(revisions.map(({ ref }) => transaction.get(ref)))
    const revision = revisionInProgress(
      read.map((one) => ({ ...one.data(), id: one.id }) as IsoDocument),
      id,
    )
    const note = (step: string, toUid: string | null = null) =>
      noteStep(transaction, { documentId: id, step, toUid, comment: '' })
    if (!shown) {
      if (now) return // a repeated try: the first one did arrive
      const created = { createdAt: serverTimestamp(), createdBy: actor.uid, drafterUid: actor.uid }
      transaction.set(place, {
        ...typed,
        ...files,
        attachments: stamped(stored),
        ...placed(form, undefined),
        ...created,
        ...by,
      })
      note(mode === 'direct' ? 'create_active' : mode === 'submit' ? 'create' : 'create_draft')
    } else {
      if (!now) throw new Error('Tài liệu này vừa bị xoá')
      if (!isIssued(form) && now.status !== shown.status)
        throw new Error('Tài liệu vừa được chuyển bước ở nơi khác. Đóng và mở lại để xem bản mới nhất.')
      if (sent && !mayTake('submit', now, actor) && !actor.isAdmin) throw new Error('Bạn không gửi được tài liệu này')
      const changes = mergedChanges({
        shown: fieldsOf(formOf(shown)),
        mine: typed,
        stored: fieldsOf(formOf({ ...now, id })),
      })
      tellOfBoth({ shown, mine: namesOf(files), stored: now })
      const old = shown.attachments ?? []
      const mine = annexes.map((annex, at) => {
        const was = old.find((one) => one.id === annex.id)
        return was && !annex.file && isEqual(cleanAnnex(annex), cleanAnnex(was)) ? was : stored[at]!
      })
      if (now.status === 'active' && Object.keys(files).length)
        transaction.set(doc(collection(db, ISO_VERSIONS)), archivedVersion({ ...now, id }, 'Thay tệp khi sửa tài liệu'))
      const corrected = {
        ...changes,
        // Imports store the level, too: it goes with the kind.
        ...('type' in changes && now.level && { level: TYPE_LEVEL[typed.type] }),
        ...(!isEqual(old, mine) && {
          attachments: stamped(merge({ shown: old, mine, stored: now.attachments ?? [] })),
        }),
      }
      transaction.update(place, { ...corrected, ...files, ...(!isIssued(form) && placed(form, now)), ...by })
      const taken = revision && corrections(revision, now, { ...now, ...corrected })
      if (taken && Object.keys(taken).length) transaction.update(doc(all, revision.id), { ...taken, ...by })
      note(mode === 'direct' && !isIssued(form) ? 'create_active' : 'update')
    }
    if (sent) note('submit_review', reviewer)
  }).catch(async (error: unknown) => {
    // The server refuses a code that somebody has taken in this moment.
    if ((error as { code?: string } | null)?.code === 'permission-denied') await checkCode()
    throw error
  })
  if (sent) {
    rememberPerson('reviewer', form.department, reviewer)
    void notifyNext('submit', { ...typed, id } as IsoDocument, reviewer)
  }
  if (mode === 'submit' && form.requireSign) {
    void openSignDocument(id, 'drafter')
    return '✅ Đã lưu. Ký số để gửi xem xét.'
  }
  if (isIssued(form)) return '✅ Đã lưu tài liệu'
  return sent
    ? `✅ Đã gửi xem xét cho ${getPersonName(reviewer)}`
    : mode === 'direct'
      ? '✅ Đã ban hành tài liệu'
      : '✅ Đã lưu nháp'
}

// New revisions of a document in force, earlier versions that are entered later, withdrawal and deletion.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { dateField } from '#components/fields/date-field'
import { ask, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { uploadZone } from '#components/fields/upload-zone'
import { STATUS_LABELS } from '#iso/constants'
import { getDocStandards } from '#iso/names'
import { openDocDetail } from '#iso/operations'
import { allDocs, docOf, hasIsoRole, whenListed, isIsoAdmin } from '#iso/page'
import { ISO_DOCUMENTS, ISO_VERSIONS, type IsoDocument, type IsoVersion } from '#records/iso-documents'
import {
  collection,
  db,
  doc,
  getDocFromServer,
  getDocsFromServer,
  query,
  runTransaction,
  serverTimestamp,
  where,
  writeBatch,
} from '#utils/db'
import { today } from '#utils/dates'
import { fileAt } from '#utils/server/files'
import { deleteObject } from '#utils/server/files'
import { publish } from '#utils/modules'
import { documentId, extensionOf } from '#utils/text'
import { readWhole } from '#utils/lists/whole-collection'
import { nextVersion, revisionInProgress, revisionOf } from './core/revision'
import { mayAddHistory, mayDelete, mayRevise } from './core/workflow'
import { isSoftFileAccepted, formatFileSize, isPdf, storeFile, uploadProgress } from './files'
import { archivedVersion, noteStep } from './history'

/**
 * A function, not a constant, so that each check sees the person and the rights of that moment.
 */
const actor = () => ({ uid: me.id, isAdmin: isIsoAdmin() })
export const mayStartRevision = (document: IsoDocument) => mayRevise(document, actor(), hasIsoRole('iso_owner'))
export const canAddHistory = (document: IsoDocument) =>
  mayAddHistory(document, actor(), hasIsoRole('iso_owner'), me.record?.department)
/**
 * Searches the list that the page holds, which may lag behind the database; `startRevision`
 * therefore asks the server again.
 */
export const pendingRevisionOf = (id: string) => revisionInProgress(allDocs, id)

/**
 * What the dialog's fields write into while it is open. The days are texts, and an empty one means
 * that no day was given; `to` has a field just for past versions.
 */
interface VersionForm {
  version: string
  note: string
  from: string
  to: string
  pdf?: File
  soft?: File
}

/**
 * Uploads the chosen files side by side and gives back the record fields that point to them. If
 * either upload fails, the whole call fails, and the callers, which await it before they write,
 * store no record.
 */
async function stored({ pdf, soft }: VersionForm, id: string) {
  const [official, editable] = await Promise.all([
    pdf && storeFile(pdf, `iso/${id}`),
    soft && storeFile(soft, `iso/${id}`),
  ])
  // A file that was not chosen adds no keys at all: with a PDF alone the result has `pdfUrl`,
  // `pdfPath` and `pdfFileName`. Callers can spread it over other data without blanking the soft
  // file's fields.
  return {
    ...(official && { pdfUrl: official.url, pdfPath: official.path, pdfFileName: pdf!.name }),
    ...(editable && {
      softUrl: editable.url,
      softPath: editable.path,
      softFileName: soft!.name,
      softFileType: extensionOf(soft!.name),
    }),
  }
}

/** `past`: a version that was in force once, with the days from which and until which. */
function fields(form: VersionForm, past: boolean) {
  // A file that does not fit is not taken, and the one chosen before it stays. The redraw shows
  // the name and size of what the form now holds.
  const pick = (key: 'pdf' | 'soft', label: string, note: string, fits: (file: File) => boolean) =>
    html`<div class="col-12 col-md-6">
      <span class="form-label">${label}</span>
      ${uploadZone({
        id: past ? (key === 'pdf' ? 'inputHistPdf' : 'inputHistSoft') : key === 'pdf' ? 'inputNewPdf' : 'inputNewSoft',
        note,
        pick: ([file]) => {
          if (fits(file!)) form[key] = file
          redraw()
        },
      })}
      ${form[key] ? html`<div class="mt-1">📎 ${form[key].name} <small>(${formatFileSize(form[key].size)})</small></div>` : nothing}
    </div>`
  const day = (key: 'from' | 'to', label: string) =>
    html`<label class="col-6 col-md-4"
      ><span class="form-label">${label}</span>${dateField({
        value: form[key],
        change: (value) => (form[key] = value),
      })}</label
    >`
  return html`<div class="row g-3">
    <label class="col-6 col-md-4"
      ><span class="form-label k-req">Lần soát xét</span
      ><input
        class="form-control"
        .value=${live(form.version)}
        @input=${({ target }: Event) => (form.version = (target as HTMLInputElement).value)}
    /></label>
    ${day('from', past ? 'Hiệu lực từ' : 'Ngày ban hành')} ${past ? day('to', 'Đến') : nothing}
    <label class="col-12"
      ><span class="form-label">Nội dung thay đổi</span
      ><textarea
        class="form-control"
        rows="2"
        .value=${live(form.note)}
        @input=${({ target }: Event) => (form.note = (target as HTMLTextAreaElement).value)}
      ></textarea>
    </label>
    ${pick('pdf', 'Tệp PDF', 'PDF, tối đa 20 MB', isPdf)}
    ${pick('soft', 'File Word/Excel', '.docx, .xlsx', isSoftFileAccepted)}
  </div>`
}

const busy = {
  get busy() {
    return `Đang lưu… ${uploadProgress()}`
  },
}

/**
 * Checks from the cheapest to the one that asks the person: the document exists, the person may
 * revise it, no revision is under way, and those who cite it are known. Nothing is written until
 * the dialog is saved.
 */
export async function openNewVersionModal(id: string) {
  const document = docOf(id)
  if (!document) return showToast('Không tìm thấy tài liệu', 'error')
  if (!mayStartRevision(document))
    return showToast('Chỉ quản trị ISO hoặc chủ tài liệu mới khởi tạo soát xét được', 'error')
  const pending = pendingRevisionOf(id)
  // One document has one revision in progress at a time, so the person is led to the existing one
  // instead of a second dialog.
  if (pending) {
    const { currentVersion = '', status } = pending
    showToast(
      `Tài liệu này đang có bản soát xét lần ${currentVersion} (${STATUS_LABELS[status!]}) — mở bản đó để làm tiếp`,
      'warning',
    )
    return void openDocDetail(pending.id)
  }
  // Documents that list this one among their related documents. The question is asked just when
  // there are some; declining it ends here, before a form exists.
  const citing = allDocs.filter(({ relatedDocs }) => relatedDocs?.includes(id))
  const text = `${citing.map(({ docCode, title }) => `• ${docCode} — ${title}`).join('\n')}\n\nKhi soát xét, nội dung mới có thể ảnh hưởng tới các tài liệu trên. Vui lòng review chúng sau khi ban hành.\n\nTiếp tục soát xét?`
  const title = `⚠️ Tài liệu này đang được trích dẫn bởi ${citing.length} tài liệu khác:`
  if (citing.length && !(await ask({ title, text }))) return
  const form: VersionForm = { version: nextVersion(document.currentVersion), note: '', from: today(), to: '' }
  openDialog({
    id: 'modalNewVersion',
    title: `🔁 Soát xét ${document.docCode}`,
    size: 'lg',
    body: () => fields(form, false),
    save: { label: 'Khởi tạo soát xét', ...busy, run: () => startRevision(document, form) },
  })
}

/**
 * Makes a draft beside the document and leaves the document itself in force and unchanged until
 * the revision is approved. Errors are thrown for the dialog's `run` to pass on.
 */
export async function startRevision(document: IsoDocument, form: VersionForm) {
  // Trimmed first, so " 01 " and "01" count as the same number in the comparison and in the new
  // id.
  const version = form.version.trim()
  if (!version || !form.from) throw new Error('Điền lần soát xét và ngày ban hành')
  if (version === document.currentVersion) throw new Error(`Lần soát xét ${version} đang có hiệu lực: ghi số khác.`)
  const all = collection(db, ISO_DOCUMENTS)
  // Asks the server and not `allDocs`, since a colleague's draft may not have reached this page
  // yet. It comes before the upload, so that a refused revision stores no files.
  const { docs } = await getDocsFromServer(query(all, where('revisionOfDocId', '==', document.id)))
  if (
    revisionInProgress(
      docs.map((one) => ({ ...one.data(), id: one.id }) as IsoDocument),
      document.id,
    )
  )
    throw new Error('Tài liệu này vừa có một bản soát xét khác đang soạn')
  // Two people who begin the same revision make one document.
  const place = doc(all, documentId(`${document.id}_${version}`))
  // Uploaded before the transaction, because a transaction's function may be run more than once
  // when data changes under it, and each run would upload again.
  const files = await stored(form, place.id)
  // Both reads come before the writes, as a transaction demands. If either document changes
  // meanwhile, the checks run again on the new data.
  await runTransaction(db, async (transaction) => {
    if ((await transaction.get(place)).exists()) throw new Error(`Đã có bản soát xét lần ${version}`)
    const now = (await transaction.get(doc(all, document.id))).data() as IsoDocument | undefined
    if (!now) throw new Error('Tài liệu này vừa bị xoá')
    // Compares with the copy that the person had on screen. If the dialog was opened at 00 and 01
    // has come into force since, the draft would rest on outdated content and a wrong next number.
    if (now.currentVersion !== document.currentVersion)
      throw new Error(`Tài liệu vừa có lần soát xét ${now.currentVersion}. Đóng và mở lại để soát xét bản mới nhất.`)
    // The order of the spreads matters: first what is taken over from the document as it is now,
    // then the new files, then the fields that belong to the revision. Moving `revisionOf` to the
    // end could let old values win over the new ones.
    transaction.set(place, {
      ...revisionOf({ ...now, id: document.id }),
      ...files,
      currentVersion: version,
      changeNote: form.note.trim(),
      effectiveDate: form.from,
      status: 'draft',
      createdAt: serverTimestamp(),
      createdBy: me.id,
      drafterUid: me.id,
      updatedAt: serverTimestamp(),
      updatedBy: me.id,
    })
    // Without a note the text ends after the number: "Soát xét lần 01", otherwise "Soát xét lần
    // 01: Thêm phụ lục".
    const comment = `Soát xét lần ${version}${form.note.trim() && `: ${form.note.trim()}`}`
    // Noted under the document that is being revised, not under the new draft's id.
    noteStep(transaction, { documentId: document.id, step: 'revision_started', toUid: null, comment })
  })
  showToast(`✅ Đã tạo bản soát xét lần ${version} — sửa rồi gửi xem xét`, 'success')
  // The draft can be opened once the page's list has it. This is not awaited, so the dialog need
  // not wait for the list; if the draft is still not found there, nothing opens.
  void whenListed(place.id).then(() => docOf(place.id) && openDocDetail(place.id))
}

/**
 * Adds a record to the versions and a history entry; the document itself is not written.
 */
export function openHistoricalVersionModal(id: string) {
  const document = docOf(id)
  if (!document) return showToast('Không tìm thấy tài liệu', 'error')
  if (!canAddHistory(document))
    return showToast('Bạn chỉ có thể thêm bản lịch sử cho tài liệu thuộc phòng ban hoặc do mình tạo', 'error')
  const form: VersionForm = { version: '', note: '', from: '', to: '' }
  openDialog({
    id: 'modalHistoricalVersion',
    title: `🕒 Thêm bản lịch sử của ${document.docCode}`,
    size: 'lg',
    body: () => fields(form, true),
    save: {
      label: 'Lưu bản lịch sử',
      ...busy,
      run: async () => {
        const version = form.version.trim()
        if (!version) throw new Error('Điền lần soát xét')
        // One of the two files is enough, but a past version without either is refused.
        if (!form.pdf && !form.soft) throw new Error('Chọn tệp PDF hoặc file Word/Excel của bản cũ')
        // The days are compared as text, which gives their order in time as long as they are
        // written year, month, day. It applies when both are given, and the same day for both
        // passes.
        if (form.from && form.to && form.from > form.to) throw new Error('Ngày hết hiệu lực đứng trước ngày bắt đầu')
        const files = await stored(form, id)
        const batch = writeBatch(db)
        // The old version borrows the document's present data, such as code and title, and
        // replaces its number, its day and its standards.
        const past = {
          ...document,
          currentVersion: version,
          effectiveDate: form.from,
          standards: getDocStandards(document),
        }
        const names = ['pdfUrl', 'pdfPath', 'pdfFileName', 'softUrl', 'softPath', 'softFileName', 'softFileType']
        // Later entries win. The file fields copied from the present document are first set to
        // null and then filled from the upload; without the nulls, an old version entered with a
        // PDF alone would show today's Word file as its own. The attachments are emptied for the
        // same reason.
        batch.set(doc(collection(db, ISO_VERSIONS)), {
          ...archivedVersion({ ...past, attachments: [] }, form.note.trim()),
          ...Object.fromEntries(names.map((name) => [name, null])),
          ...files,
          effectiveFrom: form.from || null,
          effectiveTo: form.to || null,
        })
        noteStep(batch, { documentId: id, step: 'historical_import', toUid: null, comment: `Lần soát xét ${version}` })
        await batch.commit()
        showToast('✅ Đã thêm bản lịch sử', 'success')
      },
    },
  })
}

/** True when it was done. */
export async function markExpired(id: string) {
  // Without the right it ends quietly, before any question; `false` also stands for a declined
  // question and for a failure.
  if (!isIsoAdmin()) return false
  const title = 'Đánh dấu tài liệu này hết hiệu lực?'
  if (!(await ask({ title, text: 'Tài liệu sẽ chuyển sang Lưu trữ.', yes: 'Hết hiệu lực', danger: true }))) return false
  const note = 'Đánh dấu hết hiệu lực'
  try {
    // The archived copy, the new status and the history entry belong to one transaction, so a
    // document cannot leave force without its version being kept.
    await runTransaction(db, async (transaction) => {
      const place = doc(db, ISO_DOCUMENTS, id)
      const now = (await transaction.get(place)).data() as IsoDocument | undefined
      // Read again here because the question may have stood open for a while. A document deleted
      // meanwhile has no status and ends in the same error.
      if (now?.status !== 'active') throw new Error('Tài liệu không còn hiệu lực')
      // The data read from the database is given its `id` here, since `archivedVersion` is called
      // with a document that carries one.
      transaction.set(doc(collection(db, ISO_VERSIONS)), archivedVersion({ ...now, id }, note))
      transaction.update(place, { status: 'expired', updatedAt: serverTimestamp(), updatedBy: me.id })
      noteStep(transaction, { documentId: id, step: 'mark_expired', toUid: null, comment: note })
    })
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
    return false
  }
  showToast('Đã chuyển sang lưu trữ', 'success')
  return true
}

type Filed = Partial<IsoDocument | IsoVersion>
/**
 * Missing paths drop out: a record with `pdfPath` "x" and no soft file or attachments gives ["x"].
 */
const pathsOf = ({ pdfPath, softPath, attachments = [] }: Filed) =>
  [pdfPath, softPath, ...attachments.map(({ filePath }) => filePath)].filter(Boolean) as string[]

/** Files that nothing else shows; after a merge, a revision and its document have theirs in common. */
async function removeFiles(removed: readonly Filed[]) {
  // Asks for the three fields that hold paths, as both collections are read whole.
  const select = { fields: ['pdfPath', 'softPath', 'attachments'].map((fieldPath) => ({ fieldPath })) }
  const left = await Promise.all(
    [ISO_DOCUMENTS, ISO_VERSIONS].map((name) => readWhole(collection(db, name), [], { select })),
  )
  // Must be built after the removed records are gone from the database; otherwise their own paths
  // would count as used and no file would be freed. If the reading fails, no file is deleted.
  const used = new Set(left.flat().flatMap(({ data }) => pathsOf(data)))
  const free = new Set(removed.flatMap(pathsOf).filter((path) => !used.has(path)))
  // One file that cannot be deleted does not keep the others from being tried.
  await Promise.allSettled([...free].map((path) => deleteObject(fileAt(path))))
}

/**
 * True when the records are gone. False covers a failed read, a missing right, a declined question
 * and a failed write.
 */
export async function deleteDocument(id: string) {
  let document: IsoDocument | undefined
  try {
    // What the page shows may be older: a draft that is in force by now.
    const now = await getDocFromServer(doc(db, ISO_DOCUMENTS, id))
    if (now.exists()) document = { ...now.data(), id }
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
    return false
  }
  // A document that is already gone gets the same message as one that the person may not delete.
  if (!document || !mayDelete(document, actor())) {
    showToast('Bạn không có quyền xóa tài liệu này', 'error')
    return false
  }
  const { docCode = '', title: name = '', status = 'draft' } = document
  const revision = pendingRevisionOf(id)
  const text = [
    `• Status: ${status}`,
    '• PDF + Soft + Phụ lục trong Storage cũng sẽ bị xóa',
    '• Hồ sơ Cấp 4 (records) gắn với tài liệu này sẽ thành "mồ côi" (vẫn giữ trong DB)',
    '• Nhật ký ban hành vẫn giữ lại để truy vết',
    ...(revision ? [`• Bản soát xét lần ${revision.currentVersion} đang làm sẽ không ban hành được nữa`] : []),
    '',
    'Hành động KHÔNG hoàn tác được. Tiếp tục?',
  ].join('\n')
  const danger = { yes: 'Xóa tài liệu', no: 'Giữ lại', danger: true }
  if (!(await ask({ title: `Xóa VĨNH VIỄN tài liệu "${docCode} — ${name}"?`, text, ...danger }))) return false
  // A second question for a document in review, approved or in force; a draft, or one without a
  // status, is asked about once.
  if (['active', 'approved', 'review'].includes(status)) {
    const again = 'Tài liệu đang trong quy trình/đã ban hành. Bạn THẬT SỰ muốn xóa?'
    if (!(await ask({ title: again, ...danger }))) return false
  }
  showToast('Đang xóa...', 'info')
  try {
    const all = query(collection(db, ISO_VERSIONS), where('parentDocId', '==', id))
    // Read before the deletion, because the versions' file paths are needed afterwards and could
    // no longer be looked up.
    const versions = (await getDocsFromServer(all)).docs
    const batch = writeBatch(db)
    batch.delete(doc(db, ISO_DOCUMENTS, id))
    for (const version of versions.slice(0, 400)) batch.delete(version.ref)
    const comment = `Xóa tài liệu vĩnh viễn (${docCode} — ${name}). Status: ${status}`
    // The entry about the deletion is stored with it, and keeps code, title and status in its
    // text, since the document can no longer tell them.
    noteStep(batch, { documentId: id, step: 'delete', toUid: null, comment })
    await batch.commit()
    showToast('✅ Đã xóa tài liệu', 'success')
    // Runs on its own after the records are gone. A failure here goes to the console and does not
    // turn the finished deletion into an error.
    removeFiles([document, ...versions.map((one) => one.data())]).catch(console.warn)
    return true
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
    return false
  }
}

publish({
  openNewVersionModal,
  openHistoricalVersionModal,
  markExpired,
  deleteDocument,
  _pendingRevisionOf: pendingRevisionOf,
})

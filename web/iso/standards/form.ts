// An entry of the register of outside standards: its form with the PDF copy, and its deletion.
import { html } from 'lit-html'
import { ask, type Dialog, openDialog, showAlert } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { saveForm } from '#components/forms/save-form'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { uploadZone } from '#components/fields/upload-zone'
import { formatFileSize, sanitizeFileName } from '#iso/documents/files'
import { allExternalStandards, isOwner, isIsoAdmin } from '#iso/page'
import {
  EXTERNAL_STANDARDS,
  type ExternalStandard,
  MOST_STANDARD_BYTES,
  STANDARD_FILES,
} from '#records/external-standards'
import { collection, db, deleteDoc, doc, getDocsFromServer, query, serverTimestamp, setDoc, where } from '#utils/db'
import { deleteObject, getDownloadURL, ref, storage, uploadBytes } from '#utils/server/files'
import { publish } from '#utils/modules'

/**
 * `Values` is derived from this list, so a new name makes the compiler ask for it in `valuesOf`
 * and `trimmed`. The form's inputs have to be added by hand.
 */
const fields = ['code', 'title', 'year', 'org', 'description'] as const
type Values = Record<(typeof fields)[number], string>

/**
 * Put into `values` but not into `before` when there is no issuer, so the comparison in the save
 * sees it as a change.
 */
const PROPOSED = 'Bộ KHCN'
/**
 * Turns missing or null fields into '', so inputs and comparisons deal with strings only. Called
 * without an entry it gives the empty form.
 */
const valuesOf = (entry: Partial<ExternalStandard> = {}): Values => ({
  code: entry.code ?? '',
  title: entry.title ?? '',
  year: entry.year ?? '',
  org: entry.org ?? '',
  description: entry.description ?? '',
})

/**
 * Asked when the form opens and again when it is saved, since the save can also be called without
 * the form.
 */
export const mayKeepStandards = () => isOwner() && me.writes

async function store(pdf: File, id: string) {
  // The entry's id is part of the path, so files of the same name in two entries do not overwrite
  // each other. The path takes the cleaned name, while `pdfFileName` keeps the one people know.
  const place = ref(storage, `${STANDARD_FILES}/${id}/${sanitizeFileName(pdf.name)}`)
  await uploadBytes(place, pdf, { contentType: 'application/pdf', customMetadata: { by: me.id } })
  return { pdfUrl: await getDownloadURL(place), pdfPath: place.fullPath, pdfFileName: pdf.name, pdfSize: pdf.size }
}

export interface StandardEntry {
  /** Known before the first save: a save that failed half-way is repeated, not doubled. */
  id: string
  isNew: boolean
  /** As the form showed them first: only what this person changed is written. */
  before: Values
  /**
   * The form's inputs write straight into this object, so it holds the current text at the moment
   * of saving.
   */
  values: Values
  pdf?: File
}

/**
 * Goes from the cheap checks to the costly ones: rights, required fields, the list in memory, the
 * server, and only then the upload and the write. Any failure is thrown for the caller, so the
 * success toast appears only after everything is stored.
 */
export async function saveExternalStandard({ id, isNew, before, values, pdf }: StandardEntry) {
  if (!mayKeepStandards()) throw new Error('Không có quyền')
  // An empty year is stored as null. Both versions pass through here, so spaces around a text do
  // not count as a change.
  const trimmed = (of: Values) => ({
    code: of.code.trim(),
    title: of.title.trim(),
    year: of.year || null,
    org: of.org.trim(),
    description: of.description.trim(),
  })
  const [shown, next] = [trimmed(before), trimmed(values)]
  if (!next.code || !next.title) throw new Error('Vui lòng nhập mã + tên tiêu chuẩn')
  // A function, because the message serves twice: it is thrown for a duplicate and compared in the
  // catch below.
  const exists = () => new Error(`Mã "${next.code}" đã tồn tại`)
  // Finds known duplicates without a trip to the server. The entry's own id is left out, or it
  // could not be saved under the code it already has.
  if (allExternalStandards.some((one) => one.id !== id && one.code === next.code)) throw exists()
  try {
    // Somebody else may just have entered it.
    const same = await getDocsFromServer(query(collection(db, EXTERNAL_STANDARDS), where('code', '==', next.code)))
    if (same.docs.some((one) => one.id !== id)) throw exists()
    const traces = { updatedAt: serverTimestamp(), updatedBy: me.id }
    // The copy goes first: an entry never waits for a file that did not arrive.
    const copy = pdf && (await store(pdf, id))
    const place = doc(db, EXTERNAL_STANDARDS, id)
    // A new entry is written whole, an existing one through `saveForm` with both versions. Without
    // a new PDF `copy` is undefined and spreads to nothing, so no file fields are written.
    if (isNew) await setDoc(place, { ...next, ...copy, ...traces, createdAt: serverTimestamp(), createdBy: me.id })
    else await saveForm({ at: place, shown, mine: { ...next, ...copy }, stamps: traces })
  } catch (error) {
    // The duplicate error was thrown inside the same try. It passes unchanged, while other errors
    // get the prefix and keep their cause.
    if ((error as Error).message === exists().message) throw error
    throw new Error(`Lỗi lưu: ${reasonOf(error)}`, { cause: error })
  }
  showToast('✅ Đã lưu', 'success')
}

/**
 * Gives the file back only if it passes, otherwise undefined after telling the person why. The
 * type is judged by the ending of the name, in either case of letters; a file of exactly the limit
 * is accepted.
 */
function onPickExtStdPdf(file: File | undefined) {
  if (!file) return undefined
  if (!/\.pdf$/i.test(file.name)) void showAlert('❌ Chỉ chấp nhận file .pdf')
  else if (file.size > MOST_STANDARD_BYTES) showToast('PDF quá 30MB', 'error')
  else return file
  return undefined
}

/**
 * An id that is missing or not in the list opens the form for a new entry. `code` fills in the
 * code beforehand and takes precedence over the stored one.
 */
export function openExternalStandardForm(id?: string, code = ''): Dialog | undefined {
  if (!mayKeepStandards()) {
    showToast('Không có quyền', 'error')
    return undefined
  }
  const stored = allExternalStandards.find((one) => one.id === id)
  const before = valuesOf(stored)
  const entry: StandardEntry = {
    id: stored?.id ?? doc(collection(db, EXTERNAL_STANDARDS)).id,
    isNew: !stored,
    before,
    values: { ...before, org: before.org || PROPOSED, code: code || before.code },
  }
  // The same object as `entry.values`, not a copy: what the inputs write here is what
  // `saveExternalStandard(entry)` reads. Replacing it instead of changing it would cut that link.
  const { values } = entry
  const field = (name: keyof Values, label: string, more: { required?: boolean; width?: string } = {}) =>
    html`<label class=${more.width ?? 'col-12'}
      ><span class=${more.required ? 'form-label k-req' : 'form-label'}>${label}</span
      ><input
        class="form-control"
        id="standard_${name}"
        name=${name}
        .defaultValue=${values[name]}
        @input=${({ target }: Event) => (values[name] = (target as HTMLInputElement).value)}
    /></label>`
  const dialog = openDialog({
    id: 'modalExternalStandardForm',
    title: stored ? '✏️ Sửa tiêu chuẩn ngoài' : '+ Thêm tiêu chuẩn ngoài',
    // Reads `entry.pdf` at each drawing, so the redraw after a pick shows the new name and size in
    // place of the stored file. `pick` may use `dialog` because it runs only after `openDialog`
    // has returned.
    body: () =>
      html`<div class="row g-3">
        ${field('code', 'Mã', { required: true, width: 'col-sm-8' })} ${field('year', 'Năm', { width: 'col-sm-4' })}
        ${field('title', 'Tên tiêu chuẩn', { required: true })} ${field('org', 'Tổ chức ban hành')}
        <label class="col-12"
          ><span class="form-label">Mô tả</span
          ><textarea
            class="form-control"
            id="standard_description"
            name="description"
            rows="2"
            .defaultValue=${values.description}
            @input=${({ target }: Event) => (values.description = (target as HTMLTextAreaElement).value)}
          ></textarea>
        </label>
        <div class="col-12">
          ${uploadZone({
            id: 'inputExtStdPdf',
            text: entry.pdf
              ? `📄 ${entry.pdf.name} (${formatFileSize(entry.pdf.size)})`
              : stored?.pdfUrl
                ? `📄 Hiện có: ${stored.pdfFileName ?? ''}`
                : '📎 Kéo thả hoặc chọn file PDF',
            note: stored?.pdfUrl && !entry.pdf ? '(Tải file mới để thay)' : 'PDF, tối đa 30 MB',
            pick([file]) {
              const taken = onPickExtStdPdf(file)
              if (!taken) return
              entry.pdf = taken
              dialog.changed = true
              redraw()
            },
          })}
        </div>
      </div>`,
    save: { label: '💾 Lưu', busy: 'Đang lưu...', run: () => saveExternalStandard(entry) },
  })
  // The code is already there, so the cursor goes to the next field that must be filled in.
  if (code) dialog.element.querySelector<HTMLInputElement>('[name=title]')?.focus()
  return dialog
}

/** For a code that was found in a document. */
export const quickAddExternalStandard = (code: string) => openExternalStandardForm(undefined, code)

/**
 * Asks for more than the form does: only administrators delete. Others, and ids that are not in
 * the list, end here without a message.
 */
export async function deleteExternalStandard(id: string) {
  const entry = allExternalStandards.find((one) => one.id === id)
  if (!entry || !isIsoAdmin()) return
  const title = `Xoá tiêu chuẩn "${entry.code} — ${entry.title}"?`
  if (!(await ask({ title, yes: 'Xoá tiêu chuẩn', no: 'Giữ lại', danger: true }))) return
  try {
    // The record goes before its file. If this fails, the function stops and the entry still has
    // its PDF.
    await deleteDoc(doc(db, EXTERNAL_STANDARDS, id))
  } catch (error) {
    return showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
  // By now the entry is gone, so a file that cannot be deleted is only logged and the success
  // message still follows.
  if (entry.pdfPath)
    await deleteObject(ref(storage, entry.pdfPath)).catch((error: unknown) => console.warn('[standards]', error))
  showToast('Đã xoá', 'success')
}

publish({ openExternalStandardForm, quickAddExternalStandard, saveExternalStandard, deleteExternalStandard })

// The form of one of the company's documents: facts, the laws that it rests on, and its full text.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { withProgress } from '#components/page/progress'
import { redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { typeChoices } from '#kiemsoatvanban/document-types/labels'
import { fileText, scansIn } from '#kiemsoatvanban/file-text'
import { dayField, fieldById, choicesOf, readFields, choiceField, textField } from '#kiemsoatvanban/form-fields'
import { fullTextField } from '#kiemsoatvanban/full-text-field'
import { page } from '#kiemsoatvanban/page'
import { mergeRelated } from '#kiemsoatvanban/register/core/edit'
import {
  INTERNAL_DOCUMENTS,
  INTERNAL_FIELDS,
  type InternalDocument,
  type NamedDocument,
} from '#records/internal-documents'
import { collection, db, doc, runTransaction, serverTimestamp } from '#utils/db'
import { tellOfBoth } from '#utils/together/merged-members'
import { internalById, loadInternalDocs, SCOPES, STATES, storedInternal } from './documents'

/**
 * Ties the id of each input to the field of the record that it fills. readFields() returns the
 * values under the field names, which is why store() can spread them straight into the record. A
 * field added here also needs an input with that id in the form.
 */
const inputs = {
  intType: 'type',
  intNumber: 'number',
  intTitle: 'title',
  intDepartment: 'department',
  intScope: 'scope',
  intIssuedBy: 'issuedBy',
  intApprovedBy: 'approvedBy',
  intIssuedDate: 'issuedDate',
  intEffectiveDate: 'effectiveDate',
  intExpiryDate: 'expiryDate',
  intVersion: 'version',
  intStatus: 'status',
  intSummary: 'summary',
  intKeywords: 'keywords',
  intFullText: 'fullText',
} as const
type Form = Record<(typeof inputs)[keyof typeof inputs], string>

let dialog: Dialog | undefined
/**
 * Undefined while a new record is being made; store() then writes under `newId`.
 */
let editingIntDocId: string | undefined
/** A new record has its id from the start: saving again after a lost answer makes no second one. */
let newId = ''
/**
 * Working copies of the two lists, changed in place by push and splice. They have to be copies,
 * because `shown` keeps the lists as they were at opening and the merge in store() compares
 * against those.
 */
let editingRefLaws: NamedDocument[] = []
let editingRelInternalDocs: NamedDocument[] = []
/**
 * The record as it was opened: it fills the inputs and is the base from which the merged lists are
 * worked out.
 */
let shown: InternalDocument = {}
/** As the form first showed them. */
let first = {} as Form
/**
 * True when the record has a full text that could not be read, so that the form does not pass the
 * empty box off as the stored text.
 */
let textUnread = false
let fileStatus = ''
/** Laws of the register that the search offers; undefined while nothing is looked for or found. */
let offered: NamedDocument[] | undefined

/**
 * Fills the form's state in a fixed order: read the record, close an earlier form, set the
 * module's variables, open the dialog, then note the first values. Without a `docId` the form
 * starts empty; without the right to write nothing opens.
 */
export async function openInternalDocModal(docId?: string) {
  if (!me.writes) return
  shown = {}
  textUnread = false
  if (docId) {
    try {
      const stored = await withProgress('Đang tải văn bản...', () => storedInternal(docId))
      if (!stored) {
        showToast('Văn bản này đã bị xóa khỏi CSDL', 'error')
        return void loadInternalDocs(true)
      }
      shown = stored
    } catch (error) {
      console.error('[internal]', error)
      // When the server cannot be reached, the list entry serves instead. It lacks the full text,
      // which stays out of the update as long as its box is left alone, since store() writes only
      // what differs from `first`.
      const listed = internalById(docId)
      if (!listed) return showToast(`Không tải được văn bản: ${reasonOf(error)}`, 'error')
      shown = listed
      textUnread = listed.hasFullText
    }
  }
  // Comes after the reading, so an earlier form stays open when the record turns out to be deleted
  // or unreadable.
  dialog?.close()
  editingIntDocId = docId
  newId = doc(collection(db, INTERNAL_DOCUMENTS)).id
  editingRefLaws = [...(shown.referencedLaws ?? [])]
  editingRelInternalDocs = [...(shown.relatedInternalDocs ?? [])]
  fileStatus = ''
  offered = undefined
  const mine = openDialog({
    id: 'internalDocModal',
    title: docId ? 'Sửa văn bản nội bộ' : 'Thêm văn bản nội bộ',
    size: 'lg',
    body: form,
    save: { label: '💾 Lưu văn bản', busy: 'Đang lưu...', run: () => saveInternalDoc() },
    closed: () => {
      // By the time an old form reports its closing a new one may be registered, which must stay.
      if (dialog === mine) dialog = undefined
    },
  })
  dialog = mine
  await Promise.resolve() // the selects take their value after their options
  // Read back from the inputs and not taken from `shown`, so that defaults filled in by the form
  // do not look like edits. A record without a type has 'quydinh' here, and leaving the select
  // alone is then no change.
  first = readFields(inputs)
}

export const editInternalDoc = (docId: string) => openInternalDocModal(docId)
export const closeInternalDocModal = () => dialog?.close()

// ---- the form

const form = () =>
  html`<div class="row g-3">
      ${choiceField('intType', 'Loại văn bản', shown.type || 'quydinh', typeChoices('internal'))}
      ${textField('intNumber', 'Số hiệu', shown.number, { required: true })}
      ${textField('intTitle', 'Tên văn bản', shown.title, { wide: true, required: true })}
      ${textField('intDepartment', 'Đơn vị', shown.department)}
      ${choiceField('intScope', 'Phạm vi áp dụng', shown.scope || 'company', choicesOf(SCOPES))}
      ${textField('intIssuedBy', 'Người ban hành', shown.issuedBy)}
      ${textField('intApprovedBy', 'Người phê duyệt', shown.approvedBy)}
      ${dayField('intIssuedDate', 'Ngày ban hành', shown.issuedDate, bounds(INTERNAL_FIELDS, 'issuedDate'))}
      ${dayField('intEffectiveDate', 'Ngày hiệu lực', shown.effectiveDate, bounds(INTERNAL_FIELDS, 'effectiveDate'))}
      ${dayField('intExpiryDate', 'Ngày hết hiệu lực', shown.expiryDate, bounds(INTERNAL_FIELDS, 'expiryDate'))}
      ${textField('intVersion', 'Phiên bản', shown.version)}
      ${choiceField('intStatus', 'Tình trạng', shown.status || 'active', choicesOf(STATES))}
      ${textField('intKeywords', 'Từ khóa', shown.keywords)}
      <div class="col-12">
        <label class="form-label" for="intSummary">Tóm tắt</label>
        <textarea class="form-control" id="intSummary" rows="2" .defaultValue=${shown.summary ?? ''}></textarea>
      </div>
    </div>
    ${fullTextPart()} ${lawsPart()} ${relatedPart()}`

const fullTextPart = () =>
  fullTextField({
    prefix: 'int',
    stored: shown.fullText,
    unread: textUnread,
    status: fileStatus,
    take: extractInternalFileText,
    count: updateIntCharCount,
  })

/** Named documents, each with a button that takes it out; older ones may have no title. */
const chips = (
  documents: readonly Partial<NamedDocument>[],
  look: string,
  none: string,
  remove: (at: number) => void,
) =>
  documents.length
    ? documents.map(({ number, title = '' }, at) => {
        const name = [number, title.slice(0, 30)].filter(Boolean).join(' - ')
        return html`<span class="k-st ${look} d-inline-flex align-items-center gap-1" title=${title}
          >${name}<button
            type="button"
            class="btn btn-link btn-sm p-0"
            aria-label="Bỏ ${name}"
            @click=${() => remove(at)}
          >
            ✕
          </button></span
        >`
      })
    : html`<span class="text-secondary">${none}</span>`

/**
 * The suggestions have three states: undefined draws no box, an empty list says that all hits have
 * been added already, and otherwise there is one button for each law.
 */
const lawsPart = () =>
  html`<h3 class="h6 mt-3">Văn bản pháp luật tham chiếu</h3>
    <div class="d-flex flex-wrap gap-2 mb-2" id="intRefLaws">
      ${chips(editingRefLaws, 'info', 'Chưa có VB pháp luật tham chiếu', removeRefLaw)}
    </div>
    <input
      class="form-control"
      type="search"
      id="intRefSearch"
      autocomplete="off"
      placeholder="🔍 Tìm trong CSDL theo số hiệu hoặc tên"
      aria-label="Tìm văn bản pháp luật"
      @input=${({ target }: Event) => searchRefLaws((target as HTMLInputElement).value)}
    />
    ${
      offered
        ? html`<div class="list-group" id="intRefSuggestions">
            ${
              offered.length
                ? offered.map((law) =>
                    button(
                      html`<strong class="d-block">${law.number}</strong>${law.title}`,
                      () => selectRefLaw('', law.number, law.title),
                      { look: 'list-group-item list-group-item-action py-1' },
                    ),
                  )
                : html`<span class="list-group-item text-secondary">Đã thêm tất cả</span>`
            }
          </div>`
        : nothing
    }`

const relatedPart = () =>
  html`<h3 class="h6 mt-3">Văn bản nội bộ liên quan</h3>
    <div class="d-flex flex-wrap gap-2 mb-2" id="intRelatedDocs">
      ${chips(editingRelInternalDocs, 'ok', 'Chưa có VB nội bộ liên quan', removeRelInternalDoc)}
    </div>
    <div class="row g-2 align-items-end" @keydown=${addByEnter}>
      <div class="col-12 col-md-4">
        <label class="form-label" for="intRelNumber">Số hiệu</label>
        <input class="form-control" id="intRelNumber" autocomplete="off" />
      </div>
      <div class="col-12 col-md-6">
        <label class="form-label" for="intRelTitle">Tên văn bản</label>
        <input class="form-control" id="intRelTitle" autocomplete="off" />
      </div>
      <div class="col-12 col-md-2">
        <button type="button" class="btn btn-outline-secondary w-100" @click=${addRelInternalDoc}>Thêm</button>
      </div>
    </div>`

/**
 * Enter that ends a composition of an input method belongs to the text being typed and must not
 * add an entry. On the button it is left to the browser, whose click adds the entry already;
 * handling it here as well would run the adding twice.
 */
function addByEnter(event: KeyboardEvent) {
  if (event.key !== 'Enter' || event.isComposing || !(event.target instanceof HTMLInputElement)) return
  event.preventDefault()
  addRelInternalDoc()
}

/**
 * The lists live outside the inputs, so the dialog has to be told of a change to them before the
 * redraw.
 */
function changed() {
  if (dialog) dialog.changed = true
  redraw()
}

/** Drawn from what the form holds. */
export const updateIntCharCount = () => redraw()
export const renderRefLawsList = () => redraw()
export const renderRelInternalList = () => redraw()

/**
 * Looks for the query as one piece in title, blank and number, without regard to case: 'luật b
 * 2/2020' is found in 'Luật B 2/2020/QH14'. The first 8 hits are taken before the laws already
 * chosen are removed, so `offered` can be shorter than 8 or empty although there were hits.
 */
export function searchRefLaws(query: string) {
  const words = query.trim().toLowerCase()
  const hits = words
    ? page.legalDocsCache
        .filter(({ title = '', number = '' }) => `${title} ${number}`.toLowerCase().includes(words))
        .slice(0, 8)
    : []
  const chosen = new Set(editingRefLaws.map(({ number }) => number))
  offered = hits.length
    ? hits.map(({ number = '', title = '' }) => ({ number, title })).filter(({ number }) => !chosen.has(number))
    : undefined
  redraw()
}

/**
 * The id is not used: a reference is stored by number and title.
 */
export function selectRefLaw(_id: string, number: string, title: string) {
  editingRefLaws.push({ number, title })
  offered = undefined
  const search = fieldById('intRefSearch')
  if (search) search.value = ''
  changed()
}

export function removeRefLaw(at: number) {
  editingRefLaws.splice(at, 1)
  changed()
}

/**
 * A number or a title alone is enough, and two blank boxes do nothing, which lets
 * saveInternalDoc() call this without asking first. Emptying the boxes afterwards keeps a second
 * press of save from adding the same entry again.
 */
export function addRelInternalDoc() {
  const boxes = [fieldById('intRelNumber')!, fieldById('intRelTitle')!]
  const [number = '', title = ''] = boxes.map(({ value }) => value.trim())
  if (!number && !title) return
  editingRelInternalDocs.push({ number, title })
  for (const box of boxes) box.value = ''
  changed()
}

export function removeRelInternalDoc(at: number) {
  editingRelInternalDocs.splice(at, 1)
  changed()
}

/**
 * Puts the text of a chosen file into the full-text box; nothing is stored until the form is
 * saved. Reading may outlast the form, so the dialog is remembered at the start and each later
 * step first checks that it is still the open one.
 */
export async function extractInternalFileText(input: HTMLInputElement) {
  const file = input.files?.[0]
  if (!file) return
  const mine = dialog
  const say = (status: string) => {
    if (dialog !== mine) return
    fileStatus = status
    redraw()
  }
  say(`Đang xử lý ${file.name}...`)
  try {
    const scans: number[] = []
    const found = await fileText(file, { scans })
    if (dialog !== mine) return
    // A file that yields only blanks leaves the text in the box untouched.
    if (!found.trim()) return say('⚠️ Không trích xuất được text. Hãy paste thủ công.')
    fieldById('intFullText')!.value = found
    // Setting a value from code fires no input event, so the change must be announced here.
    changed()
    say(`✓ Đã trích xuất ${found.length.toLocaleString()} ký tự${scansIn(scans)}`)
  } catch (error) {
    console.error(error)
    say(`✗ Lỗi: ${reasonOf(error)}`)
  } finally {
    input.value = '' // the same file can be chosen again
  }
}

// ---- saving

/** Tells the dialog whether it may close. */
export async function saveInternalDoc() {
  addRelInternalDoc() // typed, and nobody pressed "Thêm"
  const now = readFields(inputs)
  // Checked here because saving reads the values directly from the inputs; false keeps the form
  // open.
  if (!now.number || !now.title) {
    showToast('Vui lòng nhập số hiệu và tên văn bản', 'error')
    return false
  }
  // Taken before the waiting, so that the message afterwards speaks of the document that was
  // saved.
  const id = editingIntDocId
  try {
    await store(id, now)
  } catch (error) {
    console.error(error)
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
    // The form stays open with everything typed in it. For a new record the next press uses the
    // same `newId`.
    return false
  }
  closeInternalDocModal()
  showToast(id ? 'Đã cập nhật văn bản nội bộ' : 'Đã thêm văn bản nội bộ', 'success')
  void loadInternalDocs(true)
  return true
}

/** A record without them gets what the form shows for them. */
const DEFAULTED: (keyof Form)[] = ['type', 'scope', 'status']

/** Of a known record only what this person changed: a colleague's changes stay, and so does a text that was not read. */
const store = (id: string | undefined, now: Form) =>
  runTransaction(db, async (transaction) => {
    // The record is read inside the transaction, which may run again if someone else writes
    // meanwhile. What is written must therefore be worked out from this `stored`, not from the
    // record read at opening.
    const ref = doc(db, INTERNAL_DOCUMENTS, id ?? newId)
    const stored = (await transaction.get(ref)).data() as InternalDocument | undefined
    // Without this, saving would bring back a document that a colleague has deleted. The error
    // ends the transaction, and saveInternalDoc() shows its message.
    if (id && !stored) throw new Error('Văn bản này đã bị xóa khỏi CSDL.')
    const stamps = { updatedAt: serverTimestamp(), updatedBy: me.id }
    const lists = { referencedLaws: editingRefLaws, relatedInternalDocs: editingRelInternalDocs }
    if (!stored) {
      return void transaction.set(ref, { ...now, ...lists, ...stamps, createdAt: serverTimestamp(), createdBy: me.id })
    }
    // The whole form can be written because the record under `newId` is this person's own. The
    // update leaves out `createdAt` and `createdBy`, so those of the first write stay.
    if (!id) return void transaction.update(ref, { ...now, ...lists, ...stamps }) // the answer to an earlier press was lost
    // Suppose the form opened with department 'Kho' and only the title was changed. Then the title
    // is written and the department is not, so a colleague who emptied it meanwhile keeps that.
    // The three defaulted fields are written even when unchanged if the stored record lacks them:
    // no stored type becomes 'quydinh'.
    const names = (Object.keys(now) as (keyof Form)[]).filter(
      (name) => now[name] !== first[name] || (!stored[name] && DEFAULTED.includes(name)),
    )
    const typed = Object.fromEntries(names.map((name) => [name, now[name]]))
    tellOfBoth({ shown: first, mine: typed, stored })
    // Each list is merged from three states: at opening, in this form, and stored now. If the form
    // opened with law 1/2020/QH14, this person added 2/2020/QH14 and a colleague removed the
    // first, only 2/2020/QH14 is left. Writing the form's own list would bring the removed law
    // back.
    transaction.update(ref, {
      ...typed,
      referencedLaws: mergeRelated({
        shown: shown.referencedLaws,
        mine: editingRefLaws,
        stored: stored.referencedLaws,
      }),
      relatedInternalDocs: mergeRelated({
        shown: shown.relatedInternalDocs,
        mine: editingRelInternalDocs,
        stored: stored.relatedInternalDocs,
      }),
      ...stamps,
    })
  })

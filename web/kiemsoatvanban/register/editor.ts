// The form of a law: what it is, its dates, its related documents, and its full text from a file or the clipboard.
import { html } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { goToTab } from '#components/page/frame'
import { withProgress } from '#components/page/progress'
import { redraw, typed } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { bounds } from '#components/forms/stands'
import { unlessTyped } from '#components/fields/unless-typed'
import { showToast } from '#components/toast'
import { typeChoices } from '#kiemsoatvanban/document-types/labels'
import { numberKey, plainKey } from '#kiemsoatvanban/core/document-number'
import { dayField, fieldById, choicesOf, readFields, choiceField, textField } from '#kiemsoatvanban/form-fields'
import { fullTextField } from '#kiemsoatvanban/full-text-field'
import { fileText, scansIn } from '#kiemsoatvanban/file-text'
import { openTVPL } from '#kiemsoatvanban/library'
import { page } from '#kiemsoatvanban/page'
import { showCustomConfirm } from '#kiemsoatvanban/ui'
import {
  LAW_FIELDS,
  LEGAL_DOCUMENTS,
  type LegalDocument,
  type RelatedDocument,
  type Relation,
} from '#records/legal-documents'
import { collection, db, doc, runTransaction, serverTimestamp } from '#utils/db'
import { extensionOf } from '#utils/text'
import { tellOfBoth } from '#utils/together/merged-members'
import { RELATION_NAMES, relationName, STATUS_NAMES } from './core/law'
import { mergeRelated, typeByNumber, withNumber } from './core/edit'
import { lawById, loadLegalDocs, storedLaw } from './documents'

/** Fields by their elements; the dates and the full text are kept as entered, the others without blanks around. */
const inputs = {
  ldType: 'type',
  ldNumber: 'number',
  ldTitle: 'title',
  ldIssuedBy: 'issuedBy',
  ldIssuedDate: 'issuedDate',
  ldEffectiveDate: 'effectiveDate',
  ldStatus: 'status',
  ldSummary: 'summary',
  ldKeywords: 'keywords',
  ldUrl: 'fullTextUrl',
  ldFullText: 'fullText',
} as const
/**
 * Keyed by the record's field names and not by element ids, so `now` and `first` can be compared
 * and stored name by name.
 */
type Form = Record<(typeof inputs)[keyof typeof inputs], string>

let dialog: Dialog | undefined
/**
 * Undefined means a new record; `saveLegalDoc` chooses between adding and changing by it.
 */
let editingDocId: string | undefined
/** A new record has its id from the start: saving again after a lost answer makes no second one. */
let newId = ''
/**
 * The working list that the buttons change. `firstRelated` keeps the list as it was opened, and
 * saving needs both to tell additions and removals from what a colleague did.
 */
let editingRelatedDocs: RelatedDocument[] = []
let shown: LegalDocument = {}
/** As the form first showed them. */
let first = {} as Form
let firstRelated: readonly RelatedDocument[] = []
/**
 * True when the stored record could not be read and the listed one says that it has a full text:
 * the empty box then does not mean an empty text.
 */
let textUnread = false
let fileStatus = ''

/**
 * Reads the elements themselves, so the form has to be on the page.
 */
const readForm = () => readFields(inputs)

/** Without an id a new record; `prefill` goes into its fields. */
export async function openLegalDocModal(docId?: string, prefill: LegalDocument = {}) {
  if (!me.writes) return
  // For a known law this is a start value that the stored or the listed record replaces below.
  shown = prefill
  textUnread = false
  if (docId) {
    try {
      const stored = await withProgress('Đang tải văn bản...', () => storedLaw(docId))
      if (!stored) {
        showToast('Văn bản này đã bị xóa khỏi CSDL', 'error')
        return void loadLegalDocs(true)
      }
      shown = stored
    } catch (error) {
      console.error('[register]', error)
      // The listed record has all but the full text, which is enough to go on editing. Saving
      // writes just what differs from `first`, so the stored text survives the empty box.
      const listed = lawById(docId)
      if (!listed) return showToast(`Không tải được văn bản: ${reasonOf(error)}`, 'error')
      shown = listed
      textUnread = listed.hasFullText
    }
  }
  dialog?.close()
  editingDocId = docId
  // Made once for each opening and kept through repeated presses of the save button; a new opening
  // gets another id.
  newId = doc(collection(db, LEGAL_DOCUMENTS)).id
  firstRelated = shown.relatedDocs ?? []
  // Copies, so that work on this list cannot reach `firstRelated`, the base of the comparison in
  // `change`.
  editingRelatedDocs = firstRelated.map((related) => ({ ...related }))
  fileStatus = ''
  const mine = openDialog({
    id: 'legalDocModal',
    title: docId ? 'Sửa văn bản pháp luật' : 'Thêm văn bản pháp luật',
    size: 'lg',
    body: form,
    save: { label: '💾 Lưu văn bản', run: () => saveLegalDoc() },
    closed: () => {
      // A window that closes after another has opened must not clear the newer one.
      if (dialog === mine) dialog = undefined
    },
  })
  dialog = mine
  await Promise.resolve() // the selects take their value after their options
  // Taken from the fields and not from `shown`: a law without a type shows "luat", and without a
  // status "active". Compared with `shown`, these defaults would pass for changes made by the
  // person.
  first = readForm()
}

export const editLegalDoc = (docId: string) => openLegalDocModal(docId)
export const closeLegalDocModal = () => dialog?.close()

/** A law that the register lacks: the form with its number, above the register. */
export async function addMissingVbToCsdl(number: string) {
  // The register has to be the open tab before the form comes up, so that closing the form leaves
  // the person there.
  await goToTab('database', 'external')
  await openLegalDocModal(undefined, { number, type: typeByNumber(number) })
}

// ---- the form

const form = () =>
  html`<div class="row g-3">
      ${choiceField('ldType', 'Loại văn bản', shown.type || 'luat', typeChoices('external'))}
      ${textField('ldNumber', 'Số hiệu', shown.number, { required: true })}
      ${textField('ldTitle', 'Tên văn bản', shown.title, { wide: true, required: true })}
      ${textField('ldIssuedBy', 'Cơ quan ban hành', shown.issuedBy)}
      ${choiceField('ldStatus', 'Tình trạng', shown.status || 'active', choicesOf(STATUS_NAMES))}
      ${dayField('ldIssuedDate', 'Ngày ban hành', shown.issuedDate, bounds(LAW_FIELDS, 'issuedDate'))}
      ${dayField('ldEffectiveDate', 'Ngày hiệu lực', shown.effectiveDate, bounds(LAW_FIELDS, 'effectiveDate'))}
      <div class="col-12">
        <label class="form-label" for="ldSummary">Tóm tắt</label>
        <textarea class="form-control" id="ldSummary" rows="2" .defaultValue=${shown.summary ?? ''}></textarea>
      </div>
      ${textField('ldKeywords', 'Từ khóa', shown.keywords, { wide: true })}
      <div class="col-12">
        <label class="form-label" for="ldUrl">Địa chỉ trên thư viện pháp luật</label>
        <div class="d-flex gap-2">
          <input
            class="form-control"
            id="ldUrl"
            type="url"
            autocomplete="off"
            .value=${unlessTyped(shown.fullTextUrl)}
          />
          ${button('🔗 Mở trang', openUrlAndCopy, { look: 'btn btn-outline-secondary text-nowrap' })}
        </div>
      </div>
    </div>
    ${fullTextPart()} ${relatedPart()}`

/**
 * Called anew at each drawing, which is how `fileStatus` and `textUnread` reach the page after a
 * `redraw`.
 */
const fullTextPart = () =>
  fullTextField({
    prefix: 'ld',
    stored: shown.fullText,
    unread: textUnread,
    status: fileStatus,
    take: extractLegalFileText,
    count: updateCharCount,
    more: button('Dán từ clipboard', () => pasteFromClipboard('ldFullText')),
  })

/** They read on to the number beside them: “được thay thế bởi” 214/2025/NĐ-CP. */
const relations = choicesOf(RELATION_NAMES).map(({ value, label }) => ({
  value,
  label: `được ${label.toLowerCase()} bởi`,
}))

/**
 * The remove buttons carry the position in the list. That holds because `changed` redraws after
 * each addition and removal; a list changed without a redraw would remove the wrong entry.
 */
const relatedPart = () =>
  html`<h3 class="h6 mt-3 mb-1">Văn bản liên quan</h3>
    <p class="form-text mt-0">
      Văn bản nhập ở đây hướng dẫn, sửa đổi, bổ sung hoặc thay thế văn bản này. Văn bản này thay thế văn bản nào thì ghi
      ở văn bản đó.
    </p>
    <ul class="list-group mb-2" id="ldRelatedList">
      ${
        editingRelatedDocs.length
          ? editingRelatedDocs.map(
              ({ relation, number, title, note }, at) =>
                html`<li class="list-group-item d-flex gap-2 align-items-center py-1">
                  <span class="k-st info">${relationName(relation)}</span>
                  <span class="flex-fill"
                    >${title || number}${title && number ? ` (${number})` : ''}${note ? html` - <em>${note}</em>` : ''}</span
                  >
                  <button
                    type="button"
                    class="btn btn-link text-danger"
                    aria-label="Bỏ ${title || number}"
                    @click=${() => removeRelatedDoc(at)}
                  >
                    ✕
                  </button>
                </li>`,
            )
          : html`<li class="list-group-item text-secondary">Chưa có văn bản liên quan</li>`
      }
    </ul>
    <div class="row g-2 align-items-end" @keydown=${addByEnter}>
      ${selectField('ldRelRelation', 'Văn bản này', choices(relations), undefined, { look: 'col-md-3' })}
      <div class="col-md-3">
        <label class="form-label" for="ldRelNumber">Số hiệu</label>
        <input class="form-control" id="ldRelNumber" autocomplete="off" />
      </div>
      <div class="col-12 col-md-2">
        <label class="form-label" for="ldRelTitle">Tên văn bản</label>
        <input class="form-control" id="ldRelTitle" autocomplete="off" />
      </div>
      <div class="col-12 col-md-2">
        <label class="form-label" for="ldRelNote">Ghi chú</label>
        <input class="form-control" id="ldRelNote" autocomplete="off" />
      </div>
      <div class="col-12 col-md-2">${button('Thêm', addRelatedDoc, { look: 'btn btn-outline-secondary w-100' })}</div>
    </div>`

function addByEnter(event: KeyboardEvent) {
  // The Enter that ends a composition of an input method belongs to the letter being typed, not to
  // the form. On the select and the button, Enter keeps its own effect.
  if (event.key !== 'Enter' || event.isComposing || !(event.target instanceof HTMLInputElement)) return
  event.preventDefault()
  addRelatedDoc()
}

/**
 * A value set by code raises no input event, so the dialog has to be told by hand that there is
 * something to save.
 */
function changed() {
  if (dialog) dialog.changed = true
  redraw()
}

/** Counter and list are drawn from what the form holds. */
export const updateCharCount = () => redraw()
export const renderRelatedDocsList = () => redraw()

export function addRelatedDoc() {
  // The order of the ids matters: the first is the select, the other three are the boxes that are
  // read and emptied together.
  const [relation, ...boxes] = ['ldRelRelation', 'ldRelNumber', 'ldRelTitle', 'ldRelNote'].map((id) => fieldById(id)!)
  const [number = '', title = '', note = ''] = boxes.map(({ value }) => value.trim())
  if (!number && !title) return showToast('Vui lòng nhập số hiệu hoặc tên văn bản', 'warning')
  editingRelatedDocs.push({ relation: relation!.value as Relation, number, title, note })
  // The select keeps its choice for the next entry. Empty boxes also keep `saveLegalDoc` from
  // adding the same document a second time.
  for (const box of boxes) box.value = ''
  changed()
}

export function removeRelatedDoc(at: number) {
  editingRelatedDocs.splice(at, 1)
  changed()
}

// ---- the full text

export async function extractLegalFileText(input: HTMLInputElement) {
  const file = input.files?.[0]
  if (!file) return
  const say = (status: string) => {
    fileStatus = status
    redraw()
  }
  const mine = dialog
  say('Đang trích xuất...')
  try {
    const scans: number[] = []
    const found = await fileText(file, { betweenPages: '\n\n', scans })
    // Reading a file takes time; if the form was closed or opened for another law meanwhile, the
    // text must not land there.
    if (dialog !== mine) return
    // A file that gives nothing but blanks leaves the text box as it was.
    if (!found.trim()) return say('⚠️ Không trích xuất được text. Hãy paste thủ công.')
    // The found text replaces whatever the box held; it is not added behind it.
    fieldById('ldFullText')!.value = found
    changed()
    say(`✅ Trích xuất thành công (${found.length.toLocaleString('vi-VN')} ký tự)${scansIn(scans)}`)
  } catch (error) {
    console.error(error)
    if (dialog !== mine) return
    say(
      extensionOf(file.name) === 'doc'
        ? '⚠️ File .doc (Word cũ) không hỗ trợ. Hãy mở bằng Word → Save As → .docx rồi upload lại, hoặc copy nội dung và bấm "Dán từ clipboard".'
        : `❌ Lỗi: ${reasonOf(error)}`,
    )
  }
}

export async function pasteFromClipboard(targetId: string) {
  let pasted: string
  try {
    // Inside the `try`, a refused permission and a browser without a clipboard end in the same
    // advice to paste by hand.
    pasted = (await navigator.clipboard.readText()).trim()
  } catch {
    return showToast('Không đọc được clipboard. Hãy dán thủ công (Ctrl+V) vào ô nội dung.', 'error')
  }
  if (!pasted) return showToast('Clipboard trống. Hãy copy nội dung trước.', 'error')
  const target = fieldById(targetId)
  // The field can be gone by now, since the form may have been closed while the clipboard was
  // being read.
  if (!target) return
  target.value = pasted
  changed()
  showToast(`Đã dán ${pasted.length} ký tự`, 'info')
}

export function openUrlAndCopy() {
  // Read from the box and not from `shown`, so an address just typed opens before it is saved.
  const address = fieldById('ldUrl')!.value.trim()
  if (!address) return showToast('Vui lòng nhập URL trước', 'error')
  openTVPL(address)
  showToast(
    'Trang đã mở. Hãy bấm vào tab "Nội dung", chọn tất cả (Ctrl+A) rồi copy (Ctrl+C), quay lại bấm "Dán từ clipboard"',
    'info',
  )
}

// ---- saving

/** Tells the dialog whether it may close. */
export async function saveLegalDoc() {
  if (typed('ldRelNumber') || typed('ldRelTitle')) addRelatedDoc() // nobody pressed "Thêm"
  const now = readForm()
  const { number, title } = now
  // This follows the adding of a half-entered related document. That one stays in the list after a
  // refusal, and the next press finds its boxes empty.
  if (!number || !title) {
    showToast('Vui lòng nhập số hiệu và tên văn bản', 'warning')
    return false
  }
  const stamps = { updatedAt: serverTimestamp(), updatedBy: me.id }
  const id = editingDocId
  try {
    if (id) {
      await change(id, now, stamps)
      showToast('Đã cập nhật văn bản', 'success')
    } else {
      // The test for a known number needs the list; one that is ready is not read again here.
      await loadLegalDocs()
      const known = page.legalDocsCache.some((law) => plainKey(law.number) === plainKey(number))
      const message = `VB số "${number}" đã tồn tại trong CSDL.\nBạn vẫn muốn thêm?`
      // Declining answers false, so the form stays open with all that was entered.
      if (known && !(await showCustomConfirm({ message, icon: '📚', confirmText: 'Vẫn thêm' }))) return false
      const fields = { ...now, relatedDocs: editingRelatedDocs }
      // The write goes to `newId`, so a repeated press meets the same document. The update leaves
      // out `createdAt` and `createdBy`, which keep their first values.
      await runTransaction(db, async (transaction) => {
        const ref = doc(db, LEGAL_DOCUMENTS, newId)
        // It is there when the answer to an earlier press was lost.
        if ((await transaction.get(ref)).exists()) transaction.update(ref, { ...fields, ...stamps })
        else transaction.set(ref, { ...fields, ...stamps, createdAt: serverTimestamp(), createdBy: me.id })
      })
      showToast('Đã thêm văn bản mới', 'success')
    }
  } catch (error) {
    console.error(error)
    showToast(`Lỗi lưu: ${reasonOf(error)}`, 'error')
    // The form and `newId` stay as they are, so the person can simply press again.
    return false
  }
  closeLegalDocModal()
  // Not waited for: the law is stored by now, and the form need not stay open for the list.
  void loadLegalDocs(true)
  return true
}

/** The laws that name this one by the number that is corrected; none where another law bears that number. */
async function namedBy(id: string, { number: to }: Form) {
  const from = first.number
  // An empty old number names nothing, and a change of spelling alone leaves the key as it is;
  // neither touches other laws.
  if (!numberKey(from) || numberKey(from) === numberKey(to)) return []
  await loadLegalDocs()
  const others = page.legalDocsCache.filter((law) => law.id !== id)
  // Where a second law bears the old number, a mention of it could mean either, so the mentions
  // are left alone.
  if (others.some(({ number }) => numberKey(number) === numberKey(from))) return []
  // Just the places are kept. Their contents come from the list and may be old, so `change` reads
  // each again and works out the new fields from that.
  return others.filter((law) => withNumber(law, from, to)).map((law) => doc(db, LEGAL_DOCUMENTS, law.id))
}

/** Only what this person changed: a colleague's changes of the same law stay, and so does a text that was not read. */
async function change(id: string, now: Form, stamps: object) {
  // Found before the transaction, whose function can run more than once when a document it read
  // changes under it.
  const places = await namedBy(id, now)
  await runTransaction(db, async (transaction) => {
    const ref = doc(db, LEGAL_DOCUMENTS, id)
    const stored = (await transaction.get(ref)).data() as LegalDocument | undefined
    if (!stored) throw new Error('Văn bản này đã bị xóa khỏi CSDL.')
    // The reads of the other laws stand before the first write, as a transaction demands.
    const naming = await Promise.all(places.map((place) => transaction.get(place)))
    // Compared with what the form first showed, not with what is stored: if just the title was
    // edited, `names` is `['title']`, and a summary that a colleague changed meanwhile is not
    // written over.
    const names = (Object.keys(now) as (keyof Form)[]).filter((name) => now[name] !== first[name])
    // The form shows a default for a missing type or status. Untouched, it equals `first` and
    // would be passed over, so it is added here.
    if (!stored.type) names.push('type')
    if (!stored.status) names.push('status')
    // Within this function the name hides the imported `typed`.
    const typed = Object.fromEntries(names.map((name) => [name, now[name]]))
    tellOfBoth({ shown: first, mine: typed, stored })
    // The related documents and the stamps are written even when no field differs. The list is
    // merged from three versions, since both this person and a colleague may have changed it.
    transaction.update(ref, {
      ...typed,
      relatedDocs: mergeRelated({ shown: firstRelated, mine: editingRelatedDocs, stored: stored.relatedDocs }),
      ...stamps,
    })
    for (const one of naming) {
      // Correcting 214/2025/NĐ-CP to 215/2025/NĐ-CP also corrects the laws that name it. One
      // deleted since, or one that no longer names the old number, gives nothing to write.
      const fields = one.exists() && withNumber(one.data() as LegalDocument, first.number, now.number)
      if (fields) transaction.update(one.ref, { ...fields, ...stamps })
    }
  })
}

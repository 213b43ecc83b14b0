// The dialog in which a record is made: of which document and annex, until when it is kept, its file or its online form.
import { html, nothing } from 'lit-html'
import { keyed } from 'lit-html/directives/keyed.js'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import type { Dialog } from '#components/dialog'
import { openFieldForm } from '#components/forms/field-form'
import { markField } from '#components/fields/field-marks'
import { redraw } from '#components/screens'
import { type SelectItem, searchSelect } from '#components/fields/select'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { uploadZone } from '#components/fields/upload-zone'
import { ATTACHMENT_TYPES, RECORD_TYPES, STANDARD_LABELS } from '#iso/constants'
import { ANNEX_KINDS, formatFileSize, isAccepted, uploadProgress } from '#iso/documents/files'
import { docsByCode, getDocAttachments, getDocStandards, isForAll } from '#iso/names'
import { allDocs, allRecords, docOf, loaded } from '#iso/page'
import { isOutside, periodChoice, rcPeriodLabel } from '#iso/records/core/cycles'
import { fmCollect, type FormValues, startForm } from '#iso/records/core/form-data'
import { expiryOf } from '#iso/records/core/retention'
import { fmRenderForm } from '#iso/records/form/online-form'
import type { Annex, FormSchemaField } from '#records/iso-documents'
import { RECORD_FIELDS } from '#records/iso-records'
import { showDay } from '#utils/dates'
import { safeUrl } from '#utils/html'
import { whenSent } from '#utils/network'
import { me } from '#utils/me'
import { saySame } from '#utils/together/merge'
import { publish } from '#utils/modules'
import { cachedResult } from '#utils/lists/reckoned'
import { doubtOf, newRecordId, proposeFromRecords, RETENTION, storeRecord, toldOfCode } from './store-record'

/**
 * The whole state of one open dialog. Handlers write into this object, every drawing reads from
 * it, and save() stores what stands in it, so it must be changed in place and not replaced.
 */
interface Draft {
  id: string
  docId: string
  annex?: Annex
  code: string
  /** The code that the page gave, unless somebody typed another one. */
  proposed?: string
  title: string
  type: string
  retention: string
  expiryDate: string
  /** Typed by hand: it holds whatever the period beside it says. */
  ownDay?: boolean
  period: string
  remarks: string
  isConfidential: boolean
  mode: 'online' | 'upload'
  file?: File
  /** Doubts that he has read. */
  told: string[]
  /** The annex's form as it was when the annex was chosen. */
  form?: { id: string; name: string; fields: FormSchemaField[]; values: FormValues }
}

/**
 * `told` begins with the doubt that the document raises already, so that only one that arises
 * later, or with another document, stops the saving. The id is made here, once for each draft, and
 * a second attempt to save uses the same one. The usual period must be one that expiryOf() can
 * read.
 */
const newDraft = (docId: string): Draft => ({
  id: newRecordId(),
  docId,
  told: [doubtOf(docId)],
  code: '',
  title: '',
  type: 'form',
  retention: RETENTION,
  expiryDate: expiryOf(RETENTION)!,
  period: '',
  remarks: '',
  isConfidential: false,
  mode: 'upload',
})

// ---- document and annex

let openedFrom = ''
/** Documents in force, and the one from which the dialog was opened. */
const documentItems = cachedResult(
  [allDocs],
  () => [openedFrom, docsByCode()],
  (): SelectItem[] =>
    (docsByCode() ?? [])
      .filter(({ id, status }) => status === 'active' || id === openedFrom)
      .map(({ id, docCode, title }) => ({ value: id, text: `${docCode} — ${title}` })),
)

/**
 * Kept by the list object itself: the same list gives the same items at the next drawing, and a
 * new list gets new ones.
 */
const annexItems = new WeakMap<readonly Annex[], SelectItem[]>()
function itemsOf(annexes: readonly Annex[]) {
  const items =
    annexItems.get(annexes) ??
    annexes.map(({ id, code, name, type }) => ({
      value: id,
      text: `[${code}] ${name} — ${ATTACHMENT_TYPES[type ?? ''] ?? type ?? ''}`,
    }))
  annexItems.set(annexes, items)
  return items
}

/**
 * Also called with '' when another document is chosen: then no annex is found, and period, form
 * and mode fall back to those of a plain upload. The file already picked stays.
 */
function chooseAnnex(draft: Draft, id: string, period?: string) {
  const annex = getDocAttachments(docOf(draft.docId)).find((one) => one.id === id)
  const fields = annex?.formSchema ?? []
  const periods = periodChoice(annex, allRecords)
  draft.annex = annex
  // A period that the annex does not offer is dropped.
  draft.period = periods.choices.some(({ value }) => value === period) ? period! : ''
  draft.form = annex && fields.length ? formOf(annex, fields) : undefined
  draft.mode = draft.form ? 'online' : 'upload'
  // Fills only an empty title: one that was typed, or came from an annex chosen before, stays.
  if (annex) draft.title ||= annex.name
  // Not waited for: the dialog is drawn at once, and the code may follow later.
  void proposeFromRecords(draft)
  redraw()
}
/**
 * A new object with fresh values at each choice. content() keys its inputs by this object, so
 * those of the form before are not reused.
 */
const formOf = ({ id, code, name }: Annex, fields: FormSchemaField[]) => ({
  id: `att:${id}`,
  name: `${code} — ${name}`,
  fields,
  values: startForm(fields),
})

/**
 * The link to the template appears only if there is a file. An annex that is kept in another
 * application gets a warning with a link there, but the dialog can still be saved.
 */
function aboutAnnex({ name, code, fileName = '', fileSize, fileUrl, externalApp: other }: Annex) {
  return html`<div class="col-12" id="recordAttachmentInfo">
    <div class="border rounded p-2">
      📎 <b>${name}</b><br />
      Mã: ${code}${fileName ? ` · ${fileName} (${formatFileSize(fileSize)})` : ''}
      ${fileUrl ? html` <a href=${safeUrl(fileUrl)} target="_blank" rel="noopener">⤓ Tải mẫu chuẩn</a>` : nothing}
    </div>
    ${
      other
        ? html`<div class="alert alert-warning mt-2 mb-0">
            ↗ <b>Biểu mẫu này được nhập ở ${other.app}</b> — màn hình "${other.label}". Số liệu chính thức nằm ở đó,
            đừng nhập lại vào đây. <a href=${safeUrl(other.url)} target="_blank" rel="noopener">Mở màn hình đó ↗</a>
          </div>`
        : nothing
    }
  </div>`
}

// ---- the fields

const field = (label: string, input: unknown, look = 'col-12 col-md-6', required = false) =>
  html`<div class=${look}>
    <label class="w-100"><span class=${required ? 'form-label k-req' : 'form-label'}>${label}</span>${input}</label>
  </div>`

type Texts = 'code' | 'title' | 'retention' | 'remarks'
/**
 * live() compares with what stands in the input, not with the last drawing, so a proposed code
 * gets in even after typing. `then` runs at every keystroke, `left` once the changed input is
 * left. Typing alone asks for no drawing.
 */
const text = (draft: Draft, name: Texts, id: string, then?: () => void, left?: (input: HTMLInputElement) => void) =>
  html`<input
    class="form-control"
    id=${id}
    .value=${live(draft[name])}
    @input=${({ target }: Event) => {
      draft[name] = (target as HTMLInputElement).value
      then?.()
    }}
    @change=${({ target }: Event) => left?.(target as HTMLInputElement)}
  />`

const select = (draft: Draft, name: 'type' | 'period', id: string, items: { value: string; label: string }[]) =>
  html`<select
    class="form-select"
    id=${id}
    @change=${({ target }: Event) => (draft[name] = (target as HTMLSelectElement).value)}
  >
    ${choices(items, draft[name])}
  </select>`

const recordTypes = Object.entries(RECORD_TYPES).map(([value, label]) => ({ value, label }))

/**
 * Gives '' for standards that apply to all and for an unknown document, and about() then leaves
 * out the line. A code without a label is shown as it is.
 */
function standardsOf(docId: string) {
  const doc = docOf(docId)
  const codes = doc ? getDocStandards(doc) : []
  return isForAll(codes) ? '' : codes.map((code) => STANDARD_LABELS[code] ?? code).join(', ')
}

const UNCLEAR = { text: 'Chưa rõ: ghi “10 năm”, “6 tháng”, “vĩnh viễn”, hoặc tự chọn ngày' }

function about(draft: Draft) {
  const annexes = getDocAttachments(docOf(draft.docId))
  const periods = periodChoice(draft.annex, allRecords).choices
  const standards = standardsOf(draft.docId)
  // The row adds up to twelve columns: four fields of 3 with a period, three of 4 without.
  const quarter = periods.length ? 'col-6 col-md-3' : 'col-6 col-md-4'
  // The day follows the period while it is typed, and takes the place of one chosen by hand.
  const retentionTyped = () => {
    const end = expiryOf(draft.retention)
    // Half-typed texts such as "12" end here and leave the day alone; '' goes on, since it is the
    // answer for "vĩnh viễn" and for an empty field.
    if (end === undefined) return
    draft.expiryDate = end
    draft.ownDay = false
    redraw()
  }
  // Marked on leaving, not during typing, when every period is unreadable for a while. A day
  // chosen by hand settles the question, which is why the date field calls this too, after it has
  // set ownDay.
  const retentionLeft = (input: Element) =>
    markField(input, expiryOf(draft.retention) === undefined && !draft.ownDay ? UNCLEAR : undefined)
  return html`<div class="row g-3">
    <div class="col-12 col-md-6">
      <span class="form-label k-req">Tài liệu chủ</span>${searchSelect({
        id: 'recordDocId',
        label: 'Tài liệu chủ',
        items: documentItems(),
        value: draft.docId,
        choose: (id) => {
          if (id === draft.docId) return
          draft.docId = id
          chooseAnnex(draft, '')
        },
        placeholder: '— Chọn tài liệu —',
      })}
      ${standards ? html`<div class="form-text">Tiêu chuẩn: ${standards}</div>` : nothing}
    </div>
    ${
      annexes.length
        ? html`<div class="col-12 col-md-6">
            <span class="form-label">Phụ lục / biểu mẫu</span>${searchSelect({
              id: 'recordAttachmentId',
              label: 'Phụ lục / biểu mẫu',
              items: itemsOf(annexes),
              value: draft.annex?.id ?? '',
              choose: (id) => {
                if (id !== (draft.annex?.id ?? '')) chooseAnnex(draft, id)
              },
              placeholder: '— Chọn mẫu chuẩn —',
            })}
          </div>`
        : nothing
    }
    ${draft.annex ? aboutAnnex(draft.annex) : nothing}
    ${field('Mã hồ sơ', text(draft, 'code', 'recordCode'), 'col-12 col-md-4', true)}
    ${field('Tên hồ sơ', text(draft, 'title', 'recordTitle'), 'col-12 col-md-8', true)}
    ${periods.length ? field('Kỳ', select(draft, 'period', 'recordPeriod', periods), quarter) : nothing}
    ${field('Loại hồ sơ', select(draft, 'type', 'recordType', recordTypes), periods.length ? quarter : 'col-12 col-md-4')}
    ${field('Thời hạn lưu', text(draft, 'retention', 'recordRetention', retentionTyped, retentionLeft), quarter)}
    ${field(
      'Lưu đến ngày',
      dateField({
        id: 'recordExpiry',
        value: draft.expiryDate,
        change: (day) => {
          draft.expiryDate = day
          draft.ownDay = true
          retentionLeft(document.getElementById('recordRetention')!)
          redraw() // else the field would hold on to this day when a period is typed later
        },
        ...bounds(RECORD_FIELDS, 'expiryDate'),
      }),
      quarter,
    )}
    ${field('Ghi chú', text(draft, 'remarks', 'recordRemarks'), 'col-12 col-md-8')}
    <div class="col-12 col-md-4 align-self-end">
      <label class="form-check mb-2"
        ><input
          class="form-check-input"
          type="checkbox"
          id="recordConfidential"
          .checked=${live(draft.isConfidential)}
          @change=${({ target }: Event) => (draft.isConfidential = (target as HTMLInputElement).checked)}
        /><span class="form-check-label">🔒 Hồ sơ mật</span></label
      >
    </div>
  </div>`
}

// ---- its file, or its form

const modes = { online: '📐 Điền trực tuyến', upload: '📎 Tải file lên' }

/**
 * Switching only changes what is shown and what will be stored: the picked file and the entries of
 * the form both stay in the draft.
 */
function modeSwitch(draft: Draft) {
  const one = (mode: Draft['mode'], id: string) =>
    html`<input
        type="radio"
        class="btn-check"
        name="recordMode"
        id=${id}
        value=${mode}
        .checked=${live(draft.mode === mode)}
        @change=${() => {
          draft.mode = mode
          redraw()
        }}
      /><label class="btn btn-outline-secondary" for=${id}>${modes[mode]}</label>`
  return html`<div class="btn-group mt-3" id="recModeSwitch" role="group" aria-label="Cách lập hồ sơ">
    ${one('online', 'recModeOnline')}${one('upload', 'recModeUpload')}
  </div>`
}

function content(draft: Draft, dialog: Dialog) {
  const { form, file } = draft
  // The form is asked for as well as the mode, since an annex without fields has nothing to fill
  // in.
  if (form && draft.mode === 'online')
    return html`<div class="mt-3" id="recordOnlineFields">
      <p class="text-secondary">
        Điền trực tiếp — không cần tải mẫu Word/Excel về. Trường có <b class="text-danger">*</b> là bắt buộc.
      </p>
      ${keyed(
        form,
        fmRenderForm(form.fields, form.values, () => (dialog.changed = true)),
      )}
    </div>`
  // A file of a kind that is not accepted leaves the one picked before in place.
  return html`<div class="mt-3" id="recModeUploadBox">
    ${uploadZone({
      id: 'inputRecord',
      text: file ? `📎 ${file.name} (${formatFileSize(file.size)})` : '📎 Kéo thả hoặc chọn file hồ sơ',
      note: file ? 'Bấm để chọn file khác' : 'PDF, Word, Excel hoặc ảnh, đến 20 MB',
      pick: ([picked]) => {
        if (!isAccepted(picked!, ANNEX_KINDS, 'Hồ sơ chỉ chấp nhận:')) return
        draft.file = picked
        dialog.changed = true
        redraw()
      },
    })}
  </div>`
}

/** Said once: who saves again means it. */
const isNews = ({ told }: Draft, text: string | undefined): text is string =>
  !!text && !told.includes(text) && !!told.push(text)

/**
 * Returns false so that the checks in save() can end with it.
 */
function refuse(why: string) {
  showToast(why, 'error')
  return false
}

/** Of the form on the page: the document may have been revised meanwhile. */
function isRevised({ docId, annex, mode, form }: Draft) {
  // Looked up anew, because draft.annex is still the object from when it was chosen.
  const now = getDocAttachments(docOf(docId)).find(({ id }) => id === annex?.id)
  // For an upload the fields do not matter, so a revision is no news there.
  return !!form && mode === 'online' && !saySame({ fields: now?.formSchema }, { fields: form.fields })
}

/** Who leaves the proposed period files today's figures under an old one. */
function strayDay({ annex, period }: Draft, fields: FormSchemaField[], values: FormValues) {
  // Only dates outside tables are looked at, and only those filled in.
  const days = fields.flatMap(({ name, type }) => (type === 'date' && values[name] ? [String(values[name])] : []))
  // One date within the period is enough to stay silent: a form may also name other days, such as
  // a due date.
  if (!annex || !days.length || !days.every((day) => isOutside(annex, period, day))) return undefined
  return `Biểu mẫu ghi ngày ${showDay(days[0])}, còn kỳ đang chọn là ${rcPeriodLabel(annex.recordCycle, period)}. Chọn lại kỳ, hoặc lưu lần nữa nếu đúng.`
}

/** False while something is missing. */
async function save(draft: Draft) {
  // The code is not taken out here: the proposal below may still change it in the draft.
  const { mode, form, file, annex, docId } = draft
  // Puts the cursor into the field that is missing and refuses.
  const need = (id: string) => {
    document.getElementById(id)?.focus()
    return refuse('Nhập đủ trường bắt buộc')
  }
  if (!docId) return need('recordDocId')
  if (!draft.title.trim()) return need('recordTitle')
  const doc = docOf(docId)
  // It may have gone from the list while the dialog was open.
  if (!doc) return refuse('Tài liệu không tồn tại')
  if (mode === 'upload' && !file) return refuse('Chọn file hồ sơ')
  const online = mode === 'online' && form
  const filled = online && fmCollect(form.fields, form.values)
  if (filled && filled.missing.length) return refuse(`Thiếu trường bắt buộc: ${filled.missing.join(', ')}`)
  // The code as the person saw it, kept from before the proposal so that toldOfCode() can compare
  // it with the one that is stored.
  const shown = draft.code.trim()
  // It may still be on its way, or a colleague's by now.
  if (annex && (!shown || loaded.has('records'))) await proposeFromRecords(draft)
  // Checked only after the proposal, which may have filled an empty code.
  if (!draft.code.trim()) return need('recordCode')
  const stray = filled ? strayDay(draft, form!.fields, filled.data) : undefined
  // One doubt at a time: the first new one refuses and is remembered, so with two of them the
  // third attempt saves. They come after the required fields, so that a doubt is not used up while
  // something is still missing.
  for (const doubt of [doubtOf(docId, isRevised(draft)), stray]) if (isNews(draft, doubt)) return refuse(doubt)
  const content = online && filled ? { form: { ...form, data: filled.data } } : { file }
  // Read after the waiting, so that a code proposed meanwhile is the one stored.
  const { id, code, title, type, period, retention, expiryDate, remarks, isConfidential } = draft
  const about = { id, doc, annex, code, title, type, period, retention, expiryDate, remarks, isConfidential }
  const sent = await storeRecord({ ...about, ...content })
  const told = online ? '✅ Đã lưu hồ sơ (form online)' : 'Đã lưu hồ sơ'
  const next = toldOfCode(shown, draft)
  // Not sent does not mean lost: the record waits on this machine, and the message says when it
  // goes out.
  showToast(sent ? told + next : `${told} — trên máy này, sẽ gửi ${whenSent()}${next}`, 'success')
  return true
}

/**
 * Gives the draft, so that the caller can choose an annex in it, or undefined for somebody who may
 * only read.
 */
function open(docId = '', annexId = '') {
  if (!me.writes) {
    showToast('Bạn đang ở chế độ chỉ xem', 'warning')
    return undefined
  }
  const draft = newDraft(docOf(docId) ? docId : '')
  // Set before the first drawing: it keeps this document in the list even if it is no longer in
  // force.
  openedFrom = docId
  const typed = {
    name: `iso-record/${docId}/${annexId}`,
    // The annex is kept as its id, and the file is left out, so it has to be picked again after a
    // restore.
    read: () => ({ ...draft, annex: draft.annex?.id, file: undefined }),
    // The annex is looked up by its id as it is now, while the form comes back with the fields it
    // had. isRevised() can therefore still notice a revision made in between.
    restore: (kept: Omit<Draft, 'annex'> & { annex?: string }) =>
      Object.assign(draft, kept, { annex: getDocAttachments(docOf(kept.docId)).find(({ id }) => id === kept.annex) }),
  }
  openFieldForm(typed, {
    id: 'modalRecord',
    title: '+ Tạo hồ sơ mới',
    size: 'xl',
    // Worked out from the draft at each drawing, so the switch comes and goes with the form of the
    // chosen annex.
    body: (dialog) => [about(draft), draft.form ? modeSwitch(draft) : nothing, content(draft, dialog)],
    save: {
      label: '💾 Lưu hồ sơ',
      // A getter, so that the progress is read anew each time the label is asked for.
      get busy() {
        return `Đang lưu… ${uploadProgress()}`
      },
      run: () => save(draft),
    },
  })
  return draft
}

/** For this document, or one that is chosen in the dialog. */
export function openRecordModal(docId?: string) {
  open(docId)
}

/** For one annex, and for one of its last periods if it has a cycle. */
export function openRecordModalForAttachment(docId: string, annexId: string, period?: string) {
  const draft = open(docId, annexId)
  if (draft) chooseAnnex(draft, annexId, period)
}

publish({ openRecordModal, openRecordModalForAttachment })

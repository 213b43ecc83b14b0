// A version of the method validations: its heading, files and figures. Whoever approves results may change it.
import { html, nothing } from 'lit-html'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { whenSent } from '#utils/network'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { numberField } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import {
  METHOD_VALIDATIONS,
  type MethodValidation,
  type ValidationEntry,
  validationFigures,
  VALIDATIONS_FIELDS,
  type ValidationTable,
} from '#records/laboratory-assurance'
import { companyCode } from '#chatluong/catalogs/company-codes'
import { type AssuredIndicator, INDICATORS, LATEX_GRADES_MV, SVR_GRADES_MV } from '#chatluong/assurance/core/assured'
import { copyOf, refuseOther } from '#chatluong/register-frame/register-book'
import { attachFile, chooseFiles, removeFile, showSize } from '#utils/offline/attachments'
import { collection, db, doc, runTransaction, serverTimestamp } from '#utils/db'
import { safeUrl } from '#utils/html'
import { showDay, thisMoment, today } from '#utils/dates'
import { QlclBuoc } from '#chatluong/next-steps/next-steps'
import { validations } from './assurance-books'
import { offerAssurance } from './assurance-module'
import { activeValidationTable } from './validation'
import { isEqual } from '#utils/together/merge'

/**
 * Each ma is both the key in tepHoSo and the last part of the upload path, so changing one would
 * cut stored files off from their heading. activateMV looks for "quyetdinh" by name.
 */
export const MV_HOSO = [
  { ma: 'kehoach', ten: 'Kế hoạch' },
  { ma: 'dieukien', ten: 'Điều kiện cơ bản' },
  { ma: 'tinhtoan', ten: 'Tính toán' },
  { ma: 'quyetdinh', ten: 'Quyết định' },
] as const

/**
 * A missing status counts as a draft. Any value other than active or draft reads as replaced.
 */
export const statusOf = ({ status }: Partial<MethodValidation>) =>
  status === 'active' ? '✓ Đang hiệu lực' : !status || status === 'draft' ? '📝 Nháp' : '📦 Đã thay thế'

/**
 * Decides by the same three cases as statusOf; the two must change together, or colour and text
 * would disagree.
 */
export const statusLook = ({ status }: Partial<MethodValidation>) =>
  status === 'active'
    ? 'badge fs-6 text-success-emphasis bg-success-subtle'
    : !status || status === 'draft'
      ? 'badge fs-6 text-warning-emphasis bg-warning-subtle'
      : 'badge fs-6 text-secondary-emphasis bg-secondary-subtle'

/**
 * Kept so that code outside the dialog's own fields can mark it as changed or close it.
 */
let dialog: Dialog | undefined
/** The version being edited, and how it was opened or last saved. */
let draft: MethodValidation | undefined
/**
 * Undefined for a version not yet stored. It is handed to validations.save and serves as the
 * measure of whether anything is still unsaved.
 */
let before: MethodValidation | undefined

/**
 * The calculator asks at the moment it needs the version, so after closing it gets undefined and
 * not a version nobody is editing.
 */
export const openDraft = () => draft

const notJudged = () => ({
  personnelMet: null,
  equipmentMet: null,
  chemicalMet: null,
  environmentMet: null,
  procedureMet: null,
})
/**
 * The figures start from the table in force, as a copy, so that typing into the new version leaves
 * the active one untouched. Company codes that come back empty are dropped from the reference,
 * which avoids stray commas.
 */
const newVersion = (): MethodValidation => ({
  version: '',
  effectiveDate: today(),
  decisionRef: '',
  reference: [companyCode('mvProc'), companyCode('mvInstruction'), 'TCVN 6910-2:2001', 'TCVN 10861:2015']
    .filter(Boolean)
    .join(', '),
  note: '',
  status: 'draft',
  data: copyOf(activeValidationTable().data),
  plan: { methodName: '', methodStandard: '', reason: '', responsibleUserId: '', startDate: '', endDate: '' },
  conditions: { ...notJudged(), overallMet: null, evaluatedAt: '', evaluatorUserId: '' },
  decision: { decisionNumber: '', decisionDate: '', effectiveDate: '', approvedByName: '', approvedAt: '' },
})

/** Without entries that hold nothing, and indicators without entries. */
export function filledTable(table: ValidationTable): ValidationTable {
  const kept = Object.entries(table).map(([indicator, entries]) => {
    // Zero is a figure and is kept; null and undefined are not. For example { X: { A: { r: null },
    // B: { r: 0 } }, Y: {} } becomes { X: { B: { r: 0 } } }.
    const filled = Object.entries(entries).filter(([, one]) =>
      validationFigures.some((key) => (one[key] ?? null) !== null),
    )
    return [indicator, Object.fromEntries(filled)] as const
  })
  return Object.fromEntries(kept.filter(([, entries]) => Object.keys(entries).length))
}

/** The figures of a grade in the open version, made when they are first typed. */
export function draftEntry(indicator: string, grade: string): ValidationEntry {
  // Set here because the calculator writes figures through this function from a dialog of its own,
  // where this form's fields see no input.
  if (dialog) dialog.changed = true
  // The entry is attached to the draft before it is returned, so callers write straight into the
  // version. It needs an open draft. An entry that stays all null is dropped again by filledTable
  // at the next save.
  const entries = (draft!.data[indicator] ??= {})
  return (entries[grade] ??= { r: null, rPct: null, R: null, RPct: null, bias: null, U: null })
}

export function openCreateMV(id?: string) {
  if (!me.may('laboratory.canApprove')) return showToast('Cần quyền Phê duyệt', 'error')
  const stored = validations.byId(id)
  // Draft and before are two separate copies. If they shared objects, each edit would change the
  // measure as well, and no difference would ever show.
  draft = stored ? copyOf(stored) : newVersion()
  before = stored && copyOf(stored)
  dialog = openDialog({
    id: 'qaMVModal',
    size: 'xl',
    title: `Bản xác nhận giá trị sử dụng phương pháp${stored ? ` ${stored.version}` : ' mới'}`,
    body,
    cancel: 'Đóng',
    buttons: () =>
      html`${busyButton('✓ Kích hoạt', activateMV, { look: 'btn btn-outline-primary' })}
      ${busyButton(saveLabel(), () => saveMVDraft())}`,
    // Clearing the draft is also the signal for work still under way: an upload compares it with
    // the version it began with and gives up when they differ.
    closed: () => (dialog = draft = before = undefined),
  })
}
const closeCreateMV = () => dialog?.close()

/**
 * Saving keeps the status a version has, and the label says so for one that is active or replaced.
 */
function saveLabel() {
  const { status = 'draft' } = draft ?? {}
  if (status === 'draft') return '💾 Lưu nháp'
  return `💾 Lưu (giữ trạng thái ${status === 'active' ? 'đang hiệu lực' : 'đã thay thế'})`
}

/**
 * The value is trimmed as it is stored, so a version name of blanks alone is empty to isNamed and
 * gets refused.
 */
const write = (field: 'version' | 'decisionRef' | 'note') => (event: Event) => {
  draft![field] = (event.target as HTMLInputElement).value.trim()
}

function body() {
  // The draft goes when the dialog closes, and a drawing may still be asked for after that.
  if (!draft) return nothing
  const { version, effectiveDate, decisionRef, note } = draft
  const text = (field: 'version' | 'decisionRef' | 'note', label: string, value: string, required = false) =>
    html`<div class="col-sm-6 col-lg-3">
      <label class=${required ? 'form-label k-req' : 'form-label'} for="mv-${field}">${label}</label>
      <input class="form-control" id="mv-${field}" .value=${unlessTyped(value)} @input=${write(field)} />
    </div>`
  return html`<p>Trạng thái: <span class=${statusLook(draft)}>${statusOf(draft)}</span></p>
    <div class="row g-3">
      ${text('version', 'Phiên bản', version, true)}
      <div class="col-sm-6 col-lg-3">
        <label class="form-label" for="mv-day">Ngày hiệu lực</label>
        ${dateField({ id: 'mv-day', value: effectiveDate, change: (value) => (draft!.effectiveDate = value), ...bounds(VALIDATIONS_FIELDS, 'effectiveDate') })}
      </div>
      ${text('decisionRef', 'Tham chiếu QĐ', decisionRef)} ${text('note', 'Ghi chú', note)}
    </div>
    <div class="row g-3 mt-1">${MV_HOSO.map(dossier)}</div>
    <div class="k-scroll mt-3" style="max-height:60vh">
      <table class="table table-sm k-table k-edit mb-0">
        <thead>
          <tr>
            <th>Cấp hạng</th>
            ${['r', 'r %', 'R', 'R %', 'Chệch PT %', 'U'].map((label) => html`<th class="k-num">${label}</th>`)}
          </tr>
        </thead>
        ${INDICATORS.map(figures)}
      </table>
    </div>`
}

function figures({ key, label, method, group }: AssuredIndicator) {
  const known: readonly string[] = group === 'SVR' ? SVR_GRADES_MV : LATEX_GRADES_MV
  const table = draft!.data[key] ?? {}
  // Grades stored under a name outside the known list are put after it. Without them their figures
  // would be saved with the version but could not be seen or changed here.
  const grades = [...known, ...Object.keys(table).filter((grade) => !known.includes(grade))]
  // The calculator imports openDraft and draftEntry from this module. Loading it on the click
  // keeps the two from importing each other at start.
  return html`<tbody>
    <tr class="table-light">
      <th colspan="7">
        ${label} — ${method} (${group})
        <button
          type="button"
          class="btn btn-link p-0 ms-2"
          title="Tính r, R, (r)%, (R)%, U từ số liệu thô theo TCVN 6910-2 / TCVN 10861"
          @click=${async () => (await import('./validation-calculator')).openMVCalc(key)}
        >
          🧮 ${draft!.tinhToan?.[key] ? 'Xem / tính lại' : 'Tính từ số liệu'}
        </button>
      </th>
    </tr>
    ${grades.map(
      (grade) =>
        html`<tr>
          <td>${grade}</td>
          ${validationFigures.map(
            (figure) =>
              html`<td
                class=${figure === 'R' ? 'table-success' : ''}
                title=${figure === 'R' ? 'Giới hạn để đánh giá tay nghề kiểm nghiệm viên' : nothing}
                style="min-width:5.5rem"
              >
                ${numberField({
                  label: `${label}, ${grade}, ${figure}`,
                  value: table[grade]?.[figure],
                  signed: figure === 'bias',
                  change: (value) => (draftEntry(key, grade)[figure] = value),
                })}
              </td>`,
          )}
        </tr>`,
    )}
  </tbody>`
}

// ---- files

function dossier({ ma, ten }: (typeof MV_HOSO)[number]) {
  // The position handed to deleteFile is the one at the time of drawing; deleteFile turns it into
  // the entry itself at once.
  const files = draft!.tepHoSo?.[ma] ?? []
  return html`<div class="col-sm-6 col-lg-3">
    <b class=${files.length ? '' : 'opacity-50'}>📎 ${ten}</b>
    ${files.map(
      ({ ten: name, url, co }, at) =>
        html`<div>
          <a href=${safeUrl(url)} target="_blank" rel="noopener">${name}</a> <small>${showSize(co)}</small>
          <button
            type="button"
            class="btn btn-link text-danger p-0"
            title="Xóa tệp"
            aria-label="Xóa tệp ${name}"
            @click=${() => deleteFile(ma, at)}
          >
            ×
          </button>
        </div>`,
    )}
    ${files.length ? nothing : html`<div class="text-secondary">chưa có tệp</div>`}
    ${busyButton('📎 Thêm tệp', () => uploadFile(ma), { look: 'btn btn-sm btn-outline-secondary', busy: 'Đang tải tệp…' })}
  </div>`
}

async function uploadFile(code: string) {
  // The version is held for the whole upload, because the dialog may be closed or opened on
  // another one during any of the waits. The name is checked first, since a save without it would
  // be refused after the file was chosen.
  const version = draft
  if (!version || !isNamed(version)) return
  // Chosen first: after a slow save the browser would no longer open the choice.
  const [file] = await chooseFiles()
  // The upload path contains the id, so a version that has none is saved first. If that save
  // fails, nothing is uploaded.
  if (!file || draft !== version || (!version.id && !(await saveMVDraft(true)))) return
  let entry: Awaited<ReturnType<typeof attachFile>>
  try {
    entry = await attachFile(`mvRecords/${version.id}/${code}`, file)
  } catch (error) {
    // Messages beginning with "Tệp quá" are shown as they are, the rest behind a general heading.
    // The test rests on that exact wording.
    const { message } = error as Error
    return showToast(message.startsWith('Tệp quá') ? message : `Lỗi tải tệp: ${reasonOf(error)}`, 'error')
  }
  if (draft !== version) {
    // The file is already uploaded but no version will refer to it, so it is removed again.
    await removeFile(entry.duong)
    return showToast('Bản MV đã đóng trước khi tệp tải xong: tệp chưa được đính kèm', 'warning')
  }
  version.tepHoSo = {
    ...version.tepHoSo,
    [code]: [...(version.tepHoSo?.[code] ?? []), { ...entry, nguoi: me.name }],
  }
  // Saved at once, so that the stored version refers to the uploaded file. The save takes the
  // whole draft, with other changes typed so far.
  if (await saveMVDraft(true)) showToast('Đã tải tệp lên', 'success')
}

async function deleteFile(code: string, at: number) {
  const entry = draft?.tepHoSo?.[code]?.[at]
  if (!entry || !(await ask({ title: 'Xóa tệp này khỏi hồ sơ?', text: entry.ten, yes: 'Xóa', danger: true }))) return
  // Compared by identity and not by position, because the list may have changed while the question
  // was open.
  draft!.tepHoSo = { ...draft!.tepHoSo, [code]: draft!.tepHoSo![code]!.filter((one) => one !== entry) }
  // The stored reference goes first and the file after it. The other way round, a failed save
  // would leave a stored version pointing to a file that is gone.
  if (await saveMVDraft(true)) await removeFile(entry.duong)
}

// ---- saving

/** The version as the dialog shows it; undefined while a figure is no number. */
function gathered() {
  // Undefined comes back just when no version is open. Otherwise it is the draft itself and not a
  // copy, so what save() writes to it, such as the id, is written to the open version.
  if (!draft) return undefined
  draft.data = filledTable(draft.data)
  return draft
}

function isNamed({ version }: MethodValidation) {
  // Shows the message itself, so callers simply stop on false.
  if (!version) showToast('Nhập Phiên bản (VD: 2026)', 'error')
  return !!version
}

/**
 * The end of the queue: it settles when the latest save asked for has finished.
 */
let turn: Promise<unknown> = Promise.resolve()
/** One save after the other: a new version is stored once, however fast the buttons are pressed. */
function saveMVDraft(silent = false) {
  // save() reads the draft when its turn comes, not when the button was pressed. A second press on
  // a new version therefore finds the id set by the first save and updates that entry.
  const mine = turn.then(() => save(silent))
  // A rejected save must not block those after it, so the queue swallows the error; the caller
  // still receives it through the promise returned.
  turn = mine.catch(() => {})
  return mine
}

async function save(silent: boolean) {
  const version = gathered()
  if (!version || !isNamed(version)) return false
  const stored = validations.byId(version.id)
  // Taken from the register and not from the draft, so a save cannot bring a version into force.
  // That is left to activateMV.
  version.status = stored?.status ?? 'draft'
  // Asked just when figures of the version in force differ from those opened or last saved. A
  // change of heading or note passes without it, and so do the silent saves around files and
  // activation.
  if (!silent && stored?.status === 'active' && !isEqual(version.data, before?.data)) {
    const text = `Bạn đang sửa SỐ LIỆU (r, R, độ chệch, U) của bản MV ĐANG HIỆU LỰC "${version.version}".

Các phiên đánh giá tay nghề từ giờ sẽ dùng số mới, nhưng số quyết định và ngày hiệu lực giữ nguyên. Nếu số liệu thay đổi do xác nhận lại phương pháp thì nên tạo bản MV mới và kích hoạt.

Vẫn lưu vào bản đang hiệu lực?`
    if (!(await ask({ title: 'Sửa bản đang hiệu lực', text, yes: 'Vẫn lưu', danger: true }))) return false
  }
  const by = me.id || null
  // For a version that has an id the second source is false, which Object.assign ignores, so its
  // creator is left as it was.
  Object.assign(version, { updatedBy: by }, !version.id && { createdBy: by })
  // Typing can go on while the save is under way. The copy fixes what was sent, which is needed
  // below to tell later edits from saved ones.
  const written = copyOf(version)
  let sent: boolean
  try {
    const saved = await validations.save(written, before)
    sent = saved.sent
    // From here on the draft counts as stored: the next save updates it, and uploads have their
    // path.
    version.id = saved.entry.id
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
    return false
  }
  // Takes what was written, not the draft as it is now. Text typed during the save thus still
  // differs from it, and the next line keeps the dialog marked as changed.
  if (draft === version) before = { ...written, id: version.id }
  if (dialog) dialog.changed = !isEqual(version, before)
  if (!silent)
    showToast(`Đã lưu nháp bản MV ${version.version}${sent ? '' : ` — trên máy này, sẽ gửi ${whenSent()}`}`, 'success')
  redraw()
  // True also when the entry is held on this device and has yet to be sent.
  return true
}

/**
 * The order matters: required fields, the questions, a save, a fresh load of the register, then
 * the change of status in one transaction. Each step ends the activation if it fails or is
 * declined.
 */
async function activateMV() {
  if (!me.may('laboratory.canApprove')) return showToast('Cần quyền Phê duyệt', 'error')
  const version = gathered()
  if (!version) return
  if (!version.version || !version.effectiveDate) return showToast('Phiên bản + Ngày hiệu lực bắt buộc', 'error')
  if (!version.decisionRef) return showToast('Nhập "Tham chiếu QĐ" trước khi kích hoạt', 'error')
  const title = 'Kích hoạt bản MV'
  // A missing decision file is asked about and does not prevent activation, unlike a missing
  // version name, day or reference.
  if (
    !version.tepHoSo?.quyetdinh?.length &&
    !(await ask({ title, text: 'Chưa đính kèm tệp Quyết định ban hành. Vẫn kích hoạt bản MV này?' }))
  )
    return
  const text = `Kích hoạt bản MV "${version.version}" hiệu lực từ ${showDay(version.effectiveDate)}?

Bản đang active sẽ chuyển sang "Đã thay thế" (superseded). Các R, U tiếp theo sẽ lookup từ bản này.`
  if (!(await ask({ title, text, yes: 'Kích hoạt' })) || !(await saveMVDraft(true))) return
  // Copied before the waits that follow, so that later typing does not get into what refuseOther
  // is given to compare.
  const shown = copyOf(version)
  // Others may have put another version into force since the page was opened.
  if (!(await validations.load())) return showToast('Lỗi: Máy chủ không trả lời. Kiểm tra mạng rồi thử lại.', 'error')
  const id = version.id!
  // Worked out after the load, on current rows. Every other active version is ended, so if two
  // were in force, both are replaced.
  const others = validations.rows.filter((one) => one.status === 'active' && one.id !== id)
  const updatedBy = me.id || null
  const approval = { approvedAt: thisMoment().toISOString(), approvedByUserId: updatedBy }
  // Holds just plain values, because it is also merged into the local row below. The server's
  // timestamp is a marker for the write and is added there alone.
  const change = { status: 'active' as const, decision: { ...version.decision, ...approval }, updatedBy }
  try {
    // All at once: the laboratory is never without a version in force.
    await runTransaction(db, async (transaction) => {
      const table = collection(db, METHOD_VALIDATIONS)
      // Stands before the updates because Firestore wants the reads of a transaction ahead of its
      // writes. If it throws, none of the updates is stored.
      await refuseOther(transaction, doc(table, id), shown)
      const ended = { status: 'superseded', supersededBy: id, supersededAt: serverTimestamp() }
      for (const one of others) transaction.update(doc(table, one.id), ended)
      transaction.update(doc(table, id), { ...change, updatedAt: serverTimestamp() })
    })
  } catch (error) {
    // The form is opened again on the reloaded entry, unless the user has moved on to another
    // version. It must close first: closing clears the draft, which would otherwise be the one
    // just opened.
    await validations.load()
    if (draft === version) {
      closeCreateMV()
      openCreateMV(id)
    }
    return showToast(`Chưa kích hoạt: ${reasonOf(error)}`, 'error')
  }
  // Brings the loaded rows in line with the transaction without another load. supersededAt is left
  // out, since its value is set on the server.
  for (const one of others) Object.assign(one, { status: 'superseded', supersededBy: id })
  const entry = Object.assign(validations.byId(id)!, change)
  showToast(`Đã kích hoạt bản MV ${version.version}`, 'success')
  closeCreateMV()
  redraw()
  // Not waited for: the version is in force by now, whatever becomes of the next steps.
  void QlclBuoc.moLoai('mv', entry)
}

const operations = {
  openCreateMV,
  closeCreateMV,
  saveMVDraft,
  activateMV,
  _mvTaiTep: uploadFile,
  _mvXoaTep: deleteFile,
}
offerAssurance(operations)
type Operations = typeof operations
declare module './assurance-module' {
  interface Assurance extends Operations {}
}

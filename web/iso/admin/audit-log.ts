// The newest entries in the history of all documents, for the administrators.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { table } from '#components/tables/plain-table'
import { empty, redraw, skeleton } from '#components/screens'
import { filterSearch } from '#components/fields/search-field'
import { filterSelect } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { STEP_LABELS } from '#iso/constants'
import { saveReport } from '#iso/dashboard/exports'
import { getPersonName } from '#iso/names'
import { docOf, hasIsoRole, isIsoAdmin } from '#iso/page'
import { ISO_STEPS, type IsoStep } from '#records/iso-documents'
import { collection, db } from '#utils/db'
import { instantOf, showDayTime, today } from '#utils/dates'
import { publish } from '#utils/modules'
import { readNewest } from '#utils/lists/whole-collection'
import { chosenSteps, type LogFilter } from './core/audit-log'

/**
 * Upper limit of one reading. A result of exactly this length is taken as cut off, and the screen
 * then says that it covers the newest entries.
 */
const MAX_READ = 2000
/** Rows that are drawn at first; a press brings as many again. */
const ROWS_PER_STEP = 200
/**
 * The fields asked for with the reading. `timestamp` is not among them, as it is passed separately
 * as the field to sort by. `fromEmail` is used by the export alone.
 */
const FIELDS = ['step', 'documentId', 'fromUid', 'fromName', 'fromDept', 'fromEmail', 'comment']

/**
 * Replaced as a whole after each successful reading. Filtering works on this copy in memory and
 * reads nothing again.
 */
let _allAuditEntries: (IsoStep & { id: string })[] = []
const filter: LogFilter = { step: '', from: '', to: '', q: '' }
let shown = ROWS_PER_STEP
/**
 * Goes from loading to ready or failed with each opening; `problem` is shown in the last case.
 */
let state: 'loading' | 'ready' | 'failed' = 'ready'
let problem = ''

export function resetAuditFilters() {
  // The same object is filled again rather than replaced, since the filter fields and `filtered`
  // all refer to it.
  Object.assign(filter, { step: '', from: '', to: '', q: '' })
  shown = ROWS_PER_STEP
  redraw()
}

/**
 * Worked out anew at each call, so list, count and export follow the current filter and the
 * documents and names known at that moment.
 */
const filtered = () => chosenSteps(_allAuditEntries, filter, { docOf, nameOf: getPersonName })
/**
 * The name stored in the entry goes first; the present name of the person is looked up only if the
 * entry has none.
 */
const actorOf = ({ fromName, fromUid }: IsoStep) => fromName || getPersonName(fromUid)
/**
 * A document without a title gives an empty text, a document that is not found gives the mark for
 * deleted.
 */
const titleOf = ({ documentId }: IsoStep) => {
  const doc = docOf(documentId)
  return doc ? (doc.title ?? '') : '[Đã xoá]'
}
/**
 * For a deleted document the id stands in for the code, so the entry can still be traced.
 */
const codeOf = ({ documentId }: IsoStep) => docOf(documentId)?.docCode || documentId || ''

export async function exportAuditLogExcel() {
  // Takes all entries that match the filter, including those not yet drawn in the table. Times are
  // written for Vietnam whatever the zone of the computer.
  const rows = filtered().map((entry) => ({
    'Thời gian': instantOf(entry.timestamp)?.toLocaleString('vi-VN', { timeZone: 'Asia/Ho_Chi_Minh' }) ?? '',
    'Thao tác': STEP_LABELS[entry.step] ?? entry.step ?? '',
    'Mã tài liệu': codeOf(entry),
    'Tên tài liệu': titleOf(entry),
    'Người thực hiện': actorOf(entry),
    'Phòng ban': entry.fromDept ?? '',
    Email: entry.fromEmail ?? '',
    'Nội dung': entry.comment ?? '',
  }))
  // The message comes only if `saveReport` reports success.
  if (await saveReport([{ name: 'Nhật ký', rows }], `iso-nhat-ky-${today()}.xlsx`))
    showToast(`✅ Đã xuất ${rows.length} bản ghi`, 'success')
}

function renderSystemAuditLog() {
  if (state === 'loading')
    return html`${skeleton()}
      <p class="text-center text-secondary">Đang tải...</p>`
  if (state === 'failed') return html`<div class="alert alert-danger">Lỗi tải nhật ký: ${problem}</div>`
  const rows = filtered()
  if (!rows.length) return empty('Không có bản ghi nào khớp', nothing, '📜')
  // The bold number counts the matches, not what was read: with 2000 entries read and 30 matching
  // it says 30, among the 2000 newest. Below it at most `shown` rows are drawn, and the button
  // brings 200 more.
  return html`<p class="mb-2">
      <b>${rows.length}</b> bản
      ghi${_allAuditEntries.length === MAX_READ ? `, trong ${MAX_READ} bản ghi mới nhất` : nothing}
    </p>
    ${table({
      columns: [
        { label: 'Thời gian', show: (entry) => showDayTime(entry.timestamp) },
        { label: 'Thao tác', show: (entry) => STEP_LABELS[entry.step] ?? entry.step },
        { label: 'Tài liệu', show: (entry) => html`<b>${codeOf(entry)}</b> ${titleOf(entry)}`, long: true },
        {
          label: 'Người thực hiện',
          show: (entry) =>
            html`${actorOf(entry)}${entry.fromDept ? html`<small class="d-block text-secondary">${entry.fromDept}</small>` : nothing}`,
          long: true,
        },
        { label: 'Nội dung', show: (entry) => entry.comment, long: true },
      ],
      rows: rows.slice(0, shown),
      stack: true,
    })}
    ${
      rows.length > shown
        ? button(html`Xem thêm (còn ${rows.length - shown})`, () => {
            shown += ROWS_PER_STEP
            redraw()
          })
        : nothing
    }`
}

/**
 * A new search or step starts again from the first 200 rows; otherwise an earlier "show more"
 * would keep a long table for the new result.
 */
const choose = (name: 'step' | 'q') => (value: string) => {
  filter[name] = value
  shown = ROWS_PER_STEP
}
/**
 * The visible word is just "Từ" or "đến"; the field's own label adds "ngày" to tell what is asked.
 * A change sets the bound, goes back to the first rows and redraws.
 */
const day = (name: 'from' | 'to', label: string) =>
  html`<span>${label}</span>${dateField({
      label: `${label} ngày`,
      value: filter[name],
      change(value) {
        filter[name] = value
        shown = ROWS_PER_STEP
        redraw()
      },
    })}`

/**
 * The choices join the known steps with those found in the entries, so a step without a label can
 * be chosen too and shows its raw value. The set removes repeats, and entries without a step add
 * no choice.
 */
const filters = () =>
  html`<div class="k-bar align-items-center mb-3" role="search">
    ${filterSearch('', 'Tìm trong nhật ký', '🔍 Tìm người, tài liệu, nội dung…', filter.q, choose('q'))}
    ${filterSelect(
      '',
      'Thao tác',
      choices(
        [...new Set([...Object.keys(STEP_LABELS), ..._allAuditEntries.map(({ step }) => step)])]
          .filter(Boolean)
          .map((value) => ({ value, label: STEP_LABELS[value] ?? value })),
        filter.step,
        'Mọi thao tác',
      ),
      choose('step'),
    )}
    ${day('from', 'Từ')} ${day('to', 'đến')}
    <button type="button" class="btn btn-outline-secondary" @click=${resetAuditFilters}>Xoá bộ lọc</button>
  </div>`

export async function openSystemAuditLog() {
  if (!isIsoAdmin() && !hasIsoRole('iso_admin')) return showToast('Chỉ admin được xem nhật ký toàn hệ thống', 'error')
  // Set before the filters are reset, because the reset redraws and would otherwise show the
  // previous entries or error for a moment.
  state = 'loading'
  resetAuditFilters()
  openDialog({
    id: 'modalSystemAuditLog',
    title: '📜 Nhật ký toàn hệ thống',
    size: 'xl',
    guard: false,
    // Body and buttons are functions, so each redraw builds them from the current state. The
    // dialog therefore opens at once with a skeleton and fills when the reading ends.
    body: () => [filters(), renderSystemAuditLog()],
    buttons: () =>
      busyButton('📥 Xuất Excel', exportAuditLogExcel, {
        look: 'btn btn-outline-secondary',
        busy: 'Đang xuất…',
        disabled: state !== 'ready' || !filtered().length,
      }),
  })
  try {
    const all = await readNewest<IsoStep>(collection(db, ISO_STEPS), 'timestamp', MAX_READ, FIELDS)
    // The id is placed last, so a stored field of the same name cannot hide the real one.
    _allAuditEntries = all.map(({ id, data }) => ({ ...data, id }))
    state = 'ready'
  } catch (error) {
    console.error(error)
    problem = reasonOf(error)
    state = 'failed'
  }
  redraw()
}

publish({ openSystemAuditLog, exportAuditLogExcel, resetAuditFilters, renderSystemAuditLog: redraw })

// The table of controlled forms, and the editor of their labels and columns.
import { me } from '#utils/me'
import { changedFields } from '#utils/together/merged-members'
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { type Dialog, openDialog, showConfirm } from '#components/dialog'
import { numberField } from '#components/fields/number-field'
import { table } from '#components/tables/plain-table'
import { redraw, valueOf } from '#components/screens'
import { selectField } from '#components/fields/select-field'
import { showToast } from '#components/toast'
import { bounds } from '#components/forms/stands'
import { type FormTemplate, TEMPLATES } from '#records/form-templates'
import {
  ALL_INDICATOR_COL_KEYS,
  DEFAULT_FORM_TEMPLATES,
  earlierOf,
  INDICATOR_COL_CONFIG,
} from '#chatluong/frame/core/form-templates-rules'
import { shownTemplates, templateList } from '#chatluong/frame/form-templates'
import { mergeEntries } from '#chatluong/frame/core/merge'
import { showDay, today } from '#utils/dates'
import { oldCopy } from '#chatluong/register-frame/register-list'

/**
 * Lists the controlled forms and edits one at a time through a draft held at module level. Opening
 * copies a template into the draft, fills in the standard labels and keeps a snapshot; the inputs
 * then write straight to the draft. Saving an existing form loads the stored list again and merges
 * the snapshot, the draft and the stored state, so that edits made elsewhere meanwhile are taken
 * into account. Forms whose id begins with default_ follow their own path: they are matched to a
 * stored record by code, and they can't be deleted.
 */
interface Draft {
  id?: string
  code: string
  name: string
  procedure: string
  revision: number | null
  issueDate: string
  status: string
  note: string
  fields: Record<string, string>
  columns: string[]
  /** The record as the form first had it. */
  shown?: ReturnType<typeof recordOf>
}
/**
 * Present only while the dialog is open. The inputs made by text read it anew at each event, so
 * they belong inside body, after its check.
 */
let draft: Draft | undefined

/**
 * Besides naming the fields, this decides which h2_ fields get a text box in the form: h2_lotNM
 * does because it is listed here, while the label of an indicator column is left to columnEditor.
 */
const labels: Record<string, string> = {
  appendixLabel: 'Phụ lục',
  docCode: 'Mã tài liệu (để trống: theo thủ tục và lần sửa đổi)',
  title: 'Tiêu đề in',
  labelProductionDate: 'Nhãn ngày sản xuất',
  labelTotalLots: 'Nhãn tổng số lô',
  labelLiquidSVR: 'Nhãn thanh lý SVR',
  labelLiquidCV: 'Nhãn thanh lý SVR CV',
  h1_factory: 'Cột nhà máy',
  h1_lot: 'Cột số lô',
  h1_grade: 'Cột hạng',
  h1_indicator: 'Cột chỉ tiêu',
  h1_total: 'Cột tổng số lô',
  h1_preparer: 'Cột người soạn',
  h1_note: 'Cột ghi chú',
  h2_lotNM: 'Cột lô nhà máy',
  h2_lotPKN: 'Cột lô P.KN',
}

/**
 * A form without an id, as a new one is, doesn't count as a default.
 */
const isDefault = (id = '') => id.startsWith('default_')

/**
 * Gathers the three common names, those of the standard form with this code and those stored, so
 * each can be edited even if it was never saved. The stored text wins, then the standard one, then
 * ''. Because of ??, a title stored as '' stays empty and doesn't fall back to the standard.
 */
function fieldsOf(code: string, stored: FormTemplate['fields'] = {}) {
  const standard = DEFAULT_FORM_TEMPLATES.find((one) => one.code === code)?.fields ?? {}
  const names = new Set(['appendixLabel', 'docCode', 'title', ...Object.keys(standard), ...Object.keys(stored)])
  // This one is an array and lives in the draft's columns; the String below would flatten it to
  // text.
  names.delete('indicatorColumns')
  return Object.fromEntries([...names].map((name) => [name, String((stored[name] ?? standard[name] ?? '') as string)]))
}

const text = (key: 'code' | 'name' | 'procedure' | 'note', label: string, required = false, width = 'col-6') =>
  html`<div class=${width}>
    <label class=${required ? 'form-label k-req' : 'form-label'} for="template-${key}">${label}</label>
    <input
      class="form-control"
      id="template-${key}"
      autocomplete="off"
      .value=${live(draft![key])}
      @input=${(event: Event) => (draft![key] = valueOf(event))}
    />
  </div>`

/**
 * Swaps two neighbours in the draft's own array, so nothing has to be handed back.
 */
const move = (columns: string[], at: number, by: number) => {
  const to = at + by
  // The first column can't go up nor the last one down: at 0 with by -1, to is -1 and nothing
  // happens.
  if (to < 0 || to >= columns.length) return
  ;[columns[at], columns[to]] = [columns[to]!, columns[at]!]
  redraw()
}

/**
 * Edits the order of the columns and their labels, which are kept apart: the order in columns,
 * each label in fields under h2_ and the key. Removing a column leaves its label behind, and ??=
 * finds it again when the column is put back; the default label is used only where there was none.
 */
function columnEditor({ columns, fields }: Draft) {
  // Only keys not in use are offered, so a column can't appear twice.
  const left = ALL_INDICATOR_COL_KEYS.filter((key) => !columns.includes(key))
  const button = (label: string, hint: string, run: () => void) =>
    html`<button type="button" class="btn btn-sm btn-outline-secondary" title=${hint} aria-label=${hint} @click=${run}>
      ${label}
    </button>`
  return html`<h3 class="h6 mt-3">Cột chỉ tiêu</h3>
    ${columns.map(
      (key, at) =>
        html`<div class="d-flex gap-2 align-items-center mb-1">
          <b style="width:3rem">${key.toUpperCase()}</b>
          <input
            class="form-control form-control-sm"
            aria-label="Nhãn cột ${key}"
            .value=${live(fields[`h2_${key}`] ?? '')}
            @input=${(event: Event) => (fields[`h2_${key}`] = valueOf(event))}
          />
          ${button('↑', `Đưa cột ${key} lên`, () => move(columns, at, -1))}
          ${button('↓', `Đưa cột ${key} xuống`, () => move(columns, at, 1))}
          ${button('✕', `Bỏ cột ${key}`, () => {
            columns.splice(at, 1)
            redraw()
          })}
        </div>`,
    )}
    ${left.map((key) =>
      button(`+ ${key.toUpperCase()}`, `Thêm cột ${key}`, () => {
        columns.push(key)
        fields[`h2_${key}`] ??= INDICATOR_COL_CONFIG[key]!.defaultLabel
        redraw()
      }),
    )}`
}

function body() {
  if (!draft) return nothing
  const mine = draft
  // The second test keeps the editor in place for a form with h2_lotNM after its last column is
  // taken out, so that columns can be added again.
  const hasColumns = mine.columns.length > 0 || 'h2_lotNM' in mine.fields
  return html`<div class="row g-2">
      ${text('code', 'Mã BM', true)} ${text('procedure', 'Thủ tục', true)}
      ${text('name', 'Tên biểu mẫu', true, 'col-12')}
      <div class="col-4">
        <label class="form-label" for="template-revision">Lần sửa đổi</label>
        ${numberField({
          id: 'template-revision',
          decimals: 0,
          value: mine.revision,
          change: (revision) => (mine.revision = revision),
          ...bounds(TEMPLATES, 'revision'),
        })}
      </div>
      <div class="col-4">
        <label class="form-label" for="template-issued">Ngày ban hành</label>
        ${dateField({ id: 'template-issued', value: mine.issueDate, change: (day) => (mine.issueDate = day), ...bounds(TEMPLATES, 'issueDate') })}
      </div>
      ${selectField(
        'template-status',
        'Trạng thái',
        choices(
          [
            { value: 'active', label: 'Hiệu lực' },
            { value: 'inactive', label: 'Hết hiệu lực' },
          ],
          mine.status,
        ),
        (value) => (mine.status = value),
        { look: 'col-4' },
      )}
      ${text('note', 'Ghi chú', false, 'col-12')}
      ${Object.keys(mine.fields)
        .filter((name) => !name.startsWith('h2_') || name in labels)
        .map(
          (name) =>
            html`<div class="col-12 col-md-6">
              <label class="form-label" for="template-field-${name}">${labels[name] ?? name}</label>
              <textarea
                class="form-control"
                id="template-field-${name}"
                rows=${mine.fields[name]!.includes('\n') ? 2 : 1}
                .value=${live(mine.fields[name]!)}
                @input=${(event: Event) => (mine.fields[name] = valueOf(event))}
              ></textarea>
            </div>`,
        )}
    </div>
    ${hasColumns ? columnEditor(mine) : nothing}`
}

/**
 * Makes both the snapshot and the record to save, so the two compare like with like. The fields
 * and columns are copied because move and the inputs change the draft in place, and a shared array
 * would change the snapshot with it. Without columns, the 0 from columns.length spreads to nothing
 * and no indicatorColumns key is written. An empty revision becomes 0 here.
 */
const recordOf = ({ code, name, procedure, note, revision, issueDate, status, fields, columns }: Draft) => ({
  code: code.trim(),
  name: name.trim(),
  procedure: procedure.trim(),
  note: note.trim(),
  revision: revision ?? 0,
  issueDate,
  status,
  fields: { ...fields, ...(columns.length && { indicatorColumns: [...columns] }) } as FormTemplate['fields'] & object,
})

async function save(dialog: Dialog) {
  // Everything needed from the draft is read before the first await, since closing the dialog
  // clears it.
  const { id, shown } = draft!
  const record = recordOf(draft!)
  const { code, name, procedure } = record
  // The values are already trimmed, so one made of spaces counts as missing.
  if (!code || !name || !procedure) {
    dialog.problem = '✕ Vui lòng nhập Mã BM, Tên và Thủ Tục!'
    showToast('Vui lòng nhập Mã BM, Tên và Thủ Tục!', 'error')
    return false
  }
  // It stands on every printed form; the first issue is 0.
  if (draft!.revision === null && (!shown || shown.revision)) {
    // The draft is asked because the record already has 0 in place of null. A form opened with
    // revision 0 or none may be left empty, and 0 is then saved.
    dialog.problem = '✕ Nhập lần sửa đổi; ban hành lần đầu là 0.'
    return false
  }
  // Only a new form lacks the snapshot. There is nothing to merge with, so the whole record goes
  // in.
  if (!shown) {
    await templateList.save(record, undefined, 'Đã thêm biểu mẫu!')
    return undefined
  }
  // Somebody else may have edited the form meanwhile, or stored one of the system's.
  if (!(await templateList.load()) && isDefault(id)) {
    // Without a current list it is unknown whether this default already has a stored record, and
    // saving could add a second one beside it. Other forms have their own id and go on with the
    // rows at hand.
    dialog.problem = '✕ Chưa biết công ty đã sửa biểu mẫu này hay chưa. Kiểm tra mạng rồi lưu lại.'
    return false
  }
  // The stored record of a default has another id, so it is found by code. The code from the
  // snapshot is used because the one in the form may just have been edited.
  const now = isDefault(id) ? templateList.rows.find((one) => one.code === shown.code) : templateList.byId(id)
  const { indicatorColumns, ...fields } = now?.fields ?? {}
  // Fills the stored fields from the standard form, as was done for the draft. Otherwise labels
  // that the form merely filled in would look like differences from what is stored.
  const stored = { ...fieldsOf(code, fields), ...(indicatorColumns && { indicatorColumns }) }
  // With a stored record, the labels are merged one by one from the snapshot, the draft and the
  // stored state. Without one, as at the first edit of a default, the whole record is written.
  const changed = now
    ? { ...changedFields(record, shown), fields: mergeEntries<unknown>(shown.fields, record.fields, stored) }
    : record
  // A new issue holds from its day on; what was signed before keeps the code that it was signed under.
  const issued = record.issueDate === shown.issueDate ? '' : record.issueDate
  // Laying changed over now gives the form as it will stand after this save. An issue date that
  // was not edited arrives as ''.
  const earlier = earlierOf(templateList.rows, { ...now, ...changed, id: '' } as FormTemplate, today(), issued)
  // A default that has no stored record passes no id and no snapshot, so it is added; otherwise
  // the record found above is updated.
  await templateList.save(
    { ...changed, ...(earlier && { earlier }) },
    isDefault(id) ? now?.id : id,
    'Đã cập nhật biểu mẫu!',
    now && shown,
  )
}

/**
 * Fills the draft from a template, or with starting values for a new form. A stored form without a
 * revision keeps null, so its field shows empty instead of a made-up number. The columns are
 * copied, since the editor reorders them in place and would otherwise change the row in the list.
 */
function openFormTemplateModal(template?: FormTemplate) {
  const { code = '', name = '', procedure = '', issueDate = '', note = '', fields } = template ?? {}
  draft = {
    id: template?.id,
    code,
    name,
    procedure,
    issueDate,
    note,
    revision: template ? (template.revision ?? null) : 10,
    status: template?.status ?? 'active',
    fields: fieldsOf(code, fields),
    columns: [...(fields?.indicatorColumns ?? [])],
  }
  // Has to follow the complete draft, so that labels filled in by fieldsOf are part of the
  // snapshot too. A new form gets none, which is how save recognises it.
  if (template) draft.shown = recordOf(draft)
  openDialog({
    id: 'formTemplateModal',
    title: template ? 'Sửa Biểu Mẫu' : 'Thêm Biểu Mẫu',
    size: 'lg',
    body,
    save: { label: '💾 Lưu', run: save },
    closed: () => (draft = undefined),
  })
}

/**
 * Asks first, and turns a failed removal into a message.
 */
async function deleteFormTemplate({ id, code }: FormTemplate) {
  if (!(await showConfirm('Xác nhận xóa biểu mẫu này?'))) return
  await templateList
    .remove(id, code, 'Đã xóa biểu mẫu! Có thể khôi phục trong Thùng rác.')
    .catch((error: Error) => showToast(`Chưa xóa được: ${error.message}`, 'error'))
}

/**
 * The code goes into the spoken label, so that the same icon on different rows can be told apart.
 */
const button = (icon: string, title: string, code: string, run: () => unknown) =>
  html`<button type="button" class="btn btn-link" title=${title} aria-label="${title} ${code}" @click=${run}>
    ${icon}
  </button>`

/**
 * Only administrators get the buttons that write. A default row can be edited, which stores a
 * record for it, but has no delete button.
 */
export function templatesView() {
  const may = me.isAdmin
  return html`${oldCopy(templateList)}
    <section class="card">
      <div class="k-bar p-2">
        ${
          may
            ? html`<button type="button" class="btn btn-primary k-push" @click=${() => openFormTemplateModal()}>
                + Thêm biểu mẫu
              </button>`
            : nothing
        }
      </div>
      ${table({
        columns: [
          { label: 'Mã BM', show: ({ code }) => html`<b>${code}</b>` },
          { label: 'Tên biểu mẫu', show: ({ name }) => name, long: true, phone: 'bare' },
          { label: 'Thủ tục', show: ({ procedure }) => procedure, phone: 'bare' },
          { label: 'Lần SĐ', show: ({ revision }) => html`<b>${revision}</b>` },
          { label: 'Ngày ban hành', show: ({ issueDate }) => showDay(issueDate) },
          {
            label: 'Trạng thái',
            show: ({ status }) =>
              status === 'active'
                ? html`<span class="k-st ok">Hiệu lực</span>`
                : html`<span class="k-st">Hết hiệu lực</span>`,
            phone: 'first',
          },
          may && {
            label: '',
            end: true,
            show: (one) => [
              button('✏️', 'Sửa', one.code, () => openFormTemplateModal(one)),
              isDefault(one.id) ? nothing : button('🗑', 'Xóa', one.code, () => deleteFormTemplate(one)),
            ],
          },
        ],
        rows: shownTemplates(),
      })}
    </section>`
}

// The panel that shows the next steps of one record: what the data already prove, and what people confirm by hand.
import { html, nothing } from 'lit-html'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { me } from '#utils/me'
import { reasonOf } from '#utils/reason'
import { narrow } from '#components/page/narrow'
import { redraw } from '#components/screens'
import { showToast } from '#components/toast'
import type { StepTick, StoredRecord } from '#records/next-steps'
import { db, deleteField, doc, FieldPath, updateDoc } from '#utils/db'
import { isUnsentId } from '#utils/lists/device-list'
import type { Evaluation, ListedStep, StepStatus } from '#chatluong/next-steps/core/next-steps-rules'
import { thisMoment } from '#utils/dates'

/** What the panel needs to know of a record. It is asked anew at each drawing. */
export interface PanelRecord {
  /** Its collection, where the ticks are kept. */
  bang: string
  /** The record as its list has it now. */
  row: () => StoredRecord
  title: () => string
  /** Above the steps. */
  head: () => unknown
  thuTuc: string
  tenThuTuc?: string
  evaluate: () => Evaluation | undefined
  /** The button of an action that a step names. */
  action: (key: string) => { label: string; run: () => unknown } | undefined
  /** What may stand in the note of a confirmation. */
  example: string
  /** After a step was confirmed, or not any more. */
  changed: () => unknown
}

let shown: PanelRecord | undefined
let dialog: Dialog | undefined

export function openPanel(record: PanelRecord) {
  closePanel()
  shown = record
  dialog = openDialog({
    get title() {
      return `Bước tiếp theo — ${record.title()}`
    },
    size: 'xl',
    body: () => body(record),
    closed() {
      if (shown === record) shown = undefined
    },
  })
}

export function closePanel() {
  dialog?.close()
  dialog = undefined
}

const icons: Record<StepStatus, [icon: string, said: string, look: string]> = {
  xong: ['✅', 'Đã xong', ''],
  thieu: ['❗', 'Còn thiếu', 'fw-semibold text-danger'],
  tay: ['☐', 'Chờ xác nhận', 'fw-semibold text-warning-emphasis'],
  cho: ['⏸', 'Chờ bước trước', 'text-secondary'],
}

function body(record: PanelRecord) {
  const { steps, done, total, isComplete } = record.evaluate() ?? { steps: [], done: 0, total: 0, isComplete: false }
  const percent = Math.round((done / (total || 1)) * 100)
  const { thuTuc, tenThuTuc } = record
  return html`<div>${record.head()}</div>
    <p class="text-secondary mb-2">
      Theo <strong>${thuTuc}</strong>${tenThuTuc ? ` (${tenThuTuc})` : ''}. ✅ app tự kiểm từ dữ liệu · ☐ việc ngoài
      hiện trường, người làm xác nhận · ⏸ chờ bước trước.
    </p>
    <div class="d-flex align-items-center gap-2 mb-2">
      <div class="progress flex-fill" role="progressbar" aria-valuenow=${percent} aria-label="Đã xong">
        <div class=${isComplete ? 'progress-bar' : 'progress-bar bg-warning'} style="width:${percent}%"></div>
      </div>
      <strong>${done}/${total} bước</strong>
    </div>
    <div class="k-scroll">
      <table class="table k-table">
        <thead>
          <tr>
            <th><span class="visually-hidden">Trạng thái</span></th>
            <th>Việc cần làm</th>
            ${
              narrow.matches
                ? nothing
                : html`<th>Người làm</th>
                    <th><span class="visually-hidden">Thao tác</span></th>`
            }
          </tr>
        </thead>
        <tbody>
          ${steps.map((step, at) => line(record, step, at + 1))}
        </tbody>
      </table>
    </div>`
}

function line(record: PanelRecord, { step, result }: ListedStep, number: number) {
  const [icon, said, look] = icons[result.tt]
  const press = button(record, { step, result })
  return html`<tr data-step=${step.ma}>
    <td class="align-top"><span role="img" aria-label=${said} title=${said}>${icon}</span></td>
    <td class="k-wrap w-100" style="min-width:0">
      <div class=${look}>${number}. ${step.ten}</div>
      ${result.ghi ? html`<div>${result.ghi}</div>` : nothing}
      ${result.goiY ? html`<div>${result.goiY}</div>` : nothing}
      <div class="small text-secondary">
        Căn cứ: ${step.canCu || record.thuTuc}${step.nhanh ? ` · nhánh ${step.nhanh}` : ''}
      </div>
      ${narrow.matches ? html`<div class="k-bar align-items-center">${step.ai} ${press}</div>` : nothing}
    </td>
    ${
      narrow.matches
        ? nothing
        : html`<td class="align-top">${step.ai}</td>
            <td class="align-top text-end">${press}</td>`
    }
  </tr>`
}

function button(record: PanelRecord, { step, result }: ListedStep) {
  const press = (label: string, run: () => unknown) =>
    html`<button
      type="button"
      class=${narrow.matches ? 'btn btn-outline-secondary' : 'btn btn-sm btn-outline-secondary'}
      @click=${run}
    >
      ${label}
    </button>`
  if (!me.writes) return nothing // each of them changes something, or opens a form for it
  if (step.tay)
    return result.tt === 'xong'
      ? press('Bỏ xác nhận', () => unconfirmStep(step.ma))
      : press('Xác nhận đã làm', () => confirmStep(step.ma))
  const action = result.mo && record.action(result.mo)
  return action ? press(action.label, () => runStepAction(result.mo!)) : nothing
}

/** Leaves the panel for the form in which the missing data are entered. */
export async function runStepAction(key: string) {
  const action = shown?.action(key)
  if (!action) return
  closePanel()
  try {
    await action.run()
  } catch (error) {
    showToast(reasonOf(error), 'error')
  }
}

export function confirmStep(code: string) {
  const record = shown
  if (!record) return
  const step = record.evaluate()?.steps.find(({ step }) => step.ma === code)?.step
  openDialog({
    title: 'Xác nhận đã làm',
    body: ({ element }) =>
      html`${step && html`<p>${step.ten}</p>`}
        <label class="form-label" for="${element.id}-note">Ghi chú (không bắt buộc) — vd ${record.example}:</label>
        <input class="form-control" id="${element.id}-note" autocomplete="off" />`,
    save: {
      label: 'Xác nhận',
      run: ({ element }) => write(record, code, tickNow(element.querySelector('input')!.value.trim())),
    },
  })
}

export async function unconfirmStep(code: string) {
  const record = shown
  if (record && (await ask({ title: 'Bỏ xác nhận bước này?', yes: 'Bỏ xác nhận', no: 'Giữ lại' })))
    await write(record, code)
}

function tickNow(ghiChu: string): StepTick {
  return { by: me.id, byName: me.name, at: thisMoment().toISOString(), ghiChu }
}

/** Writes or takes away a single tick: others may tick other steps, or save the record's form, at the same time. */
async function write(record: PanelRecord, code: string, tick?: StepTick) {
  try {
    const { id } = record.row()
    if (isUnsentId(id)) throw new Error('bản ghi còn nằm trên máy này, chưa gửi lên máy chủ.')
    const target = doc(db, record.bang, id)
    await updateDoc(target, new FieldPath('buocTiep', code), tick ?? deleteField())
  } catch (error) {
    showToast(`Không lưu được: ${reasonOf(error)}`, 'error')
    return false
  }
  const row = record.row() // its list may have been read again meanwhile
  const { [code]: _, ...others } = row.buocTiep ?? {}
  row.buocTiep = tick ? { ...others, [code]: tick } : others
  redraw()
  try {
    await record.changed()
  } catch (error) {
    console.warn('[next steps]', error)
  }
  return true
}

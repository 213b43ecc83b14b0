// Record templates: the forms of older online records, which the administration keeps in order.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { ask, openDialog } from '#components/dialog'
import { reasonOf } from '#utils/reason'
import { table } from '#components/tables/plain-table'
import { empty, redraw, skeleton } from '#components/screens'
import { type SelectItem, searchSelect } from '#components/fields/select'
import { showToast } from '#components/toast'
import { getActiveDocs } from '#iso/names'
import { allRecords, allTemplates, docOf, isKnown, loaded, isIsoAdmin } from '#iso/page'
import { fieldCards } from '#iso/records/schema/designer'
import { ISO_RECORD_TEMPLATES, type IsoRecordTemplate } from '#records/iso-records'
import { collection, db, deleteDoc, doc } from '#utils/db'
import { showDay } from '#utils/dates'
import { publish } from '#utils/modules'
import { byText } from '#utils/text'
import { leaveForm, storeTemplate, type TemplateForm, templateProblem } from './save-template'

const nameOf = (documentId: string) => {
  const parent = docOf(documentId)
  return parent && `${parent.docCode} — ${parent.title}`
}

async function deleteTemplate(template: IsoRecordTemplate) {
  const { id, name } = template
  if (!isIsoAdmin()) return
  if (!isKnown('records')) return showToast('Danh sách hồ sơ chưa tải xong, thử lại sau', 'warning')
  const used = allRecords.filter(({ formTemplateId }) => formTemplateId === id).length
  const question = { yes: 'Xóa mẫu', no: 'Giữ lại', danger: true }
  const warning = `Mẫu này đã có ${used} hồ sơ sử dụng. Hồ sơ vẫn xem được (đã snapshot schema). Vẫn xóa mẫu?`
  if (used && !(await ask({ ...question, title: warning }))) return
  if (!(await ask({ ...question, title: `Xóa mẫu form "${name}"? Không khôi phục được.` }))) return
  try {
    await leaveForm(template)
    await deleteDoc(doc(db, ISO_RECORD_TEMPLATES, id))
    showToast('Đã xóa mẫu', 'success')
  } catch (error) {
    showToast(`Lỗi: ${reasonOf(error)}`, 'error')
  }
}

function list() {
  if (!allTemplates.length)
    return loaded.has('templates')
      ? empty('Chưa có mẫu form nào', 'Bấm "+ Thiết kế mẫu mới" để tạo.', '📐')
      : skeleton()
  return table({
    columns: [
      {
        label: 'Tên mẫu',
        show: (template) =>
          html`<b>${template.name}</b>
            ${template.description ? html`<small class="d-block text-secondary">${template.description}</small>` : nothing}`,
        long: true,
      },
      {
        label: 'Tài liệu chủ',
        show: (template) => nameOf(template.documentId) ?? html`<i>Tài liệu đã xóa</i>`,
        long: true,
      },
      { label: 'Số trường', show: (template) => template.fields.length },
      { label: 'Cập nhật', show: (template) => showDay(template.updatedAt ?? template.createdAt) },
      {
        label: 'Hành động',
        show: (template) =>
          html`<button
              type="button"
              class="btn btn-link"
              title="Sửa mẫu"
              aria-label="Sửa mẫu ${template.name}"
              @click=${() => openTemplateDesigner(template.id)}
            >
              ✏️
            </button>
            <button
              type="button"
              class="btn btn-link"
              title="Xóa mẫu"
              aria-label="Xóa mẫu ${template.name}"
              @click=${() => deleteTemplate(template)}
            >
              🗑️
            </button>`,
      },
    ],
    rows: allTemplates,
    stack: true,
  })
}

export function openTemplateManager() {
  if (!isIsoAdmin()) return showToast('Chỉ admin được quản lý mẫu', 'error')
  openDialog({
    id: 'modalTemplateManager',
    title: '📐 Mẫu form hồ sơ',
    size: 'lg',
    guard: false,
    body: list,
    buttons: () => button('+ Thiết kế mẫu mới', () => openTemplateDesigner(), { look: 'btn btn-primary' }),
  })
}

// ---- the designer

function newField(form: TemplateForm) {
  form.fields.push({ name: `field_${form.fields.length + 1}`, label: 'Trường mới', type: 'text', required: false })
  redraw()
}

function about(form: TemplateForm, documents: SelectItem[]) {
  const text = (name: 'name' | 'description', label: string, look: string) =>
    html`<label class=${look}
      ><span class=${name === 'name' ? 'form-label k-req' : 'form-label'}>${label}</span
      ><input
        class="form-control"
        .value=${live(form[name])}
        @input=${({ target }: Event) => (form[name] = (target as HTMLInputElement).value)}
    /></label>`
  return html`<div class="row g-3 mb-3">
    ${text('name', 'Tên mẫu', 'col-12 col-md-6')}
    <div class="col-12 col-md-6">
      <span class="form-label k-req">Tài liệu chủ</span>${searchSelect({
        label: 'Tài liệu chủ',
        items: documents,
        value: form.documentId,
        choose: (id) => (form.documentId = id),
        placeholder: '— Chọn tài liệu —',
      })}
    </div>
    ${text('description', 'Mô tả', 'col-12')}
  </div>`
}

/** For a template, or a new one. Works on a copy. */
export function openTemplateDesigner(id?: string) {
  if (!isIsoAdmin()) return showToast('Chỉ admin', 'error')
  const shown = id ? allTemplates.find((one) => one.id === id) : undefined
  if (id && !shown) return showToast('Không tìm thấy mẫu', 'error')
  const documents = getActiveDocs()
    .sort(byText(({ docCode }) => docCode))
    .map((one) => ({ value: one.id, text: nameOf(one.id)! }))
  const form: TemplateForm = {
    id: id ?? doc(collection(db, ISO_RECORD_TEMPLATES)).id,
    name: shown?.name ?? '',
    documentId: documents.some(({ value }) => value === shown?.documentId) ? shown!.documentId : '',
    description: shown?.description ?? '',
    fields: JSON.parse(JSON.stringify(shown?.fields ?? [])) as TemplateForm['fields'],
    shown,
  }
  const start = JSON.stringify(form)
  openDialog({
    id: 'modalTemplateDesigner',
    title: shown ? `✏️ Sửa mẫu: ${shown.name}` : '+ Thiết kế mẫu form mới',
    size: 'lg',
    body: (dialog) => {
      dialog.changed = JSON.stringify(form) !== start
      return html`${about(form, documents)}
        ${
          form.fields.length
            ? fieldCards(form.fields, 'template')
            : html`<p class="text-secondary">Chưa có trường nào — bấm "+ Thêm trường" để bắt đầu</p>`
        } <button type="button" class="btn btn-outline-secondary" @click=${() => newField(form)}>+ Thêm trường</button>`
    },
    save: {
      label: '💾 Lưu mẫu',
      run: async () => {
        const problem = templateProblem(form)
        if (problem) {
          showToast(problem, 'error')
          return false
        }
        await storeTemplate(form)
        showToast('Đã lưu mẫu form', 'success')
      },
    },
  })
}

publish({ openTemplateManager, openTemplateDesigner })

// The designer of online forms: fields, their kinds, formulas and the columns of tables. Of annexes and of templates.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { ask, type Dialog, openDialog } from '#components/dialog'
import { unlessTyped } from '#components/fields/unless-typed'
import { redraw, valueOf } from '#components/screens'
import { showToast } from '#components/toast'
import { keyFields, keyOf } from '#iso/records/core/field-keys'
import { formulaProblem } from '#iso/records/core/formula'
import type { FormSchemaField } from '#records/iso-documents'

type Kind = NonNullable<FormSchemaField['type']>
const kinds: Record<Kind, string> = {
  text: 'Văn bản',
  number: 'Số',
  date: 'Ngày',
  time: 'Giờ',
  select: 'Lựa chọn',
  textarea: 'Văn bản dài',
  checkbox: 'Ô đánh dấu',
  signature: 'Chữ ký',
  table: '📋 Bảng nhiều dòng',
}
const kindChoices = Object.entries(kinds).map(([value, label]) => ({ value, label }))
const templateKinds = new Set(['text', 'number', 'date', 'select', 'textarea', 'signature'])

/** A template has fewer kinds of fields, without formulas, and their keys are typed. */
type Place = 'field' | 'column' | 'template'
const offeredKinds = (place: Place, kind: string) =>
  place === 'field'
    ? kindChoices
    : kindChoices.filter(
        ({ value }) => value === kind || (place === 'column' ? value !== 'table' : templateKinds.has(value)),
      )
const labels: Record<Place, string> = {
  field: 'Tên trường (người điền nhìn thấy)',
  column: 'Tên cột',
  template: 'Nhãn hiển thị',
}

/** Each card keeps its fields while others move around it. */
const ids = new WeakMap<FormSchemaField, number>()
let count = 0
const idOf = (field: FormSchemaField) => ids.get(field) ?? (ids.set(field, ++count), count)

const isTicked = (event: Event) => (event.target as HTMLInputElement).checked

function options(field: FormSchemaField) {
  return html`<label class="col-12"
    ><span class="form-label">Tuỳ chọn (cách nhau bằng dấu |)</span>
    <input
      class="form-control"
      placeholder="vd: Đạt|Không đạt|Cần xem xét"
      .value=${unlessTyped((field.options ?? []).join('|'))}
      @change=${(event: Event) =>
        (field.options = valueOf(event)
          .split('|')
          .map((option) => option.trim())
          .filter(Boolean))}
  /></label>`
}

/** Single fields of the form, and in a table the columns of the same row. */
type Seen = readonly (readonly FormSchemaField[])[]

const formulaFault = ({ formula: text, computed }: FormSchemaField, seen: Seen) =>
  computed && text?.trim()
    ? formulaProblem(
        text,
        seen.flat().flatMap(({ name, type }) => (type === 'table' ? [] : name)),
      )
    : ''

/** The first formula that would show nothing, or a wrong figure. */
function wrongFormula(list: readonly FormSchemaField[], outer: Seen = []): string {
  for (const field of list) {
    const fault = formulaFault(field, [...outer, list])
    if (fault) return `Công thức của “${field.label}”: ${fault}`
    const inside = wrongFormula(field.columns ?? [], [list])
    if (inside) return inside
  }
  return ''
}

/** Keys are made from labels and stand nowhere else: a field is named in a formula by choosing it. */
function formula(field: FormSchemaField, seen: Seen) {
  const offered = seen.flatMap((list) =>
    list.filter((one) => one !== field && one.type !== 'table' && one.label?.trim()).map((one) => ({ one, list })),
  )
  const problem = formulaFault(field, seen)
  const insert = ({ target }: Event) => {
    const select = target as HTMLSelectElement
    const chosen = offered[Number(select.value)]
    const input = select.closest('[data-formula]')!.querySelector('input')!
    if (select.value && chosen) {
      input.setRangeText(keyOf(chosen.one, chosen.list), input.selectionStart!, input.selectionEnd!, 'end')
      field.formula = input.value
      input.focus()
    }
    select.value = ''
    redraw()
  }
  return html`<div class="col-12" data-formula>
    <label class="w-100"
      ><span class="form-label">Công thức</span>
      <input
        class="form-control font-monospace"
        placeholder="vd: khoi_luong_hien_thi - khoi_luong_dinh_danh"
        .value=${live(field.formula ?? '')}
        @input=${(event: Event) => {
          field.formula = valueOf(event)
          redraw()
        }}
    /></label>
    ${
      offered.length
        ? html`<select class="form-select w-auto mw-100 mt-1" aria-label="Chèn trường vào công thức" @change=${insert}>
            ${choices(
              offered.map(({ one }, at) => ({ value: String(at), label: one.label! })),
              undefined,
              '+ Chèn trường…',
            )}
          </select>`
        : nothing
    }
    ${problem ? html`<div class="text-danger">⚠️ ${problem}</div>` : nothing}
    <span class="form-text"
      >Dùng tên khoá của trường khác. Hàm có sẵn: ABS, ROUND, MIN, MAX, SUM, AVG, IF. So sánh trả về "Đạt"/"Không
      đạt".</span
    >
  </div>`
}

function unitAndFormula(field: FormSchemaField, seen: Seen) {
  return html`<label class="col-6 col-md-3"
      ><span class="form-label">Đơn vị</span>
      <input
        class="form-control"
        placeholder="°C, %, kg..."
        .value=${live(field.unit ?? '')}
        @input=${(event: Event) => (field.unit = valueOf(event))}
    /></label>
    <label class="col-12 col-md-9 form-check align-self-end ps-5 mb-2">
      <input
        class="form-check-input"
        type="checkbox"
        .checked=${live(!!field.computed)}
        @change=${(event: Event) => {
          field.computed = isTicked(event)
          redraw()
        }}
      />
      <span class="form-check-label">Ô tự tính (người dùng không nhập)</span>
    </label>
    ${field.computed ? formula(field, seen) : nothing}`
}

function card(field: FormSchemaField, at: number, list: FormSchemaField[], place: Place, outer: Seen): unknown {
  const isTemplate = place === 'template'
  const remove = async () => {
    const sure =
      !isTemplate || (await ask({ title: 'Xóa trường này?', yes: 'Xóa trường', no: 'Giữ lại', danger: true }))
    if (!sure) return
    list.splice(list.indexOf(field), 1)
    redraw()
  }
  const move = (step: number) => {
    list.splice(at + step, 0, ...list.splice(at, 1))
    redraw()
  }
  const button = (sign: string, label: string, click: () => void, disabled = false) =>
    html`<button
      type="button"
      class="btn btn-sm btn-outline-secondary"
      aria-label="${label} ${field.label ?? ''}"
      title=${label}
      ?disabled=${disabled}
      @click=${click}
    >
      ${sign}
    </button>`
  const kind = field.type ?? 'text'
  return html`<fieldset class="border rounded p-2 mb-2">
    <div class="d-flex gap-1 align-items-center mb-1">
      <strong class="flex-fill"
        >${at + 1}.
        ${field.label || (!isTemplate && /^field_\d+$/.test(field.name) ? '' : field.name) || '(chưa đặt)'}</strong
      >
      ${button('↑', 'Lên', () => move(-1), !at)} ${button('↓', 'Xuống', () => move(1), at === list.length - 1)}
      ${button('🗑️', 'Xóa', () => void remove())}
    </div>
    <div class="row g-2">
      ${
        isTemplate
          ? html`<label class="col-12 col-md-6"
              ><span class="form-label">Khóa (key)</span>
              <input
                class="form-control font-monospace"
                placeholder="vd: ngayApDung"
                .value=${live(field.name)}
                @input=${(event: Event) => {
                  field.name = valueOf(event)
                  redraw()
                }}
            /></label>`
          : nothing
      }
      <label class="col-12 col-md-6"
        ><span class="form-label">${labels[place]}</span>
        <input
          class="form-control"
          placeholder="vd: Ngày áp dụng"
          .value=${live(field.label ?? '')}
          @input=${(event: Event) => {
            field.label = valueOf(event)
            redraw()
          }}
      /></label>
      <label class="col-7 col-md-4"
        ><span class="form-label">Loại</span>
        <select
          class="form-select"
          @change=${(event: Event) => {
            field.type = valueOf(event) as Kind
            if (field.type === 'table') field.columns ??= [newField([])]
            redraw()
          }}
        >
          ${choices(offeredKinds(place, kind), kind)}
        </select></label
      >
      <label class="col-5 col-md-2 form-check align-self-end ps-5 mb-2">
        <input
          class="form-check-input"
          type="checkbox"
          .checked=${live(!!field.required)}
          @change=${(event: Event) => (field.required = isTicked(event))}
        />
        <span class="form-check-label">Bắt buộc</span>
      </label>
      ${kind === 'select' ? options(field) : nothing}
      ${kind === 'table' || isTemplate ? nothing : unitAndFormula(field, [...outer, list])}
    </div>
    ${
      kind === 'table'
        ? html`<div class="mt-2 ps-md-3">
            ${fieldCards((field.columns ??= []), 'column', [list])} ${addButton(field.columns, '+ Thêm cột')}
          </div>`
        : nothing
    }
  </fieldset>`
}

/** They change the list and its fields. */
export const fieldCards = (list: FormSchemaField[], place: Place = 'field', outer: Seen = []) =>
  repeat(list, idOf, (field, at) => card(field, at, list, place, outer))

function newField(list: FormSchemaField[]): FormSchemaField {
  const numbers = list.map(({ name }) => Number(/^field_(\d+)$/.exec(name)?.[1] ?? 0))
  return { name: `field_${Math.max(0, ...numbers) + 1}`, label: '', type: 'text' }
}
const addButton = (list: FormSchemaField[], label: string) =>
  html`<button
    type="button"
    class="btn btn-outline-secondary"
    @click=${() => {
      list.push(newField(list))
      redraw()
    }}
  >
    ${label}
  </button>`

export interface Designing {
  title: string
  fields: readonly FormSchemaField[]
  /** Gets the form with its keys, when everything in it is right. */
  save: (fields: FormSchemaField[]) => unknown
  /** The form comes from elsewhere, and is lost when it is not saved. */
  isNew?: boolean
  id?: string
}

/** Works on a copy: nothing changes before "Lưu mẫu". */
export function openSchemaDesigner({ title, fields, save, isNew, id = 'modalAttachmentSchema' }: Designing): Dialog {
  const working = JSON.parse(JSON.stringify(fields)) as FormSchemaField[]
  const start = isNew ? '' : JSON.stringify(working)
  return openDialog({
    id,
    title,
    size: 'lg',
    body: (dialog) => {
      dialog.changed ||= JSON.stringify(working) !== start // buttons change it, too
      return html`${
        working.length
          ? fieldCards(working)
          : html`<p class="text-secondary">Chưa có trường nào — bấm <b>+ Thêm trường</b> để bắt đầu thiết kế form.</p>`
      }
      ${addButton(working, '+ Thêm trường')}`
    },
    save: {
      label: 'Lưu mẫu',
      run: () => {
        const problem = keyFields(working) || wrongFormula(working)
        if (!problem) return save(working)
        showToast(problem, 'error')
        return false
      },
    },
  })
}

// Fields that are bound to a path of the open package: what is typed goes straight into it and is saved by itself.
import { html, nothing } from 'lit-html'
import { redraw } from '#components/screens'
import { unlessTyped } from '#components/unless-typed'
import { ddmm, docNgayGanNhat, tuDoiNgaySau } from '#hosomuasam/core/dates'
import { dinhDangSo, so } from '#hosomuasam/core/numbers'
import { on } from '#hosomuasam/events'
import { toast } from '#hosomuasam/messages'
import { chiXem, henLuu, S } from '#hosomuasam/page'
import { fieldAt } from '#utils/field-at'

export type FieldKind = 'text' | 'area' | 'date' | 'so'
export interface FieldOptions {
  placeholder?: string
  required?: boolean
  /** Suggestions: the id of a datalist. */
  list?: string
  rows?: number
}

export const fieldId = (path: string) => `f_${path.replace(/\W/g, '_')}`

const shown = (path: string, kind: FieldKind) => {
  const value = fieldAt(S.goi, path) ?? ''
  if (value === '') return ''
  if (kind === 'date') return ddmm(String(value))
  return kind === 'so' ? dinhDangSo(value) : String(value)
}

/** `o('tm.han', 'Hạn chót nhận báo giá', 'date')` */
export function o(path: string, label: unknown, kind: FieldKind = 'text', options: FieldOptions = {}) {
  const id = fieldId(path)
  const value = unlessTyped(shown(path, kind))
  const { placeholder = kind === 'date' ? 'dd/mm/yyyy' : undefined, required, list, rows = 3 } = options
  const field =
    kind === 'area'
      ? html`<textarea
          class="form-control"
          id=${id}
          data-k=${path}
          rows=${rows}
          placeholder=${placeholder ?? nothing}
          ?readonly=${chiXem()}
          .value=${value}
        ></textarea>`
      : html`<input
          class="form-control"
          id=${id}
          data-k=${path}
          data-t=${kind === 'date' ? 'ngay' : kind === 'so' ? 'so' : nothing}
          inputmode=${kind === 'date' ? 'numeric' : kind === 'so' ? 'decimal' : nothing}
          placeholder=${placeholder ?? nothing}
          list=${list ?? nothing}
          autocomplete="off"
          ?readonly=${chiXem()}
          .value=${value}
        />`
  if (!label) return field
  const look = required ? 'form-label k-req' : 'form-label'
  return html`<div class="mb-2"><label class=${look} for=${id}>${label}</label>${field}</div>`
}

/** Writes a value into the open package; steps that are missing are made on the way. */
export function ghiO(path: string, value: unknown) {
  const steps = path.split('.')
  const last = steps.pop()!
  let at = S.goi as unknown as Record<string, unknown>
  for (const [n, step] of steps.entries())
    at = (at[step] ??= /^\d+$/.test(steps[n + 1] ?? last) ? [] : {}) as Record<string, unknown>
  at[last] = value
}

type Field = HTMLInputElement | HTMLTextAreaElement

on<Field>('input', '[data-k]', (field) => {
  const { k, t } = field.dataset
  if (!S.goi || chiXem() || field.type === 'checkbox' || field instanceof HTMLSelectElement) return
  field.classList.remove('is-invalid')
  if (t === 'ngay') return // taken when the field is left
  const blank = !field.value.trim()
  ghiO(k!, t === 'so' ? (blank ? '' : so(field.value)) : field.value)
  henLuu()
})

on<Field | HTMLSelectElement>('change', '[data-k]', (field) => {
  const { k, t } = field.dataset
  if (!S.goi || chiXem()) return
  if (field instanceof HTMLSelectElement) ghiO(k!, t === 'so' ? so(field.value) : field.value)
  else if (field.type === 'checkbox') ghiO(k!, (field as HTMLInputElement).checked)
  else if (t === 'ngay') return takeDay(field, k!)
  else {
    if (t === 'so' && field.value.trim()) field.value = dinhDangSo(field.value)
    return // what was typed is there already
  }
  henLuu()
})

function takeDay(field: Field, path: string) {
  const day = docNgayGanNhat(field.value)
  if (day === null) {
    field.classList.add('is-invalid')
    return toast(`“${field.value}” không phải ngày hợp lệ — gõ kiểu 05/10/2026 hoặc 5/10`, 'loi')
  }
  field.value = ddmm(day)
  datNgay(path, day)
}

/** Takes a day as if it were typed: documents behind it move forward where their order asks for it. */
export function datNgay(path: string, day: string) {
  ghiO(path, day)
  const code = /^ngay\.(\w+)$/.exec(path)?.[1]
  const moves = code || path === 'tm.han' ? tuDoiNgaySau(S.goi, code) : []
  henLuu()
  redraw()
  if (!moves.length) return
  const list = moves.map(({ ten, moi }) => `${ten} → ${ddmm(moi)}`).join('; ')
  toast(`Đã tự dời ngày văn bản phía sau cho hợp lệ: ${list}. Sửa lại được nếu ngày ký thật khác.`)
}

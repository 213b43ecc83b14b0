// The open record of a register: its head, its fields and its attached files.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { type Choice, choices, suggestions } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { numberField } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { bounds } from '#components/forms/stands'
import { unlessTyped } from '#components/fields/unless-typed'
import type { Attachment } from '#records/attachments'
import type { Declaration } from '#records/declaration'
import type { RegisterRecord } from '#records/laboratory-registers'
import { safeUrl } from '#utils/html'
import { readNumber } from '#utils/numbers'
import type { Register } from './register-frame'

export interface Field {
  name: string
  /** Of its control, where others know it by another one than the owner's. */
  id?: string
  label: string
  /** A line of text unless given; with `options` a choice. */
  kind?: 'date' | 'number' | 'area' | 'flag'
  options?: readonly (string | Choice)[]
  /** Offered while typing. */
  suggest?: readonly string[]
  unit?: string
  /** A number that may be below zero. */
  signed?: boolean
  required?: boolean
  hint?: unknown
  /** Over the whole width, or half of it, or half of it also on a phone, or two on a phone; else a third. */
  width?: 'full' | 'half' | 'pair' | 'quarter'
  disabled?: boolean
}

const widths = {
  full: 'col-12',
  half: 'col-md-6',
  pair: 'col-6',
  third: 'col-sm-6 col-lg-4',
  quarter: 'col-6 col-lg-3',
}

/** Whose fields they are: a register with its open record, or a `formDraft`. */
export interface FieldOwner {
  row: object | null
  may: () => boolean
  dat: (field: string, value: unknown) => void
  /** Element ids begin with `pane`. `holds`: what the collection may hold. */
  options: { pane: string; holds?: Declaration }
}

/** A record that is filled in in a dialog: `registerFields(formDraft('mtKv', area), fields)`. */
export const formDraft = <Row extends object>(
  pane: string,
  row: Row,
  changed?: (field: string) => void,
  holds?: Declaration,
) => ({
  row,
  options: { pane, holds },
  may: () => true,
  dat(field: string, value: unknown) {
    Object.assign(row, { [field]: value })
    changed?.(field)
    redraw()
  },
  /** `@input` around its fields, where something that is computed from the numbers follows each key. */
  typing: ({ target }: Event) => {
    const { id, value, inputMode } = target as HTMLInputElement
    if (inputMode !== 'decimal') return
    Object.assign(row, { [id.slice(pane.length + 1)]: readNumber(value) })
    redraw()
  },
})

/** What is typed goes to the owner by `dat`, when the field is left. */
function registerField(register: FieldOwner, field: Field) {
  const { name, label, kind, options, suggest, unit, signed, required, hint, width = 'third' } = field
  const value = (register.row as Record<string, unknown> | null)?.[name]
  const id = field.id ?? `${register.options.pane}-${name}`
  const disabled = field.disabled || !register.may()
  const { holds } = register.options
  const held = holds && name in holds.holds ? bounds(holds, name) : {}
  const set = (typed: unknown) => register.dat(name, typed)
  const change = ({ target }: Event) => set((target as HTMLInputElement).value)
  if (kind === 'flag')
    return html`<div class="${widths[width]} align-self-end">
      <div class="form-check">
        <input
          class="form-check-input"
          type="checkbox"
          id=${id}
          ?disabled=${disabled}
          .checked=${value === true}
          @change=${({ target }: Event) => set((target as HTMLInputElement).checked)}
        />
        <label class="form-check-label" for=${id}>${label}</label>
      </div>
      ${hint && html`<div class="form-text">${hint}</div>`}
    </div>`
  const control = () => {
    if (options)
      return html`<select class="form-select" id=${id} ?disabled=${disabled} @change=${change}>
        ${choices(options, String(value ?? ''))}
      </select>`
    if (kind === 'date') return dateField({ id, value: value as string, disabled, change: set, ...held })
    if (kind === 'number') return numberField({ id, value, unit, signed, disabled, change: set, ...held })
    if (kind === 'area')
      return html`<textarea
        class="form-control"
        id=${id}
        rows="2"
        ?disabled=${disabled}
        .value=${unlessTyped(value as string)}
        @change=${change}
      ></textarea>`
    return html`<input
        class="form-control"
        id=${id}
        list=${suggest ? `${id}-list` : nothing}
        autocomplete="off"
        ?disabled=${disabled}
        .value=${unlessTyped(value as string)}
        @change=${change}
      />${suggest && html`<datalist id="${id}-list">${suggestions(suggest)}</datalist>`}`
  }
  return html`<div class=${widths[width]}>
    <label class=${required ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>
    ${control()} ${hint && html`<div class="form-text">${hint}</div>`}
  </div>`
}

export const registerFields = (register: FieldOwner, fields: readonly Field[]) =>
  html`<div class="row g-3">${fields.map((field) => registerField(register, field))}</div>`

/** Back to the list, the record's name, saving, deleting, and what else the register offers. */
export function recordHead<Row extends RegisterRecord>(register: Register<Row>, title: unknown, more?: unknown) {
  const closed = register.options.closed?.(register.row ?? {})
  return html`<div class="k-bar align-items-center mb-3">
    <button type="button" class="btn btn-outline-secondary" @click=${register.leave}>← Danh sách</button>
    <h2 class="h5 m-0">${title}</h2>
    ${
      register.may()
        ? html`<div class="d-flex gap-2 k-push">
            ${more}
            ${register.open && !closed ? button('🗑️ Xóa', register.xoa, { look: 'btn btn-outline-danger' }) : nothing}
            ${closed ? nothing : busyButton('💾 Lưu', () => register.luu())}
          </div>`
        : nothing
    }
  </div>`
}

export interface FileTexts {
  heading: unknown
  hint?: unknown
  none: unknown
  add: string
}

/** Opens a stored file; a long name is cut, and shown whole by the pointer. */
export const fileLink = ({ ten, url }: Attachment, icon = '📎') =>
  html`<a
    class="d-inline-block text-truncate align-middle"
    style="max-width:min(25rem,65vw)"
    href=${safeUrl(url)}
    title=${ten}
    target="_blank"
    rel="noopener"
    >${icon} ${ten}</a
  >`

/** The attached files, with what adds and removes them. */
export function recordFiles<Row extends RegisterRecord>(register: Register<Row>, texts: FileTexts) {
  const list = (register.row as Record<string, unknown> | null)?.[register.options.files!.field] as
    | Attachment[]
    | undefined
  const may = register.may()
  return html`<section class="mt-4">
    <h3 class="h6">${texts.heading}</h3>
    ${texts.hint && html`<p class="form-text mt-0">${texts.hint}</p>`}
    ${
      list?.length
        ? html`<ul class="list-unstyled">
            ${list.map(
              (file, at) =>
                html`<li>
                  ${fileLink(file)}
                  ${
                    may
                      ? html`<button
                          type="button"
                          class="btn btn-link text-danger"
                          aria-label="Xóa ${file.ten}"
                          title="Xóa tệp"
                          @click=${() => register.xoaTep(at)}
                        >
                          ×
                        </button>`
                      : nothing
                  }
                </li>`,
            )}
          </ul>`
        : html`<p>${texts.none}</p>`
    }
    ${may ? busyButton(texts.add, register.taiTep, { look: 'btn btn-outline-primary', busy: 'Đang tải tệp…' }) : nothing}
  </section>`
}

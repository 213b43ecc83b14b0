// An online form to fill in, and the same form to read. What is typed stands in the values that `startForm` gives.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { readTyped, settleNumber, typedNumber } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import { timeField } from '#components/fields/time-cell'
import { unlessTyped } from '#components/fields/unless-typed'
import {
  fmRecalcAll,
  type FormValues,
  isTable,
  labelOf,
  numberFormOf,
  rowsOf,
  shownValue,
} from '#iso/records/core/form-data'
import type { FormSchemaField } from '#records/iso-documents'
import { faultOf } from '#utils/documents/declared'

type Fields = readonly FormSchemaField[]

const typedIn = (event: Event) => (event.target as HTMLInputElement).value
const withUnit = (field: FormSchemaField) => `${labelOf(field)}${field.unit ? ` (${field.unit})` : ''}`
/**
 * A computed field is not marked even if required, since nobody can type into it. `nothing` drops
 * the attribute, and `table` compares with it to decide on the star in a cell's label.
 */
const mark = ({ required, computed }: FormSchemaField) => (required && !computed ? 'k-req' : nothing)

/** A form may ask for any day: what lies many years ahead is a slip of the keys. */
const A_DAY = { is: 'day', from: '1900-01-01', ahead: 36_525, usual: 3653 } as const

/** `values` holds the field: the form itself, or the row of a table. */
function input(field: FormSchemaField, name: string, values: FormValues, edited: () => void, inTable = false) {
  // Read at every draw from the object that `set` writes to. The caller's own values are changed
  // in place, so there is no separate state to bring together on saving.
  const value = values[field.name]
  // The value has to be written before `edited` runs, because that recalculates the formulas from
  // these same values.
  const set = (next: unknown) => {
    values[field.name] = next
    edited()
  }
  // Outside a table `plain` wraps the control in a visible label. A cell has none, so the name
  // goes into `aria-label` instead.
  const label = inTable ? withUnit(field) : undefined
  const required = !!field.required
  const look = inTable ? 'form-control form-control-sm' : 'form-control'
  const form = numberFormOf(field)
  // Comes before the types, so a computed number, date or checkbox alike is a read-only text box.
  // It has no listener: its value changes only through the recalculation after an edit elsewhere.
  if (field.computed)
    return html`<input
      class="${look} bg-body-secondary fw-bold"
      name=${name}
      aria-label=${label ?? nothing}
      readonly
      tabindex="-1"
      title="Tự tính: ${field.formula ?? ''}"
      data-formula=${field.formula ?? ''}
      .value=${shownValue(field, value)}
    />`
  switch (field.type) {
    // Each key stroke stores what can be read so far, and leaving the field settles it. `?? ''`
    // stores an empty string where no number comes out, so an emptied field does not keep its
    // former number.
    case 'number':
      return html`<input
        class="${look} text-end"
        name=${name}
        aria-label=${label ?? nothing}
        inputmode="decimal"
        autocomplete="off"
        ?required=${required}
        .value=${unlessTyped(typedNumber(value, form))}
        @input=${(event: Event) => set(readTyped(typedIn(event), form) ?? '')}
        @change=${({ target }: Event) => set(settleNumber(target as HTMLInputElement, form) ?? '')}
      />`
    case 'date':
      return dateField({
        name,
        label,
        required,
        value: String(value ?? ''),
        change: set,
        // `faultOf` judges a field of a declaration, so one with the single field `day` is made up
        // here; the label is that of the real field.
        judge: (day) => faultOf({ name: '', holds: { day: { ...A_DAY, label: labelOf(field) } } }, 'day', day),
      })
    case 'time':
      return timeField({ name, label, value: String(value ?? ''), change: set })
    // `live` compares with the box as it stands on the page. Without it lit would compare with the
    // value it last drew, and could skip an update after the person had ticked the box.
    case 'checkbox':
      return html`<input
        class="form-check-input"
        type="checkbox"
        name=${name}
        aria-label=${label ?? nothing}
        .checked=${live(!!value)}
        @change=${({ target }: Event) => set((target as HTMLInputElement).checked)}
      />`
    case 'select':
      return html`<select
        class=${inTable ? 'form-select form-select-sm' : 'form-select'}
        name=${name}
        aria-label=${label ?? nothing}
        ?required=${required}
        @change=${(event: Event) => set(typedIn(event))}
      >
        ${choices(field.options ?? [], String(value ?? ''), '— Chọn —')}
      </select>`
    // Three rows are too high for a cell, so in a table this case falls out of the switch to the
    // one-line input below.
    case 'textarea':
      if (!inTable)
        return html`<textarea
          class=${look}
          name=${name}
          rows="3"
          ?required=${required}
          .value=${live(String(value ?? ''))}
          @input=${(event: Event) => set(typedIn(event))}
        ></textarea>`
  }
  // Also the way for signatures, plain text and types the switch does not know, so an unfamiliar
  // type can still be filled in.
  return html`<input
    class=${look}
    name=${name}
    aria-label=${label ?? nothing}
    placeholder=${field.type === 'signature' ? 'Họ tên người ký' : nothing}
    ?required=${required}
    .value=${live(String(value ?? ''))}
    @input=${(event: Event) => set(typedIn(event))}
  />`
}

/**
 * These take all 12 columns of the grid; other fields share a line in pairs from the `md` width
 * up.
 */
const WIDE = new Set(['textarea', 'signature'])

function plain(field: FormSchemaField, values: FormValues, edited: () => void) {
  // `fld_` keeps the names of single fields apart from those of cells, which begin with `tbl_`.
  const control = input(field, `fld_${field.name}`, values, edited)
  const look = WIDE.has(field.type ?? '') ? 'col-12' : 'col-12 col-md-6'
  const below = html`${
    field.type === 'signature'
      ? html`<div class="form-text">📝 Lưu kèm người điền + thời điểm vào nhật ký hồ sơ</div>`
      : nothing
  }${field.hint ? html`<div class="form-text">${field.hint}</div>` : nothing}`
  // A checkbox has its text behind it. A computed one was drawn as a text box, so it takes the
  // ordinary layout with the label above.
  return field.type === 'checkbox' && !field.computed
    ? html`<div class="${look} align-self-end">
        <label class="form-check"
          >${control}<span class="form-check-label ${mark(field)}">${withUnit(field)}</span></label
        >${below}
      </div>`
    : html`<div class=${look}>
        <label class="w-100"><span class="form-label ${mark(field)}">${withUnit(field)}</span>${control}</label>${below}
      </div>`
}

function table(field: FormSchemaField, values: FormValues, edited: () => void) {
  const columns = field.columns ?? []
  // Adding and removing change this array in place and nothing here writes it back, so it has to
  // be the one that the values hold.
  const rows = rowsOf(values, field)
  /** The only row is emptied and stays. */
  const remove = (row: FormValues) => {
    // Found by the object itself, not by a number remembered from drawing. With two rows, removing
    // the first leaves the second, which is then drawn as number 1.
    rows.splice(rows.indexOf(row), 1)
    if (!rows.length) rows.push({})
    edited()
  }
  // `at` counts from 0 in the names and from 1 for people: the first row has names like
  // `tbl_x__0__y` and shows 1.
  const line = (row: FormValues, at: number) =>
    html`<tr class="fm-row">
      <td>${at + 1}</td>
      ${columns.map((column) => html`<td data-label=${mark(column) === nothing ? nothing : `${withUnit(column)} *`}>${input(column, `tbl_${field.name}__${at}__${column.name}`, row, edited, true)}</td>`)}
      <td class="k-end">
        <button
          type="button"
          class="btn btn-sm btn-outline-secondary"
          title="Xoá dòng"
          aria-label="Xoá dòng ${at + 1}"
          @click=${() => remove(row)}
        >
          🗑️
        </button>
      </td>
    </tr>`
  // The lines are keyed by their row objects, so when one is removed the others keep their own
  // inputs and focus. Replacing a row by a copy on edit would build its line anew under the
  // person's hands.
  return html`<section class="mt-3" data-table=${field.name}>
    <div class="k-bar align-items-center">
      <h3 class="h6 mb-0">📋 ${labelOf(field)}</h3>
      <button
        type="button"
        class="btn btn-sm btn-outline-secondary k-push"
        @click=${() => {
          rows.push({})
          edited()
        }}
      >
        + Thêm dòng
      </button>
    </div>
    <div class="k-scroll">
      <table class="table k-table k-edit k-stack tbl">
        <thead>
          <tr>
            <th>#</th>
            ${columns.map(
              (column) =>
                html`<th class=${mark(column)}>
                  ${withUnit(column)}${column.computed ? html` <span title="Tự tính">🧮</span>` : nothing}
                </th>`,
            )}
            <th class="k-end"></th>
          </tr>
        </thead>
        <tbody>
          ${repeat(rows, (row) => row, line)}
        </tbody>
      </table>
    </div>
  </section>`
}

/** Single fields first, then the tables. `changed` hears of every edit, also of rows. */
export function fmRenderForm(fields: Fields, values: FormValues, changed?: () => void) {
  if (!fields.length) return html`<p class="text-secondary">Mẫu này chưa có trường nào</p>`
  // The order counts: formulas first, so that `changed` already sees the new results, and the
  // redraw last, so that it shows them along with whatever `changed` did.
  const edited = () => {
    fmRecalcAll(fields, values)
    changed?.()
    redraw()
  }
  // Split by kind, so a table that stands between two single fields in the schema still comes
  // below both.
  return html`<div class="row g-3">
      ${fields.filter((field) => !isTable(field)).map((field) => plain(field, values, edited))}
    </div>
    ${fields.filter(isTable).map((field) => table(field, values, edited))}`
}

// ---- to read

const none = html`<span class="text-secondary">—</span>`

/**
 * Shows the data as saved: formulas are not calculated again, so a computed field reads as it did
 * when the record was stored. Without `data` the single fields still appear, each with a dash
 * where there is no text.
 */
export function fmRenderView(fields: Fields, data: FormValues = {}) {
  if (!fields.length) return nothing
  const single = fields.filter((field) => !isTable(field))
  return html`${
    single.length
      ? html`<table class="table">
          <tbody>
            ${single.map((field) => {
              const text = shownValue(field, data[field.name])
              return html`<tr>
                <th scope="row" class="w-50">${labelOf(field)}</th>
                <td>
                  ${
                    text
                      ? html`<span class="k-lines">${text}</span
                          >${field.unit ? html` <span class="text-secondary">${field.unit}</span>` : nothing}`
                      : none
                  }
                </td>
              </tr>`
            })}
          </tbody>
        </table>`
      : nothing
  }${fields.filter(isTable).map((field) => {
    const rows = rowsOf(data, field)
    const columns = field.columns ?? []
    return html`<section class="mt-3">
      <h3 class="h6">📋 ${labelOf(field)} (${rows.length} dòng)</h3>
      ${
        rows.length
          ? html`<div class="k-scroll">
              <table class="table k-table k-stack tbl">
                <thead>
                  <tr>
                    <th>#</th>
                    ${columns.map((column) => html`<th>${withUnit(column)}</th>`)}
                  </tr>
                </thead>
                <tbody>
                  ${rows.map(
                    (row, at) =>
                      html`<tr>
                        <td>${at + 1}</td>
                        ${columns.map((column) => html`<td>${shownValue(column, row[column.name]) || none}</td>`)}
                      </tr>`,
                  )}
                </tbody>
              </table>
            </div>`
          : html`<p class="text-secondary">— chưa có dòng nào —</p>`
      }
    </section>`
  })}`
}

// Fields of the forms in which the register's documents are edited, found by their element ids.
import { html, nothing } from 'lit-html'
import { type Choice, choices } from '#components/choices'
import { type DateField, dateField } from '#components/fields/date-field'
import { unlessTyped } from '#components/fields/unless-typed'

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement
export const fieldById = (id: string) => document.getElementById(id) as Field | null

/** What stands in the fields, by the names that `inputs` gives their ids; only a full text keeps the blanks around it. */
export const readFields = <Name extends string>(inputs: Readonly<Record<string, Name>>) =>
  Object.fromEntries(
    Object.entries(inputs).map(([id, name]) => {
      const { value = '' } = fieldById(id) ?? {}
      return [name, name === 'fullText' ? value : value.trim()]
    }),
  ) as Record<Name, string>

export const textField = (id: string, label: string, value = '', { wide = false, required = false, note = '' } = {}) =>
  html`<div class=${wide ? 'col-12' : 'col-12 col-md-6'}>
    <label class=${required ? 'form-label k-req' : 'form-label'} for=${id}>${label}</label>
    <input class="form-control" id=${id} autocomplete="off" .value=${unlessTyped(value)} />
    ${note ? html`<div class="form-text">${note}</div>` : nothing}
  </div>`

/** What no calendar holds, such as "không rõ", is shown below and stays until a day is chosen. */
export const dayField = (id: string, label: string, value = '', judged: Pick<DateField, 'judge'> = {}) => {
  const isDay = /^\d{4}-\d{2}-\d{2}$/.test(value)
  return html`<div class="col-12 col-md-6">
    <label class="form-label" for=${id}>${label}</label>
    ${dateField({ id, value: isDay ? value : '', ...judged })}
    ${value && !isDay ? html`<div class="form-text">Đang ghi: ${value}</div>` : nothing}
  </div>`
}

export const choiceField = (id: string, label: string, value: string, options: readonly Choice[]) => {
  const all = options.some((option) => option.value === value) ? options : [...options, { value, label: value }]
  return html`<div class="col-12 col-md-6">
    <label class="form-label" for=${id}>${label}</label>
    <select class="form-select" id=${id} .value=${unlessTyped(value)}>
      ${choices(all)}
    </select>
  </div>`
}
export const choicesOf = (names: Record<string, string>) =>
  Object.entries(names).map(([value, label]) => ({ value, label }))

// Fields of the trolley tables. What is typed goes into the row at each key; the table follows when the field is left.
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { shapeTime } from '#components/fields/time-cell'
import { maskEntry } from '#sanxuat/time-masks'
import { redraw } from '#components/screens'
import { completeTime, minutesOf } from '#utils/dates'

type Texts<Row> = { [Field in keyof Row]: Row[Field] extends string | undefined | null ? Field : never }[keyof Row] &
  string

export interface CellOptions {
  id?: string
  label: string
  /** When the field is left with another text than it had. */
  left?: () => void
  readonly?: boolean
  disabled?: boolean
  look?: string
  placeholder?: string
  keydown?: (event: KeyboardEvent) => void
}

export const isWrongTime = (time: string | null | undefined) => !!time?.trim() && minutesOf(time) === null

function cell<Row extends object>(row: Row, field: Texts<Row>, options: CellOptions, time: boolean) {
  const value = (row[field] ?? '') as string
  const write = (text: string) => ((row[field] as unknown) = text)
  return html`<input
    class="form-control form-control-sm ${time ? 'time24' : 'text-end'} ${
      time && isWrongTime(value) ? 'is-invalid' : ''
    } ${options.look ?? ''}"
    id=${options.id ?? nothing}
    style="min-width:4.2rem"
    inputmode=${time ? 'numeric' : 'decimal'}
    maxlength=${time ? 5 : 6}
    autocomplete="off"
    placeholder=${options.placeholder ?? (time ? 'HH:MM' : nothing)}
    aria-label=${options.label}
    ?readonly=${options.readonly}
    ?disabled=${options.disabled}
    .value=${live(value)}
    @keydown=${options.keydown ?? nothing}
    @input=${({ target }: Event) => {
      const input = target as HTMLInputElement
      if (time) shapeTime(input, maskEntry)
      write(input.value)
    }}
    @change=${({ target }: Event) => {
      const typed = (target as HTMLInputElement).value.trim()
      write((time && completeTime(typed)) || typed)
      options.left?.()
      redraw()
    }}
  />`
}

export const timeCell = <Row extends object>(row: Row, field: Texts<Row>, options: CellOptions) =>
  cell(row, field, options, true)
export const textCell = <Row extends object>(row: Row, field: Texts<Row>, options: CellOptions) =>
  cell(row, field, options, false)

/** A button that changes a table: the form knows that there is something to save. */
export const changingForm =
  (run: () => unknown) =>
  ({ currentTarget }: Event) => {
    currentTarget?.dispatchEvent(new Event('input', { bubbles: true }))
    run()
    redraw()
  }

// What the books of the workbook are drawn with: form cells and their readers, the dialog, headings and buttons.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { choices } from '#components/choices'
import { dateField } from '#components/fields/date-field'
import { busyButton } from '#components/busy-button'
import { type Dialog, type DialogOptions, openDialog } from '#components/dialog'
import { openFieldForm } from '#components/forms/field-form'
import { reasonOf } from '#utils/reason'
import { markField, type Objection } from '#components/fields/field-marks'
import { numberField, typedNumber } from '#components/fields/number-field'
import { empty, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { unlessTyped } from '#components/fields/unless-typed'
import type { BookRows, Indicators } from '#records/latex-workbook'
import { typed } from '#components/screens'
import { showExact, toNumber } from './core/numbers'
import { gioChuan } from './core/times'
import { addToWorkbook, findRow, mayRemove, operation, mayDo, daySync, TabLyTam, isDayUnread } from './workbook'

/** Says what is wrong with a form, which stays open: `if (!row.xe) return refuse('Nhập số xe')`. */
export function refuse(message: string): false {
  showToast(message, 'error')
  return false
}
/** The same from within a write, where what is stored at that moment speaks against it. */
export class Refused extends Error {}

// ---- form cells

export interface CellOptions {
  /** `kg`: mass and volume, where a point parts thousands; `num`: indicators. */
  type?: 'text' | 'num' | 'kg' | 'select' | 'textarea' | 'date' | 'time'
  /** A change of stock may be below zero. */
  signed?: boolean
  /** What the record may hold there: `bounds(TRUCK_FIELDS, 'can1')`. */
  judge?: (value: number | string) => Objection | undefined
  /** Others reckon with it: who empties it is asked. */
  counts?: boolean
  /** Of a select: value and label. */
  options?: readonly (readonly [string | number, string])[]
  wide?: boolean
  hint?: unknown
  placeholder?: string
  /** Suggestions: the id of a datalist. */
  list?: string
  disabled?: boolean
  /** Beside the redraw that every change in a dialog brings. */
  change?: (value: string) => void
}

/** One labelled cell of a form. `value` is the stored one: what somebody types stays over it. */
export function formCell(id: string, label: unknown, value?: unknown, options: CellOptions = {}) {
  const { type = 'text', wide, hint } = options
  return html`<div class=${wide ? 'lt-f lt-f-w col-12' : 'lt-f col-6 col-md-4'}>
    <label class="form-label" for=${id}
      >${label}${hint ? html` <i class="text-secondary fw-normal">(${hint})</i>` : nothing}</label
    >
    ${cell(id, value, type, options)}
  </div>`
}

function cell(id: string, value: unknown, type: CellOptions['type'], options: CellOptions) {
  const { placeholder = nothing, list = nothing, disabled = false, change, signed, judge, counts } = options
  const changed = ({ target }: Event) => change?.((target as HTMLInputElement).value)
  if (type === 'num' || type === 'kg') {
    const tell = () => change?.(valueIn(id))
    const bounds = { signed, amount: type === 'kg', judge, counts }
    return numberField({ id, value, disabled, placeholder: options.placeholder, change: tell, ...bounds })
  }
  const stored = unlessTyped(value)
  if (type === 'select')
    return html`<select class="form-select" id=${id} ?disabled=${disabled} .value=${stored} @change=${changed}>
      ${choices((options.options ?? []).map(([key, name]) => ({ value: String(key), label: name })))}
    </select>`
  if (type === 'textarea')
    return html`<textarea
      class="form-control"
      id=${id}
      rows="2"
      placeholder=${placeholder}
      ?disabled=${disabled}
      .value=${stored}
      @change=${changed}
    ></textarea>`
  if (type === 'date') return dateField({ id, value: value as string, disabled, change, judge })
  if (type === 'time') return timeCell({ id, value: value as string, disabled, change })
  return html`<input
    class="form-control"
    id=${id}
    autocomplete="off"
    placeholder=${placeholder}
    list=${list}
    ?disabled=${disabled}
    .value=${stored}
    @change=${changed}
  />`
}

/** A stored number in a cell: as it is, with a decimal comma. */
export const cellNumber = (value: unknown) =>
  value === null || value === undefined ? '' : String(value).replace('.', ',')

/** When a time cell is left: "630" → "06:30"; what is no time stays, marked. */
export function tidyTime(input: HTMLInputElement): string {
  const time = gioChuan(input.value)
  const wrong = !time && !!input.value.trim()
  markField(input, wrong ? { text: 'Không đọc được giờ này' } : undefined)
  if (time) input.value = time
  return time
}

export interface TimeCell {
  id?: string
  label?: string
  value?: string | null
  disabled?: boolean
  /** The new time, '' for an emptied cell; not called for what is no time. */
  change?: (time: string) => void
}
export const timeCell = ({ id, label, value, disabled = false, change }: TimeCell) =>
  html`<input
    class="form-control"
    id=${id ?? nothing}
    aria-label=${label ?? nothing}
    inputmode="numeric"
    maxlength="5"
    placeholder="hh:mm"
    autocomplete="off"
    ?disabled=${disabled}
    .value=${unlessTyped(value)}
    @change=${({ target }: Event) => {
      const input = target as HTMLInputElement
      const time = tidyTime(input)
      if (time || !input.value.trim()) change?.(time)
    }}
  />`

// ---- readers of a dialog's cells

const box = (id: string) => document.getElementById(id) as HTMLInputElement | null

export const valueIn = (id: string) => box(id)?.value ?? ''
/** Null for an empty cell. */
export const textIn = (id: string) => typed(id) || null
/** An indicator: a point is the decimal sign. */
export const numberIn = (id: string) => toNumber(valueIn(id))
/** Mass and volume: a point parts thousands. */
export const amountIn = (id: string) => toNumber(valueIn(id), true)

const seven = ['drc', 'tsc', 'nh3', 'ph', 'vfa', 'mg', 'koh'] as const
/** The seven indicators of a sample, from the cells PREFIXdrc … PREFIXkoh. */
export const indicatorsIn = (prefix: string) =>
  Object.fromEntries(seven.map((key) => [key, numberIn(prefix + key)])) as Indicators

/** Puts a number into a cell, as if somebody had typed it. */
export function fillCell(id: string, value: number | null) {
  const input = box(id)
  if (!input) return
  input.value = typedNumber(value, { amount: true }) // read alike in cells of both kinds
  input.dispatchEvent(new Event('input', { bubbles: true }))
}

// ---- the dialog

let open: Dialog | undefined

export interface BookFormOptions {
  /** What "Lưu" does. It stays open when the answer is false or the write fails. */
  save?: () => unknown
  saveLabel?: string
  buttons?: unknown
  size?: 'lg' | 'xl'
  /** What is typed lies on the device under this name, until it is saved or dropped: the row's book, day and id. */
  kept?: string
  /** What else lies with it: rows that the form draws itself, marked by `data-row`. Others may have corrected the rest. */
  rows?: { read: () => object; restore: (rows: any) => void }
  /** In front of the reason when saving fails. */
  failed?: string
}

type Cells = Record<string, string>
const cellsHere = () => [
  ...document.querySelectorAll<HTMLInputElement>('#ltModalB :is(input, select, textarea)[id]:not([data-row])'),
]
/** What was typed: others may have corrected the rest when it comes back. */
let touched = new Set<string>()
const readCells = (): Cells =>
  Object.fromEntries(cellsHere().flatMap(({ id: name, value }) => (touched.has(name) ? [[name, value]] : [])))
/** Twice: one cell may have reckoned another one. */
function putCells(kept: Cells) {
  const changed = cellsHere().filter(({ id: name, value }) => name in kept && kept[name] !== value)
  const put = () => changed.forEach((cell) => (cell.value = kept[cell.id]!))
  put()
  for (const cell of changed)
    for (const type of ['input', 'change']) cell.dispatchEvent(new Event(type, { bubbles: true }))
  put()
}

/**
 * The workbook's dialog. `body` is drawn again after every keystroke, so figures that follow the cells are read in it:
 * `amountIn('xCan1')`. At its first drawing the cells are still empty.
 */
export function moModal(title: unknown, body: () => unknown, options: BookFormOptions = {}) {
  dongModal()
  const { save, saveLabel = 'Lưu', buttons, size = 'lg', failed = 'Lỗi lưu: ', kept, rows } = options
  touched = new Set()
  const touch = ({ target }: Event) => {
    touched.add((target as HTMLElement).id)
    redraw()
  }
  const settings: DialogOptions = {
    title,
    size,
    cancel: 'Đóng',
    body: () => html`<div class="row g-2" id="ltModalB" @input=${touch} @change=${touch}>${body()}</div>`,
    buttons: () => buttons,
    save: save && {
      label: saveLabel,
      async run() {
        try {
          return await save()
        } catch (error) {
          if (error instanceof Refused) return refuse(error.message)
          console.error('[LyTam]', error)
          showToast(failed + reasonOf(error), 'error')
          return false
        }
      },
    },
    closed: () => {
      if (open === dialog) open = undefined
    },
  }
  const typed = {
    name: `lytam/${kept}`,
    read: (): object => ({ ...readCells(), ...(rows && { rows: rows.read() }) }),
    restore({ rows: own, ...cells }: { rows?: object }) {
      if (own) rows?.restore(own)
      putCells(cells as Cells)
    },
  }
  const dialog = kept ? openFieldForm(typed, settings) : openDialog(settings)
  open = dialog
  redraw()
  return dialog
}

export function dongModal() {
  open?.close()
  open = undefined
}

/** A heading between the cells of a form. */
export const formHeading = (title: unknown) => html`<h3 class="h6 col-12 mt-3 mb-0">${title}</h3>`

// ---- parts of a book

/** A book's heading with the form that it replaces, and its buttons. */
export const bookHeading = (title: unknown, form?: unknown, buttons?: unknown) =>
  html`<div class="k-bar align-items-center">
    <h2 class="h6 m-0">${title}</h2>
    ${form ? html`<span class="text-secondary">${form}</span>` : nothing}
    <span class="k-push k-bar">${buttons}</span>
  </div>`

/** A button that adds, only for who may. */
export const addButton = (press: () => unknown, label: unknown) =>
  mayDo('create') ? button(label, press, { look: 'btn btn-primary', writes: true }) : nothing

/**
 * Prints by an operation of `TabLyTam` (`printButton('inTC', '🖨 In phiếu 4b')`), and beside it the same table as a
 * spreadsheet. `mini`: in a row. `args` go to the operation.
 */
export function printButton(
  name: string,
  label: unknown = '🖨 In',
  { mini = false, args = [] as unknown[], title = '' } = {},
) {
  const print = operation(name)
  if (!print) return nothing
  const look = mini ? 'btn btn-link lt-mini' : 'btn btn-outline-secondary'
  const press = () => operation(name)?.(...args)
  return html`${busyButton(label, press, { look, busy: '…', title: title || undefined })}${busyButton(
    mini ? 'Excel' : '⬇ Excel',
    () => {
      TabLyTam._cheDoExcel?.()
      return press()
    },
    { look, busy: '…', title: 'Tải về Excel (đúng cột mẫu)' },
  )}`
}

/** "Sửa" and "Xoá" of a row: they call `moXe(id)` and `xoaXe(id)` for the kind `Xe`. */
export function rowButtons(kind: string, id: string) {
  const row = findRow(kind.toLowerCase() as keyof BookRows, id)
  return html`<span class="text-nowrap" data-write
    >${mayDo('edit') ? button('Sửa', () => operation(`mo${kind}`)?.(id), { look: 'btn btn-link lt-mini' }) : nothing}${
      mayRemove(row) ? button('Xoá', () => operation(`xoa${kind}`)?.(id), { look: 'btn btn-link lt-mini' }) : nothing
    }</span
  >`
}

/** In place of rows. While the day is not known yet, it says so. */
export const noRows = (text: unknown, waiting: unknown = 'Đang tải…') =>
  isDayUnread()
    ? nothing
    : TabLyTam._docOk || daySync.problem
      ? empty(text as string)
      : html`<p class="text-secondary" role="status">${waiting}</p>`

/** A number cell of a table, marked by its limit: `passes` null leaves it as it is. A phone names it by its label. */
export const judgedCell = (text: unknown, passes: boolean | null, label: string) =>
  passes === null
    ? html`<td class=${text ? 'k-num' : 'k-num k-off'} data-label=${label}>${text}</td>`
    : html`<td class=${passes ? 'k-num text-success' : 'k-num text-danger fw-semibold'} data-label=${label}>
        ${text}${passes ? '' : ' ✕'}
      </td>`

export { showExact }

addToWorkbook({ dongModal, _gio: tidyTime, _nutDong: rowButtons, _o: formCell })

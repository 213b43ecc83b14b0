// Sheets that a shift fills in cell by cell: keys that move between the cells, and cells that keep what is typed until it
// is saved. Typing changes its own cell only; the sheet is not drawn again.
//
//   const sheet = entrySheet({ typed: () => redrawSaveBar() })
//   html`<table class="k-sheet" @keydown=${sheetKeys}> … ${sheet.cell(record.id, 'drc', record.drc, { kind: 'number' })}`
//   const sent = sheet.changes()   // then save them
//   sheet.saved(sent)              // what somebody typed on meanwhile stays
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { completeSeconds, completeTime, isDay, maskSeconds, maskTime, showDay } from '#utils/dates'
import { type Data, dataset } from './dataset'
import { readTyped, typedNumber, type NumberForm } from './number-field'
import { redraw } from './screens'
import { shapeTime } from './time-cell'

// ---- keys

type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement
type Way = 'up' | 'down' | 'left' | 'right'

const editable = (cell: Element) =>
  [...cell.querySelectorAll<Field>('input:not([type=hidden]), select, textarea')].filter(
    (field) => !field.disabled && !(field as HTMLInputElement).readOnly,
  )
const isHidden = (row: HTMLElement) => row.hidden || row.style.display === 'none' || row.classList.contains('d-none')

/** Rows of the table's body in the order of the page; a table inside a cell has its own. */
function rowBeside(row: Element, step: 1 | -1) {
  const rows = [...(row.closest('table')?.querySelectorAll<HTMLTableRowElement>('tr') ?? [])]
  const open = rows.filter((one) => one === row || !isHidden(one))
  return open[open.indexOf(row as HTMLTableRowElement) + step]
}

/** The next field that can be filled: up and down in the same column, left and right also into the neighbouring row. */
function fieldBeside(field: Element, way: Way): Field | undefined {
  const cell = field.closest('td, th') as HTMLTableCellElement | null
  let row = field.closest('tr')
  if (!cell || !row) return undefined
  const step = way === 'down' || way === 'right' ? 1 : -1
  if (way === 'left' || way === 'right') {
    for (; row; row = rowBeside(row, step) ?? null) {
      // What is seldom changed has tabindex -1: a press of the mouse still leads there.
      const fields = editable(row).filter((one) => one === field || one.getAttribute('tabindex') !== '-1')
      const from = fields.indexOf(field as Field)
      const next = row.contains(field) ? fields[from + step] : fields.at(step > 0 ? 0 : -1)
      if (next && (from >= 0 || !row.contains(field))) return next
    }
    return undefined
  }
  const place = editable(cell).indexOf(field as Field)
  const column = cell.dataset.col
  while ((row = rowBeside(row, step) ?? null)) {
    // Rows with merged cells name their columns: <td data-col="drc">.
    const beside = column ? row.querySelector(`[data-col="${CSS.escape(column)}"]`) : row.cells[cell.cellIndex]
    const fields = beside ? editable(beside) : []
    if (fields.length) return fields[Math.max(0, place)] ?? fields[0]
  }
  return undefined
}

export function goTo(field: Field) {
  field.focus()
  if (!(field instanceof HTMLSelectElement)) field.select()
}

/**
 * Enter goes down (with Shift up), Tab to the right, the arrows between the cells; left and right only from the end of a
 * text. A select keeps up and down, a date its arrows. From the last cell Tab goes on to what follows the sheet.
 */
export function sheetKeys(event: KeyboardEvent) {
  const field = event.target as Field
  if (event.isComposing || event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return
  if (!field.matches?.('input, select, textarea')) return
  const way = wayOf(event, field)
  // In a table of one row Enter goes on in the row: nothing stands below.
  const only = event.key === 'Enter' && !fieldBeside(field, 'down') && !fieldBeside(field, 'up')
  const next = way && fieldBeside(field, only ? (way === 'up' ? 'left' : 'right') : way)
  // Enter never sends the form around the sheet.
  if (next || (event.key === 'Enter' && way)) event.preventDefault()
  if (next) goTo(next)
  else if (event.key === 'Enter' && way) {
    field.blur() // in the last row, too, the sheet takes the value
    goTo(field)
  }
}

function wayOf({ key, shiftKey }: KeyboardEvent, field: Field): Way | undefined {
  const several = field instanceof HTMLTextAreaElement
  const own = field instanceof HTMLSelectElement || /^(date|month|time|week|range|radio)$/.test(field.type)
  if (key === 'Enter') return several ? undefined : shiftKey ? 'up' : 'down'
  if (key === 'Tab') return shiftKey ? 'left' : 'right'
  if (shiftKey || own) return undefined
  if (key === 'ArrowUp' || key === 'ArrowDown') return several ? undefined : key === 'ArrowUp' ? 'up' : 'down'
  const text = field as HTMLInputElement
  const all = text.selectionStart === 0 && text.selectionEnd === text.value.length
  if (key === 'ArrowLeft' && (all || text.selectionEnd === 0 || text.selectionEnd === null)) return 'left'
  if (key === 'ArrowRight' && (all || text.selectionStart === text.value.length || text.selectionStart === null))
    return 'right'
  return undefined
}

/**
 * For tables whose fields carry ids: Enter and the arrows go to the first field of the next row whose id begins with
 * `prefix`. Rows that are hidden or have none are passed over.
 */
export const rowKeys = (prefix: string) => (event: KeyboardEvent, field: HTMLElement) => {
  const step = { Enter: 1, ArrowDown: 1, ArrowUp: -1 }[event.key] as 1 | -1 | undefined
  if (!step) return
  event.preventDefault()
  let row: Element | undefined = field.closest('tr') ?? undefined
  while (row && (row = rowBeside(row, step))) {
    const next = row.querySelector<HTMLInputElement>(`input[id^="${CSS.escape(prefix)}"]`)
    if (next) return goTo(next)
  }
}

// ---- cells

interface CellForm extends NumberForm {
  /** `clock`: a time with its seconds. */
  kind?: 'text' | 'number' | 'time' | 'clock' | 'date'
}
export interface CellOptions extends CellForm {
  /** What the cell is, for people who hear the page: "Độ ẩm, thùng 01". */
  label: string
  /** Within its limits, above, below, or far outside; other than usual. The reason goes in `hint`. */
  mark?: 'ok' | 'high' | 'low' | 'bad' | 'other'
  hint?: string
  readonly?: boolean
  /** Of the field, where other modules look for it. */
  id?: string
  data?: Data
  /** Shown under the field. */
  below?: unknown
}

const clocks = {
  time: { mask: maskTime, complete: completeTime, length: 5, empty: '--:--' },
  clock: { mask: maskSeconds, complete: completeSeconds, length: 8, empty: '--:--:--' },
}
const clockOf = (kind: CellForm['kind']) => (kind === 'time' || kind === 'clock' ? clocks[kind] : undefined)

/** The changed cells by row; a number is null where the cell was emptied. */
export type Changes = Map<string, Record<string, string | number | null>>

export interface SheetOptions {
  /** Runs while somebody types; for sums or marks that must follow at once. `redraw()` is allowed. */
  typed?: (row: string, column: string) => void
  /** Shapes times while they are typed, where that is done in another way than everywhere. */
  timeMask?: (typed: string) => string
}

interface Typed extends CellOptions {
  text: string
}

export function entrySheet({ typed, timeMask }: SheetOptions = {}) {
  const edits = new Map<string, Map<string, Typed>>()

  const shownText = (value: unknown, options: CellOptions) =>
    options.kind === 'number' ? typedNumber(value, options) : String(value ?? '')
  const valueOf = ({ text, kind, ...form }: Typed) => (kind === 'number' ? readTyped(text, form) : text.trim())
  const isWrong = (edit: Typed) =>
    !!edit.text.trim() &&
    ((edit.kind === 'number' && valueOf(edit) === null) ||
      (!!clockOf(edit.kind) && !clockOf(edit.kind)!.complete(edit.text)) ||
      (edit.kind === 'date' && !isDay(edit.text)))

  function keep(row: string, column: string, edit: Typed, stored: string) {
    const cells = edits.get(row) ?? new Map<string, Typed>()
    if (edit.text === stored) cells.delete(column)
    else cells.set(column, edit)
    if (cells.size) edits.set(row, cells)
    else edits.delete(row)
  }

  return {
    /** A table cell with its field, for the record with the id `row`. */
    cell(row: string, column: string, value: unknown, options: CellOptions) {
      const { kind = 'text', label, mark, hint, readonly, id, data, below } = options
      const clock = clockOf(kind)
      const stored = shownText(value, options)
      const edit = edits.get(row)?.get(column)
      const type = ({ target }: Event) => {
        const input = target as HTMLInputElement
        if (clock) shapeTime(input, kind === 'time' && timeMask ? timeMask : clock.mask)
        keep(row, column, { ...options, text: input.value }, stored)
        input.closest('td')!.classList.toggle('k-new', !!edits.get(row)?.has(column))
        typed?.(row, column)
      }
      const leave = ({ target }: Event) => {
        const now = edits.get(row)?.get(column)
        if (now && !isWrong(now)) {
          const text = clock
            ? clock.complete(now.text)
            : kind === 'number'
              ? typedNumber(valueOf(now), options)
              : now.text
          ;(target as HTMLInputElement).value = text
          keep(row, column, { ...now, text }, stored)
          typed?.(row, column)
        }
        redraw()
      }
      const wrong = !!edit && isWrong(edit)
      const look = clock ? 'k-time' : kind === 'text' ? 'k-text' : ''
      const text = edit?.text ?? stored
      const field = html`<input
        id=${id ?? nothing}
        class=${look}
        type=${kind === 'date' ? 'date' : 'text'}
        inputmode=${kind === 'number' ? 'decimal' : clock ? 'numeric' : nothing}
        maxlength=${clock?.length ?? nothing}
        placeholder=${clock && !readonly ? clock.empty : nothing}
        autocomplete="off"
        aria-label=${label}
        aria-invalid=${wrong ? 'true' : nothing}
        ?readonly=${readonly}
        .value=${live(text)}
        @input=${type}
        @change=${leave}
        ${dataset(data)}
      />`
      return html`<td
        class=${edit ? 'k-in k-new' : 'k-in'}
        data-col=${column}
        data-mark=${(wrong ? 'bad' : mark) ?? nothing}
        title=${(wrong ? (clock ? 'Không đọc được giờ này' : 'Không đọc được số này') : hint) ?? nothing}
      >
        ${kind === 'date' ? html`<span class="k-date" data-show=${showDay(text)}>${field}</span>` : field}${below}
      </td>`
    },

    /** Types for somebody what a button has reckoned; a cell that cannot be changed is the caller's question. */
    put(row: string, column: string, value: string | number | null, stored: unknown, form: CellForm = {}) {
      const options = { ...form, label: '' }
      keep(row, column, { ...options, text: shownText(value, options) }, shownText(stored, options))
    },

    /** What a cell holds now, typed or stored: for sums and limits that follow the typing. */
    value(row: string, column: string, stored: unknown) {
      const edit = edits.get(row)?.get(column)
      return edit ? valueOf(edit) : stored
    },

    /** What is to be saved; cells that cannot be read are not in it (see `wrong`). */
    changes(): Changes {
      const all: Changes = new Map()
      for (const [row, cells] of edits) {
        const good = [...cells].filter(([, edit]) => !isWrong(edit))
        if (good.length) all.set(row, Object.fromEntries(good.map(([column, edit]) => [column, valueOf(edit)])))
      }
      return all
    },

    /** After the save: these cells follow the store again, unless somebody typed on meanwhile. */
    saved(sent: Changes) {
      for (const [row, cells] of sent)
        for (const [column, value] of Object.entries(cells)) {
          const edit = edits.get(row)?.get(column)
          if (edit && valueOf(edit) === value) keep(row, column, edit, edit.text)
        }
      redraw()
    },

    /** Takes back all that is not saved. */
    drop: () => {
      edits.clear()
      redraw()
    },
    /** The same for a row that is no longer there. */
    dropRow: (row: string) => {
      edits.delete(row)
      redraw()
    },

    /** Cells that are not saved yet. */
    get count() {
      return [...edits.values()].reduce((total, cells) => total + cells.size, 0)
    },
    /** Those among them that are no number or no time. */
    get wrong() {
      return [...edits.values()].flatMap((cells) => [...cells.values()]).filter(isWrong).length
    },
  }
}

// ---- locks

/** Locks all fields of a row, or opens them again. */
export function lockRow(row: Element | null, lock: boolean) {
  for (const field of row?.querySelectorAll<Field>('input, select') ?? []) {
    field.disabled = lock
    if (field instanceof HTMLInputElement) field.readOnly = lock
  }
}

// Sheets that a shift fills in cell by cell: keys that move between the cells, and cells that keep what is typed until it
// is saved. Typing changes its own cell only; the sheet is not drawn again.
//
//   const sheet = entrySheet({ typed: () => redrawSaveBar() })
//   html`<table class="k-sheet" @keydown=${sheetKeys}> … ${sheet.cell(record.id, 'drc', record.drc, { kind: 'number' })}`
//   const sent = sheet.changes()   // then save them
//   sheet.saved(sent)              // what somebody typed on meanwhile stays
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { ref } from 'lit-html/directives/ref.js'
import { completeSeconds, completeTime, isDay, maskSeconds, maskTime } from '#utils/dates'
import { type DataAttributes, dataset } from '#components/fields/dataset'
import { calendarButton, readsDays } from '#components/fields/date-text'
import { markField, type Objection, textShownIn } from '#components/fields/field-marks'
import { objectionTo, readTyped, slipFrom, typedNumber, type NumberForm } from '#components/fields/number-field'
import { redraw } from '#components/screens'
import type { EntryField } from '#components/fields/sheet-keys'
import { shapeTime, timeSlip } from '#components/fields/time-cell'

export { enterField, rowKeys, sheetKeys } from '#components/fields/sheet-keys'
import { notify } from '#utils/notify'
import { askBeforeLeaving } from '#utils/page/leaving'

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
  data?: DataAttributes
  /** Shown under the field. */
  below?: unknown
  /** The value follows from other cells, and changes with them: nobody else has entered it. */
  reckoned?: boolean
}

const clocks = {
  time: { mask: maskTime, complete: completeTime, length: 5, empty: '--:--' },
  clock: { mask: maskSeconds, complete: completeSeconds, length: 8, empty: '--:--:--' },
}
const clockOf = (kind: CellForm['kind']) => (kind === 'time' || kind === 'clock' ? clocks[kind] : undefined)

/** The changed cells by row; a number is null where the cell was emptied. */
export type CellChanges = Map<string, Record<string, string | number | null>>

export interface SheetOptions {
  /** Runs while somebody types; for sums or marks that must follow at once. `redraw()` is allowed. */
  typed?: (row: string, column: string) => void
  /** Shapes times while they are typed, where that is done in another way than everywhere. */
  timeMask?: (typed: string) => string
  /** Runs behind every change of what is typed and not saved. */
  changed?: () => void
}

/** Typed cells as plain values, for a copy that outlives the page. */
export type TypedCells = [row: string, cells: [column: string, edit: Record<string, unknown>][]][]
const plain = (edit: object) =>
  Object.fromEntries(
    Object.entries(edit).filter(([, value]) => !['object', 'function', 'symbol'].includes(typeof value)),
  )

interface Typed extends CellOptions {
  text: string
  /** What the store had when somebody began to type here, and when the cell was last drawn. */
  seen?: string
  stored?: string
}

export function entrySheet({ typed, timeMask, changed }: SheetOptions = {}) {
  const edits = new Map<string, Map<string, Typed>>()
  askBeforeLeaving(() => edits.size > 0)

  const shownText = (value: unknown, options: CellOptions) =>
    options.kind === 'number' ? typedNumber(value, options) : String(value ?? '')
  const valueOf = ({ text, kind, ...form }: Typed) => (kind === 'number' ? readTyped(text, form) : text.trim())
  /** What speaks against what was typed, unless it is only unlikely. */
  function objection(edit: Typed): Objection | undefined {
    if (!edit.text.trim()) return undefined
    const clock = clockOf(edit.kind)
    if (clock && !clock.complete(edit.text)) return { text: 'Không đọc được giờ này' }
    if (edit.kind === 'date' && !isDay(edit.text)) return { text: 'Không đọc được ngày này' }
    if (edit.kind !== 'number') return undefined
    const value = valueOf(edit)
    return typeof value === 'number' ? objectionTo(value, edit, edit.label) : { text: 'Không đọc được số này' }
  }
  function isWrong(edit: Typed) {
    const found = objection(edit)
    return !!found && !found.unlikely
  }

  function keep(row: string, column: string, edit: Typed, stored: string) {
    const cells = edits.get(row) ?? new Map<string, Typed>()
    if (edit.text === stored) cells.delete(column)
    else cells.set(column, { ...edit, seen: cells.get(column)?.seen ?? stored })
    if (cells.size) edits.set(row, cells)
    else edits.delete(row)
    changed?.()
  }

  return {
    /** A table cell with its field, for the record with the id `row`. */
    cell(row: string, column: string, value: unknown, options: CellOptions) {
      const { kind = 'text', label, mark, hint, readonly, id, data, below } = options
      const clock = clockOf(kind)
      const stored = shownText(value, options)
      const edit = edits.get(row)?.get(column)
      if (edit) edit.stored = options.reckoned ? edit.seen : stored
      const type = ({ target }: Event) => {
        const input = target as HTMLInputElement
        if (clock) shapeTime(input, kind === 'time' && timeMask ? timeMask : clock.mask)
        keep(row, column, { ...options, text: input.value || textShownIn(input) }, stored)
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
          const input = target as HTMLInputElement
          input.value = text
          // The button that saves asks about what is unlikely.
          const slip = () =>
            clock ? timeSlip(input) : kind === 'number' ? slipFrom(stored, text, options, label) : undefined
          markField(input, objection({ ...now, text }) ?? slip())
          keep(row, column, { ...now, text }, stored)
          typed?.(row, column)
        }
        redraw()
      }
      const wrong = !!edit && isWrong(edit)
      const look = clock ? 'k-time' : kind === 'text' ? 'k-text' : ''
      const text = edit?.text ?? stored
      const field = html`<input
        ${kind === 'date' ? ref(readsDays) : nothing}
        id=${id ?? nothing}
        class=${look}
        inputmode=${kind === 'number' ? 'decimal' : clock ? 'numeric' : nothing}
        maxlength=${clock?.length ?? nothing}
        placeholder=${clock && !readonly ? clock.empty : nothing}
        autocomplete="off"
        aria-label=${label}
        aria-invalid=${wrong ? 'true' : nothing}
        ?readonly=${readonly}
        @click=${readonly && hint ? () => notify(hint, 'info') : nothing}
        .value=${live(text)}
        @input=${type}
        @change=${leave}
        ${dataset(data)}
      />`
      return html`<td
        class=${edit ? 'k-in k-new' : 'k-in'}
        data-col=${column}
        data-mark=${(wrong ? 'bad' : mark) ?? nothing}
        title=${(wrong ? objection(edit)?.text : hint) ?? nothing}
      >
        ${kind === 'date' ? html`<span class="k-date">${field}${calendarButton()}</span>` : field}${below}
      </td>`
    },

    /** Types for somebody what a button has reckoned; a cell that cannot be changed is the caller's question. */
    put(
      row: string,
      column: string,
      value: string | number | null,
      stored: unknown,
      form: CellForm & { label?: string } = {},
    ) {
      const options = { label: '', ...form }
      keep(row, column, { ...options, text: shownText(value, options) }, shownText(stored, options))
    },

    /**
     * What a cell holds now, typed or stored: for sums and limits that follow the typing. What is no number, or cannot
     * be one, changes nothing: the save leaves it out, too.
     */
    value(row: string, column: string, stored: unknown) {
      const edit = edits.get(row)?.get(column)
      return !edit || (edit.kind === 'number' && isWrong(edit)) ? stored : valueOf(edit)
    },

    /** What is to be saved; cells that cannot be read are not in it (see `wrong`). */
    changes(): CellChanges {
      const all: CellChanges = new Map()
      for (const [row, cells] of edits) {
        const good = [...cells].filter(([, edit]) => !isWrong(edit))
        if (good.length) all.set(row, Object.fromEntries(good.map(([column, edit]) => [column, valueOf(edit)])))
      }
      return all
    },

    /** After the save: these cells follow the store again, unless somebody typed on meanwhile. */
    saved(sent: CellChanges) {
      for (const [row, cells] of sent)
        for (const [column, value] of Object.entries(cells)) {
          const edit = edits.get(row)?.get(column)
          if (edit && valueOf(edit) === value) keep(row, column, edit, edit.text)
          else if (edit) edit.seen = shownText(value, edit)
        }
      redraw()
    },

    /**
     * Where somebody else has stored something else since it was typed; `open`: rows that are not saved now. Days follow from
     * the times beside them.
     */
    enteredByBoth: (open?: Pick<ReadonlySet<string>, 'has'>) =>
      [...edits].flatMap(([row, cells]) =>
        [...cells.values()].filter(
          (edit) =>
            !open?.has(row) &&
            edit.kind !== 'date' &&
            !isWrong(edit) &&
            ![undefined, edit.text, edit.seen].includes(edit.stored) &&
            edit.seen !== undefined,
        ),
      ),

    /** Takes back all that is not saved. */
    drop: () => {
      edits.clear()
      changed?.()
      redraw()
    },
    /** The same for a row that is no longer there. */
    dropRow: (row: string) => {
      edits.delete(row)
      changed?.()
      redraw()
    },

    /** For a copy of what is typed, and back from it. */
    cells: (): TypedCells =>
      [...edits].map(([row, cells]) => [row, [...cells].map(([column, edit]) => [column, plain(edit)])]),
    /** What was typed since stays. */
    takeBack(copy: TypedCells) {
      for (const [row, cells] of copy)
        edits.set(row, new Map([...(cells as [string, unknown][] as [string, Typed][]), ...(edits.get(row) ?? [])]))
    },
    /** The cells of a copy follow the store again, unless somebody typed on. */
    giveUp(copy: TypedCells) {
      for (const [row, cells] of copy)
        for (const [column, { text }] of cells) {
          const edit = edits.get(row)?.get(column)
          if (edit && edit.text === text) keep(row, column, edit, edit.text)
        }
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
  for (const field of row?.querySelectorAll<EntryField>('input, select') ?? []) {
    field.disabled = lock
    if (field instanceof HTMLInputElement) field.readOnly = lock
  }
}

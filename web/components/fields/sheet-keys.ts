// Keys and pasted cells in tables that are filled in by keyboard: Enter goes down, after the last row to the next table,
// and after that to the button that saves.
import { copiedCells } from '#utils/page/clipboard'
import { completeTime } from '#utils/dates'
import { notify } from '#utils/notify'
import { pastedAmounts, readNumber } from '#utils/numbers'
import { isSaveButton } from '#components/busy-button'
import { drawNow } from '#components/screens'

export type EntryField = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement
type Way = 'up' | 'down' | 'left' | 'right'

const editable = (cell: Element) =>
  [...cell.querySelectorAll<EntryField>('input:not([type=hidden]), select, textarea')].filter(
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
function fieldBeside(field: Element, way: Way): EntryField | undefined {
  const cell = field.closest('td, th') as HTMLTableCellElement | null
  let row = field.closest('tr')
  if (!cell || !row) return undefined
  const step = way === 'down' || way === 'right' ? 1 : -1
  if (way === 'left' || way === 'right') {
    for (; row; row = rowBeside(row, step) ?? null) {
      // What is seldom changed has tabindex -1: a press of the mouse still leads there.
      const fields = editable(row).filter((one) => one === field || one.getAttribute('tabindex') !== '-1')
      const from = fields.indexOf(field as EntryField)
      const next = row.contains(field) ? fields[from + step] : fields.at(step > 0 ? 0 : -1)
      if (next && (from >= 0 || !row.contains(field))) return next
    }
    return undefined
  }
  const place = editable(cell).indexOf(field as EntryField)
  const column = cell.dataset.col
  while ((row = rowBeside(row, step) ?? null)) {
    // Rows with merged cells name their columns: <td data-col="drc">.
    const beside = column ? row.querySelector(`[data-col="${CSS.escape(column)}"]`) : row.cells[cell.cellIndex]
    const fields = beside ? editable(beside) : []
    if (fields.length) return fields[Math.max(0, place)] ?? fields[0]
  }
  return undefined
}

export function enterField(field: EntryField) {
  field.focus()
  if (!(field instanceof HTMLSelectElement)) field.select()
}

/**
 * Enter goes down (with Shift up), Tab to the right, the arrows between the cells; left and right only from the end of a
 * text. A select keeps up and down. From the last cell Tab goes on to what follows the sheet.
 */
export function sheetKeys(event: KeyboardEvent) {
  const field = event.target as EntryField
  if (event.isComposing || event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey) return
  if (!field.matches?.('input, select, textarea')) return
  const way = wayOf(event, field)
  // In a table of one row Enter goes on in the row, unless the table has a row to add.
  const only = event.key === 'Enter' && !fieldBeside(field, 'down') && !fieldBeside(field, 'up')
  if (only && way === 'down' && fieldBeside(field, 'right')) {
    leave(field)
    if (isTaken(field)) return event.preventDefault()
  }
  const next = way && fieldBeside(field, only ? (way === 'up' ? 'left' : 'right') : way)
  // Enter never sends the form around the sheet.
  if (next || (event.key === 'Enter' && way)) event.preventDefault()
  if (next) enterField(next)
  else if (event.key === 'Enter' && way) end(field, way)
}

/** In the last row, too, the sheet takes the value. */
function leave(field: EntryField) {
  field.blur()
  enterField(field)
}
const isTaken = (field: EntryField) =>
  !field.dispatchEvent(new CustomEvent('sheetend', { bubbles: true, cancelable: true }))

/** The last row is full. Who has a row to add says `preventDefault()` to `sheetend`. */
function end(field: EntryField, way: Way) {
  leave(field)
  if (way === 'up' || isTaken(field)) return
  drawNow() // the button may have waited for this value
  for (const next of after(field)) {
    if (next instanceof HTMLButtonElement) return next.focus() // a disabled one takes none: there is nothing to save
    enterField(next)
    if (document.activeElement === next) return // else it lies in a part that is folded
  }
}

const SAVE = '.btn-primary'
/** The tables behind that can be filled, up to the first button that saves. */
function* after(field: EntryField): Generator<EntryField | HTMLButtonElement> {
  const around = field.closest('.modal, main') ?? document.body
  const own = field.closest('table')
  const behind = [...around.querySelectorAll<HTMLElement>(`table, button${SAVE}`)].filter(
    (one) =>
      one.compareDocumentPosition(field) === Node.DOCUMENT_POSITION_PRECEDING &&
      !own?.contains(one) &&
      !one.closest('[hidden], .d-none') &&
      (one.tagName === 'TABLE' || isSaveButton(one)),
  )
  for (const one of behind) {
    if (one instanceof HTMLButtonElement) return yield one
    const first = [...one.querySelectorAll('tr')]
      .filter((row) => !isHidden(row))
      .flatMap(editable)
      .find((next) => !/^(checkbox|radio|search|file)$/.test(next.type) && next.getAttribute('tabindex') !== '-1')
    if (first) yield first
  }
  const save = around.querySelector<HTMLButtonElement>(`.k-save ${SAVE}, .modal-footer ${SAVE}`)
  if (save) yield save
}

function wayOf({ key, shiftKey }: KeyboardEvent, field: EntryField): Way | undefined {
  const several = field instanceof HTMLTextAreaElement
  const own = field instanceof HTMLSelectElement || /^(time|range|radio)$/.test(field.type)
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
    if (next) return enterField(next)
  }
}

// ---- cells from a spreadsheet

/** "10⇥11⏎12⇥13" as rows of cells; nothing for the text of a single one. */
export function pastedCells(text: string) {
  const rows = copiedCells(text)
  return rows.length > 1 || rows[0]!.length > 1 ? rows : undefined
}

/** Fields with a form of their own would be emptied by "7:05". */
const forms: Record<string, (text: string) => string> = {
  time: completeTime,
  number: (text) => String(readNumber(text) ?? ''),
}

/** False, and the field keeps what it has, when it cannot hold the text. */
function write(field: HTMLInputElement, text: string) {
  const before = field.value
  field.value = forms[field.type]?.(text) ?? text
  if (text && !field.value) {
    field.value = before
    return false
  }
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }))
  return true
}

/** Fills the cells below and to the right. Rows without a field there (headings, sums) are passed over. */
export function pasteCells(event: ClipboardEvent) {
  const field = event.target as EntryField
  const cell = field.closest?.<HTMLTableCellElement>('td, th')
  const text = event.clipboardData?.getData('text') ?? ''
  const cells = pastedCells(text)
  if (event.defaultPrevented || !cells || !cell || field instanceof HTMLTextAreaElement) return
  // Lines of an address, pasted into a field for texts, are no cells.
  const isTable = text.includes('\t') || /<td\b/i.test(event.clipboardData!.getData('text/html'))
  if (!isTable && !/decimal|numeric/.test(field.getAttribute('inputmode') ?? '')) return
  event.preventDefault()
  let row: HTMLTableRowElement | undefined = cell.parentElement as HTMLTableRowElement
  let filled = 0
  const place = cell.cellIndex
  const amounts = cells[0]!.map((_, at) => pastedAmounts(cells.map((texts) => texts[at] ?? '')))
  const inputsAt = (at: number) => [...(row?.cells[at]?.querySelectorAll<HTMLInputElement>('input') ?? [])]
  for (const [line, texts] of cells.entries()) {
    while (row && !inputsAt(place).length) row = rowBeside(row, 1)
    if (!row) break
    texts.forEach((text, at) => {
      const next = inputsAt(place + at).find(
        (one) => !one.disabled && !one.readOnly && !/^(checkbox|radio|file)$/.test(one.type),
      )
      if (next && write(next, (next.inputMode === 'decimal' && amounts[at]?.[line]) || text)) filled += 1
    })
    row = rowBeside(row, 1)
  }
  const left = cells.flat().length - filled
  notify(
    `Đã dán ${filled} ô${left ? ` · ${left} ô không có chỗ hoặc không hợp nên bỏ qua` : ''}`,
    left ? 'warning' : 'info',
  )
}

// Fills in the workbook of an annex on the page, and keeps it as a record; the annex stays as it is.
import type { Cell, Workbook } from 'exceljs'
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { live } from 'lit-html/directives/live.js'
import { choices } from '#components/choices'
import { type Dialog, showAlert } from '#components/dialog'
import { openFieldForm } from '#components/forms/field-form'
import { whenSent } from '#utils/network'
import { reasonOf } from '#utils/reason'
import { tabBar } from '#components/page/frame'
import { drawNow, empty, redraw, skeleton } from '#components/screens'
import { showToast } from '#components/toast'
import { uploadProgress } from '#iso/documents/files'
import { getDocAttachments } from '#iso/names'
import { allRecords, docOf, loaded } from '#iso/page'
import { periodChoice } from '#iso/records/core/cycles'
import { doubtOf, proposeFromRecords, storeRecord, toldOfCode } from '#iso/records/create/store-record'
import { fetchStored } from '#iso/viewers/stored-file'
import { shownCell } from '#utils/papers/cell-format'
import { newWorkbook, workbookBytes } from '#utils/papers/excel'
import { publish } from '#utils/modules'
import { isFixed, typeInto } from './core'
import { extensionOf } from '#utils/text'
import { recalculate } from './recalculate'

export interface SheetContext {
  fileUrl?: string | null
  filePath?: string | null
  fileName?: string
  docId: string
  attachmentId?: string
  /** Takes the workbook itself, in place of a new record. */
  autoSaveCallback?: (file: File) => unknown
}

/**
 * What the form keeps as a draft. A key in `cells` is the sheet's index and the cell's address, so
 * `0!B3` is B3 on the first sheet.
 */
interface Kept {
  code: string
  title: string
  period: string
  isConfidential: boolean
  /** What was typed, by sheet and cell. */
  cells: Record<string, string>
}

const XLSX = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
const OLDER =
  '⚠️ File ".xls" (Excel 97-2003) không hỗ trợ chỉnh sửa online.\n\nVui lòng:\n1. Tải file về\n2. Mở bằng Excel desktop\n3. Lưu lại dưới định dạng .xlsx (File → Save As → Excel Workbook)\n4. Upload lại file .xlsx vào hệ thống'
/** Rows drawn at a time, and the most columns. */
const ROWS_PER_STEP = 100
const MAX_COLUMNS = 40

/**
 * The dialog opens first and shows a skeleton; the workbook is fetched at the end of the function
 * and the page redrawn. Until `book` is set the body reaches neither `about` nor `grid`, which
 * matters because `about` is a const declared after the dialog. A failed load is shown in the
 * dialog and does not reject the promise.
 */
export async function openSheetEditor(context: SheetContext) {
  const { fileUrl: url, filePath: path, fileName: name, docId, attachmentId, autoSaveCallback } = context
  if (!url || !name) return showToast('Thiếu thông tin file', 'error')
  if (extensionOf(name) === 'xls') return showAlert(OLDER)
  if (extensionOf(name) !== 'xlsx') return showToast('Chỉ hỗ trợ file .xlsx/.xls', 'warning')
  const parent = docOf(docId)
  const annex = getDocAttachments(parent).find(({ id }) => id === attachmentId)
  const periods = periodChoice(annex, allRecords)
  const record = {
    docId,
    annex,
    code: '',
    title: annex?.name ?? name,
    period: '',
    isConfidential: false,
  }
  // Not awaited, so the dialog opens at once and the proposal lands in `record` later. With a
  // callback no record is made and no code is needed.
  if (!autoSaveCallback) void proposeFromRecords(record)
  let book: Workbook | undefined
  let problem = ''
  /** A doubt that the person has read. */
  let told = doubtOf(docId)
  // Counts from 0, as an index into `worksheets`; `first`, the top row drawn, counts from 1 like
  // the rows of the sheet.
  let sheet = 0
  let first = 1
  // The cell that has the input. `enter` alone sets it, and not to a fixed cell.
  let at: Cell | undefined
  /** Phones drop the page before the workbook is saved. */
  let cells: Kept['cells'] = {}
  // Takes the sheet now shown, so a cell has to be left before `sheet` changes, or its text would
  // be kept under another sheet.
  const placeOf = ({ address }: Cell) => `${sheet}!${address}`
  // Runs when a draft is restored and again when the workbook has loaded. Whichever comes second
  // finds both the book and the cells; without a book it does nothing. Places on a sheet that is
  // gone, or in a fixed cell, are passed over.
  const fill = () => {
    for (const [place, text] of Object.entries(book ? cells : {})) {
      const [nth, address] = place.split('!') as [string, string]
      const cell = book!.worksheets[Number(nth)]?.getCell(address)
      if (!cell || isFixed(cell)) continue
      typeInto(cell, text)
      // Each call works out what rests on this one cell, so every entry needs its own.
      recalculate(book!, cell)
    }
  }
  const typed = {
    name: `iso-sheet/${docId}/${attachmentId ?? ''}/${path ?? url}`, // cells of a revised workbook stand elsewhere
    // Adds the text still in the open input, which has not reached `cells` yet; being spread last,
    // it wins over an older entry for the same cell.
    read: (): Kept => {
      const { code, title, period, isConfidential } = record
      return { code, title, period, isConfidential, cells: { ...cells, ...inCell() } }
    },
    // Writes into the same `record`, since the fields and the save hold on to that object. Here
    // `about` is the rest of the draft, not the function further down.
    restore({ cells: kept, ...about }: Kept) {
      Object.assign(record, about)
      cells = kept
      fill()
    },
  }

  const dialog = openFieldForm(typed, {
    id: 'modalSheetEditor',
    title: `✏️ ${name}`,
    size: 'xl',
    // The problem comes first: if `fill` throws after loading, `book` is already set, yet the
    // message has to show.
    body: (one) =>
      problem
        ? empty(problem, nothing, '⚠️')
        : book
          ? [autoSaveCallback ? nothing : about(), grid(book, one)]
          : skeleton(`Đang tải ${name}…`),
    save: {
      label: 'Lưu',
      disabled: () => !book,
      // A getter, so that the progress is read afresh each time the label is asked for.
      get busy() {
        return `Đang lưu… ${uploadProgress()}`
      },
      run: async () => {
        // Before the bytes are made, or the text in the open input would be missing from the file.
        leaveCell()
        const file = new File([await workbookBytes(book!)], name, { type: XLSX })
        if (autoSaveCallback) return autoSaveCallback(file)
        if (!parent) throw new Error('Tài liệu không tồn tại')
        // The code as the person saw it, kept because the proposal below may change it;
        // `toldOfCode` gets both.
        const shown = record.code.trim()
        if (!shown || loaded.has('records')) await proposeFromRecords(record) // it may be a colleague's by now
        // Comes after the proposal, which may have filled an empty code.
        if (!record.code.trim() || !record.title.trim()) throw new Error('Nhập đủ trường bắt buộc')
        // Looked up anew, as the document may have changed since `parent` was found.
        const now = getDocAttachments(docOf(docId)).find(({ id }) => id === attachmentId)
        // The second argument is true when the annex now has another file, say `b` where `a` was
        // opened, and also when the annex is gone. Without a path it is false.
        const doubt = doubtOf(docId, !!path && now?.filePath !== path)
        // A new doubt stops the save once and is remembered in the same step. Pressing save again
        // with the same doubt goes through; a different one stops it again.
        if (doubt && doubt !== told) throw new Error((told = doubt))
        const sent = await storeRecord({ doc: parent, file, ...record })
        const next = toldOfCode(shown, record)
        showToast(`Đã lưu hồ sơ${sent ? '' : ` — trên máy này, sẽ gửi ${whenSent()}`}${next}`, 'success')
      },
    },
  })

  // `live` compares with what is in the input, not with what was last drawn. Otherwise, after A
  // was drawn and B typed, setting A again would leave B standing.
  const field = (key: 'code' | 'title', label: string, look: string) =>
    html`<label class=${look}
      ><span class="form-label k-req">${label}</span
      ><input
        class="form-control"
        .value=${live(record[key])}
        @input=${({ target }: Event) => (record[key] = (target as HTMLInputElement).value)}
    /></label>`
  const about = () =>
    html`<p class="text-secondary mb-2">✏️ Đang chỉnh sửa — bấm "Lưu" để tạo hồ sơ</p>
      <div class="row g-2 mb-3 align-items-end">
        ${field('code', 'Mã hồ sơ', 'col-12 col-md-3')} ${field('title', 'Tên hồ sơ', 'col-12 col-md-4')}
        ${
          periods.choices.length
            ? html`<label class="col-7 col-md-3"
                ><span class="form-label">Kỳ</span
                ><select
                  class="form-select"
                  @change=${({ target }: Event) => (record.period = (target as HTMLSelectElement).value)}
                >
                  ${choices(periods.choices, record.period)}
                </select></label
              >`
            : nothing
        }
        <label class="col-5 col-md-2 form-check ps-5 mb-2"
          ><input
            class="form-check-input"
            type="checkbox"
            .checked=${live(record.isConfidential)}
            @change=${({ target }: Event) => (record.isConfidential = (target as HTMLInputElement).checked)}
          /><span class="form-check-label">🔒 Hồ sơ mật</span></label
        >
      </div>`

  // Gives nothing when the input still holds the text it was drawn with, so passing through a cell
  // neither rewrites it nor marks the dialog as changed. While `at` is unset, `dialog` is not
  // touched, so `read` may run before that const has its value.
  function inCell(): Kept['cells'] | undefined {
    const input = at && dialog.element.querySelector<HTMLInputElement>('[data-cell]')
    return at && input && input.value !== shownCell(at) ? { [placeOf(at)]: input.value } : undefined
  }
  /** What was typed goes into the workbook when the cell is left. */
  function leaveCell() {
    // Read first: `typeInto` may change what `shownCell` gives, and clearing `at` ends the
    // comparison. A second call in a row therefore does nothing.
    const entered = inCell()
    if (at && entered) {
      Object.assign(cells, entered)
      typeInto(at, Object.values(entered)[0]!)
      recalculate(book!, at)
      dialog.changed = true
    }
    at = undefined
  }
  // The old cell is left while its input is still on the page. A fixed cell closes the old input
  // and opens none.
  function enter(cell: Cell | undefined) {
    leaveCell()
    at = cell && !isFixed(cell) ? cell : undefined
    // Drawn at once, because the next line looks for the new input.
    drawNow()
    dialog.element.querySelector<HTMLInputElement>('[data-cell]')?.select()
  }

  function grid(shown: Workbook, one: Dialog) {
    const page = shown.worksheets[sheet]
    if (!page) return empty('Không đọc được file Excel')
    // One spare column, at least 6 and at most 40: 3 used columns give 6, 10 give 11, 60 give 40.
    const columns = Math.min(MAX_COLUMNS, Math.max(6, page.columnCount + 1))
    // Ten spare rows, at least 20: 5 used rows give 20, 195 give 205. With `first` at 201 that
    // leaves 5 rows to draw, 201 to 205.
    const last = Math.max(20, page.rowCount + 10)
    const rows = Array.from({ length: Math.min(ROWS_PER_STEP, last - first + 1) }, (_, i) => first + i)
    const keys = (event: KeyboardEvent) => {
      // Other keys find no step and stay with the input.
      const step = { Enter: [1, 0], ArrowDown: [1, 0], ArrowUp: [-1, 0], Tab: [0, event.shiftKey ? -1 : 1] }[event.key]
      if (!step || !at) return
      event.preventDefault()
      const [row, column] = [Number(at.row) + step[0]!, Number(at.col) + step[1]!]
      // Beyond the drawn rows and columns the cell stays open: Enter in row 100 of rows 1 to 100
      // does not turn the page.
      if (row >= first && row < first + rows.length && column >= 1 && column <= columns)
        enter(page.getCell(row, column))
    }
    const cellOf = (row: number, column: number) => {
      const enterThis = () => enter(page.getCell(row, column))
      const cell = page.findCell(row, column) // `getCell` would make one, and the sheet would grow with every drawing
      if (!cell) return html`<td @click=${enterThis}></td>`
      // Addresses are enough, as changing the sheet clears `at`. The value is bound without
      // `live`, so a redraw during typing leaves the typed text alone while the cell's own text is
      // unchanged.
      if (at && at.address === cell.address)
        return html`<td class="p-0">
          <input
            data-cell
            class="form-control form-control-sm rounded-0"
            aria-label=${cell.address}
            .value=${shownCell(cell)}
            @keydown=${keys}
          />
        </td>`
      return html`<td class=${isFixed(cell) ? 'table-light' : nothing} @click=${enterThis}>${shownCell(cell)}</td>`
    }
    // Leaves the cell first, since its row, and the input with it, goes from the page.
    const turn = (to: number) => () => {
      leaveCell()
      first = to
      redraw()
    }
    return html`${
        shown.worksheets.length > 1
          ? tabBar(
              shown.worksheets.map(({ name: label }, i) => ({ key: String(i), label })),
              String(sheet),
              (key) => {
                leaveCell()
                sheet = Number(key)
                first = 1
                redraw()
              },
            )
          : nothing
      }
      <div class="k-scroll border" style="max-height:55vh" aria-busy=${one.saving}>
        <table class="table table-bordered table-sm mb-0">
          <thead>
            <tr>
              <th></th>
              ${Array.from({ length: columns }, (_, i) => html`<th class="text-center" style="min-width:4.5rem">${page.getColumn(i + 1).letter}</th>`)}
            </tr>
          </thead>
          <tbody>
            ${rows.map(
              (row) =>
                html`<tr>
                  <th>${row}</th>
                  ${Array.from({ length: columns }, (_, i) => cellOf(row, i + 1))}
                </tr>`,
            )}
          </tbody>
        </table>
      </div>
      ${
        last > ROWS_PER_STEP
          ? html`<div class="k-bar mt-2">
              ${button('← Dòng trước', turn(first - ROWS_PER_STEP), { disabled: first === 1 })}
              ${button('Dòng sau →', turn(first + ROWS_PER_STEP), { disabled: first + ROWS_PER_STEP > last })}
            </div>`
          : nothing
      }`
  }

  try {
    const bytes = await (await fetchStored({ url, path })).arrayBuffer()
    const read = await newWorkbook()
    await read.xlsx.load(bytes)
    // Set after loading has finished, so no half-read workbook is drawn; `fill` then puts in a
    // draft restored earlier.
    book = read
    fill()
  } catch (error) {
    console.error('[sheet]', error)
    problem = `❌ Lỗi: ${reasonOf(error)}`
    showToast(`Lỗi tải file: ${reasonOf(error)}`, 'error')
  }
  redraw()
}

publish({ openSheetEditor })

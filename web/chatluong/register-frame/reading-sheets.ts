// Sheets that fill up with readings, on the screen: their list, an open one with its readings in the order of time, the
// entry of a new one, and its charts.
import { html, nothing } from 'lit-html'
import { button } from '#components/button'
import { chartImage, chartOn, type PaperSize } from '#components/pictures/chart'
import '#components/pictures/chart-fullscreen'
import { ask, type Dialog, openDialog } from '#components/dialog'

import { drawNow, redraw } from '#components/screens'
import { showToast } from '#components/toast'
import { doubledIn } from '#chatluong/frame/core/readings'
import { asStoredNow } from '#chatluong/frame/lists'
import { judgedOnce } from '#chatluong/next-steps/next-steps-shared'
import { showDay, today } from '#utils/dates'
import { QlclBuoc } from '#chatluong/next-steps/next-steps'
import { whenSent } from '#utils/network'
import { compareText, freeName } from '#utils/text'
import type { RecordBook, Stored } from './register-book'
import { type formDraft, type Field, registerFields } from './register-form'
import { type ListOwner, registerList } from './register-list'
import { openSheetView, type ReadingColumn, READINGS_ID } from './reading-view'
import { tellError, isRefused, mayWrite, type ReadingRules, type ReadingSheet, readingStore } from './register-readings'

/** A reading that is being typed. */
export interface ReadingEntry<Reading> {
  title: string
  form: ReturnType<typeof formDraft>
  fields: readonly Field[]
  /** What the typed values mean. */
  preview: () => unknown
  remarks: readonly Field[]
  /** As it is stored. */
  reading: () => Reading
}

export type Warning = readonly [look: 'warn' | 'bad', text: string]
const looks = { warn: 'k-st warn', bad: 'k-st bad' }

export interface ReadingSheetOptions<Reading, Sheet extends ReadingSheet<Reading>, Judged> extends ReadingRules<
  Reading,
  Sheet
> {
  book: RecordBook<Sheet>
  /** By it the next steps of its sheets are followed. */
  kind: string
  texts: Record<'title' | 'add' | 'empty' | 'deletion', string>
  /** What one reading is called: "lần ghi". */
  noun: string
  create: () => void
  /** What a sheet is about, with the name of that. */
  subject: readonly [label: string, of: (sheet: Sheet) => string]
  /** A further column of the list. */
  about?: readonly [label: string, of: (sheet: Sheet) => string]
  startOf: (sheet: Sheet) => string
  hasEnded: (sheet: Sheet, now: string) => boolean
  periodOf: (sheet: Sheet) => string
  /** How far the readings of a day are. */
  progress: (sheet: Sheet, day: string) => { done: boolean; text: string }
  warnings: (readings: readonly Judged[]) => readonly Warning[]
  headOf: (sheet: Sheet) => readonly (readonly [name: string, value: string])[]
  /** When in the day a reading was taken, where a day has several. */
  slotOf?: (reading: Reading) => string
  judged: (sheet: Sheet) => Judged[]
  columns: (sheet: Sheet) => readonly ReadingColumn<Judged>[]
  /** Below the readings. */
  notes?: (sheet: Sheet) => unknown
  entry: (sheet: () => Stored<Sheet>) => ReadingEntry<Reading>
  entryTexts: { add: string; save: string; saved: string; deletion: string }
  charts: (sheet: Sheet) => { title: string; body: () => unknown }
  /** Element ids of the charts, and how large they are on paper. */
  canvases: readonly string[]
  paper: PaperSize
  print: (sheet: Sheet) => void
  /** An image for each canvas; '' for one that could not be taken. */
  printCharts: (sheet: Sheet, images: readonly string[]) => void
}

export function readingSheets<
  Reading extends { ngay: string; ghiLuc: string },
  Sheet extends ReadingSheet<Reading>,
  Judged extends { d: Reading; i: number },
>(options: ReadingSheetOptions<Reading, Sheet, Judged>) {
  const { book, kind, noun, texts, entryTexts, subject, about, hasEnded, startOf, slotOf } = options
  const [subjectLabel, subjectOf] = subject
  const judged = judgedOnce(options.judged)
  const doubled = judgedOnce(({ dongDo }: Sheet) => doubledIn(dongDo, options.momentOf))
  const store = readingStore(book, options)
  /** The sheet whose dialog is open, and the one made last on this page: closing that one opens its next steps. */
  let open = ''
  let created = ''
  /** On a phone: all readings, not only the latest. */
  let whole = false

  // ---- the list

  const owner: ListOwner = {
    may: mayWrite,
    mo: (id) => (id ? openSheet(id) : options.create()),
    filter: '',
    loc: () => {},
    options: { book },
  }

  function view() {
    const now = today()
    // What is being written comes first.
    const rows = [...book.rows].sort(
      (a, b) =>
        Number(hasEnded(a, now)) - Number(hasEnded(b, now)) ||
        compareText(startOf(b), startOf(a)) ||
        compareText(subjectOf(a), subjectOf(b)),
    )
    return registerList<Sheet>(owner, {
      ...texts,
      notice: nothing,
      rows,
      followed: { [kind]: 'phiếu' },
      columns: [
        { label: subjectLabel, show: (sheet) => subjectOf(sheet) || sheet.maPhieu, wrap: true },
        ...(about ? [{ label: about[0], show: about[1], wrap: true }] : []),
        { label: 'Hôm nay', show: (sheet) => dayState(sheet, now) },
        { label: 'Phiếu', show: ({ maPhieu }) => maPhieu },
        { label: 'Thời gian', show: options.periodOf },
        { label: 'Số lần', show: ({ dongDo }) => dongDo.length, number: true },
        {
          label: 'Cảnh báo',
          show(sheet) {
            const all = [...options.warnings(judged(sheet))]
            if (doubled(sheet).length) all.push(['bad', 'ghi trùng'])
            return all.length ? all.map(([look, text]) => html`<span class=${looks[look]}>${text}</span> `) : nothing
          },
        },
        ...(mayWrite() ? [{ label: '', show: deletion }] : []),
      ],
    })
  }

  function dayState(sheet: Stored<Sheet>, now: string) {
    if (hasEnded(sheet, now)) return html`<span class="k-st">đã hết kỳ</span>`
    const { done, text } = options.progress(sheet, now)
    return html`<span class=${done ? 'k-st ok' : 'k-st warn'}>${text}</span> ${
        mayWrite() && !done
          ? button(entryTexts.add, () => add(sheet.id), { look: 'btn btn-outline-secondary btn-sm ms-1' })
          : nothing
      }`
  }

  const deletion = ({ id, maPhieu }: Stored<Sheet>) =>
    html`<button
      type="button"
      class="btn btn-link"
      aria-label="Xóa phiếu ${maPhieu}"
      title="Xóa"
      @click=${() => remove(id)}
    >
      🗑️
    </button>`

  // ---- an open sheet

  /** The last readings are what people look for. */
  function toTheEnd() {
    drawNow()
    const list = document.getElementById(READINGS_ID)
    if (list) list.scrollTop = list.scrollHeight
  }

  function openSheet(id: string) {
    const sheet = book.byId(id)
    if (!sheet) return showToast('Không tìm thấy phiếu', 'error')
    const now = () => book.byId(id) ?? sheet
    open = id
    whole = false
    openDialog({
      title: `📋 Phiếu ${sheet.maPhieu}`,
      size: 'xl',
      body: () => body(now()),
      buttons: () =>
        html`<button type="button" class="btn btn-outline-secondary" @click=${() => print(id)}>🖨 In phiếu</button>
          <button type="button" class="btn btn-outline-secondary" @click=${() => openCharts(id)}>📈 Biểu đồ</button>`,
      closed() {
        open = ''
        if (created !== id) return
        created = ''
        void QlclBuoc.moLoai(kind, now())
      },
    })
    toTheEnd()
    void store.refresh(sheet).then((isNew) => isNew && toTheEnd())
  }

  const body = (sheet: Stored<Sheet>) =>
    openSheetView<Judged>({
      name: subjectOf(sheet),
      head: options.headOf(sheet),
      noun,
      readings: judged(sheet),
      slotOf,
      columns: options.columns(sheet),
      doubled: doubled(sheet).map((one) => [showDay(one.ngay), slotOf?.(one)].filter(Boolean).join(' — ')),
      notes: options.notes?.(sheet),
      write: mayWrite()
        ? { label: entryTexts.add, add: () => add(), removal: entryTexts.deletion, remove: removeReading }
        : undefined,
      whole,
      showWhole() {
        whole = true
        redraw()
      },
    })

  // ---- readings

  /** On the open sheet, or the one that is named. */
  function add(id = open) {
    const sheet = book.byId(id)
    if (!sheet || isRefused()) return
    const { title, form, fields, preview, remarks, reading } = options.entry(() => book.byId(id) ?? sheet)
    const name = `${form.options.pane}Modal`
    openDialog({
      id: name,
      title,
      body: () =>
        html`<div @input=${form.typing}>
          ${registerFields(form, fields)}
          <div class="my-3">${preview()}</div>
          ${registerFields(form, remarks)}
        </div>`,
      save: {
        label: entryTexts.save,
        async run() {
          if (isRefused()) return false
          try {
            const done = await store.add(sheet, reading())
            if (typeof done !== 'boolean') {
              showToast(...done)
              return false
            }
            showToast(done ? entryTexts.saved : `${entryTexts.saved} — trên máy này, sẽ gửi ${whenSent()}`, 'success')
          } catch (error) {
            return tellError(error)
          }
        },
      },
      closed: toTheEnd,
    })
    document.getElementById(name)?.querySelector<HTMLElement>('[inputmode=decimal]')?.focus()
  }

  /** By its place in the order of time. */
  async function removeReading(at: number) {
    const sheet = book.byId(open)
    const gone = sheet && judged(sheet)[at]?.d
    if (!gone || isRefused()) return
    const title = `${entryTexts.deletion} ${showDay(gone.ngay)}?`
    if (!(await ask({ title, text: slotOf?.(gone), yes: 'Xóa', no: 'Giữ lại', danger: true }))) return
    try {
      await store.remove(sheet, gone)
    } catch (error) {
      tellError(error)
    }
  }

  // ---- sheets made and deleted

  /** Stores a new sheet and opens it, for the dialog that asks for it. `rival`: an open one that takes its place. */
  async function begin(dialog: Dialog, sheet: Sheet, rival: (other: Sheet) => boolean, refusal: string) {
    // Somebody else may have begun one since this page was opened.
    if (!(await book.load())) return tellError(new Error(`Không đọc được các phiếu đã có. ${book.problem}`))
    const isTaken = () => book.rows.some((other) => rival(other) && !hasEnded(other, today()))
    const refused = () => {
      showToast(refusal, 'warning')
      return false
    }
    if (isTaken()) return refused()
    // A device may begin sheets with two samples on one day, a room one with another instrument.
    const maPhieu = freeName(sheet.maPhieu, (name) => book.rows.some((other) => other.maPhieu === name))
    try {
      const { entry } = await book.save({ ...sheet, maPhieu })
      dialog.close()
      showToast(`Đã tạo phiếu ${maPhieu}`, 'success')
      created = entry.id
      openSheet(entry.id)
    } catch (error) {
      if ((await book.load()) && isTaken()) return refused() // at the same moment: the server took the other one
      return tellError(error)
    }
  }

  async function remove(id: string) {
    const sheet = book.byId(id)
    if (!sheet || isRefused()) return
    const text = `Xóa phiếu ${sheet.maPhieu} (${sheet.dongDo.length} ${noun})?

Phiếu là hồ sơ theo kỳ — thiếu một kỳ giữa dãy sẽ bị hỏi.`
    if (!(await ask({ title: texts.deletion, text, yes: 'Xóa', no: 'Giữ lại', danger: true }))) return
    try {
      await book.remove(id)
    } catch (error) {
      tellError(error)
    }
  }

  // ---- charts and prints

  async function openCharts(id: string) {
    const known = book.byId(id)
    if (!known) return
    await store.refresh(known)
    const sheet = book.byId(id) ?? known
    if (!sheet.dongDo.length) return showToast('Phiếu chưa có số liệu nào', 'warning')
    const { title, body } = options.charts(sheet)
    const dialog = openDialog({
      title: `📈 ${title}`,
      size: 'xl',
      body,
      buttons: () => button('🖨 In biểu đồ', () => printCharts(id)),
      closed: () => dialog.element.querySelectorAll('canvas').forEach((canvas) => chartOn(canvas)?.destroy()),
    })
  }

  /** The images are those of the open charts. */
  function printCharts(id: string) {
    const sheet = book.byId(id)
    if (!sheet) return
    const images = options.canvases.map((canvas) =>
      chartImage(document.getElementById(canvas) as HTMLCanvasElement | null, options.paper),
    )
    if (images.some(Boolean)) options.printCharts(sheet, images)
    else showToast('Mở cửa sổ biểu đồ rồi mới in được', 'warning')
  }

  async function print(id: string) {
    await asStoredNow(book)
    const sheet = book.byId(id)
    if (sheet) options.print(sheet)
    else showToast('Không tìm thấy phiếu', 'error')
  }

  return {
    view,
    begin,
    open: openSheet,
    remove,
    /** These two work on the open sheet. */
    add: () => add(),
    removeReading,
    openCharts,
    printCharts,
    print,
  }
}

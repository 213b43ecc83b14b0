// A PDF with its pages, zoom and search, beside the words about it.
import { html, nothing } from 'lit-html'
import { reasonOf } from '#utils/reason'
import { empty, failure, redraw, skeleton } from '#components/screens'
import { openPdf, drawPage, pageText } from '#utils/papers/pdf-reading'
import { oneLine } from '#utils/text'
import { fetchStored, type StoredAt } from './stored-file'

type Pdf = Awaited<ReturnType<typeof openPdf>>

/**
 * Holds one PDF at a time. `load` fetches and opens it, picks a scale that fits and starts a
 * drawing; `draw` makes a canvas outside the page, and `view` puts the latest one into the
 * template. Work that waits compares what it began with against the current fields and gives up
 * when it was overtaken. The owner must call `close` when the viewer goes away, or the file stays
 * in memory.
 */
export class PdfViewer {
  /** What was asked for last. */
  shownFor = ''
  private pdf: Pdf | undefined
  private state: 'none' | 'loading' | 'ready' | 'failed' = 'none'
  private reason = ''
  private place: StoredAt | undefined
  private page = 1
  private scale = 1.2
  /**
   * Numbers of the matching pages, ascending; `next` relies on that order.
   */
  private found: number[] = []
  private said: unknown = nothing
  /**
   * The end of the queue of drawings. `draw` catches errors at its end, so one failed page does
   * not block the following ones.
   */
  private drawing: Promise<unknown> = Promise.resolve()
  private canvas: HTMLCanvasElement | undefined

  /**
   * `id` is also the id of the element that `view` returns; `load` measures its width.
   */
  constructor(private readonly id: string) {}

  /** A later call takes the place of one that is still loading. */
  async load(key: string, place: StoredAt | undefined) {
    // Set before anything is awaited, so that an earlier load finds another key here and stops.
    this.shownFor = key
    this.place = place
    this.page = 1
    this.found = []
    this.said = nothing
    this.drop()
    this.state = place ? 'loading' : 'none'
    redraw()
    if (!place) return
    try {
      const pdf = await openPdf(await fetchStored(place))
      // The file just opened belongs to nobody yet, so `drop` could not free it; it has to be
      // destroyed here.
      if (this.shownFor !== key) return void pdf.destroy()
      this.pdf = pdf
      const { width } = (await pdf.getPage(1)).getViewport({ scale: 1 })
      // 800 stands in while the element is not in the page or has no width.
      const room = document.getElementById(this.id)?.clientWidth || 800
      // With 800 of room and a page 595 wide, 772 / 595 gives about 1.3; with 1200 it would be
      // 1.97 and is held at 1.8.
      this.scale = Math.min(1.8, Math.max(0.5, (room - 28) / width))
      this.state = 'ready'
      this.draw()
    } catch (error) {
      // The failure of an overtaken load must not replace the state of the newer one.
      if (this.shownFor !== key) return
      console.error('[pdf]', error)
      this.state = 'failed'
      this.reason = reasonOf(error)
    }
    redraw()
  }

  /** Frees the memory of the file. */
  close() {
    // Resetting the key also makes a load still under way destroy its file instead of showing it.
    this.shownFor = ''
    this.state = 'none'
    this.drop()
  }
  private drop() {
    void this.pdf?.destroy()
    this.pdf = undefined
    this.canvas = undefined
  }

  private draw() {
    const { pdf, page, scale } = this
    if (!pdf) return
    // One after the other: two drawings into one canvas disturb each other, so each gets its own.
    this.drawing = this.drawing
      .then(async () => {
        // Drawings that were overtaken in the queue are skipped: turning quickly to 2, 3 and 4
        // while 2 is being drawn goes on with 4.
        if (this.pdf !== pdf || this.page !== page || this.scale !== scale) return
        // Drawn with more pixels for dense screens and shown smaller through the width below; the
        // cap of 2 limits memory. At scale 1.2 and a ratio of 3 the page is drawn at 2.4.
        const sharp = Math.min(2, devicePixelRatio || 1)
        const canvas = await drawPage(await pdf.getPage(page), scale * sharp)
        if (this.pdf !== pdf) return
        canvas.style.width = `${canvas.width / sharp}px`
        canvas.className = 'd-block mx-auto border'
        this.canvas = canvas
        redraw()
      })
      .catch((error: unknown) => console.error('[pdf]', error))
  }
  private turn(page: number) {
    this.page = Math.min(this.pdf?.numPages ?? 1, Math.max(1, page))
    this.draw()
    redraw()
  }
  private zoom(by: number) {
    // Zooming in and out multiply by 1.2 and 1 / 1.2, so one undoes the other except at the
    // limits.
    this.scale = Math.min(4, Math.max(0.3, this.scale * by))
    this.draw()
  }

  /**
   * Reads the pages one by one and notes each that contains the words, whatever their case. It
   * counts pages, not places, and words that run over a page break are not found.
   */
  private async search(text: string) {
    const { pdf } = this
    const query = oneLine(text).toLowerCase()
    this.found = []
    this.said = query ? 'Đang tìm...' : nothing
    redraw()
    if (!pdf || !query) return
    const found: number[] = []
    for (let number = 1; number <= pdf.numPages; number++)
      if (
        oneLine(await pageText(await pdf.getPage(number)))
          .toLowerCase()
          .includes(query)
      )
        found.push(number)
    // Another file was opened or this one closed during the search: its page numbers no longer
    // apply.
    if (this.pdf !== pdf) return
    this.found = found
    this.said = found.length ? html`<b>${found.length}</b> trang khớp · ` : `Không thấy "${query}"`
    if (found.length) this.turn(found[0]!)
    redraw()
  }
  private next() {
    // With matches on 2, 5 and 9, page 5 leads to 9 and page 9 back to 2. The button is drawn when
    // there are matches, so the first one exists.
    this.turn(this.found.find((page) => page > this.page) ?? this.found[0]!)
  }

  /** `extra`: further buttons, as a download. */
  view(extra: unknown = nothing) {
    const button = (label: string, click: () => void, title = label, disabled = false) =>
      html`<button
        type="button"
        class="btn btn-sm btn-outline-secondary"
        title=${title}
        ?disabled=${disabled}
        @click=${click}
      >
        ${label}
      </button>`
    // Serves both the button and the Enter key: from either it goes up to the bar and reads the
    // field there.
    const search = (event: Event) => {
      const field = (event.currentTarget as Element).closest('.k-bar')!.querySelector('input')!
      void this.search(field.value)
    }
    const pages = this.pdf?.numPages ?? 1
    // Functions, so that just the one for the current state builds its template.
    const content = {
      none: () => empty('Chưa có file PDF'),
      loading: () => skeleton('Đang tải PDF…'),
      failed: () => failure('Lỗi tải PDF', this.reason, () => void this.load(this.shownFor, this.place)),
      ready: () =>
        html`<div class="k-bar align-items-center mb-2">
            ${button('◀ Trang trước', () => this.turn(this.page - 1), 'Trang trước', this.page < 2)}
            <span>${this.page} / ${pages}</span>
            ${button('Trang sau ▶', () => this.turn(this.page + 1), 'Trang sau', this.page >= pages)}
            ${button('🔍+', () => this.zoom(1.2), 'Phóng to')} ${button('🔍−', () => this.zoom(1 / 1.2), 'Thu nhỏ')}
            <input
              class="form-control form-control-sm w-auto"
              type="search"
              placeholder="🔍 Tìm trong PDF..."
              aria-label="Tìm trong PDF"
              @keydown=${(event: KeyboardEvent) => {
                if (event.key !== 'Enter') return
                event.preventDefault()
                search(event)
              }}
            />
            <button type="button" class="btn btn-sm btn-outline-secondary" @click=${search}>Tìm</button>
            <span role="status"
              >${this.said}${
                this.found.length
                  ? html`<button type="button" class="btn btn-link btn-sm p-0" @click=${() => this.next()}>
                      Kế tiếp ▶
                    </button>`
                  : nothing
              }</span
            >
            ${extra}
          </div>
          <div class="k-scroll" style="max-height:70vh">${this.canvas ?? skeleton('Đang vẽ trang…')}</div>`,
    }[this.state]()
    return html`<div id=${this.id}>${content}</div>`
  }
}

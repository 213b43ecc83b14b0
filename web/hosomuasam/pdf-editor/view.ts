// The PDF editor as it is drawn: bars, the side list, and the pages, of which only those near the view become pictures.
import { html, nothing, render } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { drawAnnotations } from './core/annotations'
import { drawLayer } from './layer'
import { type Tool, displayedFrame, editor, type EditedPage } from './state'

/**
 * Key, label and tooltip. The key goes into `data-cong` and is compared with `editor.tool` to mark
 * the chosen button.
 */
const TOOLS: [Tool, string, string][] = [
  ['select', '↖ Chọn', 'Chọn, kéo, đổi cỡ chú thích'],
  ['text', '🔤 Chữ', 'Bấm vào trang để gõ chữ'],
  ['pen', '✏️ Ký / vẽ', 'Vẽ tay bằng chuột hoặc ngón tay'],
  ['cover', '⬜ Che trắng', 'Che chỗ sai rồi gõ đè'],
  ['highlight', '🖍 Tô sáng', 'Tô sáng một vùng'],
  ['frame', '▢ Khung', 'Vẽ khung'],
]
/**
 * Six-digit values, because `buildPdf` reads the colour two digits at a time.
 */
const COLOURS = ['#0f172a', '#1d4ed8', '#dc2626', '#15803d', '#ffffff']
const FONT_SIZES = [8, 9, 10, 11, 12, 13, 14, 16, 18, 20, 24, 28, 36]
const LINE_WIDTHS = [1, 2, 3, 5]

const quiet = 'btn btn-sm btn-outline-secondary'
const chosen = 'btn btn-sm btn-primary'
/**
 * The button has no listener of its own; `data-lenh` names the command for whoever handles the
 * click. An empty title becomes `nothing`, which leaves the attribute out.
 */
const command = (key: string, label: unknown, title = '', disabled = false) =>
  html`<button type="button" class=${quiet} data-lenh=${key} title=${title || nothing} ?disabled=${disabled}>
    ${label}
  </button>`

/**
 * Everything is read from `editor` at the moment of drawing, so a changed tool, colour or undo
 * list shows only after the next `drawEditor`.
 */
const bars = () =>
  html`<header class="k-top">
      <h2 class="k-title">
        📄 Sửa PDF<small
          >${
            editor.pages.length
              ? `${editor.fileName}.pdf · ${editor.pages.length} trang`
              : 'Xử lý ngay trên máy — file không gửi lên máy chủ'
          }</small
        >
      </h2>
      <button type="button" class="btn btn-sm" data-lenh="open" title="Mở / thêm file">
        📂 <span class="d-none d-lg-inline">Mở / thêm file</span>
      </button>
      <button
        type="button"
        class="btn btn-sm"
        data-lenh="undo"
        title="Hoàn tác (Ctrl+Z)"
        ?disabled=${!editor.undoSteps.length}
      >
        ↶
      </button>
      <button
        type="button"
        class="btn btn-sm"
        data-lenh="redo"
        title="Làm lại (Ctrl+Y)"
        ?disabled=${!editor.redoSteps.length}
      >
        ↷
      </button>
      <button type="button" class="btn btn-sm" data-lenh="save" title="Lưu (Ctrl+S)" ?disabled=${!editor.pages.length}>
        ⬇ <span class="d-none d-sm-inline">Lưu PDF</span>
      </button>
      <button type="button" class="btn btn-sm" data-lenh="close" title="Đóng (Esc)" aria-label="Đóng">✕</button>
    </header>
    <div class="pdf-thanh" role="toolbar" aria-label="Công cụ">
      ${TOOLS.map(
        ([key, label, title]) =>
          html`<button
            type="button"
            class=${editor.tool === key ? chosen : quiet}
            aria-pressed=${editor.tool === key}
            data-cong=${key}
            title=${title}
          >
            ${label}
          </button>`,
      )}
      ${command('picture', '🖼 Ảnh / chữ ký', 'Chèn ảnh chữ ký / con dấu / hình — tự bỏ nền trắng')}
      <span class="pdf-nhom" role="group" aria-label="Màu">
        ${COLOURS.map(
          (colour) =>
            html`<button
              type="button"
              class=${editor.colour === colour ? 'pdf-mau pdf-mau-chon' : 'pdf-mau'}
              style="background:${colour}"
              data-mau=${colour}
              title="Màu"
              aria-label="Màu ${colour}"
              aria-pressed=${editor.colour === colour}
            ></button>`,
        )}
      </span>
      <select class="form-select form-select-sm" data-dat="fontSize" title="Cỡ chữ" aria-label="Cỡ chữ">
        ${choices(FONT_SIZES.map(String), String(editor.fontSize))}
      </select>
      <button
        type="button"
        class=${editor.isBold ? chosen : quiet}
        data-lenh="bold"
        title="Chữ đậm"
        aria-pressed=${editor.isBold}
      >
        <b>B</b>
      </button>
      <select
        class="form-select form-select-sm"
        data-dat="lineWidth"
        title="Độ dày nét vẽ / khung"
        aria-label="Độ dày nét vẽ / khung"
      >
        ${choices(
          LINE_WIDTHS.map((day) => ({ value: String(day), label: `nét ${day}` })),
          String(editor.lineWidth),
        )}
      </select>
      <span class="pdf-nhom">
        ${command('turnLeft', '⟲', 'Xoay trang đang xem (hoặc các trang đã tích) sang trái')}
        ${command('turnRight', '⟳', 'Xoay sang phải')} ${command('duplicate', '⧉', 'Nhân bản trang')}
        ${command('blankPage', '＋ Trang trắng', 'Chèn trang trắng A4 sau trang đang xem')}
        ${command('deletePages', '🗑 Xoá trang', 'Xoá trang đang xem (hoặc các trang đã tích)')}
        ${command('split', '✂ Tách trang chọn', 'Lưu riêng các trang đã tích thành file mới')}
      </span>
      <span class="pdf-nhom">
        ${command('zoomOut', '−', 'Thu nhỏ')}
        <b>${Math.round(editor.zoom * 100)}%</b> ${command('zoomIn', '＋', 'Phóng to')}
      </span>
    </div>`

/**
 * Holds no values, so one template made at load serves every draw.
 */
const welcome = html`<div class="pdf-moi">
  <h3 class="h4">Kéo thả file PDF hoặc ảnh vào đây</h3>
  <p>hoặc</p>
  <p><button type="button" class="btn btn-primary" data-lenh="open">📂 Chọn file trên máy</button></p>
  <ul>
    <li><b>Ghép nhiều PDF / ảnh chụp</b> thành 1 file, kéo đổi thứ tự trang</li>
    <li><b>Xoay, xoá, nhân bản, tách trang</b>; chèn trang trắng</li>
    <li><b>Gõ chữ tiếng Việt</b>, che trắng chỗ sai rồi gõ đè, tô sáng, vẽ khung</li>
    <li><b>Chèn chữ ký / con dấu</b> từ ảnh chụp (tự bỏ nền trắng), hoặc ký tay bằng chuột</li>
  </ul>
  <p class="text-secondary">Mọi xử lý chạy trên máy này — file không tải lên máy chủ.</p>
</div>`

/**
 * The order of the canvases matters: `paint` takes the first for the page and the second for its
 * annotations. The template gives them no size, so drawing the editor again leaves their pictures
 * alone. `k` counts from 0, the label from 1.
 */
const thumb = (page: EditedPage, k: number) =>
  html`<div
    class=${`pdf-nho${k === editor.pageInView ? ' pdf-nho-xem' : ''}${page.isTicked ? ' pdf-nho-chon' : ''}`}
    data-nho=${k}
    draggable="true"
  >
    <span class="pdf-giay"><canvas></canvas><canvas class="pdf-tren"></canvas></span>
    <label title="Chọn trang">
      <input class="form-check-input" type="checkbox" data-chon=${k} .checked=${page.isTicked} /> ${k + 1}
    </label>
  </div>`

function sheet(page: EditedPage, k: number) {
  // The sheet gets its full size before its picture exists, so the pages below don't jump when it
  // is painted and `findPageInView` can measure pages that are still blank.
  const { width, height } = displayedFrame(page, editor.zoom)
  return html`<figure class="pdf-trang" data-trang=${k}>
    <figcaption>Trang ${k + 1}</figcaption>
    <div class="pdf-giay" style="width:${width}px;height:${height}px">
      <canvas></canvas>
      <div class=${editor.tool === 'select' ? 'pdf-lop' : 'pdf-lop pdf-lop-ve'} data-lop=${k}></div>
    </div>
  </figure>`
}

/**
 * By id and not by place: when pages are reordered, lit-html moves their elements along with the
 * canvases already painted. Ids must therefore differ between pages, also between a page and its
 * duplicate.
 */
const key = ({ id }: EditedPage) => id

/** The keyboard does not reach the page behind the editor. */
export function lockPage(locked: boolean) {
  // `inert` takes the whole element out of focus and clicks; call it with false when the editor
  // goes, or the page stays dead.
  const page = document.getElementById('page')
  if (page) page.inert = locked
}

/** `note`: stands over the work while something goes on. */
export function drawEditor(note = '') {
  // Safe to call after closing, for instance from work that ends late.
  if (!editor.overlay) return
  lockPage(true) // a question that was answered has opened it
  render(
    html`${bars()}
      <div class="pdf-than">
        <aside class="pdf-ben" aria-label="Các trang">
          ${
            editor.pages.length
              ? html`<p class="pdf-goi-y">Kéo thả để đổi thứ tự · tích ô để xoay / xoá / tách nhiều trang</p>
                  ${repeat(editor.pages, key, thumb)}`
              : 'Chưa có trang nào.'
          }
        </aside>
        <div class="pdf-xem" tabindex="-1">${editor.pages.length ? repeat(editor.pages, key, sheet) : welcome}</div>
        ${note ? html`<div class="pdf-cho" role="status">${note}</div>` : nothing}
      </div>`,
    editor.overlay,
  )
  // After `render`, since the layers of new pages are only in the document from then on.
  for (const k of editor.pages.keys()) drawLayer(k)
  // New elements have to be observed as well, so the watching starts over with each draw.
  watch()
}

// ---- pictures of the pages

let watcher: IntersectionObserver | undefined

export const stopWatching = () => watcher?.disconnect()

/**
 * A new observer reports the state of each element once at the start. So after every draw, `paint`
 * runs again for what is near, and decides itself whether there is anything to do.
 */
function watch() {
  watcher?.disconnect()
  watcher = new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries)
        if (isIntersecting) {
          // One call per draw is enough; without this, scrolling back and forth would call `paint`
          // again and again.
          watcher?.unobserve(target)
          void paint(target as HTMLElement)
        }
    },
    { root: editor.overlay, rootMargin: '600px' },
  )
  for (const element of editor.overlay!.querySelectorAll('[data-trang], [data-nho]')) watcher.observe(element)
}

const LONGEST_THUMB = 240

/**
 * Two marks on the visible canvas steer this: `data-dang` is the look being rendered, `data-ve`
 * the look it shows. Rendering takes time and several calls may overlap, so a finished picture is
 * used only if its look is still the one wanted.
 */
async function paint(element: HTMLElement) {
  const isThumb = 'nho' in element.dataset
  const page = editor.pages[Number(isThumb ? element.dataset.nho : element.dataset.trang)]
  // The observer reports later; the page may have been deleted by then.
  if (!page) return
  const { width, height } = displayedFrame(page)
  // A thumbnail's longer side becomes 240 pixels: a 600 × 800 page gets 0.3, so 180 × 240. Sheets
  // follow the zoom and the screen's density, counted at most twice to limit memory: zoom 1.5 at
  // density 3 gives 3.
  const scale = isThumb
    ? LONGEST_THUMB / Math.max(width, height)
    : editor.zoom * Math.min(window.devicePixelRatio || 1, 2)
  const [canvas, over] = element.querySelectorAll('canvas')
  // Before the check below, because annotations change without changing `look`. Only thumbnails
  // have this second canvas; on sheets `drawLayer` shows them.
  if (over) void paintOver(over, page, scale)
  // All that the page's picture depends on; anything new that alters it has to go in here, or the
  // old picture stays.
  const look = `${page.source} ${page.pageOfSource} ${page.rotation} ${scale}`
  if (canvas!.dataset.ve === look || canvas!.dataset.dang === look) return
  canvas!.dataset.dang = look
  const viewport = displayedFrame(page, scale)
  // Rendered aside, so the old picture stays visible until the new one is complete.
  const picture = document.createElement('canvas')
  picture.width = Math.ceil(viewport.width)
  picture.height = Math.ceil(viewport.height)
  try {
    await editor.sources[page.source]!.pages[page.pageOfSource]!.render({ canvas: picture, viewport }).promise
  } catch (error) {
    // Otherwise this look would count as under way for good, and no later draw would try it again.
    delete canvas!.dataset.dang
    return console.warn('[pdf]', error)
  }
  if (canvas!.dataset.dang !== look) return // turned or zoomed meanwhile
  delete canvas!.dataset.dang
  // Setting the size empties a canvas, so the finished picture is copied in right after, with no
  // wait between.
  canvas!.width = picture.width
  canvas!.height = picture.height
  canvas!.getContext('2d')!.drawImage(picture, 0, 0)
  canvas!.dataset.ve = look
}

/**
 * Kept by source string, so a picture on several pages is decoded once. `drawAnnotations` asks for
 * images through a plain callback that cannot wait, so they have to be here beforehand.
 */
const decoded = new Map<string, HTMLImageElement>()

async function paintOver(canvas: HTMLCanvasElement, page: EditedPage, scale: number) {
  for (const one of page.annotations)
    if (one.kind === 'picture' && !decoded.has(one.src)) {
      const image = new Image()
      image.src = one.src
      // A failed decode is swallowed and the image stored all the same, so it isn't tried anew at
      // each draw.
      await image.decode().catch(() => {})
      decoded.set(one.src, image)
    }
  const { width, height } = displayedFrame(page, scale)
  // Also wipes the canvas, which is why a page whose last annotation was removed needs no further
  // drawing.
  canvas.width = Math.ceil(width)
  canvas.height = Math.ceil(height)
  if (page.annotations.length)
    drawAnnotations(canvas.getContext('2d')!, page.annotations, scale, (src) => decoded.get(src))
}

/**
 * The next `paintOver` decodes again what it needs.
 */
export const forgetPictures = () => decoded.clear()

// ---- which page is in view

const sheetOf = (k: number) => editor.overlay?.querySelector<HTMLElement>(`[data-trang="${k}"]`)

export const scrollToPage = (k: number) => sheetOf(k)?.scrollIntoView({ block: 'start' })

/** The first one that shows half of itself, or fills half of the view. */
export function findPageInView() {
  // No view to measure while the editor is closed.
  const view = editor.overlay?.querySelector('.pdf-xem')?.getBoundingClientRect()
  if (!view) return
  // Needs a drawn sheet for each page, so call it only when `drawEditor` has run since the pages
  // changed.
  const at = editor.pages.findIndex((_, k) => {
    const page = sheetOf(k)!.getBoundingClientRect()
    // Negative when the page lies wholly outside. In a view 800 high, a page of 1200 needs 400
    // visible, one of 300 needs 150.
    const visible = Math.min(page.bottom, view.bottom) - Math.max(page.top, view.top)
    return visible >= Math.min(page.height, view.height) / 2
  })
  // Scrolling within the same page ends here, without drawing the editor again.
  if (at < 0 || at === editor.pageInView) return
  editor.pageInView = at
  drawEditor()
  // After the draw that marks the new thumbnail; `nearest` moves the side list only if the
  // thumbnail isn't fully visible.
  editor.overlay!.querySelector(`[data-nho="${at}"]`)?.scrollIntoView({ block: 'nearest' })
}

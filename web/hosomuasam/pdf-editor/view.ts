// The PDF editor as it is drawn: bars, the side list, and the pages, of which only those near the view become pictures.
import { html, nothing, render } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { choices } from '#components/choices'
import { drawAnnotations } from './core/annotations'
import { drawLayer } from './layer'
import { type Tool, displayedFrame, editor, type EditedPage } from './state'

const CONG: [Tool, string, string][] = [
  ['chon', '↖ Chọn', 'Chọn, kéo, đổi cỡ chú thích'],
  ['chu', '🔤 Chữ', 'Bấm vào trang để gõ chữ'],
  ['ve', '✏️ Ký / vẽ', 'Vẽ tay bằng chuột hoặc ngón tay'],
  ['che', '⬜ Che trắng', 'Che chỗ sai rồi gõ đè'],
  ['to', '🖍 Tô sáng', 'Tô sáng một vùng'],
  ['khung', '▢ Khung', 'Vẽ khung'],
]
const MAU = ['#0f172a', '#1d4ed8', '#dc2626', '#15803d', '#ffffff']
const CO = [8, 9, 10, 11, 12, 13, 14, 16, 18, 20, 24, 28, 36]
const DAY = [1, 2, 3, 5]

const quiet = 'btn btn-sm btn-outline-secondary'
const chosen = 'btn btn-sm btn-primary'
const command = (key: string, label: unknown, title = '', disabled = false) =>
  html`<button type="button" class=${quiet} data-lenh=${key} title=${title || nothing} ?disabled=${disabled}>
    ${label}
  </button>`

const bars = () =>
  html`<header class="k-top">
      <h2 class="k-title">
        📄 Sửa PDF<small
          >${
            editor.trang.length
              ? `${editor.tenRa}.pdf · ${editor.trang.length} trang`
              : 'Xử lý ngay trên máy — file không gửi lên máy chủ'
          }</small
        >
      </h2>
      <button type="button" class="btn btn-sm" data-lenh="mo" title="Mở / thêm file">
        📂 <span class="d-none d-lg-inline">Mở / thêm file</span>
      </button>
      <button
        type="button"
        class="btn btn-sm"
        data-lenh="undo"
        title="Hoàn tác (Ctrl+Z)"
        ?disabled=${!editor.lich.length}
      >
        ↶
      </button>
      <button
        type="button"
        class="btn btn-sm"
        data-lenh="redo"
        title="Làm lại (Ctrl+Y)"
        ?disabled=${!editor.lui.length}
      >
        ↷
      </button>
      <button type="button" class="btn btn-sm" data-lenh="luu" title="Lưu (Ctrl+S)" ?disabled=${!editor.trang.length}>
        ⬇ <span class="d-none d-sm-inline">Lưu PDF</span>
      </button>
      <button type="button" class="btn btn-sm" data-lenh="dong" title="Đóng (Esc)" aria-label="Đóng">✕</button>
    </header>
    <div class="pdf-thanh" role="toolbar" aria-label="Công cụ">
      ${CONG.map(
        ([key, label, title]) =>
          html`<button
            type="button"
            class=${editor.cong === key ? chosen : quiet}
            aria-pressed=${editor.cong === key}
            data-cong=${key}
            title=${title}
          >
            ${label}
          </button>`,
      )}
      ${command('anh', '🖼 Ảnh / chữ ký', 'Chèn ảnh chữ ký / con dấu / hình — tự bỏ nền trắng')}
      <span class="pdf-nhom" role="group" aria-label="Màu">
        ${MAU.map(
          (colour) =>
            html`<button
              type="button"
              class=${editor.mau === colour ? 'pdf-mau pdf-mau-chon' : 'pdf-mau'}
              style="background:${colour}"
              data-mau=${colour}
              title="Màu"
              aria-label="Màu ${colour}"
              aria-pressed=${editor.mau === colour}
            ></button>`,
        )}
      </span>
      <select class="form-select form-select-sm" data-dat="co" title="Cỡ chữ" aria-label="Cỡ chữ">
        ${choices(CO.map(String), String(editor.co))}
      </select>
      <button
        type="button"
        class=${editor.dam ? chosen : quiet}
        data-lenh="dam"
        title="Chữ đậm"
        aria-pressed=${editor.dam}
      >
        <b>B</b>
      </button>
      <select
        class="form-select form-select-sm"
        data-dat="day"
        title="Độ dày nét vẽ / khung"
        aria-label="Độ dày nét vẽ / khung"
      >
        ${choices(
          DAY.map((day) => ({ value: String(day), label: `nét ${day}` })),
          String(editor.day),
        )}
      </select>
      <span class="pdf-nhom">
        ${command('xoayT', '⟲', 'Xoay trang đang xem (hoặc các trang đã tích) sang trái')}
        ${command('xoayP', '⟳', 'Xoay sang phải')} ${command('nhan', '⧉', 'Nhân bản trang')}
        ${command('trang', '＋ Trang trắng', 'Chèn trang trắng A4 sau trang đang xem')}
        ${command('xoaTr', '🗑 Xoá trang', 'Xoá trang đang xem (hoặc các trang đã tích)')}
        ${command('tach', '✂ Tách trang chọn', 'Lưu riêng các trang đã tích thành file mới')}
      </span>
      <span class="pdf-nhom">
        ${command('nho', '−', 'Thu nhỏ')} <b>${Math.round(editor.zoom * 100)}%</b> ${command('to', '＋', 'Phóng to')}
      </span>
    </div>`

const welcome = html`<div class="pdf-moi">
  <h3 class="h4">Kéo thả file PDF hoặc ảnh vào đây</h3>
  <p>hoặc</p>
  <p><button type="button" class="btn btn-primary" data-lenh="mo">📂 Chọn file trên máy</button></p>
  <ul>
    <li><b>Ghép nhiều PDF / ảnh chụp</b> thành 1 file, kéo đổi thứ tự trang</li>
    <li><b>Xoay, xoá, nhân bản, tách trang</b>; chèn trang trắng</li>
    <li><b>Gõ chữ tiếng Việt</b>, che trắng chỗ sai rồi gõ đè, tô sáng, vẽ khung</li>
    <li><b>Chèn chữ ký / con dấu</b> từ ảnh chụp (tự bỏ nền trắng), hoặc ký tay bằng chuột</li>
  </ul>
  <p class="text-secondary">Mọi xử lý chạy trên máy này — file không tải lên máy chủ.</p>
</div>`

const thumb = (page: EditedPage, k: number) =>
  html`<div
    class=${`pdf-nho${k === editor.xem ? ' pdf-nho-xem' : ''}${page.chon ? ' pdf-nho-chon' : ''}`}
    data-nho=${k}
    draggable="true"
  >
    <span class="pdf-giay"><canvas></canvas><canvas class="pdf-tren"></canvas></span>
    <label title="Chọn trang">
      <input class="form-check-input" type="checkbox" data-chon=${k} .checked=${page.chon} /> ${k + 1}
    </label>
  </div>`

function sheet(page: EditedPage, k: number) {
  const { width, height } = displayedFrame(page, editor.zoom)
  return html`<figure class="pdf-trang" data-trang=${k}>
    <figcaption>Trang ${k + 1}</figcaption>
    <div class="pdf-giay" style="width:${width}px;height:${height}px">
      <canvas></canvas>
      <div class=${editor.cong === 'chon' ? 'pdf-lop' : 'pdf-lop pdf-lop-ve'} data-lop=${k}></div>
    </div>
  </figure>`
}

const key = ({ id }: EditedPage) => id

/** The keyboard does not reach the page behind the editor. */
export function lockPage(locked: boolean) {
  const page = document.getElementById('page')
  if (page) page.inert = locked
}

/** `ghiChu`: stands over the work while something goes on. */
export function drawEditor(note = '') {
  if (!editor.nen) return
  lockPage(true) // a question that was answered has opened it
  render(
    html`${bars()}
      <div class="pdf-than">
        <aside class="pdf-ben" aria-label="Các trang">
          ${
            editor.trang.length
              ? html`<p class="pdf-goi-y">Kéo thả để đổi thứ tự · tích ô để xoay / xoá / tách nhiều trang</p>
                  ${repeat(editor.trang, key, thumb)}`
              : 'Chưa có trang nào.'
          }
        </aside>
        <div class="pdf-xem" tabindex="-1">${editor.trang.length ? repeat(editor.trang, key, sheet) : welcome}</div>
        ${note ? html`<div class="pdf-cho" role="status">${note}</div>` : nothing}
      </div>`,
    editor.nen,
  )
  for (const k of editor.trang.keys()) drawLayer(k)
  watch()
}

// ---- pictures of the pages

let watcher: IntersectionObserver | undefined

export const stopWatching = () => watcher?.disconnect()

function watch() {
  watcher?.disconnect()
  watcher = new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries)
        if (isIntersecting) {
          watcher?.unobserve(target)
          void paint(target as HTMLElement)
        }
    },
    { root: editor.nen, rootMargin: '600px' },
  )
  for (const element of editor.nen!.querySelectorAll('[data-trang], [data-nho]')) watcher.observe(element)
}

const LONGEST_THUMB = 240

async function paint(element: HTMLElement) {
  const isThumb = 'nho' in element.dataset
  const page = editor.trang[Number(isThumb ? element.dataset.nho : element.dataset.trang)]
  if (!page) return
  const { width, height } = displayedFrame(page)
  const scale = isThumb
    ? LONGEST_THUMB / Math.max(width, height)
    : editor.zoom * Math.min(window.devicePixelRatio || 1, 2)
  const [canvas, over] = element.querySelectorAll('canvas')
  if (over) void paintOver(over, page, scale)
  const look = `${page.nguon} ${page.so} ${page.xoay} ${scale}`
  if (canvas!.dataset.ve === look || canvas!.dataset.dang === look) return
  canvas!.dataset.dang = look
  const viewport = displayedFrame(page, scale)
  const picture = document.createElement('canvas')
  picture.width = Math.ceil(viewport.width)
  picture.height = Math.ceil(viewport.height)
  try {
    await editor.nguon[page.nguon]!.trang[page.so]!.render({ canvas: picture, viewport }).promise
  } catch (error) {
    delete canvas!.dataset.dang
    return console.warn('[pdf]', error)
  }
  if (canvas!.dataset.dang !== look) return // turned or zoomed meanwhile
  delete canvas!.dataset.dang
  canvas!.width = picture.width
  canvas!.height = picture.height
  canvas!.getContext('2d')!.drawImage(picture, 0, 0)
  canvas!.dataset.ve = look
}

const decoded = new Map<string, HTMLImageElement>()

async function paintOver(canvas: HTMLCanvasElement, page: EditedPage, scale: number) {
  for (const one of page.chu)
    if (one.loai === 'anh' && !decoded.has(one.src)) {
      const image = new Image()
      image.src = one.src
      await image.decode().catch(() => {})
      decoded.set(one.src, image)
    }
  const { width, height } = displayedFrame(page, scale)
  canvas.width = Math.ceil(width)
  canvas.height = Math.ceil(height)
  if (page.chu.length) drawAnnotations(canvas.getContext('2d')!, page.chu, scale, (src) => decoded.get(src))
}

export const forgetPictures = () => decoded.clear()

// ---- which page is in view

const sheetOf = (k: number) => editor.nen?.querySelector<HTMLElement>(`[data-trang="${k}"]`)

export const scrollToPage = (k: number) => sheetOf(k)?.scrollIntoView({ block: 'start' })

/** The first one that shows half of itself, or fills half of the view. */
export function findPageInView() {
  const view = editor.nen?.querySelector('.pdf-xem')?.getBoundingClientRect()
  if (!view) return
  const at = editor.trang.findIndex((_, k) => {
    const page = sheetOf(k)!.getBoundingClientRect()
    const visible = Math.min(page.bottom, view.bottom) - Math.max(page.top, view.top)
    return visible >= Math.min(page.height, view.height) / 2
  })
  if (at < 0 || at === editor.xem) return
  editor.xem = at
  drawEditor()
  editor.nen!.querySelector(`[data-nho="${at}"]`)?.scrollIntoView({ block: 'nearest' })
}

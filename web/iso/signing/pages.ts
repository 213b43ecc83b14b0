// The pages of the PDF that is being signed, and the boxes on them: placed by a double click, moved and resized by hand.
import { reasonOf } from '#utils/reason'
import { html, render } from 'lit-html'
import { showToast } from '#components/toast'
import { modules, publish } from '#utils/modules'
import { drawPage } from '#utils/papers/pdf-reading'
import { isPlacing, type SignContext } from './context'
import { moved, placed, resized, type SignBox } from './core/sign-box'
import { signaturePicture } from './signature'

/** Browsers leave larger pictures empty without a word. */
const MOST_PIXELS = 16_000_000

const element = (id: string) => document.getElementById(id)
/**
 * Gives a page's size in PDF points, known only after renderSignPage has stored it for that page
 * number. Until then the answer is undefined, and placeBoxAtClick places nothing.
 */
const pageOf = ({ pageWidths, pageHeights }: SignContext, number: number) =>
  pageWidths[number] ? { width: pageWidths[number], height: pageHeights[number]! } : undefined

export async function renderSignPage(number: number) {
  const context = modules.signCtx
  if (!context?.pdfDoc) return
  // Set before the first await, so that a later call for another page shows at once in
  // context.currentPage and the check after the drawing can tell which call is the newest.
  context.currentPage = number
  try {
    const page = await context.pdfDoc.getPage(number)
    const { width, height } = page.getViewport({ scale: 1 })
    context.pageWidths[number] = width
    context.pageHeights[number] = height
    // Draws at twice the screen's pixel ratio, but at no more than MOST_PIXELS in all. For a page
    // of 595 × 842 points the limit is √(16,000,000 / 500,990) ≈ 5.65: a ratio of 1 draws at scale
    // 2, while a ratio of 3 would want 6 and gets 5.65.
    const sharp = Math.min(2 * (globalThis.devicePixelRatio || 1), Math.sqrt(MOST_PIXELS / (width * height)))
    const drawn = await drawPage(page, sharp)
    const canvas = element('signCanvas') as HTMLCanvasElement | null
    // Reading and drawing take time. If the dialog was closed or another page chosen meanwhile,
    // this drawing is dropped, or a slow page would be painted over a newer one.
    if (modules.signCtx !== context || context.currentPage !== number || !canvas) return
    // Setting a canvas's width or height clears it, so both come before drawImage.
    canvas.width = drawn.width
    canvas.height = drawn.height
    canvas.getContext('2d')!.drawImage(drawn, 0, 0)
    // The size on the screen depends on the points and renderScale, not on how sharp the drawing
    // is: at 1.5, a page 600 points wide takes 900px. The overlay gets the same size, so that box
    // positions fit the page beneath.
    const size = { width: `${width * context.renderScale}px`, height: `${height * context.renderScale}px` }
    Object.assign(canvas.style, size)
    Object.assign(element('signOverlay')!.style, size)
    element('signPageInfo')!.textContent = `${number} / ${context.totalPages}`
    redrawSignOverlay()
  } catch (error) {
    if (modules.signCtx !== context) return // the dialog was closed meanwhile
    console.error('[sign]', error)
    showToast(`Lỗi tải PDF: ${reasonOf(error)}`, 'error')
  }
}

export function placeBoxAtClick(event: MouseEvent) {
  const context = modules.signCtx
  const page = context && pageOf(context, context.currentPage)
  if (!isPlacing(context) || !page) return
  const { left, top } = (event.currentTarget as Element).getBoundingClientRect()
  const type = (element('signBoxType') as HTMLSelectElement | null)?.value === 'initial' ? 'initial' : 'main'
  // Pixels from the canvas's top left corner become points: a click 300px to the right at scale
  // 1.5 gives x = 200. y grows downwards, as the overlay's top does.
  const [x, y] = [event.clientX - left, event.clientY - top].map((pixels) => pixels / context.renderScale)
  // The id joins the time and six random characters. A short random number is padded with zeros:
  // 0.5 is "0.i" in base 36, so its tail becomes "i00000".
  context.signatures.push({
    id: `sig_${Date.now()}_${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`,
    type,
    pageNumber: context.currentPage,
    ...placed(type, x!, y!, page),
    pageHeightPt: page.height,
  })
  redrawSignOverlay()
}

type Pointer = MouseEvent | TouchEvent
/**
 * Takes the first finger of a touch, or the mouse event itself. Without a finger on the screen the
 * result is undefined, so callers check it.
 */
const at = (event: Pointer) => ('touches' in event ? event.touches[0] : event)

function grab(event: Pointer, box: SignBox, way: 'move' | 'resize') {
  const context = modules.signCtx
  const point = at(event)
  if (!isPlacing(context) || !point) return
  // The corner lies inside the box. Without this, a press on the corner would go on to the box's
  // own handler and start a move as well.
  event.stopPropagation()
  if (event.cancelable) event.preventDefault()
  // Keeps where the gesture began and, below, the box's measures at that moment; drag works from
  // these until release clears them.
  const start = { sigId: box.id, startClientX: point.clientX, startClientY: point.clientY }
  if (way === 'move') context.dragging = { ...start, origX: box.x, origY: box.y }
  // Where there is no Shift key, the corner keeps the shape.
  else context.resizing = { ...start, origWidth: box.widthPt, origHeight: box.heightPt, keepRatio: 'touches' in event }
}

/**
 * Listens on the whole document, so it runs for pointer moves that hold no box too and leaves
 * early then. The box is looked up by its id because it may be gone from the list.
 */
function drag(event: Pointer) {
  const context = modules.signCtx
  const held = context?.resizing ?? context?.dragging
  const point = at(event)
  if (!context || !held || !point) return
  const box = context.signatures.find(({ id }) => id === held.sigId)
  if (!box) return
  // The distance is counted from the start of the gesture, not from the previous event, so small
  // errors do not add up. 30px at scale 1.5 is 20 points.
  const dx = (point.clientX - held.startClientX) / context.renderScale
  const dy = (point.clientY - held.startClientY) / context.renderScale
  const page = pageOf(context, box.pageNumber)
  // Only the record of a resize has origWidth, which tells the two gestures apart. The box is
  // changed in place, so the handlers and the remove function that hold it still mean the same
  // object.
  if ('origWidth' in held) {
    const start = { width: held.origWidth, height: held.origHeight }
    Object.assign(box, resized(box, start, dx, dy, held.keepRatio || event.shiftKey, page))
  } else Object.assign(box, moved(box, held.origX + dx, held.origY + dy, page))
  redrawSignOverlay()
  if (event.cancelable) event.preventDefault()
}

function release() {
  if (modules.signCtx) Object.assign(modules.signCtx, { dragging: null, resizing: null })
}

let bound = false
/**
 * The listeners stay on the document when the dialog closes, so one set is enough for every
 * opening; a second would handle each event twice. The handlers read modules.signCtx when an event
 * comes and so serve whichever dialog is open.
 */
export function listenForDrags() {
  if (bound) return
  bound = true
  document.addEventListener('mousemove', drag)
  document.addEventListener('mouseup', release)
  document.addEventListener('touchmove', drag, { passive: false }) // it keeps the page from scrolling
  document.addEventListener('touchend', release)
  document.addEventListener('touchcancel', release)
}

export function redrawSignOverlay() {
  const context = modules.signCtx
  const layer = element('signOverlay')
  if (!context || !layer) return
  const free = isPlacing(context)
  const picture = signaturePicture()
  // Finds the box by identity, not by id, and puts a new array in place of the old one.
  const remove = (box: SignBox) => {
    context.signatures = context.signatures.filter((one) => one !== box)
    redrawSignOverlay()
  }
  const pixels = (points: number) => `${points * context.renderScale}px`
  // The overlay lets the pointer through to the canvas, and each box takes it back with
  // pointer-events:auto, so a double click on a box places no second one. The delete button stops
  // its press from reaching grab, whose preventDefault would suppress the click on a touch screen.
  const one = (box: SignBox) =>
    html`<div
      class="position-absolute border border-2 border-primary sign-box"
      style="left:${pixels(box.x)};top:${pixels(box.y)};width:${pixels(box.widthPt)};height:${pixels(box.heightPt)};pointer-events:auto;touch-action:none;cursor:move;background:rgba(255,255,255,.6)"
      @mousedown=${(event: MouseEvent) => grab(event, box, 'move')}
      @touchstart=${(event: TouchEvent) => grab(event, box, 'move')}
    >
      ${
        picture
          ? html`<img alt="Chữ ký" src=${picture} draggable="false" class="w-100 h-100" style="object-fit:contain" />`
          : 'Chưa có ảnh chữ ký'
      }
      ${
        free
          ? html`<button
                type="button"
                class="btn btn-danger position-absolute p-0 lh-1"
                style="top:-14px;right:-14px;width:26px;height:26px;min-height:0"
                aria-label="Bỏ ô ký"
                title="Bỏ ô ký"
                @mousedown=${(event: Event) => event.stopPropagation()}
                @touchstart=${(event: Event) => event.stopPropagation()}
                @click=${() => remove(box)}
              >
                ×</button
              ><span
                class="position-absolute bg-primary sign-corner"
                title="Kéo để đổi cỡ"
                style="right:-9px;bottom:-9px;width:18px;height:18px;cursor:nwse-resize"
                @mousedown=${(event: MouseEvent) => grab(event, box, 'resize')}
                @touchstart=${(event: TouchEvent) => grab(event, box, 'resize')}
              ></span>`
          : ''
      }
    </div>`
  // Only boxes of the current page are drawn. lit-html reuses the elements of the last drawing, so
  // the box under a finger stays in the page: touch events go to the element where the touch began
  // and would not reach the document if it were replaced.
  render(context.signatures.filter(({ pageNumber }) => pageNumber === context.currentPage).map(one), layer)
}

publish({
  renderSignPage,
  _onSignCanvasClick: placeBoxAtClick,
  _bindSignDragHandlersOnce: listenForDrags,
  redrawSignOverlay,
})

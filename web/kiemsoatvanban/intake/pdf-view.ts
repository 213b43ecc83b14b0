// The pages of an opened PDF, each with its text over it: to be selected, searched and copied.
import type { PDFDocumentProxy } from 'pdfjs-dist'
import { drawNow } from '#components/screens'
import { showToast } from '#components/toast'
import { page } from '#kiemsoatvanban/page'
import { drawPage, pagePieces } from '#utils/papers/pdf-reading'
import { findPieces, type PdfPage, placeOf } from './core/pdf-text'
import { intake } from './state'

/**
 * Draws the pages of a PDF into one lasting container, each as a canvas with transparent text laid
 * over it. renderPdfPages builds the blocks in order; the first ones are drawn at once, the others
 * by an observer as they come near, and emptied when they leave. findInOriginalPdf marks spans of
 * the text layer, which exist whether or not the canvas is drawn. The viewport, the drawing and
 * the places of the texts must share this one scale, or the text would slide off its picture.
 */
const SCALE = 1.5

export const pdf = {
  /** Kept to draw its pages. */
  pdfDocObj: null as PDFDocumentProxy | null,
  pdfPageTexts: [] as PdfPage[],
}

export const pdfPagesContainer = document.createElement('div')
pdfPagesContainer.id = 'pdfPagesContainer'
pdfPagesContainer.style.width = 'max-content'
pdfPagesContainer.style.margin = '0 auto'

/** A drawn page takes some 5 MB of memory: those behind these are drawn when they come near, and forgotten again. */
const KEPT_DRAWN = 40
/**
 * Holds the pages behind KEPT_DRAWN alone. Being weak, it lets an entry go together with its block
 * once other pages have replaced it.
 */
const draws = new WeakMap<Element, () => Promise<unknown>>()
const near = new Set<Element>()
const busy = new Set<Element>()
let observer: IntersectionObserver | undefined

async function refreshPage(block: Element) {
  // A second run is not needed: the one under way looks at near again when its drawing is done.
  if (busy.has(block)) return
  busy.add(block)
  const canvas = block.querySelector('canvas')!
  try {
    if (near.has(block) && !canvas.width) await draws.get(block)!()
    // Asked after the await, since the page may have been scrolled away meanwhile. Width 0 frees
    // the bitmap and also marks the page as undrawn for the next run.
    if (!near.has(block)) canvas.width = 0
  } catch (error) {
    console.warn('[intake]', error) // the file may have been closed meanwhile
  } finally {
    busy.delete(block)
  }
}

function drawNearby(entries: IntersectionObserverEntry[]) {
  for (const { target, isIntersecting } of entries) {
    if (isIntersecting) near.add(target)
    else near.delete(target)
    void refreshPage(target)
  }
}

export function forgetPages() {
  observer?.disconnect()
  // A drawing still under way then finds its block missing from near and empties its canvas.
  near.clear()
  pdfPagesContainer.replaceChildren()
}

export async function renderPdfPages(document: PDFDocumentProxy, drawn?: (pages: number) => void) {
  forgetPages()
  // The root is the scrolling viewer, so the container must already stand in it. Pages count as
  // near from 1500 px outside its edges.
  observer = new IntersectionObserver(drawNearby, { root: pdfPagesContainer.parentElement, rootMargin: '1500px' })
  for (let number = 1; number <= document.numPages; number++) {
    pdfPagesContainer.append(await pageBlock(document, number))
    drawn?.(number)
  }
}

async function pageBlock(pdfDocument: PDFDocumentProxy, number: number) {
  const source = await pdfDocument.getPage(number)
  const viewport = source.getViewport({ scale: SCALE })
  const canvas = document.createElement('canvas')
  const [width, height] = [Math.floor(viewport.width), Math.floor(viewport.height)]
  const size = `width:${width}px;height:${height}px`
  // The size is fixed in CSS, so an emptied canvas keeps its room and the pages below do not jump.
  canvas.style.cssText = `display:block;${size}`
  const draw = () => drawPage(source, SCALE, canvas)
  const items = pdf.pdfPageTexts[number - 1]?.items ?? (await pagePieces(source))

  const layer = document.createElement('div')
  layer.className = 'pdf-text-layer'
  layer.style.cssText = `position:absolute;inset:0 auto auto 0;${size};overflow:hidden;opacity:.3;line-height:1`
  // One span for each item, in order, even where its text is empty: findInOriginalPdf picks spans
  // by the index of the item.
  for (const item of items) {
    const { left, top, size: letters } = placeOf(viewport.transform, item, SCALE)
    const piece = document.createElement('span')
    piece.textContent = item.str ?? ''
    piece.dataset.page = String(number)
    piece.style.cssText = `position:absolute;left:${left}px;top:${top}px;font-size:${letters}px;white-space:pre;color:transparent;cursor:text`
    layer.append(piece)
  }

  const block = document.createElement('div')
  block.id = `pdfPage${number}`
  block.className = 'pdf-page-wrapper position-relative bg-white shadow-sm mb-3'
  block.style.width = `${width}px`
  const caption = document.createElement('div')
  caption.className = 'text-center text-secondary py-1'
  caption.textContent = `Trang ${number} / ${pdfDocument.numPages}`
  block.append(canvas, layer, caption)
  if (number <= KEPT_DRAWN) await draw()
  else {
    canvas.width = 0
    draws.set(block, draw)
    observer?.observe(block)
  }
  return block
}

/** `original`: the pages; else the text. */
export function switchViewerTab(tab: string) {
  // Without pages to show, as for a Word file, a wish for the original ends at the text.
  intake.viewer = tab === 'original' && page.pdfBlobUrl ? 'original' : 'analysis'
  drawNow() // what is looked for in it next can only be scrolled to when it is seen
}

const MARK = 'pdf-highlight'

export function findInOriginalPdf(citation: string) {
  if (!page.pdfBlobUrl) return
  switchViewerTab('original')
  // Old marks go before the search, so a citation that is not found leaves none behind.
  for (const marked of pdfPagesContainer.querySelectorAll<HTMLElement>(`.${MARK}`)) {
    marked.classList.remove(MARK)
    marked.style.background = ''
  }
  const found = findPieces(pdf.pdfPageTexts, citation)
  if (!found) return showToast(`Không tìm thấy "${citation.slice(0, 30)}..." trong file gốc`, 'info')
  const texts = pdfPagesContainer.querySelectorAll<HTMLElement>(`#pdfPage${found.pageNum} .pdf-text-layer > span`)
  const marked = found.pieces.map((at) => texts[at]!)
  for (const piece of marked) {
    piece.classList.add(MARK)
    piece.style.background = 'rgb(255 193 7 / 50%)'
  }
  const view = pdfPagesContainer.parentElement!
  view.scrollIntoView({ block: 'nearest' })
  const top = marked[0]!.getBoundingClientRect().top - view.getBoundingClientRect().top
  // Leaves 100 px above the mark: with the view scrolled to 500 and the mark 300 px below its
  // upper edge, it scrolls to 700.
  view.scrollTo({ top: view.scrollTop + top - 100, behavior: 'smooth' })
}

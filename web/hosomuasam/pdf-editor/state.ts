// The PDF editor's documents and pages, what is selected, and the way back.
import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist'
import { copyAnnotation, type Annotation } from './core/annotations'

export interface SourceFile {
  name: string
  bytes: Uint8Array
  /** The document as the renderer has it open, and its pages. */
  document: PDFDocumentProxy
  pages: PDFPageProxy[]
}

export interface EditedPage {
  id: number
  /** Place of its document in `editor.sources`, and of the page in that; both from 0. */
  source: number
  pageOfSource: number
  /** Clockwise, beside the page's own rotation: 0, 90, 180, 270. */
  rotation: number
  annotations: Annotation[]
  /** Ticked in the side list. */
  isTicked: boolean
}

export type Tool = 'select' | 'text' | 'pen' | 'cover' | 'highlight' | 'frame'

export const editor = {
  sources: [] as SourceFile[],
  pages: [] as EditedPage[],
  zoom: 1,
  tool: 'select' as Tool,
  colour: '#0f172a',
  fontSize: 13,
  isBold: false,
  lineWidth: 2,
  /** The selected annotation: its page and its place there. */
  selected: null as { page: number; at: number } | null,
  undoSteps: [] as EditedPage[][],
  redoSteps: [] as EditedPage[][],
  fileName: 'tai-lieu',
  unsaved: false,
  /** The page in view. */
  pageInView: 0,
  overlay: null as HTMLElement | null,
}

let lastId = 0
export const idMoi = () => ++lastId

export const copyPage = (page: EditedPage): EditedPage => ({
  ...page,
  annotations: page.annotations.map(copyAnnotation),
})
const whole = () => editor.pages.map(copyPage)

const MAX_UNDO_STEPS = 60

/** Before a change. `before`: the pages as they were when a gesture began that has now changed something. */
export function keepForUndo(before: EditedPage[] = whole()) {
  editor.undoSteps.push(before)
  if (editor.undoSteps.length > MAX_UNDO_STEPS) editor.undoSteps.shift()
  editor.redoSteps = []
  editor.unsaved = true
}
export { whole as currentPages }

function step(from: EditedPage[][], to: EditedPage[][]) {
  const pages = from.pop()
  if (!pages) return
  to.push(whole())
  editor.pages = pages
  editor.selected = null
  editor.pageInView = Math.max(0, Math.min(editor.pageInView, pages.length - 1))
  editor.unsaved = true
}
export const undo = () => step(editor.undoSteps, editor.redoSteps)
export const redo = () => step(editor.redoSteps, editor.undoSteps)

/** The page as it is displayed, in points; `scale` for a picture of it. */
export function displayedFrame({ source, pageOfSource, rotation }: EditedPage, scale = 1) {
  const page = editor.sources[source]!.pages[pageOfSource]!
  return page.getViewport({ scale, rotation: (page.rotate + rotation) % 360 })
}

export const selectedAnnotation = () =>
  editor.selected ? editor.pages[editor.selected.page]?.annotations[editor.selected.at] : undefined

/** The ticked pages, else the one in view. */
export function affectedPages() {
  const ticked = editor.pages.filter(({ isTicked }) => isTicked)
  return ticked.length ? ticked : editor.pages.slice(editor.pageInView, editor.pageInView + 1)
}

// The PDF editor's documents and pages, what is selected, and the way back.
import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist'
import { copyAnnotation, type Annotation } from './core/annotations'

export interface SourceFile {
  ten: string
  bytes: Uint8Array
  /** The document as the renderer has it open, and its pages. */
  js: PDFDocumentProxy
  trang: PDFPageProxy[]
}

export interface EditedPage {
  id: number
  /** Place of its document in `T.nguon`, and of the page in that; both from 0. */
  nguon: number
  so: number
  /** Clockwise, beside the page's own rotation: 0, 90, 180, 270. */
  xoay: number
  chu: Annotation[]
  /** Ticked in the side list. */
  chon: boolean
}

export type Tool = 'chon' | 'chu' | 've' | 'che' | 'to' | 'khung'

export const editor = {
  nguon: [] as SourceFile[],
  trang: [] as EditedPage[],
  zoom: 1,
  cong: 'chon' as Tool,
  mau: '#0f172a',
  co: 13,
  dam: false,
  day: 2,
  /** The selected annotation: its page and its place there. */
  chonCt: null as { k: number; i: number } | null,
  lich: [] as EditedPage[][],
  lui: [] as EditedPage[][],
  tenRa: 'tai-lieu',
  chuaLuu: false,
  /** The page in view. */
  xem: 0,
  nen: null as HTMLElement | null,
}

let lastId = 0
export const idMoi = () => ++lastId

export const copyPage = (page: EditedPage): EditedPage => ({ ...page, chu: page.chu.map(copyAnnotation) })
const whole = () => editor.trang.map(copyPage)

const DEEPEST = 60

/** Before a change. `truoc`: the pages as they were when a gesture began that has now changed something. */
export function keepForUndo(before: EditedPage[] = whole()) {
  editor.lich.push(before)
  if (editor.lich.length > DEEPEST) editor.lich.shift()
  editor.lui = []
  editor.chuaLuu = true
}
export { whole as currentPages }

function step(from: EditedPage[][], to: EditedPage[][]) {
  const pages = from.pop()
  if (!pages) return
  to.push(whole())
  editor.trang = pages
  editor.chonCt = null
  editor.xem = Math.max(0, Math.min(editor.xem, pages.length - 1))
  editor.chuaLuu = true
}
export const undo = () => step(editor.lich, editor.lui)
export const redo = () => step(editor.lui, editor.lich)

/** The page as it is displayed, in points; `scale` for a picture of it. */
export function displayedFrame({ nguon, so, xoay }: EditedPage, scale = 1) {
  const page = editor.nguon[nguon]!.trang[so]!
  return page.getViewport({ scale, rotation: (page.rotate + xoay) % 360 })
}

export const selectedAnnotation = () =>
  editor.chonCt ? editor.trang[editor.chonCt.k]?.chu[editor.chonCt.i] : undefined

/** The ticked pages, else the one in view. */
export function affectedPages() {
  const ticked = editor.trang.filter(({ chon }) => chon)
  return ticked.length ? ticked : editor.trang.slice(editor.xem, editor.xem + 1)
}

// The PDF editor's documents and pages, what is selected, and the way back.
import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist'
import { banSaoChuThich, type ChuThich } from './core/annotations'

export interface Nguon {
  ten: string
  bytes: Uint8Array
  /** The document as the renderer has it open, and its pages. */
  js: PDFDocumentProxy
  trang: PDFPageProxy[]
}

export interface Trang {
  id: number
  /** Place of its document in `T.nguon`, and of the page in that; both from 0. */
  nguon: number
  so: number
  /** Clockwise, beside the page's own rotation: 0, 90, 180, 270. */
  xoay: number
  chu: ChuThich[]
  /** Ticked in the side list. */
  chon: boolean
}

export type CongCu = 'chon' | 'chu' | 've' | 'che' | 'to' | 'khung'

export const T = {
  nguon: [] as Nguon[],
  trang: [] as Trang[],
  zoom: 1,
  cong: 'chon' as CongCu,
  mau: '#0f172a',
  co: 13,
  dam: false,
  day: 2,
  /** The selected annotation: its page and its place there. */
  chonCt: null as { k: number; i: number } | null,
  lich: [] as Trang[][],
  lui: [] as Trang[][],
  tenRa: 'tai-lieu',
  chuaLuu: false,
  /** The page in view. */
  xem: 0,
  nen: null as HTMLElement | null,
}

let lastId = 0
export const idMoi = () => ++lastId

export const banSaoTrang = (page: Trang): Trang => ({ ...page, chu: page.chu.map(banSaoChuThich) })
const whole = () => T.trang.map(banSaoTrang)

const DEEPEST = 60

/** Before a change. `truoc`: the pages as they were when a gesture began that has now changed something. */
export function chup(before: Trang[] = whole()) {
  T.lich.push(before)
  if (T.lich.length > DEEPEST) T.lich.shift()
  T.lui = []
  T.chuaLuu = true
}
export { whole as trangBayGio }

function step(from: Trang[][], to: Trang[][]) {
  const pages = from.pop()
  if (!pages) return
  to.push(whole())
  T.trang = pages
  T.chonCt = null
  T.xem = Math.max(0, Math.min(T.xem, pages.length - 1))
  T.chuaLuu = true
}
export const hoanTac = () => step(T.lich, T.lui)
export const lamLai = () => step(T.lui, T.lich)

/** The page as it is displayed, in points; `scale` for a picture of it. */
export function khungNhin({ nguon, so, xoay }: Trang, scale = 1) {
  const page = T.nguon[nguon]!.trang[so]!
  return page.getViewport({ scale, rotation: (page.rotate + xoay) % 360 })
}

export const chuDangChon = () => (T.chonCt ? T.trang[T.chonCt.k]?.chu[T.chonCt.i] : undefined)

/** The ticked pages, else the one in view. */
export function trangBiTac() {
  const ticked = T.trang.filter(({ chon }) => chon)
  return ticked.length ? ticked : T.trang.slice(T.xem, T.xem + 1)
}

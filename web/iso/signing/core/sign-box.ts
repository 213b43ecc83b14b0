// Where signatures go on a page: boxes in PDF points from its top left corner, never beyond its edges.
export interface PageSize {
  width: number
  height: number
}
export interface SignBox {
  id: string
  /** `main`: the full signature; `initial`: a small mark. */
  type: 'main' | 'initial'
  pageNumber: number
  x: number
  y: number
  widthPt: number
  heightPt: number
  pageHeightPt: number
}
export const A4: PageSize = { width: 595, height: 842 }

const sizes = { main: { widthPt: 150, heightPt: 50 }, initial: { widthPt: 60, heightPt: 20 } }
const SMALLEST = { width: 30, height: 12 }

const within = (value: number, most: number) => Math.max(0, Math.min(value, most))

/** Centred on the point, or as near to it as the page allows. */
export function placed(type: SignBox['type'], x: number, y: number, page: PageSize) {
  const { widthPt, heightPt } = sizes[type]
  return {
    widthPt,
    heightPt,
    x: within(x - widthPt / 2, page.width - widthPt),
    y: within(y - heightPt / 2, page.height - heightPt),
  }
}

export const moved = ({ widthPt, heightPt }: SignBox, x: number, y: number, page = A4) => ({
  x: within(x, page.width - widthPt),
  y: within(y, page.height - heightPt),
})

/** From the size at the start of the drag and the way since then. At the page's edge a box may end below the smallest size. */
export function resized({ x, y }: SignBox, start: PageSize, dx: number, dy: number, keepRatio: boolean, page = A4) {
  let width = start.width + dx
  let height = start.height + dy
  const ratio = start.width / start.height
  if (keepRatio && Math.abs(dx) > Math.abs(dy)) height = width / ratio
  else if (keepRatio) width = height * ratio
  return {
    widthPt: Math.min(Math.max(SMALLEST.width, width), page.width - x),
    heightPt: Math.min(Math.max(SMALLEST.height, height), page.height - y),
  }
}

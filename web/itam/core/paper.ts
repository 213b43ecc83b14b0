// Where the pieces of the report stand on its A4 pages, in millimetres.

export const PAGE = { width: 210, height: 297, margin: 12, gap: 4 }
export const CONTENT = PAGE.width - 2 * PAGE.margin
const PRINTABLE = PAGE.height - 2 * PAGE.margin
const BOTTOM = PAGE.height - PAGE.margin

export interface Place {
  /** From 1. */
  page: number
  y: number
  width: number
  height: number
}

/**
 * `blocks` and `footer`: heights at full width. A block taller than a page is shrunk to one; the footer ends at the foot
 * of the last page, or of a page of its own.
 */
export function layOut(blocks: readonly number[], footer: number) {
  let page = 1
  let y = PAGE.margin
  const places = blocks.map((full): Place => {
    const height = Math.min(full, PRINTABLE)
    if (y > PAGE.margin && y + height > BOTTOM) {
      page++
      y = PAGE.margin
    }
    const place = { page, y, width: CONTENT * (height / full), height }
    y += height + PAGE.gap
    return place
  })
  const top = BOTTOM - footer
  if (y > top) page++
  return { places, footer: { page, y: top, width: CONTENT, height: footer } satisfies Place, pages: page }
}

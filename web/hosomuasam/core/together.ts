// Two clerks in one list of goods, each with the prices of another quotation.
import type { GoodsLine } from '#records/procurement'
import { saySame } from '#utils/merge'

const same = (one: unknown, other: unknown) => saySame({ one }, { one: other })

/** The lines with what each of them has changed, cell by cell; undefined where they would not go together. */
export function gopDongHang(shown: GoodsLine[], mine: GoodsLine[], stored: GoodsLine[]): GoodsLine[] | undefined {
  if (mine.length !== shown.length || stored.length !== shown.length) return undefined
  let together = true
  const cell = (was: unknown, own: unknown, theirs: unknown): unknown => {
    if (same(own, was)) return theirs
    if (same(theirs, was) || same(theirs, own)) return own
    const lists = [was, own, theirs]
    if (lists.every(Array.isArray))
      return [0, 1, 2].map((at) =>
        cell(...(lists.map((list: unknown[]) => list[at] ?? '') as [unknown, unknown, unknown])),
      )
    together = false
    return own
  }
  const lines = shown.map((was, at) => {
    const [own, theirs] = [mine[at]!, stored[at]!]
    if (same(own, was)) return theirs
    if (same(theirs, was)) return own
    // Other goods stand in this place by now: the line was taken out, or moved.
    if (own.ten !== was.ten || theirs.ten !== was.ten) together = false
    const names = Object.keys({ ...was, ...own, ...theirs }) as (keyof GoodsLine)[]
    return Object.fromEntries(
      names.map((name) => [name, cell(was[name], own[name], theirs[name]) ?? '']),
    ) as unknown as GoodsLine
  })
  return together ? lines : undefined
}

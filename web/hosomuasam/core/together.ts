// Two clerks in one package, each with the prices of another quotation, or with another document.
import type { GoodsLine, StoredFile } from '#records/procurement'
import { saySame } from '#utils/together/merge'

const same = (one: unknown, other: unknown) => saySame({ one }, { one: other })

/** The lines with what each of them has changed, cell by cell; undefined where they would not go together. */
export function mergeGoods(shown: GoodsLine[], mine: GoodsLine[], stored: GoodsLine[]): GoodsLine[] | undefined {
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

type ByDocument = Record<string, unknown>

/** Days, numbers and signed copies by their documents; undefined where both have changed the same one. */
export function mergeByDocument(shown: ByDocument = {}, mine: ByDocument = {}, stored: ByDocument = {}) {
  const both: ByDocument = {}
  for (const key of Object.keys({ ...shown, ...mine, ...stored })) {
    const isMine = same(stored[key], shown[key]) || same(stored[key], mine[key])
    if (!isMine && !same(mine[key], shown[key])) return undefined
    const value = isMine ? mine[key] : stored[key]
    if (value !== undefined) both[key] = value
  }
  return both
}

const byPath = (files: StoredFile[] = []): ByDocument => Object.fromEntries(files.map((file) => [file.path, file]))

/** Fields of a package that both have changed; undefined where that cannot go together. */
export function mergeField(name: string, shown: any, mine: any, stored: any): unknown {
  if (name === 'items') return mergeGoods(shown ?? [], mine, stored)
  if (name === 'tep_bg') {
    const files = mergeByDocument(byPath(shown), byPath(mine), byPath(stored))
    return files && Object.values(files)
  }
  if (!['ngay', 'so', 'da_ky', 'da_tai'].includes(name)) return undefined
  // Of a download only its day is told.
  return mergeByDocument(shown, mine, stored) ?? (name === 'da_tai' ? { ...stored, ...mine } : undefined)
}

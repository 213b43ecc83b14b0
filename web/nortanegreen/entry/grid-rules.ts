// The entry grid of a template: what was typed, what others changed meanwhile, and where the two disagree.
import type { ListedLine } from '#nortanegreen/api/contract'
import { tools } from '#nortanegreen/ui/tools'
import { copiedCells } from '#utils/page/clipboard'
import { pastedAmounts } from '#utils/numbers'

type Amount = number | null

export interface EntryGrid {
  /** `so_luong` is what entries are compared with; it follows the server. */
  dong: ListedLine[]
  /** What stands in each line's cell; null for an empty one. */
  nhap: Map<number, string | null>
  /** Cells that this person typed or pasted into. */
  daGo: Set<number>
  /** Cells that somebody else changed while this person had another value in them. */
  xungDot: Map<number, { cu: Amount; moi: Amount; donViCu?: string | null }>
}

/** An amount says nothing without its unit. */
const cungDonVi = (one: ListedLine, other: ListedLine) => (one.don_vi ?? '') === (other.don_vi ?? '')
const laMot = (one: ListedLine, other: ListedLine) => bangNhau(one.so_luong, other.so_luong) && cungDonVi(one, other)
const lech = (old: ListedLine, now: ListedLine) => ({
  cu: reference(old),
  moi: reference(now),
  ...(!cungDonVi(old, now) && { donViCu: old.don_vi ?? null }),
})

/** "1.234,5" and 1234.5 are equal; what is no number is equal to its own text alone. */
export function bangNhau(one: unknown, other: unknown) {
  const [a, b] = [tools.docSo(one), tools.docSo(other)]
  if (a === null || b === null) return a === b
  return Number.isNaN(a) || Number.isNaN(b) ? String(one) === String(other) : a === b
}

const reference = (line: ListedLine) => line.so_luong ?? null
const asText = (amount: Amount) => (amount === null ? null : tools.amountText(amount))

/** `before`: the grid as it was left without writing. What was typed stands in it again, and is compared anew. */
export function openGrid(lines: readonly ListedLine[], before?: EntryGrid): EntryGrid {
  const rows = lines.map((line) => ({ ...line }))
  const grid: EntryGrid = {
    dong: rows,
    nhap: new Map(rows.map((line) => [line.id, asText(reference(line))])),
    daGo: new Set(),
    xungDot: new Map(),
  }
  for (const line of rows) {
    const old = before?.daGo.has(line.id) && before.dong.find(({ id }) => id === line.id)
    if (!old) continue
    const text = before!.nhap.get(line.id) ?? null
    if (bangNhau(text, line.so_luong)) continue
    grid.nhap.set(line.id, text)
    grid.daGo.add(line.id)
    if (!laMot(old, line)) grid.xungDot.set(line.id, lech(old, line))
    else if (before!.xungDot.has(line.id)) grid.xungDot.set(line.id, before!.xungDot.get(line.id)!)
  }
  return grid
}

export const isChanged = (grid: EntryGrid, line: ListedLine) => !bangNhau(line.so_luong, grid.nhap.get(line.id))
export const thayDoi = (grid: EntryGrid) => grid.dong.filter((line) => isChanged(grid, line))

function dat({ nhap, daGo }: EntryGrid, id: number, typed: string) {
  nhap.set(id, typed.trim() || null)
  daGo.add(id)
}

export function typeIntoGrid(grid: EntryGrid, id: number, typed: string) {
  dat(grid, id, typed)
  grid.xungDot.delete(id)
}

/** A block copied from a spreadsheet, from the row `from` on; null when it is a single cell's text. */
export function pasteIntoGrid(grid: EntryGrid, from: number, block: string) {
  if (!/[\n\t]/.test(block)) return null
  const rows = copiedCells(block)
  const column = pastedAmounts(rows.map(([first = '']) => first))
  const cells = grid.dong.slice(from, from + rows.length)
  for (const [at, { id }] of cells.entries()) dat(grid, id, column[at]!)
  return { dan: cells.length, vuot: rows.length - cells.length }
}

/** Takes over what stands on the server now; answers the lines that followed it because nobody here had typed there. */
export function dongBo(grid: EntryGrid, lines: readonly ListedLine[]) {
  const now = new Map(lines.map((line) => [line.id, line]))
  const followed: number[] = []
  for (const line of grid.dong) {
    const found = now.get(line.id)
    if (!found || laMot(found, line)) continue
    const typedIn = grid.xungDot.get(line.id)?.donViCu ?? line.don_vi
    const [conflict, next] = [lech({ ...line, don_vi: typedIn }, found), reference(found)]
    Object.assign(line, { so_luong: next, don_vi: found.don_vi })
    if (!grid.daGo.has(line.id)) {
      grid.nhap.set(line.id, asText(next))
      grid.xungDot.delete(line.id)
      followed.push(line.id)
    } else if (bangNhau(grid.nhap.get(line.id), next)) grid.xungDot.delete(line.id)
    else grid.xungDot.set(line.id, conflict)
  }
  return followed
}

/** The server's values in place of this person's, in the cells that disagree. */
export function takeTheirValues(grid: EntryGrid, ids: readonly number[] = [...grid.xungDot.keys()]) {
  for (const id of ids) {
    const conflict = grid.xungDot.get(id)
    if (!conflict) continue
    grid.nhap.set(id, asText(conflict.moi))
    grid.xungDot.delete(id)
  }
}

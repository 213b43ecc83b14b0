// The entry grid of a template: what was typed, what others changed meanwhile, and where the two disagree.
import type { ListedLine } from '#nortanegreen/api/contract'
import { TI } from '#nortanegreen/ui/tools'

type Amount = number | null

export interface LuoiNhap {
  /** `so_luong` is what entries are compared with; it follows the server. */
  dong: ListedLine[]
  /** What stands in each line's cell; null for an empty one. */
  nhap: Map<number, string | null>
  /** Cells that this person typed or pasted into. */
  daGo: Set<number>
  /** Cells that somebody else changed while this person had another value in them. */
  xungDot: Map<number, { cu: Amount; moi: Amount }>
}

/** "1.234,5" and 1234.5 are equal; what is no number is equal to its own text alone. */
export function bangNhau(one: unknown, other: unknown) {
  const [a, b] = [TI.docSo(one), TI.docSo(other)]
  if (a === null || b === null) return a === b
  return Number.isNaN(a) || Number.isNaN(b) ? String(one) === String(other) : a === b
}

const reference = (line: ListedLine) => line.so_luong ?? null
const asText = (amount: Amount) => (amount === null ? null : TI.chuSo(amount))

/** `before`: the grid as it was left without writing. What was typed stands in it again, and is compared anew. */
export function moLuoi(lines: readonly ListedLine[], before?: LuoiNhap): LuoiNhap {
  const dong = lines.map((line) => ({ ...line }))
  const luoi: LuoiNhap = {
    dong,
    nhap: new Map(dong.map((line) => [line.id, asText(reference(line))])),
    daGo: new Set(),
    xungDot: new Map(),
  }
  for (const line of dong) {
    const old = before?.daGo.has(line.id) && before.dong.find(({ id }) => id === line.id)
    if (!old) continue
    const text = before!.nhap.get(line.id) ?? null
    if (bangNhau(text, line.so_luong)) continue
    luoi.nhap.set(line.id, text)
    luoi.daGo.add(line.id)
    if (!bangNhau(old.so_luong, line.so_luong)) luoi.xungDot.set(line.id, { cu: reference(old), moi: reference(line) })
    else if (before!.xungDot.has(line.id)) luoi.xungDot.set(line.id, before!.xungDot.get(line.id)!)
  }
  return luoi
}

export const daDoi = (luoi: LuoiNhap, line: ListedLine) => !bangNhau(line.so_luong, luoi.nhap.get(line.id))
export const thayDoi = (luoi: LuoiNhap) => luoi.dong.filter((line) => daDoi(luoi, line))

function dat({ nhap, daGo }: LuoiNhap, id: number, typed: string) {
  nhap.set(id, typed.trim() || null)
  daGo.add(id)
}

export function go(luoi: LuoiNhap, id: number, typed: string) {
  dat(luoi, id, typed)
  luoi.xungDot.delete(id)
}

/** A block copied from a spreadsheet, from the row `from` on; null when it is a single cell's text. */
export function dan(luoi: LuoiNhap, from: number, block: string) {
  if (!/[\n\t]/.test(block)) return null
  const rows = block.replaceAll('\r', '').split('\n')
  if (rows.at(-1) === '') rows.pop()
  const cells = luoi.dong.slice(from, from + rows.length)
  for (const [at, { id }] of cells.entries()) dat(luoi, id, rows[at]!.split('\t')[0]!)
  return { dan: cells.length, vuot: rows.length - cells.length }
}

/** Takes over what stands on the server now; answers the lines that followed it because nobody here had typed there. */
export function dongBo(luoi: LuoiNhap, lines: readonly ListedLine[]) {
  const now = new Map(lines.map((line) => [line.id, line]))
  const followed: number[] = []
  for (const line of luoi.dong) {
    const found = now.get(line.id)
    if (!found || bangNhau(found.so_luong, line.so_luong)) continue
    const [cu, moi] = [reference(line), reference(found)]
    line.so_luong = moi
    if (!luoi.daGo.has(line.id)) {
      luoi.nhap.set(line.id, asText(moi))
      luoi.xungDot.delete(line.id)
      followed.push(line.id)
    } else if (bangNhau(luoi.nhap.get(line.id), moi)) luoi.xungDot.delete(line.id)
    else luoi.xungDot.set(line.id, { cu, moi })
  }
  return followed
}

/** The server's values in place of this person's, in the cells that disagree. */
export function laySoCuaHo(luoi: LuoiNhap, ids: readonly number[] = [...luoi.xungDot.keys()]) {
  for (const id of ids) {
    const conflict = luoi.xungDot.get(id)
    if (!conflict) continue
    luoi.nhap.set(id, asText(conflict.moi))
    luoi.xungDot.delete(id)
  }
}

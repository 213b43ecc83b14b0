// Copies on the device that change row by row: a change writes its own text, not the whole copy (`copy-writing`).
import { copyDatabase, PART_MARK, COPY_PREFIX, COPY_STORE } from './catalog-store'
import { deviceValue } from '#utils/device-store'

/** It lies in an entry of its own and never changes: another text has another key. The copy's entry holds all but the texts. */
export interface CopyPiece {
  key: string
  text: string
}
/** So many are handed over at once: thousands would hold up the page. */
export const BATCH_SIZE = 16
export const placeOf = (name: string, key: string) => `${name}${PART_MARK}${key}`

export interface CopyParts {
  pieces: CopyPiece[]
  /** A newer copy that is not whole yet. */
  next?: { pieces: CopyPiece[] }
}
/** `work` over the pieces of both. */
export const withPieces = <Copy extends CopyParts>(copy: Copy, work: (piece: CopyPiece) => object): Copy => ({
  ...copy,
  pieces: copy.pieces.map(work),
  ...(copy.next && { next: { ...copy.next, pieces: copy.next.pieces.map(work) } }),
})
export const allOf = (copy?: CopyParts) => [...(copy?.pieces ?? []), ...(copy?.next?.pieces ?? [])]

/** `wanted`: only these pieces are read, the others come without their texts. */
export async function readParts<Copy extends CopyParts>(
  name: string,
  wanted: (held: Copy) => CopyPiece[] = allOf,
): Promise<Copy | undefined> {
  const read = (await copyDatabase())?.transaction(COPY_STORE)
  const held = (await read?.store.get(name).catch(() => undefined)) as Copy | undefined
  if (!read || !held?.pieces) return deviceValue<Copy>(COPY_PREFIX + name)
  const textOf = async ({ key }: CopyPiece) => [key, (await read.store.get(placeOf(name, key))) as string] as const
  const texts = new Map<string, string>()
  const all = wanted(held)
  // What goes on from an answer is still the same transaction.
  for (let at = 0; at < all.length; at += BATCH_SIZE)
    for (const [key, text] of await Promise.all(all.slice(at, at + BATCH_SIZE).map(textOf)).catch(() => []))
      texts.set(key, text)
  if (all.some(({ key }) => texts.get(key) === undefined)) return undefined // written by another version
  return withPieces(held, (piece) => ({ ...piece, text: texts.get(piece.key)! }))
}

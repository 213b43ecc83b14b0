// Copies on the device that change row by row: a change writes its own text, not the whole copy.
import { copyDatabase, PART_MARK, COPY_PREFIX, COPY_STORE } from './catalog-store'
import { deviceValue, keepOnDevice } from '#utils/device-store'

/** It lies in an entry of its own and never changes: another text has another key. The copy's entry holds all but the texts. */
export interface CopyPiece {
  key: string
  text: string
}
export const newPieceKey = () => Math.random().toString(36).slice(2)
/** So many are handed over at once: thousands would hold up the page. */
const BATCH_SIZE = 16
const placeOf = (name: string, key: string) => `${name}${PART_MARK}${key}`

export interface CopyParts {
  pieces: CopyPiece[]
  /** A newer copy that is not whole yet. */
  next?: { pieces: CopyPiece[] }
}
/** `work` over the pieces of both. */
const withPieces = <Copy extends CopyParts>(copy: Copy, work: (piece: CopyPiece) => object): Copy => ({
  ...copy,
  pieces: copy.pieces.map(work),
  ...(copy.next && { next: { ...copy.next, pieces: copy.next.pieces.map(work) } }),
})
const allOf = (copy?: CopyParts) => [...(copy?.pieces ?? []), ...(copy?.next?.pieces ?? [])]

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

/**
 * `next` makes the copy of what lies there by now, where pieces have no text; nothing is written when it answers nothing:
 * another tab was faster.
 */
export async function writeParts<Copy extends CopyParts>(
  name: string,
  next: (held: Copy | undefined) => Copy | undefined,
) {
  const db = await copyDatabase()
  if (!db) {
    const copy = next(deviceValue<Copy>(COPY_PREFIX + name))
    if (copy) keepOnDevice(COPY_PREFIX + name, copy)
    return
  }
  const change = db.transaction(COPY_STORE, 'readwrite')
  const held = (await change.store.get(name)) as Copy | undefined
  const writes: Promise<unknown>[] = [change.done]
  change.done.catch(() => {}) // it is told below
  const copy = next(held)
  if (copy) {
    const left = new Set(allOf(held).map(({ key }) => key))
    for (const { key, text } of allOf(copy)) {
      if (left.delete(key)) continue
      const written = change.store.put(text, placeOf(name, key))
      if (writes.push(written) % BATCH_SIZE === 0) await written.catch(() => {})
    }
    for (const key of left) writes.push(change.store.delete(placeOf(name, key)))
    writes.push(
      change.store.put(
        withPieces(copy, ({ text: _text, ...piece }) => piece),
        name,
      ),
    )
  }
  await Promise.all(writes)
}

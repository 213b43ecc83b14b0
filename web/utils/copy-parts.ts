// Copies on the device that change row by row: a change writes its own text, not the whole copy.
import { database, PART, prefix, store, writePieces } from './catalog-store'
import { deviceValue } from './device-store'

/** It lies in an entry of its own and never changes: another text has another key. The copy's entry holds all but the texts. */
export interface Piece {
  key: string
  text: string
}
export const newKey = () => Math.random().toString(36).slice(2)
/** So many are handed over at once: thousands would hold up the page. */
const AT_ONCE = 16
const placeOf = (name: string, key: string) => `${name}${PART}${key}`

export async function readParts<Copy extends { pieces: Piece[] }>(name: string): Promise<Copy | undefined> {
  const read = (await database())?.transaction(store)
  const held = (await read?.store.get(name).catch(() => undefined)) as Copy | undefined
  if (!read || !held?.pieces) return deviceValue<Copy>(prefix + name)
  const textOf = async ({ key }: Piece) => (await read.store.get(placeOf(name, key))) as string | undefined
  const texts = await Promise.all(held.pieces.map(textOf)).catch(() => [undefined])
  if (texts.includes(undefined)) return undefined // written by another version
  return { ...held, pieces: held.pieces.map((piece, at) => ({ ...piece, text: texts[at]! })) }
}

/** Nothing is written when `still` says no of what lies there by now: another tab was faster. */
export async function writeParts<Copy extends { pieces: Piece[] }>(
  name: string,
  copy: Copy,
  still: (held: Omit<Copy, 'pieces'> | undefined) => boolean,
) {
  const db = await database()
  if (!db) return writePieces(name, copy, still)
  const change = db.transaction(store, 'readwrite')
  const held = (await change.store.get(name)) as Copy | undefined
  const writes: Promise<unknown>[] = [change.done]
  change.done.catch(() => {}) // it is told below
  if (still(held)) {
    const left = new Set(held?.pieces?.map(({ key }) => key))
    for (const { key, text } of copy.pieces) {
      if (left.delete(key)) continue
      const written = change.store.put(text, placeOf(name, key))
      // What goes on from an answer is still the same transaction.
      if (writes.push(written) % AT_ONCE === 0) await written.catch(() => {})
    }
    for (const key of left) writes.push(change.store.delete(placeOf(name, key)))
    const pieces = copy.pieces.map(({ text: _text, ...piece }) => piece)
    writes.push(change.store.put({ ...copy, pieces }, name))
  }
  await Promise.all(writes)
}

// Writes the copies that `copy-parts` reads: apart from it, for at its start a page only reads.
import { claimCopies, copyDatabase, copyOwner, COPY_PREFIX, COPY_STORE } from './catalog-store'
import { allOf, BATCH_SIZE, type CopyParts, placeOf, withPieces } from './copy-parts'
import { deviceValue, keepOnDevice } from '#utils/device-store'

export const newPieceKey = () => Math.random().toString(36).slice(2)

/**
 * `next` makes the copy of what lies there by now, where pieces have no text; nothing is written when it answers nothing:
 * another tab was faster. Fails when somebody else has signed in since the `owner` read the rows.
 */
export async function writeParts<Copy extends CopyParts>(
  owner: string,
  name: string,
  next: (held: Copy | undefined) => Copy | undefined,
) {
  if (owner !== copyOwner()) throw new Error('Another account')
  await claimCopies(owner)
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

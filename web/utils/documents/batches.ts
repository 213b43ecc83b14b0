import { runTransaction, writeBatch, type Firestore, type WriteBatch } from '#utils/db'

/**
 * Writes for any number of items, some hundreds at a time. What `write` adds for one item (up to five documents) stays
 * together; a failure leaves the items of earlier batches written.
 */
export async function inBatches<Item>(
  store: Firestore,
  items: Iterable<Item>,
  write: (batch: WriteBatch, item: Item) => void,
  size = 400,
) {
  const all = [...items]
  for (let at = 0; at < all.length; at += size) {
    const batch = writeBatch(store)
    for (const item of all.slice(at, at + size)) write(batch, item)
    await batch.commit()
  }
  return all.length
}

/** The server judges a batch in one go, and everybody waits meanwhile: some milliseconds for each of their records. */
export const BATCH_SIZE = 100

/**
 * The same past the SDK's copy on the device, which costs a browser five milliseconds for each document. Nothing waits
 * for a network: without one it fails.
 */
export async function inTransactions<Item>(
  store: Firestore,
  items: Iterable<Item>,
  write: (batch: WriteBatch, item: Item) => void,
  size = BATCH_SIZE,
) {
  const all = [...items]
  for (let at = 0; at < all.length; at += size)
    await runTransaction(store, async (transaction) => {
      for (const item of all.slice(at, at + size)) write(transaction as unknown as WriteBatch, item) // the same writes
    })
  return all.length
}

/**
 * The same past what the server refuses: the other batches go on, and with `singly` also the other items of a refused
 * one. Answers how many were written, and what was left out. A lost network ends it.
 */
export async function inTransactionsThatGo<Item>(
  store: Firestore,
  items: readonly Item[],
  write: (batch: WriteBatch, item: Item) => void,
  { size = BATCH_SIZE, singly = false } = {},
) {
  const refused: { item: Item; error: unknown }[] = []
  let lost: unknown
  const commit = async (some: readonly Item[]) => {
    if (lost) throw lost as Error
    try {
      await inTransactions(store, some, write, size)
    } catch (error) {
      if (/unavailable|deadline/.test((error as { code?: string }).code ?? '')) lost = error
      throw error
    }
  }
  for (let at = 0; at < items.length; at += size) {
    const part = items.slice(at, at + size)
    try {
      await commit(part)
    } catch (error) {
      if (singly && !lost)
        for (const item of part) await commit([item]).catch((reason: unknown) => refused.push({ item, error: reason }))
      else refused.push(...part.map((item) => ({ item, error })))
    }
  }
  return { written: items.length - refused.length, refused }
}

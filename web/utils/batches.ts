import { runTransaction, writeBatch, type Firestore, type WriteBatch } from './db'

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

/**
 * The same past the SDK's copy on the device, which costs a browser five milliseconds for each document. Nothing waits
 * for a network: without one it fails.
 */
export async function inTransactions<Item>(
  store: Firestore,
  items: Iterable<Item>,
  write: (batch: WriteBatch, item: Item) => void,
  size = 400,
) {
  const all = [...items]
  for (let at = 0; at < all.length; at += size)
    await runTransaction(store, async (transaction) => {
      for (const item of all.slice(at, at + size)) write(transaction as unknown as WriteBatch, item) // the same writes
    })
  return all.length
}

// How the footprint's store reaches the documents.
import {
  collection,
  doc,
  type Firestore,
  getCountFromServer,
  getDocFromServer,
  onSnapshot,
  runTransaction,
  setDoc,
  writeBatch,
} from '#utils/db'
import { readMany, readNewest } from '#utils/lists/whole-collection'
import { same } from './entries'

/** Fields, with the document's id. */
export type StoredRecord = Record<string, unknown> & { id: string }

/** A document that is written with another one, or not at all: the log's entry of a change. */
export type AlsoWritten = [path: string, id: string, fields: object] | null

/** `seen`: what the person saw in these fields. */
export interface SeenChange {
  id: string
  fields: Record<string, unknown>
  seen: Record<string, unknown>
  /** The log's entry, by what stands there. */
  cung: (stored: Record<string, unknown>) => AlsoWritten
}

export function taoCauNoiCompat(firestore: Firestore) {
  const at = (path: string, id: string) => doc(firestore, `${path}/${id}`)
  const add = (to: { set: (...args: any[]) => unknown }, cung?: AlsoWritten) => {
    if (cung) to.set(at(cung[0], cung[1]), cung[2])
  }
  return {
    /** From the server: what is changed or deleted is what really stands there. */
    async layDoc(path: string, id: string): Promise<StoredRecord | null> {
      const found = await getDocFromServer(at(path, id))
      return found.exists() ? { ...found.data(), id: found.id } : null
    },

    /** Past the SDK, which would answer with what a listener of the page has heard so far. */
    async docs(path: string): Promise<StoredRecord[]> {
      const found = await readMany<object>(collection(firestore, path))
      return found.map(({ id, data }) => ({ ...data, id }))
    },

    dem: async (path: string) => (await getCountFromServer(collection(firestore, path))).data().count,

    /** The documents with the largest values of a field; of each only the named fields travel. */
    async moiNhat(path: string, field: string, most: number, fields: string[]): Promise<StoredRecord[]> {
      const found = await readNewest<object>(collection(firestore, path), field, most, fields)
      return found.map(({ id, data }) => ({ ...data, id }))
    },

    /**
     * The whole list, now and after every change: this page's own at once, others' when they arrive. It begins with the
     * server's list, since the device may hold only some of it.
     */
    theoDoi(path: string, callback: (records: StoredRecord[]) => void, failed: (error: Error) => void = console.error) {
      let known = false
      return onSnapshot(
        collection(firestore, path),
        { includeMetadataChanges: true },
        (snapshot) => {
          const first = !known && !snapshot.metadata.fromCache
          known ||= first
          if (known && (first || snapshot.docChanges().length))
            callback(snapshot.docs.map((one) => ({ ...one.data(), id: one.id })))
        },
        failed,
      )
    },

    /** False when the id is taken. */
    taoDoc: (path: string, id: string, fields: object, cung?: AlsoWritten) =>
      runTransaction(firestore, async (transaction) => {
        if ((await transaction.get(at(path, id))).exists()) return false
        transaction.set(at(path, id), fields)
        add(transaction, cung)
        return true
      }),
    /** For what is the person's own. */
    ghiDoc: (path: string, id: string, fields: object) => setDoc.later(at(path, id), fields),
    capNhatDoc(path: string, id: string, fields: Record<string, unknown>, cung?: AlsoWritten) {
      const batch = writeBatch(firestore).update(at(path, id), fields as object)
      add(batch, cung)
      return batch.commit()
    },
    /**
     * Each only where the fields in `seen` still have these values, or have the new ones already. Answers by id which fields
     * somebody else gave another value.
     */
    capNhatNeu: (path: string, changes: readonly SeenChange[]) =>
      runTransaction(firestore, async (transaction) => {
        const stored = await Promise.all(changes.map(({ id }) => transaction.get(at(path, id))))
        const conflicts: Record<string, Record<string, unknown>> = {}
        changes.forEach(({ id, fields, seen, cung }, index) => {
          const found = stored[index]!.data() as Record<string, unknown> | undefined
          const others = Object.entries(seen).filter(
            ([name, value]) =>
              !found || (name in found && !same(found[name], value) && !same(found[name], fields[name])),
          )
          if (others.length) {
            conflicts[id] = Object.fromEntries(others.map(([name]) => [name, found?.[name] ?? null]))
            return
          }
          transaction.update(at(path, id), fields as object)
          add(transaction, cung(found ?? {}))
        })
        return conflicts
      }),
    xoaDoc(path: string, id: string, cung?: AlsoWritten) {
      const batch = writeBatch(firestore).delete(at(path, id))
      add(batch, cung)
      return batch.commit()
    },
  }
}
export type Bridge = ReturnType<typeof taoCauNoiCompat>

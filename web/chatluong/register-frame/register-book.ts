// The records behind a register, with a copy on the device for days without a network.
import { canWait, holdChanges } from '#components/forms/held-records'
import { type ServerList, serverList } from '#components/tables/server-list'
import { showToast } from '#components/toast'
import type { FollowedName } from '#records/followed-names'
import type { Declaration } from '#records/declaration'
import type { RegisterRecord } from '#records/laboratory-registers'
import { heldRows } from '#chatluong/frame/held-rows'
import { completeRecord } from '#utils/documents/complete'
import { thisMoment } from '#utils/dates'
import {
  arrayRemove,
  arrayUnion,
  collection,
  type CollectionReference,
  db,
  deleteDoc,
  doc,
  type DocumentReference,
  runTransaction,
  serverTimestamp,
  setDoc,
  Timestamp,
  type Transaction,
  updateDoc,
} from '#utils/db'
import { keptCollection } from '#utils/lists/kept-collection'
import { merge as mergeTwo, isEqual } from '#utils/together/merge'
import { documentId } from '#utils/text'
import { refuseUnread } from '#utils/together/unread'
import { isOffline, whenSaved } from '#utils/documents/when-saved'

export type Stored<Row> = Row & { id: string }

export interface RecordBook<Row extends RegisterRecord> extends ServerList<Stored<Row>> {
  /**
   * Stores a record, new or as it was `before`: of a known one only what is different is written, so that what others
   * changed meanwhile stays. Answers whether the server has it; without a network it is sent later.
   */
  save: (row: Row, before?: Row) => Promise<{ entry: Stored<Row>; sent: boolean }>
  remove: (id: string) => Promise<void>
}

/** Files that were added or taken away are told one by one: two people may attach at the same time. */
export function listChange(before: unknown, after: unknown) {
  if (!Array.isArray(before) || !Array.isArray(after) || ![...before, ...after].every((one) => one?.duong)) return after
  const missing = (from: unknown[], list: unknown[]) => from.filter((one) => !list.some((other) => isEqual(one, other)))
  const added = missing(after, before)
  const gone = missing(before, after)
  if (!gone.length) return arrayUnion(...added)
  return added.length ? after : arrayRemove(...gone)
}

export const DELETED_ELSEWHERE = 'Hồ sơ này đã bị xóa trên máy khác.'

/** Somebody else was given the number a moment before. */
export class NumberTaken extends Error {}

/** Where a new record lies that gets this number: under the number itself, so that no other one gets it. */
export async function placeFor<Row extends RegisterRecord>(
  transaction: Transaction,
  all: CollectionReference,
  row: Row,
  numberOf: (row: Row) => string,
  written: object,
) {
  const place = doc(all, documentId(numberOf(row)))
  const there = (await transaction.get(place)).data() as Row | undefined
  // The client sends a transaction again when it has not heard of its end: then this very record is there.
  const isWritten = () => Object.entries(written).every(([field, value]) => isEqual(there![field as keyof Row], value))
  if (!there || isWritten()) return place
  if (numberOf(there) === numberOf(row)) throw new NumberTaken()
  return doc(all) // that one has been given another number since
}

/** Before somebody approves it: the record must still say what he was `shown`. */
export async function refuseOther(transaction: Transaction, place: DocumentReference, shown: RegisterRecord) {
  const stored = (await transaction.get(place)).data()
  if (!stored) throw new Error(DELETED_ELSEWHERE)
  refuseUnread({ ...shown, buocTiep: undefined }, { ...stored, buocTiep: undefined })
}

/**
 * `whenSaved` for a new record with a number. While the network was away a colleague may have got that: the server gives the next one,
 * and the writer hears it.
 */
export async function whenNumberSaved<Row extends { id: string }>(
  row: Row,
  numberOf: (row: Row) => string,
  write: Promise<unknown>,
  list: Pick<ServerList<Row>, 'load' | 'byId'>,
) {
  const sent = await whenSaved(write)
  async function arrived() {
    const now = (await list.load()) && list.byId(row.id)
    const [before, after] = [row, now || row].map(numberOf)
    if (before === after) return
    const next = 'Sửa số cũ ở bản in và ở phiếu đã ghi nó.'
    showToast(`Số ${before} đã có người khác dùng lúc mất mạng, nay phiếu của bạn mang số ${after}. ${next}`, 'warning')
  }
  if (!sent) write.then(arrived, () => {}) // a refusal is told by `whenSaved`
  return sent
}

export const copyOf = <Value>(value: Value) => JSON.parse(JSON.stringify(value)) as Value

/** Without the blanks around what was typed. */
export const trimmed = <Row extends object>(row: Row) =>
  Object.fromEntries(
    Object.entries(row).map(([name, value]) => [name, typeof value === 'string' ? value.trim() : value]),
  ) as Row

export interface BookOptions<Row extends object> {
  /** Of the collection: what older records lack, one of which would stop the whole list. */
  holds?: Declaration<Row>
  /** How two records compare after a reading. */
  order?: (a: Row, b: Row) => number
  /** `createdAt` and `updatedAt` by the server's clock instead of ISO texts. */
  serverTimes?: boolean
  /** The number by which people call a record: two new ones never get the same. Not so without a network. */
  numberOf?: (row: Row) => string
  /** Ids of new records; else the database chooses them. */
  newId?: (row: Row) => string
  /** Lists that several people edit: what one has made of such a list, put together with what is stored by now. */
  merge?: {
    [Field in keyof Row]?: (before: Row[Field] | undefined, mine: Row[Field], stored: Row[Field]) => Row[Field]
  }
}

export function recordBook<Row extends RegisterRecord>(
  name: FollowedName,
  options: BookOptions<Row> = {},
): RecordBook<Row> {
  const { holds, order, serverTimes, newId, numberOf, merge = {} } = options
  const { kept, stored } = keptCollection<Stored<Row>>(name)
  const renewed = holds?.lacking && (() => body.rows.forEach((row) => Object.assign(row, completeRecord(holds, row))))
  const showKept = async (): Promise<void> => body.fill(held(await kept()))
  const held: (stored: Stored<Row>[]) => Stored<Row>[] = heldRows(name, showKept, () => body.load())
  const body: ServerList<Stored<Row>> = serverList(name, {
    read: async () => {
      const found = await stored()
      return found && held(found)
    },
    copy: async () => held(await kept()),
    order,
    renewed,
  })
  const book: RecordBook<Row> = Object.assign(body, {
    async save(row: Row, before?: Row) {
      const { id: known, buocTiep: _ticks, ...data } = copyOf(row)
      const shown = serverTimes ? Timestamp.now() : thisMoment().toISOString()
      const now = serverTimes ? serverTimestamp() : shown
      const all = collection(db, name)
      let place = doc(all, ...[known ?? newId?.(row)].filter((id) => id !== undefined))
      if (!known) {
        let whole = { ...data, createdAt: now, updatedAt: now }
        let isSent = false
        const store = async (transaction: Transaction) => {
          const at = await placeFor(transaction, all, row, numberOf!, whole)
          isSent = true
          transaction.set(at, whole)
          return { at, whole }
        }
        function later() {
          const write = setDoc.later(place, whole)
          return numberOf ? whenNumberSaved({ ...row, id: place.id }, numberOf, write, book) : whenSaved(write)
        }
        // Pressed again it has the next number: its own stands there.
        const entered = { name, typed: Object.values(data).filter((value) => value !== numberOf?.(row)) }
        const numbered = () =>
          runTransaction(db, store, { entered }).then(
            (stored) => {
              ;({ at: place, whole } = stored)
              return true
            },
            (error: unknown) => {
              if (!isOffline(error) || isSent) throw error // it may stand there under its number
              place = doc(all)
              return later()
            },
          )
        const sent = await (numberOf && !book.problem ? numbered() : later())
        const entry = { ...whole, createdAt: shown, updatedAt: shown, id: place.id } as unknown as Stored<Row>
        book.rows.unshift(entry)
        return { entry, sent }
      }
      const old = (before ?? {}) as Record<string, unknown>
      const changed = Object.entries(data).filter(([field, value]) => !isEqual(value, old[field]))
      const update = Object.fromEntries(changed.map(([field, value]) => [field, listChange(old[field], value)]))
      const isFiles = (field: string) => update[field] !== (data as Record<string, unknown>)[field]
      const together = changed.flatMap(([field]) => (field in merge || !isFiles(field) ? field : []))
      const merged: Record<string, unknown> = {}
      /** As others have left it. */
      let theirs: object = {}
      const putTogether = () =>
        runTransaction(db, async (transaction) => {
          const stored = (await transaction.get(place)).data()
          if (!stored) throw new Error(DELETED_ELSEWHERE)
          theirs = stored
          for (const field of together) {
            const [shown, mine, now] = [old, data as Record<string, unknown>, stored].map((one) => one[field])
            const put = (merge as Record<string, ((...versions: unknown[]) => unknown) | undefined>)[field]
            merged[field] = put ? put(shown, mine, now) : mergeTwo({ shown, mine, stored: now })
          }
          transaction.update(place, { ...update, ...merged, updatedAt: now })
          return true
        })
      let isHeld = false
      const alone = () => {
        isHeld = changed.every(([field, value]) => !isFiles(field) && canWait(value))
        const own = { ...Object.fromEntries(changed), ...('updatedBy' in data && { updatedBy: data.updatedBy }) }
        return isHeld
          ? holdChanges(place, own, { ...(before ?? book.byId(known)) })
          : updateDoc(place, { ...update, updatedAt: now }).then(() => true)
      }
      const needsLine = together.some((field) => field in merge)
      const sent = await (needsLine || !book.problem
        ? putTogether().catch((error: unknown) => {
            if (needsLine || !isOffline(error)) throw error
            return alone()
          })
        : alone())
      if (isHeld) await showKept()
      const entry = book.byId(known) ?? ({ id: known } as Stored<Row>)
      if (isHeld) return { entry, sent }
      Object.assign(entry, theirs, Object.fromEntries(changed), merged, { updatedAt: shown })
      return { entry, sent }
    },
    async remove(id: string) {
      await deleteDoc(doc(db, name, id))
      book.drop(id)
    },
  })
  return book
}

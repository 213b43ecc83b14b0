// The laboratory's records in the register that it shares with the management system, as a `recordBook`. What still lies in
// an older register of the laboratory moves over, once and under the same id.
import { holdChanges } from '#components/forms/held-records'
import { type ServerList, serverList } from '#components/tables/server-list'
import type { RegisterRecord } from '#records/laboratory-registers'
import { ISO_NCRS, type Moved, type SharedFields } from '#records/shared-register'
import { changesOf } from '#chatluong/frame/core/merge'
import { keepListOnDevice, keptRows } from '#chatluong/frame/device'
import { writeCountOf } from '#utils/documents/change-stamps'
import {
  collection,
  db,
  doc,
  getDocsFromServer,
  query,
  runTransaction,
  serverTimestamp,
  Timestamp,
  type Transaction,
  where,
  writeBatch,
} from '#utils/db'
import { me } from '#utils/me'
import { isOffline } from '#utils/documents/when-saved'
import { allSent, readMany, type Conditions } from '#utils/lists/whole-collection'
import { forgetAction } from '#chatluong/registers/complaints/complaint-actions'
import { thisMoment } from '#utils/dates'
import { copyOf, DELETED_ELSEWHERE, placeFor, type RecordBook, whenNumberSaved, type Stored } from './register-book'

export interface SharedBook<Row extends RegisterRecord> {
  labKind: SharedFields['labKind']
  /** The older register; also the key of the device's copy. */
  older: string
  /**
   * The shared fields of a record, made of its own as they are stored after the save. Only those are written whose own
   * fields have changed, unless the laboratory `overrules` what the others have made of them meanwhile.
   */
  shared: (row: Row) => Omit<SharedFields, 'domain' | 'labKind' | 'standard'>
  overrules?: boolean
  /** A stored document as the laboratory sees it, where that differs. */
  fromShared?: (stored: Stored<Row>) => Stored<Row>
  /** Its own fields as they are stored, where that differs. */
  toShared?: (row: Partial<Row>) => object
  order?: (a: Row, b: Row) => number
  /** The id of a new record that may exist only once, made of its cause. */
  idOf?: (row: Row) => string | undefined
  /** The number by which people call a record: two new ones never get the same. Not so without a network. */
  numberOf?: (row: Row) => string
  /** `createdAt` and `updatedAt` by the server's clock instead of ISO texts. */
  serverTimes?: boolean
}

/** A batch, or a transaction. */
export type Batch = Pick<ReturnType<typeof writeBatch>, 'set' | 'update'>
/** Writes what belongs to a new record, in the same batch. */
type Also = (batch: Batch, id: string) => void
export interface SharedRecords<Row extends RegisterRecord> extends RecordBook<Row> {
  save: (row: Row, before?: Row, also?: Also) => Promise<{ entry: Stored<Row>; sent: boolean }>
}

/** Two writes each: a batch may hold 500. */
const BATCH_SIZE = 200

/** Still in the older register only: its next save moves it. */
type Legacy = { _legacy?: boolean; createdBy?: string }

const different = (now: object, before: object) =>
  Object.fromEntries(
    Object.entries(now).filter(([field, value]) => value !== (before as Record<string, unknown>)[field]),
  )

/** Without a network the device holds it, where it `mayWait`. */
async function storeOrHold(store: () => Promise<void>, hold: () => Promise<boolean>, mayWait = () => true) {
  if (globalThis.navigator?.onLine === false && mayWait()) return hold()
  try {
    await store()
    return true
  } catch (error) {
    if (!isOffline(error) || !mayWait()) throw error
    return hold()
  }
}

export function sharedBook<Row extends RegisterRecord>(options: SharedBook<Row>): SharedRecords<Row> {
  const {
    labKind,
    older,
    shared,
    overrules,
    fromShared = (one) => one,
    toShared = (row) => row,
    order,
    idOf,
    numberOf,
    serverTimes,
  } = options
  const all = collection(db, ISO_NCRS)
  const userId = () => me.id || null

  const common = (row: Row) => ({ domain: 'lab17025', labKind, standard: '17025', ...shared(row) })
  const time = () => (serverTimes ? Timestamp.now() : thisMoment().toISOString())
  const now = () => (serverTimes ? serverTimestamp() : time())
  const noted = () => ({ migratedToIsoNCRs: true, migratedAt: thisMoment().toISOString() })

  /** Moves what the older register still holds, and answers it; what could not be moved is marked. */
  async function moveOlder(known: ReadonlySet<string>) {
    const { docs } = await getDocsFromServer(collection(db, older))
    const left = docs
      .map((one) => ({ ...one.data(), id: one.id }) as Stored<Row> & Moved)
      .filter(({ id, migratedToIsoNCRs }) => !known.has(id) && !migratedToIsoNCRs)
    const moved: Stored<Row>[] = []
    for (let at = 0; at < left.length; at += BATCH_SIZE) {
      const part = left.slice(at, at + BATCH_SIZE)
      const mark = noted()
      const batch = writeBatch(db)
      for (const { id, ...row } of part) {
        const createdBy = (row as { createdBy?: string }).createdBy ?? userId()
        const from = { createdBy, migratedFrom: older, migratedAt: mark.migratedAt }
        const record = row as unknown as Row
        batch.set(doc(db, ISO_NCRS, id), { ...toShared(record), ...common(record), ...from })
        batch.update(doc(db, older, id), mark)
      }
      try {
        await batch.commit()
        moved.push(...part.map((row) => ({ ...row, migratedFrom: older })))
      } catch (error) {
        console.warn(`[${older}] chưa chuyển được sang sổ chung:`, (error as Error).message)
        moved.push(...part.map((row) => ({ ...row, _legacy: true })))
      }
    }
    return moved
  }

  async function read() {
    const own: Conditions = [
      ['domain', '==', 'lab17025'],
      ['labKind', '==', labKind],
    ]
    const asSdk = async () => {
      const { docs } = await getDocsFromServer(query(all, ...own.map((one) => where(...one))))
      return docs.map((one) => ({ id: one.id, data: one.data() as Stored<Row> }))
    }
    // The SDK would store hundreds of them in one go, but it alone knows what still waits here.
    const ask = () => allSent().then(() => readMany<Stored<Row>>(all, own), asSdk)
    const before = writeCountOf(ISO_NCRS)
    let records = await ask()
    if (writeCountOf(ISO_NCRS) !== before) records = await ask() // saved on this page meanwhile
    const found = records.map(({ id, data }) => fromShared({ ...data, id } as Stored<Row>))
    const moved = await moveOlder(new Set(found.map(({ id }) => id))).catch((error: Error) => {
      console.warn(`[${older}]`, error.message)
      return []
    })
    return [...found, ...moved]
  }

  /** Stores only what was changed, on top of what others have made of the record meanwhile. */
  async function change(id: string, mine: Partial<Row>, before: Row) {
    const place = doc(all, id)
    let record = before
    function fieldsOver(stored: Row) {
      const changes = changesOf(mine, before, stored)
      record = { ...stored, ...changes }
      return { ...toShared(changes), ...different(common(record), overrules ? {} : common(stored)) }
    }
    const store = () =>
      runTransaction(db, async (transaction) => {
        const stored = (await transaction.get(place)).data()
        // What the management system has deleted does not come back in parts.
        if (!stored) throw new Error(DELETED_ELSEWHERE)
        transaction.update(place, { ...fieldsOver(fromShared({ ...stored, id } as Stored<Row>)), updatedAt: now() })
      })
    const hold = () => holdChanges(place, fieldsOver(before), { ...toShared(before), ...common(before) })
    const sent = await storeOrHold(store, hold)
    return { id, record, sent }
  }

  /** Where the one record of this cause will lie. */
  async function placeOf(cause: string, transaction: Transaction) {
    for (let nth = 1; ; nth++) {
      const place = doc(all, nth > 1 ? `${cause}_${nth}` : cause)
      const there = (await transaction.get(place)).data() as (Row & SharedFields) | undefined
      if (!there) return place
      // A record that was given another cause since leaves this one free, but not its id.
      if (idOf!(there) === cause) throw new Error(`việc này đã có phiếu ${there.ncrCode ?? ''}`.trim())
    }
  }

  /** Stores a whole record: a new one, or one that was `left` in the older register. */
  async function add(row: Row, record: Partial<Row>, left?: Stored<Row> & Legacy, also?: Also) {
    const cause = left ? undefined : idOf?.(row)
    const own = left ? doc(all, left.id) : doc(all)
    const updatedAt = now()
    const made = { createdAt: left?.createdAt ?? updatedAt, createdBy: left?.createdBy ?? userId() }
    const fields = { ...toShared(record), ...common(row), ...made, updatedAt, ...(left && { migratedFrom: older }) }
    let id = own.id
    function write(to: Batch, place = own) {
      id = place.id
      to.set(place, fields, { merge: true })
      if (left) to.set(doc(db, older, id), noted(), { merge: true })
      also?.(to, id)
    }
    let mayWait = !cause // whether it has its record already is known by the server alone
    const store = () =>
      runTransaction(db, async (transaction) => {
        const numbered = !left && numberOf && (await placeFor(transaction, all, row, numberOf, fields))
        if (numbered) mayWait = false // it may stand there under its number
        write(transaction as unknown as Batch, cause ? await placeOf(cause, transaction) : numbered || own)
      })
    function hold() {
      const batch = writeBatch(db)
      write(batch)
      return whenNumberSaved({ ...row, id }, (one) => shared(one).ncrCode, batch.commitLater(), book)
    }
    const sent = await storeOrHold(store, hold, () => mayWait)
    return { id, record, sent }
  }

  const keep = () => void keepListOnDevice(older, book.rows, true)
  const body: ServerList<Stored<Row>> = serverList(ISO_NCRS, {
    read,
    copy: () => keptRows<Stored<Row>>(older),
    arrived: keep,
    order,
  })
  const book: SharedRecords<Row> = Object.assign(body, {
    async save(row: Row, before?: Row, also?: Also) {
      const mine: Partial<Row> = copyOf({ ...row, id: undefined, buocTiep: undefined, _legacy: undefined })
      const entry = book.byId(row.id) as (Stored<Row> & Legacy) | undefined
      const isThere = row.id && !entry?._legacy
      const { id, record, sent } = await (isThere ? change(row.id!, mine, before!) : add(row, mine, entry, also))
      book.put(id, { ...record, createdAt: entry?.createdAt ?? time(), updatedAt: time(), _legacy: undefined })
      for (const one of [row, before]) if (one) forgetAction(shared(one).ncrCode)
      keep()
      return { entry: book.byId(id)!, sent }
    },
    /** With the note on the older record, in one write: it must not come back. */
    async remove(id: string) {
      const batch = writeBatch(db)
      batch.delete(doc(db, ISO_NCRS, id))
      const entry = book.byId(id) as (Legacy & { migratedFrom?: string }) | undefined
      if (entry?._legacy || entry?.migratedFrom)
        batch.set(doc(db, older, id), { ...noted(), deletedFromIsoNCRs: true }, { merge: true })
      await batch.commit()
      book.drop(id)
      keep()
    },
  })
  return book
}

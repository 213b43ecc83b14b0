// The laboratory's records in the register that it shares with the management system, as a `recordBook`. What still lies in
// an older register of the laboratory moves over, once and under the same id.
import { canWait, holdChanges } from '#components/forms/held-records'
import { redraw } from '#components/screens'
import { type ServerList, serverList } from '#components/tables/server-list'
import type { RegisterRecord } from '#records/laboratory-registers'
import { ISO_NCRS, type Moved, type SharedFields } from '#records/shared-register'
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
  where,
  writeBatch,
} from '#utils/db'
import { me } from '#utils/me'
import { merge } from '#utils/together/merge'
import { isOffline, whenSaved } from '#utils/documents/when-saved'
import { allSent, readMany, type Conditions } from '#utils/lists/whole-collection'
import { forgetAction } from '#chatluong/registers/complaints/complaint-actions'
import { thisMoment } from '#utils/dates'
import { copyOf, DELETED_ELSEWHERE, listChange, placeFor, type RecordBook, type Stored } from './register-book'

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
export interface SharedRecords<Row extends RegisterRecord> extends RecordBook<Row> {
  /** `also` writes what belongs to the record, in the same batch. */
  save: (
    row: Row,
    before?: Row,
    also?: (batch: Batch, id: string) => void,
  ) => Promise<{ entry: Stored<Row>; sent: boolean }>
}

/** Two writes each: a batch may hold 500. */
const BATCH_SIZE = 200

/** Still in the older register only: its next save moves it. */
type Legacy = { _legacy?: boolean }

/** A form shows an empty field where the record has none. */
const filled = (value: unknown) => JSON.stringify(value === '' ? null : (value ?? null))

const different = (now: object, before: object) =>
  Object.fromEntries(
    Object.entries(now).filter(([field, value]) => value !== (before as Record<string, unknown>)[field]),
  )

export function sharedBook<Row extends RegisterRecord>(options: SharedBook<Row>): SharedRecords<Row> {
  const {
    labKind,
    older,
    shared,
    overrules,
    fromShared = (one) => one,
    toShared = (row) => row,
    order,
    serverTimes,
  } = options
  const userId = () => me.id || null

  const common = (row: Row) => ({ domain: 'lab17025', labKind, standard: '17025', ...shared(row) })
  const time = () => (serverTimes ? Timestamp.now() : thisMoment().toISOString())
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
    const all = collection(db, ISO_NCRS)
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

  const keep = () => void keepListOnDevice(older, book.rows, true)
  const body: ServerList<Stored<Row>> = serverList(ISO_NCRS, {
    read,
    copy: () => keptRows<Stored<Row>>(older),
    arrived: keep,
    order,
  })
  const book: SharedRecords<Row> = Object.assign(body, {
    async save(row: Row, before?: Row, also?: (batch: Batch, id: string) => void) {
      const { id: known, buocTiep: _ticks, _legacy: _mark, ...data } = copyOf(row) as Row & Legacy
      const all = collection(db, ISO_NCRS)
      const cause = known ? undefined : options.idOf?.(row)
      const { numberOf } = options
      let place = known || cause ? doc(all, (known || cause)!) : doc(all)
      const entry = book.byId(known) as (Stored<Row> & Legacy & { createdBy?: string }) | undefined
      const whole = !known || entry?._legacy
      const old = (before ?? {}) as Record<string, unknown>
      const changed = Object.entries(data).filter(([field, value]) => whole || filled(value) !== filled(old[field]))
      const now = serverTimes ? serverTimestamp() : time()
      const own = toShared(
        Object.fromEntries(
          changed.map(([field, value]) => [field, whole ? value : listChange(old[field], value)]),
        ) as Partial<Row>,
      )
      let merged = { ...entry, ...Object.fromEntries(changed) } as Row

      function write(to: Batch, stored?: Row) {
        const theirs = stored ?? before
        const there = (stored ?? {}) as Record<string, unknown>
        const put = ([field, mine]: [string, unknown]) => [
          field,
          merge({ shown: old[field], mine, stored: there[field] }),
        ]
        const next = Object.fromEntries(stored && !whole ? changed.map(put) : changed) as Partial<Row>
        if (theirs) merged = { ...theirs, ...next }
        const fields = {
          ...(stored && !whole ? toShared(next) : own),
          ...(whole || overrules || !theirs ? common(whole ? row : merged) : different(common(merged), common(theirs))),
          updatedAt: now,
          ...(!known && { createdAt: now, createdBy: userId() }),
          ...(entry?._legacy && {
            createdAt: entry.createdAt ?? now,
            createdBy: entry.createdBy ?? userId(),
            migratedFrom: older,
          }),
        }
        // A record that the management system has deleted does not come back in parts.
        if (whole) to.set(place, fields, { merge: true })
        else to.update(place, fields)
        if (entry?._legacy) to.set(doc(db, older, place.id), noted(), { merge: true })
        also?.(to, place.id)
      }

      let isSent = false
      /** On top of what others have stored meanwhile. */
      const together = () =>
        runTransaction(db, async (transaction) => {
          if (!known && numberOf) place = await placeFor(transaction, all, row, numberOf, { ...own, createdAt: now })
          let there: object | undefined
          for (let nth = 1; ; nth++) {
            if (cause) place = doc(all, nth > 1 ? `${cause}_${nth}` : cause)
            there = (await transaction.get(place)).data()
            // A record that was given another cause since leaves this one free, but not its id.
            if (!cause || !there || options.idOf?.(there as Row) === cause) break
          }
          if (cause && there)
            throw new Error(`việc này đã có phiếu ${(there as { ncrCode?: string }).ncrCode ?? ''}`.trim())
          if (!whole && !there) throw new Error(DELETED_ELSEWHERE)
          isSent = true
          write(transaction as unknown as Batch, there && fromShared({ ...there, id: place.id } as Stored<Row>))
        })
      const alone = () => {
        const plain = toShared(Object.fromEntries(changed) as Partial<Row>)
        const shown = before ?? entry
        if (!whole && shown && canWait(plain)) {
          merged = { ...shown, ...Object.fromEntries(changed) }
          return holdChanges(place, { ...plain, ...common(merged) }, { ...toShared(shown), ...common(shown) })
        }
        if (!known && numberOf) place = doc(all)
        const batch = writeBatch(db)
        write(batch)
        return whole ? whenSaved(batch.commitLater()) : batch.commit().then(() => true)
      }
      // Whether a cause has its record already is known by the server alone.
      const offline = globalThis.navigator?.onLine === false && !cause
      const sent = offline
        ? await alone()
        : await together().then(
            () => true,
            (error: unknown) => {
              // A new one may stand there under its number.
              if (cause || !isOffline(error) || (isSent && !known && numberOf)) throw error
              return alone()
            },
          )
      const stored = entry ?? ({ id: place.id, createdAt: time() } as unknown as Stored<Row>)
      Object.assign(stored, merged, { id: place.id, createdAt: stored.createdAt ?? time(), updatedAt: time() })
      delete (stored as Legacy)._legacy
      if (!entry) book.rows.unshift(stored)
      for (const one of [row, before]) if (one) forgetAction(shared(one).ncrCode)
      keep()
      redraw()
      return { entry: stored, sent }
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

// Records that a form saved without a network: new ones, and what was changed in stored ones. No screens in it:
// other pages send it, too.
import { thisMoment } from '#utils/dates'
import { theirsStays } from '#utils/together/both-told'
import { db, deleteField, doc, runTransaction, serverTimestamp } from '#utils/db'
import { dryRubber } from '#utils/dry-rubber'
import { fieldAt, withFields } from '#utils/documents/field-at'
import { entryOf, type TypedForm } from './outbox'

type Fields = Record<string, unknown>

export interface LateRecord {
  collection: string
  id: string
  isNew: boolean
  /** By path. */
  values: Fields
  /** What stood there, as `comparableText` gives it. */
  before: Record<string, string>
  /** By path, of a document that many fill in: it gets them with any of the values, and may not be there before. */
  along?: Fields
  /** What people call coded values. */
  words?: Record<string, string>
  /** The weight by which the dry rubber is reckoned, where the record has one. */
  weight?: 'netWeight' | 'grossWeight'
  form?: TypedForm
  /** Who changed it, where the record says so. */
  by?: string | null
}

/** Times of the store are others on the device. */
export const comparableText = (value: unknown): string =>
  JSON.stringify(value ?? null, function (this: Fields, name, plain: unknown) {
    const time = this[name] as { toMillis?: () => number } | null
    return time instanceof Date ? time.getTime() : time?.toMillis ? time.toMillis() : plain
  })

async function store(record: LateRecord) {
  const { collection, id, isNew, values, before, along, words = {}, weight, by } = record
  let theirs: Fields = {}
  await runTransaction(db, async (transaction) => {
    theirs = {} // it may begin again
    const ref = doc(db, collection, id)
    const stored = (await transaction.get(ref)).data() as Fields | undefined
    // Some registers keep their times as text.
    const isText = typeof stored?.updatedAt === 'string'
    const updatedAt = isText ? thisMoment().toISOString() : serverTimestamp()
    const stamps = { updatedAt, ...(by !== undefined && { updatedBy: by }) }
    if (isNew) {
      // Where its day counts, the record says when it was written down: it may arrive on another one. The device's clock may run ahead.
      const { createdAt: at } = values
      const createdAt = at instanceof Date && at < thisMoment() ? at : serverTimestamp()
      if (!stored) transaction.set(ref, { ...values, ...stamps, createdAt, createdBy: by })
      return
    }
    if (!stored && !along) throw new Error('Bản ghi này vừa bị người khác xóa.')
    const fields: Fields = {}
    for (const [path, mine] of Object.entries(values)) {
      const now = fieldAt(stored, path)
      if ([before[path], comparableText(mine)].includes(comparableText(now))) fields[path] = mine ?? deleteField()
      else if (path !== 'dryWeight') theirs[path] = now
    }
    if (along) {
      if (!Object.keys(fields).length) return
      const time = 'updatedBy' in along && { updatedAt: serverTimestamp() }
      transaction.set(ref, withFields({}, { ...along, ...time, ...fields }), { merge: true })
      return
    }
    const next = withFields(stored!, fields)
    if (weight && (weight in fields || 'drcPercent' in fields))
      fields.dryWeight = dryRubber(Number(next[weight]) || 0, Number(next.drcPercent) || 0)
    if (Object.keys(fields).length) transaction.update(ref, { ...fields, ...stamps })
  })
  const open = Object.keys(theirs)
  if (!open.length) return
  const say = (value: unknown) =>
    value && typeof value === 'object' ? 'nội dung khác' : (words[String(value)] ?? String(value ?? 'trống'))
  const said = open.map((path) => `${say(theirs[path])} (bạn nhập ${say(values[path])})`)
  // Sent again, they have been seen: then mine goes over them.
  record.before = Object.fromEntries(open.map((path) => [path, comparableText(theirs[path])]))
  record.values = Object.fromEntries(open.map((path) => [path, values[path]]))
  throw theirsStays(said)
}

export const LATE_RECORDS = 'phieunhamay'
export const lateRecords = entryOf(LATE_RECORDS, store)

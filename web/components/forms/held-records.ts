// What a form saves without a network, as `utils/offline/late-records` sends it: kept with what was typed, and shown in lists
// as if stored.
import { type DocumentReference, getDocFromCache } from '#utils/db'
import { fieldAt, withFields } from '#utils/documents/field-at'
import { LATE_RECORDS, type LateRecord, lateRecords, comparableText } from '#utils/offline/late-records'
import { showWaiting } from '#utils/lists/live-list'
import { me } from '#utils/me'
import { onChanged } from '#utils/news'
import { waitingEntries } from '#utils/offline/outbox'
import { typedInDialog } from './field-form'

/** The oldest first; what was refused is none of them. */
const lateOnes = () =>
  waitingEntries.flatMap(({ kind, problem, data }) => (kind === LATE_RECORDS && !problem ? (data as LateRecord) : []))

/** What the form holds, and how the outbox calls the entry: by the form, or by `title`. */
export function typedEntry(title?: string) {
  const typed = title ? undefined : typedInDialog()
  return {
    form: typed?.form,
    how: {
      title: title ?? String(typed?.title ?? 'Phiếu'),
      says: typed?.says,
      place: location.pathname + location.search,
    },
  }
}

export interface HeldRecord extends Pick<LateRecord, 'weight' | 'along' | 'words' | 'by'> {
  /** The record as the person has it, where it was read past the database client. */
  seen?: object
  /** In words, what was entered: as a rule the form says it. */
  title?: string
}
/** Without a network: on the device, with what stands in the form. False while it waits. */
export async function holdRecord(
  ref: DocumentReference,
  isNew: boolean,
  values: object,
  { weight, along, words, seen, title, ...who }: HeldRecord = {},
) {
  const stored = isNew ? undefined : (seen ?? (await getDocFromCache(ref).catch(() => undefined))?.data())
  // What waits already is there before this arrives.
  const known = lateOnes().reduce<object | undefined>(
    (record, late) => (`${late.collection}/${late.id}` === ref.path ? withFields(record ?? {}, late.values) : record),
    stored,
  )
  const { form, how } = typedEntry(title)
  const before = Object.fromEntries(
    Object.keys(values).map((path) => [path, comparableText(known && fieldAt(known, path))]),
  )
  return lateRecords.save(
    {
      collection: ref.parent.path,
      id: ref.id,
      isNew,
      values: values as LateRecord['values'],
      before,
      along,
      words,
      weight,
      form,
      by: 'by' in who ? who.by : me.id || null,
    },
    how,
  )
}

/** What the device can keep: no times and lists that the store itself reckons. */
export const canWait = (value: unknown): boolean =>
  !value ||
  typeof value !== 'object' ||
  (Array.isArray(value) || Object.getPrototypeOf(value) === Object.prototype
    ? Object.values(value).every(canWait)
    : value instanceof Date)

/**
 * The same for a stored record, of which the form may give more than was changed; `seen` as it showed it. Nothing else may hold
 * it: the database client would lay it over what colleagues store meanwhile, without a word.
 */
export function holdChanges(ref: DocumentReference, record: object, seen: object): Promise<boolean> {
  const { updatedBy, ...fields } = record as Record<string, unknown>
  const changed = Object.entries(fields).filter(
    ([name, value]) =>
      name !== 'updatedAt' && comparableText(value ?? '') !== comparableText(fieldAt(seen, name) ?? ''),
  )
  return holdRecord(ref, false, Object.fromEntries(changed), { seen, by: updatedBy as string | null | undefined })
}

/** What this device alone has: a deletion would arrive before it. */
export function refuseUnsent(name: string, id: string) {
  if (lateOnes().some((late) => late.collection === name && late.id === id))
    throw new Error('mục này còn chờ gửi, hãy xóa khi đã gửi xong.')
}

function show() {
  const lays = new Map<string, (stored?: object) => { id: string } | undefined>()
  for (const { collection: name, id, isNew, values, along } of lateOnes()) {
    const path = `${name}/${id}`
    const before = lays.get(path) ?? ((stored) => stored)
    lays.set(path, (stored) => {
      const record = before(stored)
      return record || isNew || along ? { ...withFields(record ?? {}, { ...along, ...values }), id } : undefined
    })
  }
  showWaiting(LATE_RECORDS, lays)
}
onChanged('outbox', show)
show()

// What is written in one go: now, or, without a network, when it is back. Until then the device shows what will be stored,
// reckoned by the same function from what it knows.
//
//   const store = workOf('xuLy', async (transaction, args: Args, { stamps }) => …)   // reads, judges, writes
//   const done = await store(args)                                                  // undefined: it waits
import { withFields } from '#utils/documents/field-at'
import { typedEntry } from '#components/forms/held-records'
import { mineStays } from '#utils/together/both-told'
import {
  deleteField,
  type DocumentReference,
  type FieldPath,
  FieldValue,
  getDocFromCache,
  Timestamp,
  type Transaction,
} from '#utils/db'
import { showWaiting, withWaiting } from '#utils/lists/live-list'
import { me } from '#utils/me'
import { notify } from '#utils/notify'
import { onChanged } from '#utils/news'
import { type TypedForm, waitingEntries, whileThere } from '#utils/offline/outbox'
import { type Circumstances, LATE_WORK, type LateWork, lateWork, type Stamps, workByName } from '#sanxuat/late-entry'
import { thisMoment } from '#utils/dates'

export const signedInPerson = () => ({ uid: me.id, ten: me.name })
/** As rows name who wrote them. */
export const signature = () => signedInPerson().ten || signedInPerson().uid
export const rowStamps = (): Stamps => ({ suaLuc: thisMoment().toISOString(), suaBoi: signature() })

type Fields = Record<string, unknown>
export const isMap = (value: unknown): value is Fields =>
  !!value && [Object.prototype, null].includes(Object.getPrototypeOf(value) as null)
/** By path, the values inside. */
export const valuesByPath = (value: unknown, path = ''): [path: string, value: unknown][] =>
  isMap(value) && Object.keys(value).length
    ? Object.entries(value).flatMap(([name, one]) => valuesByPath(one, path ? `${path}.${name}` : name))
    : [[path, value]]

// ---- without a network

type Known = (path: string) => object | undefined
const known: Known[] = []
/** Records that the page shows: the database client may be waiting for a lost answer. */
export const knowsAlso = (find: Known) => known.push(find)

async function knownAt(ref: DocumentReference) {
  for (const find of known) {
    const found = find(ref.path)
    if (found) return found
  }
  const stored = (await getDocFromCache(ref).catch(() => undefined))?.data()
  const rows = stored ? [[ref.path, { ...stored, id: ref.id }] as const] : []
  return withWaiting<{ id: string }>(rows, (_, path) => path === ref.path)[0]
}

const dotted = (path: string | FieldPath) =>
  typeof path === 'string'
    ? path
    : (path as unknown as { _internalPath: { toArray: () => string[] } })._internalPath.toArray().join('.')

/** What the work would write. It throws what speaks against it already now. */
async function rehearsed(work: (transaction: Transaction) => Promise<unknown>) {
  const shows: LateWork['shows'] = {}
  const write = (ref: DocumentReference, fields: readonly (readonly [string, unknown])[]) => {
    const own = (shows[ref.path] ??= {})
    for (const [path, value] of fields)
      if (value instanceof Timestamp) own[path] = value.toDate()
      else if (!(value instanceof FieldValue)) own[path] = value
      else if (value.isEqual(deleteField())) own[path] = undefined // other values are the server's own
  }
  const transaction = {
    async get(ref: DocumentReference) {
      const data = await knownAt(ref)
      return { ref, id: ref.id, exists: () => !!data, data: () => data }
    },
    set: (ref: DocumentReference, data: Fields) => write(ref, valuesByPath(data)),
    update(ref: DocumentReference, ...rest: unknown[]) {
      if (isMap(rest[0])) return write(ref, Object.entries(rest[0]))
      const paths = rest.filter((_, at) => at % 2 === 0) as (string | FieldPath)[]
      write(
        ref,
        paths.map((path, at) => [dotted(path), rest[at * 2 + 1]]),
      )
    },
    delete: (ref: DocumentReference) => void (shows[ref.path] = null),
  }
  await work(transaction as unknown as Transaction)
  return shows
}

function show() {
  const lays = new Map<string, (stored?: object) => { id: string } | null>()
  for (const { kind, problem, data } of waitingEntries)
    if (kind === LATE_WORK && !problem)
      for (const [path, values] of Object.entries((data as LateWork).shows)) {
        const before = lays.get(path)
        const id = path.slice(path.indexOf('/') + 1)
        lays.set(path, (stored) => values && { ...withFields(before?.(stored) ?? stored ?? {}, values), id })
      }
  showWaiting(LATE_WORK, lays)
}
onChanged('outbox', show)
show()

// ---- the work

interface Own {
  /** What it goes back into. */
  form?: TypedForm
  /** In words, what was entered. */
  says?: readonly string[]
}

/**
 * `store` gets plain values: they may wait on the device. It reads all that it goes by in the transaction, and takes its
 * stamps from `how`. `stored` follows when it has arrived, then or later.
 */
export function workOf<Args extends object, Result>(
  name: string,
  store: (transaction: Transaction, args: Args, how: Circumstances) => Promise<Result>,
  stored?: (result: Result, args: Args) => unknown,
) {
  workByName.set(name, { store, stored })
  /** Undefined while it waits. `title`, and `own`: where no dialog stands open that says it. */
  return async (args: Args, title?: string, own: Own = {}): Promise<{ result?: Result } | undefined> => {
    const stamps = rowStamps()
    let said: readonly string[] = []
    const now = { late: false, stamps, both: (words: readonly string[]) => (said = words) }
    const there = await whileThere((transaction) => store(transaction, args, now))
    if (there) {
      if (said.length) notify(mineStays(said), 'warning')
      await stored?.(there.result, args)
      return there
    }
    const shows = await rehearsed((transaction) => store(transaction, args, now))
    const { form, how } = typedEntry(title)
    const entry = { work: name, args, stamps, shows, form: own.form ?? form }
    return (await lateWork.save(entry, { ...how, says: how.says ?? own.says })) ? {} : undefined
  }
}

// Entries of the field: on the disk before the network is asked, with their photos, and sent until they have arrived.
// A form names how its entry is stored, once; the same way serves now, after a reload, and from the portal:
//
//   export const diaryEntry = entryOf<Row>('bonphan', ({ id, ...row }) => create(FERTILISER_DIARY, id, row))
//   const arrived = await diaryEntry.save(row, { title: 'Bón phân lô VA1', photos })   // false: it waits
//   const more = await diaryEntry.waiting()   // for the list, beside what the server has
import { thisMoment } from '#utils/dates'
import { isPartMissing, reasonOf } from '#utils/reason'
import { auth } from '#utils/server/backend'
import { db, doc, runTransaction, type Transaction } from '#utils/db'
import { keepOnDevice } from '#utils/device-store'
import {
  dropTypedWith,
  fieldStore,
  fieldStoreReady,
  openFieldStore,
  typedForms,
  withoutPhotos,
  WORDS_OF_ENTRIES,
} from './field-store'
import { networkIsAway, networkIsSilent, noAnswerError, whileNetworkHolds } from '#utils/network'
import { changed } from '#utils/news'
import { sentAgain } from '#utils/documents/once'
import { beforePortal } from '#utils/account/signed-in'
import { unlessRunning, type Queued, uploadQueue } from './upload-queue'
import { isOffline, whenSaved } from '#utils/documents/when-saved'
import { checkWhose, isForeign } from '#utils/server/whose-page'

/** A photo that has not been sent, and where it goes. */
export interface Picture {
  path: string
  picture: Blob
}
interface Entry {
  kind: string
  /** What people read of it. */
  title: string
  /** What the person entered, to be read and copied where the server refuses it. Older entries have none. */
  text?: string
  /** Address of the page and the place in it where it can be corrected. */
  place?: string
  /** Plain values: an entry may be sent by a later build. */
  data: object
  photos: Picture[]
  /** Account of who made it: nobody sends in another's name. */
  by: string
  /** ISO time. */
  at: string
  /** Why the server refused it; it waits for the person's decision. */
  problem?: string
  /** So many photos has the browser deleted: the person decides whether it goes without them. */
  lostPhotos?: number
}
export type WaitingEntry = Entry & Queued

/** What stood in the form, as `form` of an entry's data: it goes back there when the person corrects it. */
export interface TypedForm {
  name: string
  state: object
}

declare module '#utils/news' {
  interface News {
    /**
     * Entries began to wait, `arrived`, or were `refused`: then lists that showed them read again. `left` still go by
     * themselves. `awaited`: the form that saved still waits, and tells its person what has become of it.
     */
    outbox: { arrived: number; refused: number; awaited: boolean; left: number }
  }
}

/** Set while something waits: the portal loads this file only then. */
export const SOMETHING_WAITS = 'fieldEntries'
const queue = uploadQueue<Entry>(fieldStore, 'entries', {
  spare: ({ photos }) => dropTypedWith(photos.map(({ path }) => path)),
})
const ways = new Map<string, (data: never) => Promise<unknown>>()

/** The signed-in person's. */
export const waitingEntries: WaitingEntry[] = []
/** A record that lies on this device alone: nobody can correct or delete it yet. */
export const isWaiting = (id: string) => waitingEntries.some(({ data }) => (data as { id?: string }).id === id)
const isMine = ({ by }: Entry) => by === auth.currentUser?.uid && !isForeign()
/** Refusals for which a full device had no room, by the entry. */
const unnoted = new Map<number, string>()
const withRefusal = (entry: WaitingEntry) => ({ ...entry, problem: entry.problem ?? unnoted.get(entry.id) })
const wordsOf = ({ photos, ...entry }: WaitingEntry): WaitingEntry => {
  const lost = photos.length
  const more = lost && {
    lostPhotos: lost,
    problem: entry.problem ?? `Máy hết chỗ, trình duyệt đã xoá ${lost} ảnh của mục này.`,
  }
  return { ...entry, ...more, data: withoutPhotos(entry.data), photos: [] }
}
/** Reads what waits, for who shows it. */
export async function readWaiting(arrived = 0, refused = 0, awaited = false) {
  await fieldStoreReady
  const all = (await queue.all()).map(withRefusal)
  waitingEntries.splice(0, waitingEntries.length, ...all.filter(isMine))
  keepOnDevice(SOMETHING_WAITS, all.length || undefined)
  keepOnDevice(WORDS_OF_ENTRIES, all.length ? all.map(wordsOf) : undefined)
  changed('outbox', { arrived, refused, awaited, left: waitingEntries.filter(({ problem }) => !problem).length })
}

const underWay = <Result>(send: () => Promise<Result>) => sentAgain(() => whileNetworkHolds(send()))

/** Photos that this page has sent, by their path. */
const addresses = new Map<string, string>()
/** Each photo goes once, also over a network that breaks between them; the record follows with their addresses. */
async function deliver(entry: Entry) {
  if (networkIsSilent()) throw noAnswerError()
  // The file store's SDK stays out of the pages' start.
  const attachments = entry.photos.length ? await import('./attachments') : undefined
  for (const { path, picture } of entry.photos) {
    const address =
      addresses.get(path) ??
      (await attachments!.uploadOnce(path, picture).catch((error: unknown) => {
        // Anything but a missing right is the network, whatever the file store calls it.
        if ((error as { code?: string }).code === 'storage/unauthorized') throw error
        throw Object.assign(new Error(reasonOf(error), { cause: error }), { code: 'unavailable' })
      }))
    addresses.set(path, address)
    const { photos = [] } = entry.data as { photos?: string[] }
    entry.data = { ...entry.data, photos: [...photos, address] }
    entry.photos = entry.photos.slice(1)
    // A full device has no room for this note: only sending makes some.
    if ('id' in entry) await fieldStore()?.put('entries', entry).catch(noRoom)
  }
  await underWay(() => ways.get(entry.kind)!(entry.data as never))
}

const noRoom = (error: unknown) => console.warn('[outbox]', error)
/** A part of the page that could not be fetched is no refusal: by now the browser may have its network again. */
const isAway = (error: unknown) => isOffline(error) || isPartMissing(error) || globalThis.navigator?.onLine === false

/** Sends what waits, oldest first; of others, and of forms that this page does not know, nothing. */
export async function sendEntries(
  only: (entry: WaitingEntry) => boolean = ({ problem }) => !problem,
  isAwaited = () => false,
) {
  await fieldStoreReady
  let refusal: unknown
  let refused = 0
  /** Found no network. A photo may be too much for one that takes all else. */
  const away = new Set<Entry>()
  const { sent } = await queue.send(
    async (entry) => {
      try {
        await deliver(entry)
      } catch (error) {
        if (isAway(error)) {
          if (!entry.photos.length) away.add(entry)
        } else {
          refusal = error
          refused++
          const problem = reasonOf(error)
          unnoted.set(entry.id, problem)
          await fieldStore()
            ?.put('entries', { ...entry, problem })
            .catch(noRoom)
        }
        throw error
      }
    },
    {
      only: (entry) => isMine(entry) && ways.has(entry.kind) && only(withRefusal(entry)),
      waitsFor: (entry, failed) => away.has(failed) && entry.kind === failed.kind,
    },
  )
  await readWaiting(sent, refused, isAwaited())
  return { sent, refusal }
}

/** What else is to be known of an entry that waits. */
export async function addToEntry(entry: WaitingEntry, data: object) {
  entry.data = { ...entry.data, ...data }
  await fieldStore()?.put('entries', entry)
}

/** Once more, with what has changed since it was refused. */
export async function sendAgain(entry: WaitingEntry, data: object = {}) {
  await addToEntry(entry, data)
  return sendEntries(({ id }) => id === entry.id)
}

/** The person gives up an entry that was refused. */
export async function dropEntry(entry: WaitingEntry) {
  await queue.remove(entry)
  await readWaiting()
}

/** For entries that wait, before a save goes on without them, ms. */
const EARLIER_TIMEOUT_MS = 10_000
/**
 * On top of what the server has at this moment. Undefined when it cannot be reached: then the changes wait as an entry, and
 * nothing else holds them, for they would lie over what others stored.
 */
export async function whileThere<Result>(
  work: (transaction: Transaction) => Promise<Result>,
): Promise<{ result: Result } | undefined> {
  if (networkIsAway()) return undefined
  try {
    // What was typed before goes first, but nobody waits for photos.
    const earlier = ({ problem, photos }: WaitingEntry) => !problem && !photos.length
    if (waitingEntries.some(earlier))
      await Promise.race([sendEntries(earlier), new Promise((done) => setTimeout(done, EARLIER_TIMEOUT_MS))])
    return { result: await underWay(() => runTransaction(db, work)) }
  } catch (error) {
    if (isOffline(error)) return undefined
    throw error
  }
}

const NOT_KEPT =
  'CHƯA LƯU: không có mạng để gửi, và máy này không còn chỗ để giữ lại. Đừng đóng phiếu. Xoá bớt ảnh, video trên máy hoặc bỏ bớt ảnh của phiếu rồi bấm lưu lại, hoặc chờ có mạng.'

/** Ids of records that the server may have although no answer came, by what the person entered: pressed again, they are the same. */
const unclear = new Map<string, unknown>()

type Said = readonly (string | undefined)[]
interface How<Data> {
  title: string
  /** What the person entered, in words; what is empty is left out. Asked of the data where saves become one entry. */
  says?: Said | ((data: Data) => Said)
  photos?: Picture[]
  place?: string
}
/**
 * `store` ends when the server has the entry, and fails otherwise; with the same data again it changes nothing. Before it
 * fails, it may take out of the data what has arrived. `join`: what waits of the same `id` becomes one entry.
 */
export function entryOf<Data extends object>(
  kind: string,
  store: (data: Data) => Promise<unknown>,
  join?: (older: Data, newer: Data) => Data,
) {
  ways.set(kind, store)
  async function add(entry: Entry, textOf: (data: Data) => string) {
    keepOnDevice(SOMETHING_WAITS, waitingEntries.length + 1) // first: the page may be closed before anything is sent
    let id: number | undefined
    const joined = async () => {
      const { id: of } = entry.data as { id?: string }
      const same = (await queue.all()).filter(
        (one) => one.kind === kind && isMine(one) && !one.problem && (one.data as { id?: string }).id === of,
      )
      const data = same.reduceRight((newer, { data: older }) => join!(older as Data, newer), entry.data as Data)
      id = await queue.add({ ...entry, data, text: textOf(data) }, same)
    }
    // One that is on its way must arrive as it is.
    return join && (await unlessRunning(`send ${queue.name}`, joined)) ? id : queue.add(entry)
  }
  /** True when it has arrived, false while it waits. A refusal is thrown, and nothing waits. */
  async function save(data: Data, { title, says = [], photos = [], place }: How<Data>): Promise<boolean> {
    checkWhose()
    await fieldStoreReady
    const by = auth.currentUser?.uid ?? ''
    const textOf = (said: Data) => (typeof says === 'function' ? says(said) : says).filter(Boolean).join(' · ')
    const entry: Entry = { kind, title, text: textOf(data), place, data, photos, by, at: thisMoment().toISOString() }
    const form = typedForms.at(-1)
    const id = await add(entry, textOf).catch(() => undefined)
    if (id === undefined) {
      void readWaiting().catch(() => {})
      const what = JSON.stringify([kind, by, title, entry.text])
      if (unclear.has(what)) entry.data = { ...data, id: unclear.get(what) }
      // The device keeps nothing: only the server can.
      await deliver(entry).catch((error: unknown) => {
        form?.entered(false)
        if (isOffline(error) && 'id' in entry.data) unclear.set(what, entry.data.id)
        throw isOffline(error) ? new Error(NOT_KEPT, { cause: reasonOf(error) }) : error
      })
      unclear.delete(what)
      return true
    }
    form?.entered(true)
    if (networkIsAway()) {
      await readWaiting()
      return false // sent when the network is back
    }
    let outcome: Awaited<ReturnType<typeof sendEntries>> | undefined
    let awaited = true
    const sending = sendEntries(
      (one) => one.id === id,
      () => awaited,
    )
    awaited = await whenSaved(sending.then((found) => (outcome = found)))
    if (outcome?.refusal) {
      form?.entered(false)
      await queue.remove({ id })
      await readWaiting()
      throw outcome.refusal
    }
    if (!outcome) await readWaiting()
    return !!outcome?.sent
  }
  /** What was refused is none of them. */
  async function unsent() {
    await fieldStoreReady
    const all = await queue.all()
    return all.flatMap((one) => (one.kind === kind && isMine(one) && !one.problem ? (one.data as Data) : []))
  }
  return { save, waiting: unsent }
}

/** A new document, unless an earlier try has made it: somebody may have changed it since. */
export const createOnce = (collection: string, id: string, record: object) =>
  runTransaction(db, async (transaction) => {
    const place = doc(db, collection, id)
    if (!(await transaction.get(place)).exists()) transaction.set(place, record)
  })

/**
 * Somebody has cleared the site's data in the browser, and was signed out by that: what the page still knows goes back to the
 * device, and is sent after the next sign-in.
 */
async function putBack() {
  // A store that still answers knows better what waits: another tab may have sent it since this one looked.
  const isCleared = await queue.count().then(
    () => false,
    () => true,
  )
  if (!isCleared || !waitingEntries.length) return
  const { store, done } = (await openFieldStore()).transaction('entries', 'readwrite')
  const there = new Set(await store.getAllKeys())
  await Promise.all([...waitingEntries.flatMap((entry) => (there.has(entry.id) ? [] : store.add(entry))), done])
  keepOnDevice(SOMETHING_WAITS, waitingEntries.length)
}

/** A dead network tells of no return. */
const RETRY_MS = 60_000
let started = false
/** Called by the page when somebody is signed in. */
export function startOutbox() {
  if (started) return
  started = true
  beforePortal.push(putBack)
  const send = () => void sendEntries().catch((error: unknown) => console.warn('[outbox]', error))
  addEventListener('online', send)
  setInterval(() => waitingEntries.some(({ problem }) => !problem) && send(), RETRY_MS)
  // Without a network a photo may take minutes to fail: nobody shall enter again meanwhile what waits already.
  void readWaiting().then(send, send)
}

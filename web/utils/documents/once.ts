// A save is stored once, also where its answer gets lost and the person presses again. Whatever it writes goes with a mark
// that nobody can write twice. Of a save that had to be reported as failed the page asks for the mark, as soon as the server
// answers and before it stores anything else: either it is there, or the page takes its place, and what was still on its way
// is refused. So a save that was reported as failed has arrived by then, or never will.
//
// What becomes of a save without an answer (`fate`):
//
//   fate     the server                       the person hears, once                  and then
//   (none)   could not be asked yet           nothing                                 it is asked with the next save, or soon
//   arrived  has stored it                    that it is there                        the same press answers as the first would
//   lost     has not, and refuses it by now   to enter it again, if he left the page  it is over: "failed" was true
//   unclear  has forgotten it, so long ago    to look whether it is there             it is over
import * as sdk from 'firebase/firestore'
import { MARKED_DAYS, SAVED_MARKS, type SavedMark } from '#records/saved-marks'
import { auth, whenEmbedded } from '#utils/server/backend'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { isUnsaved } from '#utils/page/leaving'
import { lineIsSilent, noAnswer, whileLine } from '#utils/line'
import { changed } from '#utils/news'

type Ref = sdk.DocumentReference
type Fields = Record<string, unknown>

/** One document that is written. A hook puts new values in place of old ones; the caller's own objects stay as they are. */
export interface Write {
  kind: 'set' | 'update' | 'delete'
  ref: Ref
  data?: Fields
  options?: sdk.SetOptions
  /** An update that names its fields one by one: [path, value]. */
  pairs?: [string | sdk.FieldPath, unknown][]
}

/** Ids that were drawn here and not stored yet: nobody else has such a document. */
export const drawn = new Set<string>()
let underWay = 0
/** Around what the device keeps and sends again by itself: who does that tells what becomes of it. */
export async function sentAgain<Result>(send: () => Promise<Result>): Promise<Result> {
  underWay++
  try {
    return await send()
  } finally {
    underWay--
  }
}

/** A save that was reported as failed because no answer came, or whose page was left before. */
interface Unanswered {
  mark: string
  /** The account. */
  by: string
  at: number
  /** What it wrote, by path; of a new document its collection. */
  places: string[]
  /** Its page was left: nobody has been told that it failed. */
  left?: boolean
  fate?: 'arrived' | 'lost' | 'unclear'
  /** Since when the person knows that, or need not. */
  told?: number
}
declare module '#utils/news' {
  interface News {
    unansweredSave: void
  }
}

/** Who has heard of it may press again all the same; later it is a second one that says the same. ms */
const PRESSES_AGAIN = 600_000
const KEY = 'savesWithoutAnswer'
/** Where the device keeps nothing. */
let here: Unanswered[] = []
const keep = (all: Unanswered[]) => keepOnDevice(KEY, (here = all)) || keepOnDevice(KEY, undefined)
const all = () =>
  (deviceValue<Unanswered[]>(KEY) ?? here).filter(
    (one) => !one.fate || !one.told || one.told > Date.now() - PRESSES_AGAIN,
  )
/** Those of the signed-in person. */
const left = () => all().filter(({ by }) => by === auth.currentUser?.uid)
const note = (mark: string, more: Partial<Unanswered>) =>
  keep(all().map((one) => (one.mark === mark ? { ...one, ...more } : one)))
/** The person hears of it now; false where that is no longer needed. */
export function tellOf({ mark }: Unanswered) {
  const isNew = left().some((one) => one.mark === mark && !one.told)
  if (isNew) note(mark, { told: Date.now() })
  return isNew
}

/** What those of this page said, and would have answered. */
const presses = new Map<string, { said: string; result: unknown; made: string[] }>()
function forget(mark: string) {
  for (const id of presses.get(mark)?.made ?? []) drawn.delete(id)
  presses.delete(mark)
  keep(all().filter((one) => one.mark !== mark))
}

let marking = false
whenEmbedded(() => (marking = true))
const markIn = (store: sdk.Firestore, ...id: string[]) => sdk.doc(sdk.collection(store, SAVED_MARKS), ...id)
/** Without a line a question fails soon, and what is being stored may hang for minutes. */
export const askFirst = async (transaction: sdk.Transaction, store: sdk.Firestore) =>
  marking && auth.currentUser && transaction.get(markIn(store))
const markOf = (by: string) => ({ by, at: sdk.serverTimestamp() })

const unanswered = (error: unknown) =>
  ['unavailable', 'deadline-exceeded', 'unknown'].includes((error as sdk.FirestoreError | null)?.code ?? '')

/** What became of those that the person has to know of. The others are over. `own`: the mark of who asks. */
export async function settled(store: sdk.Firestore, own?: string): Promise<Unanswered[]> {
  const isForgotten = ({ at }: Unanswered) => Date.now() - at > MARKED_DAYS * 86_400_000
  const ask = (one: Unanswered) =>
    sdk.runTransaction(store, async (transaction) => {
      const place = markIn(store, one.mark)
      const found = (await transaction.get(place)).data() as SavedMark | undefined
      if (found && !found.givenUp) return 'arrived'
      if (!found) transaction.set(place, { ...markOf(one.by), givenUp: true })
      return isForgotten(one) ? 'unclear' : 'lost'
    })
  const settle = async (one: Unanswered) => {
    const fate = await ask(one).catch((error: unknown) => {
      if (unanswered(error)) throw error
      return isForgotten(one) ? 'unclear' : undefined // it does not say so now
    })
    if (!fate) return
    const isOver = fate !== 'arrived' && (one.told || (fate === 'lost' && !one.left))
    if (isOver) forget(one.mark)
    else note(one.mark, { fate, told: one.told && Date.now() })
  }
  await Promise.all(
    left()
      .filter((one) => !one.fate && one.mark !== own)
      .map(settle),
  )
  return left().filter(({ fate }) => fate)
}

/** A time that the page took, in any form that records keep it in: people choose whole minutes. */
function isOfPress(value: unknown) {
  if (typeof value === 'object' && !(value instanceof sdk.Timestamp)) return false // some have no text
  const isTime = /^(\d{4}-\d\d-\d\dT.*|1[5-9]\d{11}|Timestamp.*)$/.test(String(value))
  return isTime && +new Date(value instanceof sdk.Timestamp ? value.toMillis() : (value as string)) % 60_000 > 0
}
const isNew = ({ kind, ref }: Write) => kind === 'set' && drawn.has(ref.id)
const placeOf = (write: Write) => (isNew(write) ? write.ref.parent : write.ref).path
const madeBy = (writes: readonly Write[]) => writes.filter(isNew).map(({ ref }) => ref.id)
/** A second press draws new ids and takes the time anew. '' where the same twice changes nothing. */
function saidBy(writes: readonly Write[]) {
  const ids = new Set<unknown>(madeBy(writes))
  function plain(this: Fields, name: string, value: unknown) {
    return ids.has(value) || isOfPress(value) || isOfPress(this[name]) ? '' : value // `value` may be its JSON already
  }
  const said = JSON.stringify(
    writes.map((write) => [write.kind, placeOf(write), write.data, write.pairs]),
    plain,
  )
  return ids.size || said.includes('"_methodName":"increment"') ? said : ''
}

export interface Options extends sdk.TransactionOptions {
  /** What the person entered, where the writes follow from what is stored: a second press would lay it on top of the first. */
  entered?: object
}
/** How often the SDK tries anew, five times each, to learn what became of a commit without an answer: half a minute. */
const ROUNDS = 5
const ARRIVED = 'Lần lưu trước chưa có trả lời, nhưng đã đến máy chủ. Xem danh sách; nếu vẫn cần thêm, hãy lưu lần nữa.'

/** `writes` and `read` are what `work` has written and read by its end. */
export async function storeOnce<Result>(
  store: sdk.Firestore,
  work: (transaction: sdk.Transaction) => Promise<Result>,
  writes: readonly Write[],
  options: Options = {},
  read: ReadonlySet<string> = new Set(),
): Promise<Result> {
  /** What the last try sent. */
  let sent: { mark: Ref; result: Result } | undefined
  /** An earlier press of the same. */
  let same: { result: unknown } | undefined
  let state: 'reads' | 'stores' | 'given up' = 'reads'
  const said = () => (options.entered ? JSON.stringify(options.entered) : saidBy(writes))

  /** What has arrived unheard answers the same press, and is told before a page refuses it as done, or adds something like it. */
  function compare(earlier: Unanswered[], isRefused: boolean) {
    const now = said()
    for (const { mark } of earlier) {
      if (!now || presses.get(mark)?.said !== now) continue
      same = presses.get(mark)
      forget(mark)
      throw new Error('Stored before')
    }
    const places = isRefused ? read : new Set(now && writes.map(placeOf))
    const like = earlier.find((one) => !one.told && one.places.some((place) => places.has(place)))
    if (!like || underWay) return
    tellOf(like)
    throw new Error(ARRIVED)
  }
  function unlessGivenUp() {
    if (state === 'given up') throw new Error('Given up')
  }
  async function attempt(transaction: sdk.Transaction) {
    unlessGivenUp()
    // The SDK would do the same work again, on what the first try has stored.
    const before = sent && (await transaction.get(sent.mark))
    if (before?.exists() && !before.get('givenUp')) return sent!.result
    sent = undefined
    if (before?.exists()) throw noAnswer() // the page that followed this one has said that it is lost
    state = 'reads'
    const earlier = left().length ? settled(store, word?.mark.id) : []
    const [done] = await Promise.allSettled([work(transaction), earlier])
    const refusal = done.status === 'rejected' ? (done.reason as { code?: string } | null) : undefined
    if (!refusal?.code)
      compare(
        (await earlier).filter(({ fate }) => fate === 'arrived'),
        !!refusal,
      )
    if (done.status === 'rejected') throw done.reason
    unlessGivenUp()
    state = 'stores'
    const by = auth.currentUser?.uid
    if (marking && by && writes.length) {
      sent = { mark: word?.mark ?? markIn(store), result: done.value } // the next page asks for that one
      transaction.set(sent.mark, markOf(by))
    }
    return done.value
  }
  /** The person is told that it failed, or leaves the page before it has an answer. */
  function leave({ mark: { id: mark }, result }: NonNullable<typeof sent>, more: Partial<Unanswered> = {}) {
    presses.set(mark, { said: said(), result, made: madeBy(writes) })
    const told = underWay ? Date.now() : undefined
    const [by, at, places] = [auth.currentUser?.uid ?? '', Date.now(), writes.map(placeOf)]
    keep([...all(), { mark, by, at, places, told, ...more }])
    changed('unansweredSave')
  }
  async function tries() {
    for (let round = 1; ; round++)
      try {
        const result = await sdk.runTransaction(store, attempt, options)
        if (state !== 'given up') for (const { ref } of writes) drawn.delete(ref.id)
        if (word) forget(word.mark.id) // and the browser has brought the page back
        return result
      } catch (error) {
        if (same) return same.result as Result
        // Left while it read: the next try sees whether the next page has taken its mark.
        const isAsked = !!word && round === 1
        if (!sent || !(isAsked || unanswered(error))) throw error
        if (round < ROUNDS) continue
        if (state !== 'given up') leave(sent)
        throw error
      }
  }
  /** Kept for the next page. Only of what the person entered: pages also store things by themselves. */
  let word: typeof sent
  const whenLeaving = () => {
    if (word || !marking || state === 'given up' || !(sent || state === 'reads') || !isUnsaved()) return
    word = sent ?? { mark: markIn(store), result: undefined as Result }
    leave(word, { left: true })
  }
  const giveUp = (isDead: boolean) => {
    if (state === 'stores' && sent && isDead) leave(sent)
    else if (state === 'stores') return false
    state = 'given up'
    return true
  }
  if (lineIsSilent()) throw noAnswer()
  globalThis.addEventListener?.('pagehide', whenLeaving)
  try {
    return await whileLine(tries(), giveUp)
  } finally {
    globalThis.removeEventListener?.('pagehide', whenLeaving)
  }
}

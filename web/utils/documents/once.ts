// A save is stored once, also where its answer gets lost and the person presses again. Whatever it writes goes with a mark, one
// for all tries, that nobody can write twice; `unanswered` asks for those of which nobody knows whether they arrived.
import * as sdk from 'firebase/firestore'
import type { SavedMark } from '#records/saved-marks'
import { auth, whenEmbedded } from '#utils/server/backend'
import { isUnsaved } from '#utils/page/leaving'
import { networkIsSilent, noAnswerError, whileNetworkHolds } from '#utils/network'
import {
  forget,
  ownUnanswered,
  savedMark,
  rememberUnanswered,
  settleUnanswered,
  tellOf,
  type Unanswered,
  isUnanswered,
} from './unanswered'

type Fields = Record<string, unknown>

/** One document that is written. A hook puts new values in place of old ones; the caller's own objects stay as they are. */
export interface Write {
  kind: 'set' | 'update' | 'delete'
  ref: sdk.DocumentReference
  data?: Fields
  options?: sdk.SetOptions
  /** An update that names its fields one by one: [path, value]. */
  pairs?: [string | sdk.FieldPath, unknown][]
}

/** Ids that were drawn here and not stored yet: nobody else has such a document. */
export const newIds = new Set<string>()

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

let marking = false
whenEmbedded(() => (marking = true))
/** Without a network a question fails soon, and what is being stored may hang for minutes. */
export const askFirst = async (transaction: sdk.Transaction, store: sdk.Firestore) =>
  marking && auth.currentUser && transaction.get(savedMark(store))

// ---- is it the same press again?

/** The unanswered saves of this page by what they said, with what they would have answered. */
const presses = new Map<string, { mark: string; result: unknown }>()

/** A time that the page took, in any form that records keep it in: people choose whole minutes. */
function isOfPress(value: unknown) {
  if (typeof value === 'object' && !(value instanceof sdk.Timestamp)) return false // some have no text
  const isTime = /^(\d{4}-\d\d-\d\dT.*|1[5-9]\d{11}|Timestamp.*)$/.test(String(value))
  return isTime && +new Date(value instanceof sdk.Timestamp ? value.toMillis() : (value as string)) % 60_000 > 0
}
const isNew = ({ kind, ref }: Write) => kind === 'set' && newIds.has(ref.id)
const placeOf = (write: Write) => (isNew(write) ? write.ref.parent : write.ref).path
/** A second press draws new ids and takes the time anew. '' where the same twice changes nothing. */
function saidBy(writes: readonly Write[]) {
  const ids = new Set<unknown>(writes.filter(isNew).map(({ ref }) => ref.id))
  function plain(this: Fields, name: string, value: unknown) {
    return ids.has(value) || isOfPress(value) || isOfPress(this[name]) ? '' : value // `value` may be its JSON already
  }
  const said = JSON.stringify(
    writes.map((write) => [write.kind, placeOf(write), write.data, write.pairs]),
    plain,
  )
  return ids.size || said.includes('"_methodName":"increment"') ? said : ''
}

// ---- the save

export interface SaveOptions extends sdk.TransactionOptions {
  /** What the person entered, where the writes follow from what is stored: a second press would lay it on top of the first. */
  entered?: object
  /** The page stores it by itself, and nobody waits to hear of it. */
  unasked?: true
}
/** How often the SDK tries anew, five times each, to learn what became of a commit without an answer: half a minute. */
const MAX_ROUNDS = 5
const ARRIVED = 'Lần lưu trước chưa có trả lời, nhưng đã đến máy chủ. Xem danh sách; nếu vẫn cần thêm, hãy lưu lần nữa.'

/** `writes` and `read` are what `work` has written and read by its end. */
export async function storeOnce<Result>(
  store: sdk.Firestore,
  work: (transaction: sdk.Transaction) => Promise<Result>,
  writes: readonly Write[],
  options: SaveOptions = {},
  read: ReadonlySet<string> = new Set(),
): Promise<Result> {
  const mark = savedMark(store)
  let state: 'reads' | 'stores' | 'given up' = 'reads'
  /** What the last try that went with the mark would answer. */
  let sent: { result: Result } | undefined
  /** An earlier press of the same. */
  let same: { result: unknown } | undefined
  /** The page was left, and the next one asks for the mark. */
  let isLeft = false
  const isUnasked = () => options.unasked || underWay > 0
  const said = () => (options.entered ? JSON.stringify(options.entered) : saidBy(writes))

  /** What has arrived unheard answers the same press, and is told before a page refuses it as done, or adds something like it. */
  function compare(earlier: Unanswered[], isRefused: boolean) {
    const arrived = earlier.filter(({ fate }) => fate === 'arrived')
    const now = said()
    const press = now ? presses.get(now) : undefined
    if (press && arrived.some((one) => one.mark === press.mark)) {
      same = press
      forget(press.mark)
      throw new Error('Stored before')
    }
    const places = isRefused ? read : new Set(now && writes.map(placeOf))
    const like = arrived.find((one) => !one.told && one.places.some((place) => places.has(place)))
    if (!like || isUnasked()) return
    tellOf(like)
    throw new Error(ARRIVED)
  }
  function goOn(to: typeof state) {
    if (state === 'given up') throw new Error('Given up')
    state = to
  }
  async function attempt(transaction: sdk.Transaction) {
    // The SDK would do the same work again, on what an earlier try has stored.
    const stored = sent || isLeft ? ((await transaction.get(mark)).data() as SavedMark | undefined) : undefined
    if (stored?.givenUp) {
      sent = undefined
      throw noAnswerError() // the next page has said that it is lost
    }
    if (stored) return sent!.result
    goOn('reads')
    const earlier = ownUnanswered().length ? settleUnanswered(store, mark.id) : []
    const [done] = await Promise.allSettled([work(transaction), earlier])
    const isRefused = done.status === 'rejected'
    if (!isRefused || !(done.reason as { code?: string } | null)?.code) compare(await earlier, isRefused)
    if (isRefused) throw done.reason
    goOn('stores')
    const by = auth.currentUser?.uid
    if (marking && by && writes.length) {
      transaction.set(mark, { by, at: sdk.serverTimestamp() })
      sent = { result: done.value }
    }
    return done.value
  }
  /** The person is told that it failed, or leaves the page before it has an answer. */
  function leave() {
    if (state === 'given up') return
    presses.set(said(), { mark: mark.id, result: sent?.result })
    rememberUnanswered({
      mark: mark.id,
      places: writes.map(placeOf),
      told: isUnasked() ? Date.now() : undefined,
      left: isLeft,
    })
  }
  async function tries() {
    for (let round = 1; ; round++)
      try {
        const result = await sdk.runTransaction(store, attempt, options)
        if (state !== 'given up') for (const { ref } of writes) newIds.delete(ref.id)
        if (isLeft) forget(mark.id) // the browser has brought the page back
        return result
      } catch (error) {
        if (same) return same.result as Result
        // The next page may have taken the mark of one that was left while it read.
        if (!sent || !(isUnanswered(error) || (isLeft && round === 1))) throw error
        if (round < MAX_ROUNDS) continue
        leave()
        throw error
      }
  }
  const whenLeaving = () => {
    if (isLeft || !marking || !(sent || state === 'reads') || !isUnsaved()) return
    isLeft = true
    leave()
  }
  const giveUp = (isDead: boolean) => {
    if (state === 'stores' && !(sent && isDead)) return false
    if (sent) leave()
    state = 'given up'
    return true
  }
  if (networkIsSilent()) throw noAnswerError()
  globalThis.addEventListener?.('pagehide', whenLeaving)
  try {
    return await whileNetworkHolds(tries(), giveUp)
  } finally {
    globalThis.removeEventListener?.('pagehide', whenLeaving)
  }
}

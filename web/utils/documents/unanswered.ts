// Saves that had to be reported as failed, because no answer came, or whose page was left before. Each went with a mark that
// nobody can write twice. As soon as the server answers, and before it stores anything else, the page asks for the mark: either
// it is there, or the page takes its place, and what was still on its way is refused. So by then the save has arrived, or never will.
//
//   fate     the server                       the person hears, once                  and then
//   (none)   could not be asked yet           nothing                                 it is asked with the next save, or soon
//   arrived  has stored it                    that it is there                        the same press answers as the first would
//   lost     has not, and refuses it by now   to enter it again, if he left the page  it is over: "failed" was true
//   unclear  has forgotten it, so long ago    to look whether it is there             it is over
import * as sdk from 'firebase/firestore'
import { MARKED_DAYS, SAVED_MARKS, type SavedMark } from '#records/saved-marks'
import { auth } from '#utils/server/backend'
import { deviceValue, keepOnDevice } from '#utils/device-store'
import { changed } from '#utils/news'

export interface Unanswered {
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
const note = (mark: string, more: Partial<Unanswered>) =>
  keep(all().map((one) => (one.mark === mark ? { ...one, ...more } : one)))

/** Those of the signed-in person. */
export const ownUnanswered = () => all().filter(({ by }) => by === auth.currentUser?.uid)
export function rememberUnanswered(one: Omit<Unanswered, 'by' | 'at'>) {
  keep([...all(), { ...one, by: auth.currentUser?.uid ?? '', at: Date.now() }])
  changed('unansweredSave')
}
export const forget = (mark: string) => keep(all().filter((one) => one.mark !== mark))
/** The person hears of it now; false where that is no longer needed. */
export function tellOf({ mark }: Unanswered) {
  const isNew = ownUnanswered().some((one) => one.mark === mark && !one.told)
  if (isNew) note(mark, { told: Date.now() })
  return isNew
}

export const savedMark = (store: sdk.Firestore, ...id: string[]) => sdk.doc(sdk.collection(store, SAVED_MARKS), ...id)
export const isUnanswered = (error: unknown) =>
  ['unavailable', 'deadline-exceeded', 'unknown'].includes((error as sdk.FirestoreError | null)?.code ?? '')

/** What became of those that the person has to know of. The others are over. `own`: the mark of who asks. */
export async function settleUnanswered(store: sdk.Firestore, own?: string): Promise<Unanswered[]> {
  async function settle({ mark, by, at, told, left: isLeft }: Unanswered) {
    const gone = Date.now() - at > MARKED_DAYS * 86_400_000 ? 'unclear' : undefined
    const ask = async (transaction: sdk.Transaction) => {
      const place = savedMark(store, mark)
      const found = (await transaction.get(place)).data() as SavedMark | undefined
      if (found && !found.givenUp) return 'arrived'
      if (!found) transaction.set(place, { by, at: sdk.serverTimestamp(), givenUp: true })
      return gone ?? 'lost'
    }
    const fate = await sdk.runTransaction(store, ask).catch((error: unknown) => {
      if (isUnanswered(error)) throw error
      return gone // it does not say so now
    })
    if (fate === 'arrived' || (fate && !told && (isLeft || gone))) note(mark, { fate, told: told && Date.now() })
    else if (fate) forget(mark)
  }
  const open = ownUnanswered().filter(({ fate, mark }) => !fate && mark !== own)
  await Promise.all(open.map(settle))
  return ownUnanswered().filter(({ fate }) => fate)
}

// What a form changed, written into the record as it is stored by now: `saveMerged({ at, shown, mine, stamps })`.
import { addDoc, type CollectionReference, db, deleteField, type DocumentReference, runTransaction } from './db'
import { merge, type MergeOptions } from './merge'
import { changes } from './merged-members'
import { whenSaved } from './when-saved'

export interface MergedSave<Stored extends object> {
  /** Its document, or for a new record with a name of the store's own making the collection. */
  at: DocumentReference | CollectionReference
  /** The record as the form first showed it; nothing for a new one. */
  shown?: Partial<Stored>
  /** What the form holds now; fields that it does not have stay as they are. */
  mine: Partial<Stored>
  /** Written along with any change: who, and when. */
  stamps?: object
  /** Asked of the record as it is stored by now; throws what speaks against the change. */
  allow?: (stored: Stored) => void
  key?: MergeOptions['key']
  /** Keeps single values on the device while there is no network. False while they wait. */
  hold?: (at: DocumentReference, changed: object, shown: object) => Promise<boolean>
}

export interface Saved {
  /** False: the device holds it until the network is back. */
  sent: boolean
  /** Where somebody else changed the same meanwhile: mine was taken, theirs is `stored`. */
  both: { field: string; stored: unknown }[]
}

const isPlain = (value: unknown) => value === null || typeof value !== 'object'

export async function saveMerged<Stored extends object>(save: MergedSave<Stored>): Promise<Saved> {
  const { at, shown, mine, stamps, allow, key, hold } = save
  if (at.type === 'collection')
    return { sent: await whenSaved(addDoc.later(at, { ...mine, ...stamps } as object)), both: [] }
  const changed = (shown ? changes(mine, shown) : mine) as Record<string, unknown>
  const names = Object.keys(changed)
  if (!names.length) return { sent: true, both: [] }
  // Without a network single values go their way; a list would take others' rows with it.
  if (hold && shown && !allow && globalThis.navigator?.onLine === false && Object.values(changed).every(isPlain))
    return { sent: await hold(at, { ...changed, ...stamps }, shown), both: [] }
  return runTransaction(db, async (transaction) => {
    const both: Saved['both'] = []
    const stored = (await transaction.get(at)).data() as Record<string, unknown> | undefined
    if (!shown) {
      if (stored) throw new Error('Mã này vừa được người khác dùng.')
      transaction.set(at, { ...mine, ...stamps } as object)
      return { sent: true, both }
    }
    if (!stored) throw new Error('Bản ghi này vừa bị xóa ở nơi khác. Nội dung bạn nhập vẫn còn đây.')
    allow?.(stored as Stored)
    const written = names.map((name) => {
      const versions = { shown: shown[name as keyof Stored], mine: changed[name], stored: stored[name] }
      const told = () => both.some(({ field }) => field === name) || both.push({ field: name, stored: stored[name] })
      return [name, merge<unknown>(versions, { key, both: told }) ?? deleteField()]
    })
    transaction.update(at, { ...Object.fromEntries(written), ...stamps })
    return { sent: true, both }
  })
}

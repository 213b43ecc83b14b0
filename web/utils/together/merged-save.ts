// What a form changed, written into the record as it is stored by now: `saveMerged({ at, shown, mine, stamps })`.
import { addDoc, type CollectionReference, db, deleteField, type DocumentReference, runTransaction } from '#utils/db'
import { merge, type MergeOptions } from './merge'
import { changedFields } from './merged-members'
import { whenSaved } from '#utils/documents/when-saved'

export interface MergedSave<Stored extends object> {
  /** Its document, or for a new record with a name of the store's own making the collection. */
  at: DocumentReference | CollectionReference
  /** The record as the form first showed it; nothing for a new one. */
  shown?: Partial<Stored>
  /** What the form holds now; fields that it does not have stay as they are. */
  mine: Partial<Stored>
  /**
   * Settings hold for everybody before anybody has stored them: a record that is not there yet is made, and what stands in
   * the form is stored although nobody changed it.
   */
  settings?: boolean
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
  /** Where somebody else changed the same meanwhile, in a field or at a path within it: mine was taken, theirs is `stored`. */
  both: { field: string; path: string; stored: unknown }[]
}

const isPlain = (value: unknown) => value === null || typeof value !== 'object'

export async function saveMerged<Stored extends object>(save: MergedSave<Stored>): Promise<Saved> {
  const { at, shown, mine, settings, stamps, allow, key, hold } = save
  if (at.type === 'collection')
    return { sent: await whenSaved(addDoc.later(at, { ...mine, ...stamps } as object)), both: [] }
  const changed = (shown && !settings ? changedFields(mine, shown) : mine) as Record<string, unknown>
  const names = Object.keys(changed)
  if (!names.length) return { sent: true, both: [] }
  // Without a network single values go their way; a list would take others' rows with it.
  if (hold && shown && !allow && globalThis.navigator?.onLine === false && Object.values(changed).every(isPlain))
    return { sent: await hold(at, { ...changed, ...stamps }, shown), both: [] }
  return runTransaction(db, async (transaction) => {
    const both: Saved['both'] = []
    const found = (await transaction.get(at)).data() as Record<string, unknown> | undefined
    const stored = settings ? (found ?? {}) : found
    if (!shown) {
      if (stored) throw new Error('Mã này vừa được người khác dùng.')
      transaction.set(at, { ...mine, ...stamps } as object)
      return { sent: true, both }
    }
    // In a bin nobody would see what is stored.
    const isBinned = !!stored?.deletedAt && !(shown as { deletedAt?: unknown }).deletedAt
    if (!stored || isBinned) throw new Error('Bản ghi này vừa bị xóa ở nơi khác. Nội dung bạn nhập vẫn còn đây.')
    allow?.(stored as Stored)
    const written = names.map((name) => {
      const was = shown[name as keyof Stored]
      // A form shows the usual value while nobody has stored one.
      const versions = { shown: was, mine: changed[name], stored: name in stored ? stored[name] : was }
      const told = (path: string, { stored: theirs }: { stored: unknown }) => {
        both.push({ field: name, path, stored: theirs })
      }
      return [name, merge<unknown>(versions, { key, both: told }, name) ?? deleteField()]
    })
    const fields = { ...Object.fromEntries(written), ...stamps }
    if (found) transaction.update(at, fields)
    else transaction.set(at, fields, { merge: true }) // as it takes what is deleted
    return { sent: true, both }
  })
}

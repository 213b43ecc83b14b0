// The device's store of field work: entries that wait for the network, and what is typed in open forms. It outlives
// sign-outs and new builds; each thing belongs to the account that made it.
import { type IDBPDatabase, openDB } from 'idb'

let open: IDBPDatabase | undefined
export const fieldStore = () => open

export interface Kept<State extends object = object> {
  /** ISO time. */
  at: string
  state: State
  /** What stood in the fields before it was typed, by their names. */
  seen?: Record<string, string>
}
/** What is typed in a form, by the form's name: it stands in it when it is opened next. */
export const keepTyped = (by: string | undefined, name: string, { at, state, seen }: Kept) =>
  fieldStore()?.put('typed', { at, state, seen }, `${by}/${name}`)

/** Open forms whose typed text is kept, the last on top: as soon as an entry holds it, it does not lie there a second time. */
export const typedForms: { entered: (isHeld: boolean) => void }[] = []

/** Also where the browser has just deleted it, with all else that the site had kept. */
export const openFieldStore = async () =>
  (open = await openDB('field', 1, {
    upgrade(database) {
      database.createObjectStore('entries', { keyPath: 'id', autoIncrement: true })
      database.createObjectStore('typed')
    },
    blocking: (_now, _next, event) => (event.target as IDBDatabase | null)?.close(),
  }))

/** Settles also where the browser refuses a store: then nothing is kept, and saving needs the network. */
export const fieldStoreReady: Promise<unknown> = !globalThis.indexedDB
  ? Promise.resolve()
  : openFieldStore().catch((error: unknown) => console.warn('[field store]', error))

// The device's store of field work: entries that wait for the network, and what is typed in open forms. It outlives
// sign-outs and new builds; each thing belongs to the account that made it.
import { type IDBPDatabase, openDB } from 'idb'
import { deviceValue, wordsOfQueue } from '#utils/device-store'
import { notify } from '#utils/notify'

let open: IDBPDatabase | undefined
export const fieldStore = () => open

export interface KeptForm<State extends object = object> {
  /** ISO time. */
  at: string
  state: State
  /** What stood in the fields before it was typed, by their names. */
  seen?: Record<string, string>
  /** The device had no room for its photos. */
  isPart?: true
}
const ONLY_HERE =
  'Máy đã hết chỗ trống: phiếu đang nhập chỉ còn trên màn hình. Hãy lưu trước khi rời trang, và xoá bớt ảnh, video trên máy.'

export const withoutPhotos = (state: object) =>
  JSON.parse(
    JSON.stringify(state, (_name, value: unknown) =>
      Array.isArray(value)
        ? value.filter((one: Partial<Record<string, unknown>> | null) => !(one?.picture instanceof Blob))
        : value,
    ),
  ) as object

let isTold = false
/** What is typed in a form, by the form's name: it stands in it when it is opened next. A full device keeps the words alone. */
export async function keepTyped(by: string | undefined, name: string, { at, state, seen }: KeptForm) {
  const keep = (kept: KeptForm) => fieldStore()?.put('typed', kept, `${by}/${name}`)
  try {
    await keep({ at, state, seen })
  } catch (error) {
    console.warn('[field store]', error)
    if (!isTold) notify(ONLY_HERE, 'warning')
    isTold = true
    await keep({ at, state: withoutPhotos(state), seen, isPart: true })?.catch(() => {})
  }
}

/** Copies of forms with these photos go: an entry is about to hold them, and the device has no room for both. */
export async function dropTypedWith(photos: readonly string[]) {
  const store = fieldStore()
  for (const key of (await store?.getAllKeys('typed')) ?? []) {
    const text = JSON.stringify(await store!.get('typed', key))
    if (photos.some((path) => text.includes(JSON.stringify(path)))) await store!.delete('typed', key)
  }
}

/** Open forms whose typed text is kept, the last on top: as soon as an entry holds it, it does not lie there a second time. */
export const typedForms: { entered: (isHeld: boolean) => void }[] = []

export const WORDS_OF_ENTRIES = wordsOfQueue('entries')

/** Also where the browser has just deleted it, with all else that the site had kept. */
export const openFieldStore = async () =>
  (open = await openDB('field', 1, {
    upgrade(database) {
      const entries = database.createObjectStore('entries', { keyPath: 'id', autoIncrement: true })
      for (const entry of deviceValue<object[]>(WORDS_OF_ENTRIES) ?? []) void entries.add(entry)
      database.createObjectStore('typed')
    },
    blocking: (_now, _next, event) => (event.target as IDBDatabase | null)?.close(),
  }))

/** Settles also where the browser refuses a store: then nothing is kept, and saving needs the network. */
export const fieldStoreReady: Promise<unknown> = !globalThis.indexedDB
  ? Promise.resolve()
  : openFieldStore().catch((error: unknown) => console.warn('[field store]', error))

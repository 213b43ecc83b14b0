// The device copies of the catalogs. They belong to one account: another one finds nothing of them.
// This file reads no documents, so that a sign-out can clear the copies on any page.
import { openDB, type IDBPDatabase } from 'idb'
import { deviceText, deviceValue, keepOnDevice } from '#utils/device-store'
import { PERSONAL } from '#utils/account/identity'
import { auth } from '#utils/server/backend'

export const COPY_STORE = 'catalogs'
export const COPY_PREFIX = 'catalog:'
const ownerKey = 'catalogOwner'
/** An earlier build noted here what it had written. */
const FORMER_UNSENT = 'catalogUnsent'

/**
 * Where a catalog lies. An earlier build keeps it under its name alone, in a form of its own, and cannot read this one: it may
 * be open in another tab, or come back.
 */
export const catalogPlace = (name: string) => `${name}/rows`

/** Under it stand the names of the laboratory's small lists, which lie under these. What waits to be sent lies elsewhere. */
export const LAB_LISTS = 'labLists'

/** Without a local database the copies go to the key-value store. Opened once per page. */
let opened: Promise<IDBPDatabase | undefined> | undefined
export const copyDatabase = () =>
  (opened ??= new Promise<IDBPDatabase | undefined>((resolve) => {
    if (!globalThis.indexedDB) return resolve(undefined)
    openDB('catalogs', 1, {
      upgrade: (db) => void db.createObjectStore(COPY_STORE),
      blocked: () => resolve(undefined),
      // The person has the browser clear what it holds: from then on there is another one.
      blocking(_now, _next, event) {
        opened = undefined
        ;(event.target as IDBDatabase).close()
      },
      terminated: () => (opened = undefined),
    }).then(resolve, () => resolve(undefined))
  }).catch(() => undefined)) // the browser refuses already the question

/** The names of the copies that lie in the key-value store. */
function keyed(): string[] {
  try {
    return Object.keys(localStorage).flatMap((key) =>
      key.startsWith(COPY_PREFIX) ? key.slice(COPY_PREFIX.length) : [],
    )
  } catch {
    return []
  }
}

export async function readCopy(name: string): Promise<string | undefined> {
  const held = (await (await copyDatabase())?.get(COPY_STORE, name).catch(() => undefined)) as string | undefined
  return held ?? deviceText(COPY_PREFIX + name) ?? undefined
}

/** Reads and writes it in one go: tabs of one person share it. Nothing in place of it drops it. */
export async function changeCopy(name: string, next: (text: string | undefined) => string | undefined) {
  const db = await copyDatabase()
  if (!db) return void keepOnDevice(COPY_PREFIX + name, next(deviceText(COPY_PREFIX + name) ?? undefined))
  const change = db.transaction(COPY_STORE, 'readwrite')
  const text = next((await change.store.get(name)) as string | undefined)
  await (text === undefined ? change.store.delete(name) : change.store.put(text, name))
  await change.done
}

/** A value as it is, which the database takes without a text made of it. */
export async function readValue<Value>(name: string): Promise<Value | undefined> {
  const held = (await (await copyDatabase())?.get(COPY_STORE, name).catch(() => undefined)) as Value | undefined
  return held ?? deviceValue<Value>(COPY_PREFIX + name)
}

export async function writeValue(name: string, value: unknown) {
  const db = await copyDatabase()
  if (db) await db.put(COPY_STORE, value, name)
  else keepOnDevice(COPY_PREFIX + name, value)
}

/** Before the key of a part of a copy: `utils/lists/copy-parts`. */
export const PART_MARK = '#'

export async function dropCopy(name: string) {
  keepOnDevice(COPY_PREFIX + name, undefined)
  const db = await copyDatabase()
  await db?.delete(COPY_STORE, name).catch(() => {})
  await db?.delete(COPY_STORE, IDBKeyRange.bound(name + PART_MARK, `${name}${PART_MARK}\uffff`)).catch(() => {})
}

export async function copyNames() {
  const names = ((await (await copyDatabase())?.getAllKeys(COPY_STORE).catch(() => [])) ?? []) as string[]
  return [...new Set([...names.filter((name) => !name.includes(PART_MARK)), ...keyed()])]
}

/** Forgets all copies: at a sign-out, when a session has ended, and when another account is found on the device. */
export async function forgetCopies() {
  for (const key of [...keyed().map((name) => COPY_PREFIX + name), ownerKey, FORMER_UNSENT, ...PERSONAL])
    keepOnDevice(key, undefined)
  for (const key of [...(deviceValue<string[]>(LAB_LISTS) ?? []), LAB_LISTS]) keepOnDevice(key, undefined)
  // Devices that knew the laboratory page earlier hold its samples in a database of their own.
  globalThis.indexedDB?.deleteDatabase('qlclCache')
  await (await copyDatabase())?.clear(COPY_STORE).catch(() => {})
}

/** Who is signed in on this page: the copies are his alone. */
export const copyOwner = () => auth.currentUser?.uid ?? ''

let claiming: Promise<void> | undefined
/** Takes the copies for this account, before anything is read or written there: it finds nothing of another one. */
export async function claimCopies(account: string) {
  while (claiming) await claiming
  if (deviceText(ownerKey) === account) return
  claiming = forgetCopies()
    .then(() => void keepOnDevice(ownerKey, account))
    .finally(() => (claiming = undefined))
  await claiming
}

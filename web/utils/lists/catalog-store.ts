// The device copies of the catalogs. They belong to one account: another one finds nothing of them.
// This file reads no documents, so that a sign-out can clear the copies on any page.
import { openDB, type IDBPDatabase } from 'idb'
import { deviceText, deviceValue, keepOnDevice } from '#utils/device-store'
import { PERSONAL } from '#utils/account/identity'

export const COPY_STORE = 'catalogs'
export const COPY_PREFIX = 'catalog:'
const ownerKey = 'catalogOwner'
const unsentKey = 'catalogUnsent'

/** Under it stand the names of the laboratory's small lists, which lie under these. What waits to be sent lies elsewhere. */
export const LAB_LISTS = 'labLists'

/** Without a local database the copies go to the key-value store. Opened once per page. */
let opened: Promise<IDBPDatabase | undefined> | undefined
export const copyDatabase = () =>
  (opened ??= new Promise((resolve) => {
    if (!globalThis.indexedDB) return resolve(undefined)
    openDB('catalogs', 1, {
      upgrade: (db) => void db.createObjectStore(COPY_STORE),
      blocked: () => resolve(undefined),
      blocking: (_now, _next, event) => (event.target as IDBDatabase).close(),
    }).then(resolve, () => resolve(undefined))
  }))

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
  for (const key of [...keyed().map((name) => COPY_PREFIX + name), unsentKey, ownerKey, ...PERSONAL])
    keepOnDevice(key, undefined)
  for (const key of [...(deviceValue<string[]>(LAB_LISTS) ?? []), LAB_LISTS]) keepOnDevice(key, undefined)
  // Devices that knew the laboratory page earlier hold its samples in a database of their own.
  globalThis.indexedDB?.deleteDatabase('qlclCache')
  await (await copyDatabase())?.clear(COPY_STORE).catch(() => {})
}

/** Are the copies on this device its own? */
export const hasCopies = (account: string) => deviceText(ownerKey) === account

/** Takes the copies for this account. */
export async function claimCopies(account: string) {
  if (hasCopies(account)) return
  await forgetCopies()
  keepOnDevice(ownerKey, account)
}

/** Documents (`catalog/id`) whose last write by this device has not been confirmed yet, also by an earlier page. */
export const unsentWrites = () => deviceValue<string[]>(unsentKey) ?? []

export function noteUnsent(add: string[], remove: string[]) {
  if (!add.length && !remove.length) return
  const left = new Set([...unsentWrites(), ...add])
  for (const path of remove) left.delete(path)
  keepOnDevice(unsentKey, left.size ? [...left] : undefined)
}

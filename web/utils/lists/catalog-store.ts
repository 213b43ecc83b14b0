// The device copies of the catalogs. They belong to one account: another one finds nothing of them.
// This file reads no documents, so that a sign-out can clear the copies on any page.
import { openDB, type IDBPDatabase } from 'idb'
import { deviceText, deviceValue, keepOnDevice } from '#utils/device-store'
import { PERSONAL } from '#utils/account/identity'

export const store = 'catalogs'
export const prefix = 'catalog:'
const ownerKey = 'catalogOwner'
const unsentKey = 'catalogUnsent'

/** Under it stand the names of the laboratory's small lists, which lie under these. What waits to be sent lies elsewhere. */
export const LAB_LISTS = 'labLists'

/** Without a local database the copies go to the key-value store. Opened once per page. */
let opened: Promise<IDBPDatabase | undefined> | undefined
export const database = () =>
  (opened ??= new Promise((resolve) => {
    if (!globalThis.indexedDB) return resolve(undefined)
    openDB('catalogs', 1, {
      upgrade: (db) => void db.createObjectStore(store),
      blocked: () => resolve(undefined),
      blocking: (_now, _next, event) => (event.target as IDBDatabase).close(),
    }).then(resolve, () => resolve(undefined))
  }))

/** The names of the copies that lie in the key-value store. */
function keyed(): string[] {
  try {
    return Object.keys(localStorage).flatMap((key) => (key.startsWith(prefix) ? key.slice(prefix.length) : []))
  } catch {
    return []
  }
}

export async function readCopy(name: string): Promise<string | undefined> {
  const held = (await (await database())?.get(store, name).catch(() => undefined)) as string | undefined
  return held ?? deviceText(prefix + name) ?? undefined
}

/** Reads and writes it in one go: tabs of one person share it. Nothing in place of it drops it. */
export async function changeCopy(name: string, next: (text: string | undefined) => string | undefined) {
  const db = await database()
  if (!db) return void keepOnDevice(prefix + name, next(deviceText(prefix + name) ?? undefined))
  const change = db.transaction(store, 'readwrite')
  const text = next((await change.store.get(name)) as string | undefined)
  await (text === undefined ? change.store.delete(name) : change.store.put(text, name))
  await change.done
}

/** A value as it is, which the database takes without a text made of it. */
export async function readValue<Value>(name: string): Promise<Value | undefined> {
  const held = (await (await database())?.get(store, name).catch(() => undefined)) as Value | undefined
  return held ?? deviceValue<Value>(prefix + name)
}

export async function writeValue(name: string, value: unknown) {
  const db = await database()
  if (db) await db.put(store, value, name)
  else keepOnDevice(prefix + name, value)
}

/** Before the key of a part of a copy: `utils/lists/copy-parts`. */
export const PART = '#'

export async function dropCopy(name: string) {
  keepOnDevice(prefix + name, undefined)
  const db = await database()
  await db?.delete(store, name).catch(() => {})
  await db?.delete(store, IDBKeyRange.bound(name + PART, `${name}${PART}\uffff`)).catch(() => {})
}

export async function copyNames() {
  const names = ((await (await database())?.getAllKeys(store).catch(() => [])) ?? []) as string[]
  return [...new Set([...names.filter((name) => !name.includes(PART)), ...keyed()])]
}

/** Forgets all copies: at a sign-out, when a session has ended, and when another account is found on the device. */
export async function forgetCopies() {
  for (const key of [...keyed().map((name) => prefix + name), unsentKey, ownerKey, ...PERSONAL])
    keepOnDevice(key, undefined)
  for (const key of [...(deviceValue<string[]>(LAB_LISTS) ?? []), LAB_LISTS]) keepOnDevice(key, undefined)
  // Devices that knew the laboratory page earlier hold its samples in a database of their own.
  globalThis.indexedDB?.deleteDatabase('qlclCache')
  await (await database())?.clear(store).catch(() => {})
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

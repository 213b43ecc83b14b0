// The device copies of the catalogs. They belong to one account: another one finds nothing of them.
// This file reads no documents, so that a sign-out can clear the copies on any page.
import { openDB, type IDBPDatabase } from 'idb'

const store = 'catalogs'
const prefix = 'catalog:'
const ownerKey = 'catalogOwner'
const unsentKey = 'catalogUnsent'

/** Without a local database the copies go to the key-value store. Opened once per page. */
let opened: Promise<IDBPDatabase | undefined> | undefined
const database = () =>
  (opened ??= new Promise((resolve) => {
    if (!globalThis.indexedDB) return resolve(undefined)
    openDB('catalogs', 1, {
      upgrade: (db) => void db.createObjectStore(store),
      blocked: () => resolve(undefined),
      blocking: (_now, _next, event) => (event.target as IDBDatabase).close(),
    }).then(resolve, () => resolve(undefined))
  }))

/** The key-value store; one that refuses access counts as empty. */
function keys<T>(work: (storage: Storage) => T): T | undefined {
  try {
    return work(localStorage)
  } catch {
    return undefined
  }
}

export async function readCopy(name: string): Promise<string | undefined> {
  const held = (await (await database())?.get(store, name).catch(() => undefined)) as string | undefined
  return held ?? keys((storage) => storage.getItem(prefix + name)) ?? undefined
}

export async function writeCopy(name: string, text: string) {
  const db = await database()
  const kept = await db?.put(store, text, name).catch(() => undefined)
  if (kept === undefined) keys((storage) => storage.setItem(prefix + name, text))
  else keys((storage) => storage.removeItem(prefix + name))
}

export async function dropCopy(name: string) {
  keys((storage) => storage.removeItem(prefix + name))
  await (await database())?.delete(store, name).catch(() => {})
}

export async function copyNames() {
  const names = ((await (await database())?.getAllKeys(store).catch(() => [])) ?? []) as string[]
  const others = keys((storage) => Object.keys(storage).filter((key) => key.startsWith(prefix))) ?? []
  return [...new Set([...names, ...others.map((key) => key.slice(prefix.length))])]
}

/** Forgets all copies: at a sign-out, and when another account is found on the device. */
export async function forgetCopies() {
  keys((storage) => {
    for (const key of Object.keys(storage)) if (key.startsWith(prefix)) storage.removeItem(key)
    storage.removeItem(unsentKey)
    storage.removeItem(ownerKey)
  })
  await (await database())?.clear(store).catch(() => {})
}

/** Takes the copies for this account. */
export async function claimCopies(account: string) {
  if (keys((storage) => storage.getItem(ownerKey)) === account) return
  await forgetCopies()
  keys((storage) => storage.setItem(ownerKey, account))
}

/** Documents (`catalog/id`) whose last write by this device has not been confirmed yet, also by an earlier page. */
export function unsentWrites(): string[] {
  return keys((storage) => JSON.parse(storage.getItem(unsentKey) ?? '[]') as string[]) ?? []
}

export function noteUnsent(add: string[], remove: string[]) {
  if (!add.length && !remove.length) return
  const left = new Set([...unsentWrites(), ...add])
  for (const path of remove) left.delete(path)
  keys((storage) => (left.size ? storage.setItem(unsentKey, JSON.stringify([...left])) : storage.removeItem(unsentKey)))
}

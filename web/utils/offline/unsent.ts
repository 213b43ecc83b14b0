// What a person has entered on this device and the server has not got yet: to be known before he signs out.
import { type IDBPDatabase, openDB } from 'idb'
import { LAB_READINGS, labRecords } from '#records/laboratory'
import { backendApp, auth } from '#utils/server/backend'
import { deviceValue, wordsOfQueue } from '#utils/device-store'
import { networkIsAway } from '#utils/network'
import { sum } from '#utils/numbers'

/** The database client's copy of what an account reads, as the SDK names it. */
export const cacheOf = (uid: string) => `firestore/${uid}/${backendApp.options.projectId}/main`

/** Where pages keep what waits: the database, its stores, and in which field an item says whose it is. */
const QUEUES: Record<string, Record<string, string>> = {
  field: { entries: 'by' },
  diemdanh_offline: { queue: 'userId', patrolQueue: 'patrolBy', gpsQueue: 'employeeId' },
}

/** Undefined where the device has no such database: opening one would make it. */
export async function inDatabase<Result>(name: string, read: (database: IDBPDatabase) => Promise<Result>) {
  if (!(await globalThis.indexedDB?.databases())?.some((one) => one.name === name)) return undefined
  const database = await openDB(name)
  try {
    return await read(database)
  } finally {
    database.close()
  }
}

/** What waits in a page's store, and where the browser has deleted that, what the page will put back. */
export const waitingIn = async (name: string, store: string) =>
  ((await inDatabase(name, async (database) =>
    database.objectStoreNames.contains(store) ? ((await database.getAll(store)) as unknown[]) : [],
  )) ??
    deviceValue(wordsOfQueue(store)) ??
    []) as Record<string, unknown>[]

/** How many writes the database client holds; an unknown form counts as one. */
export const heldWrites = (uid: string) =>
  inDatabase(cacheOf(uid), async (documents) =>
    documents.objectStoreNames.contains('mutations') ? documents.count('mutations') : 1,
  )

/** Which lie in the key-value store. */
export function countInLaboratory(uid: string) {
  const readings = deviceValue<{ tester?: { id?: string } }[]>(LAB_READINGS) ?? []
  const registers = Object.keys(localStorage).filter((key) => key.endsWith(labRecords('', uid)))
  return (
    readings.filter(({ tester }) => !tester?.id || tester.id === uid).length +
    sum(registers.map((key) => deviceValue<unknown[]>(key)?.length ?? 0))
  )
}

async function countUnsent(uid: string) {
  let count = ((await heldWrites(uid)) ?? 0) + countInLaboratory(uid)
  for (const [name, stores] of Object.entries(QUEUES))
    for (const [store, owner] of Object.entries(stores))
      count += (await waitingIn(name, store)).filter((item) => item[owner] === uid).length
  return count
}

/** What somebody should know before he signs out; empty where everything has arrived, and he could sign in again. */
export async function wordsBeforeSignOut(): Promise<string> {
  const uid = auth.currentUser?.uid
  const count = uid ? await countUnsent(uid).catch(() => 0) : 0
  const unsent = `Còn ${count} mục của bạn chưa gửi. Máy này giữ lại, và chỉ gửi đi khi chính bạn đăng nhập lại trên máy này.`
  const away = 'Đang mất mạng: đăng xuất rồi thì đến khi có mạng mới đăng nhập lại được.'
  return [...(networkIsAway() ? [away] : []), ...(count ? [unsent] : [])].join(' ')
}

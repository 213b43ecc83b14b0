// What a person has entered on this device and the server has not got yet: to be known before he signs out.
import { type IDBPDatabase, openDB } from 'idb'
import { LAB_READINGS, labRecords } from '#records/laboratory'
import { app, auth } from './backend'
import { showDay } from './dates'
import { deviceValue } from './device-store'
import { sum } from './numbers'

/** The database client's copy of what an account reads, as the SDK names it. */
export const cacheOf = (uid: string) => `firestore/${uid}/${app.options.projectId}/main`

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

/** How many writes the database client holds; an unknown form counts as one. */
export const heldWrites = (uid: string) =>
  inDatabase(cacheOf(uid), async (documents) =>
    documents.objectStoreNames.contains('mutations') ? documents.count('mutations') : 1,
  )

/** Which lie in the key-value store. */
function countInLaboratory(uid: string) {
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
    await inDatabase(name, async (database) => {
      for (const [store, owner] of Object.entries(stores))
        if (database.objectStoreNames.contains(store))
          count += ((await database.getAll(store)) as Record<string, unknown>[]).filter(
            (item) => item[owner] === uid,
          ).length
    })
  return count
}

/** For the question before a sign-out; empty where everything has arrived. */
export async function unsentWords(): Promise<string> {
  const uid = auth.currentUser?.uid
  const count = uid ? await countUnsent(uid).catch(() => 0) : 0
  return count
    ? `Còn ${count} mục của bạn chưa gửi. Máy này giữ lại, và chỉ gửi đi khi chính bạn đăng nhập lại trên máy này.`
    : ''
}

export interface LeftWork {
  address: string
  text: string
}
/** The factory's tables, by the key of their entries: the cells of a day lie under its name until they are stored. */
export const dayTables: Partial<Record<string, string>> = {
  rolling: 'Cán kéo',
  crumbing: 'Băm tinh',
  drying: 'Sấy',
  campaigns: 'Gia công & sấy',
  bales: 'Số bành',
}
const cellsOf = /^([^/]+)\/[^/]+\/([^/]+)\/([^|]+)\|([\d-]{10})$/

/** The days with cells that this person has typed here and not stored. */
export async function typedDays(uid: string): Promise<{ table: string; factory: string; day: string }[]> {
  const keys = await inDatabase('field', (database) => database.getAllKeys('typed'))
  return (keys ?? []).flatMap((key) => {
    const [, by, table = '', factory = '', day = ''] = cellsOf.exec(String(key)) ?? []
    return by === uid && dayTables[table] ? { table, factory, day } : []
  })
}

/** What this person has entered and only its own page can send, or store. */
export async function leftForPages(uid: string): Promise<LeftWork[]> {
  const left: LeftWork[] = []
  await inDatabase('diemdanh_offline', async (database) => {
    for (const [store, owner, what] of [
      ['queue', 'userId', 'lượt điểm danh'],
      ['patrolQueue', 'patrolBy', 'lượt kiểm tra'],
    ] as const) {
      if (!database.objectStoreNames.contains(store)) continue
      const own = ((await database.getAll(store)) as Record<string, unknown>[]).filter((item) => item[owner] === uid)
      if (own.length) left.push({ address: '/app-diemdanh', text: `${own.length} ${what} chờ gửi` })
    }
  })
  const inLaboratory = countInLaboratory(uid)
  if (inLaboratory) left.push({ address: '/app-chatluong', text: `${inLaboratory} phiếu kiểm nghiệm chờ gửi` })
  const days = new Map((await typedDays(uid)).map((one) => [`${one.factory}|${one.day}`, one]))
  for (const { factory, day } of days.values())
    left.push({ address: `/app-sanxuat?nm=${factory}&tab=2`, text: `Số nhà máy ngày ${showDay(day)} chưa lưu` })
  return left
}

// The page's own store on the device: faces, and everything that waits for the network. Without it the page goes on,
// but keeps nothing.
import { type IDBPDatabase, openDB } from 'idb'
import { deviceValue, wordsOfQueue } from '#utils/device-store'
import { publish } from '#utils/modules'
import { uploadQueue } from '#utils/offline/upload-queue'

const NAME = 'diemdanh_offline'
const VERSION = 6
/** Another tab may hold an older version open: the start does not wait for it without end. */
const TIMEOUT_MS = 6000

interface Shape {
  keyPath: string
  autoIncrement?: true
  indexes?: string[]
}
const stores: Record<string, Shape> = {
  queue: { keyPath: 'id', autoIncrement: true },
  faceDescriptors: { keyPath: 'employeeId', indexes: ['employeeName', 'employeeCode'] },
  lotPolygons: { keyPath: 'lotId', indexes: ['team', 'malo'] },
  lotAssignments: { keyPath: 'id', indexes: ['employeeId', 'lotId', 'departmentId'] },
  gpsQueue: { keyPath: 'id', autoIncrement: true, indexes: ['employeeId', 'timestamp'] },
  patrolQueue: { keyPath: 'id', autoIncrement: true, indexes: ['patrolDate', 'syncStatus'] },
  gpsEventsQueue: { keyPath: 'id', autoIncrement: true, indexes: ['timestamp'] },
}

/** Undefined until it is open, and where the browser refuses it. */
export let offlineDB: IDBPDatabase | undefined

const opened: (() => unknown)[] = []
/** Runs once the store is open. */
export function whenStored(run: () => unknown) {
  if (offlineDB) void run()
  else opened.push(run)
}

/** Begun once: what is to be kept in the page's first moments waits for it. */
let begun: Promise<void> | undefined
export const initOfflineDB = () => (begun ??= openStore())

async function openStore() {
  const opening = openDB(NAME, VERSION, {
    upgrade(database) {
      for (const [name, { indexes = [], ...options }] of Object.entries(stores)) {
        if (database.objectStoreNames.contains(name)) continue // with its records
        const store = database.createObjectStore(name, options)
        for (const index of indexes) store.createIndex(index, index)
        for (const item of deviceValue<object[]>(wordsOfQueue(name)) ?? []) void store.add(item)
      }
    },
    blocking: (_now, _next, event) => (event.target as IDBDatabase | null)?.close(), // a newer page wants it
  })
  const done = opening.then((database) => {
    offlineDB = database
    for (const run of opened.splice(0)) void run()
  })
  const late = new Promise<never>((_, fail) =>
    setTimeout(() => fail(new Error('Bộ nhớ trên máy đang bị một trang khác giữ')), TIMEOUT_MS),
  )
  await Promise.race([done, late])
}

/** In which field an item has its photo. */
const photoIn: Partial<Record<string, string>> = { queue: 'imageData', patrolQueue: 'imageBase64' }
/** Of what was put back after the browser had deleted the store, and the photos with it. */
export interface WithoutPhoto {
  lostPhoto?: boolean
}

/** Things that wait there to be sent. */
export function waiting<Item extends object>(store: keyof typeof stores) {
  const photo = photoIn[store]
  const words = (item: object) => ({ ...item, [photo!]: '', lostPhoto: !!(item as Record<string, unknown>)[photo!] })
  const queue = uploadQueue<Item & WithoutPhoto>(() => offlineDB, store, photo ? { words } : {})
  return {
    ...queue,
    async add(item: Item) {
      await initOfflineDB().catch(() => {}) // then adding says so
      return queue.add(item)
    },
  }
}

publish({ initOfflineDB })

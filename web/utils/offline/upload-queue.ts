// Work that waits on the device for the network: every item is sent once, also when two tabs start at the same time.
import type { IDBPDatabase } from 'idb'
import { newCode } from '#utils/codes'
import { deviceValue, keepOnDevice, wordsOfQueue } from '#utils/device-store'
import { networkIsAway } from '#utils/network'
import { isPartMissing } from '#utils/reason'

const running = new Map<string, Promise<unknown>>()

/** Runs works of one name one after the other, over all tabs where the browser can do that. */
export async function oneAtATime<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
  const locks = globalThis.navigator?.locks
  if (locks) return locks.request(name, work) as Promise<Result>
  const turn = (running.get(name) ?? Promise.resolve()).then(work, work)
  running.set(name, turn)
  return turn
}

/** Does the work unless another of this name is running; false then, and where the browser cannot tell. */
export const unlessRunning = async (name: string, work: () => Promise<unknown>): Promise<boolean> =>
  !!(await globalThis.navigator?.locks?.request(name, { ifAvailable: true }, async (lock) => {
    if (lock) await work()
    return !!lock
  }))

/** Where the items wait. */
export interface Waiting<Item> {
  name: string
  all: () => Promise<Item[]>
  remove: (item: Item) => Promise<unknown>
}

interface Sending<Item> {
  /** How many items are on their way at the same time. */
  atOnce?: number
  /** What another person left on the device waits for him. */
  only?: (item: Item) => boolean
  /** Told before the first item, when there is one. */
  starts?: (count: number, items: Item[]) => void
  /**
   * Does it rest on an earlier one that has not arrived? The network may come back between two of them, and a correction would
   * arrive before what it corrects: it waits for the next time.
   */
  waitsFor?: (item: Item, failed: Item) => boolean
}

/** A newer build has taken the page's place while there was no network: nothing goes out until the person loads it anew. */
let isTold = false
function tellOutdated(error: Error) {
  if (isTold || networkIsAway()) return
  isTold = true
  void Promise.reject(error) // the page shows such errors wherever they come from
}

/** Sends what waits, oldest first. `send` must end only when the item has arrived; what fails waits on. */
export const sendWaiting = <Item>(
  waiting: Waiting<Item>,
  send: (item: Item) => Promise<unknown>,
  { atOnce = 1, only = () => true, starts, waitsFor = () => false }: Sending<Item> = {},
) =>
  oneAtATime(`send ${waiting.name}`, async () => {
    const items = (await waiting.all()).filter(only) // inside the turn: a run before this one has taken its own away
    if (items.length) starts?.(items.length, items)
    let sent = 0
    const failed: Item[] = []
    for (let at = 0; at < items.length; at += atOnce)
      await Promise.all(
        items.slice(at, at + atOnce).map(async (item) => {
          if (failed.some((one) => waitsFor(item, one))) return
          try {
            await send(item)
            await waiting.remove(item)
            sent++
          } catch (error) {
            failed.push(item)
            console.warn(`[${waiting.name}]`, error)
            if (isPartMissing(error)) tellOutdated(error as Error)
          }
        }),
      )
    return { sent, failed: items.length - sent }
  })

/** What a queue adds to an item: the store's own key, and the document it becomes, known from the start. */
export interface Queued {
  id: number
  documentId: string
}

interface Room<Item> {
  /**
   * Takes away what a full device need not hold beside the item. Copies of lists stay: browsers give their room back hours
   * later, and without them nothing more can be entered where there is no network.
   */
  spare?: (item: Item) => Promise<unknown>
  /** The item without its photos, kept beside the database as well: whoever makes that anew puts it back. */
  words?: (item: Item & Queued) => object
}

/** A queue in an object store with generated keys `id`. Without a database `add` fails, and the rest finds nothing. */
export function uploadQueue<Item extends object>(
  database: () => IDBPDatabase | undefined,
  store: string,
  { spare, words }: Room<Item> = {},
) {
  /** With `items` in the place of the one that bears this id. */
  function note(id: number, ...items: object[]) {
    const noted = deviceValue<Queued[]>(wordsOfQueue(store)) ?? []
    const all = [...noted.filter((one) => one.id !== id), ...items]
    if (noted.length || items.length) keepOnDevice(wordsOfQueue(store), all.length ? all : undefined)
  }
  const queue = {
    name: store,
    /** `instead` of these, which the item holds as well. */
    async add(item: Item, instead: readonly Queued[] = []): Promise<number> {
      const open = database()
      if (!open) throw new Error('Bộ nhớ trên máy chưa mở được')
      void globalThis.navigator?.storage?.persist?.().catch(() => {}) // or a full device may delete what waits
      const entry = { documentId: newCode(), ...item }
      const write = async () => {
        // Strict: on the disk, not only on its way there, should the battery die.
        const writing = open.transaction(store, 'readwrite', { durability: 'strict' })
        for (const one of instead) void writing.store.delete(one.id)
        const [id] = await Promise.all([writing.store.add(entry), writing.done])
        return id as number
      }
      const id = await write().catch(async (error: Error) => {
        if (error.name !== 'QuotaExceededError' || !spare) throw error
        await spare(item)
        return write()
      })
      if (words) note(id, words({ ...entry, id }))
      return id
    },
    all: async () => ((await database()?.getAll(store)) ?? []) as (Item & Queued)[],
    count: async () => (await database()?.count(store)) ?? 0,
    async remove({ id }: { id: number }) {
      await database()?.delete(store, id)
      note(id)
    },
    clear: async () => database()?.clear(store),
    send: (send: (item: Item & Queued) => Promise<unknown>, how?: Sending<Item & Queued>) =>
      sendWaiting(queue, send, how),
  }
  return queue
}

// A collection that the whole page shares: at once what the device knows, then what the server has. Other modules take its
// list instead of reading the collection themselves. Partners get what is theirs.
import { serverList, type ServerListOptions } from '#components/tables/server-list'
import type { FollowedName } from '#records/followed-names'
import { deviceText, keepOnDevice } from '#utils/device-store'
import { FirestoreService } from '#utils/documents/firestore-service'
import { whenIdle } from '#utils/page/idle'
import { keptCollection } from '#utils/lists/kept-collection'
import { modules } from '#utils/modules'
import { mapInSlices } from '#utils/page/slices'

/** Callers within this time share a load, ms. */
const MAX_AGE_MS = 60_000

export function sharedList<Item extends { id: string }>(
  path: FollowedName,
  { order, only = () => true }: Pick<ServerListOptions<Item>, 'order' | 'only'> = {},
) {
  const { kept, stored } = keptCollection<Item>(path)
  let [loadedAt, startedAt, version] = [0, 0, 0]
  let loading: Promise<Item[]> | undefined

  /** Who may not read all asks by the SDK, whose cache is the list only after it has once read it whole. */
  async function ofPartner() {
    const read = (source: 'server' | 'cache') => FirestoreService.getDocs(path, { source }) as Promise<unknown>
    const mark = `${path}:${FirestoreService.getCurrentUserId()}`
    try {
      const found = await read('server')
      keepOnDevice(mark, '1')
      return found as Item[]
    } catch (error) {
      if (!deviceText(mark)) throw error
      return (await read('cache')) as Item[]
    }
  }

  const own = (found: readonly Item[]) => mapInSlices(found, (row) => ({ ...row })) // the page changes them, and a refused change goes again
  const body = serverList<Item>(path, {
    read: async () => own(modules.eudrIsPartner ? await ofPartner() : ((await stored()) ?? (await kept()))),
    copy: async () => (modules.eudrIsPartner ? [] : own(await kept())),
    only: (one) => !(one as { deletedAt?: unknown }).deletedAt && only(one),
    order,
    renewed() {
      if (body.rows.length) loadedAt = Date.now()
      version++
    },
  })
  const { rows } = body
  async function renew() {
    startedAt = Date.now()
    await body.renew()
    loadedAt = Date.now() // also when there is nothing
    return rows
  }

  const list = {
    rows,
    /** What went wrong with the last load; '' when it went well. */
    get problem() {
      return body.problem
    },
    /** Time of the last load; 0 before the first. */
    loadedAt: () => loadedAt,
    /** Goes up whenever the list is replaced: what was reckoned from it before is old. */
    version: () => version,
    /** When the last read from the server began; 0 before any. */
    refreshBegan: () => startedAt,
    byId: body.byId,
    /** Shows what is kept on the device until the network returns. */
    put: body.put,
    drop: body.drop,

    /** The device's rows, else the server's: fails when neither has any. */
    load: async (): Promise<Item[]> => {
      await body.showCopy().catch(() => {})
      if (rows.length) void whenIdle(500).then(list.refresh)
      else await renew()
      return rows
    },
    /** Once for all who ask at the same time. */
    ensureLoaded: (): Promise<Item[]> => {
      if (loading) return loading
      if (loadedAt && Date.now() - loadedAt < MAX_AGE_MS) return Promise.resolve(rows)
      return (loading = list.load().finally(() => (loading = undefined)))
    },
    /** What the device holds at once, then what the server has: others write, too. A failed read keeps the list. */
    latest: async (): Promise<Item[]> => {
      await body.showCopy().catch(() => {})
      await list.refresh()
      return rows
    },
    /** As the server has it after the call; null when it does not answer. */
    refresh: (): Promise<Item[] | null> => renew().catch(() => null),
  }
  return list
}

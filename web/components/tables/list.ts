// A collection as a list that the page holds: at once what the device knows, then what the server has, then, where it is
// followed, what changes anywhere.
//
//   export const lots = list<FinishedLot>(FINISHED_LOTS, { where: ({ deletedAt }) => !deletedAt, follow: true })
//   await lots.first()   // there are rows to show; `lots.fresh` says whether the server has answered, `lots.problem` why not
import type { FollowedName } from '#records/followed-names'
import { collection, db } from '#utils/db'
import { keptCollection } from '#utils/lists/kept-collection'
import { type AnyOf, readWhole } from '#utils/lists/whole-collection'
import { type ServerList, serverList, type ServerListOptions } from './server-list'

export interface ListOptions<Row> extends Pick<ServerListOptions<Row>, 'rows' | 'order' | 'renewed'> {
  /** Leaves out the others. */
  where?: (row: Row) => boolean
  /** What others write is shown at once, and what is written here, also without a network; else at the next `load`. */
  follow?: boolean
  /** For somebody who may not read all. */
  part?: AnyOf
  /** Where the device knows nothing yet, the rows with the largest values of this field come first. */
  newest?: string
}
const FIRST_ROWS = 200

export interface List<Row extends { id: string }> extends ServerList<Row> {
  /** The device's rows, else the server's. Fails when neither has any; the server is asked in any case. */
  first: () => Promise<void>
  stop: () => void
}

export function list<Row extends { id: string }>(
  name: FollowedName,
  { where, follow, part, newest, ...shown }: ListOptions<Row> = {},
): List<Row> {
  const { kept, stored, follow: whenChanged } = keptCollection<Row>(name, part)
  let hasAll = true
  async function copy() {
    const known = await kept()
    if (known.length || !newest) return known
    const newestFirst = { orderBy: [{ field: { fieldPath: newest }, direction: 'DESCENDING' }], limit: FIRST_ROWS }
    const found = await readWhole(collection(db, name), part, newestFirst).catch(() => [])
    hasAll = !found.length
    return found.map(({ id, data }) => ({ ...data, id }) as unknown as Row)
  }
  const body = serverList<Row>(name, { ...shown, only: where, copy, read: stored })
  const bare = { ...body }
  let stop: (() => void) | undefined
  /** Into the newest rows nothing is put: the others are on their way. */
  const written = async () => {
    const known = await kept()
    if (hasAll || body.fresh) body.fill(known)
  }
  const load = () => {
    if (follow)
      stop ??= whenChanged(
        () => void body.renew().catch(() => {}),
        () => void written(),
      )
    return bare.load()
  }
  return Object.assign(body, {
    load,
    async first() {
      const loading = load()
      await body.showCopy()
      if (!body.rows.length && !(await loading)) throw new Error(body.problem)
    },
    stop() {
      stop?.()
      stop = undefined
    },
  })
}

// A collection as a list that the page holds: at once what the device knows, then what the server has, then, where it is
// followed, what changes anywhere.
//
//   export const lots = list<FinishedLot>(FINISHED_LOTS, { where: ({ deletedAt }) => !deletedAt, follow: true })
//   await lots.first()   // there are rows to show; `lots.fresh` says whether the server has answered, `lots.problem` why not
import type { FollowedName } from '#records/followed-names'
import { keptCollection } from '#utils/lists/kept-collection'
import { type ServerList, serverList, type ServerListOptions } from './server-list'

export interface ListOptions<Row> extends Pick<ServerListOptions<Row>, 'rows' | 'order' | 'renewed'> {
  /** Leaves out the others. */
  where?: (row: Row) => boolean
  /** What others write is shown at once; else at the next `load`. */
  follow?: boolean
}

export interface List<Row extends { id: string }> extends ServerList<Row> {
  /** The device's rows, else the server's. Fails when neither has any; the server is asked in any case. */
  first: () => Promise<void>
  stop: () => void
}

export function list<Row extends { id: string }>(
  name: FollowedName,
  { where, follow, ...shown }: ListOptions<Row> = {},
): List<Row> {
  const { kept, stored, follow: whenChanged } = keptCollection<Row>(name)
  const body = serverList<Row>(name, { ...shown, only: where, copy: kept, read: stored })
  const bare = { ...body }
  let stop: (() => void) | undefined
  const load = async () => {
    const done = await bare.load()
    if (follow) stop ??= whenChanged(() => void body.renew().catch(() => {}))
    return done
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

// A list of records from the server, as a page holds it: what the device knew is shown at once, then what the server has;
// a failed reading leaves the rows and says why. A field adds how its records are saved:
//
//   const body = serverList<Plan>(PLANS, { read: readPlans })
//   export const plans = Object.assign(body, { save })
//   await plans.load()   // `plans.rows` is filled; a failure stands in `plans.problem`
import { reasonOf } from '#utils/reason'
import { sortInSlices } from '#utils/page/slices'
import { redraw } from '#components/screens'

export interface ServerList<Row extends { id: string }> {
  name: string
  /** Refilled, never replaced. */
  rows: Row[]
  /** The server has answered on this page. */
  fresh: boolean
  /** Why the last reading failed; '' when it went well. */
  problem: string
  byId: (id: string | null | undefined) => Row | undefined
  /** Shows the device's copy, once; `load` does it too. Done at once, unless `copy` answers later. */
  showCopy: () => Promise<void>
  /** False when the server did not answer: the rows from before stay. */
  load: () => Promise<boolean>
  /** `load` without the device's copy; fails with the reason. */
  renew: () => Promise<void>
  /** Shows these rows in place of all others. */
  fill: (next: readonly Row[]) => void
  /** Shows what was written: over the row that is there, or as a new one in front. */
  put: (id: string, record: object) => void
  /** Takes a deleted record out. */
  drop: (id: string) => void
}

/** Whether its rows can be counted: a list that has not been read is not an empty one. */
export const hasBeenRead = ({ rows, fresh }: { rows: readonly unknown[]; fresh: boolean }) => fresh || rows.length > 0

export interface ServerListOptions<Row> {
  /** The page's list, where others hold it already. */
  rows?: Row[]
  /** All records as the server has them now, nothing when the list holds them already; fails when it does not answer. */
  read: () => Promise<Row[] | undefined>
  /** What the device has kept of them. */
  copy?: () => Row[] | Promise<Row[]>
  /** After a reading, when its rows are shown: for the device's copy. */
  arrived?: (found: Row[]) => void
  order?: (one: Row, other: Row) => number
  /** Leaves out the others. */
  only?: (row: Row) => boolean
  /** The rows are others now: what was made of them is old. */
  renewed?: () => void
}

/** A phone puts fewer in order at once. */
const MANY_ROWS = 500

export function serverList<Row extends { id: string }>(
  name: string,
  { rows = [], read, copy, arrived, order, only = () => true, renewed }: ServerListOptions<Row>,
): ServerList<Row> {
  let copied: Promise<void> | undefined
  let begun = 0
  let shown = 0
  let latest: Promise<unknown> = Promise.resolve()
  /** Where each row stood when it was shown; pages may have sorted the list since. */
  let places: Map<string, number> | undefined
  function find(id: string) {
    if (!places) {
      places = new Map()
      // From behind: of two rows with one id the first counts.
      for (let at = rows.length - 1; at >= 0; at--) places.set(rows[at]!.id, at)
    }
    const there = rows[places.get(id) ?? -1]
    return there?.id === id ? there : rows.find((row) => row.id === id)
  }
  /** What was written here while older rows were put in order; without a record it was deleted. */
  const written: (readonly [id: string, record?: object])[] = []
  let ordering = 0
  /** Thousands of rows hold a phone up: they are put in order in slices. `late`: what was written here meanwhile. */
  async function inOrder(found: Row[]) {
    if (!order || found.length <= MANY_ROWS) return { found, late: [] }
    const from = written.length
    ordering++
    const sorted = await sortInSlices(found, order)
    const late = written.slice(from)
    if (!--ordering) written.length = 0
    return { found: sorted, late }
  }
  function show({ found, late }: Awaited<ReturnType<typeof inOrder>>) {
    list.fill(found)
    for (const [id, record] of late)
      if (record) list.put(id, record)
      else list.drop(id)
  }
  function changed() {
    places = undefined
    renewed?.()
    redraw()
  }
  async function readOn(earlier: Promise<unknown>) {
    const turn = ++begun
    try {
      const answer = await read()
      const found = answer && (await inOrder(answer))
      // Nothing new beside what an earlier reading has found: its rows may still be put in order.
      if (!found) await Promise.all([list.showCopy(), earlier])
      if (turn < shown) return // a later reading was faster
      shown = turn
      const isNews = !list.fresh || !!list.problem
      // Before the rows are shown: who counts them asks whether they are known.
      list.fresh = true
      list.problem = ''
      if (found) {
        show(found)
        arrived?.(found.found)
      } else if (isNews) redraw()
    } catch (error) {
      if (turn < shown) return
      list.problem = reasonOf(error)
      console.warn(`Load ${name}:`, list.problem)
      redraw()
      throw error
    }
  }
  const list: ServerList<Row> = {
    name,
    rows,
    fresh: false,
    problem: '',
    byId: (id) => (id ? find(id) : undefined),
    showCopy() {
      if (copied) return copied
      copied = Promise.resolve()
      const found = copy?.()
      if (found instanceof Promise)
        copied = found.then(inOrder).then((copy) => {
          if (!shown) show(copy)
        })
      else if (found) list.fill(found)
      return copied
    },
    load() {
      void list.showCopy()
      return list.renew().then(
        () => true,
        () => false,
      )
    },
    renew() {
      const renewing = readOn(latest)
      latest = renewing.catch(() => {})
      return renewing
    },
    fill(next) {
      const shown = next.filter(only)
      if (order) shown.sort(order)
      rows.length = 0
      for (const row of shown) rows.push(row) // a call with thousands of arguments may fail
      changed()
    },
    put(id, record) {
      if (ordering) written.push([id, record])
      const row = list.byId(id)
      if (row) Object.assign(row, record)
      else rows.unshift({ ...record, id } as Row)
      const at = rows.findIndex((one) => one.id === id && !only(one))
      if (at >= 0) rows.splice(at, 1)
      changed()
    },
    drop(id) {
      if (ordering) written.push([id])
      list.fill(rows.filter((row) => row.id !== id))
    },
  }
  return list
}

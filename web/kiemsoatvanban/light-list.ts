// The register's lists without their long texts, which stay at the server until somebody opens one.
import { redraw } from '#components/screens'
import { collection, db } from '#utils/db'
import { isRefused, readWhole } from '#utils/lists/whole-collection'

const FIRST_ROWS = 50

export type Light<Data> = Data & { id: string; hasFullText: boolean }

/** Newest first; records without `createdAt` never come. `early` gets the newest 50 where there are more. */
async function readLightList<Data extends object>(
  name: string,
  fields: readonly (keyof Data & string)[],
  early?: (rows: Light<Data>[]) => void,
): Promise<Light<Data>[]> {
  const all = collection(db, name)
  const some = (more: object) =>
    readWhole(all, [], {
      orderBy: [{ field: { fieldPath: 'createdAt' }, direction: 'DESCENDING' }],
      select: { fields: fields.map((fieldPath) => ({ fieldPath })) },
      ...more,
    })
  const [newest, written] = await Promise.all([
    some({ limit: FIRST_ROWS }),
    readWhole(all, [['fullText', '>', '']], { select: { fields: [{ fieldPath: '__name__' }] } }),
  ])
  const withText = new Set(written.map(({ id }) => id))
  const rows = (found: typeof newest) =>
    found.map(({ id, data }) => ({ ...(data as Data), id, hasFullText: withText.has(id) }))
  if (newest.length < FIRST_ROWS) return rows(newest)
  early?.(rows(newest))
  const known = new Set(newest.map(({ id }) => id)) // one that was added meanwhile moves the others down
  const rest = await some({ offset: FIRST_ROWS })
  return rows([...newest, ...rest.filter(({ id }) => !known.has(id))])
}

interface KeptList<Data> {
  name: string
  /** All but the full text. */
  fields: readonly (keyof Data & string)[]
  isReady: () => boolean
  /** `complete`: nothing more is on its way. */
  use: (rows: Light<Data>[], complete: boolean) => void
}

/** A list that the page keeps: filled once, and read again after every change; a failed read leaves it as it was. */
export function lightList<Data extends object>({ name, fields, isReady, use }: KeptList<Data>) {
  let running: Promise<void> | undefined
  /** Of the last attempt. */
  const loading = { failed: false, refused: false }

  async function read() {
    loading.failed = loading.refused = false
    redraw()
    await Promise.resolve() // `running` is this read from here on
    const mine = running
    const take = (rows: Light<Data>[], complete: boolean) => {
      if (running !== mine) return // a later read knows more
      use(rows, complete)
      redraw()
    }
    try {
      // A complete list stays on screen until the new one is complete, too.
      take(await readLightList(name, fields, isReady() ? undefined : (rows) => take(rows, false)), true)
    } catch (error) {
      console.error(`[${name}]`, error)
      loading.failed ||= running === mine
      loading.refused = isRefused(error)
    }
    if (running !== mine) return running
    running = undefined
    redraw()
  }

  return {
    loading,
    isLoading: () => !!running,
    /** Done when the list is complete or the read has failed; `again` after a change, also while another read runs. */
    load: (again = false): Promise<void> => {
      if (!again && isReady()) redraw()
      else if (again || !running) running = read()
      return running ?? Promise.resolve()
    },
  }
}

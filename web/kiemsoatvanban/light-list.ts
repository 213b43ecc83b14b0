// The register's lists without their long texts, which stay at the server until somebody opens one.
import { collection, db } from '#utils/db'
import { readWhole } from '#utils/whole-collection'

const FIRST = 50

export type Light<Data> = Data & { id: string; hasFullText: boolean }

/** Newest first; records without `createdAt` never come. `early` gets the newest 50 where there are more. */
export async function readLightList<Data extends object>(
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
    some({ limit: FIRST }),
    readWhole(all, [['fullText', '>', '']], { select: { fields: [{ fieldPath: '__name__' }] } }),
  ])
  const withText = new Set(written.map(({ id }) => id))
  const rows = (found: typeof newest) =>
    found.map(({ id, data }) => ({ ...(data as Data), id, hasFullText: withText.has(id) }))
  if (newest.length < FIRST) return rows(newest)
  early?.(rows(newest))
  const known = new Set(newest.map(({ id }) => id)) // one that was added meanwhile moves the others down
  const rest = await some({ offset: FIRST })
  return rows([...newest, ...rest.filter(({ id }) => !known.has(id))])
}

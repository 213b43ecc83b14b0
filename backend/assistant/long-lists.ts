// Records of a period for the assistant's tables. People ask for all years, so they are read in a thread beside, and come with
// no more than a table needs of them.
import type { Condition } from '#backend/documents/admin'
import type { Data } from '#backend/services'
import { onThread } from '#backend/threads/index'

interface Wanted {
  name: string
  where: Condition[]
  fields: readonly string[]
}
/** Rows that are taken in without a break. */
const BATCH_SIZE = 2000

export const readPeriod = onThread(
  import.meta.url,
  'readPeriod',
  async (documents, { name, where, fields }: Wanted, tell: (rows: Data[]) => Promise<void>) => {
    const rows = documents
      .list(name, { where })
      .map(({ data }) => Object.fromEntries(fields.flatMap((field) => (field in data ? [[field, data[field]]] : []))))
    for (let at = 0; at < rows.length; at += BATCH_SIZE) await tell(rows.slice(at, at + BATCH_SIZE))
  },
)

/** `day`: the field with the day. */
export async function ofPeriod<Row, Field extends keyof Row & string>(
  backend: Parameters<typeof readPeriod>[0],
  name: string,
  [day, from, to]: readonly [day: string, from: string, to: string],
  fields: readonly Field[],
): Promise<Pick<Row, Field>[]> {
  const all: Data[] = []
  const where: Condition[] = [
    [day, '>=', from],
    [day, '<=', to],
  ]
  await readPeriod(backend, { name, where, fields }, (rows) => {
    for (const one of rows) all.push(one)
  })
  return all as Pick<Row, Field>[]
}

// What a thread beside looks up for the pages: see `searches`.
import { onThread } from '#backend/threads/index'
import { aggregate } from './aggregate'
import type { Query } from './contract'
import type { Kept } from './database'

/** Path, text and times of a document. */
export type Row = ConstructorParameters<typeof Kept>
/** Characters of one part: what comes in one piece is taken in without a break. */
const PART_LENGTH = 1 << 19

export const longSearch = onThread(
  import.meta.url,
  'longSearch',
  async ({ store }, query: Query, tell: (part: Row[]) => Promise<void>) => {
    let part: Row[] = []
    let length = 0
    for (const document of store.runAsIs(query)) {
      const { path, text, created, updated } = document as Kept
      part.push([path, text, created, updated])
      if ((length += text.length + 200) < PART_LENGTH) continue
      await tell(part)
      part = []
      length = 0
    }
    await tell(part)
  },
)

export const longFigures = onThread(
  import.meta.url,
  'longFigures',
  ({ store }, [query, aggregations]: [Query, Record<string, unknown>[]]) =>
    aggregate(aggregations, store.runAsIs(query)),
)

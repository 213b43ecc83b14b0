// What nightly jobs look for in whole collections, which takes too long beside people's requests.
import { onThread } from '#backend/threads/index'
import { FINISHED_LOTS } from '#records/finished-lots'
import { lotBales } from '#sanxuat/lots/core/finished-lots'

/** Lots that packing would offer to fill up, and that say nothing of samples. */
export const lotsWithRoom = onThread(import.meta.url, 'lotsWithRoom', (documents): string[] =>
  documents.list(FINISHED_LOTS).flatMap(({ id, data }) => {
    const { balesPerPackage, packagesPerLot, sampled, deletedAt } = data
    const room = Number(balesPerPackage) * Number(packagesPerLot) || Infinity
    return sampled || deletedAt || (lotBales(data) ?? 0) >= room ? [] : id
  }),
)

/** Documents of the collections that lack the field named beside them. */
export const without = onThread(import.meta.url, 'without', (documents, fields: Record<string, string>) =>
  Object.entries(fields).flatMap(([collection, field]) =>
    documents.list(collection).flatMap(({ path, id, data }) => (data[field] ? [] : { path, id, field })),
  ),
)

/** Entries of these collections from before that moment, without the last of each; the oldest first. */
export const outdated = onThread(
  import.meta.url,
  'outdated',
  (documents, { collections, before }: { collections: string[]; before: Date }) =>
    collections.flatMap((name) =>
      documents
        .list(name, { where: [['at', '<', before]], orderBy: 'at' })
        .slice(0, -1)
        .map(({ path }) => path),
    ),
)

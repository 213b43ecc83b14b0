// Hand-overs to trucks of which later corrections leave only the newest.
import type { Handover } from '#records/handovers'

/** Trip of the vehicle that day. */
export const tripOf = ({ tripNo }: Pick<Handover, 'tripNo'>) => Number(tripNo) || 1

type Versioned = Pick<Handover, 'version' | 'updatedAt'>
const versionOf = (item: Versioned) => Number(item.version) || 0
const changeOf = (item: Versioned) => String(item.updatedAt ?? '')
export const isNewer = (one: Versioned, other: Versioned) =>
  versionOf(one) === versionOf(other) ? changeOf(one) > changeOf(other) : versionOf(one) > versionOf(other)

/**
 * A correction at the station leaves the old document: of those with the same key the newest counts. If that one was
 * deleted, the hand-over is gone, whatever older documents say.
 */
export function newestHandovers<Item extends Handover>(handovers: Iterable<Item>, keyOf: (item: Item) => string) {
  const newest = new Map<string, Item>()
  for (const item of handovers) {
    const key = keyOf(item)
    const known = newest.get(key)
    if (!known || isNewer(item, known)) newest.set(key, item)
  }
  return [...newest.values()].filter(({ deleted }) => !deleted)
}

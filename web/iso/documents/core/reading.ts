// Who must read a document in force, and who has.
import type { IsoDocument, ReadAck } from '#records/iso-documents'
import { documentId } from '#utils/text'

type Doc = Partial<IsoDocument>

/** Each revision is read anew. */
export const revisionRead = ({ currentVersion }: Doc) => currentVersion || '0'
/** People write revisions as "01/2026", too. */
export const ackIdOf = ({ documentId: id, userId, version }: ReadAck) => documentId(`${id}_${userId}_v${version}`)
export const ackId = (doc: IsoDocument, uid: string) =>
  ackIdOf({ documentId: doc.id, userId: uid, version: revisionRead(doc) })

/** `units`: the person's department and those above it, so that a factory's documents reach its shifts. */
export function mustRead(doc: Doc | undefined, units: readonly string[]): boolean {
  if (doc?.status !== 'active') return false
  if (doc.distributionMode === 'all') return true
  return doc.distributionMode === 'departments' && units.some((unit) => doc.distributionDepts?.includes(unit))
}

export const hasRead = (acks: readonly ReadAck[], id: string, uid: string, version: string | number) =>
  acks.some((ack) => ack.documentId === id && ack.userId === uid && String(ack.version) === String(version))

interface Reader {
  id: string
  units: readonly string[]
}
/** Of these people: hundreds of documents go to the same ones. */
const readersOf = new WeakMap<readonly Reader[], Map<string, ReadonlyMap<string, Reader>>>()
function readersAmong(people: readonly Reader[], doc: IsoDocument) {
  const groups = readersOf.get(people) ?? new Map<string, ReadonlyMap<string, Reader>>()
  readersOf.set(people, groups)
  const to = JSON.stringify([doc.status, doc.distributionMode, doc.distributionDepts])
  const those = () => people.filter(({ units }) => mustRead(doc, units)).map((one) => [one.id, one] as const)
  const readers = groups.get(to) ?? new Map(those())
  groups.set(to, readers)
  return readers
}

/** Of those who must; undefined when nobody must. `people` is a list that does not change. */
export function readShare(doc: IsoDocument, people: readonly Reader[], acks: readonly ReadAck[]) {
  const readers = readersAmong(people, doc)
  if (!readers.size) return undefined
  const ids = new Set(
    acks
      .filter((ack) => ack.documentId === doc.id && String(ack.version) === revisionRead(doc))
      .map(({ userId }) => userId)
      .filter((id) => readers.has(id)),
  )
  return {
    percent: Math.round((ids.size * 100) / readers.size),
    count: readers.size,
    get missing() {
      return [...readers.values()].filter(({ id }) => !ids.has(id))
    },
  }
}

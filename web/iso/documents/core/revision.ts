// Revision numbers, and what a revision takes over from the document that it revises.
import type { IsoDocument } from '#records/iso-documents'
import { merge } from '#utils/together/merge'
import { changedFields } from '#utils/together/merged-members'

/** Two digits: "00" → "01", "09" → "10"; the older "1.0" goes on with "02". */
export const nextVersion = (current: string | undefined) =>
  String((Number.parseInt(current ?? '', 10) || 0) + 1).padStart(2, '0')

const inProgress = new Set(['draft', 'review', 'approved', 'rejected'])
const isInProgress = ({ status }: IsoDocument) => inProgress.has(status ?? '')
export const revisionInProgress = (docs: readonly IsoDocument[], id: string) =>
  docs.find((one) => one.revisionOfDocId === id && isInProgress(one))
/** Ids of all documents that have one, for who asks for thousands. */
export const inRevision = (docs: readonly IsoDocument[]) =>
  new Set(docs.filter(isInProgress).map(({ revisionOfDocId }) => revisionOfDocId))

/** What this document can cite: not itself, whose code stands in its file, nor a revision, which ends when it is issued. */
export function citableDocuments(docs: readonly IsoDocument[], own: string) {
  const parent = docs.find(({ id }) => id === own)?.revisionOfDocId
  return docs.filter(({ id, revisionOfDocId }) => id !== own && id !== parent && !revisionOfDocId)
}

/** What a revision may change: it begins with these, and brings them back once it is approved. */
export const REVISED = [
  'title',
  'description',
  'keywords',
  'type',
  'level',
  'standards',
  'standard',
  'isoClauses',
  'labIndicators',
  'relatedDocs',
  'distributionMode',
  'distributionDepts',
  'attachments',
  'requireSign',
  'reviewCycleMonths',
] as const satisfies (keyof IsoDocument)[]
const taken = ['docCode', 'department', 'owner', 'folderId', ...REVISED] as const satisfies (keyof IsoDocument)[]

/** All but its files and its way through the offices. */
export const revisionOf = (parent: IsoDocument): Partial<IsoDocument> => ({
  ...Object.fromEntries(taken.flatMap((name) => (parent[name] === undefined ? [] : [[name, parent[name]]]))),
  revisionOfDocId: parent.id,
})

/**
 * What a revision takes over when the document in force is corrected meanwhile: once approved, it replaces what that says. Where
 * both say something new, the revision keeps its own.
 */
export function corrections(revision: IsoDocument, before: IsoDocument, after: IsoDocument): Partial<IsoDocument> {
  const [shown, mine, stored] = [before, revision, after].map((doc) =>
    Object.fromEntries(taken.map((name) => [name, doc[name] ?? null])),
  )
  return changedFields(merge({ shown, mine, stored }, { both: () => {} })!, mine!)
}

// Revision numbers, and what a revision takes over from the document that it revises.
import type { IsoDocument } from '#records/iso-documents'

/** Two digits: "00" → "01", "09" → "10"; the older "1.0" goes on with "02". */
export const _suggestNextVersion = (current: string | undefined) =>
  String((Number.parseInt(current ?? '', 10) || 0) + 1).padStart(2, '0')

const inProgress = new Set(['draft', 'review', 'approved', 'rejected'])
export const revisionInProgress = (docs: readonly IsoDocument[], id: string) =>
  docs.find(({ revisionOfDocId, status = '' }) => revisionOfDocId === id && inProgress.has(status))

const taken = [
  'docCode',
  'title',
  'description',
  'keywords',
  'type',
  'level',
  'standards',
  'standard',
  'isoClauses',
  'labIndicators',
  'department',
  'owner',
  'folderId',
  'relatedDocs',
  'distributionMode',
  'distributionDepts',
  'attachments',
  'requireSign',
  'reviewCycleMonths',
] as const satisfies (keyof IsoDocument)[]

/** All but its files and its way through the offices. */
export const revisionOf = (parent: IsoDocument): Partial<IsoDocument> => ({
  ...Object.fromEntries(taken.flatMap((name) => (parent[name] === undefined ? [] : [[name, parent[name]]]))),
  revisionOfDocId: parent.id,
})

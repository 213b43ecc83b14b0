// Whose a record is, and who may delete it: for the page and for the access rules.
import type { IsoRecord } from '#records/iso-records'

type Whose = Partial<IsoRecord>

/** Who made it, and who filled it in. */
export const ownsRecord = ({ createdBy, filledBy }: Whose, uid: string) =>
  !!uid && (filledBy === uid || createdBy === uid)

export const isConfirmedByOthers = ({ createdBy, signatures = [] }: Whose) =>
  signatures.some(({ uid }) => uid !== createdBy)

/** For others than the administration: what others have confirmed, or is being disposed of, goes the way of approval. */
export const mayDeleteRecord = (record: Whose, uid: string) =>
  !!uid &&
  record.createdBy === uid &&
  !['pending_disposal', 'disposed'].includes(record.status ?? '') &&
  !isConfirmedByOthers(record)

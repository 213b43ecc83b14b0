// Whose a record is, and who may delete it: for the page and for the access rules.
import type { IsoRecord } from '#records/iso-records'

type Whose = Partial<IsoRecord>

/** Who made it, and who filled it in. */
export const ownsRecord = ({ createdBy, filledBy }: Whose, uid: string) =>
  !!uid && (filledBy === uid || createdBy === uid)

/** For others than the administration: what is being disposed of goes the way of approval. */
export const mayDeleteRecord = ({ createdBy, status = '' }: Whose, uid: string) =>
  !!uid && createdBy === uid && !['pending_disposal', 'disposed'].includes(status)

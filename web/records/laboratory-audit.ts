// Which stored test values were changed afterwards, by whom and why: one document for each cell, never changed.
import type { Declaration } from './declaration'
import type { Reading } from './laboratory-sheets'
import type { StoredDate } from './values'

export const TEST_CHANGES = 'qualityAuditLog'

/** In the place of a field: the whole row went, `oldValue` says all its readings. */
export const WHOLE_ROW = 'row'

export interface CellEdit {
  lot: string
  sampleNo: number | string | null
  field: string
  oldValue: Reading
  /** null: cleared. */
  newValue: Reading
}

export interface TestChange extends CellEdit {
  id: string
  timestamp?: StoredDate
  /** ISO text of the device's clock. */
  timestampLocal?: string
  userId: string | null
  userName: string
  userEmail: string
  collection: string
  docId: string | null
  /** The sample that has the number since lots were numbered anew. */
  sampleId?: string
  indicator: string
  testDate: string
  action: 'update'
  reason: string
}

export const CHANGES_FIELDS: Declaration<TestChange> = {
  name: TEST_CHANGES,
  holds: {},
  texts: [
    'lot',
    'field',
    'timestampLocal',
    'userName',
    'userEmail',
    'collection',
    'docId',
    'indicator',
    'testDate',
    'reason',
  ],
}

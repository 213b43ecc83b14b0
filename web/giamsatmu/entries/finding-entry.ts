// How a new finding is stored: from its form, or later, also from the portal.
import { type NewEntry, SUPERVISION_ENTRIES } from '#records/supervision-entries'
import { serverTimestamp } from '#utils/db'
import { createOnce, entryOf } from '#utils/offline/outbox'

/** `createdAtMs`: when the person saved it. */
export type Finding = NewEntry & { id: string; createdAtMs: number }

export const findingEntry = entryOf<Finding>('ghinhan', ({ id, ...finding }) =>
  createOnce(SUPERVISION_ENTRIES, id, { ...finding, createdAt: serverTimestamp() }),
)

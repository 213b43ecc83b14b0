// What a law, or one of the company's documents, said before somebody changed it: below the record, written by the server.
import type { StoredDate } from './values'

export const EARLIER_VALUES = 'earlier'

export interface EarlierValues {
  at: StoredDate
  by: string
  byName: string
  /** By field; null where nothing stood. */
  was: Record<string, unknown>
  /** Only where the full text was changed: as long as a law. */
  fullText?: string
  /** Of that text. */
  letters?: number
}

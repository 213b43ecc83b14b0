// Records that went lost when a copy of the data was put back, by their numbers: those stand on paper, and are given to
// nothing else.
export const LOST_NUMBERS = 'lostNumbers'

/** Of the record's fields, those that hold a number, a code or a day. */
export type LostRow = Record<string, string | number> & { id: string }

/** Under the name of their collection. */
export interface LostNumbers {
  rows: LostRow[]
}

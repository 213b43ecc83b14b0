// Forms of values that many records share.

/** A server time as the database client gives it. */
export interface StoredTime {
  seconds: number
  nanoseconds: number
  toDate: () => Date
}

/** Everything that stored records hold as a date: texts, dates, server times, epoch milliseconds, Excel serials. */
export type StoredDate =
  | string
  | number
  | Date
  | { toDate: () => Date }
  | { seconds: number; nanoseconds?: number }
  | null
  | undefined

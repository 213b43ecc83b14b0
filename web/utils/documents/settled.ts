// What of a record is settled because something rests on it, and what that is. Each field of work has plain rules for its
// records; forms and operations ask them through `settledNow`, the access rules of the back end through `keepsSettled`.

/** The records of a collection in which a field is, or holds, this value. */
export type FindRecords = (
  collection: string,
  field: string,
  operator: '==' | 'array-contains',
  value: unknown,
) => readonly object[]

export interface Settled {
  /** What holds the record, for people: "DDS-261223-K7Q, container CONT-261220-A2B". */
  by: string
  /** These fields stay. The record stays too. */
  fields: readonly string[]
  /** Of them those in which nothing says something, too: no partner, so the company's own. */
  told?: readonly string[]
  /** How it becomes free again, and who can: "Nhờ người phê duyệt trả lại báo cáo." */
  way?: string
}
export type SettledRule<Item> = (record: Item, find: FindRecords) => Settled | undefined

const isEmpty = (value: unknown): boolean =>
  !value || (typeof value === 'object' && !(value instanceof Date) && Object.values(value).every(isEmpty))

/** What was left empty may still be filled in. */
export const mayBecome = ({ fields, told = [] }: Settled, name: string, before: unknown, next: unknown) =>
  !fields.includes(name) || (isEmpty(before) && (isEmpty(next) || !told.includes(name)))

/** A change without the fields that stay: forms reckon many of them anew from catalogs that have changed since. */
export const withoutSettled = <Fields extends object>(
  change: Fields,
  stored: object,
  settled: Settled | undefined,
): Partial<Fields> =>
  Object.fromEntries(
    Object.entries(change).filter(
      ([name, next]) => !settled || mayBecome(settled, name, (stored as Record<string, unknown>)[name], next),
    ),
  ) as Partial<Fields>

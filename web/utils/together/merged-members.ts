// What somebody changed of a record, for whoever writes it himself.
import { merge, isEqual } from './merge'

const isEmpty = (value: unknown) => value === undefined || value === null || value === ''

/**
 * The fields of `next` that differ from what the form first showed: others may have changed the rest meanwhile. A form
 * shows an empty text where the record has nothing: nobody typed that, and a colleague may have filled it in since.
 */
export const changedFields = <Fields extends object>(next: Fields, shown: Partial<Fields>): Partial<Fields> =>
  Object.fromEntries(
    Object.entries(next).filter(([name, value]) => {
      const before = shown[name as keyof Fields]
      return !isEqual(value, before) && !(isEmpty(value) && isEmpty(before))
    }),
  ) as Partial<Fields>

/** For whoever writes his own changes alone: says where a colleague has changed the same value since it was `shown`. */
export const tellOfBoth = (versions: { shown: object; mine: object; stored: object }) =>
  void merge<object>(versions, { part: true })

/**
 * These changes on top of what is stored by now, for whoever writes a record in a transaction of his own: where a colleague
 * has changed the same value, the person hears it.
 */
export const mergedChanges = <Fields extends object>({
  shown,
  mine,
  stored,
}: {
  shown: Partial<Fields>
  mine: Fields
  stored: object
}): Partial<Fields> =>
  Object.fromEntries(
    Object.entries(changedFields(mine, shown)).map(([name, value]) => {
      const [was, now] = [shown, stored].map((one) => (one as Record<string, unknown>)[name])
      return [name, merge<unknown>({ shown: was, mine: value, stored: now }, {}, name)]
    }),
  ) as Partial<Fields>

/** The same for a list: rows added, changed and removed by both. */
export const mergedRows = <Row extends object>(
  shown: readonly Row[],
  mine: readonly Row[],
  stored: readonly Row[],
  key?: (row: Row) => string,
): Row[] => merge({ shown, mine, stored }, { key }) as Row[]

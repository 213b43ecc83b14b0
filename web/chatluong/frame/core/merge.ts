// What one person made of a record's parts, put together with what others have stored meanwhile.
import { merge } from '#utils/together/merge'

type Entries<Value> = Readonly<Record<string, Value>>

const keyOf = (row: { duong?: string; id?: string }) => row.duong ?? row.id

/** Entries changed here go over the stored ones; those that both have changed are looked into. */
export const mergeEntries = <Value>(
  shown: Entries<Value> = {},
  mine: Entries<Value> = {},
  stored: Entries<Value> = {},
): Record<string, Value> => merge({ shown, mine, stored }, { key: keyOf })

/** A form shows an empty field where the record has none. */
const filled = (value: unknown) => JSON.stringify(value === '' ? null : (value ?? null))

/** The fields that were changed since the record was `shown`, each put together with what is stored there by now. */
export function changesOf<Row extends object>(mine: Partial<Row>, shown: Partial<Row>, stored: Partial<Row>) {
  const changes: Partial<Row> = {}
  for (const field in mine)
    if (filled(mine[field]) !== filled(shown[field]))
      changes[field] = merge({ shown: shown[field], mine: mine[field], stored: stored[field] })
  return changes
}

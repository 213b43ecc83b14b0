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

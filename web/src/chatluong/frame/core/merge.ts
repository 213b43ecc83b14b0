// What one person made of a record's parts, put together with what others have stored meanwhile.
import { merge } from '#utils/merge'
import type { Attachment } from '#records/attachments'

const same = (one: unknown, other: unknown) => JSON.stringify(one ?? null) === JSON.stringify(other ?? null)

/** What was changed in the record that the form showed: others may have changed the rest meanwhile. */
export const typedChanges = (record: object, shown: object) =>
  Object.fromEntries(
    Object.entries(record).filter(
      ([field, value]) => !same(value ?? '', (shown as Record<string, unknown>)[field] ?? ''),
    ),
  )

type Entries<Value> = Readonly<Record<string, Value>>

/** Entries changed here go over the stored ones; `inner` looks into those that both have. */
export function mergeEntries<Value>(
  before: Entries<Value> = {},
  mine: Entries<Value> = {},
  stored: Entries<Value> = {},
  inner = (_before: Value | undefined, own: Value, _stored: Value | undefined) => own,
): Record<string, Value> {
  const keys = [...new Set([...Object.keys(stored), ...Object.keys(mine)])]
  return Object.fromEntries(
    keys.flatMap((key) => {
      const [was, is, now] = [before[key], mine[key], stored[key]]
      const value = same(was, is) ? now : is && inner(was, is, now)
      return value === undefined ? [] : [[key, value]]
    }),
  )
}

/** Files attached by either stay; those taken away here go. */
export const mergeFiles = (
  shown: readonly Attachment[] = [],
  mine: readonly Attachment[] = [],
  stored: readonly Attachment[] = [],
) => merge({ shown, mine, stored }, { key: (one) => one.duong }) as Attachment[]

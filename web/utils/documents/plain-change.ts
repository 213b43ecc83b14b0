// What a write puts into a document's own fields, as far as it is known before the server has answered.
import { FieldValue, listChanges, serverTimestamp, Timestamp, type Write } from '#utils/db'
import { rightNow } from '#utils/server/server-clock'

type Fields = Record<string, unknown>
const same = (one: unknown) => {
  const text = JSON.stringify(one)
  return (other: unknown) => JSON.stringify(other) === text
}

/** The server's time as far as it is known here, a list with what is added to it and taken out of it; nothing else that only the server reckons. */
function valueOf(value: unknown, field: string, before?: Fields) {
  if (!(value instanceof FieldValue)) return value
  if (value.isEqual(serverTimestamp())) return Timestamp.fromMillis(rightNow())
  const change = listChanges.get(value)
  if (!change || !before) return undefined
  const list = Array.isArray(before[field]) ? before[field] : []
  const added = change.added.filter((one) => !list.some(same(one)))
  return [...list.filter((one) => !change.removed.some(same(one))), ...added]
}

/** Null for a deletion. `before`: the document, where it is known here. Without what lies deeper in a field. */
export function plainChange({ kind, data = {}, pairs = Object.entries(data) }: Write, before?: Fields): Fields | null {
  if (kind === 'delete') return null
  return Object.fromEntries(
    pairs.flatMap(([path, given]) => {
      const value = typeof path === 'string' && !path.includes('.') ? valueOf(given, path, before) : undefined
      return value === undefined ? [] : [[path, value]]
    }),
  )
}

// What a write puts into a document's own fields, as far as it is known before the server has answered.
import { FieldValue, type Write } from './db'

/** Null for a deletion. Without what only the server reckons, and what lies deeper in a field. */
export function plainChange({ kind, data = {}, pairs = Object.entries(data) }: Write): Record<string, unknown> | null {
  if (kind === 'delete') return null
  const plain = pairs.filter(
    ([path, value]) => typeof path === 'string' && !path.includes('.') && !(value instanceof FieldValue),
  )
  return Object.fromEntries(plain) as Record<string, unknown>
}

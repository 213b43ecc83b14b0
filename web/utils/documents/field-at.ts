/** The value at a dotted path: `fieldAt(record, 'params.drc')`. Undefined where a step is missing. */
export function fieldAt(record: unknown, path: string): unknown {
  let value = record
  for (const step of path.split('.')) {
    if (value === null || typeof value !== 'object' || !Object.hasOwn(value, step)) return undefined
    value = (value as Record<string, unknown>)[step]
  }
  return value
}

const isMembers = (value: unknown): value is Record<string, unknown> =>
  !!value && typeof value === 'object' && !Array.isArray(value) && !(value instanceof Date)

/** The record with these values, by path; undefined takes one away. */
export function withFields<Into extends object>(record: Into, fields: Record<string, unknown>): Into {
  const next = { ...record } as Record<string, unknown>
  for (const [path, value] of Object.entries(fields)) {
    const [name = '', ...deeper] = path.split('.')
    const inner = next[name]
    if (deeper.length) next[name] = withFields(isMembers(inner) ? inner : {}, { [deeper.join('.')]: value })
    else if (value === undefined) delete next[name]
    else next[name] = value
  }
  return next as Into
}

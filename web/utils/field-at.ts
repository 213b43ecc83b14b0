/** The value at a dotted path: `fieldAt(record, 'params.drc')`. Undefined where a step is missing. */
export function fieldAt(record: unknown, path: string): unknown {
  let value = record
  for (const step of path.split('.')) {
    if (value === null || typeof value !== 'object' || !Object.hasOwn(value, step)) return undefined
    value = (value as Record<string, unknown>)[step]
  }
  return value
}

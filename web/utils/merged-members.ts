/** A record that two people changed at the same time: what one made of it since `before`, on top of what is stored. */
export function mergedMembers<Value extends object>(before: Value, mine: Value, stored: Value): Value {
  const merged = { ...stored } as Record<string, unknown>
  const [old, now] = [before, mine] as Record<string, unknown>[]
  for (const field of new Set([...Object.keys(old!), ...Object.keys(now!)])) {
    if (JSON.stringify(old![field] ?? null) === JSON.stringify(now![field] ?? null)) continue
    if (field in now!) merged[field] = now![field]
    else delete merged[field]
  }
  return merged as Value
}

/** The fields of `next` that differ from what the form first showed: others may have changed the rest meanwhile. */
export const changes = <Fields extends object>(next: Fields, shown: Partial<Fields>): Partial<Fields> =>
  Object.fromEntries(
    Object.entries(next).filter(
      ([name, value]) => JSON.stringify(value) !== JSON.stringify(shown[name as keyof Fields]),
    ),
  ) as Partial<Fields>

/** The same for a list, whose rows are known by a key: rows added, changed and removed by both. */
export function mergedRows<Row extends object>(
  before: readonly Row[],
  mine: readonly Row[],
  stored: readonly Row[],
  key: (row: Row) => string,
): Row[] {
  const at = (list: readonly Row[], row: Row) => list.find((one) => key(one) === key(row))
  const kept = mine.flatMap((row) => {
    const [old, now] = [at(before, row), at(stored, row)]
    if (!old) return [row]
    if (now) return [mergedMembers(old, row, now)]
    return JSON.stringify(old) === JSON.stringify(row) ? [] : [row] // removed elsewhere, but changed here
  })
  return [...kept, ...stored.filter((row) => !at(before, row) && !at(mine, row))]
}

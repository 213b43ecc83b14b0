// Two people changed one record at the same time: what one of them made of it, on top of what is stored by now.
export interface Versions<Value> {
  /** As the form showed it. */
  shown: Value
  mine: Value
  stored: Value
}
export interface MergeOptions {
  /** By what the rows of a list are known: their `id`, or else the whole row. */
  key?: (row: any) => unknown
  /** `mine` holds only what the form has: a member that is missing there was not deleted. */
  part?: boolean
  /** Told where both changed the same field, each in another way: mine is taken. */
  both?: (path: string, versions: Versions<unknown>) => void
}

/** Members come in any order: the store gives them back sorted. */
const text = (value: unknown) =>
  JSON.stringify(value ?? null, (_, one: unknown) =>
    isTree(one) ? Object.fromEntries(Object.entries(one).sort(([a], [b]) => (a < b ? -1 : 1))) : one,
  )
const isTree = (value: unknown): value is Record<string, unknown> =>
  !!value && typeof value === 'object' && [Object.prototype, null].includes(Object.getPrototypeOf(value))

/** My new rows behind the row that they follow in my list; those that I put at its end stand at the end. */
function placed(stored: string[], added: string[], mine: string[]): string[] {
  const keys = [...stored]
  let end = mine.length
  while (end && added.includes(mine[end - 1]!)) end -= 1
  for (const key of added) {
    const at = mine.indexOf(key)
    const before = mine
      .slice(0, at)
      .reverse()
      .find((other) => keys.includes(other))
    if (at >= end) keys.push(key)
    else keys.splice(before === undefined ? 0 : keys.indexOf(before) + 1, 0, key)
  }
  return keys
}

/** A form shows an empty text where the record has nothing: nobody typed that. */
const isEmpty = (value: unknown) => value === undefined || value === null || value === ''

export function merge<Value>({ shown, mine, stored }: Versions<Value>, options: MergeOptions = {}, path = ''): Value {
  if (text(mine) === text(shown) || (isEmpty(mine) && isEmpty(shown) && !isEmpty(stored))) return stored
  const partly = options.part && isTree(mine) && isTree(stored)
  if (!partly && (text(stored) === text(shown) || text(stored) === text(mine))) return mine
  const inner = (name: string, ...[was, is, now]: unknown[]) =>
    merge({ shown: was, mine: is, stored: now }, options, path ? `${path}.${name}` : name)
  if (Array.isArray(mine) && Array.isArray(stored)) {
    const keyOf = options.key ?? ((row: { id?: unknown } | null) => row?.id)
    const byKey = (rows: unknown) => {
      const keyed = new Map<string, unknown>()
      for (const row of Array.isArray(rows) ? (rows as unknown[]) : []) {
        let key = text((isTree(row) && keyOf(row)) || row)
        while (keyed.has(key)) key += '+' // the same once more: two equal rows are two
        keyed.set(key, row)
      }
      return keyed
    }
    const [was, is, now] = [byKey(shown), byKey(mine), byKey(stored)]
    const both = (one: Map<string, unknown>, other: Map<string, unknown>) =>
      [...one.keys()].filter((key) => other.has(key))
    const sorted = text(both(was, is)) !== text(both(is, was)) // I put them into another order
    const mineOnly = [...is.keys()].filter((key) => !now.has(key) && text(was.get(key)) !== text(is.get(key)))
    const theirs = [...now.keys()].filter((key) => is.has(key) || !was.has(key))
    const keys = sorted ? [...is.keys(), ...theirs] : placed(theirs, mineOnly, [...is.keys()])
    return [...new Set(keys)].flatMap((key) => {
      if (!now.has(key)) return mineOnly.includes(key) ? [is.get(key)] : [] // removed elsewhere: what I changed stays
      return [is.has(key) ? inner(key, was.get(key), is.get(key), now.get(key)) : now.get(key)]
    }) as Value
  }
  if (isTree(mine) && isTree(stored)) {
    const was: Record<string, unknown> = isTree(shown) ? shown : {}
    const merged = { ...stored } as Record<string, unknown>
    for (const name of new Set([...(options.part ? [] : Object.keys(was)), ...Object.keys(mine)])) {
      const value = inner(name, was[name], mine[name], stored[name])
      if (value === undefined) delete merged[name]
      else merged[name] = value
    }
    return merged as Value
  }
  options.both?.(path, { shown, mine, stored })
  return mine
}

// Two people changed one record at the same time: what one of them made of it, on top of what is stored by now.
import { isStamp, tellBoth } from './both-told'

export interface Versions<Value> {
  /** As the form showed it. */
  shown: Value
  mine: Value
  stored: Value
}
export interface MergeOptions {
  /** By what the rows of a list are known: their `id`, or else by what they hold. In a list of fixed places: `at`. */
  key?: (row: any, at: number) => unknown
  /** `mine` holds only what the form has: a member that is missing there was not deleted. */
  part?: boolean
  /** Told where both changed the same field, each in another way: mine is taken. Without it the person is told. */
  both?: (path: string, versions: Versions<unknown>) => void
}

/** Members come in any order: the store gives them back sorted. */
const text = (value: unknown) =>
  JSON.stringify(value ?? null, (_, one: unknown) =>
    isTree(one) ? Object.fromEntries(Object.entries(one).sort(([a], [b]) => (a < b ? -1 : 1))) : one,
  )
const isTree = (value: unknown): value is Record<string, unknown> =>
  !!value && typeof value === 'object' && [Object.prototype, null].includes(Object.getPrototypeOf(value))

/** Lists and maps, too, in whatever order a map's members come. */
export const isEqual = (one: unknown, other: unknown) => one === other || text(one) === text(other)

/** A form shows an empty text where the record has nothing: nobody typed that. */
const isEmpty = (value: unknown) => value === undefined || value === null || value === ''
const isBlank = (value: unknown) => isEmpty(value) || (typeof value === 'object' && !Object.keys(value!).length)

/** Do both say the same to who reads them, whoever wrote them last? */
export const saySame = (one: Record<string, unknown>, other: Record<string, unknown>) =>
  Object.keys({ ...one, ...other }).every(
    (name) => isStamp(name) || (isBlank(one[name]) ? isBlank(other[name]) : text(one[name]) === text(other[name])),
  )

/** How many of its fields a row still has, when it has at least half of them. */
function likeness(before: object, now: Record<string, unknown>) {
  const fields = Object.entries(before).filter(([name, value]) => !isEmpty(value) && !isStamp(name))
  const same = fields.filter(([name, value]) => text(now[name]) === text(value)).length
  return same * 2 >= fields.length ? same : 0
}

type Rows = Map<string, unknown>

/** Rows that nobody named: by its key in `now`, which of `before` a changed one was made from. */
function follow(before: Rows, now: Rows, known = before) {
  // Between which of the unchanged rows it stands tells equal ones apart.
  const nameless = (rows: Rows, others: Rows) => {
    let place = 0
    return [...rows].flatMap(([key, row]) => {
      if (others.has(key)) place += 1
      return isTree(row) && !row.id && !others.has(key) ? [{ key, row, place }] : []
    })
  }
  const added = nameless(now, before).filter(({ key }) => !known.has(key))
  const pairs = nameless(before, now)
    .flatMap((was) => added.map((is) => ({ was, is, like: likeness(was.row, is.row) })))
    .filter(({ like }) => like)
    .sort((a, b) => b.like - a.like || Math.abs(a.was.place - a.is.place) - Math.abs(b.was.place - b.is.place))
  const names = new Map<string, string>()
  const taken = new Set<string>()
  for (const { was, is } of pairs)
    if (!names.has(is.key) && !taken.has(was.key)) {
      names.set(is.key, was.key)
      taken.add(was.key)
    }
  return names
}
const renamed = (rows: Rows, names: Map<string, string>) =>
  new Map([...rows].map(([key, row]) => [names.get(key) ?? key, row]))

/** The rows of three lists by keys under which each is known in all of them. */
export function keyedRows({ shown, mine, stored }: Versions<unknown>, key?: MergeOptions['key']): [Rows, Rows, Rows] {
  const keyOf = key ?? ((row: { id?: unknown } | null) => row?.id)
  const byKey = (rows: unknown) => {
    const keyed: Rows = new Map()
    for (const [at, row] of (Array.isArray(rows) ? (rows as unknown[]) : []).entries()) {
      const name = isTree(row) ? keyOf(row, at) : undefined
      let known = text(isEmpty(name) ? row : name)
      while (keyed.has(known)) known += '+' // the same once more: two equal rows are two
      keyed.set(known, row)
    }
    return keyed
  }
  const [was, is, now] = [shown, mine, stored].map(byKey) as [Rows, Rows, Rows]
  if (key) return [was, is, now]
  const names = follow(was, is)
  // What has arrived before is the row that I made.
  const arrived = new Map([...names].filter(([made, old]) => now.has(made) && !now.has(old)))
  const changed = renamed(is, names)
  const theirs = [was, new Map([...changed].filter(([one]) => was.has(one)))].reduce(
    (rows, before) => renamed(rows, follow(before, rows, changed)),
    renamed(now, arrived),
  )
  return [was, changed, theirs]
}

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

export function merge<Value>({ shown, mine, stored }: Versions<Value>, options: MergeOptions = {}, path = ''): Value {
  if (text(mine) === text(shown) || (isEmpty(mine) && isEmpty(shown) && !isEmpty(stored))) return stored
  const partly = options.part && isTree(mine) && isTree(stored)
  const isUntouched = text(stored) === text(shown) || (isEmpty(stored) && isEmpty(shown))
  if (!partly && (isUntouched || text(stored) === text(mine))) return mine
  const inner = (name: string, ...[was, is, now]: unknown[]) =>
    merge({ shown: was, mine: is, stored: now }, options, path ? `${path}.${name}` : name)
  if (Array.isArray(mine) && Array.isArray(stored)) {
    const [was, is, now] = keyedRows({ shown, mine, stored }, options.key)
    const both = (one: Map<string, unknown>, other: Map<string, unknown>) =>
      [...one.keys()].filter((key) => other.has(key))
    const sorted = text(both(was, is)) !== text(both(is, was)) // I put them into another order
    const mineOnly = [...is.keys()].filter((key) => !now.has(key) && text(was.get(key)) !== text(is.get(key)))
    // What one of us took out stays if the other one has changed it.
    const theirs = [...now.keys()].filter((key) => is.has(key) || text(was.get(key)) !== text(now.get(key)))
    const keys = sorted ? [...is.keys(), ...theirs] : placed(theirs, mineOnly, [...is.keys()])
    return [...new Set(keys)].flatMap((key) => {
      if (!now.has(key)) return mineOnly.includes(key) ? [is.get(key)] : []
      return [is.has(key) ? inner(key, was.get(key), is.get(key), now.get(key)) : now.get(key)]
    }) as Value
  }
  if (mine === undefined && isTree(shown) && isTree(stored)) return stored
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
  ;(options.both ?? tellBoth)(path, { shown, mine, stored })
  return mine
}

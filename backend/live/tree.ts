// The values of the real-time tree: plain objects that are never changed, only replaced along a path.
import { createHash } from 'node:crypto'
import type { Live } from './contract'

type Node = Live | null
type Branch = Record<string, Live>

export class LiveError extends Error {
  constructor(
    readonly status: string,
    message: string,
  ) {
    super(message)
  }
}

const isBranch = (node: unknown): node is Branch => typeof node === 'object' && node !== null
const branch = (from?: Branch): Branch => Object.assign(Object.create(null) as Branch, from) // keys like __proto__ are data

/** Signs of a path; its parts, and the levels of a value. */
const MAX_LENGTH = 4096
const MAX_DEPTH = 32
/** Values of one write. */
export const MOST_VALUES = 1000

export function pathParts(path: string) {
  const parts = path.length > MAX_LENGTH ? [] : path.split('/').filter(Boolean)
  if (path.length > MAX_LENGTH || parts.length > MAX_DEPTH) throw new LiveError('invalid_path', 'Too deep')
  for (const part of parts) if (/[.#$[\]\p{Cc}]/u.test(part)) throw new LiveError('invalid_path', `Not a path: ${path}`)
  return parts
}

export const nodeAt = (node: Node, parts: string[]): Node =>
  parts.reduce<Node>((inner, part) => (isBranch(inner) ? (inner[part] ?? null) : null), node)

/** The same tree with another value at this place; branches that become empty vanish. */
export function withNode(node: Node, [key, ...rest]: string[], value: Node): Node {
  if (key === undefined) return value
  const next = branch(isBranch(node) ? node : undefined)
  const inner = withNode(next[key] ?? null, rest, value)
  if (inner === null) delete next[key]
  else next[key] = inner
  return Object.keys(next).length ? next : null
}

/** What a page sent, as it is kept. `old` is what stood there: counters add to it. `room` goes down with each value. */
export function toLive(raw: unknown, old: Node, now: number, room: { values: number }, level = 0): Node {
  if (level > MAX_DEPTH || --room.values < 0) throw new LiveError('invalid_data', 'Too much at once')
  if (raw === null || raw === undefined) return null
  if (typeof raw === 'string' || typeof raw === 'boolean' || (typeof raw === 'number' && Number.isFinite(raw)))
    return raw
  if (typeof raw !== 'object') throw new LiveError('invalid_data', 'Not a value')
  if ('.sv' in raw) {
    const order = raw['.sv']
    if (order === 'timestamp') return now
    const by = isBranch(order) ? order.increment : null
    if (typeof by !== 'number') throw new LiveError('invalid_data', 'Unknown server value')
    return (typeof old === 'number' ? old : 0) + by
  }
  if ('.value' in raw) return toLive(raw['.value'], old, now, room, level + 1)
  const next = branch()
  for (const [key, value] of Object.entries(raw)) {
    if (key === '.priority') continue
    if (!key || /[.#$[\]/\p{Cc}]/u.test(key)) throw new LiveError('invalid_data', `Not a key: ${key}`)
    const inner = toLive(value, nodeAt(old, [key]), now, room, level + 1)
    if (inner !== null) next[key] = inner
  }
  return Object.keys(next).length ? next : null
}

export function* leavesOf(node: Node, path = ''): Generator<[path: string, value: string | number | boolean]> {
  if (!isBranch(node)) {
    if (node !== null) yield [path, node]
    return
  }
  for (const [key, inner] of Object.entries(node)) yield* leavesOf(inner, path ? `${path}/${key}` : key)
}

/** Builds the tree from its leaves. */
export function treeOfLeaves(from: Iterable<{ path: string; value: string }>): Node {
  const root = branch()
  for (const { path, value } of from) {
    const parts = path.split('/')
    const last = parts.pop()!
    let inner = root
    for (const part of parts) inner = (inner[part] ??= branch()) as Branch
    inner[last] = JSON.parse(value) as Live
  }
  return Object.keys(root).length ? root : null
}

const isInteger = (key: string) => /^(0|-?[1-9]\d{0,9})$/.test(key) && Math.abs(Number(key)) < 2 ** 31

/** Whole numbers first, by their size; the SDK names the two ends. */
function compareKeys(a: string, b: string) {
  if (a === b) return 0
  if (a === '[MIN_NAME]' || b === '[MAX_NAME]') return -1
  if (b === '[MIN_NAME]' || a === '[MAX_NAME]') return 1
  if (isInteger(a) && isInteger(b)) return Number(a) - Number(b)
  return isInteger(a) ? -1 : isInteger(b) ? 1 : a < b ? -1 : 1
}

const ranks = ['boolean', 'number', 'string', 'object']
function compareValues(a: Node, b: Node) {
  if (a === null || b === null) return Number(b === null) - Number(a === null)
  if (typeof a !== typeof b) return ranks.indexOf(typeof a) - ranks.indexOf(typeof b)
  return isBranch(a) || a === b ? 0 : a < b ? -1 : 1
}

/** A query as the SDK sends it: index, start and end (value, key, whether they belong to it), limit and its side. */
export interface LiveQuery {
  i?: string
  sp?: Node
  sn?: string
  sin?: boolean
  ep?: Node
  en?: string
  ein?: boolean
  l?: number
  vf?: 'l' | 'r'
}

export function selectNodes(node: Node, query: LiveQuery): Node {
  if (!Object.keys(query).length) return node
  if (!isBranch(node)) return null
  const { i: index = '.key' } = query // the SDK's own default, priorities, is not used: that leaves the keys
  const byKey = index === '.key'
  const path = index.startsWith('.') ? [] : pathParts(index)
  type Entry = [key: string, by: Node]
  const compare = (a: Entry, b: Entry) => compareValues(a[1], b[1]) || compareKeys(a[0], b[0])
  const bound = (value: Node, key: string | undefined, open: string): Entry =>
    query.i === '.key' ? [String(value), null] : [key ?? open, value]

  let entries = Object.entries(node)
    .map(([key, inner]): Entry => [key, byKey ? null : nodeAt(inner, path)])
    .sort(compare)
  if (query.sp !== undefined) {
    const start = bound(query.sp, query.sn, '[MIN_NAME]')
    const least = query.sin === false ? 1 : 0
    entries = entries.filter((entry) => Math.sign(compare(entry, start)) >= least)
  }
  if (query.ep !== undefined) {
    const end = bound(query.ep, query.en, '[MAX_NAME]')
    const most = query.ein === false ? -1 : 0
    entries = entries.filter((entry) => Math.sign(compare(entry, end)) <= most)
  }
  if (query.l) entries = query.vf === 'r' ? entries.slice(-query.l) : entries.slice(0, query.l)
  const found = branch()
  for (const [key] of entries) found[key] = node[key]!
  return entries.length ? found : null
}

const sha1 = (text: string) => createHash('sha1').update(text).digest('base64')

/** What a page sends of the value that it expects, so that a transaction sees whether it changed. */
export function hashOf(node: Node): string {
  if (node === null) return ''
  if (isBranch(node)) {
    const keys = Object.keys(node).sort(compareKeys)
    return sha1(keys.map((key) => `:${key}:${hashOf(node[key]!)}`).join(''))
  }
  if (typeof node !== 'number') return sha1(`${typeof node}:${node}`)
  const bytes = Buffer.alloc(8)
  bytes.writeDoubleBE(node)
  return sha1(`number:${bytes.toString('hex')}`)
}

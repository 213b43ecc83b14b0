// Random queries against a plain search that knows nothing of indexes: all values stand in one list, in their order.
import { afterAll, expect, test } from 'vitest'
import type { Fields, Value } from './contract'
import { openStore } from './store'

const text = (...values: string[]): Value[] => values.map((stringValue) => ({ stringValue }))
const int = (...values: (number | string)[]): Value[] => values.map((value) => ({ integerValue: String(value) }))
const time = (...values: string[]): Value[] => values.map((timestampValue) => ({ timestampValue }))
const list = (...values: Value[]): Value => ({ arrayValue: { values } })
const map = (fields: Fields): Value => ({ mapValue: { fields } })

const types: Value[][] = [
  [{ nullValue: null }],
  [{ booleanValue: false }, { booleanValue: true }],
  [{ doubleValue: 'NaN' }, { doubleValue: '-Infinity' }, ...int(-7, 0), { doubleValue: 0.1 }, ...int(1, 2, 10)],
  time('2026-01-01T00:00:00.000000Z', '2026-01-01T00:00:00.000001Z', '2026-02-01T00:00:00.5Z'),
  text(
    '',
    '\0',
    '\u0001a',
    '\u0002',
    '10',
    'B',
    'a',
    'a\0b',
    'ab',
    '{"a":1}',
    'Đội',
    'đội',
    '\uf8ff',
    '😀',
    '\u{10ffff}b',
  ),
  [{ bytesValue: 'AAE=' }, { bytesValue: '/w==' }],
  ['a/b', 'a/b/c/d', 'a!/b'].map((path) => ({ referenceValue: `projects/p/databases/d/documents/${path}` })),
  [{ geoPointValue: { latitude: -10, longitude: 3 } }, { geoPointValue: { latitude: 9, longitude: 100 } }],
  [list(), list(int(1)[0]!), list(int(1)[0]!, text('a')[0]!), list(text('a')[0]!)],
  [map({}), map({ a: int(5)[0]! }), map({ a: int(5)[0]!, b: int(1)[0]! }), map({ b: int(0)[0]! })],
]
types[2]!.push(...int('9007199254740993', '9007199254740995'), { doubleValue: 'Infinity' })
const pool = types.flatMap((values, type) => values.map((value) => ({ type, value })))
const nan = pool.findIndex(({ value }) => 'doubleValue' in value && value.doubleValue === 'NaN')
const ofTypes = (...wanted: number[]) => pool.flatMap(({ type }, place) => (wanted.includes(type) ? [place] : []))
const choices: Record<string, number[]> = {
  text: ofTypes(0, 4).slice(0, -1),
  number: ofTypes(2).slice(2, 8),
  time: ofTypes(0, 3, 4),
  flag: ofTypes(1, 2),
  'any.`thing else`': ofTypes(0, 1, 2, 3, 4, 5, 6, 7, 8, 9),
}
const names = Object.keys(choices)
const usual = [...names, 'text', 'time', 'text', 'time', 'number']

let seed = 7
const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below
const pick = <T>(from: readonly T[]) => from[random(from.length)]!

type Row = { id: string; [field: string]: number | string | undefined }
const rows: Row[] = []
const store = openStore(':memory:')
afterAll(() => store.close())
const root = 'projects/p/databases/(default)/documents'

function write(count: number) {
  const writes = Array.from({ length: count }, () => {
    const id = `${pick(['a', 'B', 'đ', '😀', '\uf8ff'])}${rows.length}`
    const row: Row = { id }
    const fields: Fields = {}
    for (const name of names) {
      if (!random(6)) continue
      const place = pick(choices[name]!)
      row[name] = place
      const value = structuredClone(pool[place]!.value)
      if (name.startsWith('any')) fields.any = map({ 'thing else': value })
      else fields[name] = value
    }
    rows.push(row)
    return { update: { name: `${root}/things/${id}`, fields } }
  })
  store.commit(writes)
}

const operators = [
  'EQUAL',
  'EQUAL',
  'LESS_THAN',
  'GREATER_THAN_OR_EQUAL',
  'NOT_EQUAL',
  'IN',
  'NOT_IN',
  'ARRAY_CONTAINS',
]
type Filter = { field: string; op: string; places: number[] }
const asList = (value: Value) => ('arrayValue' in value ? value.arrayValue.values! : [])

function passes(row: Row, { field, op, places }: Filter): boolean {
  const place = row[field] as number | undefined
  if (place === undefined) return false
  const [wanted] = places as [number]
  const sameType = pool[place]!.type === pool[wanted]!.type
  if (op === 'EQUAL') return place === wanted
  // No list and no range finds NaN, and no list null.
  if (op === 'IN') return place !== 0 && place !== nan && places.includes(place)
  if (place === nan && op.includes('THAN')) return false
  if (op === 'LESS_THAN') return sameType && place < wanted
  if (op === 'GREATER_THAN_OR_EQUAL') return sameType && place >= wanted
  if (op === 'NOT_EQUAL') return place !== 0 && place !== wanted
  if (op === 'NOT_IN') return place !== 0 && !places.includes(0) && !places.includes(place)
  return asList(pool[place]!.value).some((item) => JSON.stringify(item) === JSON.stringify(pool[wanted]!.value))
}

const bytes = (a: string, b: string) => Buffer.compare(Buffer.from(a), Buffer.from(b))

function check() {
  const filters = Array.from({ length: random(3) }, (): Filter => {
    const field = pick(usual)
    const op = pick(operators)
    const places = Array.from({ length: op.endsWith('IN') ? 1 + random(3) : 1 }, () => pick(choices[field]!))
    return { field, op, places }
  })
  if (filters.filter(({ op }) => op === 'ARRAY_CONTAINS').length > 1) return
  const either = filters.length > 1 && !random(3)
  const test = (row: Row) =>
    either ? filters.some((filter) => passes(row, filter)) : filters.every((filter) => passes(row, filter))
  const orders = [...new Set(Array.from({ length: random(3) }, () => pick(usual)))].map((field) => ({
    field,
    down: !random(2),
  }))
  const down = orders.at(-1)?.down ?? false
  const whole = [...orders]
  const unequal = filters.filter(({ op }) => /THAN|NOT/.test(op)).map(({ field }) => field)
  for (const field of [...new Set(unequal)].sort())
    if (!whole.some((order) => order.field === field)) whole.push({ field, down })
  const cursor = () =>
    whole.length && !random(3)
      ? {
          places: whole.slice(0, 1 + random(whole.length)).map(({ field }) => pick(choices[field]!)),
          before: !random(2),
        }
      : undefined
  const start = cursor()
  const end = cursor()
  const limit = random(2) ? 1 + random(20) : undefined

  const side = (row: Row, places: number[]) => {
    for (const [i, place] of places.entries()) {
      const difference = (row[whole[i]!.field] as number) - place
      if (difference) return whole[i]!.down ? -difference : difference
    }
    return 0
  }
  const expected = rows
    .filter((row) => whole.every(({ field }) => row[field] !== undefined) && test(row))
    .filter((row) => !start || side(row, start.places) > (start.before ? -1 : 0))
    .filter((row) => !end || side(row, end.places) < (end.before ? 0 : 1))
    .sort(
      (a, b) =>
        side(
          a,
          whole.map(({ field }) => b[field] as number),
        ) || (down ? -1 : 1) * bytes(a.id, b.id),
    )
    .slice(0, limit)
    .map(({ id }) => id)

  const values = (places: number[]) => places.map((place) => structuredClone(pool[place]!.value))
  const message = (given: typeof start) => given && { values: values(given.places), before: given.before }
  const structuredQuery = {
    from: [{ collectionId: 'things' }],
    ...(filters.length && {
      where: {
        compositeFilter: {
          op: either ? 'OR' : 'AND',
          filters: filters.map(({ field: fieldPath, op, places }) => ({
            fieldFilter: {
              field: { fieldPath },
              op,
              value: op.endsWith('IN') ? list(...values(places)) : values(places)[0],
            },
          })),
        },
      },
    }),
    orderBy: orders.map(({ field, down }) => ({
      field: { fieldPath: field },
      direction: down ? 'DESCENDING' : 'ASCENDING',
    })),
    startAt: message(start),
    endAt: message(end),
    limit,
  }
  const query = { parent: '', structuredQuery }
  const ways = {
    'as it is, before an index is made': () => store.runAsIs(query),
    'with an index': () => store.run(query),
    'as it is, after that': () => store.runAsIs(query),
    soon: () => store.soon(query).found ?? store.runAsIs(query), // null on a busy machine
  }
  for (const [way, run] of Object.entries(ways))
    expect(
      run().map(({ path }) => path.slice(7)),
      `${way}: ${JSON.stringify(structuredQuery)}`,
    ).toEqual(expected)
  const [count] = Object.values(store.aggregate({ parent: '', structuredQuery }, [{ count: {} }]))
  expect(count, JSON.stringify(structuredQuery)).toEqual({ integerValue: String(expected.length) })
}

test('every query gives what a plain search gives, with and without indexes', () => {
  write(100)
  for (let i = 0; i < 100; i++) check()
  write(250)
  for (let i = 0; i < 300; i++) check()
})

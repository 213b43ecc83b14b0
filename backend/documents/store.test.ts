import { expect, test } from 'vitest'
import type { Write } from './contract'
import { openStore } from './store'

const root = 'projects/p/databases/(default)/documents'
const set = (path: string, fields: object): Write => ({ update: { name: `${root}/${path}`, fields } })
const int = (value: number) => ({ integerValue: String(value) })

test('writes, reads, finds', () => {
  const store = openStore(':memory:')
  store.commit([set('a/1', { n: int(1) }), set('a/2', { n: int(2) })])
  expect(store.read('a/1')!.fields).toEqual({ n: int(1) })
  const query = {
    parent: '',
    structuredQuery: {
      from: [{ collectionId: 'a' }],
      orderBy: [{ field: { fieldPath: 'n' }, direction: 'DESCENDING' }],
    },
  }
  expect(store.run(query).map((one) => one.path)).toEqual(['a/2', 'a/1'])
  for (let i = 0; i < 400; i++) store.commit([set(`a/x${i}`, { n: int(i) })])
  expect(
    store.run({ ...query, structuredQuery: { ...query.structuredQuery, limit: 3 } }).map((one) => one.path),
  ).toEqual(['a/x399', 'a/x398', 'a/x397'])
  expect(store.aggregate(query, [{ alias: 'n', count: {} }])).toEqual({ n: int(402) })
  store.close()
})

import { expect, test } from 'vitest'
import { Admin } from '#backend/documents/admin'
import { openStore } from '#backend/documents/store'
import { TESTS_SVR } from '#records/laboratory'
import { documentsWith } from './kept-days'

test('sheets that were read before are as the last write left them, also for whoever follows that write', () => {
  const store = openStore(':memory:')
  const documents = new Admin(store)
  const days = ['2026-12-01', '2026-12-02']
  const tested = () =>
    documentsWith(store, TESTS_SVR, 'testDate', 'in', days).map(({ id, tester }) => `${id} ${tester}`)
  const seen: string[][] = []
  store.onCommit(({ changes }) => {
    // Begun by a listener, the second commit is told only after the first.
    if (changes[0]!.path.endsWith('/a')) documents.set(`${TESTS_SVR}/b`, { testDate: days[1], tester: 'Hoa' })
    seen.push(tested())
  })
  expect(tested()).toEqual([])
  documents.set(`${TESTS_SVR}/a`, { testDate: days[0], tester: 'An' })
  expect(seen).toEqual([
    ['a An', 'b Hoa'],
    ['a An', 'b Hoa'],
  ])
  documents.update(`${TESTS_SVR}/a`, { testDate: days[1], tester: 'Lan' })
  expect(documentsWith(store, TESTS_SVR, 'testDate', '==', days[0])).toEqual([])
  expect(tested()).toEqual(['a Lan', 'b Hoa'])
  documents.delete(`${TESTS_SVR}/b`)
  expect(tested()).toEqual(['a Lan'])
  store.clear()
  expect(tested()).toEqual([])
})

import { expect, test } from 'vitest'
import { merge } from './merge'

test('two people in one record: members, rows by their id, equal rows without one', () => {
  const shown = { a: 1, b: 1, c: { x: 1, y: 1 }, rows: [{ id: 1, kg: 1, drc: 1 }, { id: 2 }, { id: 3 }], gone: 1 }
  const mine = { a: 2, b: 1, note: '', c: { x: 2, y: 1 }, rows: [{ id: 1, kg: 2, drc: 1 }, { id: 3 }, { id: 9 }] }
  const stored = {
    a: 3,
    b: 3,
    note: 'theirs, where I saw an empty field',
    c: { y: 3, x: 1 },
    rows: [{ drc: 5, kg: 1, id: 1 }, { id: 2 }, { id: 3 }, { id: 8 }],
    gone: 1,
  }
  const both: string[] = []
  expect(merge<object>({ shown, mine, stored }, { both: (path) => both.push(path) })).toEqual({
    a: 2,
    b: 3,
    note: stored.note,
    c: { x: 2, y: 3 },
    rows: [{ id: 1, kg: 2, drc: 5 }, { id: 3 }, { id: 8 }, { id: 9 }],
  })
  expect(both).toEqual(['a'])
  const row = (name: string) => ({ name, kg: 5 })
  const lists = { shown: [row('x')], mine: [row('x'), row('x')], stored: [{ kg: 5, name: 'x' }, row('y')] }
  expect(merge(lists)).toEqual([row('x'), row('y'), row('x')])
})

test('rows without an id: a changed one is the same row', () => {
  const rows = (text: string) => text.split('').map((name) => ({ name }))
  const letters = (shown: string, mine: string, stored: string) =>
    merge({ shown: rows(shown), mine: rows(mine), stored: rows(stored) })
      .map(({ name }) => name)
      .join('')
  expect(letters('abc', 'aBcd', 'abe')).toBe('aBed')
  expect(letters('abc', 'ab', 'abc')).toBe('ab')
  expect(letters('abc', 'bcd', 'abe')).toBe('bed')

  const [open, added] = [
    { what: 'x', who: '', state: 'open' },
    { what: 'y', who: 'Bình', state: 'open' },
  ]
  const [done, given, other] = [
    { ...open, state: 'done' },
    { ...open, who: 'An' },
    { ...open, who: 'Chi' },
  ]
  const cases: [shown: object[], mine: object[], stored: object[], result: object[]][] = [
    [[open], [done], [given], [{ ...open, state: 'done', who: 'An' }]],
    [[open], [done], [given, added], [{ ...open, state: 'done', who: 'An' }, added]],
    [[open], [other], [given], [other]],
    [[open, added], [added], [given, added], [given, added]], // removed here, changed there: it stays
  ]
  for (const [shown, mine, stored, result] of cases) {
    expect(merge({ shown, mine, stored })).toEqual(result)
    expect(merge({ shown, mine, stored: result })).toEqual(result) // sent once more
  }
  const removed = { shown: [{ id: 1, kg: 1 }], mine: [], stored: [{ id: 1, kg: 2 }] }
  expect(merge<object>(removed)).toEqual([{ id: 1, kg: 2 }])
  expect(merge<object>({ shown: { a: { kg: 1 } }, mine: {}, stored: { a: { kg: 2 } } })).toEqual({ a: { kg: 2 } })
})

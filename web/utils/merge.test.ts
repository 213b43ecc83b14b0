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

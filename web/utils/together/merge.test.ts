import { expect, test, vi } from 'vitest'
import { merge } from './merge'
import { publish } from '#utils/modules'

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

test('who changed the same value after a colleague hears what that one entered, once', async () => {
  const showToast = vi.fn()
  publish({ showToast })
  const shown = { kg: 1, note: 'a', day: '', place: '', updatedAt: '1' } // older records have no place
  const mine = { kg: 2.5, note: 'a', day: '2026-12-24', place: 'kho', updatedAt: '2' }
  const stored = { kg: 3, note: 'b', day: '2026-12-25', updatedAt: '3' }
  for (const _ of [1, 2]) expect(merge({ shown, mine, stored })).toEqual({ ...mine, note: 'b' })
  await vi.waitFor(() => expect(showToast).toHaveBeenCalled())
  expect(showToast.mock.calls).toEqual([
    [expect.stringContaining('3 (bạn nhập 2,5); 25/12/2026 (bạn nhập 24/12/2026). '), 'warning'],
  ])
})

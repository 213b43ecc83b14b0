import { expect, test } from 'vitest'
import { chosenRows, pageOfRows, type TableChoice } from './table-rows'

const rows = [
  { id: 1, team: 'Đội 10', kg: 9, at: { seconds: Date.parse('2026-01-04T18:30:00Z') / 1000 }, lock: 0 },
  { id: 2, team: 'Đội 2', kg: 100, at: '2026-01-04', lock: 1 },
  { id: 3, team: null, kg: null, at: null, lock: null },
  { id: 4, team: 'Tổ đội', kg: 20, at: '05/01/2026', lock: 'x' },
]
const columns = [{ key: 'team' }, { key: 'kg', type: 'number' }, { key: 'at', type: 'date' }]
const ids = (choice: Partial<TableChoice>, filters = [{ key: 'lock' }]) =>
  chosenRows(rows, { search: '', filters: {}, day: '', sort: undefined, ...choice }, columns, {
    filters,
    dateKey: 'at',
  }).map(({ id }) => id)

test.each<[string, Partial<TableChoice>, number[]]>([
  ['everything', {}, [1, 2, 3, 4]],
  ['search without accents and blanks around', { search: '  DOI ' }, [1, 2, 4]],
  ['days are found as people read them', { search: '05/01/2026' }, [1, 4]],
  ['a number as the text of a choice', { filters: { lock: '1' } }, [2]],
  ['nought is no choice', { filters: { lock: '0' } }, []],
  ['the day in Vietnam', { day: '2026-01-05' }, [1, 4]],
  ['numbers by their value, none first', { sort: { key: 'kg', down: false } }, [3, 1, 4, 2]],
  ['texts in Vietnamese order', { sort: { key: 'team', down: true } }, [4, 1, 2, 3]],
  ['days of every kind', { sort: { key: 'at', down: false } }, [3, 2, 4, 1]],
])('%s', (_, choice, expected) => expect(ids(choice)).toEqual(expected))

test.each([
  [250, 1, 1, [1, 2, 3, 4, 5]],
  [250, 9, 9, [6, 7, 8, 9, 10]],
  [75, 7, 3, [1, 2, 3]],
  [0, 2, 1, [1]],
])('%i rows, page %i → %i', (count, wanted, page, numbers) => {
  expect(pageOfRows(Array.from({ length: count }), wanted, 25)).toMatchObject({ page, numbers })
})

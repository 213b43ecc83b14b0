/*
 * Checks which person a workbook row is given to, and which of its values are held back. The first
 * test takes raw cells through `recordsOf`, `guessColumns` and `matchRows`, in the order the
 * import uses them. The second starts from ready records and hands the matches on to
 * `withHolders`, with a map of who has each card now.
 */
import { expect, test } from 'vitest'
import { employeeOf } from '#nhansu/core/people'
import { guessColumns, matchRows, recordsOf, withHolders } from './match-people'

test('rows find their person, or none where two could be meant', () => {
  const people = [
    employeeOf({ id: 'an', hoTen: 'Lê Văn An', employeeCode: 'NV1', email: 'An@suite.vn' }),
    employeeOf({ id: 'an-2019', hoTen: 'Lê An', employeeCode: 'NV1', status: 'resigned' }),
    employeeOf({ id: 'anh', hoTen: 'Lê Văn Anh', employeeCode: 'AN' }),
    employeeOf({ id: 'b1', hoTen: 'Trần Bình' }),
    employeeOf({ id: 'b2', hoTen: 'Trần Bình' }),
  ]
  // The title names cards too, but it is a single text, so the headings are found in the second
  // row. The last row is all empty and yields no record.
  const rows = recordsOf([
    ['DANH SÁCH CCCD', '', ''],
    ['Họ tên', 'Số CCCD', 'Email'],
    ['an', 79190001234, ' a@x.vn '],
    ['lê văn an', 1234567890, 'an@suite.vn'],
    ['Trần Bình', '079190001234', ''],
    ['Lê Văn', '', ''],
    ['văn anh', 123456789, ''],
    ['', 'x', ''],
    ['v', '001', ''],
    ['NV1', '07919000123', ''],
    ['', '', ''],
  ])
  const columns = guessColumns(Object.keys(rows[0]!))
  expect(columns).toEqual({ match: 'Họ tên', cccd: 'Số CCCD', email: 'Email' })
  // "an" is the whole code of `anh`, and a code goes before a name. 79190001234 has eleven digits
  // and gets one zero in front; 07919000123 already begins with a zero, so it is refused. "NV1"
  // belongs to two records, of which only one is still employed.
  expect(matchRows(rows, columns, people).map(({ person, cccd, email }) => [person?.id, cccd, email])).toEqual([
    ['anh', '079190001234', 'a@x.vn'],
    ['an', '001234567890', ''],
    [undefined, '079190001234', ''],
    [undefined, '', ''],
    ['anh', '123456789', ''],
    [undefined, '', ''],
    [undefined, '', ''],
    ['an', '', ''],
  ])
  // The first and fifth rows both mean `anh`, with different cards. The two rows of `an` do not
  // clash, as the last has no readable card.
  expect(matchRows(rows, columns, people).filter(({ clash }) => clash)).toHaveLength(2)
  expect(guessColumns(['Họ tên', 'Username', 'CMND cũ', 'CCCD']).match).toBe('Họ tên')
})

test('a card that is somebody else’s is not written, unless he gets his own by the same list', () => {
  const people = ['a', 'b', 'c', 'd', 'e'].map((id) => employeeOf({ id, hoTen: id, employeeCode: id }))
  const [one, two, three] = ['079190000001', '079190000002', '079190000003']
  const rows = [
    ['a', one],
    ['b', two],
    ['c', three],
    ['d', three],
  ].map(([name, card]) => ({ Tên: name, CCCD: card }))
  const matches = matchRows(rows, { match: 'Tên', cccd: 'CCCD', email: '' }, people)
  // `b` has card one but gets card two by the list, so `a` may take it. `e` is not in the list and
  // keeps card two. `c` and `d` want the same card and block each other.
  const holders = new Map([
    [one!, ['b']],
    [two!, ['e']],
  ])
  const found = withHolders(matches, holders, people).map(({ person, holder }) => [person!.id, holder?.id])
  expect(found).toEqual([
    ['a', undefined],
    ['b', 'e'],
    ['c', 'd'],
    ['d', 'c'],
  ])
})

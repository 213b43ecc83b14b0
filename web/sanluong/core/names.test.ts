/*
 * Checks how written codes and names lead to lot keys, teams and reception points, over shared
 * page lists that are filled before each test and emptied after it.
 */
import { beforeEach, expect, test } from 'vitest'
import { ALLDOIS, refill, TOS } from '#sanluong/page'
import { lotKeyOf } from './lot-key'
import { unitIdByName, pointIdByName, doiName, toName } from './names'

beforeEach(() => {
  refill(ALLDOIS, [{ id: 'J', idphongban: 'J', ten_doi: 'Đội sản xuất Jalvo' }])
  // Point 10 stands first because "Tổ SX 1" also lies inside "Tổ SX 10_Jalvo"; only comparing the
  // numbers leads on to J.1.
  refill(
    TOS,
    [10, 1, 2].map((n) => ({ id: `J.${n}`, idbophan: `J.${n}`, idphongban: 'J', ten_to: `Tổ SX ${n}_Jalvo` })),
  )
  return () => {
    refill(ALLDOIS, [])
    refill(TOS, [])
  }
})

test.each(['VA-10.1-2022', 'va10_12022', ' VA 10.1 2022 '])('the lot key of %s', (code) => {
  expect(lotKeyOf(code)).toBe('VA10.12022')
})

test('a written name finds its reception point, and a number only an equal one', () => {
  expect(pointIdByName('to sx 2_jalvo')).toBe('J.2')
  expect(pointIdByName('Điểm tiếp nhận 2_Jalvo', 'J')).toBe('J.2')
  expect(pointIdByName('Tổ SX 1')).toBe('J.1')
  expect([pointIdByName('Tổ SX 3'), pointIdByName(''), pointIdByName('Tổ SX 1', 'K')]).toEqual(['', '', ''])
  expect(unitIdByName('Jalvo')).toBe('J')
})

test('names follow the lists', () => {
  expect(toName('J.2')).toBe('Điểm tiếp nhận 2_Jalvo')
  expect(doiName('K')).toBe('')
  // The list's new length makes the lookup index its rows again.
  ALLDOIS.push({ id: 'K', idphongban: 'K', ten_doi: 'Đội K' })
  expect(doiName('K')).toBe('Đội K')
})

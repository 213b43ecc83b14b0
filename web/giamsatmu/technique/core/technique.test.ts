/*
 * Pins the rules behind an inspection sheet with worked cases: how typed digits become a reading,
 * which shaving bounds go with cut, rhythm and panel, and how faults add up to points and a grade.
 * The tested functions take plain values and keep no state, so the cases need no setup and no
 * order.
 */
import { expect, test } from 'vitest'
import { numberOf, readingOf } from './reading'
import { ktHaoDam } from './scale'
import { scoreSheet, treeFaults } from './score'

// "0," after "0,0" means that the last digit was deleted, so the field empties; a "0" typed into
// an empty field becomes "0,0".
test.each([
  ['1', 2, '', '0,1', false],
  ['0,12', 2, '0,1', '1,2', false],
  ['1,23', 2, '1,2', '123', true],
  ['0,08', 2, '0,0', '0,8', false],
  ['0', 2, '', '0,0', false],
  ['0,', 2, '0,0', '', false],
  ['1', 2, '0,0', '0,1', false],
  ['123', 3, '', '12,3', false],
  ['', 2, '0,1', '', false],
])('typed %s with %s digits after "%s" reads %s', (typed, most, before, text, wrong) => {
  expect(readingOf(typed, most, before)).toEqual({ text, wrong })
})
test('no reading is no number', () => expect(['', '0,0', '1,2'].map(numberOf)).toEqual([null, null, 1.2]))

// Panel 0 is reckoned as panel 1.
test.each([
  ['ngua_ns', 'd3', 1, 1.1, 1.3, 2, '18 cm/năm'],
  ['ngua_ns', 'd3', 4, 1.1, 1.5, 2, '19 cm/năm'],
  ['ngua_ns', 'd4', 1, 1.2, 1.4, 2.2, '15 cm/năm'],
  ['ngua_ns', 'd4', 2, 1.2, 1.5, 2.2, '14 cm/năm'],
  ['ngua_ns', 'd4', 5, 1.2, 1.7, 2.2, '16 cm/năm'],
  ['ngua_ns', 'd3', 0, 1.1, 1.3, 2, '18 cm/năm'],
  ['up_ks', 'd3', 1, 0, 2, 2.5, '3,2 cm/tháng'],
  ['up_tm', 'd4', 1, 0, 3.5, 4, '4,0 cm/tháng'],
])('shaving of %s, %s, panel %s', (cut, rhythm, panel, min, max, nangTu, hv) => {
  expect(ktHaoDam(cut, rhythm, panel)).toEqual({ min, max, nangTu, hv })
})

test('a tree has one fault of depth, the worst, and its ticked ones in the order of the scale', () => {
  // 1.4 is slightly shallow (0.5 points), 0.8 too deep (2 points), so `sat` wins. The ticked `sat`
  // is ignored, as it is a computed fault.
  expect(treeFaults({ doSau: [1.4, 0.8, null], loi: ['veSinh', 'pham', 'sat'] }, 'ngua_ns', '3')).toEqual([
    'sat',
    'pham',
    'veSinh',
  ])
  // 1.35 lies between the correct depths and the slightly shallow ones and counts as no fault; 0
  // counts as no reading.
  expect(treeFaults({ doSau: [1.3, 1.35, 0], loi: [] }, 'ngua_ns', '3')).toEqual([])
})

test('points, counts and grade', () => {
  const trees = [
    { doSau: [0.8, null, null], loi: ['pham'] },
    { doSau: [0.8, null, null], loi: [] },
    { doSau: [null, null, null], loi: [] },
  ]
  // 2 + 3 for the first tree, 2 for the second, 0 for the third: 7, within the limit of 8.
  expect(scoreSheet(trees, 'ngua_ns', '3')).toMatchObject({ total: 7, grade: 'Giỏi', counts: { sat: 2, pham: 1 } })
  expect(scoreSheet([], 'up_ks', '3')).toMatchObject({ total: 0, grade: 'Xuất sắc' })
})

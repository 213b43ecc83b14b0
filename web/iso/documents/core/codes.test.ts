import { expect, test } from 'vitest'
import { departmentLetters, proposeCode } from './codes'
import { calcNextReview, reviewDaysLeft } from './review-day'

test('the next code counts every document with the same letters', () => {
  const codes = (...list: string[]) => list.map((docCode) => ({ docCode, department: 'ql' }))
  const docs = [...codes('TT-QL-01', ' tt-ql-03 ', 'TT-QL-03a'), { docCode: 'HD-QL-07', department: 'kt' }]
  const next = (typed: string, type = 'dept_procedure', all = docs) =>
    proposeCode({ typed, type, department: 'ql' }, all).code
  expect(next('')).toBe('TT-QL-04')
  expect(next('hd')).toBe('HD-QL-08')
  expect(next('', 'regulation')).toBe('QĐ-QL-01')
  expect([9, 99].map((n) => next('', '', codes(`TT-QL-${n}`)))).toEqual(['TT-QL-10', 'TT-QL-100'])
  expect(proposeCode({ department: 'moi' }, docs).code).toBeUndefined()
  expect(departmentLetters('ql', codes('TT-QL-1', 'TT-KT-1', 'TT-KT-2', 'TT-QL-2'))).toBe('QL')
})

test('review days keep to the end of shorter months', () => {
  expect(calcNextReview('2024-01-31', 1)).toBe('2024-02-29')
  expect(calcNextReview('2024-02-29', '24')).toBe('2026-02-28')
  expect([calcNextReview('', 24), calcNextReview('2024-01-31', 0), calcNextReview('2024-01-31', '')]).toEqual([
    '',
    '',
    '',
  ])
  expect(reviewDaysLeft({ effectiveDate: '2024-01-31', reviewCycleMonths: 12 }, '2025-02-02')).toBe(-2)
})

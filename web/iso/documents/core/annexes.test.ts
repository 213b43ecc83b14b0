/*
 * Checks how annexes are numbered, cleaned, merged and validated, on small objects built by one
 * helper. The merge gets the state both people started from, and can so tell a removed annex from
 * a new one.
 */
import { expect, test } from 'vitest'
import type { Annex } from '#records/iso-documents'
import { annexProblem, cleanAnnex, newAnnex, setCycle, type WorkingAnnex } from './annexes'
import { merge } from '#utils/together/merge'

const annex = (id: string, more: Partial<WorkingAnnex> = {}): WorkingAnnex => ({ id, code: id, name: id, ...more })

test('numbers go on after the highest', () => {
  const next = (...codes: string[]) => newAnnex(codes.map((code) => annex('a', { code }))).code
  // The gap at 2 is not filled, and two codes in another style still lead to 3.
  expect([next(), next('Phụ lục 1', 'Phụ lục 3'), next('BM-01', 'BM-02')]).toEqual([
    'Phụ lục 1',
    'Phụ lục 4',
    'Phụ lục 3',
  ])
})

test('cycles bring their grace days, and take them away', () => {
  const one = annex('a')
  setCycle(one, 'monthly')
  expect(one.recordGraceDays).toBe(5)
  // A number of days already set survives the change of cycle. Only the invalid -1 is replaced on
  // cleaning, by 30 for a yearly cycle.
  setCycle(one, 'yearly')
  expect(one.recordGraceDays).toBe(5)
  expect(cleanAnnex({ ...one, recordGraceDays: -1 }).recordGraceDays).toBe(30)
  setCycle(one, '')
  expect(cleanAnnex(one)).toEqual({ id: 'a', code: 'a', name: 'a', type: 'form' })
})

test('two people edit the annexes of one document', () => {
  const before: Annex[] = [annex('a'), annex('b'), annex('c')]
  const mine = [annex('a', { name: 'Của tôi' }), annex('b'), annex('new')] // c removed
  const stored = [annex('a', { recordCycle: 'daily' }), annex('c'), annex('theirs')] // b removed elsewhere
  // Both removals hold, and annex a keeps the changes of both people.
  expect(merge({ shown: before, mine, stored })).toEqual([
    annex('a', { name: 'Của tôi', recordCycle: 'daily' }),
    annex('theirs'),
    annex('new'),
  ])
  expect(annexProblem([annex('a', { fileUrl: '/a' }), annex('b', { name: ' ' })])).toBe(
    'Phụ lục thứ 2 thiếu mã hoặc tên',
  )
})
